import { openBooks, type Account, type FirmPeriod } from '../books/index.ts';
import { F10_ROWS, F10_SIDES } from './f10Rows.ts';
import { buildAccountsMap, evaluateStatement, rowsWithin } from './statementRows.ts';

/** What an account brings to one side of the balance sheet, with its bani; below zero if it lowers it. */
export interface SheetAccount {
  account_id: string;
  /** Provisions and deferred income are debts here. */
  side: 'assets' | 'debts' | 'equity';
  amount: number;
}

/** The balance sheet at a period's end, account by account: each counts once, on the side that the form gives it. */
export async function balanceSheetOf({ imports }: Pick<FirmPeriod, 'imports'>): Promise<SheetAccount[]> {
  const accounts: Account[] = [];
  for (const { id } of imports) for (const one of await openBooks(id).chartOfAccounts()) accounts.push(one);
  const statement = evaluateStatement(F10_ROWS, buildAccountsMap(accounts), F10_SIDES);
  return Object.entries(sides).flatMap(([side, numbers]) =>
    [...rowsWithin(statement, numbers)].flatMap(([row, sign]) =>
      [...row.accounts].map(([account_id, { closing }]) => ({
        account_id,
        side: side as SheetAccount['side'],
        amount: sign * closing,
      })),
    ),
  );
}

/** The total of capital and reserves. */
const EQUITY = 86;

const sides: Record<SheetAccount['side'], number[]> = {
  assets: F10_SIDES.left,
  debts: F10_SIDES.right.filter((rd) => rd !== EQUITY),
  equity: [EQUITY],
};
