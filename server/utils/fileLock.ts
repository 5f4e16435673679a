import SqliteConnection from 'better-sqlite3';
import { codeOf } from './errors.ts';

/**
 * A lock that one process at a time can hold on a file of its own: the database's lock is one that every system lets go
 * with its process, however that ends. Answers what releases it, or null while another process has it.
 */
export function lockFile(path: string): (() => void) | null {
  const file = new SqliteConnection(path, { timeout: 0 });
  try {
    file.exec('PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE');
    return () => file.close();
  } catch (error) {
    file.close();
    if (codeOf(error) === 'SQLITE_BUSY') return null;
    throw error;
  }
}
