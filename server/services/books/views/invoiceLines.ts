import type { InvoiceLine } from '../../../../contract/importViews.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { isOwedByBuyer, taxCodes } from '../../../data/taxCodes.ts';
import { groupedBy, placeholders } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import { ensureDocumentSums } from '../documentSums.ts';
import { readingOf, usageOf } from '../invoiceSums.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';
import { keptOfImports } from './kept.ts';

type ReadLine = Omit<InvoiceLine, 'base' | 'vat'> & {
  read_amount: number;
  read_tax: number;
  is_vat: number;
};

/** Some lines as their file writes them, in its order, and what each adds to the sums of its invoice. */
export async function linesOfInvoices(
  importId: number,
  kind: InvoiceKind,
  where: string,
  values: Value[],
): Promise<InvoiceLine[]> {
  await ensureDocumentSums(importId);
  const { lines, sums } = invoiceTables[kind];
  const { isVat, isOtherTax, amount, tax } = readingOf(await usages(importId, kind));
  const found = await getDatabase().all<ReadLine>(
    `SELECT line.*, ${amount} AS read_amount, ${isVat} AS is_vat,
       CASE WHEN ${isOtherTax} THEN 0 ELSE ${tax} END AS read_tax
     FROM ${lines} line WHERE line.import_id = ? AND ${where} ORDER BY line.id`,
    [importId, ...values],
  );
  const invoices = groupedBy(found, ({ invoice_id }) => invoice_id);
  const turned = await getDatabase().all<{ invoice_id: number }>(
    `SELECT DISTINCT invoice_id FROM ${sums}
     WHERE import_id = ? AND invoice_id IN (${placeholders([...invoices.keys()])}) AND sign < 0`,
    [importId, ...invoices.keys()],
  );
  const isTurned = new Set(turned.map(({ invoice_id }) => invoice_id));
  const added = new Map([...invoices.values()].flatMap((invoice) => addedBy(invoice, kind)));
  return found.map(({ read_amount: _amount, read_tax: _tax, is_vat: _isVat, ...line }) => {
    const { base = 0, vat = 0 } = added.get(line.id) ?? {};
    const sign = isTurned.has(line.invoice_id ?? 0) ? -1 : 1;
    return { ...line, base: round2(sign * base), vat: round2(sign * vat) };
  });
}

/** It takes all lines of a file to tell. */
const usages = keptOfImports(200, (importId, kind: InvoiceKind) => usageOf(importId, kind));

/** By line. A line of VAT counts where no other states it; nobody need state what the buyer owes in his supplier's place. */
function addedBy(
  invoice: ReadLine[],
  kind: InvoiceKind,
): [id: number, added: { base: number; vat: number }][] {
  const sold = invoice.filter((line) => !line.is_vat);
  const isStated = sold.some((line) => line.read_tax !== 0);
  const isUnstated =
    sold.length === invoice.length &&
    !sold.some((line) => line.read_tax !== 0 && isOwedByBuyer(line.tax_code ?? ''));
  return invoice.map((line) => {
    const { id, read_amount: amount, read_tax: tax, tax_code } = line;
    if (line.is_vat) {
      // What the buyer owes stands on both accounts.
      const counts = !isStated && !(kind === 'purchase' && line.account_id?.startsWith('4427'));
      return [id, { base: 0, vat: counts ? amount || tax : 0 }];
    }
    const follows = kind === 'purchase' && isUnstated && isOwedByBuyer(tax_code ?? '');
    const vat = follows ? (amount * (taxCodes.get(tax_code ?? '')?.rate ?? 0)) / 100 : tax;
    return [id, { base: amount, vat }];
  });
}
