import type {
  DeclarationCheckCounts,
  DeclarationCheckResult,
  DeclarationImport,
} from '../../../contract/declarations.ts';
import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';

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
