import { getDatabase, type Value } from '../../config/database.ts';
import { readColumns, type Columns } from '../../config/database/columns.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';

/** Parts of a statement over one table of the import; the table is called `line` in it. */
export interface SliceQuery {
  select: string;
  from: string;
  /** Where the rows follow those of another table: the column of their ids. Else they have ids of their own. */
  key?: string;
  join?: string;
  where?: string;
  /** The sums of a slice are partial: the caller adds them up. */
  groupBy?: string;
  having?: string;
  /** How many rows of the table are looked at in one go. */
  length?: number;
  parameters?: Value[];
  /** Those of the select list, which stands before all others. */
  selectParameters?: Value[];
}

/**
 * A large table is read by row id, in slices that come in file order. The event loop turns between them,
 * so progress and other users' requests go on; no statement runs long.
 */
export async function* slices<T>(importId: number, query: SliceQuery): AsyncGenerator<T[]> {
  const db = getDatabase();
  for await (const rows of read(importId, query, (...of) => db.all<T>(...of))) {
    if (rows.length > 0) yield rows;
  }
}

/** The same column by column: for what is read of every row of a large import while somebody waits. */
export async function* columnSlices<T>(
  importId: number,
  names: readonly (keyof T & string)[],
  query: SliceQuery,
): AsyncGenerator<Columns<T>> {
  const db = getDatabase();
  yield* read(importId, query, (...of) => readColumns<T>(db, names, ...of));
}

async function* read<Found>(
  importId: number,
  query: SliceQuery,
  find: (sql: string, parameters: Value[]) => Found | Promise<Found>,
): AsyncGenerator<Found> {
  const { select, from, key = 'id', join = '', where, groupBy, having, length = sliceLength } = query;
  const { parameters = [], selectParameters = [] } = query;
  const db = getDatabase();
  const ends = await db.get<{ first: number | null; last: number | null }>(
    `SELECT (SELECT MIN(${key}) FROM ${from} WHERE import_id = ?) AS first,
            (SELECT MAX(${key}) FROM ${from} WHERE import_id = ?) AS last`,
    [importId, importId],
  );
  if (!ends || ends.first === null || ends.last === null) return;
  // "+ 0" keeps the back ends from leaving the range of row ids for an index on the import.
  const ofImport = key === 'id' ? 'line.import_id + 0' : 'line.import_id';
  const statement = `SELECT ${select} FROM ${from} AS line ${join}
    WHERE line.${key} BETWEEN ? AND ? AND ${ofImport} = ? ${where ? `AND (${where})` : ''}
    ${groupBy ? `GROUP BY ${groupBy} ${having ? `HAVING ${having}` : ''}` : `ORDER BY line.${key}`}`;
  let first: number = ends.first;
  while (first <= ends.last) {
    const next = key === 'id' ? first + length : ((await afterRows(first)) ?? ends.last + 1);
    yield await find(statement, [...selectParameters, first, next - 1, importId, ...parameters]);
    await turnOfEventLoop();
    first = next;
  }

  /** A document may have thousands of rows, and none is cut. */
  async function afterRows(document: number): Promise<number | undefined> {
    const row = await db.get<{ next: number }>(
      `SELECT ${key} AS next FROM ${from} WHERE import_id = ? AND ${key} > ?
       ORDER BY ${key} LIMIT 1 OFFSET ${length}`,
      [importId, document],
    );
    return row?.next;
  }
}

const sliceLength = 20_000;
