/*
 * Starts real server processes on one database and reads the status of an import to tell whether a
 * start has touched it.
 */
import { once } from 'node:events';
import { beforeAll, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startServerProcess } from '../../../test/setup/serverProcess.ts';
import { getDatabase } from '../database.ts';
import { migrate } from '../../migrate/index.ts';

beforeAll(migrate);

it('a second server on a database ends and leaves the work of the first alone; after a crash one starts at once', { timeout: 180_000 }, async () => {
  const { server } = await startServerProcess();
  const db = getDatabase();
  const atWork =
    "INSERT INTO imports (user_id, filename, data_import, status) VALUES (?, 'd406.xml', '', 'processing')";
  // Inserted only once the first server is up, because a start that gets the lock turns
  // 'processing' into 'error', as the last step shows.
  await db.run(atWork, [await createUser(db)]);
  const states = () => db.all('SELECT status FROM imports');

  await expect(startServerProcess()).rejects.toThrow(
    'Alt server lucrează deja cu această bază de date. Opriți-l, apoi porniți-l pe acesta.',
  );
  expect(await states()).toEqual([{ status: 'processing' }]);

  const ended = once(server, 'exit');
  server.kill('SIGKILL');
  // Only the end of the process drops its lock, so the next start waits for it.
  await ended;
  const next = await startServerProcess();
  next.server.kill('SIGKILL');
  expect(await states()).toEqual([{ status: 'error' }]);
});
