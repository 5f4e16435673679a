import type { InvoiceLine } from '../../../../contract/importViews.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { isOwedByBuyer, taxCodes } from '../../../data/taxCodes.ts';
import { placeholders } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import { ensureDocumentSums } from '../documents/documentSums.ts';
import { readingOf, usageOf } from '../documents/invoiceSums.ts';
import { invoiceTables, type InvoiceKind } from '../documents/invoiceTables.ts';
import { keptOfImports } from './kept.ts';
import { inSlices } from './slices.ts';

type ReadLine = Omit<InvoiceLine, 'base' | 'vat'> & {
  read_amount: number;
  read_tax: number;
  is_vat: number;
};

/**
 * Some lines as their file writes them, in its order, and what each adds to the sums of its invoice. In slices: an invoice
 * may have as many as a file.
 */
export async function* linesOfInvoices(
  importId: number,
  kind: InvoiceKind,
  where: string,
  values: Value[],
): AsyncGenerator<InvoiceLine[]> {
  await ensureDocumentSums(importId);
  const db = getDatabase();
  const { lines, sums } = invoiceTables[kind];
  const { isVat, isOtherTax, amount, tax } = readingOf(await usages(importId, kind));
  const inOrder = await db.all<{ id: number }>(
    `SELECT line.id FROM ${lines} line WHERE line.import_id = ? AND ${where} ORDER BY line.id`,
    [importId, ...values],
  );
  const read = () =>
    inSlices(inOrder, (these, ids) =>
      db.all<ReadLine>(
        `SELECT line.*, ${amount} AS read_amount, ${isVat} AS is_vat,
           CASE WHEN ${isOtherTax} THEN 0 ELSE ${tax} END AS read_tax
         FROM ${lines} line WHERE line.id ${these} ORDER BY line.id`,
        ids,
      ),
    );
  const invoices = new Map<number | null, StatedVat>();
  for await (const rows of read()) for (const line of rows) noteVat(invoices, line);
  for await (const rows of read()) {
    const ids = [...new Set(rows.map(({ invoice_id }) => invoice_id))];
    const turned = await db.all<{ invoice_id: number }>(
      `SELECT DISTINCT invoice_id FROM ${sums}
       WHERE import_id = ? AND invoice_id IN (${placeholders(ids)}) AND sign < 0`,
      [importId, ...ids],
    );
    const isTurned = new Set(turned.map(({ invoice_id }) => invoice_id));
    yield rows.map((row) => {
      const { read_amount: _amount, read_tax: _tax, is_vat: _isVat, ...line } = row;
      const { base, vat } = addedBy(row, kind, invoices.get(row.invoice_id) ?? {});
      const sign = isTurned.has(line.invoice_id ?? 0) ? -1 : 1;
      return { ...line, base: round2(sign * base), vat: round2(sign * vat) };
    });
  }
}

/** It takes all lines of a file to tell. */
const usages = keptOfImports(200, (importId, kind: InvoiceKind) => usageOf(importId, kind));

/** What the lines of an invoice say of its VAT. */
interface StatedVat {
  /** On lines of its own. */
  apart?: boolean;
  /** Beside what is sold. */
  beside?: boolean;
  /** Beside what is sold, and the buyer owes it. */
  owed?: boolean;
}

function noteVat(invoices: Map<number | null, StatedVat>, line: ReadLine): void {
  const stated = invoices.get(line.invoice_id) ?? {};
  invoices.set(line.invoice_id, stated);
  if (line.is_vat) stated.apart = true;
  else if (line.read_tax !== 0) {
    stated.beside = true;
    if (isOwedByBuyer(line.tax_code ?? '')) stated.owed = true;
  }
}

/** A line of VAT counts where no other states it; nobody need state what the buyer owes in his supplier's place. */
function addedBy(line: ReadLine, kind: InvoiceKind, stated: StatedVat): { base: number; vat: number } {
  const { read_amount: amount, read_tax: tax, tax_code } = line;
  if (line.is_vat) {
    // What the buyer owes stands on both accounts.
    const counts = !stated.beside && !(kind === 'purchase' && line.account_id?.startsWith('4427'));
    return { base: 0, vat: counts ? amount || tax : 0 };
  }
  const follows = kind === 'purchase' && !stated.apart && !stated.owed && isOwedByBuyer(tax_code ?? '');
  const vat = follows ? (amount * (taxCodes.get(tax_code ?? '')?.rate ?? 0)) / 100 : tax;
  return { base: amount, vat };
}
