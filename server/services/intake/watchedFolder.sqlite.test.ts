import { mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { runFolderScan, stateOfFolder } from './watchedFolder.ts';

/** A share whose computer is off. */
const silent = '/mnt/contabilitate';
vi.mock('node:fs/promises', async (original) => {
  const module = await original<typeof import('node:fs/promises')>();
  const readdir = (path: string) => (path === silent ? new Promise(() => {}) : module.readdir(path));
  return { ...module, readdir };
});

it('leaves one import of a file that a full disk does not take, however often it is tried', async () => {
  const db = getDatabase();
  await migrate();
  const userId = await createUser(db);
  const folder = mkdtempSync(join(testFolder, 'dosar-'));
  const path = join(folder, 'd406.xml');
  writeFileSync(path, auditFile().xml());
  await db.run('INSERT INTO watch_config (user_id, folder, enabled) VALUES (?, ?, 1)', [userId, folder]);

  const { pages } = (await db.get<{ pages: number }>('SELECT page_count AS pages FROM pragma_page_count()'))!;
  await db.get(`PRAGMA max_page_count = ${pages + 3}`);
  // Nor is there room to clear it away.
  await db.run(`CREATE TRIGGER full BEFORE UPDATE OF unfinished ON imports WHEN NEW.unfinished = 'deletion'
    BEGIN SELECT RAISE(ABORT, 'full'); END`);
  for (let tries = 0; tries < 3; tries += 1) {
    utimesSync(path, tries, tries);
    expect(await runFolderScan(userId)).toMatchObject({ errors: [{ file: 'd406.xml' }] });
  }
  expect(await db.all('SELECT id FROM imports')).toHaveLength(1);

  await db.run('DROP TRIGGER full');
  await db.get('PRAGMA max_page_count = 1000000');
  utimesSync(path, 3, 3);
  expect(await runFolderScan(userId)).toMatchObject({ processedCount: 1 });
  expect(await db.all('SELECT status FROM imports')).toEqual([{ status: 'verified' }]);
});

it('a folder that does not answer is named, and keeps no other waiting', async () => {
  const db = getDatabase();
  const userId = await createUser(db);
  await db.run('INSERT INTO watch_config (user_id, folder, enabled) VALUES (?, ?, 1)', [userId, silent]);
  void runFolderScan(userId);
  expect(await stateOfFolder(userId, silent)).toMatchObject({
    problem: { skipped: true, reason: 'no_answer', folder: silent },
  });
  await db.run('UPDATE watch_config SET folder = ? WHERE user_id = ?', [testFolder, userId]);
  expect(await runFolderScan(userId)).toMatchObject({ processedCount: 0 });
});
