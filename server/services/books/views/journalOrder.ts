import { turnOfEventLoop } from '../../../utils/eventLoop.ts';

/** A line of the journal, and where its entry stands in the journal by date. */
export interface PlacedLine {
  id: number;
  /** Null where the entry is not there, or the import under way. */
  place: number | null;
}

/** For statements that read such lines. A plain join would have MariaDB begin with the entries. */
export const placed = {
  select: 'line.id, place.first_line AS place',
  from: 'transaction_lines',
  join: 'LEFT JOIN journal_order place ON place.tranzactie_id = line.tranzactie_id',
};

/**
 * The ids of lines that were found slice by slice, in the order of the journal by date; one found twice stands
 * there once. A back end would sort them in one go, which takes a second where they are many.
 */
export async function inBookOrder(found: AsyncIterable<PlacedLine[]>): Promise<Int32Array> {
  /** Stretches of the journal; place and id of each line in one number, which sorts fast. */
  const stretches: (number[] | undefined)[] = [];
  let total = 0;
  for await (const lines of found) {
    for (const { id, place } of lines) {
      if (place === null) continue;
      (stretches[Math.floor(place / length)] ??= []).push((place % length) * ids + id);
      total += 1;
    }
  }
  const inOrder = new Int32Array(total);
  let count = 0;
  for (const stretch of stretches) {
    if (!stretch) continue;
    const keys = Float64Array.from(stretch).sort();
    keys.forEach((key, index) => {
      // The remainder of so large a number takes a hundred times as long.
      if (key !== keys[index - 1]) inOrder[count++] = key - Math.floor(key / ids) * ids;
    });
    await turnOfEventLoop();
  }
  return inOrder.subarray(0, count);
}

const length = 100_000;
/** More than there are row ids. */
const ids = 2 ** 31;
