/*
 * Checks how `ratedVat` shares out VAT that has neither a rate nor payments beside it, so that
 * mostly the last ways decide. Each case builds alike notes of 30, says what invoices or usual
 * rates are known, and compares the totals at 19 and 9.
 */
import { expect, test } from 'vitest';
import { sumOf } from '../../../../utils/money.ts';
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

/**
 * What a case does not name stays empty, and the notes serve both as the VAT that is due and as
 * all that was moved.
 */
function rated(moved: MovedVat[], known: Partial<PaidInvoices>, withNames = true) {
  const none = { atOnce: [], waited: [], guessed: [], payments: new Map<string, number>() };
  return ratedVat(moved, {
    moved,
    paid: { ...none, usualRates: () => [], hasRates: () => false, ...known },
    times: [[19, 9, 5]],
    standardRate: 19,
    withNames,
    counted: (some) => Promise.resolve(some),
  });
}

/**
 * Shares are fractions, so only the total of a rate is rounded. VAT told at 5 would be missing
 * here and fail the comparison.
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
  // The notes come to 60,000 and the invoices to 80,000, so each invoice line of 20 gets 15, which
  // makes 30,000 at either rate.
  const told = await rated(notes(2000), { waited });
  expect(byRate(told)).toEqual({ 19: 30_000, 9: 30_000 });
  // One share for each invoice line at most: sharing out note by note would give 2000 times as
  // many.
  expect(told.length).toBeLessThanOrEqual(waited.length);
});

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
  // Names matter to `byOwnCode` only for notes with a rate. These have none, so both runs must put
  // all 60 at the standard rate.
  for (const withNames of [true, false]) {
    expect(byRate(await rated(moved, { waited }, withNames))).toEqual({ 19: 60, 9: 0 });
  }
});

const rest = (partner: string, rate: number, vat: number): DueVat => ({ partner, rate, vat });

// Two notes make 60. In the first case the invoices come to 10, so with the credit note counted 19
// would get -3000 and 9 would get 3060. In the second they come to 60.2, near enough to 60 for the
// negative one to keep its part.
test.each<[string, string, Partial<PaidInvoices>, Record<number, number>]>([
  [
    'a credit note that nearly cancels them has no part',
    '',
    { waited: [rest('P', 19, -500), rest('Q', 9, 510)] },
    { 19: 0, 9: 60 },
  ],
  [
    'one that was paid back has its part where all come to the VAT',
    '',
    { waited: [rest('P', 9, -30)], guessed: [rest('Q', 19, 90.2)] },
    { 19: 90, 9: -30 },
  ],
  [
    'a partner who has a credit note alone has his usual rates',
    'P',
    {
      waited: [rest('P', 19, -500), rest('Q', 19, 510)],
      // Only the proportion of the shares counts: 0.024 of 0.032 is three quarters, so 45 of the
      // 60 go to 19.
      usualRates: () => [
        { rate: 19, share: 0.024 },
        { rate: 9, share: 0.008 },
      ],
    },
    { 19: 45, 9: 15 },
  ],
  [
    'credit notes alone tell these, but no share',
    'P',
    { waited: [rest('Q', 19, 510)], usualRates: () => [{ rate: 9, share: 0 }] },
    { 19: 0, 9: 60 },
  ],
])(
  'what nothing tells is shared out as the invoices are that are left: %s',
  async (_, partner, known, expected) => {
    expect(byRate(await rated(notes(2, { partner }), known))).toEqual(expected);
  },
);
