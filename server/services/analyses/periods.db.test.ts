/*
 * Imports audit files into the database and compares what the period comparison, the dashboard and
 * the check history tell of them with figures worked out beforehand. Each test creates its own
 * user, so firms with the same `cui` do not mix between tests. `earning` builds a row of monthly
 * files whose opening balances carry on from one another, and tests then add a file or change the
 * check counts to see one effect at a time.
 */
import { beforeAll, expect, test } from 'vitest';
import { credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { figuresOf } from '../../../test/fixtures/soundBooks/figures.ts';
import { smallFiles } from '../../../test/fixtures/soundBooks/small/index.ts';
import { soundFigures, soundFile, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { periodDashboard } from './periodDashboard.ts';
import { checkHistoryOf, comparedCompanies, evolutionOf } from './periods.ts';

// The tables have to stand before the first test creates its user.
beforeAll(migrate);

const db = getDatabase();

test('each month of a firm stands once, with the result and the VAT of its statements', async () => {
  const userId = await createUser(db);
  const months = soundMonths.map((month) => soundFile('services', month));
  for (const file of months) await importFixture(db, file, { userId });
  const [company] = await comparedCompanies(userId);
  const shown = async () =>
    (await evolutionOf(userId, company?.cui ?? '')).evolutie.map(
      ({ perioada, venituri, profit, tvaDePlata, tvaDeRecuperat, facturiEmise, facturiPrimite }) => [
        ...[perioada, venituri, profit, tvaDePlata, tvaDeRecuperat, facturiEmise, facturiPrimite],
      ],
    );
  const [august, september] = soundMonths.map((month) => soundFigures('services', month));
  // August has VAT to pay and September some to recover, so each month fills one of the two
  // columns and leaves 0 in the other.
  const expected = [
    ['8/2025 - 8/2025', august?.revenues, august?.result, august?.vat.due, 0, 3, 4],
    ['9/2025 - 9/2025', september?.revenues, september?.result, 0, -(september?.vat.due ?? 0), 4, 4],
  ];
  expect(await shown()).toEqual(expected);

  // August is sent again with its `cui` written with RO and without leading zeros, and with
  // another spelling of the name. It has to replace the same month of the same firm, not add a
  // period or a company.
  const [again] = months;
  if (!again) throw new Error('No file');
  again.header.cui = `RO${again.header.cui.replace(/^0+/, '')}`;
  again.header.company_name = 'Someș Proiect & Asociații SRL';
  await importFixture(db, again, { userId });
  expect(await shown()).toEqual(expected);
  expect(await comparedCompanies(userId)).toEqual([company]);
  expect(company).toMatchObject({ company_name: 'Someș Proiect SRL' });
  expect((await periodDashboard(userId, `RO${company?.cui}`)).continuityIssues).toEqual([]);
  // A firm without books yields an empty list, not an error.
  expect(await evolutionOf(userId, '99')).toEqual({ cui: '99', evolutie: [] });
});

/** A firm that earns so much in each of these periods, from January on; without an amount there is no file. */
async function earning(...amounts: (number | null)[]) {
  const userId = await createUser(db);
  let balance = 0;
  for (const [index, amount] of amounts.entries()) {
    // The index still moves on, so a null leaves a gap in the months: the third amount belongs to
    // March even if February has no file.
    if (amount === null) continue;
    const file = emptyBooks({ start_date: `2025-${String(index + 1).padStart(2, '0')}-01` });
    // Day 0 of the following month is the last day of this one: index 1 gives `Date.UTC(2025, 2,
    // 0)`, 28 February. From April on, the end date stays as `emptyBooks` sets it.
    if (file.header.start_date < '2025-04')
      file.header.end_date = new Date(Date.UTC(2025, index + 1, 0)).toISOString().slice(0, 10);
    // What earlier periods earned is still owed by clients, so each file opens with the closing
    // balance of the one before. 1012 takes the same amount to keep the opening balances equal on
    // both sides.
    file.account('4111').opening_debit_balance = balance;
    file.account('1012').opening_credit_balance = balance;
    file.post([debit('4111', amount), credit('707', amount)]);
    await importFixture(db, file, { userId });
    balance += amount;
  }
  return { userId, cui: emptyBooks().header.cui };
}

test('what stands out among six periods is told; five are too few', async () => {
  const { userId, cui } = await earning(1000, 1000, 1000, 4000, 1000, 1000);
  const { periods, anomalies, trends } = await periodDashboard(userId, cui);
  expect(periods.map(({ luni, venituri }) => [luni, venituri])).toEqual(
    [1000, 1000, 1000, 4000, 1000, 1000].map((amount) => [1, amount]),
  );
  // The mean is 9000 / 6 = 1500 and the variance 7,500,000 / 6 = 1,250,000, divided by six and not
  // by five. Its root is 1118.03, and 2500 / 1118.03 gives 2.24. Expenses never vary, so they
  // yield no anomaly.
  expect(anomalies).toEqual(
    ['venituri', 'profit'].map((metric) => ({
      metric,
      perioada: '4/2025 - 4/2025',
      importId: periods[3]?.importId,
      valoare: 4000,
      medie: 1500,
      deviatieStandard: expect.closeTo(1118.03, 2),
      zScore: 2.24,
      directie: 'peste_medie',
    })),
  );
  // The line is a least squares fit: 1500 / 17.5 = 85.71 a period, running through the mean of
  // 1500 in the middle. The percentage compares only the last period with the first, both 1000
  // here.
  expect(trends.venituri).toEqual({
    slope: 85.71,
    direction: 'stabil',
    changePercent: 0,
    trendLine: [1285.71, 1371.43, 1457.14, 1542.86, 1628.57, 1714.29],
  });
  expect(trends.cheltuieli).toMatchObject({ slope: 0, direction: 'stabil', changePercent: 0 });

  // From 10,000 to 60,000 is 500 percent of the first amount; the dip between them does not count.
  const growing = await earning(10_000, 5000, 60_000);
  expect((await periodDashboard(growing.userId, growing.cui)).trends.venituri).toMatchObject({
    direction: 'crescător',
    changePercent: 500,
  });
  // With five periods the same peak lies exactly 2 deviations out: the mean is 1600, the deviation
  // 1200, and 4000 is 2400 above the mean.
  const few = await earning(1000, 1000, 1000, 4000, 1000);
  expect((await periodDashboard(few.userId, few.cui)).anomalies).toEqual([]);
});

test('balances are compared between periods that follow each other', async () => {
  // March opens with the 1000 that January closed with.
  const { userId, cui } = await earning(1000, null, 500);
  expect((await periodDashboard(userId, cui)).continuityIssues).toEqual([]);

  // Imported last, February still takes its place between the two others. It has no postings, so
  // it opens and closes at 999.98 and differs by 0.02 from both neighbours.
  const february = emptyBooks({ start_date: '2025-02-01', end_date: '2025-02-28' });
  february.account('4111').opening_debit_balance = 999.98;
  february.account('401').opening_credit_balance = 999.98;
  await importFixture(db, february, { userId });
  const { continuityIssues } = await periodDashboard(userId, cui);
  expect(continuityIssues).toEqual([
    {
      cont: '411',
      perioada_sf: '1/2025 - 1/2025',
      perioada_si: '2/2025 - 2/2025',
      sf: 1000,
      si: 999.98,
      diferenta: 0.02,
    },
    {
      cont: '411',
      perioada_sf: '2/2025 - 2/2025',
      perioada_si: '3/2025 - 3/2025',
      sf: 999.98,
      si: 1000,
      diferenta: 0.02,
    },
  ]);
});

test('a quarter after months is measured by the month', async () => {
  const { userId, cui } = await earning(1000, 1000, 1000);
  // 3000 in three months is 1000 a month, as before, so the slope and the change are 0. The trend
  // line is given for whole periods again, hence 3000 at its end.
  const quarter = emptyBooks({ cui, start_date: '2025-04-01', end_date: '2025-06-30' });
  quarter.post([debit('4111', 3000), credit('707', 3000)]);
  await importFixture(db, quarter, { userId });
  const { trends } = await periodDashboard(userId, cui);
  expect(trends.venituri).toEqual({
    slope: 0,
    direction: 'stabil',
    changePercent: 0,
    trendLine: [1000, 1000, 1000, 3000],
  });
});

test('the history counts only periods that were checked', async () => {
  const { userId, cui } = await earning(1, 1, 1, 1);
  const check = (month: number, erori: number, ok: number) =>
    db.run('UPDATE imports SET errors_count = ?, ok_count = ? WHERE user_id = ? AND period_start = ?', [
      ...[erori, ok, userId, month],
    ]);
  // 35 of 40 is 87.5 percent, rounded to 88. A single checked period has nothing to be compared
  // with, so the arrow stays level.
  await check(1, 5, 35);
  const history = async () => {
    // The spaces around the `cui` must not keep the firm from being found.
    const { trend, trendDirection } = await checkHistoryOf(userId, ` ${cui} `);
    return [trendDirection, ...trend.map(({ conformRate }) => conformRate)];
  };
  expect(await history()).toEqual(['→', 88, null, null, null]);
  // February is unchecked and is passed over: March with 2 errors is compared with January with 5.
  // The arrow follows the number of errors, so it points down although the rate fell as well.
  await check(3, 2, 2);
  expect(await history()).toEqual(['↓', 88, null, 50, null]);
  await check(4, 3, 1);
  expect(await history()).toEqual(['↑', 88, null, 50, 25]);
  // Another segment of it is still being checked.
  await db.run(
    "UPDATE imports SET status = 'imported', unfinished = 'run' WHERE user_id = ? AND period_start = 4",
    [userId],
  );
  // April's counts are still in its row but no longer used, so the arrow again compares March with
  // January.
  expect(await history()).toEqual(['↓', 88, null, 50, null]);
});

test('a dashboard needs two periods', async () => {
  const { userId, cui } = await earning(1000);
  await expect(periodDashboard(userId, cui)).rejects.toThrow(
    'Aveți nevoie de minim 2 perioade pentru dashboard.',
  );
  // Unlike the dashboard, the evolution is content with one period, here a quarter.
  const [file] = smallFiles('farmer');
  if (!file) throw new Error('No file');
  await importFixture(db, file, { userId });
  const [farm] = (await evolutionOf(userId, file.header.cui)).evolutie;
  expect(farm).toMatchObject({ luni: 3, venituri: figuresOf(file).revenues });
});
