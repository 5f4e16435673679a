/*
 * Runs the quarterly EU statistics against a migrated database: made-up books are imported for a
 * user, and the result is asked for by user, tax code, quarter and year. Expected figures are
 * worked out by hand, or taken from the recapitulative statement that is generated from the same
 * import.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { generateD390FromSaft } from '../declarations/filed/d390Generator.ts';
import { computeStatisticaUe } from './euTrade.ts';

const db = getDatabase();
beforeAll(migrate);
// The faked date of one test must not reach the next.
afterEach(() => vi.useRealTimers());

test('sums the quarter by month, account and country, each invoice once', async () => {
  const userId = await createUser(db);
  const file = emptyBooks({ start_date: '2025-03-01' });
  const sell = (customer: string, address_country: string, amount: number, more = {}) => {
    file.customer(customer, { address_country });
    file.sale({ customer, lines: [{ account_id: '707', amount, ...more }] });
  };
  // EL and gr with a space are one country, and the debit line lowers its sales: 100 + 10 - 3 =
  // 107.
  sell('Elpis', 'EL', 100);
  sell('Athina', 'gr ', 10);
  sell('Athina', 'gr ', 3, { debit_credit_indicator: 'D' });
  // Switzerland is outside the union and Romania is the firm's own country, so neither 1000
  // appears.
  sell('Zürich', 'CH', 1000);
  sell('Cluj', 'RO', 1000);
  file.supplier('Berlin', { address_country: 'DE' });
  // Counts in February by its own date, though the file is that of March.
  file.purchase({
    supplier: 'Berlin',
    invoice_date: '2025-02-27',
    lines: [{ account_id: '371', amount: 40 }],
  });
  // Lies before the quarter, so purchases stay at 40.
  file.purchase({
    supplier: 'Berlin',
    invoice_date: '2024-12-30',
    lines: [{ account_id: '371', amount: 5 }],
  });
  // The second import of the same file must not double the amounts, nor the count of imports.
  for (let time = 0; time < 2; time += 1) await importFixture(db, file, { userId });

  const { cui } = file.header;
  const { months, ...rest } = await computeStatisticaUe(userId, cui, '1', '2025');
  expect(rest).toEqual({
    cui,
    company_name: 'Exemplu SRL',
    trimestru: 1,
    an: 2025,
    imports: 1,
    grandTotals: { sales: 107, purchases: 40 },
  });
  const row = (tara: string, tara_nume: string, amounts: object) =>
    expect.objectContaining({ tara, tara_nume, ...amounts });
  expect(months).toEqual([
    { month: '2025-01', rows: [], totals: { sales: 0, purchases: 0 } },
    {
      month: '2025-02',
      rows: [row('DE', 'Germania', { account_id: '371', sales: 0, purchases: 40 })],
      totals: { sales: 0, purchases: 40 },
    },
    {
      month: '2025-03',
      rows: [row('EL', 'Grecia', { sales: 107 })],
      totals: { sales: 107, purchases: 0 },
    },
  ]);
});

test('names 5,000 accounts a month, and adds up the others by country', async () => {
  const file = emptyBooks({ start_date: '2025-03-01' });
  file.customer('Berlin', { address_country: 'DE' });
  // Two accounts above the 5,000 that get rows of their own: they share one more row, so 5,001
  // rows still add up to 5,002.
  const lines = Array.from({ length: 5002 }, (_, i) => ({ account_id: `707.${10_000 + i}`, amount: 1 }));
  file.sale({ customer: 'Berlin', lines });
  const { userId } = await importFixture(db, file);
  const { months } = await computeStatisticaUe(userId, file.header.cui, '1', '2025');
  const { rows = [], totals } = months[2] ?? {};
  expect([rows.length, totals?.sales]).toEqual([5001, 5002]);
  // Letters sort after digits, so the collecting row comes last.
  expect(rows.at(-1)).toMatchObject({ account_id: 'Altele', tara: 'DE', sales: 2 });
});

test.each([
  ['2027-01-15', undefined, undefined, 4, 2026],
  ['2027-01-15', '2', undefined, 2, 2026],
  ['2027-01-15', '5', '26', 4, 2026],
  ['2026-04-01', '', '2024', 1, 2024],
])('on %s quarter %s of %s is %i/%i', async (today, trim, an, ...quarter) => {
  // Only Date is faked, so real timers go on running. Noon in UTC is the same day in Romania.
  vi.useFakeTimers({ now: new Date(`${today}T12:00:00Z`), toFake: ['Date'] });
  const { trimestru, an: year, imports } = await computeStatisticaUe(1, '99', trim, an);
  expect([trimestru, year, imports]).toEqual([...quarter, 0]);
});

test('agrees with the recapitulative statement', async () => {
  const userId = await createUser(db);
  for (const month of soundMonths) {
    const { importId } = await importFixture(db, soundFile('services', month), { userId });
    const { operations } = await generateD390FromSaft(importId);
    const { cui } = soundFile('services', month).header;
    const { months } = await computeStatisticaUe(userId, cui, 3, 2025);
    const { totals } = months.find((one) => one.month === month) ?? {};
    // Adds up the bases of operation types whose letter is in the text: LP takes both L and P.
    const sum = (types: string) =>
      operations.reduce((all, { tip, baza }) => all + (types.includes(tip) ? baza : 0), 0);
    expect([totals?.sales, totals?.purchases].map((amount) => Math.round(amount ?? 0))).toEqual([
      sum('LP'),
      sum('AS'),
    ]);
  }
});
