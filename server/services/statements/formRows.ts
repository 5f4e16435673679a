import { sumOf } from '../../utils/money.ts';
import { startsWithAny } from '../books/index.ts';
import { movementsOf, type StatementData } from './statementData.ts';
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
export function formRows(data: StatementData, isOfficial: boolean): FormRows {
  const { f10, f20 } = data.forms;
  const [balanceSheet, result, shortResult] = isOfficial
    ? [officialRows(f10, balanceSheetRows), officialRows(f20, resultRows), computed(f20, shortResultRows)]
    : [ownRows(f10), ownRows(f20), computed(f20, olderShortResultRows)];
  return {
    balanceSheet,
    result,
    shortResult,
    grossValues: withTotals(isOfficial ? grossRows : olderGrossRows, (prefixes) => {
      const { opening, debit, credit, closing } = movementsOf(data, prefixes, 'debit');
      return { C1: opening, C2: debit, C3: credit, C5: closing };
    }),
    depreciation: withTotals(depreciationRows, (prefixes) => {
      const { opening, debit, credit, closing } = movementsOf(data, prefixes, 'credit');
      return { C6: opening, C7: credit, C8: debit, C9: closing };
    }),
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

/** The accounts of a row, or the rows before it that a total adds. */
type AssetRows = Record<string, { accounts: string[] } | { total: string[] }>;

/** Rows of accounts are rounded, and totals add what stands in them. */
function withTotals(rows: AssetRows, valuesOf: (prefixes: string[]) => RowValues['columns']): RowValues[] {
  const done = new Map<string, RowValues['columns']>();
  for (const [row, content] of Object.entries(rows)) {
    const parts = 'total' in content ? content.total.map((part) => done.get(part) ?? {}) : [];
    const columns = 'accounts' in content ? valuesOf(content.accounts) : (parts[0] ?? {});
    const valueIn = (column: string, own: number) =>
      'accounts' in content ? wholeLei(own) : parts.reduce((sum, part) => sum + (part[column] ?? 0), 0);
    done.set(
      row,
      Object.fromEntries(Object.entries(columns).map(([column, own]) => [column, valueIn(column, own)])),
    );
  }
  return [...done].map(([row, columns]) => ({ row, columns }));
}

const accounts = (...prefixes: string[]) => ({ accounts: prefixes });
const totalOf = (first: number, last: number) => ({
  total: Array.from({ length: last - first + 1 }, (_none, place) => rowName(first + place)),
});

const intangibleRows: AssetRows = {
  R01: accounts('201'),
  R02: accounts('203'),
  R03: accounts('205', '206'),
  R04: accounts('2071'),
  R05: accounts('208'),
  R06: accounts('4094'),
  R07: totalOf(1, 6),
};
const financialAccounts = ['261', '262', '263', '265', '267'];

const grossRows: AssetRows = {
  ...intangibleRows,
  R08: accounts('211'),
  R09: accounts('212'),
  R10: accounts('213', '223'),
  R11: accounts('214', '224'),
  R12: accounts('215'),
  R13: accounts('216'),
  R14: accounts('217', '227'),
  R15: accounts('231'),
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
  R11: accounts('214'),
  R12: accounts('215'),
  R13: accounts('216'),
  R14: accounts('217'),
  R15: accounts('223', '224'),
  R16: accounts('231', '235'),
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
  R25: accounts('2808'),
  R26: totalOf(21, 25),
  R27: accounts('2811'),
  R28: accounts('2812'),
  R29: accounts('2813'),
  R30: accounts('2814'),
  R31: accounts('2815'),
  R32: accounts('2816'),
  R33: accounts('2817'),
  R34: totalOf(27, 33),
  R35: { total: ['R26', 'R34'] },
};
