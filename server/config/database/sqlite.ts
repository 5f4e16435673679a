import { AsyncLocalStorage } from 'node:async_hooks';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import SqliteConnection from 'better-sqlite3';
import { checkParameters, type Answer, type Database, type Row, type Value } from './handle.ts';

export function openSqlite(path: string): Database {
  mkdirSync(dirname(path), { recursive: true });
  const connection = new SqliteConnection(path);
  connection.pragma('journal_mode = WAL');
  connection.pragma('foreign_keys = ON');
  console.log(`[DB] SQLite conectat: ${path}`);

  const prepared = new Map<string, SqliteConnection.Statement>();
  const turns = transactionTurns();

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
        connection.exec('BEGIN');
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
      return turns.outside(() => {
        const insert = prepare(
          `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
        );
        const texts = textColumns(table, columns);
        connection.transaction(() => {
          for (const row of rows) {
            checkParameters(row);
            // Doubles suit every other column, and binding them as they are is much quicker.
            const wholeInText = texts.some((column) => Number.isSafeInteger(row[column]));
            insert.run(wholeInText ? bound(row) : row);
          }
        })();
      });
    },

    close() {
      prepared.clear();
      connection.close();
    },
  };
  return database;

  /** Where the row holds columns that keep text. */
  function textColumns(table: string, columns: string[]): number[] {
    const numeric = prepare("SELECT name FROM pragma_table_info(?) WHERE type LIKE '%INT%' OR type LIKE 'DOUBLE'")
      .pluck()
      .all(table);
    return columns.flatMap((column, i) => (numeric.includes(column) ? [] : [i]));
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
