import type { Database, Value } from './handle.ts';

/** What a statement finds, by the names of its columns, each in the order of the rows. */
export type Columns<T> = { [Name in keyof T]: T[Name][] };

/**
 * For statements that find thousands of rows of numbers and short texts. On SQLite each value comes over by itself,
 * which takes most of the time of such a reading: as one text for each column they need less than half of it.
 */
export async function readColumns<T>(
  db: Database,
  names: readonly (keyof T & string)[],
  sql: string,
  parameters: Value[],
): Promise<Columns<T>> {
  if (db._type === 'mysql') {
    const rows = await db.all<T>(sql, parameters);
    return columnsOf(names, (name) => rows.map((row) => row[name]));
  }
  const lists = names.map((name) => `json_group_array(${name}) AS ${name}`);
  const found = await db.get<Record<string, string>>(`SELECT ${lists.join(', ')} FROM (${sql})`, parameters);
  return columnsOf(names, (name) => JSON.parse(found?.[name] ?? '[]') as T[typeof name][]);
}

function columnsOf<T>(names: readonly (keyof T & string)[], read: (name: keyof T & string) => unknown[]) {
  return Object.fromEntries(names.map((name) => [name, read(name)])) as Columns<T>;
}
