import type { Database, Value } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { singleRuns } from '../../base/work/background.ts';
import { slices } from './slices.ts';

/**
 * Called by the importer once an import's journal is written: the turnover per account (`rulaje`) and
 * the place of each transaction in the journal by date (`journal_order`).
 */
export async function storeJournalTotals(db: Database, importId: number): Promise<void> {
  await db.run('DELETE FROM rulaje WHERE import_id = ?', [importId]);
  await db.run('DELETE FROM journal_order WHERE import_id = ?', [importId]);
  await storeJournalOrder(db, importId);
  // Last: a turnover row says that both tables are complete.
  await storeTurnover(db, importId);
}

/** For the views: imports stored before these tables existed get their totals on first sight. */
export async function ensureJournalTotals(db: Database, importId: number): Promise<void> {
  if (await db.get('SELECT 1 FROM rulaje WHERE import_id = ? LIMIT 1', [importId])) return;
  const waiting = await db.get(
    `SELECT 1 FROM imports WHERE id = ? AND status IN ('imported', 'verified')
       AND EXISTS (SELECT 1 FROM transaction_lines WHERE import_id = imports.id)`,
    [importId],
  );
  if (waiting) await runs.run(importId, () => storeJournalTotals(db, importId));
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
  db: Database,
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
    const rows: T[] = await db.all<T>(
      `SELECT ${columns} FROM tranzactii WHERE import_id = ? ${rest}
       ORDER BY transaction_date, transaction_id, id LIMIT ${transactionsPerSlice}`,
      values,
    );
    yield rows;
    last = rows.length < transactionsPerSlice ? undefined : rows.at(-1);
    await turnOfEventLoop();
  } while (last);
}

async function storeJournalOrder(db: Database, importId: number): Promise<void> {
  const columns = `id, transaction_date, transaction_id,
    (SELECT COUNT(*) FROM transaction_lines WHERE tranzactie_id = tranzactii.id) AS line_count`;
  let firstLine = 0;
  for await (const transactions of transactionsByDate<Place & { line_count: number }>(
    db,
    importId,
    columns,
  )) {
    const rows: Value[][] = [];
    for (const { id, line_count } of transactions) {
      if (line_count > 0) rows.push([importId, firstLine, id]);
      firstLine += line_count;
    }
    await db.bulkInsert('journal_order', ['import_id', 'first_line', 'tranzactie_id'], rows);
  }
}

async function storeTurnover(db: Database, importId: number): Promise<void> {
  const turnovers = new Map<string, Turnover>();
  for await (const sums of slices<Turnover>(db, importId, {
    select: `account_id, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit`,
    from: 'transaction_lines',
    groupBy: 'account_id',
  })) {
    for (const sum of sums) {
      const turnover = turnovers.get(sum.account_id);
      if (!turnover) {
        turnovers.set(sum.account_id, sum);
        continue;
      }
      turnover.debit += sum.debit;
      turnover.credit += sum.credit;
    }
  }
  await db.bulkInsert(
    'rulaje',
    ['import_id', 'account_id', 'rulaj_debit', 'rulaj_credit'],
    [...turnovers.values()].map((sum) => [importId, sum.account_id, sum.debit, sum.credit]),
  );
}

interface Turnover {
  account_id: string;
  debit: number;
  credit: number;
}
