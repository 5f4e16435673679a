import { expect, test } from 'vitest';
import type { Account } from '../books/index.ts';
import { F10_ROWS } from './f10Rows.ts';
import { F20_ROWS } from './f20Rows.ts';
import {
  buildAccountsMap,
  buildProfitAndLossMap,
  evaluateStatement,
  type Statement,
} from './statementRows.ts';

/** Net balances by account, debit above zero. */
function accountsWith(closing: Record<string, number>, opening: Record<string, number> = {}): Account[] {
  return Object.keys({ ...closing, ...opening }).map((account_id) => {
    const [before, after] = [opening[account_id] ?? 0, closing[account_id] ?? 0];
    return {
      account_id,
      description: null,
      type: null,
      sid: Math.max(before, 0),
      sic: Math.max(-before, 0),
      sfd: Math.max(after, 0),
      sfc: Math.max(-after, 0),
    };
  });
}

const balanceSheet = (closing: Record<string, number>) =>
  evaluateStatement(F10_ROWS, buildAccountsMap(accountsWith(closing)));

function values(statement: Statement, ...rows: number[]) {
  return Object.fromEntries(rows.map((rd) => [rd, statement.get(rd)?.closing]));
}

/** Every row but the totals that is not 0. */
function filled(statement: Statement) {
  const rows = [...statement].filter(([, { row, closing }]) => !row.total && closing !== 0);
  return Object.fromEntries(rows.map(([rd, { closing }]) => [rd, closing]));
}

test('a company with employees, a car, VAT to recover, an overdrawn account and a loan from its group', () => {
  const sheet = balanceSheet({
    ...{ 1012: -1000, 1171: 400, 121: 500, 2133: 9000, 2813: -1500, 401: -3000, 4111: 5000 },
    ...{ 421: -2200, 4315: -1250, 4316: -500, 436: -113, 4411: 90, 4424: 1400, 444: -325, 4511: -12_000 },
    ...{ 471: 48, 5121: 6000, '5121.02': -700, 5311: 150 },
  });
  expect(filled(sheet)).toEqual({
    ...{ 9: 7500, 31: 5000, 34: 1490, 40: 6150, 42: 48 },
    ...{ 44: 700, 46: 3000, 48: 12_000, 50: 4388, 69: 1000, 79: 400, 81: 500 },
  });
  const assets = 7500 + 12_640 + 48;
  expect(values(sheet, 25, 41, 42, 51, 53, 86)).toEqual({
    ...{ 25: 7500, 41: 12_640, 42: 48, 51: assets - 100, 53: 100, 86: 100 },
  });
});

test.each([
  [
    { 201: 1000, 2801: -300 },
    { 1: 700, 7: 700, 25: 700 },
  ],
  [{ 301: 500, 391: -50 }, { 26: 450 }],
  [{ 161: -1000, 169: 100 }, { 43: 900 }],
  [
    { 5121: 400, 151: -100 },
    { 41: 400, 52: 300, 53: 300, 63: 100 },
  ],
  [{ 117: -500 }, { 78: 500, 79: 0 }],
  [{ 117: 200 }, { 78: 0, 79: 200, 86: -200 }],
  [
    { 4093: 80, 4094: 7 },
    { 6: 7, 16: 80, 25: 87 },
  ],
  [
    { 431: -200, 4424: 500 },
    { 34: 500, 50: 200 },
  ],
  [
    { 348: 10, 327: 5, 321: 2 },
    { 26: 2, 27: 0, 28: 15 },
  ],
  [{ '0512': 9, 51: 9 }, { 41: 0 }],
])('balances %o', (balances, expected) => {
  const sheet = balanceSheet(balances as Record<string, number>);
  expect(values(sheet, ...Object.keys(expected).map(Number))).toEqual(expected);
});

test('every expense and revenue counts in one row, also those that the form does not name', () => {
  const turnovers = Object.entries({
    ...{ 704: -10_000, 709: 300, 725: -40, 7588: -5, 763: -3, 7612: -2 },
    ...{ 612: 2000, 616: 100, 641: 6000, 646: 135, 647: 60, 6588: 7, 669: 4, 694: 11, 691: 90, 609: -20 },
    ...{ 4111: 10_000, 121: 1 },
  }).map(([id, net]) => [id, { debit: Math.max(net, 0), credit: Math.max(-net, 0) }] as const);
  const opened = accountsWith({}, { 704: -800, 641: 500 });
  const result = evaluateStatement(F20_ROWS, buildProfitAndLossMap(opened, new Map(turnovers)));
  expect(filled(result)).toEqual({
    ...{ 2: 10_000, 4: 300, 10: 45, 37: 2, 43: 3 },
    ...{ 16: 20, 18: 6000, 19: 135, 27: 2100, 30: 67, 50: 4, 58: 90, 60: 11 },
  });
  expect(values(result, 1, 35, 36, 56, 61, 62)).toEqual({
    ...{ 1: 9700, 35: 1463, 36: 0, 56: 1464, 61: 1363, 62: 0 },
  });
  expect(result.get(61)?.opening).toBe(300);
});

test('a turnover below zero and a loss', () => {
  const turnovers = new Map([
    ['701', { debit: 0, credit: 1000 }],
    ['709', { debit: 1200, credit: 0 }],
    ['698', { debit: 5, credit: 0 }],
  ]);
  const result = evaluateStatement(F20_ROWS, buildProfitAndLossMap([], turnovers));
  expect(values(result, 1, 35, 36, 57, 61, 62)).toEqual({ 1: -200, 35: 0, 36: 200, 57: 200, 61: 0, 62: 205 });
});
