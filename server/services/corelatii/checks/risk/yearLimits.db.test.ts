/*
 * Runs the deductibility check on a real database to pin how its yearly limit is judged as months
 * are added. A helper imports one file per month for a single new user, checks the last import and
 * flattens its CDL-001 row into one text, which each case matches against a pattern. A separate
 * test expects the check to fail once its import is marked deleted. The migration must have run
 * before any import.
 */
import { beforeAll, expect, test } from 'vitest';
import { credit, debit, emptyBooks } from '../../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf } from '../../../../../test/fixtures/checkResults.ts';
import { createUser, importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../../config/database.ts';
import { migrate } from '../../../../migrate/index.ts';
import { markDeleted } from '../../../intake/importDeletion.ts';
import { verifyCheltuieliDeductibilitateLimitata } from './deductibility.ts';

beforeAll(migrate);

/** What the last of these months of 2025 says of coffee for 180 lei; each has its sales. The firm is older than they are. */
async function protocolAfter(sales: Record<number, number>, spentIn?: number): Promise<string> {
  const userId = await createUser(getDatabase());
  let importId = 0;
  for (const [month, sold] of Object.entries(sales)) {
    // Day 0 of the following month is the last day of this one: month 2 gives Date.UTC(2025, 2,
    // 0), which is 2025-02-28.
    const end = new Date(Date.UTC(2025, Number(month), 0)).toISOString().slice(0, 10);
    const file = emptyBooks({ start_date: `${end.slice(0, 7)}-01`, end_date: end });
    file.account('1012').opening_credit_balance = 200;
    file.account('5121').opening_debit_balance = 200;
    file.post([debit('5121', sold), credit('704', sold)]);
    // Object keys are strings, so spentIn is turned into one before comparing. Integer keys come
    // in ascending order, so the last key is the latest month.
    if (month === (spentIn?.toString() ?? Object.keys(sales).at(-1))) {
      file.post([debit('6231', 180), credit('5121', 180)]);
      // Turns a month with sales of 100 into a loss of 3,080, while 42,000 sold in January still
      // leaves the year 38,920 ahead.
      file.post([debit('628', 3000), credit('401', 3000)]);
    }
    ({ importId } = await importFixture(getDatabase(), file, { userId }));
  }
  const rows = (await resultsOf({ check: verifyCheltuieliDeductibilitateLimitata }, importId)).map(asRow);
  // Without a CDL-001 row this gives the text "undefined", which the case expecting silence
  // matches.
  return String(
    rows
      .find(([code]) => code === 'CDL-001')
      ?.slice(1, 4)
      .join(' | '),
  );
}

// Spending in month 1 goes unmentioned in month 2, which adds none, but spending in month 3 is
// still reported in month 12, when the year is final.
test.each<[name: string, sales: Record<number, number>, says: RegExp, spentIn?: number]>([
  ['a month with a loss in a good year', { 1: 42_000, 2: 100 }, /^ok .* cumulate de la începutul anului/],
  ['a year that has brought nothing yet', { 1: 100, 2: 100 }, /^avertisment .*până acum protocolul nu este/],
  ['a year that has brought nothing', monthsOf(100), /^avertisment .*integral nedeductibil, dacă/],
  ['a year whose last month had none', monthsOf(100), /^avertisment .*integral nedeductibil, dacă/, 3],
  ['a month after one with some', { 1: 100, 2: 100 }, /^undefined$/, 1],
  [
    'a month that stands alone',
    { 6: 100 },
    /^avertisment .*numai după sumele acestei perioade.*decide plafonul întregului an/,
  ],
])('CDL-001 of %s', async (_name, sales, says, spentIn) => {
  expect(await protocolAfter(sales, spentIn)).toMatch(says);
});

test('an import whose place another one takes meanwhile is refused as one that has gone', async () => {
  const { importId } = await importFixture(getDatabase(), emptyBooks());
  await markDeleted(getDatabase(), importId);
  const check = resultsOf({ check: verifyCheltuieliDeductibilitateLimitata }, importId);
  await expect(check).rejects.toMatchObject({ status: 404 });
});

function monthsOf(sold: number): Record<number, number> {
  return Object.fromEntries(Array.from({ length: 12 }, (_, index) => [index + 1, sold]));
}
