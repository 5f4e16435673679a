/*
 * Sums by rate the VAT that fell due on payment, for the three fields of the D394 information. For
 * purchases, and for sales if the firm is on cash VAT itself, it takes what the journal moved,
 * looks up the paid invoices, and lets these supply the rates and partners that the journal does
 * not tell. The amounts are then added up by rate.
 */
import type { Months } from '../../../../contract/declaredMonths.ts';
import type { D394Information } from '../../../../contract/generatedDeclarations.ts';
import { vatRatesSince } from '../../../data/legalLimits.ts';
import type { Books, InvoiceKind } from '../../books/index.ts';
import { lei } from '../declarationXml.ts';
import { fromCashVat, suppliersOnCashVat } from './cashVatSuppliers.ts';
import type { DueVat } from './dueVat.ts';
import { movedVat, type MovedVat } from './movedVat.ts';
import { paidInvoices } from './paidInvoices.ts';
import { ratesPaidOn } from './paidPrices.ts';
import { ratedVat } from './ways.ts';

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
  const purchases = await dueOnPayment(books, 'purchase', declared);
  // Here the purchases have already been narrowed to suppliers on cash VAT, so they need no second
  // test.
  if (!declared.onCashVat) return { tvaDedAI: byRate(purchases), tvaDed: {}, tvaCol: {} };
  const partners = purchases.map(({ partner }) => partner);
  // The two filters below are opposites, so a purchase lands in exactly one of the two fields.
  const isOnCashVat = await suppliersOnCashVat(books, partners, declared.day);
  return {
    tvaDedAI: byRate(purchases.filter(({ partner }) => isOnCashVat(partner))),
    tvaDed: byRate(purchases.filter(({ partner }) => !isOnCashVat(partner))),
    tvaCol: byRate(await dueOnPayment(books, 'sales', declared)),
  };
}

async function dueOnPayment(
  books: Books,
  kind: InvoiceKind,
  { months, day, onCashVat }: Declared,
): Promise<DueVat[]> {
  const moved = await movedVat(books, kind, months);
  // Handed on to the rating step as well, so that the same restriction can be applied there.
  const counted = async (some: MovedVat[]) => (onCashVat ? some : await fromCashVat(books, some, day));
  const due = await counted(moved);
  // Only of a firm on cash VAT the form tells its suppliers apart.
  const withNames = onCashVat && kind === 'purchase';
  // Invoices whose VAT waited are looked up only if some moved VAT lacks its rate, or a name that
  // the form needs; otherwise that work is spared.
  const withWaited = due.some(({ rate, partner }) => rate === 0 || (withNames && partner === ''));
  const [standardRate = 0] = vatRatesSince(day, { standard: true });
  const paid = await paidInvoices(books, kind, { months, onCashVat, moved, withWaited, standardRate });
  const known = { moved, paid, times: ratesPaidOn(day), standardRate, withNames, counted };
  return [...paid.atOnce, ...(await ratedVat(due, known))];
}

function byRate(some: DueVat[]): Record<number, number> {
  const sums: Record<number, number> = {};
  for (const { rate, vat } of some) sums[rate] = (sums[rate] ?? 0) + vat;
  // Only the total of a rate goes through lei, not the single amounts, so rounding does not add
  // up.
  return Object.fromEntries(Object.entries(sums).map(([rate, vat]) => [rate, lei(vat)]));
}
