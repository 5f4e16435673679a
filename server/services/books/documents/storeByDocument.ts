import { getDatabase, type Value } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';

interface RangeStatement {
  sql: string;
  /** Those that stand before the range. */
  parameters: Value[];
  /** What it reads of the documents: where they have much of it, fewer go at once. */
  lines?: { table: string; document: string };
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
  const { sql, parameters, lines } = statement((column) => `${column} BETWEEN ? AND ? AND import_id + 0 = ?`);
  let first: number = ends.first;
  while (first <= ends.last) {
    const next = (await afterLines(first)) ?? first + documentsPerSlice;
    await db.run(sql, [...parameters, first, next - 1, importId]);
    await turnOfEventLoop();
    first = next;
  }

  async function afterLines(document: number): Promise<number | undefined> {
    if (!lines) return undefined;
    const line = await db.get<{ next: number }>(
      `SELECT ${lines.document} AS next FROM ${lines.table} WHERE ${lines.document} BETWEEN ? AND ?
       ORDER BY ${lines.document} LIMIT 1 OFFSET ${linesPerSlice}`,
      [document + 1, document + documentsPerSlice - 1],
    );
    return line?.next;
  }
}

const documentsPerSlice = 2500;
const linesPerSlice = 20_000;
