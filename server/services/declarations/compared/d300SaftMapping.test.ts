/*
 * Pins which tax codes each row of the VAT return takes, by asking the mapping in both directions:
 * from a row to its codes and from a code to its rows. The real code tables are used, so a changed
 * code or row can fail here without any change to the mapping.
 */
import { expect, test } from 'vitest';
import { d300Rows } from '../../../data/d300Rows.ts';
import { CASH_VAT_CODES, taxCodes } from '../../../data/taxCodes.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { bucketsForRow, d300SaftMapping, getRowsForTaxCode } from './d300SaftMapping.ts';

test('the codes are those of the nomenclature, and the rows of the return take none but them', () => {
  const perSeries = groupedBy([...taxCodes.keys()], (code) => code.slice(0, 2));
  // Object.entries puts these integer-like keys in ascending order, and arrays compare by
  // position, so the series must also first appear from 30 to 39.
  expect([...perSeries].map(([series, codes]) => [series, codes.length])).toEqual(
    Object.entries({
      30: 112,
      31: 59,
      32: 111,
      33: 111,
      34: 111,
      35: 111,
      36: 111,
      37: 111,
      38: 21,
      39: 111,
    }),
  );
  expect(d300SaftMapping.filter(({ taxCode }) => !taxCodes.has(taxCode))).toEqual([]);
  // A printed number used twice would make the set smaller than the list.
  expect(new Set(d300Rows.map(({ printed }) => printed)).size).toBe(d300Rows.length);
});

test.each([
  // Row, a code that it takes, and one that it does not.
  ['9', '310344', '310351'],
  ['9', '380305', '380306'],
  ['22', '351305', '371104'],
  ['22', '327306', '327325'],
  ['23', '301302', '301301'],
  ['24', '391303', '391304'],
  ['18.1', '340305', '340205'],
  ['44', '308307', '358307'],
  ['29', '358308', '358309'],
  ['64', '310343', '310347'],
  ['25.1', '300906', '301102'],
])('row %s takes %s and not %s', (row, taken, other) => {
  // All buckets are joined, so a code in the wrong bucket still passes.
  const codes = Object.values(bucketsForRow(row)).flat();
  expect([codes.includes(taken), codes.includes(other)]).toEqual([true, false]);
});

test('earlier rates have rows of their own in a return since August 2025, if it has those rows', () => {
  const salesIn = (row: string, inReturn?: string[]) =>
    bucketsForRow(row, inReturn && new Set(inReturn)).sales.join(' ');
  expect(salesIn('9')).toBe('310309 310335 310344 310350');
  expect(salesIn('9', ['9'])).toBe('310309 310335 310344 310350');
  // 310309 and 310335 leave row 9 only when 9.1 is there to take them; otherwise their amounts
  // would drop out or count twice.
  expect(salesIn('9', ['9', '9.1'])).toBe('310344 310350');
  expect(salesIn('9.1', ['9', '9.1'])).toBe('310309 310335');
});

test('codes whose row is not certain have none', () => {
  expect(['310357', '310358', '380001', '371104', '380200'].flatMap(getRowsForTaxCode)).toEqual([]);
  expect(getRowsForTaxCode('300101')).toEqual(['5', '18']);
  expect([...CASH_VAT_CODES].filter((code) => getRowsForTaxCode(code).length === 0)).toEqual([
    '371301',
    '371302',
    '371303',
    '371305',
    '371306',
  ]);
});
