/*
 * Imports made-up audit files into a real database and compares the generated statements with sums
 * worked out from the books by another way. The fixtures write debit balances as positive and
 * credit balances as negative. Imports made under one user count together as a company's months,
 * while a fixture without a user id stands apart; the tests of whole years and of coverage rest on
 * this.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { ledgerFile, type Ledger } from '../../../test/fixtures/ledgerFile.ts';
import {
  soundCompanies,
  soundFigures,
  soundMonths,
  soundXml,
} from '../../../test/fixtures/soundBooks/index.ts';
import { figuresOf } from '../../../test/fixtures/soundBooks/figures.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { openBooks } from '../books/index.ts';
import { importRecord } from '../books/record.ts';
import { amountOf, balanceSheetOf } from './balanceSheet.ts';
import { determineEntityType, generateBilant } from './bilantGenerator.ts';
import { fixedAssetsOf } from './fixedAssets.ts';
import { gatherReportData } from './report/reportData.ts';
import { statementsOf, formData } from './statementData.ts';
import { wholeLei } from './statementRows.ts';

// The tables must exist before the first import.
beforeAll(migrate);

const db = getDatabase();

/** A month of 2025 that sells for 300.000 lei and earns 10.000, with a new machine of 1.200 lei. */
function month(number: number, extra: Partial<Ledger> = {}) {
  const two = (value: number) => String(value).padStart(2, '0');
  // Day 0 of the following month is the last day of this one: for number 2 it is day 0 of March,
  // so 28.
  const lastDay = new Date(Date.UTC(2025, number, 0)).getUTCDate();
  // The balances add up to zero for any count of months: -500 + 1200 + 500 + 8800 - 10.000 after
  // one. Bank grows by 300.000 - 290.000 - 1200 = 8800. As one month closes with what the next
  // opens with, the files join up into a year.
  const balances = (months: number) => ({
    1012: -500,
    2131: 1200 * months,
    5121: 500 + 8800 * months,
    121: -10_000 * months,
  });
  return ledgerFile({
    header: { start_date: `2025-${two(number)}-01`, end_date: `2025-${two(number)}-${two(lastDay)}` },
    opening: balances(number - 1),
    closing: balances(number),
    entries: [
      ['5121', '704', 300_000],
      ['628', '5121', 290_000],
      ['2131', '5121', 1200],
      ['704', '121', 300_000],
      ['121', '628', 290_000],
    ],
    ...extra,
  });
}

/**
 * One user owns the whole series, or the months would not be added up. The returned lookup gives 0
 * for a month that was not imported.
 */
async function importMonths(...months: number[]) {
  const userId = await createUser(db);
  const ids = new Map<number, number>();
  for (const number of months) ids.set(number, (await importFixture(db, month(number), { userId })).importId);
  return (number: number) => ids.get(number) ?? 0;
}
const companies = Object.keys(soundCompanies) as (keyof typeof soundCompanies)[];

describe.each(companies)('sound books of %s', (company) => {
  test.each(soundMonths)('%s', async (month) => {
    const { importId } = await importFixture(db, soundXml(company, month));
    const { f10, f20 } = await statementsOf(openBooks(importId));
    const { accounts, result } = soundFigures(company, month);
    // A row that is missing turns the sum into NaN instead of passing as zero.
    const sum = (column: 'opening' | 'closing', ...rows: number[]) =>
      rows.reduce((total, rd) => total + (f10.get(rd)?.[column] ?? NaN), 0);
    // Fixed assets, current assets and prepaid expenses must equal debts, provisions, deferred
    // income and equity, at the beginning as well as at the end. The numbers are those of the
    // system, not of the official form.
    for (const column of ['opening', 'closing'] as const) {
      expect(sum(column, 25, 41, 42)).toBe(sum(column, 51, 62, 63, 64, 65, 68, 86));
    }
    // Profit and loss have a row each, so their difference is the result with its sign.
    const [profit, loss] = [f20.get(61)?.closing ?? NaN, f20.get(62)?.closing ?? NaN];
    expect(profit - loss).toBe(wholeLei(result));
    // A second way to the same result: account 121 carries a profit as a credit, so opening minus
    // closing is what the month earned, as 0 - (-10.000) = 10.000.
    const { opening, closing } = accounts['121'] ?? { opening: NaN, closing: NaN };
    expect(profit - loss).toBe(wholeLei(opening - closing));
  });
});

test.each(Object.keys(smallFirms) as SmallFirm[])('the statements of %s come to the same', async (firm) => {
  for (const file of smallFiles(firm)) {
    const { importId } = await importFixture(db, file);
    const { f10, f20 } = await statementsOf(openBooks(importId));
    const closing = (...rows: number[]) => rows.reduce((sum, rd) => sum + (f10.get(rd)?.closing ?? NaN), 0);
    expect(closing(25, 41, 42)).toBe(closing(51, 62, 63, 64, 65, 68, 86));
    // The expected result is computed from the file itself, without the statements.
    const { revenues, expenses } = figuresOf(file);
    expect((f20.get(61)?.closing ?? NaN) - (f20.get(62)?.closing ?? NaN)).toBe(wholeLei(revenues - expenses));
  }
});

test('the record of an import', async () => {
  const file = auditFile();
  // The ampersand and the diacritics must come out of the import and the row's accounts unchanged.
  file.account('4111', { account_description: 'Clienți & parteneri' });
  const { importId } = await importFixture(db, file);
  const { company, f10, f20, summary, entityTypeLabel } = await generateBilant(importId);
  expect(company).toMatchObject({ periodLabel: '03.2025 - 03.2025', hasFullYear: false, coveredMonths: [3] });
  expect(f10).toMatchObject({
    dateLabel: 'la data de 31.03.2025',
    columnHeaders: { c1: '01.03.2025', c2: '31.03.2025' },
  });
  expect(f20.columnHeaders).toEqual({ c1: 'Sold inițial', c2: '03.2025' });
  expect(entityTypeLabel).toBe('Microentități');
  // The figures balance: 27.140 of assets against 2450 of debts and 24.690 of equity.
  expect(summary).toEqual({
    totalActive: 27_140,
    activeImobilizate: 0,
    activeCirculante: 27_140,
    datoriiSubUnAn: 2450,
    datoriiPesteUnAn: 0,
    capitaluriTotal: 24_690,
    cifraAfaceri: 5000,
    profitBrut: 3500,
    pierdereBruta: 0,
    profitNet: 3500,
    pierdereNeta: 0,
  });
  const [assets, current] = f10.sections;
  expect(assets?.totalRow?.rd).toBe(25);
  // Row 301 stands between 35 and 36, as the order is that of the form and not of the numbers.
  expect(current?.subsections?.[1]?.rows.map(({ rd }) => rd)).toEqual([31, 32, 33, 34, 35, 301, 36]);
  expect(f10.rows.find(({ rd }) => rd === 31)?.accounts).toEqual([
    { account_id: '4111', description: 'Clienți & parteneri', opening: 2380, closing: 5950, subtract: false },
  ]);
});

describe('the statements of a year', () => {
  // Row 40 of F10 holds the bank, row 2 of F20 the sales; the headings show from which day the
  // figures run.
  const cellsOf = async (importId: number) => {
    const { f10, f20, resultMonths, isYearToDate, entityType } = await generateBilant(importId);
    const [bank, sales] = [f10.rows.find(({ rd }) => rd === 40), f20.rows.find(({ rd }) => rd === 2)];
    return {
      bank: [bank?.opening, bank?.closing],
      sales: sales?.current,
      headings: [f10.columnHeaders.c1, f10.columnHeaders.c2, f20.columnHeaders.c2],
      months: resultMonths.length,
      isYearToDate,
      entityType,
    };
  };

  test('twelve monthly files make the year, and each month those until its end', async () => {
    const importOf = await importMonths(...Array.from({ length: 12 }, (_none, index) => index + 1));
    // Bank ends at 500 + 12 × 8800 = 106.100, and sales are 12 × 300.000. The opening is that of
    // January, not of December.
    expect(await cellsOf(importOf(12))).toEqual({
      bank: [500, 106_100],
      sales: 3_600_000,
      headings: ['01.01.2025', '31.12.2025', '2025'],
      months: 12,
      isYearToDate: true,
      entityType: 'micro',
    });
    // March stops at its own end, though later months are there: 500 + 3 × 8800 = 26.900.
    expect(await cellsOf(importOf(3))).toMatchObject({
      bank: [500, 26_900],
      sales: 900_000,
      headings: ['01.01.2025', '31.03.2025', '01-03.2025'],
    });
    // Twelve machines of 1200 lei, all bought within the year, so the opening is 0 and the
    // increases are 14.400.
    const machines = fixedAssetsOf(await formData(importOf(12))).find(({ start }) => start === '213');
    expect(machines).toMatchObject({ opening: 0, increases: 14_400, decreases: 0, closing: 14_400 });
    // The report for the company tells of its month.
    const { forms } = await gatherReportData(importOf(12));
    expect(forms.f20.get(2)?.closing).toBe(300_000);
  });

  test('where a month is missing, a file stands for itself', async () => {
    // Without February the year cannot be put together, so March opens with its own balance of 500
    // + 2 × 8800 = 18.100 and shows one month of sales.
    const importOf = await importMonths(1, 3);
    expect(await cellsOf(importOf(3))).toMatchObject({
      bank: [18_100, 26_900],
      sales: 300_000,
      headings: ['01.03.2025', '31.03.2025', '03.2025'],
      isYearToDate: false,
    });
  });

  test('the year of a new firm begins with it', async () => {
    // May has no opening balances, which marks the start of the firm. The two months then count as
    // the year until June, even without January to April.
    const { userId } = await importFixture(db, month(5, { opening: {} }));
    const { importId } = await importFixture(db, month(6), { userId });
    expect(await cellsOf(importId)).toMatchObject({
      sales: 600_000,
      headings: ['01.05.2025', '30.06.2025', '05-06.2025'],
      isYearToDate: true,
    });
  });
});

test('a shop that keeps its goods at the retail price owes nobody the VAT in it', async () => {
  // Goods bought for 100 get a margin of 30 and VAT of 21% on 130, which is 27,30; together they
  // make the 157,30 on 371.
  const file = ledgerFile({
    closing: { 371: 157.3, 378: -30, 4428: -27.3, 401: -121, 4426: 21 },
    entries: [
      ['371', '401', 100],
      ['4426', '401', 21],
      ['371', '378', 30],
      ['371', '4428', 27.3],
    ],
  });
  const { importId } = await importFixture(db, file);
  const { f10, summary } = await generateBilant(importId);
  // Margin and VAT are taken off the stock again, 157,30 - 30 - 27,30 = 100. With 21 of VAT to
  // recover the assets are 121, just what the supplier is owed.
  expect(f10.rows.find(({ rd }) => rd === 28)?.closing).toBe(100);
  expect(summary).toMatchObject({ totalActive: 121, datoriiSubUnAn: 121 });
  // The other balance sheet, which is read by account prefix, must agree; the empty prefix takes
  // in the whole side.
  const sheet = await balanceSheetOf({ imports: [await importRecord(importId)] });
  expect([amountOf(sheet, 'assets', ['']), amountOf(sheet, 'debts', [''])]).toEqual([121, 121]);
});

test('loans and leasing stand among the debts of a year, with their sum', async () => {
  // Loans are 9000 + 400 = 9400. The tenants' deposits of 50 on 167.01 and the 7 on 1682 stay out
  // of that sum but are debts all the same, so the debts come to 9457.
  const file = ledgerFile({ closing: { 1621: -9000, 167: -400, '167.01': -50, 1682: -7, 5121: 9457 } });
  file.account('167.01', { account_description: 'Garanții primite de la chiriași' });
  const { importId } = await importFixture(db, file);
  expect(await generateBilant(importId)).toMatchObject({ loans: 9400, summary: { datoriiSubUnAn: 9457 } });
});

test('months that the imports of a company cover together', async () => {
  const half = (start_date: string, end_date: string) => emptyBooks({ start_date, end_date });
  const { importId, userId } = await importFixture(db, half('2025-01-01', '2025-06-30'));
  // This second half belongs to another user, so it must not complete the year of the first.
  await importFixture(db, half('2025-07-01', '2025-12-31'));
  const { company } = await generateBilant(importId);
  expect(company).toMatchObject({ hasFullYear: false, periodLabel: '01.2025 - 06.2025' });
  await importFixture(db, half('2025-07-01', '2025-12-31'), { userId });
  // The same company, as some months write it.
  await db.run("UPDATE imports SET cui = CONCAT('RO', cui) WHERE user_id = ? AND id <> ?", [
    userId,
    importId,
  ]);
  const { company: whole, f10 } = await generateBilant(importId);
  expect(whole).toMatchObject({ hasFullYear: true, periodLabel: '01.01.2025 - 31.12.2025' });
  // Coverage of the whole year does not move the statement's own date, which stays the end of the
  // import.
  expect(f10.dateLabel).toBe('la data de 30.06.2025');
  const across = await importFixture(db, half('2024-11-01', '2025-01-31'));
  // The label spans both years, but only January belongs to the year in which the period ends.
  expect((await generateBilant(across.importId)).company).toMatchObject({
    periodLabel: '11.2024 - 01.2025',
    coveredMonths: [1],
  });
});

// The cases sit right at the limits. A firm is micro only while both figures are below theirs, so
// 2.250.000 of assets in 2024 already make it small, and assets alone can make it large. With a
// year of null or 0 the limits of today apply.
test.each([
  [3_279_999, 1_499_999, 2023, 'micro'],
  [3_280_000, 1_499_999, 2023, 'entitati_mici'],
  [0, 17_500_000, 2023, 'entitati_mari'],
  [4_499_999, 2_249_999, 2024, 'micro'],
  [4_499_999, 2_250_000, 2024, 'entitati_mici'],
  [50_000_000, 0, 2025, 'entitati_mari'],
  [0, 0, null, 'micro'],
  [0, 0, 0, 'micro'],
])('turnover %i, assets %i in %i: %s', (turnover, assets, year, type) => {
  expect(determineEntityType(turnover, assets, year)).toBe(type);
});
