import { getDatabase, type Value } from '../../config/database.ts';
import { givingWay, turnOfEventLoop } from '../../utils/eventLoop.ts';
import { neverEnding } from '../../utils/memory.ts';

/** Deletes the rows whose column holds the id, and lets other requests in after every slice. */
export function deleteInSlices(
  table: string,
  column: string,
  id: number,
  condition = '1 = 1',
  values: Value[] = [],
): Promise<void> {
  return neverEnding(() => givingWay(() => deleteSlices(table, column, id, condition, values)));
}

async function deleteSlices(
  table: string,
  column: string,
  id: number,
  condition: string,
  values: Value[],
): Promise<void> {
  const db = getDatabase();
  if (db._type === 'mysql') {
    const slice = `DELETE FROM ${table} WHERE ${column} = ? AND ${condition} LIMIT ${longestSlice}`;
    while ((await db.run(slice, [id, ...values])).changes === longestSlice);
    return;
  }
  // SQLite holds every other request up while it deletes: slices grow only as long as they stay short.
  for (let length = shortestSlice; ;) {
    const started = performance.now();
    const { changes } = await db.run(
      `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE ${column} = ? AND ${condition} LIMIT ${length})`,
      [id, ...values],
    );
    const took = performance.now() - started;
    await turnOfEventLoop();
    if (changes < length) return;
    if (took < 15) length = Math.min(length * 2, longestSlice);
    else if (took > 30) length = Math.max(length / 2, shortestSlice);
  }
}

const shortestSlice = 625;
const longestSlice = 10_000;
