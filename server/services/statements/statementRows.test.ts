import { describe, expect, it, test } from 'vitest';
import { round2 } from '../../utils/money.ts';
import type { Account } from '../books/index.ts';
import { F10_ROWS, F10_SIDES } from './f10Rows.ts';
import { F20_ROWS, F20_SIDES } from './f20Rows.ts';
import {
  buildAccountsMap,
  buildProfitAndLossMap,
  evaluateStatement,
  type Sides,
  type Statement,
  type StatementRow,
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
  evaluateStatement(F10_ROWS, buildAccountsMap(accountsWith(closing), new Set()), F10_SIDES);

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
    1012: -1000,
    1171: 400,
    121: 500,
    2133: 9000,
    2813: -1500,
    401: -3000,
    4111: 5000,
    421: -2200,
    4315: -1250,
    4316: -500,
    436: -113,
    4411: 90,
    4424: 1400,
    444: -325,
    4511: -12_000,
    471: 48,
    5121: 6000,
    '5121.02': -700,
    5311: 150,
  });
  expect(filled(sheet)).toEqual({
    9: 7500,
    31: 5000,
    34: 1490,
    40: 6150,
    42: 48,
    44: 700,
    46: 3000,
    48: 12_000,
    50: 4388,
    69: 1000,
    79: 400,
    81: 500,
  });
  const assets = 7500 + 12_640 + 48;
  expect(values(sheet, 25, 41, 42, 51, 53, 86)).toEqual({
    25: 7500,
    41: 12_640,
    42: 48,
    51: assets - 100,
    53: 100,
    86: 100,
  });
});

test.each<[Record<string, number>, Record<number, number>]>([
  [
    { 201: 1000, 2801: -300 },
    { 1: 700, 7: 700, 25: 700 },
  ],
  [{ 301: 500, 391: -50 }, { 26: 450 }],
  [{ 161: -1000, 169: 100 }, { 43: 900 }],
  [
    { 5121: 400, 151: -100 },
    { 41: 400, 52: 400, 53: 400, 63: 100 },
  ],
  // What was earned in advance is due within a year.
  [
    { 5121: 400, 472: -100 },
    { 41: 400, 52: 300, 53: 300, 65: 100, 66: 100 },
  ],
  // Dividends receivable have a row of their own.
  [
    { 461: 30, 463: 70 },
    { 34: 30, 301: 70, 36: 100 },
  ],
  [
    { 1171: -500, 1174: 100 },
    { 78: 400, 79: 0 },
  ],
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
  // One supplier is overpaid, then all of them together; customers have paid in advance.
  [
    { 401.01: -100, 401.02: 30 },
    { 31: 0, 46: 70 },
  ],
  [
    { 401.01: -100, 401.02: 130, 4111: -9, 4191: -1 },
    { 31: 30, 45: 10, 46: 0 },
  ],
  // Money on its way to the bank, out of the cash desk already.
  [
    { 5121: 500, 5311: 40, 581: -100 },
    { 40: 440, 50: 0 },
  ],
  // The associate owes the company, which owes taxes.
  [
    { 4551: 900, 4423: -300 },
    { 34: 900, 50: 300 },
  ],
  // More depreciation than there ever was to depreciate: the books are wrong, and it shows.
  [{ 2133: 10, 2813: -15 }, { 9: -5 }],
  // Nobody has closed the month; in the other file 121 holds it already.
  [{ 5121: 130, 121: -100, 704: -80, 641: 50 }, { 80: 130 }],
  [{ 5121: 130, 121: -130, 704: -80, 641: 50 }, { 80: 130 }],
  [{ '0512': 9, 8035: 9 }, { 41: 0 }],
])('balances %o', (balances, expected) => {
  const sheet = balanceSheet(balances);
  expect(values(sheet, ...Object.keys(expected).map(Number))).toEqual(expected);
});

test('the VAT in the price of goods lowers them, and is no debt', () => {
  const accounts = accountsWith({ 371: 157.3, 378: -30, 4428.1: -27.3, 4428.2: -21, 5121: -79 });
  const sheet = evaluateStatement(F10_ROWS, buildAccountsMap(accounts, new Set(['4428.1'])), F10_SIDES);
  expect(values(sheet, 28, 34, 50)).toEqual({ 28: 100, 34: 0, 50: 21 });
});

describe('in whole lei', () => {
  test('totals add the rows above them, and what roundings leave over goes where it shows least', () => {
    // Rounded one by one, the assets come to 1.504 and the other side to 1.501.
    const sheet = balanceSheet({
      2133: 100.5,
      301: 200.5,
      4111: 1000.5,
      5121: 200.5,
      401: -700.4,
      421: -300.4,
      1012: -200.4,
      121: -300.8,
    });
    expect(values(sheet, 25, 41, 46, 50, 69, 80, 51, 86)).toEqual({
      25: 101,
      41: 1400,
      46: 700,
      50: 300,
      69: 200,
      80: 301,
      51: 1000,
      86: 501,
    });
    // Here the assets lack one leu.
    const other = balanceSheet({ 301: 10.4, 5121: 20.4, 401: -10, 1012: -20.8 });
    expect(values(other, 26, 40, 41, 46, 69)).toEqual({ 26: 10, 40: 21, 41: 31, 46: 10, 69: 21 });
    // The result stands alone on its side: it stays, and the other side gives.
    const alone = balanceSheet({ 301: 10.5, 5121: 20.5, 121: -31 });
    expect(values(alone, 26, 40, 41, 80)).toEqual({ 26: 11, 40: 20, 41: 31, 80: 31 });
    // Books that do not balance are not made to.
    expect(values(balanceSheet({ 301: 10.4, 5121: 20.4, 121: -20 }), 41, 86)).toEqual({ 41: 31, 86: 20 });
    // Beside so large a balance no bani are left of the other: what their sum lacks is more than can be counted.
    const beyondMeasure = { 211: 2 ** 100, 213: 2 ** 47 + 0.4 };
    expect(values(balanceSheet(beyondMeasure), 8, 25)).toEqual({ 8: 2 ** 100, 25: 2 ** 100 });
  });

  test('revenues without expenses are the result that closing the books brings to account 121', () => {
    const turnovers = { 704: -1000.3, 707: -100.3, 605: 50.5, 628: 300.5, 641: 200.5, 698: 11.4 };
    const sums = Object.entries(turnovers).map(([id, net]) => [id, { debit: net, credit: 0 }] as const);
    const result = evaluateStatement(F20_ROWS, buildProfitAndLossMap([], new Map(sums)), F20_SIDES);
    expect(values(result, 1, 14, 18, 27, 54, 55, 56, 61)).toEqual({
      1: 1100,
      14: 51,
      18: 200,
      27: 300,
      54: 1100,
      55: 551,
      56: 549,
      61: 538,
    });
  });
});

/** The classes 1 to 5 of the general chart of accounts; some files name synthetic accounts alone. */
const chart = [
  '101 1011 1012 1015 1016 1017 1018 1031 1033 1038 1041 1042 1043 1044 105 106 1061 1063 1064 1068 107 1081',
  '1082 1091 1092 1095 1171 1172 1173 1174 1175 1176 121 129 1411 1412 1491 1495 1496 1498 1511 1512 1513 1514',
  '1515 1516 1517 1518 1614 1615 1617 1618 162 1621 1622 1623 1624 1625 1626 1627 1661 1663 167 168 1681 1682',
  '1685 1686 1687 1691 1692 201 203 205 206 2071 2075 208 2111 2112 212 2131 2132 2133 214 215 216 217 223 224',
  '227 231 235 261 262 263 264 265 266 267 2671 2672 2673 2674 2675 2676 2677 2678 2679 2691 2692 2693 2695',
  '280 2801 2803 2805 2806 2807 2808 281 2811 2812 2813 2814 2815 2816 2817 2903 2905 2906 2907 2908 2911 2912',
  '2913 2914 2915 2916 2917 2931 2935 2961 2962 2963 2964 2965 2966 2968 301 3021 3022 3028 303 308 321 322 323',
  '326 327 328 331 332 341 345 346 347 348 351 354 356 357 358 361 368 371 378 381 388 391 3921 3922 393 3941',
  '3945 3946 3947 3951 3952 3953 3954 3956 3957 3958 396 397 398 401 403 404 405 408 409 4091 4092 4093 4094',
  '4111 4118 413 418 419 421 423 424 425 426 427 4281 4282 4311 4312 4313 4314 4315 4316 4318 436 4371 4372',
  '4373 4381 4382 4411 4415 4418 4423 4424 4426 4427 4428 444 4451 4452 4458 446 447 4481 4482 4511 4518 4531',
  '4538 4551 4558 456 457 4581 4582 461 462 463 4661 4662 467 471 472 473 4751 4752 4753 4754 4758 478 481 482',
  '4901 4902 4903 4904 491 495 496 501 505 506 507 5081 5088 5091 5092 5112 5113 5114 5121 5124 5125 5126 5186',
  '5187 5191 5192 5193 5194 5195 5196 5197 5198 5311 5314 5321 5322 5323 5328 5411 5414 542 581 591 595 596 598',
].flatMap((line) => line.split(' '));

describe('the balance sheet balances', () => {
  /** By how much what the company has exceeds what it owes and its capital. */
  const excess = (sheet: Statement) => {
    const sum = (...rows: number[]) => rows.reduce((all, rd) => all + (sheet.get(rd)?.closing ?? NaN), 0);
    return round2(sum(25, 41, 42) - sum(51, 62, 63, 64, 65, 68, 86));
  };

  it.each([100, -100])('with every account in one row, at a balance of %d', (balance) => {
    const wrong = chart.filter((account) => {
      const sheet = balanceSheet({ [account]: balance });
      return Object.keys(filled(sheet)).length !== 1 || excess(sheet) !== balance;
    });
    expect(wrong).toEqual([]);
  });

  it.each([7, 31, 101, 499, 997])(
    'for any balanced books, and only fixed assets are rounded by more than a leu: those of %d',
    (step) => {
      const balances = Object.fromEntries(
        [...chart, '607', '704', '401.02'].map((account, place) => [
          account,
          (((place + 1) * step * 7919) % 200_001) / 100 - 1000,
        ]),
      );
      const sum = round2(Object.values(balances).reduce((all, balance) => all + balance, 0));
      const sheet = balanceSheet({ ...balances, '1012.9': -sum });
      expect(excess(sheet)).toBe(0);
      const far = [...sheet.values()].filter(({ row, closing, accounts }) => {
        const booked = [...accounts.values()].reduce((all, amounts) => all + amounts.closing, 0);
        return !row.total && row.rd > 25 && Math.abs(closing - booked) >= 1;
      });
      expect(far).toEqual([]);
      expect(values(sheet, 87)).toEqual({ 87: sheet.get(86)?.closing });
      const shown = [...sheet.values()].flatMap(({ accounts }) => [...accounts.keys()]);
      expect(shown).toHaveLength(new Set(shown).size);
    },
  );
});

test.each<[string, StatementRow[], Sides]>([
  ['F10', F10_ROWS, F10_SIDES],
  ['F20', F20_ROWS, F20_SIDES],
])('%s takes the accounts that its labels name', (_name, rows, sides) => {
  // One star marks accounts that the form splits by their nature, which the file does not tell.
  const named = rows
    .filter(({ rd, accounts }) => accounts || rows.some(({ otherSide }) => otherSide === rd))
    .flatMap(({ rd, label }) =>
      [...label.matchAll(/(?<!\d)(\d{3,4})(?!\d|\*(?!\*))/g)].map(([, account = '']) => ({ rd, account })),
    );
  const missing = named.filter(({ rd, account }) =>
    [100, -100].every((balance) => {
      const accounts = new Map([[account, { opening: 0, closing: balance }]]);
      return evaluateStatement(rows, accounts, sides).get(rd)?.closing === 0;
    }),
  );
  expect(named.length).toBeGreaterThan(60);
  expect(missing).toEqual([]);
});

test('every expense and revenue counts in one row, also those that the form does not name', () => {
  const turnovers = Object.entries({
    704: -10_000,
    709: 300,
    725: -40,
    7588: -5,
    763: -3,
    7612: -2,
    612: 2000,
    616: 100,
    641: 6000,
    646: 135,
    647: 60,
    6588: 7,
    669: 4,
    694: 11,
    691: 90,
    609: -20,
    4111: 10_000,
    121: 1,
  }).map(([id, net]) => [id, { debit: Math.max(net, 0), credit: Math.max(-net, 0) }] as const);
  const opened = accountsWith({}, { 704: -800, 641: 500 });
  const result = evaluateStatement(F20_ROWS, buildProfitAndLossMap(opened, new Map(turnovers)), F20_SIDES);
  expect(filled(result)).toEqual({
    2: 10_000,
    4: 300,
    10: 45,
    37: 2,
    43: 3,
    16: 20,
    18: 6000,
    19: 135,
    27: 2100,
    30: 67,
    50: 4,
    58: 90,
    60: 11,
  });
  expect(values(result, 1, 35, 36, 56, 61, 62)).toEqual({
    1: 9700,
    35: 1463,
    36: 0,
    56: 1464,
    61: 1363,
    62: 0,
  });
  expect(result.get(61)?.opening).toBe(300);
});

test.each<[Record<string, number>, Record<number, number>]>([
  [
    { 701: -1000, 709: 1200, 698: 5 },
    { 1: -200, 35: 0, 36: 200, 57: 200, 61: 0, 62: 205 },
  ],
  // A month of credit notes: more goes back than is sold, and an expense is taken back.
  [
    { 704: 300, 628: -120, 711: 40 },
    { 1: -300, 8: 40, 27: -120, 57: 220, 61: 0, 62: 220 },
  ],
  // The year's tax was too high: the refund turns the loss into a profit.
  [
    { 628: 100, 691: -150 },
    { 57: 100, 61: 50, 62: 0 },
  ],
])('turnovers %o', (turnovers, expected) => {
  const sums = Object.entries(turnovers).map(([id, net]) => [id, { debit: net, credit: 0 }] as const);
  const result = evaluateStatement(F20_ROWS, buildProfitAndLossMap([], new Map(sums)), F20_SIDES);
  expect(values(result, ...Object.keys(expected).map(Number))).toEqual(expected);
});
