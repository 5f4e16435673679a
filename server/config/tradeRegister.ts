import type { Database } from './database/handle.ts';
import { openMysql } from './database/mysql.ts';
import { settings } from './settings.ts';
import { ofUnset } from './unset.ts';
import { Refusal } from '../utils/refusal.ts';

let pool: Database | null = null;

/**
 * The handle to the trade register's database, which a monthly load fills and the application reads.
 * Where none is set up it refuses at once, so that nobody waits for a time-out.
 */
export function getOnrcPool(): Database {
  if (!settings.onrc.configured) {
    throw ofUnset(new Refusal(503, 'Registrul comerțului nu este configurat.'));
  }
  pool ??= openMysql({ ...settings.onrc, connectTimeout: 8000 });
  return pool;
}

export async function closeOnrcPool(): Promise<void> {
  const closing = pool;
  pool = null;
  await closing?.close();
}
