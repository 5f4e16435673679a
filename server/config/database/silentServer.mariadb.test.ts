/*
 * Puts a TCP relay between the client and the real database, so that a connection can stop
 * carrying data without being closed. The tests share the relay, its sockets and one table, whose
 * value passes from one case to the next.
 */
import { once } from 'node:events';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { toldMessage } from '../../utils/errors.ts';
import { settings } from '../settings.ts';
import type { Database } from './handle.ts';
import { openMysql } from './mysql.ts';

describe('a database behind a line that can fall silent', () => {
  // Half of it must be enough for a new connection on a busy machine.
  const patience = 2000;
  const sockets = new Set<Socket>();
  let isSilent = false;
  const line = createServer((client) => {
    const server = connect(settings.db.port, settings.db.host);
    for (const socket of [client, server]) {
      socket.on('error', () => undefined);
      sockets.add(socket);
    }
    // Accepted but never piped: a new connection gets no greeting and runs into its time-out,
    // which counts as 'silent'.
    if (isSilent) return;
    client.pipe(server).pipe(client);
  });
  let db: Database;

  beforeAll(async () => {
    line.listen(0, '127.0.0.1');
    await once(line, 'listening');
    const { port } = line.address() as AddressInfo;
    db = openMysql({ ...settings.db, host: '127.0.0.1', port }, patience);
    await db.exec('CREATE TABLE t (n INT)');
    await db.run('INSERT INTO t VALUES (0)');
  });
  afterAll(async () => {
    await db.close();
    for (const socket of sockets) socket.destroy();
    line.close();
  });

  // Both ends stay open and no error is raised, so only the watch can notice.
  const forgetConnections = () => {
    for (const socket of sockets) socket.unpipe().pause();
  };

  // With a patience of 2 s the watch looks after about 2 and 4 s, finds the thread busy and lets
  // it finish.
  it('gives a statement the time that it takes', async () => {
    expect(await db.get('SELECT SLEEP(5) AS n')).toEqual({ n: 0 });
  });

  // The cases build on each other: 0 becomes 1, then 1 becomes 2. A transaction that was not
  // rolled back would leave 100 and so give 101.
  it.each([
    ['the server hangs', true, 1],
    ['its connections are forgotten on the way', false, 2],
  ])('is given up when %s, and works again afterwards', async (_case, all, expected) => {
    const lost = db.runTransaction(async (transaction) => {
      await transaction.run('UPDATE t SET n = 100');
      forgetConnections();
      isSilent = all;
      await transaction.run('UPDATE t SET n = 200');
    });
    const error: unknown = await lost.catch((failure: unknown) => failure);
    expect(toldMessage(error)).toBe('Baza de date nu răspunde. Încercați din nou în câteva minute.');

    // While all was silent no KILL could get through, so closing the sockets ends the old session.
    // In the other case they stay open, and the KILL alone must free the locks.
    if (isSilent) for (const socket of sockets) socket.destroy();
    isSilent = false;
    // Comes to its end only if the lost transaction has left its locks.
    await db.run('UPDATE t SET n = n + 1');
    expect(await db.all('SELECT n FROM t')).toEqual([{ n: expected }]);
  });
});
