import { DatabaseSync } from 'node:sqlite';

/**
 * Stands in for the SQLite driver in the package, which brings no native part of it: the driver's interface, as far as
 * the system uses it, on what Node itself has.
 */
export default class SqliteConnection {
  #database;

  constructor(path, { readonly = false, timeout = 5000 } = {}) {
    this.#database = asDriver(() => new DatabaseSync(path, { readOnly: readonly, timeout }));
  }

  get open() {
    return this.#database.isOpen;
  }

  get inTransaction() {
    return this.#database.isTransaction;
  }

  prepare(sql) {
    const statement = asDriver(() => this.#database.prepare(sql));
    return {
      get: (...parameters) => asDriver(() => statement.get(...listed(parameters))),
      all: (...parameters) => asDriver(() => statement.all(...listed(parameters))),
      run: (...parameters) => asDriver(() => statement.run(...listed(parameters))),
    };
  }

  exec(sql) {
    asDriver(() => this.#database.exec(sql));
  }

  pragma(setting) {
    this.exec(`PRAGMA ${setting}`);
  }

  /** Inside another transaction, a part of it that can be undone by itself. */
  transaction(work) {
    const beginningWith =
      (first) =>
      (...parameters) => {
        const [begin, commit, undo] = this.inTransaction
          ? ['SAVEPOINT inner_part', 'RELEASE inner_part', 'ROLLBACK TO inner_part; RELEASE inner_part']
          : [first, 'COMMIT', 'ROLLBACK'];
        this.exec(begin);
        try {
          const result = work(...parameters);
          this.exec(commit);
          return result;
        } catch (error) {
          // Some failures (a full disk, for one) have already ended the transaction.
          if (this.inTransaction) this.exec(undo);
          throw error;
        }
      };
    return Object.assign(beginningWith('BEGIN'), { immediate: beginningWith('BEGIN IMMEDIATE') });
  }

  close() {
    this.#database.close();
  }
}

/** The driver takes a statement's parameters one by one, or all in one list. */
function listed(parameters) {
  return Array.isArray(parameters[0]) ? parameters[0] : parameters;
}

/** Failures carry the driver's codes, by which the system knows them. */
function asDriver(work) {
  try {
    return work();
  } catch (error) {
    if (error.code === 'ERR_SQLITE_ERROR') {
      error.code = codes[error.errcode] ?? codes[error.errcode & 255] ?? 'SQLITE_ERROR';
    }
    throw error;
  }
}

const codes = {
  5: 'SQLITE_BUSY',
  6: 'SQLITE_LOCKED',
  8: 'SQLITE_READONLY',
  10: 'SQLITE_IOERR',
  11: 'SQLITE_CORRUPT',
  13: 'SQLITE_FULL',
  14: 'SQLITE_CANTOPEN',
  19: 'SQLITE_CONSTRAINT',
  26: 'SQLITE_NOTADB',
  1555: 'SQLITE_CONSTRAINT_PRIMARYKEY',
  2067: 'SQLITE_CONSTRAINT_UNIQUE',
};
