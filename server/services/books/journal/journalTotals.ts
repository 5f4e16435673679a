import { getDatabase, type Value } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { messageOf } from '../../../utils/errors.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { versionOf } from '../../../utils/versions.ts';
import { singleRuns } from '../../../base/work/singleRuns.ts';
import type { JournalLine, Turnover } from '../figures.ts';
import { slices } from '../slices.ts';
import { EntryPieces, type Piece } from './entryPieces.ts';
import { storeGoodsVat } from './goodsVat.ts';
import { JournalSums, type JournalDay } from './journalSums.ts';
import { storedFlows, storeFlows, TREASURY_PREFIXES, type TreasuryFlow } from './treasury.ts';

/** Raised whenever the sums come to say something else: imports that have older ones get theirs anew. */
const currentTotals = versionOf(11, TREASURY_PREFIXES);

/**
 * Called by the importer once an import's journal is written: the place of each transaction in the journal
 * by date (`journal_order`), the turnover per account with closing entries (`rulaje`) and without
 * (`rulaje_fara_inchidere`), that of each day (`zile_jurnal`), and what moved money (`fluxuri_trezorerie`).
 */
export async function storeJournalTotals(importId: number, sums: JournalSums): Promise<void> {
  const db = getDatabase();
  for (const table of ['rulaje', 'rulaje_fara_inchidere', 'zile_jurnal', 'journal_order']) {
    await db.run(`DELETE FROM ${table} WHERE import_id = ?`, [importId]);
  }
  await storeJournalOrder(importId);
  await storeFlows(importId, sums.treasury);
  await db.bulkInsert(
    'zile_jurnal',
    ['import_id', 'zi', 'tranzactii', 'rulaj_debit'],
    sums.days().map(({ day, transactions, debit }) => [importId, day, transactions, debit]),
  );
  const { all, withoutClosing } = sums.turnovers();
  await storeTurnovers('rulaje_fara_inchidere', importId, withoutClosing);
  await storeTurnovers('rulaje', importId, all);
  await storeGoodsVat(importId, sums.goodsVat);
  // Last: it says that all tables are complete.
  await db.run('UPDATE imports SET journal_totals = ? WHERE id = ?', [currentTotals, importId]);
}

/** For all who read them: imports stored before the totals were what they are get them on first sight. */
export async function ensureJournalTotals(...importIds: number[]): Promise<void> {
  for await (const ids of slicesInTurns(importIds)) {
    for (const id of await withoutTotals(ids)) {
      await runs.run(id, async () => {
        // Somebody else may have stored them since.
        const [isMissing] = await withoutTotals([id]);
        if (isMissing) await storeJournalTotals(id, await sumStored(id));
      });
    }
  }
}

/**
 * Runs at every start, beside the server's work: whoever asks for the figures of all firms would else wait until
 * the journals of all their older imports have been read.
 */
export async function storeMissingTotals(): Promise<void> {
  const older = await getDatabase().all<{ id: number }>(`SELECT id FROM imports WHERE ${lacksTotals}`);
  for (const { id } of older) {
    await ensureJournalTotals(id).catch((error: unknown) => console.error('[Rulaje]', id, messageOf(error)));
  }
}

const lacksTotals = `status IN ('imported', 'verified') AND COALESCE(journal_totals, 0) <> ${currentTotals}`;

async function withoutTotals(importIds: number[]): Promise<number[]> {
  const missing = await getDatabase().all<{ id: number }>(
    `SELECT id FROM imports WHERE id IN (${placeholders(importIds)}) AND ${lacksTotals}`,
    importIds,
  );
  return missing.map(({ id }) => id);
}

/** In order; days without entries are missing. */
export async function journalDays(importId: number): Promise<JournalDay[]> {
  await ensureJournalTotals(importId);
  return getDatabase().all<JournalDay>(
    `SELECT zi AS day, tranzactii AS transactions, rulaj_debit AS debit FROM zile_jurnal
     WHERE import_id = ? ORDER BY zi`,
    [importId],
  );
}

/** In the order in which the journal names the accounts. */
export async function treasuryFlows(importId: number): Promise<TreasuryFlow[]> {
  await ensureJournalTotals(importId);
  return storedFlows(importId);
}

interface StoredLine extends JournalLine {
  entry: number | null;
  journal: string | null;
  name: string | null;
  date: string | null;
  description: string | null;
  supplier: string | null;
  customer: string | null;
  lineSupplier: string | null;
  lineCustomer: string | null;
}

interface StoredPiece extends Piece {
  id: number;
}

/** The lines of an entry stand together: one entry is held at a time. */
async function sumStored(importId: number): Promise<JournalSums> {
  const sums = new JournalSums();
  const inPieces: number[][] = [];
  const entries = new EntryPieces<StoredPiece>((pieces) => {
    sums.add(
      pieces.flatMap(({ lines }) => lines),
      pieces[0]?.date ?? null,
    );
    if (pieces.length > 1) inPieces.push(pieces.map(({ id }) => id));
  });
  let entry: StoredLine[] = [];
  const add = () => {
    const [first] = entry;
    if (!first) return;
    const { entry: id, journal, name, date, description, supplier, customer } = first;
    // Lines stored before journals were kept belong to no entry for certain.
    if (id === null || journal === null) sums.add(entry, date, journal !== null);
    else {
      entries.add({
        id,
        place: id,
        journal,
        name: name ?? '',
        date,
        description: description ?? '',
        partners: [supplier ?? '', customer ?? ''],
        partnersOfLines: entry.flatMap((line) => [line.lineSupplier ?? '', line.lineCustomer ?? '']),
        lines: entry,
      });
    }
  };
  for await (const lines of slices<StoredLine>(importId, {
    select: `line.tranzactie_id AS entry, line.journal_id AS journal, line.account_id AS account,
      line.debit_amount AS debit, line.credit_amount AS credit, entry.transaction_id AS name,
      entry.transaction_date AS date, entry.description, entry.supplier_id AS supplier, entry.customer_id AS customer,
      line.supplier_id AS lineSupplier, line.customer_id AS lineCustomer`,
    from: 'transaction_lines',
    join: 'LEFT JOIN tranzactii entry ON entry.id = line.tranzactie_id',
  })) {
    for (const line of lines) {
      if (line.entry !== entry[0]?.entry) {
        add();
        entry = [];
      }
      entry.push(line);
    }
  }
  add();
  entries.end();
  if (inPieces.length > 0) await joinPieces(importId, inPieces);
  return sums;
}

/** The importer stores such an entry as one; in older imports each piece is one by itself. */
async function joinPieces(importId: number, entries: number[][]): Promise<void> {
  for (const some of slicesOf(entries, 100)) {
    await getDatabase().runTransaction(async (transaction) => {
      // A line without a text of its own keeps that of its piece.
      for (const ids of slicesOf(some.flat(), 500)) {
        await transaction.run(
          `UPDATE transaction_lines SET description = COALESCE(
             NULLIF((SELECT entry.description FROM tranzactii entry WHERE entry.id = tranzactie_id), ''), description)
           WHERE tranzactie_id IN (${placeholders(ids)}) AND COALESCE(description, '') IN ('', '-')`,
          ids,
        );
      }
      for (const [first = 0, ...others] of some) {
        for (const ids of slicesOf(others, 500)) {
          const those = `IN (${placeholders(ids)})`;
          await transaction.run(
            `UPDATE transaction_lines SET tranzactie_id = ? WHERE tranzactie_id ${those}`,
            [first, ...ids],
          );
          await transaction.run(`DELETE FROM tranzactii WHERE id ${those}`, ids);
        }
      }
    });
    await turnOfEventLoop();
  }
  await getDatabase().run(
    `UPDATE imports SET total_journal_entries = (SELECT COUNT(*) FROM tranzactii WHERE import_id = imports.id)
     WHERE id = ?`,
    [importId],
  );
  // What checks have found in a piece leads to the whole entry.
  await getDatabase().run(
    `UPDATE verificari SET subject_id = (SELECT tranzactie_id FROM transaction_lines WHERE id = subject_line)
     WHERE import_id = ? AND subject_kind = 'transaction' AND subject_id IS NOT NULL
       AND NOT EXISTS (SELECT 1 FROM tranzactii WHERE id = subject_id)`,
    [importId],
  );
}

export type TurnoverTable = 'rulaje' | 'rulaje_fara_inchidere';

export async function storedTurnovers(
  table: TurnoverTable,
  importId: number,
): Promise<Map<string, Turnover>> {
  const sums = await getDatabase().all<Turnover & { account_id: string }>(
    `SELECT account_id, rulaj_debit AS debit, rulaj_credit AS credit FROM ${table} WHERE import_id = ?`,
    [importId],
  );
  return new Map(sums.map(({ account_id, debit, credit }) => [account_id, { debit, credit }]));
}

const runs = singleRuns<void>();

const transactionsPerSlice = 5000;

/** The columns that order a transaction in the journal by date. */
export interface Place {
  id: number;
  transaction_date: string | null;
  transaction_id: string;
}

/** The import's transactions by date, or those of one day, in slices; `columns` holds at least those of a place. */
export async function* transactionsByDate<T extends Place>(
  importId: number,
  columns: string,
  day?: string,
): AsyncGenerator<T[]> {
  // Some files write a time behind the date.
  const ofDay = day
    ? 'AND transaction_date >= ? AND transaction_date < ? AND SUBSTR(transaction_date, 1, 10) = ?'
    : '';
  let last: Place | undefined;
  do {
    // The bare comparison of dates is what both back ends turn into a range of the index.
    const rest = last
      ? `AND transaction_date >= ? AND (transaction_date > ? OR transaction_id > ?
          OR (transaction_id = ? AND id > ?))`
      : '';
    const values: Value[] = [importId, ...(day ? [day, `${day}~`, day] : [])];
    if (last) {
      const { transaction_date, transaction_id, id } = last;
      values.push(transaction_date, transaction_date, transaction_id, transaction_id, id);
    }
    const rows: T[] = await getDatabase().all<T>(
      `SELECT ${columns} FROM tranzactii WHERE import_id = ? ${ofDay} ${rest}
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

async function storeTurnovers(table: TurnoverTable, importId: number, turnovers: Map<string, Turnover>) {
  for (const some of slicesOf([...turnovers], 5000)) {
    await getDatabase().bulkInsert(
      table,
      ['import_id', 'account_id', 'rulaj_debit', 'rulaj_credit'],
      some.map(([account_id, { debit, credit }]) => [importId, account_id, debit, credit]),
    );
    await turnOfEventLoop();
  }
}
