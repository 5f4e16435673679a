import { groupedBy } from '../../../utils/lists.ts';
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
import { isOnCashVat } from '../firmOnForm.ts';
import { invoicesOfPartners, type PartnerInvoice } from './partnerInvoices.ts';

export interface EarlierInvoice extends PartnerInvoice {
  /** Whether the firm was on cash VAT then, if it is now. */
  onCashVat: boolean;
}

/** Finds in the half year before a file what its partners owed, or were owed, when it began: the oldest invoices first. */
export function earlierInvoices(books: Books, kind: InvoiceKind) {
  let earlier: ReturnType<typeof halfYearBefore> | undefined;
  return async (owed: ReadonlyMap<string, number>): Promise<ReadonlyMap<string, EarlierInvoice[]>> => {
    const found = new Map<string, EarlierInvoice[]>();
    const isOpen = (partner: string) =>
      (owed.get(partner) ?? 0) - sumOf(found.get(partner) ?? [], 'owed') > 0.01;
    for (const { earlierBooks, onCashVat } of await (earlier ??= halfYearBefore(books))) {
      const left = [...owed.keys()].filter(isOpen);
      if (left.length === 0) break;
      const invoices = await invoicesOfPartners(earlierBooks, kind, left);
      for (const [partner, own] of groupedBy(invoices, (invoice) => invoice.partner)) {
        const invoiced = own.map((invoice) => ({ ...invoice, onCashVat }));
        found.set(partner, [...invoiced, ...(found.get(partner) ?? [])]);
      }
    }
    return found;
  };
}

/** The latest first. */
async function halfYearBefore(books: Books): Promise<{ earlierBooks: Books; onCashVat: boolean }[]> {
  const file = await findImport(books.importId);
  if (!file) return [];
  const start = importAsPeriod(file).firstDay;
  // Many programs write in no file that the firm is on it.
  const isTold = isOnCashVat(file.company_tax_type);
  const earlier = (await periodsBeside(file, hasDocuments)).filter(({ lastDay }) => lastDay < start);
  return earlier
    .slice(-6)
    .reverse()
    .flatMap(({ imports }) =>
      imports.map(({ id, company_tax_type }) => {
        return { earlierBooks: openBooks(id), onCashVat: !isTold || isOnCashVat(company_tax_type) };
      }),
    );
}
