import { round2 } from '../../utils/money.ts';
import { startsWithAny, type Account, type Turnover } from '../books/index.ts';

/** A row of the balance sheet or of the profit-and-loss account. */
export interface StatementRow {
  rd: number;
  /** As shown, with the formula of the official form in brackets. */
  label: string;
  /** Beginnings of the codes of the accounts that make the row. */
  accounts?: string[];
  /** The same of accounts that lower it, such as depreciation. */
  subtract?: string[];
  /** The side on which a balance counts above zero; debit when absent. */
  sign?: 'D' | 'C';
  /** Its accounts have another row for balances of the other side. */
  forceSign?: 'D' | 'C';
  /** Accounts that no row of the statement names, as far as their codes begin so. */
  others?: { from: string; except: string[] };
  /** The rows that a total adds. */
  total?: number[];
  /** The rows that a total takes off. */
  subtractRows?: number[];
  /** Part of the form, but always 0. */
  special?: 'skip';
  /** The fixed assets that an advance was paid for. */
  onlyType?: 'necorporale' | 'corporale';
  /** A total that shows a profit, or a loss, and is never below 0. */
  profitOnly?: boolean;
  lossOnly?: boolean;
}

export interface AccountSums {
  opening_debit: number;
  opening_credit: number;
  closing_debit: number;
  closing_credit: number;
}

/** By account code, in the order of the file. */
export type AccountsMap = Map<string, AccountSums>;

export type BalanceType = 'opening' | 'closing';

/** A row with its values, in lei and bani, and the accounts that count in it. */
export interface EvaluatedRow {
  row: StatementRow;
  opening: number;
  closing: number;
  accounts: AccountsMap;
}

/** The rows of a statement by their number, in the order of the form. */
export type Statement = Map<number, EvaluatedRow>;

/** Accounts that count one by one: a debit balance among what the company has, a credit balance among its debts. */
const eachByItself = '431 436 437 441 4428 444 446 447 451 453 456 473 512'.split(' ');

export function evaluateStatement(rows: readonly StatementRow[], accounts: AccountsMap): Statement {
  const shares = accountsByRow(rows, accounts);
  const valuesOf = (column: BalanceType) => {
    const values = new Map<number, number>();
    // Totals may name rows that come after them: the second pass settles them.
    for (let pass = 0; pass < 2; pass += 1) {
      for (const row of rows) {
        if (pass > 0 && !row.total) continue;
        values.set(row.rd, computeRowValue(row, shares.get(row) ?? new Map(), values, column));
      }
    }
    return values;
  };
  const [opening, closing] = [valuesOf('opening'), valuesOf('closing')];
  return new Map(
    rows.map((row) => [
      row.rd,
      {
        row,
        opening: opening.get(row.rd) ?? 0,
        closing: closing.get(row.rd) ?? 0,
        accounts: shares.get(row) ?? new Map(),
      },
    ]),
  );
}

/** The value of one row; `computedRows` are the values of others in the same column. */
export function computeRowValue(
  row: StatementRow,
  accountsMap: AccountsMap,
  computedRows: ReadonlyMap<number, number>,
  balanceType: BalanceType,
): number {
  let value = 0;
  if (row.total) {
    for (const rd of row.total) value += computedRows.get(rd) ?? 0;
    for (const rd of row.subtractRows ?? []) value -= computedRows.get(rd) ?? 0;
    return round2(row.profitOnly || row.lossOnly ? Math.max(value, 0) : value);
  }
  return round2(Math.max(computeBalance(row, accountsMap, balanceType), 0));
}

/** Of all accounts of a row, those that lower it included; above zero on the row's side. */
function computeBalance(row: StatementRow, accountsMap: AccountsMap, balanceType: BalanceType): number {
  let balance = 0;
  for (const [accountId, sums] of accountsMap) {
    if (isIn(row, accountId)) balance += amountIn(row, accountId, sums, balanceType);
  }
  return balance;
}

/** What an account brings to its row, below zero if it lowers the row. */
export function amountIn(
  { sign }: StatementRow,
  accountId: string,
  sums: AccountSums,
  balanceType: BalanceType,
): number {
  const net = sums[`${balanceType}_debit`] - sums[`${balanceType}_credit`];
  const balance = sign === 'C' ? -net : net;
  return startsWithAny(accountId, eachByItself) ? Math.max(balance, 0) : balance;
}

/** The balances of the chart of accounts, for the balance sheet. */
export function buildAccountsMap(accounts: readonly Account[]): AccountsMap {
  const map: AccountsMap = new Map();
  for (const { account_id, sid, sic, sfd, sfc } of accounts) {
    const sums = map.get(account_id) ?? noSums();
    sums.opening_debit += sid;
    sums.opening_credit += sic;
    sums.closing_debit += sfd;
    sums.closing_credit += sfc;
    map.set(account_id, sums);
  }
  return map;
}

/**
 * The expenses and revenues, for the profit-and-loss account: what they open with, and in place of a closing
 * balance their turnover without closing entries. Of an account that stands twice in the chart, the last opens.
 */
export function buildProfitAndLossMap(
  accounts: readonly Account[],
  turnovers: ReadonlyMap<string, Turnover>,
): AccountsMap {
  const map: AccountsMap = new Map();
  const counts = (accountId: string) => startsWithAny(accountId, ['6', '7']);
  for (const { account_id, sid, sic } of accounts) {
    if (counts(account_id)) map.set(account_id, { ...noSums(), opening_debit: sid, opening_credit: sic });
  }
  for (const [accountId, { debit, credit }] of turnovers) {
    if (!counts(accountId)) continue;
    map.set(accountId, { ...(map.get(accountId) ?? noSums()), closing_debit: debit, closing_credit: credit });
  }
  return map;
}

const noSums = (): AccountSums => ({
  opening_debit: 0,
  opening_credit: 0,
  closing_debit: 0,
  closing_credit: 0,
});

function isIn({ accounts = [], subtract = [], others }: StatementRow, accountId: string): boolean {
  if (startsWithAny(accountId, accounts) || startsWithAny(accountId, subtract)) return true;
  return (
    others !== undefined && accountId.startsWith(others.from) && !startsWithAny(accountId, others.except)
  );
}

/** Looks at each account once: which rows it belongs to, the first four signs of its code decide. */
function accountsByRow(rows: readonly StatementRow[], accounts: AccountsMap): Map<StatementRow, AccountsMap> {
  const shares = new Map(rows.map((row) => [row, new Map() as AccountsMap]));
  const rowsOf = new Map<string, StatementRow[]>();
  for (const [accountId, sums] of accounts) {
    const start = accountId.slice(0, 4);
    let takers = rowsOf.get(start);
    if (!takers) rowsOf.set(start, (takers = rows.filter((row) => isIn(row, start))));
    for (const row of takers) {
      // One that counts by itself shows where it counts.
      const shows =
        !startsWithAny(accountId, eachByItself) ||
        amountIn(row, accountId, sums, 'opening') > 0 ||
        amountIn(row, accountId, sums, 'closing') > 0;
      if (shows) shares.get(row)?.set(accountId, sums);
    }
  }
  return shares;
}
