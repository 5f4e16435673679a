import { addTo, groupedBy } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';
import type { MovedVat, Payment } from './movedVat.ts';
import { ratesTogether } from './paidPrices.ts';

/** Who charged VAT that names nobody, where one entry pays several: a bank's whole statement may be one. */

interface Known {
  /** The rates that a partner charges on payment, as far as invoices tell. */
  ratesOf: (partner: string) => number[];
  /** As `ratesPaidOn` has them. */
  times: number[][];
  /** Whether it matters who charged it: else only what is certain is told. */
  withNames: boolean;
}

/** By the line's place. */
export function payeesOf(moved: MovedVat[], known: Known): ReadonlyMap<number, Payment> {
  const nameless = moved.filter(({ partner, payments }) => partner === '' && payments.length > 0);
  return new Map(
    [...groupedBy(nameless, ({ entry }) => entry).values()].flatMap((lines) => {
      const payments = lines[0]?.payments ?? [];
      return [
        ...(inOrder(lines, payments, known) ?? (known.withNames ? nearest(lines, payments, known) : [])),
      ];
    }),
  );
}

/** Many programs write VAT in the order of the payments. It is believed where it explains most. */
function inOrder(lines: MovedVat[], payments: readonly Payment[], { ratesOf, times }: Known) {
  const found = new Map<number, Payment>();
  let start = 0;
  for (const payment of payments) {
    const { partner, amount } = payment;
    const isMixed = ({ vat, rate }: MovedVat) => {
      const share = (vat / (amount - vat)) * 100;
      const rates = ratesOf(partner);
      return rate === 0 && Math.min(...rates) < share && share < Math.max(...rates);
    };
    const count =
      [1, 2, 3, 4].find((length) => {
        const some = lines.slice(start, start + length);
        return some.length === length && ratesTogether(some, amount, times);
      }) ?? Number(lines.slice(start, start + 1).some(isMixed));
    for (const line of lines.slice(start, start + count)) found.set(line.id, payment);
    start += count;
  }
  const explained = lines.filter(({ id }) => found.has(id));
  return Math.abs(sumOf(explained, 'vat')) > Math.abs(sumOf(lines, 'vat')) / 2 ? found : null;
}

/** The payment in which VAT has the share of a rate: of one that the payee charges, or else of any. Each is taken once. */
function nearest(lines: MovedVat[], payments: readonly Payment[], { ratesOf, times }: Known) {
  const found = new Map<number, Payment>();
  const sorted = payments.toSorted((one, other) => one.amount - other.amount);
  const usual = new Map<number, Payment[]>();
  for (const payment of sorted) for (const rate of ratesOf(payment.partner)) addTo(usual, rate, payment);
  const taken = new Set<Payment>();
  for (const line of lines) {
    const rates = line.rate ? [line.rate] : (times.at(-1) ?? []);
    const free = (some: (rate: number) => readonly Payment[]) =>
      rates
        .flatMap((rate) => besides(line.vat, rate, some(rate), taken))
        .sort((a, b) => a.distance - b.distance)[0];
    const payment = (free((rate) => usual.get(rate) ?? []) ?? free(() => sorted))?.payment;
    if (!payment) continue;
    taken.add(payment);
    found.set(line.id, payment);
  }
  return found;
}

/** The next payments below and above the price that some VAT has at a rate, unless they are far from it. */
function besides(vat: number, rate: number, sorted: readonly Payment[], taken: ReadonlySet<Payment>) {
  const price = vat * (1 + 100 / rate);
  let [low, high] = [0, sorted.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((sorted[middle]?.amount ?? 0) < price) low = middle + 1;
    else high = middle;
  }
  return [-1, 1].flatMap((step) => {
    for (let place = step < 0 ? low - 1 : low; ; place += step) {
      const payment = sorted[place];
      const distance = payment ? Math.abs((vat / (payment.amount - vat)) * 100 - rate) : 1;
      if (!payment || !(distance < 0.5)) return [];
      if (!taken.has(payment)) return { payment, distance };
    }
  });
}
