import { startsWithAny } from './accountCodes.ts';

/** An account of the chart, with its balances. */
export interface Account extends Balances {
  account_id: string;
  description: string | null;
  type: string | null;
}

/** The opening (sold inițial) and closing (sold final) balances, debit and credit. */
export interface Balances {
  sid: number;
  sic: number;
  sfd: number;
  sfc: number;
}

export interface Turnover {
  debit: number;
  credit: number;
}

/** One line of an entry. */
export interface JournalLine extends Turnover {
  account: string;
}

export const noTurnover: Turnover = { debit: 0, credit: 0 };

/**
 * What builders leave with their customers and tenants with their landlords stands on the account of leasing, and is
 * neither leasing nor a loan.
 */
export function isGuarantee({
  account_id,
  description,
}: Pick<Account, 'account_id' | 'description'>): boolean {
  return account_id.startsWith('167') && /garan[tțţ]|re[tțţ]ineri|re[tțţ]inut/i.test(description ?? '');
}

export function hasBalance({ sid, sic, sfd, sfc }: Balances): boolean {
  return sid !== 0 || sic !== 0 || sfd !== 0 || sfc !== 0;
}

/** Classes 8 and 9 hold off-balance-sheet items: the equations of the books leave them out. */
export function isOnBalance(accountId: string): boolean {
  return !accountId.startsWith('8') && !accountId.startsWith('9');
}

/** Off-balance-sheet items are posted on one side alone, but for the accounts that open and close the books. */
export function isDoubleEntry(accountId: string): boolean {
  return isOnBalance(accountId) || startsWithAny(accountId, ['891', '892']);
}

/** The balances of all accounts but the off-balance-sheet ones. */
export function totalBalances(accounts: Account[]): Balances {
  const total = { sid: 0, sic: 0, sfd: 0, sfc: 0 };
  for (const account of accounts) if (isOnBalance(account.account_id)) addBalances(total, account);
  return total;
}

export function addBalances(sum: Balances, { sid, sic, sfd, sfc }: Balances): void {
  sum.sid += sid;
  sum.sic += sic;
  sum.sfd += sfd;
  sum.sfc += sfc;
}

/** The sum over the accounts that count, all if none is excluded. */
export function totalTurnover(
  turnovers: Map<string, Turnover>,
  counts: (accountId: string) => boolean = () => true,
): Turnover {
  const total = { ...noTurnover };
  for (const [accountId, turnover] of turnovers) if (counts(accountId)) addTurnover(total, turnover);
  return total;
}

export function addTurnover(sum: Turnover, { debit, credit }: Turnover): void {
  sum.debit += debit;
  sum.credit += credit;
}
