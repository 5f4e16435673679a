import { getDatabase } from '../../config/database.ts';
import { taxCodes } from '../../data/taxCodes.ts';
import { placeholders } from '../../utils/lists.ts';
import { ensureDocumentSums } from './documentSums.ts';
import { readingOf, usualMark } from './invoiceSums.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';
import { slices } from './slices.ts';

/** What an invoice line sells, below zero where it takes something back. */
export interface SoldLine {
  id: number;
  invoice: number | null;
  description: string | null;
  account: string;
  tax_code: string;
  amount: number;
  vat: number;
  quantity: number | null;
  price: number | null;
}

interface Wanted {
  /** How many lines are looked at in one go. */
  length?: number;
  /** Of all lines where none are named. */
  taxCodes?: readonly string[];
}

/** Every line that sells something, in file order; those of VAT are left out. */
export async function* soldLines(
  importId: number,
  kind: InvoiceKind,
  { length, taxCodes: wanted = [] }: Wanted = {},
): AsyncGenerator<SoldLine[]> {
  await ensureDocumentSums(importId);
  const { lines, sums } = invoiceTables[kind];
  const db = getDatabase();
  const { isVat, isBeside, isOtherTax, amount, tax } = readingOf(await usualMark(importId, kind));
  const turned = await db.all<{ id: number }>(
    `SELECT DISTINCT invoice_id AS id FROM ${sums} WHERE import_id = ? AND sign < 0`,
    [importId],
  );
  const isTurned = new Set(turned.map(({ id }) => id));
  // Where the VAT has lines of its own, no other line states any.
  const stated = await db.get(`SELECT id FROM ${lines} WHERE import_id = ? AND tax_amount <> 0 LIMIT 1`, [
    importId,
  ]);
  for await (const rows of slices<SoldLine>(importId, {
    select: `id, invoice_id AS invoice, description, COALESCE(account_id, '') AS account,
      COALESCE(tax_code, '') AS tax_code, ${amount} AS amount,
      CASE WHEN ${isOtherTax} THEN 0 ELSE ${tax} END AS vat, quantity, unit_price AS price`,
    from: lines,
    where: `NOT (${isVat} OR ${isBeside})
      ${wanted.length > 0 ? `AND line.tax_code IN (${placeholders(wanted)})` : ''}`,
    parameters: [...wanted],
    length,
  })) {
    for (const line of rows) {
      if (!stated) line.vat = (line.amount * (taxCodes.get(line.tax_code)?.rate ?? 0)) / 100;
      if (isTurned.size === 0 || !isTurned.has(line.invoice ?? 0)) continue;
      line.amount = -line.amount;
      line.vat = -line.vat;
    }
    yield rows;
  }
}
