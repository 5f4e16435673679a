/*
 * Keeps the results of declaration comparisons in `declaration_comparisons` and rebuilds lists and
 * details from them. The header and the checks lie there as JSON text; on reading, the checks are
 * regraded by the present rules, so the counts in a list come from the checks and not from the
 * stored count columns. A row is also held against later uploads, and when one has other sums,
 * `compareReplacement` compares that upload, stores the outcome and only then deletes the old row.
 */
import type {
  ComparisonCheck,
  ComparisonDetail,
  ComparisonSummary,
  DeclarationComparisonResult,
  DeclarationHeader,
  ShownCheck,
} from '../../../contract/comparisons.ts';
import { wasRead, type DeclarationImport } from '../../../contract/declarations.ts';
import { singleRuns } from '../../base/work/background.ts';
import { getDatabase } from '../../config/database.ts';
import { isoFromDatabase } from '../../utils/clock.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { findImport } from '../books/views/record.ts';
import { gradeOf, makeCheck, summaryOf } from './checkRows.ts';
import { foreignTo } from './coveredMonths.ts';
import { compareUploadedDeclaration, isOnCashVat } from './declarationComparison.ts';
import { findD394ImportId, operationsOfRow } from './partnerBreakdown.ts';
import { findDeclaration } from './uploadedDeclarations.ts';

/** A row of `declaration_comparisons`: data and results are JSON. */
export type ComparisonRow = Omit<
  ComparisonDetail,
  'declaration_data' | 'results' | 'company_on_cash_vat' | 'foreign' | 'is_replaced'
> & {
  declaration_data: string | null;
  results: string | null;
};

export interface ComparedFile {
  userId: number;
  importId: number;
  type: string;
  filename: string;
}

/**
 * A plain insert: an earlier comparison of the same file is not touched here, so whoever replaces
 * one must delete it.
 */
export async function storeComparison(
  { userId, importId, type, filename }: ComparedFile,
  result: DeclarationComparisonResult,
): Promise<number> {
  // The header lies under the key of its declaration type; the first one present is stored, or
  // `{}` where there is none.
  const data = result.d300_data ?? result.d394_data ?? result.d390_data ?? {};
  const { total, ok, avertismente, erori } = result.summary;
  const { lastInsertRowid } = await getDatabase().run(
    `INSERT INTO declaration_comparisons (user_id, import_id, declaration_type, declaration_filename,
       declaration_data, results, total_checks, ok_count, warning_count, error_count)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      userId,
      importId,
      type.slice(0, 10),
      filename,
      JSON.stringify(data),
      JSON.stringify(result.comparatii),
      total,
      ok,
      avertismente,
      erori,
    ],
  );
  return lastInsertRowid;
}

/**
 * Newest first; the id settles the order of rows that share a `created_at`.
 */
export async function comparisonsOf(importId: number, userId: number): Promise<ComparisonSummary[]> {
  const rows = await getDatabase().all<ComparisonRow>(
    'SELECT * FROM declaration_comparisons WHERE import_id = ? AND user_id = ? ORDER BY created_at DESC, id DESC',
    [importId, userId],
  );
  const summaries: ComparisonSummary[] = [];
  for (const row of rows) summaries.push({ ...summaryOfRow(row), ...(await noticesOf(row)) });
  return summaries;
}

function summaryOfRow(row: ComparisonRow): Omit<ComparisonSummary, 'foreign' | 'is_replaced'> {
  const { id, declaration_type, declaration_filename, results, created_at } = row;
  const checks = readChecks(results).map(normalised);
  // Info rows do not count: of one ok, one error and two info checks, two are left to be counted.
  const graded = checks.filter(({ status }) => status !== 'info');
  const { total, ok, avertismente, erori } = summaryOf(graded);
  // Where nothing could be graded, the first check with a text in `detalii` gives the reason,
  // shown as `_error`.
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

async function noticesOf(row: ComparisonRow): Promise<Pick<ComparisonSummary, 'foreign' | 'is_replaced'>> {
  // Without an import there is nothing to be foreign to, and `foreign` stays null.
  const file = row.import_id === null ? null : await findImport(row.import_id);
  return {
    foreign: file && foreignTo(file, row.declaration_type, headerOf(row)),
    is_replaced: (await replacementOf(row)) !== null,
  };
}

/** The upload that took the place of the compared declaration: it came later, and its sums are others. */
export async function replacementOf(row: ComparisonRow): Promise<DeclarationImport | null> {
  const { user_id, declaration_type, created_at, results } = row;
  if (declaration_type === 'D300') return null;
  const id = await findD394ImportId(user_id, declaration_type, headerOf(row));
  const upload = id === null ? null : await findDeclaration(id, user_id);
  // An upload older than the comparison cannot have replaced what was compared; the database time
  // is made ISO first so that both sides parse alike.
  if (!upload || !wasRead(upload) || Date.parse(upload.data_import) < Date.parse(isoFromDatabase(created_at)))
    return null;
  const sums = await getDatabase().all<{ tip: string; cota: number; baza: number; tva: number }>(
    `SELECT tip, COALESCE(cota, 0) AS cota, SUM(baza) AS baza, SUM(tva) AS tva FROM d394_operatiuni
     WHERE import_id = ? GROUP BY tip, cota`,
    [upload.id],
  );
  // One check with another sum is enough. Checks that stand for no operations, or that had no
  // declared value, say nothing and are passed over.
  const isOther = readChecks(results).some((check) => {
    const operations = operationsOfRow(declaration_type, check);
    if (!operations || check.valoare_declaratie === null) return false;
    const { tips, rate } = operations;
    // Without a rate the check covers all rates of its types, so the sums of all of them are added
    // up.
    const declared = sums.filter(
      ({ tip, cota }) => tips.includes(tip) && (!rate || Math.round(cota) === rate),
    );
    // The end of the check's name picks the column: a name ending in " TVA" is held against the
    // VAT, any other against the base.
    const total = sumOf(declared, / TVA$/.test(check.verificare) ? 'tva' : 'baza');
    return gradeOf(round2(total - check.valoare_declaratie)) !== 'ok';
  });
  return isOther ? upload : null;
}

/** Compares the declaration that has replaced the old one; null where none has. Who asks twice gets one comparison. */
export function compareReplacement({ id: old, user_id: userId }: ComparisonRow): Promise<number | null> {
  return replacements.run(old, async () => {
    // Read again inside the run: an earlier run may have deleted the row since the caller got it,
    // and then there is nothing left to replace.
    const row = await findComparison(old, userId);
    const upload = row && (await replacementOf(row));
    if (!upload || row.import_id === null) return null;
    const { import_id: importId, declaration_type: type } = row;
    const result = await compareUploadedDeclaration(upload, importId);
    const id = await storeComparison({ userId, importId, type, filename: upload.filename }, result);
    // Last on purpose: if comparing or storing fails, the old comparison is still there.
    await deleteComparison(old);
    return id;
  });
}

/**
 * Keyed by the id of the old comparison. It may stand below its user, as the function body runs
 * only when called.
 */
const replacements = singleRuns<number | null>();

/**
 * Goes by the id alone, so the caller must already know that the row belongs to the user.
 */
export async function deleteComparison(id: number): Promise<void> {
  await getDatabase().run('DELETE FROM declaration_comparisons WHERE id = ?', [id]);
}

/** The user's own, or null. */
export async function findComparison(id: number, userId: number): Promise<ComparisonRow | null> {
  return getDatabase().get<ComparisonRow>(
    'SELECT * FROM declaration_comparisons WHERE id = ? AND user_id = ?',
    [id, userId],
  );
}

export async function comparisonDetail(row: ComparisonRow): Promise<ComparisonDetail> {
  const onCashVat = await isImportOnCashVat(row.import_id);
  // The row is spread first, so that the parsed header and checks take the place of their JSON
  // text.
  return {
    ...row,
    declaration_data: headerOf(row),
    results: shownChecks(row, onCashVat),
    company_on_cash_vat: onCashVat,
    ...(await noticesOf(row)),
  };
}

export function headerOf({ declaration_data }: ComparisonRow): DeclarationHeader {
  return declaration_data ? (JSON.parse(declaration_data) as DeclarationHeader) : {};
}

/**
 * A null id matches no row in SQL, so the tax type is then undefined.
 */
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
  // Numbered before any merging, so `rowIndex` is the place in the stored list even when the shown
  // list is shorter.
  const checks = readChecks(results).map((check, rowIndex) => ({ ...normalised(check), rowIndex }));
  return declaration_type === 'D394' && onCashVat ? withPurchasesTogether(checks) : checks;
}

/** The same for programs, which know nothing of places; a text that is no list gives none. */
export function storedChecks({ results }: Pick<ComparisonRow, 'results'>): ComparisonCheck[] {
  try {
    return readChecks(results).map(normalised);
  } catch (error) {
    // Only a failed parse gives an empty list; any other error goes on to the caller.
    if (error instanceof SyntaxError) return [];
    throw error;
  }
}

function readChecks(results: string | null): ComparisonCheck[] {
  return results ? (JSON.parse(results) as ComparisonCheck[]) : [];
}

/** Less than a leu was a warning once. */
function normalised(check: ComparisonCheck): ComparisonCheck {
  // A check without a difference keeps its stored status, and so does an info row.
  const isEqual = check.diferenta !== null && gradeOf(check.diferenta) === 'ok';
  return isEqual && check.status !== 'info' ? { ...check, status: 'ok' } : check;
}

/** Older comparisons tell both classes of purchases apart for firms on cash VAT, who need not. */
function withPurchasesTogether(checks: ShownCheck[]): ShownCheck[] {
  // By merged name, the very object already put in the output, so that a later row can still be
  // added to it.
  const together = new Map<string, ShownCheck>();
  return checks.flatMap((check) => {
    const [, rate, kind] = purchasesApart.exec(check.verificare) ?? [];
    if (!rate || !kind) return [check];
    // `Number` makes "19.00" and "19" one name. "Achiziții (A, fără TVA la încasare) cota 19.00% —
    // Bază" becomes "Achiziții total (A + AI) cota 19% — Bază", as does its AI counterpart.
    const name = `Achiziții total (A + AI) cota ${Number(rate)}% — ${/^b/i.test(kind) ? 'Bază' : 'TVA'}`;
    const known = together.get(name);
    const sum = { ...check, ...sumOfBoth(name, check, known), rowIndex: known?.rowIndex ?? check.rowIndex };
    if (known) {
      // The second row goes into the first, at the first one's place and `rowIndex`, and leaves no
      // row of its own.
      Object.assign(known, sum);
      return [];
    }
    together.set(name, sum);
    return [sum];
  });
}

/**
 * Captures the rate and the column; either kind of dash is taken, and any case.
 */
const purchasesApart =
  /^Achiziții\s+\((?:A,\s*fără|AI,\s*cu)\s+TVA\s+la\s+încasare\)\s+cota\s+([\d.]+)\s*%\s*[—-]\s*(Bază|TVA)/i;

function sumOfBoth(name: string, check: ComparisonCheck, known?: ComparisonCheck): ComparisonCheck {
  // A missing value counts as 0. With 1000 declared for A and 500 for AI, the first pass gives
  // 1000 and the second 1500.
  const sum = (key: 'valoare_declaratie' | 'valoare_saft') => (check[key] ?? 0) + (known?.[key] ?? 0);
  const merged = makeCheck(name, sum('valoare_declaratie'), sum('valoare_saft'));
  // Graded from the merged difference, not from the parts, whose differences may cancel out: 10
  // too much in A and 10 too little in AI leave 0.
  return { ...merged, status: gradeOf(round2(merged.diferenta ?? 0), { error: 10 }) };
}
