import type { ResultCounts, RiskLevel } from '../../../contract/results.ts';
import { getDatabase, type Database, type Value } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { deleteInSlices } from '../../base/work/slicedDeletion.ts';
import type { ResultStatus, VerificationResult } from './results.ts';
import { isHighRisk } from './rules/categories.ts';
import { subjectColumns } from './storedSubjects.ts';

/**
 * Replaces the import's stored results, with its counters, risk score and status. Hundreds of thousands take
 * seconds to write, so they come beside the earlier ones, in small steps; one statement makes them count.
 */
export async function saveResults(
  db: Database,
  importId: number,
  parts: Iterable<VerificationResult[]>,
  beforeScore?: () => Promise<void>,
): Promise<{ errors: number; warnings: number; ok: number }> {
  const counts = { errors: 0, warnings: 0, ok: 0 };
  if (!(await db.get('SELECT id FROM imports WHERE id = ?', [importId]))) {
    console.error(`[saveResults] Import ${importId} no longer exists, skipping save`);
    return counts;
  }
  await besideEarlier(db, importId, async (last) => {
    let total = 0;
    let grave = 0;
    for (const part of parts) {
      const withStatus = (status: ResultStatus) => part.filter((result) => result.status === status);
      const errors = withStatus('eroare');
      counts.errors += errors.length;
      counts.warnings += withStatus('avertisment').length;
      counts.ok += withStatus('ok').length;
      total += part.length;
      grave += errors.filter(({ categorie }) => isHighRisk(categorie)).length;
      await insertResults(db, importId, part);
    }
    await beforeScore?.();
    const { score, level } = riskOf({ ...counts, total, grave });
    await db.run(
      `UPDATE imports SET errors_count = ?, warnings_count = ?, ok_count = ?, risk_score = ?, risk_level = ?,
         status = 'verified', results_from = ?, results_to = NULL WHERE id = ?`,
      [...Object.values(counts), score, level, last + 1, importId],
    );
  });
  return counts;
}

/** Replaces the import's stored results of one category alone, in the same way; risk and status stay. */
export async function saveFindings(
  importId: number,
  category: string,
  findings: VerificationResult[],
): Promise<ResultCounts> {
  const db = getDatabase();
  const count = (status: ResultStatus) => findings.filter((finding) => finding.status === status).length;
  const counts = { erori: count('eroare'), avertismente: count('avertisment'), ok: count('ok') };
  await besideEarlier(db, importId, async (last) => {
    await insertResults(db, importId, findings);
    const earlier = (status: ResultStatus) =>
      `(SELECT COUNT(*) FROM verificari WHERE import_id = ? AND id <= ${last} AND categorie = ? AND status = '${status}')`;
    await db.run(
      `UPDATE imports SET errors_count = errors_count + ? - ${earlier('eroare')},
         warnings_count = warnings_count + ? - ${earlier('avertisment')},
         ok_count = ok_count + ? - ${earlier('ok')},
         results_to = NULL, replaced_category = ?, replaced_to = ? WHERE id = ?`,
      [...Object.values(counts).flatMap((n) => [n, importId, category]), category, last, importId],
    );
  });
  return { total: findings.length, ...counts };
}

/**
 * Results written here count once the work has set `results_to` to NULL; what they replace, or what a failure
 * leaves of them, goes afterwards. `last` is the latest earlier result.
 */
async function besideEarlier(
  db: Database,
  importId: number,
  write: (last: number) => Promise<void>,
): Promise<void> {
  await removeHidden(db, importId);
  const earlier = await db.get<{ last: number }>(
    'SELECT COALESCE(MAX(id), 0) AS last FROM verificari WHERE import_id = ?',
    [importId],
  );
  const last = earlier?.last ?? 0;
  await db.run('UPDATE imports SET results_to = ? WHERE id = ?', [last, importId]);
  try {
    await write(last);
  } finally {
    await removeHidden(db, importId).catch((error: unknown) => {
      // They stay hidden, and the next run removes them.
      console.error('[saveResults]', messageOf(error));
    });
  }
}

/** The results that newer ones have replaced, or those of a run that did not come to its end. */
async function removeHidden(db: Database, importId: number): Promise<void> {
  const counting = await db.get<{
    results_from: number | null;
    results_to: number | null;
    replaced_category: string | null;
    replaced_to: number | null;
  }>('SELECT results_from, results_to, replaced_category, replaced_to FROM imports WHERE id = ?', [importId]);
  const { results_from: from = null, results_to: to = null, replaced_to: replaced = null } = counting ?? {};
  if (from === null && to === null && replaced === null) return;
  const remove = (condition: string, values: Value[] = []) =>
    deleteInSlices('verificari', 'import_id', importId, condition, values);
  if (from !== null) await remove(`id < ${from}`);
  if (to !== null) await remove(`id > ${to}`);
  if (replaced !== null)
    await remove(`id <= ${replaced} AND categorie = ?`, [counting?.replaced_category ?? '']);
  await db.run(`UPDATE imports SET ${allCount} WHERE id = ?`, [importId]);
}

/** Nothing of the import's results is hidden. */
export const allCount =
  'results_from = NULL, results_to = NULL, replaced_category = NULL, replaced_to = NULL';

/** 60 points for the share of errors, 25 for that of warnings, up to 15 for errors of the gravest kinds. */
function riskOf(results: { total: number; errors: number; warnings: number; grave: number }): {
  score: number | null;
  level: RiskLevel | null;
} {
  const { total, errors, warnings, grave } = results;
  if (total === 0) return { score: null, level: null };
  const shares = (60 * errors + 25 * warnings) / total;
  const score = Math.min(Math.round(shares + Math.min(3 * grave, 15)), 100);
  return { score, level: score >= 70 ? 'ridicat' : score >= 40 ? 'mediu' : 'scăzut' };
}

const columns = [
  'categorie',
  'regula',
  'cod_regula',
  'status',
  'detalii',
  'valoare_asteptata',
  'valoare_gasita',
  'diferenta',
  'referinta_legala',
] as const satisfies (keyof VerificationResult)[];

async function insertResults(db: Database, importId: number, results: VerificationResult[]): Promise<void> {
  for (const group of groupsToInsert(results)) {
    const rows = group.map((result) => [importId, ...storedRow(result)]);
    await db.bulkInsert('verificari', ['import_id', ...columns, ...subjectColumns], rows);
    await turnOfEventLoop();
  }
}

/** At most 1000 rows and about a megabyte in one statement, so that servers take it. */
function* groupsToInsert(results: VerificationResult[]): Generator<VerificationResult[]> {
  let group: VerificationResult[] = [];
  let length = 0;
  for (const result of results) {
    const own = result.detalii?.length ?? 0;
    if (group.length === 1000 || (group.length > 0 && length + own > 1_000_000)) {
      yield group;
      group = [];
      length = 0;
    }
    group.push(result);
    length += own;
  }
  if (group.length > 0) yield group;
}

/** The columns hold what the longest text allows; `detalii` keeps everything. */
function storedRow(result: VerificationResult): Value[] {
  const short: Partial<Record<keyof VerificationResult, string | null>> = {
    regula: cut(result.regula, 500, '…'),
    cod_regula: cut(result.cod_regula, 50),
    referinta_legala: cut(result.referinta_legala, 255),
  };
  const kept = columns.map((column) => short[column] ?? result[column]);
  const { kind = '', code = null, id = null, line = null } = result.subject ?? {};
  return [...kept, kind, cut(code, 100), id, line];
}

/** Characters are counted as the database does, so none is cut in half. */
function cut(text: string | null, length: number, end = ''): string | null {
  if (text === null || text.length <= length) return text;
  const characters = [...text];
  return characters.length <= length ? text : characters.slice(0, length - end.length).join('') + end;
}
