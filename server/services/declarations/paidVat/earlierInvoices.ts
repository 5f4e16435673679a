import { sumOf } from '../../../utils/money.ts';
import {
  hasDocuments,
  importAsPeriod,
  openBooks,
  periodsBeside,
  type Books,
  type InvoiceKind,
} from '../../books/index.ts';
import { findImport } from '../../books/views/record.ts';
import { taxedInvoices, type TaxedInvoice } from './taxedInvoices.ts';

/** Finds in the half year before a file what its partners owed, or were owed, when it began: the oldest invoices first. */
export function earlierInvoices(books: Books, kind: InvoiceKind) {
  let earlier: Promise<Books[]> | undefined;
  return async (owed: ReadonlyMap<string, number>): Promise<ReadonlyMap<string, TaxedInvoice[]>> => {
    const found = new Map<string, TaxedInvoice[]>();
    const isOpen = (partner: string) =>
      (owed.get(partner) ?? 0) - sumOf(found.get(partner) ?? [], 'owed') > 0.01;
    for (const one of await (earlier ??= halfYearBefore(books))) {
      const left = [...owed.keys()].filter(isOpen);
      if (left.length === 0) break;
      const invoices = await taxedInvoices(one, kind, 'partner', left);
      for (const invoice of invoices.reverse()) {
        const known = found.get(invoice.partner);
        if (known) known.unshift(invoice);
        else found.set(invoice.partner, [invoice]);
      }
    }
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
