import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import type {
  ComparisonCheck,
  ComparisonDetail,
  ComparisonNotices,
  ComparisonSummary,
  DeclarationHeader,
  ShownCheck,
} from '../../../../contract/comparisons.ts';
import { wasRead, type DeclarationImport } from '../../../../contract/declarations.ts';
import { Replaced } from '../../../base/documents/source.ts';
import { singleRuns, turnsOfEach } from '../../../base/work/singleRuns.ts';
import { getDatabase, type Statements } from '../../../config/database.ts';
import { d300Rows } from '../../../data/d300Rows.ts';
import { vatRates } from '../../../data/legalLimits.ts';
import { taxCodes } from '../../../data/taxCodes.ts';
import { isoFromDatabase } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { givingWay, turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { leadingNumber } from '../../../utils/numbers.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { versionOf } from '../../../utils/versions.ts';
import { findImport, isKept } from '../../books/record.ts';
import { isOnCashVat } from '../booked/ownRegistration.ts';
import { foreignTo } from '../coveredMonths.ts';
import type { D300Record } from '../uploaded/d300Parser.ts';
import type { OperationRow } from '../uploaded/declarationParser.ts';
import { findDeclaration } from '../uploaded/uploadedDeclarations.ts';
import { gradeOf, makeCheck, summaryOf } from './checkRows.ts';
import {
  compareOperations,
  compareStoredReturn,
  compareUploadedDeclaration,
  type Comparison,
} from './declarationComparison.ts';
import { keepOperations, keptOperations, uploadedOperations, type Operations } from './declaredOperations.ts';
import { operationsOfRow } from './partnerBreakdown.ts';

/** A row of `declaration_comparisons`: data and results are JSON. */
export type ComparisonRow = Omit<
  ComparisonDetail,
  'declaration_data' | 'results' | 'company_on_cash_vat' | keyof ComparisonNotices
> & {
  declaration_data: string | null;
  results: string | null;
  of_earlier_file: number;
  /** The rules that it was made by. */
  compared_by: number;
};

/** Raised whenever the code comes to say something else of the same files; codes, rows and rates do so by themselves. */
const currentRules = versionOf(15, [...taxCodes.values()], d300Rows, vatRates);

export interface ComparedFile {
  userId: number;
  importId: number;
  type: string;
  filename: string;
}

/** Nothing is stored beside an import that has gone meanwhile. */
export async function storeComparison(
  { userId, importId, type, filename }: ComparedFile,
  result: Comparison,
): Promise<number> {
  const found = storedOutcome(result);
  const lastInsertRowid = await getDatabase().runTransaction(async (statements) => {
    const { lastInsertRowid: id, changes } = await statements.run(
      `INSERT INTO declaration_comparisons (import_id, user_id, declaration_type, declaration_filename,
         ${Object.keys(found).join(', ')})
       SELECT id, ?, ?, ?, ${placeholders(Object.keys(found))} FROM imports WHERE id = ? AND ${isKept}`,
      [userId, type.slice(0, 10), filename, ...Object.values(found), importId],
    );
    if (changes === 0) throw new Replaced();
    await keepOperations(statements, id, result.operations ?? []);
    return id;
  });
  // What was found once says more than a failure.
  if (!result.error) await removeSuperseded(importId, lastInsertRowid);
  await countErrors(importId);
  return lastInsertRowid;
}

function storedOutcome({ comparatii, summary, ...result }: Comparison) {
  return {
    declaration_data: JSON.stringify(result.d300_data ?? result.d394_data ?? result.d390_data ?? {}),
    results: JSON.stringify(comparatii),
    total_checks: summary.total,
    ok_count: summary.ok,
    warning_count: summary.avertismente,
    error_count: summary.erori,
    // The next start asks the tax authority again.
    compared_by: result.isUnanswered ? 0 : currentRules,
  };
}

/** Runs at every start, beside the server's work: what was compared by earlier rules is compared again. */
export async function renewComparisons(): Promise<void> {
  const older = await getDatabase().all<{ id: number }>(
    `SELECT id FROM declaration_comparisons
     WHERE compared_by <> ${currentRules} AND import_id IS NOT NULL AND of_earlier_file = 0`,
  );
  for (const { id } of older) {
    await givingWay(() => renewComparison(id)).catch((error: unknown) =>
      console.error('[Comparații]', id, messageOf(error)),
    );
  }
}

async function renewComparison(id: number): Promise<void> {
  const row = await rowWith(id);
  if (!row || row.import_id === null || !hasSucceeded(row)) return;
  const again = await comparedAgain(row, row.import_id);
  if (!again || again.result.error) return;
  const found = storedOutcome(again.result);
  const columns = Object.keys(found).map((column) => `${column} = ?`);
  await getDatabase().runTransaction(async (statements) => {
    const { changes } = await statements.run(
      `UPDATE declaration_comparisons SET ${columns.join(', ')} WHERE id = ?`,
      [...Object.values(found), id],
    );
    if (changes > 0) await keepOperations(statements, id, again.result.operations ?? []);
  });
  await countErrors(row.import_id);
}

/** What is of an earlier audit file stays only until its declaration is compared with this one. */
async function removeSuperseded(importId: number, newest: number): Promise<void> {
  const stored = await rowWith(newest);
  if (!stored) return;
  for await (const row of rowsOf(importId)) {
    if (row.of_earlier_file && declarationOf(row) === declarationOf(stored)) await deleteRow(row.id);
  }
}

/** Newest first. */
export async function comparisonsOf(importId: number): Promise<ComparisonSummary[]> {
  const summaries: ComparisonSummary[] = [];
  const seen = new Set<string>();
  const sumsOf = keptSums();
  for await (const row of rowsOf(importId)) {
    const [summary, notices] = [summaryOfRow(row), await noticesOf(row, sumsOf)];
    const is_current = !summary._error && !notices.foreign && !seen.has(declarationOf(row));
    if (!summary._error) seen.add(declarationOf(row));
    summaries.push({ ...summary, ...notices, is_current });
  }
  return summaries;
}

/** One by one: an import may have hundreds, each with a long return. */
async function* rowsOf(importId: number): AsyncGenerator<ComparisonRow> {
  const ids = await getDatabase().all<{ id: number }>(
    'SELECT id FROM declaration_comparisons WHERE import_id = ? ORDER BY created_at DESC, id DESC',
    [importId],
  );
  for (const { id } of ids) {
    const row = await rowWith(id);
    if (row) yield row;
    await turnOfEventLoop();
  }
}

async function rowWith(id: number): Promise<ComparisonRow | null> {
  return getDatabase().get<ComparisonRow>('SELECT * FROM declaration_comparisons WHERE id = ?', [id]);
}

/** The same for every comparison of one declaration, whatever was corrected in it. */
function declarationOf(row: ComparisonRow): string {
  const { cui, an, luna } = headerOf(row);
  return [row.declaration_type, cuiCanonic(String(cui ?? '')), Number(an), Number(luna)].join(' ');
}

/** What the comparisons say is wrong stands with the import, for its lists; nothing where none has succeeded. */
export function countErrors(importId: number): Promise<void> {
  return ofEach(importId, async () => {
    const made = (await comparisonsOf(importId)).filter(({ _error }) => !_error);
    const current = made.filter(({ is_current }) => is_current);
    const errors = made.length > 0 ? sumOf(current, 'error_count') : null;
    await getDatabase().run('UPDATE imports SET comparison_errors = ? WHERE id = ?', [errors, importId]);
  });
}

/** Of two comparisons made at once, the second to count must see both. */
const ofEach = turnsOfEach();

/**
 * Whoever corrects his audit file sends it again: what the older import was compared with is compared with the new one,
 * each declaration as it is stored. Answers the comparisons whose declaration is not, which `keepComparisons` takes along.
 */
export async function compareWithSuccessor(older: number, importId: number): Promise<number[]> {
  // What came with the new file has been compared already.
  const seen = new Set<string>();
  for await (const row of rowsOf(importId)) if (hasSucceeded(row)) seen.add(declarationOf(row));
  const [made, failed] = [new Map<number, string>(), new Map<number, string>()];
  for await (const row of rowsOf(older)) {
    (hasSucceeded(row) ? made : failed).set(row.id, declarationOf(row));
  }
  const latest = [...made, ...failed].filter(
    ([, declaration]) => !seen.has(declaration) && seen.add(declaration),
  );
  const kept: number[] = [];
  for (const [id] of latest.reverse()) {
    const row = await rowWith(id);
    if (!row) continue;
    const replacement = await replacementOf(row);
    const again = replacement
      ? {
          filename: replacement.filename,
          result: await compareUploadedDeclaration(replacement, importId),
        }
      : await comparedAgain(row, importId);
    if (!again || (again.result.error && hasSucceeded(row))) {
      kept.push(row.id);
      continue;
    }
    const { user_id: userId, declaration_type: type } = row;
    await storeComparison({ userId, importId, type, filename: again.filename }, again.result);
  }
  return kept;
}

const hasSucceeded = (row: ComparisonRow) => !summaryOfRow(row)._error;

async function comparedAgain(row: ComparisonRow, importId: number) {
  const { declaration_type: type } = row;
  const filename = row.declaration_filename ?? '';
  if (type === 'D300') {
    const record = headerOf(row) as DeclarationHeader & Partial<D300Record>;
    if (!record.rows) return null;
    const result = await compareStoredReturn(record as unknown as D300Record, importId);
    return { filename, result };
  }
  const operations = await operationsOf(row);
  if (!operations) return null;
  const { total_plata, ...header } = headerOf(row) as DeclarationHeader & { total_plata?: string };
  const root = { ...header, ...(total_plata && { totalPlata_A: total_plata }) };
  return { filename, result: await compareOperations({ type, root, operations }, importId) };
}

/**
 * What the compared D394 or D390 declares. Older comparisons kept nothing of it: an upload tells it if its sums are
 * theirs; else null.
 */
export async function operationsOf(row: ComparisonRow): Promise<Operations | null> {
  const kept = await keptOperations(row.id);
  if (kept) return kept;
  const upload = await uploadOf(row);
  return upload && (await hasSumsOf(row, upload)) ? uploadedOperations(upload.id) : null;
}

/** They are of the earlier file from now on, and say so. */
export async function keepComparisons(
  statements: Statements,
  kept: readonly number[],
  importId: number,
): Promise<void> {
  for (const id of kept) {
    await statements.run(
      'UPDATE declaration_comparisons SET import_id = ?, of_earlier_file = 1 WHERE id = ?',
      [importId, id],
    );
  }
}

function summaryOfRow(row: ComparisonRow): Omit<ComparisonSummary, keyof ComparisonNotices | 'is_current'> {
  const { id, declaration_type, declaration_filename, results, created_at } = row;
  const checks = readChecks(results).map(normalised);
  const graded = checks.filter(({ status }) => status !== 'info');
  const { total, ok, avertismente, erori } = summaryOf(graded);
  const failure = graded.length === 0 ? checks.find(({ detalii }) => detalii)?.detalii : undefined;
  return {
    id,
    declaration_type,
    declaration_filename,
    created_at,
    total_checks: total,
    ok_count: ok,
    warning_count: avertismente,
    error_count: erori,
    ...(failure ? { _error: failure } : {}),
  };
}

async function noticesOf(row: ComparisonRow, sumsOf?: SumsOf): Promise<ComparisonNotices> {
  const file = row.import_id === null ? null : await findImport(row.import_id);
  return {
    foreign: file && foreignTo(file, row.declaration_type, headerOf(row)),
    is_replaced: (await replacementOf(row, sumsOf)) !== null,
    of_earlier_file: Boolean(row.of_earlier_file),
  };
}

/** The D394 or D390 of a comparison, as its user has uploaded it. */
async function uploadOf(row: ComparisonRow): Promise<DeclarationImport | null> {
  const { user_id, declaration_type } = row;
  if (declaration_type === 'D300') return null;
  const { cui, luna, an } = headerOf(row);
  if (!cui || !luna || !an) return null;
  const latest = await getDatabase().get<{ id: number }>(
    `SELECT id FROM d394_imports
     WHERE user_id = ? AND tip_declaratie = ? AND cui = ? AND luna = ? AND an = ? ORDER BY id DESC LIMIT 1`,
    [user_id, declaration_type, cui, leadingNumber(luna), leadingNumber(an)],
  );
  const upload = latest && (await findDeclaration(latest.id, user_id));
  return upload && wasRead(upload) ? upload : null;
}

/**
 * The upload that took the place of the compared declaration: it came later, and its sums are others. What is of an
 * earlier audit file can be compared anew with any.
 */
export async function replacementOf(row: ComparisonRow, sumsOf?: SumsOf): Promise<DeclarationImport | null> {
  const upload = await uploadOf(row);
  if (!upload || row.of_earlier_file) return upload;
  if (Date.parse(upload.data_import) < Date.parse(isoFromDatabase(row.created_at))) return null;
  return (await hasSumsOf(row, upload, sumsOf)) ? null : upload;
}

async function hasSumsOf(
  { declaration_type, results }: ComparisonRow,
  upload: DeclarationImport,
  sumsOf = keptSums(),
): Promise<boolean> {
  const sums = await sumsOf(upload.id);
  return readChecks(results).every((check) => {
    const operations = operationsOfRow(declaration_type, check);
    if (!operations || check.valoare_declaratie === null) return true;
    const { tips, rate } = operations;
    const declared = sums.filter(
      ({ tip, cota }) => tips.includes(tip) && (!rate || Math.round(cota) === rate),
    );
    const total = sumOf(declared, / TVA$/.test(check.verificare) ? 'tva' : 'baza');
    return gradeOf(round2(total - check.valoare_declaratie)) === 'ok';
  });
}

/** What an upload's operations come to. Many comparisons of a list may be of the same, which are added up once. */
function keptSums() {
  type Sum = Pick<OperationRow, 'tip' | 'cota' | 'baza' | 'tva'>;
  const known = new Map<number, Sum[]>();
  return async (declarationId: number): Promise<Sum[]> => {
    const found =
      known.get(declarationId) ??
      (await getDatabase().all<Sum>(
        `SELECT tip, COALESCE(cota, 0) AS cota, SUM(baza) AS baza, SUM(tva) AS tva FROM d394_operatiuni
         WHERE import_id = ? GROUP BY tip, cota`,
        [declarationId],
      ));
    known.set(declarationId, found);
    return found;
  };
}

type SumsOf = ReturnType<typeof keptSums>;

/** Compares the declaration that has replaced the old one; null where none has. Who asks twice gets one comparison. */
export function compareReplacement({ id: old, user_id: userId }: ComparisonRow): Promise<number | null> {
  return replacements.run(old, async () => {
    const row = await findComparison(old, userId);
    const upload = row && (await replacementOf(row));
    if (!upload || row.import_id === null) return null;
    const { import_id: importId, declaration_type: type } = row;
    const result = await compareUploadedDeclaration(upload, importId);
    // The old one says more than a failure.
    if (result.error) throw new Refusal(409, result.error);
    const id = await storeComparison({ userId, importId, type, filename: upload.filename }, result);
    await deleteRow(old);
    return id;
  });
}

const replacements = singleRuns<number | null>();

async function deleteRow(id: number): Promise<void> {
  await getDatabase().run('DELETE FROM declaration_comparisons WHERE id = ?', [id]);
}

export async function deleteComparison({ id, import_id }: ComparisonRow): Promise<void> {
  await deleteRow(id);
  if (import_id !== null) await countErrors(import_id);
}

/** The user's own, or null. */
export async function findComparison(id: number, userId: number): Promise<ComparisonRow | null> {
  return getDatabase().get<ComparisonRow>(
    'SELECT * FROM declaration_comparisons WHERE id = ? AND user_id = ?',
    [id, userId],
  );
}

export async function comparisonDetail(row: ComparisonRow): Promise<ComparisonDetail> {
  const { compared_by, ...shown } = row;
  const onCashVat = await isImportOnCashVat(row.import_id);
  return {
    ...shown,
    declaration_data: headerOf(row),
    results: shownChecks(row, onCashVat),
    company_on_cash_vat: onCashVat,
    ...(await noticesOf(row)),
  };
}

export function headerOf({ declaration_data }: ComparisonRow): DeclarationHeader {
  return readJson(declaration_data, {});
}

export async function isImportOnCashVat(importId: number | null): Promise<boolean> {
  const file = await getDatabase().get<{ type: string | null }>(
    'SELECT company_tax_type AS type FROM imports WHERE id = ?',
    [importId],
  );
  return isOnCashVat(file?.type);
}

/** The stored rows as today's rules have them. Each keeps its place, by which its partners are asked for. */
export function shownChecks(
  { declaration_type, results }: Pick<ComparisonRow, 'declaration_type' | 'results'>,
  onCashVat: boolean,
): ShownCheck[] {
  const checks = readChecks(results).map((check, rowIndex) => ({ ...normalised(check), rowIndex }));
  return declaration_type === 'D394' && onCashVat ? withPurchasesTogether(checks) : checks;
}

/** The same for programs, which know nothing of places. */
export function storedChecks({ results }: Pick<ComparisonRow, 'results'>): ComparisonCheck[] {
  return readChecks(results).map(normalised);
}

const readChecks = (results: string | null) => readJson<ComparisonCheck[]>(results, []);

/** One text that cannot be read must not cost an import its other comparisons, nor its successor. */
function readJson<Value>(text: string | null, otherwise: Value): Value {
  try {
    return text ? (JSON.parse(text) as Value) : otherwise;
  } catch {
    return otherwise;
  }
}

/** Less than a leu was a warning once. */
function normalised(check: ComparisonCheck): ComparisonCheck {
  const isEqual = check.diferenta !== null && gradeOf(check.diferenta) === 'ok';
  return isEqual && check.status !== 'info' ? { ...check, status: 'ok' } : check;
}

/** Older comparisons tell both classes of purchases apart for firms on cash VAT, who need not. */
function withPurchasesTogether(checks: ShownCheck[]): ShownCheck[] {
  const together = new Map<string, ShownCheck>();
  return checks.flatMap((check) => {
    const [, rate, kind] = purchasesApart.exec(check.verificare) ?? [];
    if (!rate || !kind) return [check];
    const name = `Achiziții total (A + AI) cota ${Number(rate)}% — ${/^b/i.test(kind) ? 'Bază' : 'TVA'}`;
    const known = together.get(name);
    const sum = { ...check, ...sumOfBoth(name, check, known), rowIndex: known?.rowIndex ?? check.rowIndex };
    if (known) {
      Object.assign(known, sum);
      return [];
    }
    together.set(name, sum);
    return [sum];
  });
}

const purchasesApart =
  /^Achiziții\s+\((?:A,\s*fără|AI,\s*cu)\s+TVA\s+la\s+încasare\)\s+cota\s+([\d.]+)\s*%\s*[—-]\s*(Bază|TVA)/i;

function sumOfBoth(name: string, check: ComparisonCheck, known?: ComparisonCheck): ComparisonCheck {
  const sum = (key: 'valoare_declaratie' | 'valoare_saft') => (check[key] ?? 0) + (known?.[key] ?? 0);
  const merged = makeCheck(name, sum('valoare_declaratie'), sum('valoare_saft'));
  return { ...merged, status: gradeOf(round2(merged.diferenta ?? 0), { error: 10 }) };
}
