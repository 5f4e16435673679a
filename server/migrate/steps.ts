import { getDatabase, type Answer, type Database } from '../config/database.ts';
import { sqliteCompat } from './sqliteCompat.ts';

/**
 * One step of the schema: it may run again on a database that already has its effect, and changes nothing there.
 * Whatever fails ends the start with its reason.
 */
export type Step = (db: Database) => Promise<void>;

/** For what only one of the back ends has or needs. */
export const onMysql = (step: Step) => on('mysql', step);
export const onSqlite = (step: Step) => on('sqlite', step);

function on(type: Database['_type'], step: Step): Step {
  return async (db) => {
    if (db._type === type) await step(db);
  };
}

/** Tables take the letters of their database, and many a server still makes databases without ș and ț. */
export const allLetters = onMysql(async (db) => {
  const database = await db.get<{ letters: string }>('SELECT @@character_set_database AS letters');
  if (database?.letters !== 'utf8mb4') await db.exec('ALTER DATABASE CHARACTER SET utf8mb4');
});

/** Creates the tables that are missing. */
export function tables(...definitions: string[]): Step {
  return async (db) => db.exec(sqliteCompat(definitions.join(';\n')));
}

/** Creates an index, unless the table has one of its name. */
export function index(statement: string): Step {
  const [, name, table] = /^CREATE (?:\w+ )?INDEX (\w+) ON (\w+)\(/.exec(statement) ?? [];
  if (!name || !table) throw new Error(`No index: ${statement}`);
  return async (db) => {
    if (!(await hasIndex(db, table, name))) await db.exec(statement);
  };
}

/** Indexes that no statement reads by cost every import its time. */
export function withoutIndexes(table: string, ...names: string[]): Step {
  return async (db) => {
    for (const name of names) {
      if (!(await hasIndex(db, table, name))) continue;
      await db.exec(`DROP INDEX ${name}${db._type === 'mysql' ? ` ON ${table}` : ''}`);
    }
  };
}

/** Adds columns to a table, in this order, each unless it exists: `name: type`. */
export function columns(table: string, added: Record<string, string>): Step {
  return async (db) => {
    for (const [column, type] of Object.entries(added)) await safeAddColumn(table, column, type, db);
  };
}

/** Gives columns another type; SQLite enforces no lengths. */
export function widened(table: string, changed: Record<string, string>): Step {
  return onMysql(async (db) => {
    for (const [column, type] of Object.entries(changed)) await safeModify(table, column, type, db);
  });
}

export async function safeAddColumn(table: string, column: string, type: string, db = getDatabase()) {
  if (!(await hasColumn(db, table, column)))
    await db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
}

/**
 * MySQL only. The type is a plain one that may be null. Where the column has it, the table is left alone: a change
 * waits for whoever reads the table, and a back-up reads for hours.
 */
export async function safeModify(table: string, column: string, type: string, db = getDatabase()) {
  const present = await db.get<{ type: string; nullable: string }>(
    `SELECT column_type AS type, is_nullable AS nullable FROM information_schema.columns
     WHERE table_schema = DATABASE() AND table_name = ? AND column_name = ?`,
    [table, column],
  );
  // Some servers say int(11).
  const plain = (text: string) => text.toLowerCase().replace(/ null$|(?<=^int)\(\d+\)/g, '');
  if (present?.nullable === 'YES' && plain(present.type) === plain(type)) return;
  await db.exec(`ALTER TABLE ${table} MODIFY ${column} ${type}`);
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

export async function hasIndex(db: Database, table: string, name: string): Promise<boolean> {
  const found =
    db._type === 'mysql'
      ? await db.get(
          'SELECT 1 FROM information_schema.statistics WHERE table_schema = DATABASE() AND table_name = ? AND index_name = ?',
          [table, name],
        )
      : await db.get('SELECT 1 FROM pragma_index_list(?) WHERE name = ?', [table, name]);
  return found !== null;
}

/** The same database, with a line in the log for each statement that keeps the start waiting. */
export function tellingWaits(db: Database, patience = 5000): Database {
  // SQLite works while it is asked, and waits for nobody longer than that.
  if (db._type === 'sqlite') return db;
  const told = async <T>(sql: string, answer: Answer<T>): Promise<T> => {
    const timer = setTimeout(() => void tell(sql), patience);
    try {
      return await answer;
    } finally {
      clearTimeout(timer);
    }
  };
  return {
    ...db,
    get: (sql, parameters) => told(sql, db.get(sql, parameters)),
    all: (sql, parameters) => told(sql, db.all(sql, parameters)),
    run: (sql, parameters) => told(sql, db.run(sql, parameters)),
    exec: (sql) => told(sql, db.exec(sql)),
  };

  async function tell(sql: string): Promise<void> {
    const [threads] = await db.query<{ Info: string | null; State: string | null }>('SHOW PROCESSLIST');
    const isHeld = threads.some(({ State }) => State?.startsWith('Waiting for'));
    const cause = isHeld
      ? 'Aștept tabelul, pe care îl folosește altcineva, de exemplu o copie de siguranță'
      : 'Lucrez încă la';
    console.log(`[Migrate] ${cause}: ${sql.replace(/\s+/g, ' ').slice(0, 120)}`);
  }
}
