import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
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
import { determineEntityType, generateBilant, statementsOf } from './bilantGenerator.ts';
import { wholeLei } from './statementRows.ts';

beforeAll(migrate);

const db = getDatabase();
const companies = Object.keys(soundCompanies) as (keyof typeof soundCompanies)[];

describe.each(companies)('sound books of %s', (company) => {
  test.each(soundMonths)('%s', async (month) => {
    const { importId } = await importFixture(db, soundXml(company, month));
    const { f10, f20 } = await statementsOf(openBooks(importId));
    const { accounts, result } = soundFigures(company, month);
    const sum = (column: 'opening' | 'closing', ...rows: number[]) =>
      rows.reduce((total, rd) => total + (f10.get(rd)?.[column] ?? NaN), 0);
    for (const column of ['opening', 'closing'] as const) {
      expect(sum(column, 25, 41, 42)).toBe(sum(column, 51, 62, 63, 64, 65, 68, 86));
    }
    const [profit, loss] = [f20.get(61)?.closing ?? NaN, f20.get(62)?.closing ?? NaN];
    expect(profit - loss).toBe(wholeLei(result));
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
    const { revenues, expenses } = figuresOf(file);
    expect((f20.get(61)?.closing ?? NaN) - (f20.get(62)?.closing ?? NaN)).toBe(wholeLei(revenues - expenses));
  }
});

test('the record of an import', async () => {
  const file = auditFile();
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
  expect(current?.subsections?.[1]?.rows.map(({ rd }) => rd)).toEqual([31, 32, 33, 34, 35, 301, 36]);
  expect(f10.rows.find(({ rd }) => rd === 31)?.accounts).toEqual([
    { account_id: '4111', description: 'Clienți & parteneri', opening: 2380, closing: 5950, subtract: false },
  ]);
});

test('months that the imports of a company cover together', async () => {
  const half = (start_date: string, end_date: string) => emptyBooks({ start_date, end_date });
  const { importId, userId } = await importFixture(db, half('2025-01-01', '2025-06-30'));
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
  expect(f10.dateLabel).toBe('la data de 30.06.2025');
  const across = await importFixture(db, half('2024-11-01', '2025-01-31'));
  expect((await generateBilant(across.importId)).company).toMatchObject({
    periodLabel: '11.2024 - 01.2025',
    coveredMonths: [1],
  });
});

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
