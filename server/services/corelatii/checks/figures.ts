import { romanianDate } from '../../../../contract/calendar.ts';
import { round2 } from '../../../utils/money.ts';
import type { ResultSubject } from '../results.ts';
import {
  hasBalance,
  noTurnover,
  startsWithAny,
  type Account,
  type Balances,
  type Books,
  type Run,
  type Turnover,
} from './shared.ts';

/** Sums over the accounts of the chart whose codes begin with a prefix, synthetic and analytic ones alike. */
export async function accountSums({ chartOfAccounts, turnover, turnoverWithoutClosing }: Books) {
  const accounts = await chartOfAccounts();
  const ids = [...new Set(accounts.map(({ account_id }) => account_id))];
  const moved = await turnover.byAccount();
  const earned = await turnoverWithoutClosing.byAccount();
  const under = (prefix: string) => (id: string) => id.startsWith(prefix);
  const sum = (amounts: number[]) => round2(amounts.reduce((total, amount) => total + amount, 0));
  // Closing entries credit discounts, which would count as revenue, and stand in red with some programs.
  const sumRulaj = (prefix: string, side: keyof Turnover) => {
    const turnovers = startsWithAny(prefix, ['371', '6', '7']) ? earned : moved;
    return sum(ids.filter(under(prefix)).map((id) => (turnovers.get(id) ?? noTurnover)[side]));
  };
  const sumSold = (prefix: string, field: keyof Balances) =>
    sum(accounts.filter(({ account_id }) => under(prefix)(account_id)).map((account) => account[field]));

  return {
    accountsOn: (...prefixes: string[]): Account[] =>
      accounts.filter(({ account_id }) => prefixes.some((prefix) => account_id.startsWith(prefix))),
    sumSold,
    sumSoldInitial: (prefix: string) => ({ sid: sumSold(prefix, 'sid'), sic: sumSold(prefix, 'sic') }),
    /** The closing balance, above zero on the credit side. */
    netCredit: (prefix: string) => round2(sumSold(prefix, 'sfc') - sumSold(prefix, 'sfd')),
    /** The same when the file begins. */
    netOpening: (prefix: string) => round2(sumSold(prefix, 'sic') - sumSold(prefix, 'sid')),
    /** Turnover; that of expenses and revenues without closing entries, that of goods without moves among shelves. */
    debited: (prefix: string) => sumRulaj(prefix, 'debit'),
    credited: (prefix: string) => sumRulaj(prefix, 'credit'),
    subjectOf: (...prefixes: string[]) => mainAccount(accounts, moved, prefixes),
  };
}

export type AccountSums = Awaited<ReturnType<typeof accountSums>>;

/** Of the accounts behind a sum the one that holds or moves the most: a finding leads to it. */
function mainAccount(
  accounts: Account[],
  moved: Map<string, Turnover>,
  prefixes: string[],
): ResultSubject | undefined {
  const weightOf = ({ account_id, sid, sic, sfd, sfc }: Account) => {
    const { debit, credit } = moved.get(account_id) ?? noTurnover;
    return [sid, sic, sfd, sfc, debit, credit].reduce((sum, amount) => sum + Math.abs(amount), 0);
  };
  const [main] = accounts
    .filter(({ account_id }) => startsWithAny(account_id, prefixes))
    .map((account) => ({ code: account.account_id, weight: weightOf(account) }))
    .sort((one, other) => other.weight - one.weight);
  return main && { kind: 'account', code: main.code };
}

/** Whether any account with one of the prefixes moves or has a balance. */
export async function isInUse({ chartOfAccounts, turnover }: Books, ...prefixes: string[]): Promise<boolean> {
  const hasMoved = [...(await turnover.byAccount())].some(
    ([account, { debit, credit }]) => startsWithAny(account, prefixes) && (debit !== 0 || credit !== 0),
  );
  return (
    hasMoved ||
    (await chartOfAccounts()).some(
      (account) => startsWithAny(account.account_id, prefixes) && hasBalance(account),
    )
  );
}

/** What the journal posts on expenses and revenues but for their closing, on whatever accounts it has. */
export function resultTurnover({ books }: Run) {
  const { of } = books.turnoverWithoutClosing;
  return {
    subjectOf: async (...prefixes: string[]) =>
      mainAccount(await books.chartOfAccounts(), await books.turnover.byAccount(), prefixes),
    debited: async (...prefixes: string[]) => round2((await of(...prefixes)).debit),
    credited: async (...prefixes: string[]) => round2((await of(...prefixes)).credit),
  };
}

/** What two sums of an entry have in common; entries in red have it below zero. */
export function common(one: number, other: number): number {
  if (one > 0 && other > 0) return Math.min(one, other);
  return one < 0 && other < 0 ? Math.max(one, other) : 0;
}

/** The months that a file covers; it may leave them out. */
export interface Period {
  firstMonth: number;
  lastMonth: number;
  /** Below one across the end of a year. */
  months: number;
  year: number;
  /** By which day's law its books are judged. */
  end: string;
}

export async function periodOf({ db, importId }: Run): Promise<Period> {
  const row = await db.get<Record<'firstMonth' | 'lastMonth' | 'firstYear' | 'lastYear', number | null>>(
    `SELECT period_start AS firstMonth, period_end AS lastMonth,
       period_start_year AS firstYear, period_end_year AS lastYear FROM imports WHERE id = ?`,
    [importId],
  );
  if (!row) throw new Error('Importul nu mai există');
  const firstMonth = row.firstMonth ?? 0;
  const lastMonth = row.lastMonth ?? 0;
  const stated = row.lastYear || row.firstYear;
  const today = romanianDate();
  return {
    firstMonth,
    lastMonth,
    months: (lastMonth || 1) - (firstMonth || 1) + 1,
    year: stated || Number(today.slice(0, 4)),
    end: stated ? `${stated}-${String(lastMonth || 12).padStart(2, '0')}-31` : today,
  };
}
