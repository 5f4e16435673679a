/*
 * Starts a server process that is to end at a given database write, sends it a D394 that replaces
 * an earlier one, and moves that write one further each round. After every restart exactly one
 * declaration may count for the user, with all its operations. The rounds stop once a server has
 * lived long enough to delete the older row.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { auditFile } from '../../../../test/fixtures/auditFile.ts';
import { d394 } from '../../../../test/fixtures/declarations.ts';
import { createUser } from '../../../../test/fixtures/importFixture.ts';
import { startServerProcess } from '../../../../test/setup/serverProcess.ts';
import { uploadsTo, type UploadedFile } from '../../../../test/setup/uploads.ts';
import { generateToken } from '../../../base/tokens.ts';
import { closeDatabase, getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';

let server: ChildProcess | undefined;

beforeAll(migrate);
afterAll(() => server?.kill('SIGKILL'));

const march = { name: 'd406.xml', content: auditFile().xml() };

it.each<[string, (uploads: ReturnType<typeof uploadsTo>, file: UploadedFile) => Promise<unknown>]>([
  ['by itself', ({ send }, file) => send('/api/d394/upload', 'saftFile', file)],
  ['with an audit file', ({ run }, file) => run('/api/upload-multi', 'files', march, file)],
])(
  'killed at any write of a D394 that is sent again %s, the server has one of the two, whole',
  { timeout: 300_000 },
  async (_how, upload) => {
    const userId = await createUser(getDatabase());
    const token = generateToken({ id: userId, email: '', role: 'user' });
    await closeDatabase();
    const kept: string[] = [];
    for (let write = 0, isOver = false; !isOver; write += 1) {
      // The first one stands before any is sent again.
      const started = await startServerProcess(undefined, { endsAtWrite: write });
      ({ server } = started);
      // Listened for before the upload, because the server may exit during it and a later listener
      // would wait for an event already gone.
      const ended = once(server, 'exit');
      const [older = '', ...others] = await wholeOnes(userId);
      // The write stands in both arrays only so that a failure tells in which round it happened.
      expect([write, others]).toEqual([write, []]);
      kept.push(older);
      const file = { name: `${write}.xml`, content: d394({ operations: [{}, {}, {}] }) };
      await upload(uploadsTo(started.base, token), file).catch(() => 'cut off');
      server.kill('SIGKILL');
      await ended;
      const left = await getDatabase().get('SELECT id FROM d394_imports WHERE filename = ? AND user_id = ?', [
        older,
        userId,
      ]);
      // In round 0 the older name is empty and no row bears it, so its absence means nothing yet.
      isOver = write > 0 && left === null;
    }
    // Round 1 breaks off too early to replace anything, so round 2 still finds 0.xml.
    expect(kept.slice(0, 3)).toEqual(['', '0.xml', '0.xml']);
    expect(await wholeOnes(userId)).toEqual([`${kept.length - 1}.xml`]);
    await closeDatabase();
  },
);

/** What counts for the month, once a start has brought to its end what the last stop had cut off. */
async function wholeOnes(userId: number): Promise<string[]> {
  // A row has its `cui` only between the transaction that completes it and its mark of deletion,
  // so half-read and replaced ones drop out here.
  const db = getDatabase();
  const atWork = "SELECT id FROM d394_imports WHERE status IN ('processing', 'deletion')";
  await expect.poll(() => db.all(atWork)).toEqual([]);
  const rows = await db.all<{ filename: string; operations: number }>(
    `SELECT filename, (SELECT COUNT(*) FROM d394_operatiuni WHERE import_id = d394_imports.id) AS operations
     FROM d394_imports WHERE cui IS NOT NULL AND user_id = ?`,
    [userId],
  );
  expect(rows.filter(({ operations }) => operations !== 3)).toEqual([]);
  return rows.map(({ filename }) => filename);
}
