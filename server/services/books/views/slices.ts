import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { addTo, placeholders, slicesOf } from '../../../utils/lists.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { slices, type SliceQuery } from '../slices.ts';

/** Reads rows by their ids, which are in order already, and lets others have their turn in between. */
export async function* inSlices<Row>(
  inOrder: { id: number }[] | Int32Array,
  read: (these: string, ids: number[]) => Row[] | Promise<Row[]>,
): AsyncGenerator<Row[]> {
  for (let start = 0; start < inOrder.length; start += 500) {
    const part: Iterable<{ id: number } | number> = inOrder.slice(start, start + 500);
    const ids = Array.from(part, (row) => (typeof row === 'number' ? row : row.id));
    yield read(`IN (${placeholders(ids)})`, ids);
    await turnOfEventLoop();
  }
}

/** The same for the results of checks: a new one replaces them while a list or a paper is made, which would lack the rest. */
export function allInSlices<Row>(
  inOrder: Parameters<typeof inSlices>[0],
  read: (these: string, ids: number[]) => Row[] | Promise<Row[]>,
): AsyncGenerator<Row[]> {
  return inSlices(inOrder, async (these, ids) => {
    const rows = await read(these, ids);
    if (rows.length < ids.length)
      throw new Refusal(409, 'Datele s-au schimbat între timp. Încercați din nou.');
    return rows;
  });
}

/** Those that count now, in the order in which they were found. */
export async function* resultsInSlices<Row>(
  ownerId: number,
  { select, from, ...counting }: Pick<SliceQuery, 'select' | 'from' | 'where' | 'parameters'>,
): AsyncGenerator<Row[]> {
  const ids: { id: number }[] = [];
  for await (const rows of slices<{ id: number }>(ownerId, { select: 'line.id', from, ...counting })) {
    for (const row of rows) ids.push(row);
  }
  yield* allInSlices(ids, (these, part) =>
    getDatabase().all<Row>(`SELECT ${select} FROM ${from} WHERE id ${these} ORDER BY id`, part),
  );
}

/** A long list piece by piece, in the same way. */
export async function* inParts<Row>(rows: Row[]): AsyncGenerator<Row[]> {
  for (const part of slicesOf(rows, 500)) {
    yield part;
    await turnOfEventLoop();
  }
}

/** The ids of an import's rows by date, then in file order; a back end would sort a large table in one go. */
export async function idsByDate(
  importId: number,
  table: string,
  date: string,
  where?: string,
): Promise<{ id: number }[]> {
  const days = new Map<string, { id: number }[]>();
  for await (const rows of slices<{ id: number; day: string | null }>(importId, {
    select: `id, ${date} AS day`,
    from: table,
    where,
  })) {
    for (const { id, day } of rows) addTo(days, day ?? '', { id });
  }
  return [...days].sort(([a], [b]) => (a < b ? -1 : 1)).flatMap(([, ids]) => ids);
}

/**
 * The rows of a table that name a partner or an account, in file order: at least their ids. The table is called
 * `line` in the parts of the statement.
 */
export async function* rowsNaming<Row extends { id: number }>(
  importId: number,
  column: string,
  code: string,
  { select = 'line.id', from, join = '' }: { select?: string; from: string; join?: string },
): AsyncGenerator<Row[]> {
  const length = 10_000;
  let rows: Row[] = [];
  do {
    rows = await getDatabase().all<Row>(
      `SELECT ${select} FROM ${from} line ${join}
       WHERE line.import_id = ? AND line.${column} = ? AND line.id > ? ORDER BY line.id LIMIT ${length}`,
      [importId, code, rows.at(-1)?.id ?? 0],
    );
    yield rows;
    // Whoever knows them all already asks for the next at once.
    await turnOfEventLoop();
  } while (rows.length === length);
}
