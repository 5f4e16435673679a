/*
 * Collects the booked invoices of some partners, each with what is owed on it, its VAT by code and
 * rate, and whether that VAT waited. Entries and rates are read once for all the books. The
 * partners are then queried slice by slice, and the rows of sums that belong to one invoice are
 * folded into one result.
 */
import { getDatabase } from '../../../../config/database.ts';
import { groupedBy, placeholders } from '../../../../utils/lists.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { sumOf } from '../../../../utils/money.ts';
import { ensureDocumentSums, invoiceTables, type Books, type InvoiceKind } from '../../../books/index.ts';
import { ratesOfCodes } from '../domesticTrade.ts';
import { vatOfEntries } from '../bookedVat.ts';
import type { CodedSum } from '../chargedVat.ts';
import { withRates } from '../uncodedVat.ts';

/** What somebody invoiced, or was invoiced. */
export interface PartnerInvoice {
  partner: string;
  number: string;
  owed: number;
  /** Whether its VAT waited on 4428; null where its entry does not tell. */
  hasWaited: boolean | null;
  /** Its VAT. */
  parts: { code: string; rate: number; vat: number }[];
}

/** The oldest first. */
export async function invoicesOfPartners(
  books: Books,
  kind: InvoiceKind,
  partners: readonly string[],
): Promise<PartnerInvoice[]> {
  const { invoices, partner: column, sums } = invoiceTables[kind];
  const found: PartnerInvoice[] = [];
  const { groups } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  // Only an entry that shows one of the two, waiting VAT or due VAT of this kind, gives an answer:
  // true for waiting alone, false for due alone. Both, neither or no entry give null.
  const hasWaited = (invoice: number) => {
    const entry = booked.get(groups[kind].get(invoice) ?? 0);
    const isDue = entry !== undefined && entry[kind].count > 0;
    // An entry may hold all notes of a day.
    return entry && entry.isWaiting !== isDue ? entry.isWaiting : null;
  };
  // The query below joins these sums, and an invoice that has none there is missing from the
  // result.
  await ensureDocumentSums(books.importId);
  const [rateOf, rated] = [await ratesOfCodes(books), await withRates(books, kind)];
  for await (const some of slicesInTurns(partners)) {
    // The order by date holds within a slice, so it holds among the invoices of one partner, but
    // not across slices.
    const rows = await getDatabase().all<CodedSum & Pick<PartnerInvoice, 'partner' | 'number' | 'owed'>>(
      `SELECT invoice.id AS invoice, invoice.invoice_no AS number, invoice.${column} AS partner,
         line.tax_code AS code, line.base, line.vat, line.owed
       FROM ${invoices} invoice JOIN ${sums} line ON line.import_id = ? AND line.invoice_id = invoice.id
       WHERE invoice.import_id = ? AND invoice.${column} IN (${placeholders(some)})
       ORDER BY invoice.invoice_date, invoice.id`,
      [books.importId, books.importId, ...some],
    );
    for (const sums of groupedBy(rows, ({ invoice }) => invoice).values()) {
      const [{ invoice, partner, number }] = sums as [(typeof rows)[number]];
      const parts = sums.flatMap(rated).map(({ code, vat }) => ({ code, rate: rateOf(code), vat }));
      const taxed = parts.filter(({ rate, vat }) => rate > 0 && vat !== 0);
      // What is owed counts the lines without VAT too: 119 with VAT of 19 and a deposit of 10 give
      // 129 owed, but one part.
      found.push({ partner, number, owed: sumOf(sums, 'owed'), hasWaited: hasWaited(invoice), parts: taxed });
    }
  }
  return found;
}
