import { getDatabase, type Value } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';

interface RangeStatement {
  sql: string;
  /** Those that stand before the range. */
  parameters: Value[];
}

/** Runs a statement over some thousand documents after the other; `ofRange` makes the condition on their row ids. */
export async function storeByDocument(
  importId: number,
  documents: string,
  statement: (ofRange: (column: string) => string) => RangeStatement,
): Promise<void> {
  const db = getDatabase();
  const ends = await db.get<{ first: number | null; last: number | null }>(
    `SELECT (SELECT MIN(id) FROM ${documents} WHERE import_id = ?) AS first,
            (SELECT MAX(id) FROM ${documents} WHERE import_id = ?) AS last`,
    [importId, importId],
  );
  if (!ends || ends.first === null || ends.last === null) return;
  const { sql, parameters } = statement((column) => `${column} BETWEEN ? AND ? AND import_id + 0 = ?`);
  for (let first = ends.first; first <= ends.last; first += documentsPerSlice) {
    await db.run(sql, [...parameters, first, first + documentsPerSlice - 1, importId]);
    await turnOfEventLoop();
  }
}

const documentsPerSlice = 2500;
