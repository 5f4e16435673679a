import { vatRates, vatRatesOn } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import type { UsualRate } from './paidInvoices.ts';

/** What the amounts of VAT and payments tell of each other. */

/** The rates of invoices that are still paid on a day, time by time and the latest first; all of them stand last. */
export function ratesPaidOn(day: string): number[][] {
  const oldest = fiveYearsBefore(day);
  const ends = vatRates.flatMap(({ until = '' }) => (oldest < until && until < day ? until : []));
  const times = [day, ...[...new Set(ends)].sort().reverse()].map(vatRatesOn);
  return [...times, [...new Set(times.flat())]];
}

/** Nobody can be made to pay what is older. */
export const fiveYearsBefore = (day: string) => `${Number(day.slice(0, 4)) - 5}${day.slice(4)}`;

/**
 * The rates at which some VAT and its bases come to what is paid; null where none do. VAT at the same rate seldom stands
 * apart, and most invoices are of the latest time: others must come nearer, by some bani.
 */
export function ratesTogether(
  lines: { vat: number; rate: number }[],
  paid: number,
  times: number[][],
): number[] | null {
  if (round2(paid) === 0) return null;
  // Programs round VAT line by line.
  const tolerance = Math.max(0.5, Math.abs(paid) / 10_000);
  const [best] = times
    .flatMap((rates, age) =>
      combinations(rates, lines.length).map((some) => {
        const left = some.reduce((sum, rate, i) => sum - (lines[i]?.vat ?? 0) * (1 + 100 / rate), paid);
        const isApart = new Set(some).size === some.length;
        return { some, distance: Math.abs(left), doubt: age / 10 + (isApart ? 0 : 0.2) };
      }),
    )
    .filter(
      ({ some, distance }) =>
        distance < tolerance && lines.every((line, i) => [0, some[i]].includes(line.rate)),
    )
    .sort((one, other) => one.distance + one.doubt - other.distance - other.doubt);
  return best?.some ?? null;
}

/** None where there are too many to try. */
function combinations(rates: readonly number[], length: number): number[][] {
  if (rates.length ** length > 1000) return [];
  let all: number[][] = [[]];
  for (let i = 0; i < length; i += 1) all = all.flatMap((some) => rates.map((rate) => [...some, rate]));
  return all;
}

interface Part {
  rate: number;
  /** Of the VAT. */
  part: number;
}

/** The rates that VAT has in a payment by its share there; null where that tells none. */
export function ratesInPayment(
  vat: number,
  amount: number,
  usual: readonly UsualRate[],
  times: number[][],
): Part[] | null {
  const share = (vat / (amount - vat)) * 100;
  const [low, high, another] = usual.toSorted((one, other) => one.rate - other.rate).map(({ rate }) => rate);
  const taxed = usual.reduce((sum, one) => sum + one.share * (1 + 100 / one.rate), 0);
  // Where a part of the invoices has no VAT, such as a deposit on bottles, it says nothing of two rates.
  if (low && high && !another && low < share && share < high && taxed > 0.995) {
    const atHigh = (high * (share - low)) / share / (high - low);
    return [
      { rate: high, part: atHigh },
      { rate: low, part: 1 - atHigh },
    ];
  }
  const [best] = (low ? usual.map(({ rate }) => rate) : (times.at(-1) ?? []))
    .map((rate) => ({ rate, distance: Math.abs(rate - share) }))
    .filter(({ distance }) => distance < 0.5)
    .sort((one, other) => one.distance - other.distance);
  return best ? [{ rate: best.rate, part: 1 }] : null;
}
