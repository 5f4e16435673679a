/*
 * Runs the application's SQLite access on the driver of the packaged program, through a chain of
 * two mocks. What asks for `better-sqlite3` gets `nodeSqlite.js`, and what asks for `node:sqlite`
 * gets a thin class over the native driver. The test then writes in bulk, within a transaction and
 * within one that fails, all on one file, so each check builds on the rows before it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { openSqlite } from '../server/config/database/sqlite.ts';

const folder = mkdtempSync(join(tmpdir(), 'corvanta-driver-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

// The packaged program has this driver in place of the native one. What it stands on comes with later versions of Node
// than tests may run on, so the native one lends it that.
vi.mock('better-sqlite3', () => vi.importActual('../desktop/nodeSqlite.js'));
vi.mock('node:sqlite', async () => {
  type Driver = { default: typeof import('better-sqlite3') };
  // `importActual` goes past the mock above; a plain import would give the packaged driver again
  // instead of the native one.
  const { default: Native } = await vi.importActual<Driver>('better-sqlite3');
  class DatabaseSync {
    readonly #native: InstanceType<typeof Native>;
    constructor(path: string) {
      this.#native = new Native(path);
    }
    get isOpen() {
      return this.#native.open;
    }
    get isTransaction() {
      return this.#native.inTransaction;
    }
    prepare(sql: string) {
      return this.#native.prepare(sql);
    }
    exec(sql: string) {
      this.#native.exec(sql);
    }
    close() {
      this.#native.close();
    }
  }
  return { DatabaseSync };
});

test('the database works with the driver of the packaged program', async () => {
  const db = openSqlite(join(folder, 'a.db'));
  await db.exec('CREATE TABLE rows (id INTEGER PRIMARY KEY, name TEXT)');
  const names = async () => (await db.all<{ name: string }>('SELECT name FROM rows')).map(({ name }) => name);

  await db.manyWrites(async () => db.bulkInsert('rows', ['name'], [['ana'], ['ion']]));
  await db.runTransaction(async (transaction) => {
    await transaction.run('INSERT INTO rows (name) VALUES (?)', ['dan']);
    // Goes through `db`, not `transaction`, while the transaction is open; its row must still land
    // after "dan".
    await db.bulkInsert('rows', ['name'], [['eva']]);
  });
  expect(await names()).toEqual(['ana', 'ion', 'dan', 'eva']);

  const failing = db.runTransaction(async (transaction) => {
    await transaction.run('DELETE FROM rows');
    throw new Error('oprit');
  });
  await expect(failing).rejects.toThrow('oprit');
  // The table does not exist, so the error must name it, and must come at once rather than as a
  // rejected promise. The four rows below show that the DELETE was rolled back.
  expect(() => db._insertRows?.((insertInto) => void insertInto('rows', ['none']))).toThrow('none');
  expect(await names()).toHaveLength(4);
  await db.close();
});
