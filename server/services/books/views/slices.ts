import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';

/** Reads rows by their ids, which are in order already, and lets others have their turn in between. */
export async function* inSlices<Row>(
  inOrder: { id: number }[],
  read: (these: string, ids: number[]) => Row[] | Promise<Row[]>,
): AsyncGenerator<Row[]> {
  for (const part of slicesOf(inOrder, 500)) {
    yield read(
      `IN (${placeholders(part)})`,
      part.map(({ id }) => id),
    );
    await turnOfEventLoop();
  }
}
