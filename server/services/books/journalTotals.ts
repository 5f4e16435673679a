import { getDatabase, type Value } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { singleRuns } from '../../base/work/background.ts';
import { prefixCondition } from './accountCodes.ts';
import { addTurnover, noTurnover, type Turnover } from './figures.ts';
import { slices } from './slices.ts';
import { storeTreasuryFlows } from './treasury.ts';

/**
 * Called by the importer once an import's journal is written: the place of each transaction in the journal
 * by date (`journal_order`), the turnover per account with closing entries (`rulaje`) and without
 * (`rulaje_fara_inchidere`), and what moved money (`fluxuri_trezorerie`).
 */
export async function storeJournalTotals(importId: number): Promise<void> {
  const db = getDatabase();
  for (const table of ['rulaje', 'rulaje_fara_inchidere', 'journal_order']) {
    await db.run(`DELETE FROM ${table} WHERE import_id = ?`, [importId]);
  }
  await storeJournalOrder(importId);
  const turnovers = await sumTurnovers(importId);
  await storeTurnovers('rulaje_fara_inchidere', importId, await withoutClosing(importId, turnovers));
  await storeTreasuryFlows(importId);
  // Last: a turnover row says that all tables are complete.
  await storeTurnovers('rulaje', importId, turnovers);
}

/** For all who read them: imports stored before a table existed get its rows on first sight. */
export async function ensureJournalTotals(importId: number): Promise<void> {
  if ((await missingTotals(importId)) === 'none') return;
  const waiting = await getDatabase().get(
    `SELECT 1 FROM imports WHERE id = ? AND status IN ('imported', 'verified')
       AND EXISTS (SELECT 1 FROM transaction_lines WHERE import_id = imports.id)`,
    [importId],
  );
  if (!waiting) return;
  await runs.run(importId, async () => {
    // Somebody else may have stored them since.
    const missing = await missingTotals(importId);
    if (missing === 'all') await storeJournalTotals(importId);
    if (missing !== 'without closing') return;
    const turnovers = await storedTurnovers('rulaje', importId);
    await storeTurnovers('rulaje_fara_inchidere', importId, await withoutClosing(importId, turnovers));
  });
}

async function missingTotals(importId: number): Promise<'none' | 'without closing' | 'all'> {
  const stored = await getDatabase().get<{ all_turnovers: number; without_closing: number }>(
    `SELECT EXISTS (SELECT 1 FROM rulaje WHERE import_id = ?) AS all_turnovers,
       EXISTS (SELECT 1 FROM rulaje_fara_inchidere WHERE import_id = ?) AS without_closing`,
    [importId, importId],
  );
  if (!stored?.all_turnovers) return 'all';
  return stored.without_closing ? 'none' : 'without closing';
}

export type TurnoverTable = 'rulaje' | 'rulaje_fara_inchidere';

export async function storedTurnovers(
  table: TurnoverTable,
  importId: number,
): Promise<Map<string, Turnover>> {
  const sums = await getDatabase().all<AccountTurnover>(
    `SELECT account_id, rulaj_debit AS debit, rulaj_credit AS credit FROM ${table} WHERE import_id = ?`,
    [importId],
  );
  return new Map(sums.map(({ account_id, debit, credit }) => [account_id, { debit, credit }]));
}

const runs = singleRuns<void>();

const transactionsPerSlice = 5000;

/** The columns that order a transaction in the journal by date. */
interface Place {
  id: number;
  transaction_date: string | null;
  transaction_id: string;
}

/** The import's transactions by date, in slices; `columns` holds at least those of a place. */
export async function* transactionsByDate<T extends Place>(
  importId: number,
  columns: string,
): AsyncGenerator<T[]> {
  let last: Place | undefined;
  do {
    // The bare comparison of dates is what both back ends turn into a range of the index.
    const rest = last
      ? `AND transaction_date >= ? AND (transaction_date > ? OR transaction_id > ?
          OR (transaction_id = ? AND id > ?))`
      : '';
    const values: Value[] = [importId];
    if (last) {
      const { transaction_date, transaction_id, id } = last;
      values.push(transaction_date, transaction_date, transaction_id, transaction_id, id);
    }
    const rows: T[] = await getDatabase().all<T>(
      `SELECT ${columns} FROM tranzactii WHERE import_id = ? ${rest}
       ORDER BY transaction_date, transaction_id, id LIMIT ${transactionsPerSlice}`,
      values,
    );
    yield rows;
    last = rows.length < transactionsPerSlice ? undefined : rows.at(-1);
    await turnOfEventLoop();
  } while (last);
}

async function storeJournalOrder(importId: number): Promise<void> {
  const columns = `id, transaction_date, transaction_id,
    (SELECT COUNT(*) FROM transaction_lines WHERE tranzactie_id = tranzactii.id) AS line_count`;
  let firstLine = 0;
  for await (const transactions of transactionsByDate<Place & { line_count: number }>(importId, columns)) {
    const rows: Value[][] = [];
    for (const { id, line_count } of transactions) {
      if (line_count > 0) rows.push([importId, firstLine, id]);
      firstLine += line_count;
    }
    await getDatabase().bulkInsert('journal_order', ['import_id', 'first_line', 'tranzactie_id'], rows);
  }
}

interface AccountTurnover extends Turnover {
  account_id: string;
}

async function storeTurnovers(table: TurnoverTable, importId: number, turnovers: Map<string, Turnover>) {
  await getDatabase().bulkInsert(
    table,
    ['import_id', 'account_id', 'rulaj_debit', 'rulaj_credit'],
    [...turnovers].map(([account_id, { debit, credit }]) => [importId, account_id, debit, credit]),
  );
}

async function sumTurnovers(importId: number): Promise<Map<string, Turnover>> {
  const turnovers = new Map<string, Turnover>();
  for await (const sums of slices<AccountTurnover>(importId, {
    select: 'account_id, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit',
    from: 'transaction_lines',
    groupBy: 'account_id',
  })) {
    addTurnovers(turnovers, sums);
  }
  return turnovers;
}

function addTurnovers(turnovers: Map<string, Turnover>, sums: AccountTurnover[]): void {
  for (const { account_id, debit, credit } of sums) {
    const known = turnovers.get(account_id);
    if (known) addTurnover(known, { debit, credit });
    else turnovers.set(account_id, { debit, credit });
  }
}

/** Few entries close a period: their lines are taken off the sums, instead of all others summed again. */
async function withoutClosing(importId: number, turnovers: Map<string, Turnover>) {
  const closing = await closingTurnovers(importId);
  const rest = new Map(turnovers);
  for (const [accountId, { debit, credit }] of closing) {
    const all = turnovers.get(accountId) ?? noTurnover;
    // What is left of doubles that cancel out is noise, not an amount.
    rest.set(accountId, { debit: round2(all.debit - debit), credit: round2(all.credit - credit) });
  }
  return rest;
}

/**
 * The turnover of the transactions that have a line on account 121. Lines stored before journals were kept
 * belong to no transaction for certain, and count as ordinary ones.
 */
async function closingTurnovers(importId: number): Promise<Map<string, Turnover>> {
  const db = getDatabase();
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number }>(
    `SELECT DISTINCT tranzactie_id + 0 AS id FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', ['121'])}
       AND journal_id IS NOT NULL AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  const closing = new Map<string, Turnover>();
  for (const part of slicesOf(entries, 100)) {
    const sums = await db.all<AccountTurnover>(
      `SELECT account_id, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(part)}) AND journal_id IS NOT NULL GROUP BY account_id`,
      part.map(({ id }) => id),
    );
    addTurnovers(closing, sums);
    await turnOfEventLoop();
  }
  return closing;
}
