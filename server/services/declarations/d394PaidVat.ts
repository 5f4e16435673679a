/*
 * Works out, by VAT rate, the VAT that falls due or becomes deductible because an invoice was
 * paid. What moved within the months is found once, then joined for each kind of invoice with what
 * was booked at once. Purchases are split by whether their supplier is on cash VAT, and sales are
 * read only where the firm itself is on it.
 */
import type { Months } from '../../../contract/declaredMonths.ts';
import type { D394Information } from '../../../contract/generatedDeclarations.ts';
import { vatRatesSince } from '../../data/legalLimits.ts';
import type { Books } from '../books/index.ts';
import { cashVatSuppliers } from './cashVatSuppliers.ts';
import { lei } from './declarationXml.ts';
import { movedVat, type PaidVat } from './movedVat.ts';
import { tellRatesOfNotes } from './ratesOfNotes.ts';
import { vatBookedAtOnce } from './vatAtOnce.ts';

interface Declared {
  months: Months | null;
  /** The last one of the period. */
  day: string;
  onCashVat: boolean;
}

/** What fell due in the period because an invoice was paid: of suppliers on cash VAT, and of a firm that is on it itself. */
export async function vatOnPayment(
  books: Books,
  { months, day, onCashVat }: Declared,
): Promise<Pick<D394Information, 'tvaDedAI' | 'tvaDed' | 'tvaCol'>> {
  const moved = await movedVat(books, day, months);
  // Awaited before anything reads the rates in moved, as the sums below are grouped by them.
  await tellRatesOfNotes(books, moved, day);
  const known = { months, onCashVat, moved };
  const ofKind = async (kind: PaidVat['kind']) => [
    ...moved.filter((one) => one.kind === kind),
    ...(await vatBookedAtOnce(books, kind, known)),
  ];
  const purchases = await ofKind('purchase');
  const isFromCashVat = await cashVatSuppliers(books, purchases, { day, onCashVat });
  const [standardRate = 0] = vatRatesSince(day, { standard: true });
  const byRate = (some: PaidVat[]) => {
    const sums: Record<number, number> = {};
    // VAT whose rate is still unknown goes under the standard rate of the day, and each rate is
    // rounded once, after adding.
    for (const { rate, vat } of some) sums[rate ?? standardRate] = (sums[rate ?? standardRate] ?? 0) + vat;
    return Object.fromEntries(Object.entries(sums).map(([rate, vat]) => [rate, lei(vat)]));
  };
  return {
    tvaDedAI: byRate(purchases.filter(isFromCashVat)),
    tvaDed: onCashVat ? byRate(purchases.filter((one) => !isFromCashVat(one))) : {},
    tvaCol: onCashVat ? byRate(await ofKind('sales')) : {},
  };
}
