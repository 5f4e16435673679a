/*
 * Kills the server process with SIGKILL while it takes in an upload or deletes an import, starts
 * another on the same database and checks what the user finds there. Uploads and the deletion go
 * over HTTP, while the outcome is read straight from the tables. `server` holds the process
 * started last, so the old one must have ended before start() replaces it. nothingHalf waits until
 * the new server has cleared up, and completeImports counts what the verified imports hold.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { afterEach, beforeAll, expect, it } from 'vitest';
import type { UploadStarted } from '../../../contract/uploads.ts';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { d394 } from '../../../test/fixtures/declarations.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startJobProcess } from '../../../test/setup/jobProcess.ts';
import { startServerProcess } from '../../../test/setup/serverProcess.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { generateToken } from '../../base/tokens.ts';

const march = { name: 'd406.xml', content: auditFile().xml() };
/**
 * The last round expects this declaration to be left unread, so reading it has to take longer than
 * the kill needs to arrive.
 */
const operations = Array.from({ length: 30_000 }, () => ({}));
const manyOperations = { name: 'd394.xml', content: d394({ operations }) };
let token: string;
let server: ChildProcess;

beforeAll(async () => {
  await migrate();
  token = generateToken({ id: await createUser(getDatabase()), email: '', role: 'user' });
  await closeDatabase();
});
afterEach(() => server.kill('SIGKILL'));

it(
  'killed at any moment of an upload, the server keeps what the user had',
  { timeout: 300_000 },
  async () => {
    let uploads = uploadsTo(await start(), token);
    expect((await uploads.run('/api/upload', 'saftFile', march)).step).toBe('done');
    const complete = await completeImports();
    expect(complete).toHaveLength(1);

    for (const step of ['import_journal', 'verify_start', 'save_results', 'risk_score', 'decl_d394']) {
      // Done by the server, cut off with it, or done while the next one waits.
      const beside = startJobProcess('account-deletions');
      const { body } = await uploads.send('/api/upload-multi', 'files', march, manyOperations);
      const { importId } = body as UploadStarted;
      // Listens before the kill can happen: an exit that came before the listener would be missed,
      // and the wait below would last until the timeout.
      const ended = once(server, 'exit');
      await uploads
        .follow(importId, (event) => {
          if (event.step === step) server.kill('SIGKILL');
        })
        .catch(() => undefined);
      await ended;

      uploads = uploadsTo(await start(), token);
      await beside.ended;
      // toContain compares with ===, which is why the counts of an import are joined into one
      // string. An import with the counts of the first must still be there, whatever became of the
      // second.
      expect((await completeImports()).map(({ rows }) => rows)).toContain(complete[0]?.rows);
      await nothingHalf();
      // nothingHalf has waited until no import names a file any longer, so the folder can be read
      // once, without polling.
      expect(readdirSync(settings.uploadsDir).filter((name) => name.endsWith('.xml'))).toEqual([]);
      const unread = 'SELECT status, unread_declarations FROM imports WHERE id = ?';
      if (step === 'decl_d394') {
        // The kill came after the books were checked: the import stays verified and names the
        // declaration that was not read.
        expect(await getDatabase().get(unread, [importId])).toEqual({
          status: 'verified',
          unread_declarations: 'D394 d394.xml',
        });
      }
      await closeDatabase();
    }
  },
);

it('killed while it deletes an import, the server goes on with it', { timeout: 180_000 }, async () => {
  const base = await start();
  const { importId } = (await uploadsTo(base, token).send('/api/upload', 'saftFile', march))
    .body as UploadStarted;
  await uploadsTo(base, token).follow(importId);
  const db = getDatabase();
  // Enough to be seen at work, and killed, by whoever has to wait for a busy processor.
  const lines = Array.from({ length: 300_000 }, (_, i) => [importId, `T${i}`, '401']);
  await db.bulkInsert('transaction_lines', ['import_id', 'transaction_id', 'account_id'], lines);

  const ended = once(server, 'exit');
  const headers = { Authorization: `Bearer ${token}` };
  // Not awaited, for the kill has to come while the request is open. A reply in time would be a
  // Response and not 'cut off', so the comparison below also shows that the deletion had not
  // answered.
  const reply = fetch(`${base}/api/imports/${importId}`, { method: 'DELETE', headers }).catch(
    () => 'cut off',
  );
  const state = () => db.get('SELECT unfinished FROM imports WHERE id = ?', [importId]);
  // The mark disappears with the row once the deletion is through, so it is looked for every 5 ms.
  await expect.poll(state, { interval: 5 }).toEqual({ unfinished: 'deletion' });
  server.kill('SIGKILL');
  expect(await reply).toBe('cut off');
  await ended;
  expect(await state()).toEqual({ unfinished: 'deletion' });

  await start();
  await nothingHalf();
  expect(await state()).toBeNull();
  await closeDatabase();
});

/** Every import is whole and checked, or has nothing but its name. */
async function nothingHalf(): Promise<void> {
  const db = getDatabase();
  const atWork = `unfinished IS NOT NULL OR file_path IS NOT NULL OR status IN ('processing', 'imported')
    OR (status = 'verified' AND risk_score IS NULL)`;
  // Polled, because the new server may still be at work on this when start() returns.
  await expect.poll(() => db.all(`SELECT id, status, unfinished FROM imports WHERE ${atWork}`)).toEqual([]);
  for (const table of ['conturi', 'transaction_lines', 'verificari']) {
    // NOT IN catches both the rows of an import that is not verified and those whose import is
    // gone.
    const ofNone = `import_id NOT IN (SELECT id FROM imports WHERE status = 'verified')`;
    expect(await db.all(`SELECT DISTINCT import_id FROM ${table} WHERE ${ofNone}`)).toEqual([]);
  }
}

/** Verified imports, with the number of their journal lines and results. */
async function completeImports() {
  const rows = await getDatabase().all<{ id: number; journal_lines: number; results: number }>(
    `SELECT id, (SELECT COUNT(*) FROM transaction_lines WHERE import_id = imports.id) AS journal_lines,
       (SELECT COUNT(*) FROM verificari WHERE import_id = imports.id) AS results
     FROM imports WHERE status = 'verified'`,
  );
  await closeDatabase();
  return rows.map(({ id, journal_lines, results }) => ({
    id,
    rows: `${journal_lines} lines, ${results} results`,
  }));
}

async function start(): Promise<string> {
  const started = await startServerProcess();
  server = started.server;
  return started.base;
}
