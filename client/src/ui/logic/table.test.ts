/*
 * Checks the logic behind tables with plain data and no mounted component: row order, merged
 * cells, column widths, gaps for undrawn rows, page buttons, option search and the phone layout.
 * The sorting and width cases share one small set of accounts. Its order matters: the unsorted
 * case expects it back, and a tie in width goes to the earlier row.
 */
import { expect, it } from 'vitest';
import { withWords } from '../../../../contract/searchText.ts';
import { pageButtons } from './pages.ts';
import {
  nextSort,
  phoneColumns,
  rowCells,
  sortRows,
  totalCells,
  widestTexts,
  type Column,
  type Sort,
} from './table.ts';
import { withGaps, withKept } from './virtualRows.ts';

interface Account {
  code: string;
  name: string | null;
  debit: number | null;
}
const columns: Column<Account>[] = [
  { key: 'code', label: 'Cont' },
  { key: 'name', label: 'Denumire' },
  { key: 'debit', label: 'Debit', kind: 'amount' },
];
const rows: Account[] = [
  { code: '401.10', name: 'Șantier', debit: 5 },
  { code: '401.9', name: null, debit: null },
  { code: '371', name: 'Amortizare', debit: -20 },
  { code: '1012', name: 'Trezorerie', debit: 3 },
];
const codes = (sort: Sort | null) => sortRows(rows, columns, sort).map(({ code }) => code);

// Absence is ranked before the direction is applied, so the null debit of 401.9 stays last when
// descending too. Codes compare as text: 401.10 precedes 401.9 because 1 sorts before 9.
it('sorts figures by size and texts as a Romanian reader does, what is missing last', () => {
  expect(codes(null)).toEqual(['401.10', '401.9', '371', '1012']);
  expect(codes({ key: 'code', direction: 'ascending' })).toEqual(['1012', '371', '401.10', '401.9']);
  expect(codes({ key: 'name', direction: 'ascending' })).toEqual(['371', '401.10', '1012', '401.9']);
  expect(codes({ key: 'debit', direction: 'ascending' })).toEqual(['371', '1012', '401.10', '401.9']);
  expect(codes({ key: 'debit', direction: 'descending' })).toEqual(['401.10', '1012', '371', '401.9']);

  const first = nextSort(null, 'code');
  const second = nextSort(first, 'code');
  expect([first, second]).toEqual([
    { key: 'code', direction: 'ascending' },
    { key: 'code', direction: 'descending' },
  ]);
  // Only an ascending sort on the same column is turned round, so a third click gives ascending
  // again, not the unsorted order.
  expect(nextSort(second, 'code')).toEqual(first);
});

it('spans the first cell of subtotals and totals up to their figures', () => {
  const row = { code: 'Total Clasa 4 — Terți', name: null, debit: 8 };
  expect(rowCells(row, columns, { kind: 'subtotal', span: 2 }).map(({ text, span }) => [text, span])).toEqual(
    [
      ['Total Clasa 4 — Terți', 2],
      ['8,00', undefined],
    ],
  );
  // `name` is no key of these totals, so the first figure is `debit` at index 2 and the label
  // spans columns 0 and 1.
  expect(totalCells({ code: 'Total', debit: -12 }, columns).map(({ text, span }) => [text, span])).toEqual([
    ['Total', 2],
    ['-12,00', undefined],
  ]);
});

it('finds the text that makes each column as wide as it gets', () => {
  // Amortizare and Trezorerie both have 10 letters; only a larger size replaces the widest so far,
  // so the earlier stays. -20 counts as 20.5, the half standing for its minus sign.
  expect(widestTexts(rows, columns)).toEqual(['401.10', 'Amortizare', '-20,00']);
});

it('leaves room for the rows that are not drawn, also around the one that has the focus', () => {
  expect(withKept([4, 5, 6], 20)).toEqual([4, 5, 6, 20]);
  expect(withKept([4, 5, 6], 5)).toEqual([4, 5, 6]);
  const items = [
    { index: 0, start: 30, end: 60 },
    { index: 9, start: 300, end: 345 },
    { index: 10, start: 345, end: 375 },
  ];
  // Each gap is a start less the end before it, the first counted from 30: 30 - 30 = 0, 300 - 60 =
  // 240, 345 - 345 = 0.
  expect(withGaps(items, 30)).toEqual([
    { index: 0, gap: 0 },
    { index: 9, gap: 240 },
    { index: 10, gap: 0 },
  ]);
});

it('offers the pages around the current one', () => {
  const bar = (page: number, pages: number) =>
    pageButtons(page, pages)
      .map((button) => button ?? '…')
      .join(' ');
  expect(bar(3, 7)).toBe('1 2 3 4 5 6 7');
  expect(bar(5, 10)).toBe('1 … 4 5 6 … 10');
  expect(bar(2, 10)).toBe('1 2 3 … 10');
  expect(bar(10, 10)).toBe('1 … 9 10');
});

it('finds options whatever their case and diacritics', () => {
  const options = ['Țesături Iași SA (CUI: 123)', 'Atelier Nord SA (CUI: 456)'].map((label) => ({
    value: label,
    label,
  }));
  const found = (typed: string) =>
    withWords(typed, options, ({ label }) => label).map(({ label }) => label.slice(0, 7));
  expect(found('iasi TESATURI')).toEqual(['Țesătur']);
  expect(found(' 456 ')).toEqual(['Atelier']);
  expect(found('')).toHaveLength(2);
});

it('gives a phone the name first, the figures beside it and the rest under it or after them', () => {
  const columns: Column<{ cod: string; sold: number; data: string }>[] = [
    { key: 'data', label: 'Data', phone: 'below' },
    { key: 'cod', label: 'Cont', phone: 'name' },
    { key: 'tip', label: 'Tip', phone: 'none' },
    { key: 'metoda', label: 'Metodă' },
    { key: 'sold', label: 'Sold', kind: 'amount' },
  ];
  const phone = phoneColumns(columns) ?? expect.fail();
  // Among columns without a phone role figures go first, so `sold` overtakes `metoda`.
  expect(phone.columns.map(({ key }) => key)).toEqual(['cod', 'sold', 'metoda']);
  expect(phone.textsBelow({ cod: '401', sold: 7, data: '2025-03-31' })).toEqual(['2025-03-31']);
  // A subtotal over the first three columns leaves its sum in sight.
  expect(phone.spanOf(3)).toBe(1);
  // The label is the first value of the totals, whatever its key, copied to the name column; it
  // must therefore stand first in the object.
  expect(phone.totalsOf({ data: 'Total', sold: 7 })).toMatchObject({ cod: 'Total', sold: 7 });
  expect(phoneColumns(columns.slice(3))).toBeNull();
});
