import { round2 } from '../../utils/money.ts';
import { startsWithAny, type Account, type Turnover } from '../books/index.ts';

/**
 * A row of the balance sheet or of the profit-and-loss account. One without accounts and without a total is
 * part of the form, and always 0.
 */
export interface StatementRow {
  rd: number;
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
export type AccountsMap = Map<string, Amounts>;

/** A row with its values, in lei and bani, and what each account brings to it: below zero if it lowers the row. */
export interface EvaluatedRow extends Amounts {
  row: StatementRow;
  accounts: Map<string, Amounts>;
}

/** The rows of a statement by their number, in the order of the form. */
export type Statement = Map<number, EvaluatedRow>;

export function evaluateStatement(rows: readonly StatementRow[], accounts: AccountsMap): Statement {
  const statement: Statement = new Map(
    rows.map((row) => [row.rd, { row, opening: 0, closing: 0, accounts: new Map() }]),
  );
  const takersOf = rowFinder(rows);
  for (const column of ['opening', 'closing'] as const) {
    const shares = new Map<StatementRow, [accountId: string, amount: number][]>();
    for (const [accountId, balances] of accounts) {
      const balance = round2(balances[column]);
      const amountIn = ({ sign }: StatementRow) => (sign === 'C' ? -balance : balance);
      const takers = takersOf(accountId);
      const row = takers.find((taker) => amountIn(taker) > 0) ?? takers[0];
      if (!row || balance === 0) continue;
      const share = shares.get(row);
      if (share) share.push([accountId, amountIn(row)]);
      else shares.set(row, [[accountId, amountIn(row)]]);
    }
    for (const [row, share] of shares) place(statement, column, row, share);
    for (const evaluated of statement.values()) {
      if (evaluated.row.total) evaluated[column] = computeTotal(evaluated.row, statement, column);
    }
  }
  return statement;
}

/** Puts what a row's accounts come to into the row, or into the one of the other side. */
function place(
  statement: Statement,
  column: BalanceType,
  row: StatementRow,
  share: [accountId: string, amount: number][],
): void {
  const together = round2(share.reduce((sum, [, amount]) => sum + amount, 0));
  const opposite = together < 0 && row.otherSide ? statement.get(row.otherSide) : undefined;
  const shown = opposite ?? statement.get(row.rd);
  if (!shown) return;
  shown[column] = round2(shown[column] + (opposite ? -together : together));
  for (const [accountId, amount] of share) {
    const amounts = shown.accounts.get(accountId) ?? { opening: 0, closing: 0 };
    shown.accounts.set(accountId, { ...amounts, [column]: opposite ? -amount : amount });
  }
}

/** Totals add rows of accounts, and totals that stand before them. */
function computeTotal(
  { total = [], subtractRows = [], profitOnly, lossOnly }: StatementRow,
  statement: Statement,
  column: BalanceType,
): number {
  const sum = (numbers: number[]) => numbers.reduce((all, rd) => all + (statement.get(rd)?.[column] ?? 0), 0);
  const value = round2(sum(total) - sum(subtractRows));
  return profitOnly || lossOnly ? Math.max(value, 0) : value;
}

/** Finds the row of an account, or its two rows. */
function rowFinder(rows: readonly StatementRow[]): (accountId: string) => StatementRow[] {
  const takers = new Map<string, StatementRow[]>();
  for (const row of rows) {
    for (const start of row.accounts?.split(' ') ?? [])
      takers.set(start, [...(takers.get(start) ?? []), row]);
  }
  return (accountId) => {
    for (let length = 4; length > 0; length -= 1) {
      const found = takers.get(accountId.slice(0, length));
      if (found) return found;
    }
    return [];
  };
}

/** The balances of the chart of accounts, for the balance sheet. */
export function buildAccountsMap(accounts: readonly Account[]): AccountsMap {
  const map: AccountsMap = new Map();
  for (const { account_id, sid, sic, sfd, sfc } of accounts) {
    const { opening, closing } = map.get(account_id) ?? { opening: 0, closing: 0 };
    map.set(account_id, { opening: opening + sid - sic, closing: closing + sfd - sfc });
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
    if (counts(account_id)) map.set(account_id, { opening: sid - sic, closing: 0 });
  }
  for (const [accountId, { debit, credit }] of turnovers) {
    if (!counts(accountId)) continue;
    map.set(accountId, { opening: map.get(accountId)?.opening ?? 0, closing: debit - credit });
  }
  return map;
}
