import { getDatabase } from '../../../config/database.ts';
import type { Columns } from '../../../config/database/columns.ts';
import { isOwedByBuyer, taxCodes } from '../../../data/taxCodes.ts';
import { placeholders } from '../../../utils/lists.ts';
import { columnSlices } from '../slices.ts';
import { ensureDocumentSums } from './documentSums.ts';
import { account, readingOf, usageOf } from './invoiceSums.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';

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
  /** Of all lines where none are named; those of others may tell the VAT of these. */
  taxCodes?: readonly string[];
}

interface StoredLine extends SoldLine {
  isVat: number;
}

const names = [
  ...(['id', 'invoice', 'description', 'account', 'tax_code'] as const),
  ...(['amount', 'vat', 'quantity', 'price', 'isVat'] as const),
];

/** Every line that sells something, in file order; those of VAT are left out. */
export async function* soldLines(
  importId: number,
  kind: InvoiceKind,
  { length, taxCodes: wanted = [] }: Wanted = {},
): AsyncGenerator<SoldLine[]> {
  await ensureDocumentSums(importId);
  const { lines, sums } = invoiceTables[kind];
  const usage = await usageOf(importId, kind);
  const { isVat, isBeside, isOtherTax, amount, tax } = readingOf(usage);
  const plain = (column: string) => (usage.isTurned ? `ABS(${column})` : column);
  const turned = await getDatabase().all<{ id: number }>(
    `SELECT DISTINCT invoice_id AS id FROM ${sums} WHERE import_id = ? AND sign < 0`,
    [importId],
  );
  const isTurned = new Set(turned.map(({ id }) => id));
  /** Of the invoice that the next slice may go on with. */
  let open: StoredLine[] = [];
  for await (const columns of columnSlices<StoredLine>(importId, names, {
    select: `id, invoice_id AS invoice, description, ${account} AS account,
      COALESCE(tax_code, '') AS tax_code, ${amount} AS amount, CASE WHEN ${isOtherTax} THEN 0 ELSE ${tax} END AS vat,
      ${plain('quantity')} AS quantity, ${plain('unit_price')} AS price, ${isVat} AS isVat`,
    from: lines,
    where: `NOT ${isBeside} ${wanted.length > 0 ? `AND COALESCE(line.tax_code, '') IN (${placeholders(wanted)})` : ''}`,
    parameters: [...wanted],
    length,
  })) {
    const sold: SoldLine[] = [];
    for (let row = 0; row < columns.id.length; row += 1) {
      const line = lineAt(columns, row);
      if (open[0] && open[0].invoice !== line.invoice) {
        addSold(sold, open);
        open = [];
      }
      open.push(line);
    }
    if (sold.length > 0) yield sold;
  }
  const last: SoldLine[] = [];
  addSold(last, open);
  yield last;

  /** What nobody states follows from the rate, as `storeInvoiceSums` has it for the whole invoice. */
  function addSold(sold: SoldLine[], invoice: StoredLine[]): void {
    const hasVatLine = invoice.some((line) => line.isVat);
    const stating = invoice.filter((line) => !line.isVat && line.vat !== 0);
    const isOwed = !hasVatLine && !stating.some((line) => isOwedByBuyer(line.tax_code));
    const sign = isTurned.has(invoice[0]?.invoice ?? 0) ? -1 : 1;
    for (const line of invoice) {
      if (line.isVat) continue;
      const follows = hasVatLine ? stating.length === 0 : isOwed && isOwedByBuyer(line.tax_code);
      if (follows) line.vat = (line.amount * (taxCodes.get(line.tax_code)?.rate ?? 0)) / 100;
      line.amount *= sign;
      line.vat *= sign;
      sold.push(line);
    }
  }
}

/** Written out, since a large import has millions of them. */
function lineAt(columns: Columns<StoredLine>, row: number): StoredLine {
  return {
    id: columns.id[row] ?? 0,
    invoice: columns.invoice[row] ?? null,
    description: columns.description[row] ?? null,
    account: columns.account[row] ?? '',
    tax_code: columns.tax_code[row] ?? '',
    amount: columns.amount[row] ?? 0,
    vat: columns.vat[row] ?? 0,
    quantity: columns.quantity[row] ?? null,
    price: columns.price[row] ?? null,
    isVat: columns.isVat[row] ?? 0,
  };
}
