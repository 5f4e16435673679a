/*
 * Checks the SQLite handle against a second connection to the same file, and the files that a
 * server leaves when a signal ends it.
 */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import SqliteConnection from 'better-sqlite3';
import { expect, it } from 'vitest';
import { startServerProcess } from '../../../test/setup/serverProcess.ts';
import { closeDatabase, getDatabase } from '../database.ts';
import { settings } from '../settings.ts';

it('a transaction that has read writes, although another process wanted to write meanwhile', async () => {
  const db = getDatabase();
  await db.exec('CREATE TABLE t (code VARCHAR(20))');
  // Without a timeout of 0 it would wait for the lock instead of failing at once.
  const other = new SqliteConnection(settings.db.path, { timeout: 0 });
  const wantsToWrite = () => expect(() => other.exec("INSERT INTO t VALUES ('other')")).toThrow('locked');

  await db.runTransaction(async (transaction) => {
    // A plain BEGIN would hold no write lock after this read, and the other connection could
    // write; BEGIN IMMEDIATE already holds it.
    await transaction.get('SELECT COUNT(*) FROM t');
    wantsToWrite();
    await transaction.run("INSERT INTO t VALUES ('own')");
  });
  await db._insertRows?.((insertInto) => {
    const add = insertInto('t', ['code']);
    wantsToWrite();
    add(['row']);
  });
  other.exec("INSERT INTO t VALUES ('other')");
  other.close();
  expect(await db.all('SELECT code FROM t')).toEqual([{ code: 'own' }, { code: 'row' }, { code: 'other' }]);
});

it.each(['SIGINT', 'SIGTERM'] as const)('%s leaves nothing beside the file that a restored one would take for its own', async (signal) => {
  // SQLite removes the -wal and -shm files when the last connection closes, so one left open here
  // would keep them.
  await closeDatabase();
  const { server } = await startServerProcess();
  const { path } = settings.db;
  const beside = () => readdirSync(dirname(path)).filter((name) => name.startsWith(`${basename(path)}-`));
  expect(beside()).toContain(`${basename(path)}-wal`);
  const ended = once(server, 'exit');
  server.kill(signal);
  // Code 0 and no signal: the process handled the signal and exited by itself.
  expect(await ended).toEqual([0, null]);
  expect(beside()).toEqual([]);
});
