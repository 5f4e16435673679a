import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import { prefixCondition } from '../accountCodes.ts';
import { addBalances, type Account, type Balances, type Turnover } from '../figures.ts';
import { ensureJournalTotals } from '../journal/journalTotals.ts';
import { madeOfImports } from '../record.ts';
import { chartOfPeriod } from './periodChart.ts';
import { perYear, type FirmPeriod } from './periods.ts';

/** What the books of a period come to; its segments add up. */
export interface PeriodFigures<Held extends string = never, Moved extends string = never> {
  /** Without closing entries, less the discounts granted (709). */
  revenue: number;
  /** Without closing entries, less the discounts received (609). */
  expenses: number;
  /** Below zero: a loss. */
  result: number;
  /** Net of corrections, without its settlement. What is due is below zero where there is some to recover. */
  vat: { collected: number; deductible: number; due: number };
  /** Of the accounts whose codes begin with the prefixes that were asked for. */
  balances: Record<Held, Balances>;
  /** The same for turnover without closing entries. */
  turnover: Record<Moved, Turnover>;
  /** What turns revenue, expenses, result, VAT and turnover into those of a year. */
  perYear: number;
}

/** Further figures, by the first digits of their accounts. */
interface Prefixes<Held extends string, Moved extends string> {
  balances?: readonly Held[];
  turnover?: readonly Moved[];
}

/** The figures of many periods, in their order. They come from stored totals: ask for all at once. */
export async function figuresOfPeriods<Held extends string = never, Moved extends string = never>(
  periods: readonly FirmPeriod[],
  prefixes: Prefixes<Held, Moved> = {},
): Promise<PeriodFigures<Held, Moved>[]> {
  return periods.map(await readFigures(periods, prefixes));
}

export async function figuresOfPeriod<Held extends string = never, Moved extends string = never>(
  period: FirmPeriod,
  prefixes: Prefixes<Held, Moved> = {},
): Promise<PeriodFigures<Held, Moved>> {
  return (await readFigures([period], prefixes))(period);
}

async function readFigures<Held extends string, Moved extends string>(
  periods: readonly FirmPeriod[],
  { balances = [], turnover = [] }: Prefixes<Held, Moved>,
): Promise<(period: FirmPeriod) => PeriodFigures<Held, Moved>> {
  const ids = periods.flatMap(({ imports }) => imports.map(({ id }) => id));
  madeOfImports(ids);
  await ensureJournalTotals(...ids);
  const moved = await sumsByPrefix(ids, turnovers, ['6', '7', '4426', '4427', ...turnover]);
  const held = await balancesByPrefix(periods, balances);
  return (period) => {
    const net = (prefix: string) => {
      const { debit, credit } = moved(period, prefix);
      return round2(credit - debit);
    };
    const [revenue, expenses] = [net('7'), 0 - net('6')];
    const [collected, deductible] = [net('4427'), 0 - net('4426')];
    return {
      revenue,
      expenses,
      result: round2(revenue - expenses),
      vat: { collected, deductible, due: round2(collected - deductible) },
      balances: recordOf(balances, (prefix) => held(period, prefix)),
      turnover: recordOf(turnover, (prefix) => moved(period, prefix)),
      perYear: perYear(period),
    };
  };
}

/** The segments of a file may all bring the whole list of accounts: then they do not add up. */
async function balancesByPrefix(
  periods: readonly FirmPeriod[],
  prefixes: readonly string[],
): Promise<(period: FirmPeriod, prefix: string) => Balances> {
  const whole = periods.filter(({ imports }) => imports.length === 1);
  const ofWhole = await sumsByPrefix(
    whole.map(({ imports }) => imports[0].id),
    accounts,
    prefixes,
  );
  const cutUp = new Map<FirmPeriod, Record<string, Balances>>();
  for (const period of prefixes.length > 0 ? periods : []) {
    if (period.imports.length === 1) continue;
    const chart = await chartOfPeriod(period);
    cutUp.set(
      period,
      recordOf(prefixes, (prefix) => balancesOn(chart, prefix)),
    );
  }
  return (period, prefix) => cutUp.get(period)?.[prefix] ?? ofWhole(period, prefix);
}

function balancesOn(chart: Account[], prefix: string): Balances {
  const sum = { sid: 0, sic: 0, sfd: 0, sfc: 0 };
  for (const account of chart) if (account.account_id.startsWith(prefix)) addBalances(sum, account);
  return recordOf(['sid', 'sic', 'sfd', 'sfc'], (side) => round2(sum[side]));
}

const turnovers = {
  table: 'rulaje_fara_inchidere',
  columns: { debit: 'rulaj_debit', credit: 'rulaj_credit' },
};

const accounts = {
  table: 'conturi',
  columns: {
    sid: 'opening_debit_balance',
    sic: 'opening_credit_balance',
    sfd: 'closing_debit_balance',
    sfc: 'closing_credit_balance',
  },
};

/**
 * All prefixes in one statement: MySQL reads the accounts of many imports slowly one prefix after the other. Ten imports at a
 * time, since each may have hundreds of thousands of accounts.
 */
async function sumsByPrefix<Column extends string>(
  importIds: number[],
  { table, columns }: { table: string; columns: Record<Column, string> },
  asked: readonly string[],
): Promise<(period: FirmPeriod, prefix: string) => Record<Column, number>> {
  const names = Object.keys(columns) as Column[];
  const prefixes = [...new Set(asked)];
  const sums = prefixes.flatMap((prefix, place) =>
    names.map(
      (name) =>
        `SUM(CASE WHEN ${prefixCondition('account_id', [prefix])} THEN ${columns[name]} ELSE 0 END) AS ${name}${place}`,
    ),
  );
  const stored = new Map<number, Record<string, number>>();
  for (const ids of prefixes.length > 0 ? slicesOf(importIds, 10) : []) {
    const rows = await getDatabase().all<Record<string, number> & { import_id: number }>(
      `SELECT import_id, ${sums.join(', ')} FROM ${table}
       WHERE import_id IN (${placeholders(ids)}) AND ${prefixCondition('account_id', prefixes)}
       GROUP BY import_id`,
      ids,
    );
    for (const row of rows) stored.set(row.import_id, row);
    await turnOfEventLoop();
  }
  const sumOf = (importId: number, column: string) => stored.get(importId)?.[column] ?? 0;
  return ({ imports }, prefix) =>
    recordOf(names, (name) =>
      round2(imports.reduce((sum, { id }) => sum + sumOf(id, `${name}${prefixes.indexOf(prefix)}`), 0)),
    );
}

function recordOf<Key extends string, T>(keys: readonly Key[], valueOf: (key: Key) => T): Record<Key, T> {
  return Object.fromEntries(keys.map((key) => [key, valueOf(key)])) as Record<Key, T>;
}
