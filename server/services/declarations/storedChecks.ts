import type {
  DeclarationCheckCounts,
  DeclarationCheckResult,
  DeclarationImport,
} from '../../../contract/declarations.ts';
import { deleteInSlices } from '../../base/work/slicedDeletion.ts';
import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import { countingResults, resultsAsFound } from '../books/views/declaredRows.ts';

/** What the checks of uploaded declarations have in common: how their results are kept and counted. */

/** Reads the declaration's row, or fails in its type's name. */
export async function declarationOf(importId: number, type: 'D394' | 'D390'): Promise<DeclarationImport> {
  const row = await getDatabase().get<DeclarationImport>('SELECT * FROM d394_imports WHERE id = ?', [
    importId,
  ]);
  if (!row) throw missing(type);
  return row;
}

/**
 * Replaces the results of a declaration and sets its counters. A large one has hundreds of thousands, found within hours:
 * they are written beside the earlier ones as they come, and one statement makes them count.
 */
export async function replaceChecks(
  importId: number,
  type: 'D394' | 'D390',
  parts: AsyncIterable<DeclarationCheckResult[]>,
): Promise<DeclarationCheckCounts> {
  const db = getDatabase();
  const update = async (changes: Record<string, Value>) => {
    const assignments = Object.keys(changes).map((column) => `${column} = ?`);
    const { changes: found } = await db.run(
      `UPDATE d394_imports SET ${assignments.join(', ')} WHERE id = ? AND status <> 'deletion'`,
      [...Object.values(changes), importId],
    );
    // Its user can delete a declaration, or upload a newer one, while its partners are looked up.
    if (found === 0) throw missing(type);
  };
  await removeHidden(importId);
  const earlier = await db.get<{ last: number }>(
    'SELECT COALESCE(MAX(id), 0) AS last FROM d394_verificari WHERE import_id = ?',
    [importId],
  );
  const last = earlier?.last ?? 0;
  const counts = { eroare: 0, avertisment: 0, ok: 0, info: 0 };
  try {
    for await (const part of parts) {
      await update({ results_to: last });
      for (const results of slicesOf(part, 1000)) {
        const rows = results.map((result) => [importId, ...Object.entries(columns).map(stored(result))]);
        await db.bulkInsert('d394_verificari', ['import_id', ...Object.keys(columns)], rows);
        await turnOfEventLoop();
      }
      for (const { status } of part) counts[status] += 1;
    }
    await update({
      errors_count: counts.eroare,
      warnings_count: counts.avertisment,
      ok_count: counts.ok,
      info_count: counts.info,
      status: 'verified',
      results_from: last + 1,
      results_to: null,
      ...(type === 'D394' && { verified_at: isoTime() }),
    });
  } finally {
    await removeHidden(importId).catch((error: unknown) => {
      // They stay hidden, and the next check removes them.
      console.error('[Declaration]', messageOf(error));
    });
  }
  const { eroare: erori, avertisment: avertismente, ok, info } = counts;
  return { total: erori + avertismente + ok + info, erori, avertismente, ok };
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

/** The results that newer ones have replaced, or those of a check that did not come to its end. */
async function removeHidden(importId: number): Promise<void> {
  const { from, to } = await countingResults(importId);
  if (from === null && to === null) return;
  const remove = (condition: string) => deleteInSlices('d394_verificari', 'import_id', importId, condition);
  if (from !== null) await remove(`id < ${from}`);
  if (to !== null) await remove(`id > ${to}`);
  await getDatabase().run('UPDATE d394_imports SET results_from = NULL, results_to = NULL WHERE id = ?', [
    importId,
  ]);
}

/**
 * Replaces the results of a declaration and sets its counters, all at once; `more` joins the same transaction
 * and answers the results where they depend on what it writes.
 */
export async function saveChecks(
  importId: number,
  type: 'D394' | 'D390',
  results: DeclarationCheckResult[] | ((statements: Statements) => Promise<DeclarationCheckResult[]>),
  header: Record<string, Value> = {},
): Promise<DeclarationCheckResult[]> {
  return getDatabase().runTransaction(async (statements) => {
    // Its user can delete a declaration, or upload a newer one, while its partners are looked up.
    const isThere = "SELECT id FROM d394_imports WHERE id = ? AND status <> 'deletion'";
    if (!(await statements.get(isThere, [importId]))) throw missing(type);
    const kept = typeof results === 'function' ? await results(statements) : results;
    await statements.run('DELETE FROM d394_verificari WHERE import_id = ?', [importId]);
    await insertRows(
      statements,
      'd394_verificari',
      ['import_id', ...Object.keys(columns)],
      kept.map((result) => [importId, ...Object.entries(columns).map(stored(result))]),
    );
    const count = (status: string) => kept.filter((result) => result.status === status).length;
    const changes = {
      errors_count: count('eroare'),
      warnings_count: count('avertisment'),
      ok_count: count('ok'),
      info_count: count('info'),
      status: 'verified',
      ...header,
    };
    const assignments = Object.keys(changes).map((column) => `${column} = ?`);
    await statements.run(`UPDATE d394_imports SET ${assignments.join(', ')} WHERE id = ?`, [
      ...Object.values(changes),
      importId,
    ]);
    return kept;
  });
}

export function countsOf(results: Pick<DeclarationCheckResult, 'status'>[]): DeclarationCheckCounts {
  const count = (status: string) => results.filter((result) => result.status === status).length;
  return {
    total: results.length,
    erori: count('eroare'),
    avertismente: count('avertisment'),
    ok: count('ok'),
  };
}

/** Rows in their order, many to a statement. */
export async function insertRows(
  statements: Statements,
  table: string,
  names: string[],
  rows: Value[][],
): Promise<void> {
  const atOnce = Math.floor(900 / names.length);
  for (let start = 0; start < rows.length; start += atOnce) {
    const part = rows.slice(start, start + atOnce);
    const values = part.map((row) => `(${placeholders(row)})`).join(', ');
    await statements.run(`INSERT INTO ${table} (${names.join(', ')}) VALUES ${values}`, part.flat());
  }
}

function missing(type: string): Error {
  return new Error(`Import ${type} negăsit`);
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

function stored(result: DeclarationCheckResult) {
  return ([column, length]: [string, number]): Value => {
    const value = result[column as keyof typeof columns];
    return typeof value === 'string' ? value.slice(0, length) : (value ?? null);
  };
}
