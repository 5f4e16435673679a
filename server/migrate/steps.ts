import { getDatabase, type Database } from '../config/database.ts';
import { sqliteCompat } from './sqliteCompat.ts';

/** One step of the schema: it may run again on a database that already has its effect. */
export type Step = (db: Database) => Promise<void>;

/** Tables take the letters of their database, and many a server still makes databases without ș and ț. */
export async function allLetters(db: Database): Promise<void> {
  if (db._type !== 'mysql') return;
  const database = await db.get<{ letters: string }>('SELECT @@character_set_database AS letters');
  if (database?.letters !== 'utf8mb4') await db.exec('ALTER DATABASE CHARACTER SET utf8mb4');
}

/** Creates the tables that are missing. A failure ends the run. */
export function tables(...definitions: string[]): Step {
  return async (db) => db.exec(sqliteCompat(definitions.join(';\n')));
}

/** Creates an index, unless it exists or the back end has no such kind. */
export function index(statement: string): Step {
  return () => attempt(statement);
}

/** Indexes that no statement reads by cost every import its time. */
export function withoutIndexes(table: string, ...names: string[]): Step {
  return async (db) => {
    for (const name of names) {
      await db.exec(`DROP INDEX IF EXISTS ${name}${db._type === 'mysql' ? ` ON ${table}` : ''}`);
    }
  };
}

/** Adds columns to a table, in this order, each unless it exists: `name: type`. */
export function columns(table: string, added: Record<string, string>): Step {
  return async () => {
    for (const [column, type] of Object.entries(added)) await safeAddColumn(table, column, type);
  };
}

/** Gives columns another type on MySQL; SQLite enforces no lengths. */
export function widened(table: string, changed: Record<string, string>): Step {
  return async (db) => {
    if (db._type !== 'mysql') return;
    for (const [column, type] of Object.entries(changed)) await safeModify(table, column, type);
  };
}

export function safeAddColumn(table: string, column: string, type: string): Promise<void> {
  return attempt(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
}

/** MySQL only. */
export function safeModify(table: string, column: string, type: string): Promise<void> {
  return attempt(`ALTER TABLE ${table} MODIFY ${column} ${type}`);
}

export async function hasColumn(db: Database, table: string, column: string): Promise<boolean> {
  const found =
    db._type === 'mysql'
      ? await db.get(
          'SELECT 1 FROM information_schema.columns WHERE table_schema = DATABASE() AND table_name = ? AND column_name = ?',
          [table, column],
        )
      : await db.get('SELECT 1 FROM pragma_table_info(?) WHERE name = ?', [table, column]);
  return found !== null;
}

/** A refusal nearly always means that the effect is there already, so every start meets dozens. */
async function attempt(statement: string): Promise<void> {
  await Promise.resolve()
    .then(() => getDatabase().exec(statement))
    .catch(() => undefined);
}
