import { round2 } from '../../utils/money.ts';
import { startsWithAny, type Account, type Turnover } from '../books/index.ts';

/**
 * A row of the balance sheet or of the profit-and-loss account. One without accounts and without a total is
 * part of the form, and always 0.
 */
export interface StatementRow {
  /** By which the system knows it. */
  rd: number;
  /** Its number on the official form, where that is another; "" if it has none there. */
  official?: string;
  /** As shown, with the formula of the official form in brackets. */
  label: string;
  /** The side on which a balance counts above zero; debit when absent. */
  sign?: 'D' | 'C';
  /**
   * Beginnings of account codes, also of accounts that lower the row, such as depreciation. Of all rows, the
   * longest beginning takes an account. Two rows may name the same one: then each of its accounts counts by
   * itself, in the row on whose side its balance lies.
   */
  accounts?: string;
  /** The row that its accounts go to when together they lie on the other side. */
  otherSide?: number;
  /** The rows that a total adds. */
  total?: number[];
  /** The rows that a total takes off. */
  subtractRows?: number[];
  /** A total that shows a profit, or a loss, and is never below 0. */
  profitOnly?: boolean;
  lossOnly?: boolean;
}

export type BalanceType = 'opening' | 'closing';
type Amounts = Record<BalanceType, number>;

/** By account code, in the order of the file; debit balances are above zero. */
export type AccountsMap = Map<string, Amounts & { standsWith?: string }>;

/** Rows that come to the same: what a company has, and what it owes with its capital. */
export interface Sides {
  left: number[];
  right: number[];
  /** Rows that tell the result, which no rounding may change. */
  results?: number[];
  /**
   * What another table of the form explains, group by group: there each beginning of account codes is rounded by
   * itself, and no leu is moved to make the sides equal.
   */
  explained?: number[];
}

/** A row in whole lei, and what each account brings to it, with its bani: below zero if it lowers the row. */
export interface EvaluatedRow extends Amounts {
  row: StatementRow;
  accounts: Map<string, Amounts>;
}

/** The rows of a statement by their number, in the order of the form. */
export type Statement = Map<number, EvaluatedRow>;

/** Rows of accounts are rounded, and totals add what stands in them, as whoever adds up the printed rows does. */
export function evaluateStatement(
  rows: readonly StatementRow[],
  accounts: AccountsMap,
  sides: Sides,
): Statement {
  const statement: Statement = new Map(
    rows.map((row) => [row.rd, { row, opening: 0, closing: 0, accounts: new Map() }]),
  );
  const rowOf = rowFinder(rows);
  for (const column of ['opening', 'closing'] as const) {
    const sums = new Map<StatementRow, number>();
    for (const [accountId, { [column]: balance, standsWith }] of accounts) {
      const row = rowOf(standsWith ?? accountId, balance);
      if (row) sums.set(row, (sums.get(row) ?? 0) + amountIn(row, balance));
    }
    const places = new Map(
      [...sums].map(([row, sum]) => [row, statement.get((round2(sum) < 0 && row.otherSide) || row.rd)]),
    );
    for (const [accountId, { [column]: balance, standsWith }] of accounts) {
      const row = rowOf(standsWith ?? accountId, balance);
      const place = row && places.get(row);
      if (place) add(place, column, accountId, amountIn(place.row, balance));
    }
    roundRows(statement, column, sides);
    for (const evaluated of statement.values()) {
      if (evaluated.row.total) evaluated[column] = computeTotal(evaluated.row, statement, column);
    }
  }
  return statement;
}

/** Above zero on the row's side; the row of the other side has the other sign. */
const amountIn = ({ sign }: StatementRow, balance: number) => (sign === 'C' ? -balance : balance);

function add(place: EvaluatedRow, column: BalanceType, accountId: string, amount: number): void {
  place[column] += amount;
  let amounts = place.accounts.get(accountId);
  if (!amounts) place.accounts.set(accountId, (amounts = noAmounts()));
  amounts[column] = round2(amount);
}

/** The nearest whole number, a half upwards; never minus zero. */
export function wholeLei(amount: number): number {
  return Math.round(round2(amount)) + 0;
}

/** What each group of a row's accounts brings to it, with its bani, by the beginning that they have in common. */
function groupSums({ row, accounts }: EvaluatedRow, column: BalanceType): Map<string, number> {
  const sums = new Map<string, number>();
  for (const [accountId, { [column]: amount }] of accounts) {
    const start = startIn(row, accountId);
    sums.set(start, (sums.get(start) ?? 0) + amount);
  }
  return sums;
}

/** Of a row's beginnings of account codes, the longest that this one has. */
export function startIn({ accounts = '' }: StatementRow, accountId: string): string {
  return accounts
    .split(' ')
    .reduce((longest, start) => (accountId.startsWith(start) && start > longest ? start : longest), '');
}

/** The nearest whole number, a half away from zero: what lowers a row is rounded as if it stood alone. */
export const wholeEitherWay = (amount: number) => Math.sign(amount) * wholeLei(Math.abs(amount)) + 0;

/**
 * Where roundings bring one side more than the other, a leu at a time goes to the row whose bani are nearest to a half,
 * of equals to the largest. When that isn't enough, the largest get one more. A share capital is known to the leu: rows
 * without bani give only where there are no others.
 */
function roundRows(
  statement: Statement,
  column: BalanceType,
  { left, right, results = [], explained = [] }: Sides,
): void {
  const weights = new Map([...rowsWithin(statement, left), ...rowsWithin(statement, right, -1)]);
  const excess = () => [...weights].reduce((sum, [row, weight]) => sum + weight * row[column], 0);
  // A loss of so many and a half lei is the same in both statements.
  const wanted = wholeEitherWay(excess());
  const exact = new Map([...statement.values()].map((row) => [row, row[column]]));
  const inGroups = rowsWithin(statement, explained);
  for (const row of statement.values()) {
    row[column] = inGroups.has(row)
      ? [...groupSums(row, column).values()].reduce((sum, amount) => sum + wholeEitherWay(amount), 0)
      : wholeLei(row[column]);
  }

  const missing = wanted - excess();
  const step = Math.sign(missing);
  const rows = [...weights]
    .filter(([row]) => row.accounts.size > 0 && !inGroups.has(row) && !results.includes(row.row.rd))
    .map(([row, weight]) => {
      const change = step * weight;
      const booked = exact.get(row) ?? 0;
      // How much further from the books a leu would bring the row: below zero where it was rounded the other way.
      return { row, change, cost: round2(change * (row[column] - booked)), size: Math.abs(booked) };
    });
  const withBani = rows.filter(({ cost }) => cost !== 0);
  const takers = (withBani.length > 0 ? withBani : rows).sort(
    (one, other) => Math.min(one.cost, 0) - Math.min(other.cost, 0) || other.size - one.size,
  );
  // At once: of balances beyond all measure, roundings leave more lei than anybody could count.
  for (const [place, { row, change }] of takers.entries()) {
    const share = Math.ceil((Math.abs(missing) - place) / takers.length);
    if (share > 0) row[column] += share * change;
  }
}

/** The rows of accounts that totals are made of, each with the sign that it has there. */
export function rowsWithin(statement: Statement, numbers: number[], sign = 1): Map<EvaluatedRow, number> {
  const signs = new Map<EvaluatedRow, number>();
  for (const rd of numbers) {
    const evaluated = statement.get(rd);
    if (!evaluated) continue;
    const { total, subtractRows = [] } = evaluated.row;
    if (!total) signs.set(evaluated, sign);
    else
      for (const part of [rowsWithin(statement, total, sign), rowsWithin(statement, subtractRows, -sign)])
        for (const [row, own] of part) signs.set(row, own);
  }
  return signs;
}

/** Totals add rows of accounts, and totals that stand before them. */
function computeTotal(
  { total = [], subtractRows = [], profitOnly, lossOnly }: StatementRow,
  statement: Statement,
  column: BalanceType,
): number {
  const sum = (numbers: number[]) => numbers.reduce((all, rd) => all + (statement.get(rd)?.[column] ?? 0), 0);
  const value = sum(total) - sum(subtractRows) + 0;
  return profitOnly || lossOnly ? Math.max(value, 0) : value;
}

/** Finds the row of an account with that balance; nothing takes an account without one. */
export function rowFinder(rows: readonly StatementRow[]) {
  const takers = new Map<string, StatementRow[]>();
  for (const row of rows) {
    for (const start of row.accounts?.split(' ') ?? [])
      takers.set(start, [...(takers.get(start) ?? []), row]);
  }
  const known = new Map<string, StatementRow[]>();
  const takersOf = (start: string): StatementRow[] =>
    takers.get(start) ?? (start === '' ? [] : takersOf(start.slice(0, -1)));
  return (accountId: string, balance: number): StatementRow | undefined => {
    if (round2(balance) === 0) return undefined;
    const start = accountId.slice(0, 4);
    let found = known.get(start);
    if (!found) known.set(start, (found = takersOf(start)));
    return found.find((row) => amountIn(row, balance) > 0) ?? found[0];
  };
}

/** The balances of the chart of accounts, for the balance sheet; `goodsVat` lowers the goods in whose price it is. */
export function buildAccountsMap(
  accounts: readonly Pick<Account, 'account_id' | 'sid' | 'sic' | 'sfd' | 'sfc'>[],
  goodsVat: ReadonlySet<string>,
): AccountsMap {
  const map: AccountsMap = new Map();
  const [balances, results] = [noAmounts(), noAmounts()];
  for (const { account_id, sid, sic, sfd, sfc } of accounts) {
    const { opening, closing } = map.get(account_id) ?? noAmounts();
    map.set(account_id, {
      opening: opening + sid - sic,
      closing: closing + sfd - sfc,
      ...(goodsVat.has(account_id) && { standsWith: '371' }),
    });
    const sum = isResult(account_id) ? results : /^[1-5]/.test(account_id) ? balances : noAmounts();
    sum.opening += sid - sic;
    sum.closing += sfd - sfc;
  }
  // Some files show expenses and revenues beside an account 121 that holds them already.
  for (const column of ['opening', 'closing'] as const) {
    const areOpen = Math.abs(balances[column] + results[column]) < Math.abs(balances[column]);
    if (areOpen) continue;
    for (const [accountId, amounts] of map) if (isResult(accountId)) amounts[column] = 0;
  }
  return map;
}

const isResult = (accountId: string) => startsWithAny(accountId, ['6', '7']);
const noAmounts = (): Amounts => ({ opening: 0, closing: 0 });

/**
 * The expenses and revenues, for the profit-and-loss account: what they open with, and in place of a closing
 * balance their turnover without closing entries. Of an account that stands twice in the chart, the last opens.
 */
export function buildProfitAndLossMap(
  accounts: readonly Account[],
  turnovers: ReadonlyMap<string, Turnover>,
): AccountsMap {
  const map: AccountsMap = new Map();
  for (const { account_id, sid, sic } of accounts) {
    if (isResult(account_id)) map.set(account_id, { opening: sid - sic, closing: 0 });
  }
  for (const [accountId, { debit, credit }] of turnovers) {
    if (!isResult(accountId)) continue;
    map.set(accountId, { opening: map.get(accountId)?.opening ?? 0, closing: debit - credit });
  }
  return map;
}
