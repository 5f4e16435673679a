import { AsyncLocalStorage } from 'node:async_hooks';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import SqliteConnection from 'better-sqlite3';
import { checkParameters, type Answer, type Database, type Row, type Value } from './handle.ts';

export function openSqlite(path: string): Database {
  mkdirSync(dirname(path), { recursive: true });
  const connection = new SqliteConnection(path);
  connection.pragma('journal_mode = WAL');
  connection.pragma('synchronous = NORMAL');
  connection.pragma('foreign_keys = ON');
  console.log(`[DB] SQLite conectat: ${path}`);

  const prepared = new Map<string, SqliteConnection.Statement>();
  const turns = transactionTurns();
  let heavyWork = 0;

  const database: Database = {
    _type: 'sqlite',
    _db: connection,

    get<T = Row>(sql: string, parameters: Value[] = []) {
      return turns.outside(() => (prepare(sql).get(...bound(parameters)) as T | undefined) ?? null);
    },
    all<T = Row>(sql: string, parameters: Value[] = []) {
      return turns.outside(() => prepare(sql).all(...bound(parameters)) as T[]);
    },
    run(sql, parameters = []) {
      return turns.outside(() => {
        const result = prepare(sql).run(...bound(parameters));
        return { lastInsertRowid: Number(result.lastInsertRowid), changes: result.changes };
      });
    },
    query<T = Row>(sql: string, parameters: Value[] = []) {
      return turns.outside((): [T[], unknown[]] => [prepare(sql).all(...bound(parameters)) as T[], []]);
    },
    exec(sql) {
      return turns.outside(() => {
        connection.exec(sqliteStatement(sql));
      });
    },

    runTransaction(operation) {
      return turns.next(async () => {
        // One that begins by reading could not write once another process has: SQLite refuses it without waiting.
        connection.exec('BEGIN IMMEDIATE');
        try {
          const result = await operation(database);
          connection.exec('COMMIT');
          return result;
        } catch (error) {
          // Some failures (a full disk, for one) have already ended the transaction.
          if (connection.inTransaction) connection.exec('ROLLBACK');
          throw error;
        }
      });
    },

    bulkInsert(table, columns, rows) {
      if (rows.length === 0) return;
      return database._insertRows?.((insert) => {
        const add = insert(table, columns);
        for (const row of rows) add(row);
      });
    },

    _insertRows(work) {
      return turns.outside(() => connection.transaction(() => work(insertInto)).immediate());
    },

    async manyWrites(work) {
      heavyWork += 1;
      if (heavyWork === 1) await turns.outside(() => connection.exec(heavy));
      try {
        return await work();
      } finally {
        heavyWork -= 1;
        if (heavyWork === 0 && connection.open) await turns.outside(() => connection.exec(usual));
      }
    },

    close() {
      prepared.clear();
      connection.close();
    },
  };
  return database;

  function insertInto(table: string, columns: string[]) {
    const insert = prepare(
      `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    );
    const kinds = prepare('SELECT name, type FROM pragma_table_info(?)').all(table) as ColumnKind[];
    const numeric = new Set(kinds.filter(({ type }) => /INT|DOUBLE/i.test(type)).map(({ name }) => name));
    const texts = columns.flatMap((column, i) => (numeric.has(column) ? [] : [i]));
    return (row: Value[]) => {
      checkParameters(row);
      // Numeric columns take a double as it is, which is much quicker than going through `bound`.
      const wholeInText = texts.some((column) => Number.isSafeInteger(row[column]));
      return Number(insert.run(wholeInText ? bound(row) : row).lastInsertRowid);
    };
  }

  function prepare(sql: string): SqliteConnection.Statement {
    let statement = prepared.get(sql);
    if (!statement) {
      statement = connection.prepare(sqliteStatement(sql));
      if (prepared.size >= 200) prepared.clear();
      prepared.set(sql, statement);
    }
    return statement;
  }
}

interface ColumnKind {
  name: string;
  type: string;
}

const heavy = 'PRAGMA cache_size = -131072; PRAGMA wal_autocheckpoint = 16000';
const usual = 'PRAGMA cache_size = -16000; PRAGMA wal_autocheckpoint = 1000; PRAGMA shrink_memory';

/**
 * There is one connection, so an open transaction would swallow the statements of other requests:
 * they wait until it has ended, and transactions queue one behind the other.
 */
function transactionTurns() {
  const current = new AsyncLocalStorage<symbol>();
  let open: symbol | null = null;
  let last: Promise<unknown> = Promise.resolve();

  return {
    /** Runs a statement at once, or after the transaction that someone else has open. */
    outside<T>(work: () => T): Answer<T> {
      if (open === null || current.getStore() === open) return work();
      return last.then(() => this.outside(work));
    },
    next<T>(work: () => Promise<T>): Promise<T> {
      if (open !== null && current.getStore() === open) {
        return Promise.reject(new Error('O tranzacție este deja deschisă aici'));
      }
      const mine = last.then(async () => {
        const turn = Symbol('transaction');
        open = turn;
        try {
          return await current.run(turn, work);
        } finally {
          open = null;
        }
      });
      last = mine.catch(() => undefined);
      return mine;
    },
  };
}

/** Whole numbers go in as integers: as doubles they would read "5.0" in a text column. */
function bound(parameters: Value[]): (Value | bigint)[] {
  checkParameters(parameters);
  return parameters.map((value) => (Number.isSafeInteger(value) ? BigInt(value as number) : value));
}

/** The two current-time forms of MySQL that the system's statements use. */
export function sqliteStatement(sql: string): string {
  return sql
    .replace(/(?<![A-Za-z0-9_])NOW\(\)/gi, "datetime('now')")
    .replace(
      /DATE_ADD\s*\(\s*datetime\('now'\)\s*,\s*INTERVAL\s+(\d+)\s+(\w+)\s*\)/gi,
      (_whole, count: string, unit: string) => `datetime('now', '+${count} ${unit.toLowerCase()}')`,
    );
}
