/*
 * Checks that VAT without a known rate is shared among rates with nothing lost, on notes and
 * invoices made up in memory. `rated` fills in what a case leaves out, and `byRate` reduces the
 * answer to totals, which the cases compare instead of rows.
 */
import { expect, test } from 'vitest';
import { sumOf } from '../../../utils/money.ts';
import type { DueVat } from './dueVat.ts';
import type { MovedVat } from './movedVat.ts';
import type { PaidInvoices } from './paidInvoices.ts';
import { ratedVat } from './ways.ts';

const notes = (count: number, of: Partial<MovedVat> = {}): MovedVat[] =>
  Array.from({ length: count }, (_, id) => ({
    kind: 'purchase',
    id,
    entry: id,
    day: '2025-03-31',
    vat: 30,
    partner: '',
    code: '',
    rate: 0,
    payments: [],
    ...of,
  }));

function rated(moved: MovedVat[], known: Partial<PaidInvoices>, withNames = true) {
  const none = { atOnce: [], waited: [], guessed: [], payments: new Map<string, number>() };
  return ratedVat(moved, {
    moved,
    paid: { ...none, usualRates: () => [], ...known },
    times: [[19, 9, 5]],
    standardRate: 19,
    withNames,
    counted: (some) => Promise.resolve(some),
  });
}

/**
 * VAT at other rates drops out here, so it would show as missing from the totals.
 */
const byRate = (told: DueVat[]) =>
  Object.fromEntries(
    [19, 9].map((rate) => [
      rate,
      Math.round(
        sumOf(
          told.filter((one) => one.rate === rate),
          'vat',
        ),
      ),
    ]),
  );

test('thousands of notes without a name are shared out as one sum among as many partners', async () => {
  const waited = Array.from({ length: 2000 }, (_, place) => [
    { partner: `P${place}`, rate: 19, vat: 20 },
    { partner: `P${place}`, rate: 9, vat: 20 },
  ]).flat();
  const told = await rated(notes(2000), { waited });
  // 2000 notes of 30 make 60,000; what waits is 40,000 at each rate, so each gets half.
  expect(byRate(told)).toEqual({ 19: 30_000, 9: 30_000 });
  // A row for each note and each partner's rate would make 2000 × 4000, or eight million.
  expect(told.length).toBeLessThanOrEqual(waited.length);
});

// Each case moves 60: 2 × 30, or 2000 × 0.03. No invoices give a proportion to share by, as 50 and
// -50 cancel out, so all is expected at the standard 19.
test.each<[string, MovedVat[], DueVat[]]>([
  ['nobody has invoices', notes(2), []],
  [
    'those of a partner come to nothing',
    notes(2, { partner: 'P' }),
    [
      { partner: 'P', rate: 9, vat: 50 },
      { partner: 'P', rate: 9, vat: -50 },
    ],
  ],
  ['they are of a few bani, and come to nothing', notes(2000, { partner: 'P', vat: 0.03 }), []],
])('no VAT is lost where %s', async (_, moved, waited) => {
  for (const withNames of [true, false]) {
    expect(byRate(await rated(moved, { waited }, withNames))).toEqual({ 19: 60, 9: 0 });
  }
});
