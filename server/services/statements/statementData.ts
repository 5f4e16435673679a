import type { ImportRow } from '../../../contract/imports.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import {
  addTurnover,
  chartOfPeriod,
  goodsVatOf,
  hasFigures,
  importAsPeriod,
  isGuarantee,
  openBooks,
  periodOfImport,
  periodsBeside,
  startsWithAny,
  type Account,
  type Books,
  type FirmPeriod,
  type Turnover,
} from '../books/index.ts';
import { importRecord } from '../books/record.ts';
import { F10_ROWS, F10_SIDES, F10_STOCKS } from './f10Rows.ts';
import { F20_ROWS, F20_SIDES } from './f20Rows.ts';
import {
  buildAccountsMap,
  buildProfitAndLossMap,
  evaluateStatement,
  rowsWithin,
  wholeLei,
  type Statement,
} from './statementRows.ts';

/** What the statements and the official form are made of. */
export interface StatementData {
  /** The import, with the period that the figures cover. */
  imp: ImportRow;
  allAccounts: Account[];
  /** What the journal debits and credits, closing entries included. */
  rulaje: ReadonlyMap<string, Turnover>;
  forms: Statements;
}

/**
 * In the profit-and-loss account the closing values are the period's, the opening ones stand for the year before.
 */
export interface Statements {
  f10: Statement;
  f20: Statement;
  /** Loans and leasing: the file tells no instalments, so they stand among the debts of a year. */
  loans: number;
}

/** The statements of an import's own months. */
export async function statementsOf(books: Books): Promise<Statements> {
  const file = { imports: [{ id: books.importId }] };
  return evaluated(
    await books.chartOfAccounts(),
    await books.turnoverWithoutClosing.byAccount(),
    (await goodsVatOf([file]))(file),
  );
}

/**
 * The statements of a year are asked for, while most files hold a month: where all months since New Year are there, they
 * count together, and the balances open with the first of them. Else the import stands for itself.
 */
export async function yearToImport(importId: number) {
  const file = await importRecord(importId, 'ledger');
  const periods = await periodsSinceNewYear(file);
  const [first] = periods;
  const last = periods.at(-1) ?? first;
  const closing = await chartOfPeriod(last);
  const allAccounts = first === last ? closing : betweenCharts(await chartOfPeriod(first), closing);
  await turnOfEventLoop();
  const books = periods.flatMap(({ imports }) => imports.map(({ id }) => openBooks(id)));
  const turnovers = await addedUp(books.map(({ turnoverWithoutClosing }) => turnoverWithoutClosing));
  const [start] = first.imports;
  return {
    imp: { ...file, period_start: start.period_start, period_start_year: start.period_start_year },
    allAccounts,
    forms: await evaluated(allAccounts, turnovers, (await goodsVatOf([last]))(last)),
    books,
  };
}

/** The same with what the journals of its months debit and credit. */
export async function formData(importId: number): Promise<StatementData> {
  const { books, ...year } = await yearToImport(importId);
  return { ...year, rulaje: await addedUp(books.map(({ turnover }) => turnover)) };
}

/** In order, the import's own period last; of a firm's first year, those since it began. */
async function periodsSinceNewYear(file: ImportRow): Promise<[FirmPeriod, ...FirmPeriod[]]> {
  const own = await periodOfImport(file);
  const [start = ''] = own.months;
  const year = start.slice(0, 4);
  if (start === `${year}-01` || !own.lastDay.startsWith(year)) return [own];
  const isEarlier = ({ months: [first = ''], lastDay }: FirmPeriod) =>
    first.startsWith(year) && lastDay !== '' && lastDay < own.firstDay;
  const [first, ...others] = (
    await periodsBeside(file, (other) => hasFigures(other) && isEarlier(importAsPeriod(other)))
  ).filter(isEarlier);
  if (!first) return [own];
  const since = Number(first.months[0]?.slice(5));
  const held = [first, ...others].reduce((count, { months }) => count + months.length, 0);
  const isWhole =
    held === Number(start.slice(5)) - since && (since === 1 || opensTheFirm(await chartOfPeriod(first)));
  return isWhole ? [first, ...others, own] : [own];
}

/** Who opens without any capital was founded then. */
export function opensTheFirm(accounts: Account[]): boolean {
  return !accounts.some(({ account_id, sid, sic }) => account_id.startsWith('1') && (sid !== 0 || sic !== 0));
}

/** What the first list opens with, and the last one closes with. */
function betweenCharts(first: Account[], last: Account[]): Account[] {
  return [
    ...last.map((account) => ({ ...account, sid: 0, sic: 0 })),
    ...first.map((account) => ({ ...account, sfd: 0, sfc: 0 })),
  ];
}

async function addedUp(turnovers: Books['turnover'][]): Promise<ReadonlyMap<string, Turnover>> {
  const [only, ...others] = turnovers;
  if (only && others.length === 0) return only.byAccount();
  const sums = new Map<string, Turnover>();
  for (const turnover of turnovers) {
    for (const [accountId, { debit, credit }] of await turnover.byAccount()) {
      const sum = sums.get(accountId);
      if (sum) addTurnover(sum, { debit, credit });
      else sums.set(accountId, { debit, credit });
    }
    await turnOfEventLoop();
  }
  return sums;
}

async function evaluated(
  accounts: Account[],
  turnovers: ReadonlyMap<string, Turnover>,
  goodsVat: ReadonlySet<string>,
): Promise<Statements> {
  const f10 = evaluateStatement(F10_ROWS, buildAccountsMap(accounts, goodsVat), F10_SIDES);
  // A chart may have many thousands of accounts: others have their turn in between.
  await turnOfEventLoop();
  const f20 = evaluateStatement(F20_ROWS, buildProfitAndLossMap(accounts, turnovers), F20_SIDES);
  return { f10, f20, loans: loansIn(f10, accounts) };
}

/** At cost, whatever price they are kept at. */
export function stocksIn(f10: Statement): number {
  return F10_STOCKS.reduce((sum, rd) => sum + (f10.get(rd)?.closing ?? 0), 0);
}

/** Without their interest, which is due soon, and what tenants leave with their landlords. */
function loansIn(f10: Statement, accounts: Account[]): number {
  const guarantees = new Set(accounts.filter(isGuarantee).map(({ account_id }) => account_id));
  const isLoan = (accountId: string) =>
    startsWithAny(accountId, ['161', '162', '166', '167', '169']) && !guarantees.has(accountId);
  let sum = 0;
  for (const [row] of rowsWithin(f10, [51])) {
    for (const [accountId, { closing }] of row.accounts) if (isLoan(accountId)) sum += closing;
  }
  return wholeLei(sum);
}
