/*
 * Holds the database handle to one behaviour on SQLite and MySQL: the types that come back, the
 * clock, the counts, refused parameters, and transactions that are whole or undone. The tests
 * share one handle and two tables and run in order, so some expected keys and sums depend on what
 * ran before. The last test closes the shared handle and must stay last.
 */
import { beforeAll, describe, expect, it } from 'vitest';
import { closeDatabase, getDatabase, type Value } from './database.ts';

const db = getDatabase();
/**
 * The generated key is the one part of these tables that the two back ends spell differently.
 */
const key = db._type === 'mysql' ? 'INT AUTO_INCREMENT PRIMARY KEY' : 'INTEGER PRIMARY KEY AUTOINCREMENT';

beforeAll(async () => {
  await db.exec(`CREATE TABLE t (id ${key}, code VARCHAR(20), amount DOUBLE, day DATE, moment DATETIME, bytes BLOB);
    CREATE TABLE u (id ${key}, code VARCHAR(20) UNIQUE)`);
});

describe('statements', () => {
  it('give the same rows and types on both back ends', async () => {
    // The number 5 goes into a text column and is expected back as the text "5". Days and moments
    // return as the text that was given, not as Date objects.
    await db.run('INSERT INTO t (code, amount, day, moment, bytes) VALUES (?, ?, ?, ?, ?)', [
      5,
      2.5,
      '2025-03-30',
      '2025-03-30 03:30:00',
      new Uint8Array([1, 0, 255]),
    ]);
    const row = await db.get('SELECT code, amount, day, moment, bytes FROM t');
    expect(row).toEqual({
      code: '5',
      amount: 2.5,
      day: '2025-03-30',
      moment: '2025-03-30 03:30:00',
      bytes: Buffer.from([1, 0, 255]),
    });
    // Sums and counts must be numbers, not texts. The sum of ids is 1 only while this is the first
    // and sole row of the table.
    expect(await db.get('SELECT SUM(id) AS ids, COUNT(*) AS n, SUM(amount) AS total FROM t')).toEqual({
      ids: 1,
      n: 1,
      total: 2.5,
    });
    expect(await db.get('SELECT id FROM t WHERE id = ?', [99])).toBeNull();
    // The answer is a pair, the rows and then something about the columns, whose content may
    // differ between back ends.
    expect(await db.query('SELECT code FROM t WHERE code = ?', ['5'])).toMatchObject([[{ code: '5' }], {}]);
  });

  it('know the time in UTC, also a week ahead', async () => {
    const row = await db.get<{ now: string; later: string }>(
      'SELECT now() AS now, DATE_ADD(NOW(), INTERVAL 7 DAY) AS later',
    );
    // The stored form has a blank and no zone; with "T" and "Z" it is parsed as UTC and not as
    // local time.
    const now = Date.parse(`${row?.now.replace(' ', 'T')}Z`);
    expect(Math.abs(now - Date.now())).toBeLessThan(5000);
    // Both times come from one statement, so the distance must be exactly 604,800,000
    // milliseconds, also when a clock change lies in that week.
    expect(Date.parse(`${row?.later.replace(' ', 'T')}Z`) - now).toBe(7 * 24 * 3600 * 1000);
  });

  it('report keys and matched rows', async () => {
    // Key 1 is expected because nothing was inserted into this table before.
    const inserted = await db.run('INSERT INTO u (code) VALUES (?)', ['a']);
    expect(inserted).toEqual({ lastInsertRowid: 1, changes: 1 });
    // The new value equals the old one, and the row still counts, because matched rows are
    // reported.
    expect((await db.run('UPDATE u SET code = ? WHERE id = 1', ['a'])).changes).toBe(1);
    expect((await db.run('DELETE FROM u', [])).changes).toBe(1);
  });

  it('refuse whatever is not a number, text, bytes or null', async () => {
    // NaN is a number by type but is not finite. The async wrappers below turn an error that is
    // thrown at once into a rejection, so both kinds of back end pass the same check.
    for (const value of [{ id: 1 }, [1], undefined, true, new Date(), Number.NaN]) {
      const parameters = [value] as unknown as Value[];
      await expect(async () => db.get('SELECT ? AS x', parameters)).rejects.toThrow('tip nepermis');
      await expect(async () => db.query('SELECT ? AS x', parameters)).rejects.toThrow('tip nepermis');
      await expect(async () => db.bulkInsert('u', ['code'], [parameters])).rejects.toThrow('tip nepermis');
    }
  });
});

it('rows of a bulk insert hold what they were given', async () => {
  // Quotes, backslashes, line breaks, NUL and comment signs would break or change a statement
  // whose text holds the values, as the bulk insert on MySQL does.
  const codes = ["d'Or", String.raw`\'; DROP TABLE t; --`, '\\', 'a\n\0\u001a"`', '', null];
  // There are five amounts for six codes, so the last row gets null.
  const rows = codes.map((code, i) => [
    code,
    [1e21, -0.1, 5, 0, 1 / 3][i] ?? null,
    Buffer.from([i, 0, 39, 92]),
  ]);
  await db.exec('DELETE FROM t');
  await db.bulkInsert('t', ['code', 'amount', 'bytes'], rows);
  const stored = await db.all('SELECT code, amount, bytes FROM t ORDER BY id');
  // Comparing bare values works because the SELECT names the columns in the order in which the
  // rows list them, and ids follow the order of insertion.
  expect(stored.map(Object.values)).toEqual(rows);
});

describe('transactions', () => {
  it('queue, and keep the statements of others out', async () => {
    await db.exec('DELETE FROM u');
    // The pause keeps this transaction open for about 20 milliseconds, while the second one is
    // requested and the outside statement is sent after 5.
    const changesItsMind = db.runTransaction(async (transaction) => {
      await transaction.run('INSERT INTO u (code) VALUES (?)', ['inside']);
      await new Promise((resolve) => setTimeout(resolve, 20));
      throw new Error('change of mind');
    });
    // Awaited from here on: it may fail while the statements below still wait.
    const failed = expect(changesItsMind).rejects.toThrow('change of mind');
    const second = db.runTransaction(async (transaction) => {
      await transaction.run('INSERT INTO u (code) VALUES (?)', ['second']);
      return transaction.get('SELECT code FROM u WHERE code = ?', ['second']);
    });
    await new Promise((resolve) => setTimeout(resolve, 5));
    // Had this insert slipped into the open transaction, the rollback would have removed it along
    // with "inside".
    await db.run('INSERT INTO u (code) VALUES (?)', ['outside']);
    await failed;
    expect(await second).toEqual({ code: 'second' });
    expect(await db.all('SELECT code FROM u ORDER BY code')).toEqual([
      { code: 'outside' },
      { code: 'second' },
    ]);
  });

  it('make a bulk insert whole or nothing', async () => {
    await db.exec('DELETE FROM u');
    // The repeated "c0" is row 1001. With batches of 500 on MySQL it falls into the third, so two
    // batches that were already sent must be undone as well.
    const codes = Array.from({ length: 1000 }, (_, i) => [`c${i}`]);
    await expect(async () => db.bulkInsert('u', ['code'], [...codes, ['c0']])).rejects.toThrow();
    expect(await db.get('SELECT COUNT(*) AS n FROM u')).toEqual({ n: 0 });
    await db.bulkInsert('u', ['code'], codes);
    // An empty list is accepted and writes nothing: the count stays at 1000.
    await db.bulkInsert('u', ['code'], []);
    expect(await db.get('SELECT COUNT(*) AS n FROM u')).toEqual({ n: 1000 });
  });
});

it('closes and opens again', async () => {
  // The second call finds no handle and returns, so closing twice does no harm.
  await closeDatabase();
  await closeDatabase();
  // Asking again opens a new handle in place of the closed one.
  expect(getDatabase()).not.toBe(db);
  expect(await getDatabase().get('SELECT 1 AS one')).toEqual({ one: 1 });
});
