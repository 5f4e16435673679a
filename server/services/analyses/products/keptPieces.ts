import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { packed, unpacked } from './columns.ts';

/**
 * Where large values are kept with an import, in pieces. `form` is raised whenever they come to say something else:
 * those of another form are not there.
 */
export interface Shelf {
  table: 'produse_facturate' | 'produse_firma';
  form: number;
}

export async function keep({ table, form }: Shelf, importId: number, value: unknown): Promise<void> {
  const db = getDatabase();
  await db.run(`DELETE FROM ${table} WHERE import_id = ?`, [importId]);
  // The first piece comes last: it says that the others are there.
  for (const [piece, content] of [...packed(value, pieceLength).entries()].reverse()) {
    // Nothing is stored for an import that has gone meanwhile.
    await db.run(
      `INSERT INTO ${table} (import_id, bucata, forma, continut) SELECT id, ?, ?, ? FROM imports WHERE id = ?`,
      [piece, form, content(), importId],
    );
    await turnOfEventLoop();
  }
}

/** What MySQL takes in one statement, and SQLite writes in no time. */
const pieceLength = 3_000_000;

/** Those of these imports that have one. */
export async function havingKept({ table, form }: Shelf, importIds: number[]): Promise<Set<number>> {
  const found = new Set<number>();
  for await (const ids of slicesInTurns(importIds)) {
    const rows = await getDatabase().all<{ id: number }>(
      `SELECT import_id AS id FROM ${table}
       WHERE import_id IN (${placeholders(ids)}) AND bucata = 0 AND forma = ${form}`,
      ids,
    );
    for (const { id } of rows) found.add(id);
  }
  return found;
}

/** None for an import that has gone meanwhile. */
export async function readKept({ table, form }: Shelf, importId: number): Promise<unknown> {
  const db = getDatabase();
  const kept = await db.get<{ pieces: number }>(
    `SELECT COUNT(*) AS pieces FROM ${table} WHERE import_id = ? AND forma = ${form}`,
    [importId],
  );
  const content = new Uint8Array((kept?.pieces ?? 0) * pieceLength);
  let end = 0;
  for (let piece = 0; piece < (kept?.pieces ?? 0); piece += 1) {
    const row = await db.get<{ continut: Uint8Array }>(
      `SELECT continut FROM ${table} WHERE import_id = ? AND bucata = ? AND forma = ${form}`,
      [importId, piece],
    );
    if (!row) return null;
    content.set(row.continut, end);
    end += row.continut.length;
    await turnOfEventLoop();
  }
  return end > 0 ? unpacked(content.subarray(0, end)) : null;
}
