/*
 * Tests that deleting an account through the API takes all its rows and archive files and nothing
 * of another account. Accounts are filled from the schema itself: each table with an owner column
 * or a parent's role gets a row, so a new table of that kind is covered without a change here. The
 * tests build on each other: account 12 is made in the first and used up in the last, so their
 * order matters.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, it, vi } from 'vitest';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { finishAccountDeletions } from './accountDeletion.ts';
import { efacturaDir } from '../efactura/efacturaArchive.ts';
import { hashPassword } from '../accounts/passwords.ts';
import { generateToken } from '../../base/tokens.ts';

const db = getDatabase();
const password = 'parola Anei';

let remove: (userId: number) => Promise<unknown>;

beforeAll(async () => {
  const { ask } = await startTestServer();
  // Sends the request as the account itself, with a token made for its id and the password that
  // fillAccount stores.
  remove = (id) =>
    ask('DELETE', '/api/auth/account', {
      token: generateToken({ id, email: '', role: 'user' }),
      body: { password },
    });
});

// Ids 1 and 12 are chosen because a match on the beginning of "1" would also hit 12, as with the
// file names 1_77.zip and 12_77.zip.
it('leaves no row and no file of the account, and all of another whose id begins alike', async () => {
  await fillAccount(1);
  await fillAccount(12);
  const other = await rowsOf(12);
  // Every table of the schema that holds something of an account is filled, or this test proves little.
  expect(Object.entries(other).filter(([, rows]) => rows === 0)).toEqual([]);

  expect(await remove(1)).toEqual({ status: 200, body: { success: true } });
  expect(Object.entries(await rowsOf(1)).filter(([, rows]) => rows > 0)).toEqual([]);
  // Compared table by table with the counts taken before, so a single row lost from the other
  // account shows.
  expect(await rowsOf(12)).toEqual(other);
  expect(readdirSync(efacturaDir())).toEqual(['12_77.zip']);
  // A token made for the deleted account no longer gets in.
  expect(await remove(1)).toEqual({ status: 401, body: { error: 'Token invalid sau expirat' } });
});

it('is not for administrators', async () => {
  await db.run("UPDATE users SET role = 'admin' WHERE id = 12");
  expect(await remove(12)).toEqual({
    status: 403,
    body: { error: 'Conturile de administrator nu pot fi șterse din interfață.' },
  });
  // The last test deletes account 12 and needs it as an ordinary user.
  await db.run("UPDATE users SET role = 'user' WHERE id = 12");
});

it('goes on by itself when it fails once the account is closed, and says so', async () => {
  await fillAccount(3);
  // Only these two are faked; the rest of the clock and the event loop run on, so requests still
  // get their answers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { run } = db;
  // From here on the database is away.
  const away = vi.spyOn(db, 'run').mockImplementation((sql, parameters) => {
    // Only statements that begin with DELETE fail, so the update that closes the account still
    // goes through.
    if (/^DELETE/.test(sql)) throw new Error('away');
    return run(sql, parameters);
  });
  expect(await remove(3)).toEqual({
    status: 200,
    body: { success: true, message: 'Contul a fost închis. Ștergerea datelor continuă de la sine.' },
  });
  expect(await db.get('SELECT is_active FROM users WHERE id = 3')).toEqual({ is_active: 0 });
  away.mockRestore();
  // Far enough for the waiting retry to fire, now that the database answers again.
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  // The retry goes on after its timer has fired, so its end has to be waited for, and with real
  // timers.
  await expect.poll(() => db.get('SELECT id FROM users WHERE id = 3')).toBeNull();
  expect(Object.entries(await rowsOf(3)).filter(([, rows]) => rows > 0)).toEqual([]);
});

it('is finished later when a stop cuts it off, and what is still held is named', async () => {
  // Puts the account by hand into the state of a deletion that was cut off: closed, with the
  // password gone.
  await db.run("UPDATE users SET is_active = 0, password_hash = 'deleted' WHERE id = 12");
  // The foreign key keeps the user's row from being deleted as long as this table refers to it.
  await db.exec('CREATE TABLE held (holder INT, FOREIGN KEY (holder) REFERENCES users(id))');
  await db.run('INSERT INTO held (holder) VALUES (12)');
  await expect(finishAccountDeletions()).rejects.toThrow('Conturi care nu au putut fi șterse: 12');
  await db.exec('DROP TABLE held');
  // With the hindrance gone, a second run finishes what the first one had to leave.
  await finishAccountDeletions();
  expect(Object.values(await rowsOf(12)).filter((rows) => rows > 0)).toEqual([]);
  expect(readdirSync(efacturaDir())).toEqual([]);
});

/** The columns that lead from a row to its owner; the parents' own ids are chosen equal to the account's. */
const ownerColumns = ['user_id', 'import_id', 'grup_id', 'ticket_id'];
/**
 * Their order is the order of filling: users come first, as imports and the others belong to them.
 */
const parents = ['users', 'imports', 'd394_imports', 'grupuri', 'support_tickets'];

interface Column {
  tab: string;
  col: string;
  required: number;
  dated: number;
}

/** One row in every table that can hold something of the account, and a file in the archive. */
async function fillAccount(userId: number): Promise<void> {
  for (const [table, columns] of await ownedTables()) {
    const row: Record<string, Value> = {};
    // Columns that must have a value and have no default get a filler: a fixed time for dates, the
    // id as text for the rest.
    for (const { col, required, dated } of columns)
      if (required) row[col] = dated ? '2025-03-01 08:00:00' : String(userId);
    // Comes after the fillers, so that the owner's id replaces them, and also fills owner columns
    // that may be null.
    for (const { col } of columns) if (ownerColumns.includes(col)) row[col] = userId;
    // With its id equal to the account's, the parent is what import_id or grup_id of the other
    // rows points to.
    if (parents.includes(table)) row.id = userId;
    // A real hash, since the request for deletion is sent with the password.
    if (table === 'users') row.password_hash = await hashPassword(password, 4);
    await db.bulkInsert(table, Object.keys(row), [Object.values(row)]);
  }
  writeFileSync(join(efacturaDir(), `${userId}_77.zip`), 'x');
}

async function rowsOf(userId: number): Promise<Record<string, number>> {
  const counts: Record<string, number> = {};
  for (const [table, columns] of await ownedTables()) {
    const owners = columns.filter(({ col }) => ownerColumns.includes(col)).map(({ col }) => col);
    if (parents.includes(table)) owners.push('id');
    // One matching column is enough, so a row that still leads to the account by any of these ways
    // is counted.
    const condition = owners.map((column) => `${column} = ${userId}`).join(' OR ');
    const found = await db.get<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table} WHERE ${condition}`);
    counts[table] = found?.n ?? 0;
  }
  return counts;
}

async function ownedTables(): Promise<[string, Column[]][]> {
  // Both databases are asked for the same four facts: table, column, whether an insert must give a
  // value, and whether that is a date.
  const columns = await db.all<Column>(
    db._type === 'mysql'
      ? `SELECT table_name AS tab, column_name AS col,
           is_nullable = 'NO' AND column_default IS NULL AND extra = '' AS required,
           data_type = 'datetime' AS dated
         FROM information_schema.columns WHERE table_schema = DATABASE()`
      : `SELECT m.name AS tab, c.name AS col, c."notnull" AND c.dflt_value IS NULL AS required, c.type = 'DATETIME' AS dated
         FROM sqlite_master m JOIN pragma_table_info(m.name) c WHERE m.type = 'table'`,
  );
  const tables = new Map<string, Column[]>();
  for (const column of columns) tables.set(column.tab, [...(tables.get(column.tab) ?? []), column]);
  const owned = [...tables].filter(
    ([table, of]) => parents.includes(table) || of.some(({ col }) => ownerColumns.includes(col)),
  );
  // Rows go in after the parents they refer to, or foreign keys would refuse them.
  return owned.sort(([a], [b]) => rank(a) - rank(b));
}

/** Parents before their rows. */
function rank(table: string): number {
  // Users get 0 and imports 1; tables that are no parents share 5 and so come last.
  return parents.includes(table) ? parents.indexOf(table) : parents.length;
}
