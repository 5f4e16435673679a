import type {
  DeclarationCheckCounts,
  DeclarationCheckResult,
  DeclarationImport,
  ViesHistoryEntry,
} from '../../../../contract/declarations.ts';
import { deleteInSlices } from '../../../base/work/slicedDeletion.ts';
import { turnsOfEach } from '../../../base/work/singleRuns.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { isoTime } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { slicesOf } from '../../../utils/lists.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { countingIds, resultsAsFound, type ReplacedTable } from '../../books/views/declaredRows.ts';

/** What the checks of uploaded declarations have in common: how their results are kept and counted. */

/** Reads the declaration's row, or fails in its type's name. */
export async function declarationOf(importId: number, type: 'D394' | 'D390'): Promise<DeclarationImport> {
  const row = await getDatabase().get<DeclarationImport>('SELECT * FROM d394_imports WHERE id = ?', [
    importId,
  ]);
  if (!row) throw missing(type);
  return row;
}

/** What a check finds, or what VIES has answered it. */
type Found = DeclarationCheckResult[] | { history: Omit<ViesHistoryEntry, 'id'>[] };

/**
 * Replaces what is known of a declaration and sets its counters. Of a large one there are hundreds of thousands of
 * results, found within hours: they are written beside the earlier ones as they come, and one statement makes them count.
 */
export const replaceChecks = (
  importId: number,
  type: 'D394' | 'D390',
  parts: AsyncIterable<Found>,
  { keepsHistory = false } = {},
) => ofEach(importId, () => replaceInParts(importId, type, parts, keepsHistory));

/** Another check of the same declaration would take these results for what a stop has left. */
const ofEach = turnsOfEach();

async function replaceInParts(
  importId: number,
  type: 'D394' | 'D390',
  parts: AsyncIterable<Found>,
  keepsHistory: boolean,
): Promise<DeclarationCheckCounts> {
  const db = getDatabase();
  const { user_id } = await declarationOf(importId, type);
  const update = async (changes: Record<string, Value>) => {
    const assignments = Object.keys(changes).map((column) => `${column} = ?`);
    const { changes: found } = await db.run(
      `UPDATE d394_imports SET ${assignments.join(', ')} WHERE id = ? AND status <> 'deletion'`,
      [...Object.values(changes), importId],
    );
    // Its user can delete a declaration, or upload a newer one, while its partners are looked up.
    if (found === 0) throw missing(type);
  };
  const add = async (table: ReplacedTable, rows: Record<string, Value>[]) => {
    for (const part of slicesOf(rows, 1000)) {
      const names = Object.keys(part[0] ?? {});
      const values = part.map((row) => [importId, ...names.map((name) => row[name] ?? null)]);
      await db.bulkInsert(table, ['import_id', ...names], values);
      await turnOfEventLoop();
    }
  };
  await removeHidden(importId);
  const last = { results: await lastOf('d394_verificari'), history: await lastOf('d390_vies_istoric') };
  const hidden = { results_to: last.results, history_to: last.history };
  const counts = { eroare: 0, avertisment: 0, ok: 0, info: 0 };
  try {
    await update(hidden);
    for await (const part of parts) {
      await update(hidden);
      if (Array.isArray(part)) {
        await add('d394_verificari', part.map(stored));
        for (const { status } of part) counts[status] += 1;
      } else {
        await add(
          'd390_vies_istoric',
          part.history.map((entry) => ({ user_id, ...entry })),
        );
      }
    }
    await update({
      errors_count: counts.eroare,
      warnings_count: counts.avertisment,
      ok_count: counts.ok,
      info_count: counts.info,
      status: 'verified',
      results_from: last.results + 1,
      results_to: null,
      history_from: keepsHistory ? null : last.history + 1,
      history_to: null,
      ...(type === 'D394' && { verified_at: isoTime() }),
    });
  } finally {
    await removeHidden(importId).catch((error: unknown) => {
      // They stay hidden, and the next check removes them.
      console.error('[Declaration]', importId, messageOf(error));
    });
  }
  const { eroare: erori, avertisment: avertismente, ok, info } = counts;
  return { total: erori + avertismente + ok + info, erori, avertismente, ok };

  async function lastOf(table: ReplacedTable): Promise<number> {
    const row = await db.get<{ last: number }>(
      `SELECT COALESCE(MAX(id), 0) AS last FROM ${table} WHERE import_id = ?`,
      [importId],
    );
    return row?.last ?? 0;
  }
}

/** In their order; a result that is about no partner lacks what it would tell of him. */
export async function* foundResults(importId: number): AsyncGenerator<DeclarationCheckResult[]> {
  const names = Object.keys(columns) as (keyof typeof columns)[];
  for await (const rows of resultsAsFound(importId, names)) {
    yield rows.map((row) => {
      const told = Object.entries(row).filter(([, value]) => value !== null);
      return Object.fromEntries(told) as unknown as DeclarationCheckResult;
    });
  }
}

/** What newer checks have replaced, or what one has left that did not come to its end. */
async function removeHidden(importId: number): Promise<void> {
  for (const table of ['d394_verificari', 'd390_vies_istoric'] as const) {
    const { from, to } = await countingIds(importId, table);
    if (from !== null) await deleteInSlices(table, 'import_id', importId, `id < ${from}`);
    if (to !== null) await deleteInSlices(table, 'import_id', importId, `id > ${to}`);
  }
  await getDatabase().run(
    `UPDATE d394_imports SET results_from = NULL, results_to = NULL, history_from = NULL, history_to = NULL
     WHERE id = ?`,
    [importId],
  );
}

function missing(type: string): Refusal {
  return new Refusal(404, `Import ${type} negăsit`);
}

/** The columns of a result, and how long a text each of them takes. */
const columns = {
  categorie: 100,
  regula: 500,
  cod_regula: 50,
  status: 20,
  detalii: Infinity,
  referinta_legala: 255,
  cui_partener: 20,
  den_partener: 255,
  stare_declaratie: 500,
  stare_anaf: 500,
  tip_rol: 50,
  total_baza: Infinity,
  total_tva: Infinity,
} satisfies Partial<Record<keyof DeclarationCheckResult, number>>;

function stored(result: DeclarationCheckResult): Record<string, Value> {
  const values = Object.entries(columns).map(([column, length]): [string, Value] => {
    const value = result[column as keyof typeof columns];
    return [column, typeof value === 'string' ? value.slice(0, length) : (value ?? null)];
  });
  return Object.fromEntries(values);
}
