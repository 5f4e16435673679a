import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { lockFile } from '../server/utils/fileLock.ts';
import type { DataFolder } from './dataFolder.ts';

/**
 * One program at a time works in a data folder. Whoever starts a second one means the window of the first, which
 * `show` brings; it answers false when the program is about to end. Null when there was such a first one, otherwise
 * what lets the next one in. The system does that too, however the program ends.
 */
export async function takeFolder(folder: DataFolder, show: () => boolean): Promise<(() => void) | null> {
  const patience = Date.now() + 60_000;
  for (;;) {
    const release = lockFile(folder.lock);
    if (release) {
      const stopListening = await listen(folder.doorbell, show);
      return () => {
        stopListening();
        release();
      };
    }
    if (await ring(folder.doorbell)) return null;
    if (Date.now() > patience) {
      throw new Error('Corvanta este deja pornit, dar nu răspunde. Reporniți calculatorul, apoi programul.');
    }
    await delay(200);
  }
}

/** Its address stands in a file that only this user can read. */
async function listen(doorbell: string, show: () => boolean): Promise<() => void> {
  const path = `/${randomUUID()}`;
  const server = createServer((request, response) => {
    response.writeHead(request.url === path && show() ? 200 : 404, { Connection: 'close' }).end();
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  writeFileSync(doorbell, `http://127.0.0.1:${port}${path}`, { mode: 0o600 });
  return () => {
    server.close();
    server.closeAllConnections();
  };
}

async function ring(doorbell: string): Promise<boolean> {
  try {
    return (await fetch(readFileSync(doorbell, 'utf8'), { signal: AbortSignal.timeout(5000) })).ok;
  } catch {
    // The other program has only just started, or ends.
    return false;
  }
}
