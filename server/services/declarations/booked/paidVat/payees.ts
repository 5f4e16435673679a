import { addTo, groupedBy, placeAmong } from '../../../../utils/lists.ts';
import { inTurns } from '../../../../utils/longLists.ts';
import { sumOf } from '../../../../utils/money.ts';
import type { MovedVat, Payment } from './movedVat.ts';
import type { PaidInvoices } from './paidInvoices.ts';
import { ratesTogether } from './paidPrices.ts';

/** Who charged VAT that names nobody, where one entry pays several: a bank's whole statement may be one. */

interface Known {
  paid: Pick<PaidInvoices, 'usualRates' | 'hasRates'>;
  /** As `ratesPaidOn` has them. */
  times: number[][];
}

/** By the id of its line. */
export async function payeesOf(
  moved: readonly MovedVat[],
  known: Known,
): Promise<ReadonlyMap<number, Payment>> {
  const payees = new Map<number, Payment>();
  const nameless = moved.filter(({ partner, payments }) => partner === '' && payments.length > 0);
  for (const lines of groupedBy(nameless, ({ entry }) => entry).values()) {
    const [{ kind, payments }] = lines as [MovedVat];
    const ordered = await inOrder(lines, payments, known);
    const explained = lines.filter(({ id }) => ordered.has(id));
    const isOrdered = Math.abs(sumOf(explained, 'vat')) > Math.abs(sumOf(lines, 'vat')) / 2;
    // Of sales only the rates matter: what all customers paid tells them better.
    const found = isOrdered ? ordered : kind === 'purchase' ? await nearest(lines, payments, known) : [];
    for (const [id, payment] of found) payees.set(id, payment);
  }
  return payees;
}

/** Many programs write VAT in the order of the payments, with a line for each rate. */
async function inOrder(lines: MovedVat[], payments: readonly Payment[], { paid, times }: Known) {
  const found = new Map<number, Payment>();
  let start = 0;
  await inTurns(payments, (payment) => {
    const rates = paid.usualRates(payment.partner).map(({ rate }) => rate);
    // Who charges no VAT would take that of the next payment.
    const isKnown = paid.hasRates(payment.partner);
    const isOfTwo = ({ vat, rate }: MovedVat) => {
      const share = (vat / (payment.amount - vat)) * 100;
      return isKnown && rate === 0 && Math.min(...rates) < share && share < Math.max(...rates);
    };
    const next = (count: number) => lines.slice(start, start + count);
    const count = [1, 2, 3, 4].find(
      (some) => next(some).length === some && ratesTogether(next(some), payment.amount, times),
    );
    const own = next(count ?? Number(next(1).some(isOfTwo)));
    for (const { id } of own) found.set(id, payment);
    start += own.length;
  });
  return found;
}

/** The payment in which VAT has the share of a rate: of one that the payee charges, or else of any. Each is taken once. */
async function nearest(lines: MovedVat[], payments: readonly Payment[], { paid, times }: Known) {
  const found = new Map<number, Payment>();
  const sorted = payments.toSorted((one, other) => one.amount - other.amount);
  const ofRates = new Map<number, Payment[]>();
  for (const payment of sorted) {
    for (const { rate } of paid.usualRates(payment.partner)) addTo(ofRates, rate, payment);
  }
  const taken = new Set<Payment>();
  const all = besides(sorted, taken);
  const usual = new Map(Array.from(ofRates, ([rate, some]) => [rate, besides(some, taken)]));
  await inTurns(lines, ({ id, vat, rate }) => {
    const rates = rate ? [rate] : (times.at(-1) ?? []);
    const closest = (paidAt: (rate: number) => ReturnType<typeof besides> | undefined) =>
      rates
        .flatMap((one) => paidAt(one)?.(vat, one) ?? [])
        .sort((one, other) => one.distance - other.distance)[0]?.payment;
    const payment = closest((one) => usual.get(one)) ?? closest(() => all);
    if (!payment) return;
    taken.add(payment);
    found.set(id, payment);
  });
  return found;
}

/**
 * Finds the next payments below and above the price that some VAT has at a rate, unless they are far from it. Those that are
 * taken are passed over: thousands may be alike.
 */
function besides(rising: readonly Payment[], taken: ReadonlySet<Payment>) {
  const amounts = Float64Array.from(rising, ({ amount }) => amount);
  const ways = [-1, 1].map((step) => {
    const isTaken = (place: number) => taken.has(rising[place] as Payment);
    // From one that is taken to the next that may not be.
    const onward = Int32Array.from(rising, (_, place) => place + step);
    return (start: number) => {
      let place = start;
      while (isTaken(place)) {
        const next = onward[place] as number;
        if (isTaken(next)) onward[place] = onward[next] as number;
        place = onward[place] as number;
      }
      return rising[place];
    };
  });
  return (vat: number, rate: number) => {
    const above = placeAmong(amounts, vat * (1 + 100 / rate));
    return ways.flatMap((untaken, isUp) => {
      const payment = untaken(above - 1 + isUp);
      const distance = payment ? Math.abs((vat / (payment.amount - vat)) * 100 - rate) : 1;
      return payment && distance < 0.5 ? { payment, distance } : [];
    });
  };
}
