import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export type DataFolder = ReturnType<typeof openDataFolder>;

/** Everything that the program keeps, readable by its owner only. */
export function openDataFolder(path = ownFolder()) {
  const folder = {
    path,
    database: join(path, 'data', 'kelvaro.db'),
    uploads: join(path, 'uploads'),
    browserProfile: join(path, 'window'),
    serverLog: join(path, 'server.log'),
    /** The copy of the database that goes into a backup. */
    databaseCopy: join(path, 'backup.db'),
    port: join(path, 'port'),
    /** Held by the program that works here, and where it hears of a second start. */
    lock: join(path, 'program.lock'),
    doorbell: join(path, 'program.address'),
    /** There from the first moment of a restore to its last. */
    unfinishedRestore: join(path, 'restore.json'),
    /** The newer version, until it is installed. */
    installer: join(path, 'update.exe'),
  };
  for (const needed of [path, join(path, 'data'), folder.uploads]) {
    mkdirSync(needed, { recursive: true, mode: 0o700 });
  }
  return folder;
}

/** Never the roaming folder, which a network copies around. */
function ownFolder(): string {
  const { LOCALAPPDATA, XDG_DATA_HOME } = process.env;
  if (process.platform === 'win32')
    return join(LOCALAPPDATA ?? join(homedir(), 'AppData', 'Local'), 'Corvanta');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Corvanta');
  return join(XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Corvanta');
}

/** Signs the sign-ins of this installation and protects its stored secrets, so it stays and never leaves. */
export function installationSecret({ path }: DataFolder): string {
  const file = join(path, 'secret');
  const kept = existsSync(file) ? readFileSync(file, 'utf8') : '';
  if (kept.length >= 32) return kept;
  const secret = randomBytes(48).toString('base64url');
  writeFileSync(file, secret, { mode: 0o600 });
  return secret;
}

/** What an earlier run could not clear away. */
export function clearLeftovers({ databaseCopy }: DataFolder): void {
  for (const end of ['', '-journal']) rmSync(databaseCopy + end, { force: true });
}

const firstPort = 3099;

/**
 * The port of the latest start, for the sign-in in the window hangs on the address; otherwise the first free one,
 * since several people may work on this computer.
 */
export async function choosePort(folder: DataFolder): Promise<number> {
  const kept = existsSync(folder.port) ? Number(readFileSync(folder.port, 'utf8')) : 0;
  for (let tries = 0; kept > 0 && tries < 10; tries += 1) {
    if (await isFree(kept)) return kept;
    // The server of a program that was ended by force may still be ending.
    await delay(300);
  }
  return nextPort(folder);
}

/** The first free port, for this start and the next ones. */
export async function nextPort(folder: DataFolder): Promise<number> {
  for (let port = firstPort; port < firstPort + 200; port += 1) {
    if (!(await isFree(port))) continue;
    writeFileSync(folder.port, String(port));
    return port;
  }
  throw new Error(`Niciun port liber între ${firstPort} și ${firstPort + 199}.`);
}

function isFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once('error', () => resolve(false));
    probe.listen(port, '127.0.0.1', () => probe.close(() => resolve(true)));
  });
}
