import type { Database } from './database/handle.ts';
import { openMysql } from './database/mysql.ts';
import { openSqlite } from './database/sqlite.ts';
import { settings } from './settings.ts';

export type { Answer, Database, Row, RunResult, Statements, Value } from './database/handle.ts';

let handle: Database | null = null;

/** The process's handle, opened on first use. */
export function getDatabase(): Database {
  handle ??= settings.db.type === 'mysql' ? openMysql(settings.db) : openSqlite(settings.db.path);
  return handle;
}

export async function closeDatabase(): Promise<void> {
  if (!handle) return;
  const closing = handle;
  handle = null;
  await closing.close();
  console.log('[DB] Conexiune închisă');
}
