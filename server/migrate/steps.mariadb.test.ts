/*
 * Tries the steps on a real server, for what depends on its locks and rights: a change that must
 * wait for another transaction, and one that the user may not make.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { getDatabase, type Row } from '../config/database.ts';
import { openMysql } from '../config/database/mysql.ts';
import { settings } from '../config/settings.ts';
import { migrate } from './index.ts';
import { columns, tellingWaits } from './steps.ts';

const db = getDatabase();

beforeAll(migrate);

it('a start beside a running back-up waits only with a change to make, and says so', async () => {
  const log = vi.spyOn(console, 'log');
  const tables = await db.all<{ name: string }>(
    'SELECT table_name AS name FROM information_schema.tables WHERE table_schema = DATABASE()',
  );
  let change = Promise.resolve();
  await db.runTransaction(async (backup) => {
    // Reading a single row is enough: the server keeps the table's definition locked against
    // changes until the transaction ends.
    for (const { name } of tables) await backup.get(`SELECT * FROM ${name} LIMIT 1`);
    await migrate();

    // Not awaited in here: the change waits for this transaction to end, and the transaction would
    // wait for the change. The 100 makes the notice come early.
    change = columns('users', { later: 'INT' })(tellingWaits(db, 100));
    const told = '[Migrate] Aștept tabelul, pe care îl folosește altcineva, de exemplu o copie de siguranță';
    await expect
      .poll(() => log.mock.calls.flat())
      .toContain(`${told}: ALTER TABLE users ADD COLUMN later INT`);
  });
  await change;
});

it('a change without the right to it ends the start', async () => {
  const right = `ON ${settings.db.name}.* TO clerk@'%'`;
  await db.exec(`CREATE USER clerk@'%'; GRANT SELECT, INSERT, UPDATE, DELETE, CREATE ${right}`);
  const clerk = openMysql({ ...settings.db, user: 'clerk' });
  const change = columns('users', { forbidden: 'INT' });
  await expect(change(clerk)).rejects.toThrow(/ALTER command denied.*users/);
  await clerk.close();
  expect(await db.get<Row>('SELECT * FROM users')).toBeNull();
});
