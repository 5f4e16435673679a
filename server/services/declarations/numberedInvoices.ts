/*
 * Rebuilds invoices from their rows in the import and sums the VAT of each by rate. The distinct
 * numbers go to the database in slices of 500, and the rows that come back are grouped by invoice
 * before their codes are turned into rates. An invoice without a taxed part is left out.
 */
import { getDatabase } from '../../config/database.ts';
import { groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { sumOf } from '../../utils/money.ts';
import { ensureDocumentSums, invoiceTables, type Books, type InvoiceKind } from '../books/index.ts';
import { ratesOfCodes } from './domesticTrade.ts';
import { withRates, type CodedSum } from './uncodedVat.ts';

/** An invoice that a journal line names. */
export interface NumberedInvoice {
  partner: string;
  number: string;
  owed: number;
  vat: number;
  parts: { rate: number; vat: number }[];
}

/** Those under one of these numbers that have VAT. */
export async function invoicesNumbered(
  books: Books,
  kind: InvoiceKind,
  numbers: readonly string[],
): Promise<NumberedInvoice[]> {
  const { invoices, partner, sums } = invoiceTables[kind];
  const found: NumberedInvoice[] = [];
  // The query below joins the table of sums, so this has to be awaited first.
  await ensureDocumentSums(books.importId);
  const [rateOf, rated] = [await ratesOfCodes(books), await withRates(books, kind)];
  // Without the Set, a number given twice could fall into two slices and its invoice would be
  // found twice.
  for (const some of slicesOf([...new Set(numbers)], 500)) {
    const rows = await getDatabase().all<CodedSum & Pick<NumberedInvoice, 'partner' | 'number' | 'owed'>>(
      `SELECT invoice.id AS invoice, invoice.invoice_no AS number, COALESCE(invoice.${partner}, '') AS partner,
         line.tax_code AS code, line.base, line.vat, line.owed
       FROM ${invoices} invoice JOIN ${sums} line ON line.import_id = ? AND line.invoice_id = invoice.id
       WHERE invoice.import_id = ? AND invoice.invoice_no IN (${placeholders(some)})`,
      [books.importId, books.importId, ...some],
    );
    // Grouped by id and not by number, since two partners may use the same number.
    for (const [first, ...others] of groupedBy(rows, ({ invoice }) => invoice).values()) {
      if (!first) continue;
      const all = [first, ...others];
      const parts = all.flatMap(rated).map(({ code, vat }) => ({ rate: rateOf(code), vat }));
      const taxed = parts.filter(({ rate, vat }) => rate > 0 && vat !== 0);
      const { partner, number } = first;
      // What is owed counts untaxed rows too, VAT only the taxed ones: 119 with 19 of VAT beside
      // 50 without any gives owed 169 and vat 19.
      const [owed, vat] = [sumOf(all, 'owed'), sumOf(taxed, 'vat')];
      if (taxed.length > 0) found.push({ partner, number, owed, vat, parts: taxed });
    }
  }
  return found;
}
