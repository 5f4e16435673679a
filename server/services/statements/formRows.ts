import { sumOf } from '../../utils/money.ts';
import { startsWithAny } from '../books/index.ts';
import { fixedAssetsOf, together, type AssetGroup, type Movement } from './fixedAssets.ts';
import type { StatementData } from './statementData.ts';
import { type BalanceType, type Statement, wholeLei } from './statementRows.ts';
import type { RowValues } from './xmlPacket.ts';

/** What each table of the official form gets, row by row. */
export interface FormRows {
  balanceSheet: RowValues[];
  result: RowValues[];
  shortResult: RowValues[];
  /** Fixed assets: what the year opens with, what comes and goes, what is left. */
  grossValues: RowValues[];
  depreciation: RowValues[];
}

/** Forms whose balance sheet ends before row 103 number their rows as the system does. */
export function formRows(data: Pick<StatementData, 'forms' | 'rulaje'>, isOfficial: boolean): FormRows {
  const { f10, f20 } = data.forms;
  const assets = fixedAssetsOf(data);
  const [balanceSheet, result, shortResult] = isOfficial
    ? [officialRows(f10, balanceSheetRows), officialRows(f20, resultRows), computed(f20, shortResultRows)]
    : [ownRows(f10), ownRows(f20), computed(f20, olderShortResultRows)];
  return {
    balanceSheet,
    result,
    shortResult,
    grossValues: assetRows(assets, isOfficial ? grossRows : olderGrossRows, ['C1', 'C2', 'C3', 'C5']),
    depreciation: assetRows(assets, depreciationRows, ['C6', 'C7', 'C8', 'C9']),
  };
}

const rowName = (number: number | string) => `R${String(number).padStart(2, '0')}`;

const ownRows = (statement: Statement): RowValues[] =>
  [...statement].map(([rd, { opening, closing }]) => ({
    row: rowName(rd),
    columns: { C1: opening, C2: closing },
  }));

/** Those that have a row of the form for themselves, and those that the form computes or divides otherwise. */
function officialRows(statement: Statement, others: ComputedRows): RowValues[] {
  const own = [...statement.values()].flatMap(({ row: { rd, official = String(rd) }, opening, closing }) =>
    /^\d+$/.test(official) && !(Number(official) in others)
      ? { row: rowName(official), columns: { C1: opening, C2: closing } }
      : [],
  );
  return [...own, ...computed(statement, others)];
}

/** The rows of a statement in one column. */
interface Column {
  /** What rows come to together; one below zero is taken off. */
  sum: (...rows: number[]) => number;
  /** What accounts bring to a row. */
  part: (rd: number, ...accounts: string[]) => number;
}

/** Rows of the form by their number. */
type ComputedRows = Record<number, (column: Column) => number>;

function computed(statement: Statement, rows: ComputedRows): RowValues[] {
  const column = (side: BalanceType): Column => ({
    sum: (...numbers) =>
      numbers.reduce((sum, rd) => sum + Math.sign(rd) * (statement.get(Math.abs(rd))?.[side] ?? 0), 0),
    part: (rd, ...accounts) =>
      wholeLei(
        sumOf(
          [...(statement.get(rd)?.accounts ?? [])].flatMap(([accountId, amounts]) =>
            startsWithAny(accountId, accounts) ? amounts : [],
          ),
          side,
        ),
      ),
  });
  const [opening, closing] = [column('opening'), column('closing')];
  return Object.entries(rows).map(([number, valueIn]) => ({
    row: rowName(number),
    columns: { C1: valueIn(opening), C2: valueIn(closing) },
  }));
}

const balanceSheetRows: ComputedRows = {
  // Of what is paid or earned in advance, the part of the next year: the file tells no later one.
  43: ({ sum }) => sum(42),
  71: ({ sum }) => sum(64),
  // Provisions for the staff, for taxes, and others.
  65: ({ part }) => part(63, '1515', '1517'),
  66: ({ part }) => part(63, '1516'),
  67: ({ sum, part }) => sum(63) - part(63, '1515', '1517') - part(63, '1516'),
  79: ({ sum }) => sum(64, 65, 68),
  85: ({ sum }) => sum(69, 70, 71, 72),
  91: ({ sum }) => sum(75, 76, 77),
  103: ({ sum }) => sum(86),
};

const resultRows: ComputedRows = {
  10: ({ part }) => part(10, '755'),
  11: ({ part }) => part(10, '725'),
  12: ({ part }) => part(10, '741'),
  13: ({ sum, part }) => sum(10) - part(10, '755') - part(10, '725') - part(10, '741'),
  50: ({ sum }) => sum(39, 43),
};

const shortResultRows: ComputedRows = {
  1: ({ sum }) => sum(1),
  2: ({ sum }) => sum(54, -1),
  3: ({ sum }) => sum(12),
  4: ({ sum }) => sum(17),
  5: ({ sum }) => sum(20, 23, 45),
  6: ({ sum }) => sum(55, -12, -17, -20, -23, -45),
  7: ({ sum }) => sum(58, 59, 60),
  8: ({ sum }) => sum(61),
  9: ({ sum }) => sum(62),
};

const olderShortResultRows: ComputedRows = Object.fromEntries(
  [1, 11, 34, 35, 36, 44, 51, 61, 62].map((rd, index) => [index + 1, ({ sum }: Column) => sum(rd)]),
);

/** How the accounts of a row begin, or the rows before it that a total adds. */
type AssetRows = Record<string, { accounts: string[] } | { total: string[] }>;

/** The columns are those of what a row opens with, what comes, what goes and what is left. */
function assetRows(assets: AssetGroup[], rows: AssetRows, columns: string[]): RowValues[] {
  const done = new Map<string, Movement>();
  for (const [row, content] of Object.entries(rows)) {
    const parts =
      'accounts' in content
        ? assets.filter(({ start }) => content.accounts.includes(start))
        : content.total.flatMap((part) => done.get(part) ?? []);
    done.set(row, together(parts));
  }
  return Array.from(done, ([row, { opening, increases, decreases, closing }]) => ({
    row,
    columns: Object.fromEntries(
      [opening, increases, decreases, closing].map((value, place) => [columns[place], value]),
    ),
  }));
}

const accounts = (...prefixes: string[]) => ({ accounts: prefixes });
const totalOf = (first: number, last: number) => ({
  total: Array.from({ length: last - first + 1 }, (_none, place) => rowName(first + place)),
});

const intangibleRows: AssetRows = {
  R01: accounts('201'),
  R02: accounts('203'),
  R03: accounts('205', '206'),
  R04: accounts('207'),
  R05: accounts('20'),
  R06: accounts('4094'),
  R07: totalOf(1, 6),
};
const financialAccounts = ['26', '261', '262', '263', '264', '267', '2671', '2672', '2673', '2674'];

const grossRows: AssetRows = {
  ...intangibleRows,
  R08: accounts('211'),
  R09: accounts('212'),
  R10: accounts('213', '223'),
  R11: accounts('2', '224'),
  R12: accounts('215'),
  R13: accounts('216'),
  R14: accounts('217', '227'),
  R15: accounts('23'),
  R16: accounts('235'),
  R17: accounts('4093'),
  R18: totalOf(8, 17),
  R19: accounts(...financialAccounts),
  R20: { total: ['R07', 'R18', 'R19'] },
};

const olderGrossRows: AssetRows = {
  ...intangibleRows,
  R08: accounts('211'),
  R09: accounts('212'),
  R10: accounts('213'),
  R11: accounts('2'),
  R12: accounts('215'),
  R13: accounts('216'),
  R14: accounts('217'),
  R15: accounts('223', '224'),
  R16: accounts('23', '235'),
  R17: accounts('227'),
  R18: accounts('4093'),
  R19: totalOf(8, 18),
  R20: accounts(...financialAccounts),
};

const depreciationRows: AssetRows = {
  R21: accounts('2801'),
  R22: accounts('2803'),
  R23: accounts('2805', '2806'),
  R24: accounts('2807'),
  R25: accounts('280'),
  R26: totalOf(21, 25),
  R27: accounts('2811'),
  R28: accounts('2812'),
  R29: accounts('2813'),
  R30: accounts('28'),
  R31: accounts('2815'),
  R32: accounts('2816'),
  R33: accounts('2817', '2827'),
  R34: totalOf(27, 33),
  R35: { total: ['R26', 'R34'] },
};
