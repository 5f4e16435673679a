import { holds } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { ResultCounts } from '../../../contract/results.ts';
import { getDatabase, type Database, type Statements, type Value } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { cutText } from '../../utils/cutText.ts';
import { deleteInSlices } from '../../base/work/slicedDeletion.ts';
import { openBooks } from '../books/index.ts';
import { isCurrent } from '../books/views/currentResults.ts';
import { countedKinds, CountedKinds, idsOfCounts, replaceCounts } from './resultCounts.ts';
import type { VerificationResult } from './results.ts';
import { riskOf } from './riskScore.ts';
import { efacturaRules } from './rules/efactura.ts';
import { subjectColumns, withSubject, type ResultRow } from './storedSubjects.ts';

/** What the comparison with the e-invoices says is no part of the risk score. */
const comparison = efacturaRules['EF-OK'].category;

/**
 * Replaces the import's stored results, with its counts, risk score and status. Hundreds of thousands take
 * seconds to write, so they come beside the earlier ones, in small steps; one transaction makes them count.
 * Where a comparison with the e-invoices follows, it replaces its own.
 */
export async function saveResults(
  db: Database,
  importId: number,
  parts: Iterable<VerificationResult[]>,
  beforeScore?: () => Promise<void>,
): Promise<{ errors: number; warnings: number; ok: number }> {
  const kinds = new CountedKinds();
  const file = await db.get<ImportRow & { compared_to: number | null }>(
    'SELECT * FROM imports WHERE id = ?',
    [importId],
  );
  if (!file) {
    console.error(`[saveResults] Import ${importId} no longer exists, skipping save`);
    return kinds.counts();
  }
  let own = kinds.counts();
  await besideEarlier(db, importId, async (last) => {
    for (const part of parts) {
      kinds.add(part);
      await insertResults(db, importId, part);
    }
    await beforeScore?.();
    // Of assets and stocks nothing but the header is checked.
    const { score, level } = riskOf(holds(file, 'books') ? kinds.all() : []);
    own = kinds.counts();
    if (file.compared_to === null) {
      const compared = await findingsOf(importId, comparison);
      kinds.add(compared);
      await insertResults(db, importId, compared);
    }
    const earlier = await idsOfCounts(importId);
    await db.runTransaction(async (transaction) => {
      await replaceCounts(transaction, importId, earlier, kinds);
      await transaction.run(
        `UPDATE imports SET risk_score = ?, risk_level = ?, status = 'verified', results_from = ?,
           results_to = NULL WHERE id = ?`,
        [score, level, last + 1, importId],
      );
    });
  });
  return own;
}

/** What is known of one category. */
export async function findingsOf(importId: number, category: string): Promise<VerificationResult[]> {
  const found: VerificationResult[] = [];
  for await (const rows of openBooks(importId).slices<ResultRow>({
    select: 'line.*',
    from: 'verificari',
    join: 'JOIN imports owner ON owner.id = line.import_id',
    where: `line.categorie = ? AND ${isCurrent('line')}`,
    parameters: [category],
  })) {
    for (const row of rows) found.push(withSubject(row));
  }
  return found;
}

/**
 * Replaces the import's stored results of one category alone, in the same way; its status stays. What `alongside` writes
 * counts from the same moment on.
 */
export async function saveFindings(
  importId: number,
  category: string,
  findings: VerificationResult[],
  alongside?: (transaction: Statements) => Promise<unknown>,
): Promise<ResultCounts> {
  const db = getDatabase();
  const kinds = new CountedKinds();
  kinds.add(findings);
  await besideEarlier(db, importId, async (last) => {
    await insertResults(db, importId, findings);
    const earlier = await idsOfCounts(importId, category);
    const others = (await countedKinds(importId)).filter(({ categorie }) => categorie !== category);
    const { score, level } = riskOf(
      [...others, ...kinds.all()].filter(({ categorie }) => categorie !== comparison),
    );
    await db.runTransaction(async (transaction) => {
      await replaceCounts(transaction, importId, earlier, kinds);
      await transaction.run(
        `UPDATE imports SET risk_score = ?, risk_level = ?, replaced_category = ?, replaced_to = ?,
           results_to = NULL WHERE id = ?`,
        [score, level, category, last, importId],
      );
      await alongside?.(transaction);
    });
  });
  const { errors: erori, warnings: avertismente, ok } = kinds.counts();
  return { total: findings.length, erori, avertismente, ok };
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
    await db.bulkInsert('verificari', ['import_id', ...columns, ...subjectColumns, 'facts'], rows);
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
    regula: cutText(result.regula, 500, '…'),
    cod_regula: cutText(result.cod_regula, 50),
    referinta_legala: cutText(result.referinta_legala, 255),
  };
  const kept = columns.map((column) => short[column] ?? result[column]);
  const { kind = '', code = null, id = null, line = null } = result.subject ?? {};
  const facts = result.facts ? JSON.stringify(result.facts) : null;
  return [...kept, kind, cutText(code, 100), id, line, facts];
}
