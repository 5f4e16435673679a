import type { Database } from './database/handle.ts';
import { openMysql } from './database/mysql.ts';
import { mysqlLock, sqliteLock, takeSoon, type ServerLock } from './database/serverLock.ts';
import { openSqlite } from './database/sqlite.ts';
import { settings } from './settings.ts';

export type { Answer, Database, Row, RunResult, Statements, Value } from './database/handle.ts';

let handle: Database | null = null;
let lock: ServerLock | null = null;

/** The process's handle, opened on first use. */
export function getDatabase(): Database {
  handle ??= settings.db.type === 'mysql' ? openMysql(settings.db) : openSqlite(settings.db.path);
  return handle;
}

/**
 * One process works on a database, a server or a job without one: a second would take the first one's imports for cut
 * off, and write findings over its own. Answers whether it is this one. `onLost` is called when another has taken the
 * database over while this one could not reach it.
 */
export async function lockDatabase(onLost: (error: Error) => void, patience?: number): Promise<boolean> {
  if (lock) return true;
  getDatabase();
  const taking =
    settings.db.type === 'mysql'
      ? mysqlLock(settings.db, () => onLost(new Error(otherServer)))
      : sqliteLock(settings.db.path);
  if (!(await takeSoon(taking, patience))) return false;
  lock = taking;
  return true;
}

/** For a script that changes what a server may be writing just now: it works without one, or ends with the reason. */
export async function requireNoServer(): Promise<void> {
  const onLost = (error: Error) => {
    console.error(error.message);
    process.exit(1);
  };
  if (await lockDatabase(onLost, 0)) return;
  throw new Error(
    'Un server sau o lucrare folosește acum această bază de date. Opriți serverul sau așteptați sfârșitul lucrării, ' +
      'apoi dați din nou comanda.',
  );
}

/** Whoever goes on after the database was closed would open it anew. */
export const holdsDatabase = () => lock !== null && handle !== null;

export function unlockDatabase(): void {
  lock?.release();
  lock = null;
}

export const otherServer =
  'Alt server lucrează deja cu această bază de date. Opriți-l, apoi porniți-l pe acesta.';

export async function closeDatabase(): Promise<void> {
  if (!handle) return;
  const closing = handle;
  handle = null;
  await closing.close();
  unlockDatabase();
  console.log('[DB] Conexiune închisă');
}
