/*
 * Makes up firms from a seeded random stream, books their year by double entry and closes it, then
 * checks that the rows from formRows add up exactly. firmWith supplies balances after the closing
 * and turnovers, and evaluates both statements from them. The two tables of sums say which rows
 * make up which total, and column reads them as signed additions. All firms draw from one stream,
 * so an extra draw anywhere changes every number after it.
 */
import { expect, test } from 'vitest';
import { round2 } from '../../utils/money.ts';
import type { Turnover } from '../books/index.ts';
import { F10_ROWS, F10_SIDES } from './f10Rows.ts';
import { F20_ROWS, F20_SIDES } from './f20Rows.ts';
import { formRows } from './formRows.ts';
import { buildAccountsMap, buildProfitAndLossMap, evaluateStatement } from './statementRows.ts';
import type { RowValues } from './xmlPacket.ts';

/**
 * The first line holds accounts that normally carry value, the second those that lower it, which
 * firmWith tells apart by their first two digits.
 */
const assets = [
  '201 203 205 206 2071 208 4094 2111 212 2131 2133 214 215 216 217 223 224 227 231 235 4093 261 262 264 265 2671 2673 2678',
  '2801 2803 2805 2808 2811 2812 2813 2814 2815 2817 2903 2912 2913 2931 2961 281',
].flatMap((line) => line.split(' '));

/** Numbers from 0 to 1, the same for the same seed. */
function randomOf(seed: number): () => number {
  // The product stays far below 2^53, so the arithmetic is exact. A seed of 0 would give zeros for
  // ever.
  let state = seed;
  return () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
}

/** A firm that has some fixed assets, buys, sells and wears them out, all to the ban. */
function firmWith(random: () => number) {
  // Balances carry a sign here: debit above zero, credit below.
  const opening = new Map<string, number>();
  const rulaje = new Map<string, Turnover>();
  const some = (most: number) => round2(random() * most);
  // Account 1171 takes the opposite of each balance, so the opening always sums to zero: 1012 at
  // -200 leaves 1171 at 200.
  const open = (account: string, balance: number) => {
    opening.set(account, round2((opening.get(account) ?? 0) + balance));
    opening.set('1171', round2((opening.get('1171') ?? 0) - balance));
  };
  const post = (debited: string, credited: string, amount: number) => {
    for (const [account, debit, credit] of [
      [debited, amount, 0],
      [credited, 0, amount],
    ] as const) {
      // A new object replaces the known one instead of changing it, which the copy in turnovers
      // relies on.
      const known = rulaje.get(account) ?? { debit: 0, credit: 0 };
      rulaje.set(account, { debit: round2(known.debit + debit), credit: round2(known.credit + credit) });
    }
  };
  open('1012', -200);
  open('5121', some(5000));
  if (random() < 0.5) open('401', -some(900));
  // The share differs by firm, so some own few kinds of assets and others nearly all.
  const share = random();
  for (const account of assets.filter(() => random() < share)) {
    const lowers = /^(28|29|49)/.test(account);
    const [first, second] = [some(3000), some(900)];
    open(account, lowers ? -first : first);
    // 4093 may lose up to twice what it opened with, so it can end in credit: 1000 less 1800
    // closes at -800.
    const gone = some(account === '4093' ? 2 * first : first);
    if (random() < 0.6) post(lowers ? '6811' : account, lowers ? account : '404', second);
    // Wear that is written off goes against 2131, even where the firm opened without that account.
    if (random() < 0.3) post(lowers ? account : '6583', lowers ? '2131' : account, gone);
  }
  post('5121', '704', some(9000));
  // Copied before the closing entries, which make debit and credit equal on accounts of classes 6
  // and 7 and would leave no result to read.
  const turnovers = new Map(rulaje);
  // The year is closed.
  for (const [account, { debit, credit }] of [...rulaje]) {
    // Expenses of 300 give a net of 300, moved to the debit of 121; sales of 500 give -500, moved
    // to its credit as 500.
    const net = round2(debit - credit);
    if (/^[67]/.test(account) && net > 0) post('121', account, net);
    else if (/^[67]/.test(account)) post(account, '121', -net);
  }
  // Both maps are needed: 1012 has an opening but no turnover, while 404 appears only through
  // postings.
  const allAccounts = [...new Set([...opening.keys(), ...rulaje.keys()])].map((account_id) => {
    const { debit, credit } = rulaje.get(account_id) ?? { debit: 0, credit: 0 };
    const before = opening.get(account_id) ?? 0;
    // The signed balance is split into a debit and a credit side: 100 + 50 - 200 gives -50, so sfd
    // is 0 and sfc is 50.
    const after = round2(before + debit - credit);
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
  const f10 = evaluateStatement(F10_ROWS, buildAccountsMap(allAccounts, new Set()), F10_SIDES);
  const f20 = evaluateStatement(F20_ROWS, buildProfitAndLossMap(allAccounts, turnovers), F20_SIDES);
  return { allAccounts, rulaje, forms: { f10, f20, loans: 0 } };
}

/** Row by row: what the first of them must be, and the rows that it adds or, below zero, takes off. */
const sumsOfSheet = [
  [7, 1, 2, 3, 4, 5, 6],
  [17, 8, 9, 10, 11, 12, 13, 14, 15, 16],
  [24, 18, 19, 20, 21, 22, 23],
  [25, 7, 17, 24],
  [30, 26, 27, 28, 29],
  [36, 31, 32, 33, 34, 35, 301],
  [41, 30, 36, 39, 40],
  [42, 43, 44],
  [53, 45, 46, 47, 48, 49, 50, 51, 52],
  [54, 41, 43, -53, -70, -73, -76],
  [55, 25, 44, 54],
  [79, 69, 72, 75, 78],
  [85, 80, 81, 82, 83, 84],
  [91, 88, 89, 90],
  [100, 80, 81, 82, 86, 87, 88, 89, 90, -92, 93, -94, 95, -96, 97, -98, -99],
  // What the company has is what it owes and its capital.
  [25, -41, -42, 53, 64, 68, 79, 100],
];
/**
 * Rows 1 to 20 are gross values and 21 to 35 depreciation. A column that a table lacks counts as 0
 * on both sides, so every sum can be tried on every column.
 */
const sumsOfAssets = [
  [7, 1, 2, 3, 4, 5, 6],
  [18, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17],
  [20, 7, 18, 19],
  [26, 21, 22, 23, 24, 25],
  [34, 27, 28, 29, 30, 31, 32, 33],
  [35, 26, 34],
];

/** What rows come to in a column; one below zero is taken off. */
const column =
  (rows: RowValues[], name: string) =>
  (...numbers: number[]): number =>
    rows.reduce((sum, { row, columns }) => {
      const number = Number(row.slice(1));
      // Rows that are not asked for get 0, so (97, -98) gives row 97 less row 98.
      const sign = numbers.includes(number) ? 1 : numbers.includes(-number) ? -1 : 0;
      return sum + sign * (columns[name] ?? 0);
    }, 0);

test('what the tax authority adds up agrees, whatever bani the fixed assets have', () => {
  const random = randomOf(20_270_101);
  for (let firm = 0; firm < 400; firm += 1) {
    const data = firmWith(random);
    const { balanceSheet, result, grossValues, depreciation } = formRows(data, true);
    const wrong: string[] = [];
    // Differences are collected rather than thrown, so a failure lists all the broken sums of that
    // firm.
    const check = (name: string, value: number, expected: number) => {
      if (value !== expected) wrong.push(`${name}: ${value}, not ${expected}`);
    };

    for (const { row, columns } of [...grossValues, ...depreciation]) {
      // Relies on assetRows writing its columns in this order. A missing one becomes NaN, which
      // equals nothing and so is reported.
      const [opening = NaN, increases = NaN, decreases = NaN, closing = NaN] = Object.values(columns);
      check(`F40 ${row}`, opening + increases - decreases, closing);
    }
    for (const name of ['C1', 'C2', 'C3', 'C5', 'C6', 'C7', 'C8', 'C9']) {
      const value = column([...grossValues, ...depreciation], name);
      for (const [total = 0, ...parts] of sumsOfAssets)
        check(`F40 ${total} ${name}`, value(total), value(...parts));
    }
    for (const [name, grossName, wornName, side] of [
      ['C1', 'C1', 'C6', 'sic'],
      ['C2', 'C5', 'C9', 'sfc'],
    ] as const) {
      const [sheet, gross, worn] = [
        column(balanceSheet, name),
        column(grossValues, grossName),
        column(depreciation, wornName),
      ];
      for (const [total = 0, ...parts] of sumsOfSheet)
        check(`F10 ${total} ${name}`, sheet(total), sheet(...parts));
      // Rounds account by account before adding: two of 10.60 come to 22, not 21.
      const impaired = (accounts: RegExp) =>
        data.allAccounts.reduce(
          (sum, account) => sum + (accounts.test(account.account_id) ? Math.round(account[side]) : 0),
          0,
        );
      check(`intangible ${name}`, sheet(7), gross(7) - worn(26) - impaired(/^290/));
      check(`tangible ${name}`, sheet(17), gross(18) - worn(34) - impaired(/^29[13]/));
      check(`financial ${name}`, sheet(24), gross(19) - impaired(/^296/));
    }
    // The older form has no grand total in its gross table, so its three subtotals must match row
    // 20 of the official one.
    const older = column(formRows(data, false).grossValues, 'C5');
    check('older form', older(7, 19, 20), column(grossValues, 'C5')(20));
    // Ties the balance sheet, made after the closing, to the result, made from turnovers before
    // it.
    check('result', column(balanceSheet, 'C2')(97, -98), column(result, 'C2')(69, -70));
    expect(wrong).toEqual([]);
  }
});
