/*
 * Cuts uploads off by killing the server process at four of their steps and checks after each
 * restart that the user's finished import is still there and nothing half done remains. The test
 * starts the program itself, learns its address from what it prints, then speaks to it over HTTP
 * and looks into the database directly. start() replaces `server`, so the old process has to have
 * ended first.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, expect, it } from 'vitest';
import type { UploadStarted } from '../../../contract/uploads.ts';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { appFolder } from '../../config/folders.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { generateToken } from '../../base/tokens.ts';

const march = { name: 'd406.xml', content: auditFile().xml() };
let token: string;
let server: ChildProcess;

beforeAll(async () => {
  await migrate();
  token = generateToken({ id: await createUser(getDatabase()), email: '', role: 'user' });
  await closeDatabase();
});
// start() may have replaced the process several times; the last is the one that can still run, and
// a kill after its exit does nothing.
afterEach(() => server.kill('SIGKILL'));

it(
  'killed at any moment of an upload, the server keeps what the user had',
  { timeout: 120_000 },
  async () => {
    let uploads = uploadsTo(await start(), token);
    expect((await uploads.run('/api/upload', 'saftFile', march)).step).toBe('done');
    const complete = await completeImports();
    expect(complete).toHaveLength(1);

    for (const step of ['import_journal', 'verify_start', 'save_results', 'risk_score']) {
      const { body } = await uploads.send('/api/upload', 'saftFile', march);
      const ended = once(server, 'exit');
      await uploads
        .follow((body as UploadStarted).importId, (event) => {
          if (event.step === step) server.kill('SIGKILL');
        })
        .catch(() => undefined);
      await ended;

      uploads = uploadsTo(await start(), token);
      expect((await completeImports()).map(({ rows }) => rows)).toContain(complete[0]?.rows);
      const db = getDatabase();
      const unfinished = "status IN ('processing', 'imported') OR file_path IS NOT NULL";
      // The new server may still be clearing up after it has printed its address, so the query is
      // repeated until it finds no row; only then is the folder looked at.
      await expect.poll(() => db.all(`SELECT id FROM imports WHERE ${unfinished}`)).toEqual([]);
      expect(readdirSync(settings.uploadsDir).filter((name) => name.endsWith('.xml'))).toEqual([]);
      await closeDatabase();
    }
  },
);

/** Verified imports, with the number of their journal lines and results. */
async function completeImports() {
  const rows = await getDatabase().all<{ id: number; lines: number; results: number }>(
    `SELECT id, (SELECT COUNT(*) FROM transaction_lines WHERE import_id = imports.id) AS lines,
       (SELECT COUNT(*) FROM verificari WHERE import_id = imports.id) AS results
     FROM imports WHERE status = 'verified'`,
  );
  await closeDatabase();
  return rows.map(({ id, lines, results }) => ({ id, rows: `${lines} lines, ${results} results` }));
}

/** The real program in a process of its own, on the test's database; answers its address. */
function start(): Promise<string> {
  // The standard output is piped because the address is read from it; errors go straight to the
  // test's own output.
  server = spawn(process.execPath, ['--import', 'tsx', join(appFolder, 'server/index.ts')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  return new Promise((resolve, reject) => {
    server.stdout?.on('data', (text) => {
      const address = /http:\/\/localhost:\d+/.exec(String(text));
      if (address) resolve(address[0]);
    });
    // A promise settles once, so the exit after a kill by the test changes nothing. An exit before
    // the address was printed makes start() fail at once instead of waiting for the timeout.
    server.once('exit', () => reject(new Error('The server ended')));
  });
}
