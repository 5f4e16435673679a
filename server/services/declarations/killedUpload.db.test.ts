/*
 * Sends a D394 again and again to a server that is stopped at a later write each time, and checks
 * after each start that no more than one declaration stands, with all its operations. Each round
 * begins with what the last one left in the database, which the test reads directly beside the
 * server.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { d394 } from '../../../test/fixtures/declarations.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startServerProcess } from '../../../test/setup/serverProcess.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { generateToken } from '../../base/tokens.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';

let token: string;
/**
 * Kept outside the test so that afterAll can still kill the process when an expectation fails
 * midway.
 */
let server: ChildProcess | undefined;

beforeAll(async () => {
  await migrate();
  token = generateToken({ id: await createUser(getDatabase()), email: '', role: 'user' });
  await closeDatabase();
});
afterAll(() => server?.kill('SIGKILL'));

it(
  'killed at any write of a D394 that is sent again, the server has one of the two, whole',
  { timeout: 300_000 },
  async () => {
    const kept: string[] = [];
    for (let write = 0, isOver = false; !isOver; write += 1) {
      // The first one stands before any is sent again.
      const started = await startServerProcess(undefined, { endsAtWrite: write });
      ({ server } = started);
      // Listened for before the upload: the server may exit during it, and a listener added later
      // would wait for an exit already past.
      const ended = once(server, 'exit');
      const [older = '', ...others] = await wholeOnes();
      expect([write, others]).toEqual([write, []]);
      kept.push(older);
      const file = { name: `${write}.xml`, content: d394({ operations: [{}, {}, {}] }) };
      const uploads = uploadsTo(started.base, token);
      await uploads.send('/api/d394/upload', 'saftFile', file).catch(() => 'cut off');
      // A round whose write was never reached leaves the server running, so it is killed here in
      // any case.
      server.kill('SIGKILL');
      await ended;
      const left = await getDatabase().get('SELECT id FROM d394_imports WHERE filename = ?', [older]);
      // Over once the older one is gone. In round 0 there is none, so its absence proves nothing.
      isOver = write > 0 && left === null;
    }
    expect(kept.slice(0, 3)).toEqual(['', '0.xml', '0.xml']);
    // The last round's file has won: with 4 names kept, that is "3.xml".
    expect(await wholeOnes()).toEqual([`${kept.length - 1}.xml`]);
    await closeDatabase();
  },
);

/** What counts for the month, once a start has brought to its end what the last stop had cut off. */
async function wholeOnes(): Promise<string[]> {
  const db = getDatabase();
  const atWork = "SELECT id FROM d394_imports WHERE status IN ('processing', 'deletion')";
  await expect.poll(() => db.all(atWork)).toEqual([]);
  const rows = await db.all<{ filename: string; operations: number }>(
    `SELECT filename, (SELECT COUNT(*) FROM d394_operatiuni WHERE import_id = d394_imports.id) AS operations
     FROM d394_imports WHERE cui IS NOT NULL`,
  );
  // Every file is sent with three operations, so another count means one that is not whole.
  expect(rows.filter(({ operations }) => operations !== 3)).toEqual([]);
  return rows.map(({ filename }) => filename);
}
