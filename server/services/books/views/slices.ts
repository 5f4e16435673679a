import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { addTo, placeholders, slicesOf } from '../../../utils/lists.ts';
import { slices } from '../slices.ts';

/** Reads rows by their ids, which are in order already, and lets others have their turn in between. */
export async function* inSlices<Row>(
  inOrder: { id: number }[],
  read: (these: string, ids: number[]) => Row[] | Promise<Row[]>,
): AsyncGenerator<Row[]> {
  for await (const part of inParts(inOrder)) {
    yield read(
      `IN (${placeholders(part)})`,
      part.map(({ id }) => id),
    );
  }
}

/** A long list piece by piece, in the same way. */
export async function* inParts<Row>(rows: Row[]): AsyncGenerator<Row[]> {
  for (const part of slicesOf(rows, 500)) {
    yield part;
    await turnOfEventLoop();
  }
}

/** The ids of an import's rows by date, then in file order; a back end would sort a large table in one go. */
export async function idsByDate(importId: number, table: string, date: string): Promise<{ id: number }[]> {
  const days = new Map<string, { id: number }[]>();
  for await (const rows of slices<{ id: number; day: string | null }>(importId, {
    select: `id, ${date} AS day`,
    from: table,
  })) {
    for (const { id, day } of rows) addTo(days, day ?? '', { id });
  }
  return [...days].sort(([a], [b]) => (a < b ? -1 : 1)).flatMap(([, ids]) => ids);
}
