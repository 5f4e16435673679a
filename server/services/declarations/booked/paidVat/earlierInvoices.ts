/*
 * Walks back from the latest earlier file to the oldest, within six periods, and collects invoices
 * until they cover what each partner owed. The returned function can be called for one group of
 * partners after another: the calls share the promise of the file list, so the periods are looked
 * up once.
 */
import { addTo } from '../../../../utils/lists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  hasDocuments,
  importAsPeriod,
  openBooks,
  periodsBeside,
  type Books,
  type InvoiceKind,
} from '../../../books/index.ts';
import { findImport } from '../../../books/record.ts';
import { invoicesOfPartners, type PartnerInvoice } from './partnerInvoices.ts';

/** Finds in the half year before a file what its partners owed, or were owed, when it began: the oldest invoices first. */
export function earlierInvoices(books: Books, kind: InvoiceKind) {
  let earlier: Promise<Books[]> | undefined;
  return async (owed: ReadonlyMap<string, number>): Promise<ReadonlyMap<string, PartnerInvoice[]>> => {
    const found = new Map<string, PartnerInvoice[]>();
    const left = new Map(owed);
    for (const one of await (earlier ??= halfYearBefore(books))) {
      // With 100 owed and an invoice of 119 in the latest file, -19 is left, so older files are
      // not asked about him.
      const open = [...left].flatMap(([partner, amount]) => (amount > 0.01 ? partner : []));
      if (open.length === 0) break;
      const invoices = await invoicesOfPartners(one, kind, open);
      for (const invoice of invoices.reverse()) {
        const { partner } = invoice;
        addTo(found, partner, invoice);
        left.set(partner, round2((left.get(partner) ?? 0) - invoice.owed));
      }
    }
    // The lists grew from the latest file backwards; openDebts in paidDebts.ts relies on the last
    // one being the latest.
    for (const latestFirst of found.values()) latestFirst.reverse();
    return found;
  };
}

/** The latest first. */
async function halfYearBefore(books: Books): Promise<Books[]> {
  const file = await findImport(books.importId);
  if (!file) return [];
  const start = importAsPeriod(file).firstDay;
  const earlier = (await periodsBeside(file, hasDocuments)).filter(({ lastDay }) => lastDay < start);
  return earlier
    .slice(-6)
    .reverse()
    .flatMap(({ imports }) => imports.map(({ id }) => openBooks(id)));
}
