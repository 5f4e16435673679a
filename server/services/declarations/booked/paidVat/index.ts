/*
 * Adds up by rate the VAT that payments made due and sorts it into three fields of the D394. For
 * purchases, and for sales where the firm is on cash VAT itself, dueOnPayment joins what the
 * journal moved from 4428 with what paid invoices had booked at once; byRate then sums it. A firm
 * that is not on cash VAT fills tvaDedAI alone.
 */
import type { Months } from '../../../../../contract/declaredMonths.ts';
import type { D394Information } from '../../../../../contract/generatedDeclarations.ts';
import { vatRatesSince } from '../../../../data/legalLimits.ts';
import type { Books, InvoiceKind } from '../../../books/index.ts';
import { wholeEitherWay as lei } from '../../../statements/statementRows.ts';
import {
  fromCashVat,
  hasLeftCashVat,
  suppliersOnCashVat,
  withoutOtherSuppliers,
} from './cashVatSuppliers.ts';
import type { DueVat } from './dueVat.ts';
import { movedVat, type MovedVat } from './movedVat.ts';
import { paidInvoices } from './paidInvoices.ts';
import { ratesPaidOn } from './paidPrices.ts';
import { ratedVat, type Known } from './ways.ts';

interface Declared {
  months: Months | null;
  /** The last one of the period. */
  day: string;
  onCashVat: boolean;
}

/** What fell due in the period because an invoice was paid: of suppliers on cash VAT, and of a firm that is on it itself. */
export async function vatOnPayment(
  books: Books,
  declared: Declared,
): Promise<Pick<D394Information, 'tvaDedAI' | 'tvaDed' | 'tvaCol'>> {
  const { day, onCashVat } = declared;
  const hasLeft = !onCashVat && (await hasLeftCashVat(books, day));
  // Who is on cash VAT, or was, has it on what all suppliers charge: then it matters who they are.
  const purchases = await dueOnPayment(books, 'purchase', { ...declared, withNames: onCashVat || hasLeft });
  if (!onCashVat) {
    const counted = hasLeft ? await withoutOtherSuppliers(books, purchases, day) : purchases;
    return { tvaDedAI: byRate(counted), tvaDed: {}, tvaCol: {} };
  }
  const partners = purchases.map(({ partner }) => partner);
  const isOnCashVat = await suppliersOnCashVat(books, partners, day);
  // Sales are summed by rate alone, so a line that names no customer is no reason to search
  // further.
  return {
    tvaDedAI: byRate(purchases.filter(({ partner }) => isOnCashVat(partner))),
    tvaDed: byRate(purchases.filter(({ partner }) => !isOnCashVat(partner))),
    tvaCol: byRate(await dueOnPayment(books, 'sales', { ...declared, withNames: false })),
  };
}

async function dueOnPayment(
  books: Books,
  kind: InvoiceKind,
  { months, day, onCashVat, withNames }: Declared & Pick<Known, 'withNames'>,
): Promise<DueVat[]> {
  const moved = await movedVat(books, kind, months);
  const counted = async (some: MovedVat[]) => (onCashVat ? some : await fromCashVat(books, some, day));
  const due = await counted(moved);
  // Invoices of earlier files are searched only if some moved VAT lacks its rate, or its partner
  // where names matter; otherwise the journal tells enough.
  const withWaited = due.some(({ rate, partner }) => rate === 0 || (withNames && partner === ''));
  const [standardRate = 0] = vatRatesSince(day, { standard: true });
  // Gets all of moved, not just due: paidInvoices takes it off what an entry booked on 4426 or
  // 4427, so that the same VAT is not counted again in atOnce.
  const paid = await paidInvoices(books, kind, { months, onCashVat, moved, withWaited, standardRate });
  const known = { moved, paid, times: ratesPaidOn(day), standardRate, withNames, counted };
  return [...paid.atOnce, ...(await ratedVat(due, known))];
}

function byRate(some: DueVat[]): Record<number, number> {
  const sums: Record<number, number> = {};
  for (const { rate, vat } of some) sums[rate] = (sums[rate] ?? 0) + vat;
  // Applied to the sum of a rate, not to each invoice, so that fractions add up first.
  return Object.fromEntries(Object.entries(sums).map(([rate, vat]) => [rate, lei(vat)]));
}
