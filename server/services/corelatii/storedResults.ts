import type { RiskLevel } from '../../../contract/results.ts';
import type { Database, Statements, Value } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placeholders } from '../../utils/lists.ts';
import type { Results, VerificationResult } from './results.ts';
import { isHighRisk } from './rules/categories.ts';
import { subjectColumns } from './storedSubjects.ts';

/** Replaces the import's stored results, with its counters and status: all of it or nothing. */
export async function saveResults(
  db: Database,
  importId: number,
  results: Results,
): Promise<{ errors: number; warnings: number; ok: number }> {
  if (!(await db.get('SELECT id FROM imports WHERE id = ?', [importId]))) {
    console.error(`[saveResults] Import ${importId} no longer exists, skipping save`);
    return { errors: 0, warnings: 0, ok: 0 };
  }
  const count = (status: string) => results.filter((result) => result.status === status).length;
  const counts = { errors: count('eroare'), warnings: count('avertisment'), ok: count('ok') };
  const replace = (insert: (transaction: Statements) => Promise<unknown>) =>
    db.runTransaction(async (transaction) => {
      await transaction.run('DELETE FROM verificari WHERE import_id = ?', [importId]);
      await insert(transaction);
      await transaction.run(
        "UPDATE imports SET errors_count = ?, warnings_count = ?, ok_count = ?, status = 'verified' WHERE id = ?",
        [counts.errors, counts.warnings, counts.ok, importId],
      );
    });

  if (db._type === 'mysql') {
    await replace((transaction) => insertResults(transaction, 'verificari', importId, results));
    return counts;
  }
  // SQLite holds the event loop for as long as a transaction writes. The rows are laid out aside first,
  // in small steps, and the transaction only moves them: half the time when there are 300,000.
  const aside = `temp.rezultate_${importId}`;
  await db.exec(`DROP TABLE IF EXISTS ${aside}; CREATE TABLE ${aside} (import_id INTEGER, ${columnList})`);
  try {
    await insertResults(db, aside, importId, results, turnOfEventLoop);
    await replace(async (transaction) =>
      transaction.run(
        `INSERT INTO verificari (import_id, ${columnList}) SELECT * FROM ${aside} ORDER BY rowid`,
      ),
    );
  } finally {
    await db.exec(`DROP TABLE IF EXISTS ${aside}`);
  }
  return counts;
}

/** 60 points for the share of errors, 25 for that of warnings, up to 15 for errors of the gravest kinds. */
export async function calculateAndSaveRiskScore(
  db: Database,
  importId: number,
  results: Results,
): Promise<void> {
  if (results.length === 0) return;
  const errors = results.filter(({ status }) => status === 'eroare');
  const warnings = results.filter(({ status }) => status === 'avertisment');
  const grave = errors.filter(({ categorie }) => isHighRisk(categorie));
  const shares = (60 * errors.length + 25 * warnings.length) / results.length;
  const score = Math.min(Math.round(shares + Math.min(3 * grave.length, 15)), 100);
  const level: RiskLevel = score >= 70 ? 'ridicat' : score >= 40 ? 'mediu' : 'scăzut';
  await db.run('UPDATE imports SET risk_score = ?, risk_level = ? WHERE id = ?', [score, level, importId]);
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
const columnList = [...columns, ...subjectColumns].join(', ');

async function insertResults(
  statements: Statements,
  table: string,
  importId: number,
  results: Results,
  afterGroup?: () => Promise<void>,
): Promise<void> {
  const row = `(${placeholders(['import_id', ...columns, ...subjectColumns])})`;
  for (const group of groupsToInsert(results)) {
    await statements.run(
      `INSERT INTO ${table} (import_id, ${columnList}) VALUES ${group.map(() => row).join(', ')}`,
      group.flatMap((result) => [importId, ...storedRow(result)]),
    );
    await afterGroup?.();
  }
}

/** At most 100 rows and about a megabyte in one statement, so that servers take it. */
function* groupsToInsert(results: Results): Generator<Results> {
  let group: Results = [];
  let length = 0;
  for (const result of results) {
    const own = result.detalii?.length ?? 0;
    if (group.length === 100 || (group.length > 0 && length + own > 1_000_000)) {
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
  const { kind = '', code = null, id = null } = result.subject ?? {};
  return [...kept, kind, cut(code, 100), id];
}

/** Characters are counted as the database does, so none is cut in half. */
function cut(text: string | null, length: number, end = ''): string | null {
  if (text === null || text.length <= length) return text;
  const characters = [...text];
  return characters.length <= length ? text : characters.slice(0, length - end.length).join('') + end;
}
