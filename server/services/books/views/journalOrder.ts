import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { ensureJournalTotals } from '../journalTotals.ts';
import { keptOfImports } from './kept.ts';

/** A line of the journal and the row of its entry. */
export interface FoundLine {
  id: number;
  entry: number;
}

/**
 * The ids of lines that were found slice by slice, in the order of the journal by date; one found twice stands
 * there once. A back end would sort them in one go, which takes a second where they are many.
 */
export async function inBookOrder(importId: number, found: AsyncIterable<FoundLine[]>): Promise<Int32Array> {
  const { first, places } = await entryPlaces(importId);
  // A place and an id fit into one number, of which a million are sorted in a moment.
  const keys: number[] = [];
  for await (const lines of found) {
    for (const { id, entry } of lines) {
      const place = places[entry - first] ?? 0;
      if (place > 0) keys.push(place * ids + id);
    }
  }
  const sorted = Float64Array.from(keys).sort();
  return Int32Array.from(
    sorted.filter((key, index) => key !== sorted[index - 1]),
    (key) => key % ids,
  );
}

/** More than there are row ids. */
const ids = 2 ** 31;

/** The place of every entry in the journal by date, from 1, by its row id less the first one. */
const entryPlaces = keptOfImports(20, async (importId) => {
  const db = getDatabase();
  await ensureJournalTotals(importId);
  const ends = await db.get<{ first: number | null; last: number | null }>(
    'SELECT MIN(id) AS first, MAX(id) AS last FROM tranzactii WHERE import_id = ?',
    [importId],
  );
  const first = ends?.first ?? 0;
  const places = new Int32Array((ends?.last ?? 0) - first + 1);
  let [place, line] = [0, -1];
  for (;;) {
    const entries = await db.all<{ id: number; line: number }>(
      `SELECT tranzactie_id AS id, first_line AS line FROM journal_order
       WHERE import_id = ? AND first_line > ? ORDER BY first_line LIMIT 20000`,
      [importId, line],
    );
    for (const { id } of entries) places[id - first] = place += 1;
    const last = entries.at(-1);
    if (!last) return { first, places };
    ({ line } = last);
    await turnOfEventLoop();
  }
});
