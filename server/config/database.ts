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
 * One server works on a database: a second would take the first one's imports for cut off. Jobs and scripts work
 * beside it. `onLost` is called when another server has taken the database over while this one could not reach it.
 */
export async function lockForServer(onLost: (error: Error) => void): Promise<void> {
  if (lock) return;
  getDatabase();
  const taking =
    settings.db.type === 'mysql'
      ? mysqlLock(settings.db, () => onLost(new Error(otherServer)))
      : sqliteLock(settings.db.path);
  if (!(await takeSoon(taking))) throw new Error(otherServer);
  lock = taking;
}

const otherServer = 'Alt server lucrează deja cu această bază de date. Opriți-l, apoi porniți-l pe acesta.';

export async function closeDatabase(): Promise<void> {
  if (!handle) return;
  const closing = handle;
  handle = null;
  await closing.close();
  lock?.release();
  lock = null;
  console.log('[DB] Conexiune închisă');
}
