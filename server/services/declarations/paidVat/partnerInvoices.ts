/*
 * Reads invoices from the books by number or by partner and adds up the lines of each: what is
 * owed, its VAT, and that VAT split by rate. An invoice without VAT at a positive rate is left
 * out. The second function joins neighbours in such a list, so the list's order decides which
 * invoices can be taken as one.
 */
import { getDatabase } from '../../../config/database.ts';
import { groupedBy, placeholders, slicesOf } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';
import { ensureDocumentSums, invoiceTables, type Books, type InvoiceKind } from '../../books/index.ts';
import { ratesOfCodes } from '../domesticTrade.ts';
import { withRates, type CodedSum } from '../uncodedVat.ts';

/** An invoice that a journal line names, or may mean. */
export interface TaxedInvoice {
  partner: string;
  number: string;
  owed: number;
  vat: number;
  parts: { code: string; rate: number; vat: number }[];
}

/** Those under one of these numbers, or of one of these partners, that have VAT. */
export async function taxedInvoices(
  books: Books,
  kind: InvoiceKind,
  by: 'number' | 'partner',
  values: readonly string[],
): Promise<TaxedInvoice[]> {
  const { invoices, partner, sums } = invoiceTables[kind];
  const found: TaxedInvoice[] = [];
  await ensureDocumentSums(books.importId);
  const [rateOf, rated] = [await ratesOfCodes(books), await withRates(books, kind)];
  // Repeats go first: a value in two slices would bring its invoices twice. The order by date
  // holds within a slice, not between slices.
  for (const some of slicesOf([...new Set(values)], 500)) {
    const rows = await getDatabase().all<CodedSum & Pick<TaxedInvoice, 'partner' | 'number' | 'owed'>>(
      `SELECT invoice.id AS invoice, invoice.invoice_no AS number, COALESCE(invoice.${partner}, '') AS partner,
         line.tax_code AS code, line.base, line.vat, line.owed
       FROM ${invoices} invoice JOIN ${sums} line ON line.import_id = ? AND line.invoice_id = invoice.id
       WHERE invoice.import_id = ? AND invoice.${by === 'number' ? 'invoice_no' : partner} IN (${placeholders(some)})
       ORDER BY invoice.invoice_date, invoice.id`,
      [books.importId, books.importId, ...some],
    );
    for (const [first, ...others] of groupedBy(rows, ({ invoice }) => invoice).values()) {
      if (!first) continue;
      const all = [first, ...others];
      const parts = all.flatMap(rated).map(({ code, vat }) => ({ code, rate: rateOf(code), vat }));
      const taxed = parts.filter(({ rate, vat }) => rate > 0 && vat !== 0);
      const { partner, number } = first;
      // What is owed is summed from the rows, untaxed ones too, since `rated` may make several
      // parts of one. Rows owed 119 with VAT 19 and 50 without any give 169 and 19.
      const [owed, vat] = [sumOf(all, 'owed'), sumOf(taxed, 'vat')];
      if (taxed.length > 0) found.push({ partner, number, owed, vat, parts: taxed });
    }
  }
  return found;
}

/** Each by itself, and up to five in a row as one: a payment may settle several. */
export function paidTogether(invoices: TaxedInvoice[]): TaxedInvoice[] {
  // A, B and C give A, B, C, then AB, BC, then ABC; lengths beyond the list give nothing.
  return [1, 2, 3, 4, 5].flatMap((count) =>
    invoices.slice(count - 1).map((last, start) => {
      const some = invoices.slice(start, start + count);
      const parts = some.flatMap((one) => one.parts);
      // The sum goes under the partner and number of its last invoice.
      return { ...last, owed: sumOf(some, 'owed'), vat: sumOf(some, 'vat'), parts };
    }),
  );
}
