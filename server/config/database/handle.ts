import type SqliteConnection from 'better-sqlite3';

/** What a statement takes: nothing else is bound, so a request's object can never become SQL. */
export type Value = number | string | Uint8Array | null;

/** One row, from column name or alias to value. */
export type Row = Record<string, Value>;

/** SQLite answers at once, MySQL later; callers await both alike. */
export type Answer<T> = T | Promise<T>;

export interface RunResult {
  /** The generated key; meaningful only after an INSERT. */
  lastInsertRowid: number;
  /** Rows inserted, deleted, or matched by an UPDATE, also those whose values were already equal. */
  changes: number;
}

/** The operations that run inside a transaction as well as outside. */
export interface Statements {
  get<T = Row>(sql: string, parameters?: Value[]): Answer<T | null>;
  all<T = Row>(sql: string, parameters?: Value[]): Answer<T[]>;
  run(sql: string, parameters?: Value[]): Answer<RunResult>;
}

export type InsertInto = (table: string, columns: string[]) => (row: Value[]) => number;

/** The one way to the application's database. */
export interface Database extends Statements {
  /** The one authority on the back end in use. */
  readonly _type: 'mysql' | 'sqlite';
  /** SQLite only: the raw connection, for a statement prepared once and run for many rows. */
  readonly _db?: SqliteConnection.Database;
  query<T = Row>(sql: string, parameters?: Value[]): Answer<[T[], unknown[]]>;
  exec(sql: string): Answer<void>;
  /** The operation awaits nothing but the statements of the handle that it receives. */
  runTransaction<T>(operation: (transaction: Statements) => Promise<T>): Promise<T>;
  /** One transaction; the batch size counts on MySQL only. */
  bulkInsert(table: string, columns: string[], rows: Value[][], batchSize?: number): Answer<void>;
  /**
   * SQLite only: one transaction for work that awaits nothing and writes each row as it comes.
   * `insertInto` answers how to write a row of that table, which answers the row's id.
   */
  _insertRows?(work: (insertInto: InsertInto) => void): Answer<void>;
  /**
   * MySQL only: one connection for all that `work` sends, as SQL text whose values are written by `sqlValues`.
   * What it has not committed when it fails is undone.
   */
  _sendText?<T>(work: (send: (sql: string) => Promise<void>) => Promise<T>): Promise<T>;
  /** For work that writes a great deal: SQLite keeps more of its file at hand until it has ended. */
  manyWrites<T>(work: () => Promise<T>): Promise<T>;
  close(): Answer<void>;
}

export function checkParameters(parameters: readonly unknown[]): void {
  for (const value of parameters) {
    if (typeof value === 'string' || value === null) continue;
    if (typeof value === 'number' && Number.isFinite(value)) continue;
    if (value instanceof Uint8Array) continue;
    throw new TypeError(`Parametru SQL de tip nepermis: ${describe(value)}`);
  }
}

function describe(value: unknown): string {
  if (typeof value === 'number') return String(value);
  return Array.isArray(value) ? 'listă' : typeof value;
}
