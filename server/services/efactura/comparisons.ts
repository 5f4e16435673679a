import { addDays } from '../../../contract/calendar.ts';
import { firmCode } from '../../../contract/companyCodes.ts';
import { holds } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { getDatabase, type Statements } from '../../config/database.ts';
import { isKept, isStored } from '../books/record.ts';
import { holdsInvoicesOf } from './bookedInvoices.ts';

/*
 * Which audit files are held against the e-invoices, and which of them still have to be. What is due follows from what
 * is stored, so that neither a stop of the server nor a failure can forget it.
 */

/** An import whose company and period are known. */
export interface FileToCompare {
  id: number;
  userId: number;
  /** The company's code. */
  code: string;
  start: string;
  end: string;
  /** One of several files of the period: what it lacks may stand in another. */
  isSegment: boolean;
}

/** Null where nothing is compared: the user has not asked for it, or the file has no ledger. */
export async function fileToCompare(importId: number): Promise<FileToCompare | null> {
  const file = await getDatabase().get<ImportRow>(`SELECT * FROM imports WHERE id = ? AND ${isWanted}`, [
    importId,
  ]);
  return file && comparable(file);
}

/** Before an import's results are replaced: those of its comparison stay until the next one has ended. */
export async function expectComparison(importId: number): Promise<void> {
  const compared = (await fileToCompare(importId)) ? null : 0;
  await getDatabase().run('UPDATE imports SET compared_to = ? WHERE id = ?', [compared, importId]);
}

export async function isExpected(importId: number): Promise<boolean> {
  const due = await getDatabase().get('SELECT id FROM imports WHERE id = ? AND compared_to IS NULL', [
    importId,
  ]);
  return due !== null;
}

/**
 * Once an import has come or is to go: the earlier ones of its company that lack an invoice which it holds, or would lack
 * it then, are due again. Gives them.
 */
export async function expectEarlier(importId: number): Promise<FileToCompare[]> {
  const db = getDatabase();
  const row = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  const file = row && ofPeriod(row);
  if (!file) return [];
  const due: FileToCompare[] = [];
  for (const earlier of await filesToCompare(file.userId)) {
    if (earlier.code !== file.code || earlier.end >= file.start) continue;
    if (!(await holdsInvoicesOf(importId, 'purchase', [earlier.start, earlier.end]))) continue;
    await noteComparison(db, earlier.id, null);
    due.push(earlier);
  }
  return due;
}

/** Up to which of its company's e-invoices a comparison that begins now will have seen them all. */
export async function latestEInvoice(importId: number): Promise<number> {
  const file = await getDatabase().get<{ user_id: number; cui: string | null }>(
    'SELECT user_id, cui FROM imports WHERE id = ?',
    [importId],
  );
  return (file && (await latestOfEach(file.user_id)).get(firmCode(file.cui))) ?? 0;
}

/** Null: it is due, still or again. */
export function noteComparison(db: Statements, importId: number, latest: number | null): Promise<unknown> {
  return Promise.resolve(db.run('UPDATE imports SET compared_to = ? WHERE id = ?', [latest, importId]));
}

export interface KnownFile extends FileToCompare {
  isDue: boolean;
}

/**
 * The user's imports that can be compared, the latest first. A comparison is due where one was expected and never
 * ended, and in the latest of each company once newer e-invoices have come.
 */
export async function filesToCompare(userId: number): Promise<KnownFile[]> {
  const imports = await getDatabase().all<ImportRow & { compared_to: number | null }>(
    `SELECT * FROM imports WHERE user_id = ? AND ${isStored} AND ${isKept} AND ${isWanted} ORDER BY id DESC`,
    [userId],
  );
  if (imports.length === 0) return [];
  const latest = await latestOfEach(userId);
  const seen = new Map<string, number>();
  return imports.flatMap((row) => {
    const file = comparable(row);
    if (!file) return [];
    const place = seen.get(file.code) ?? 0;
    seen.set(file.code, place + 1);
    const isBehind = place < mostCompared && (row.compared_to ?? 0) < (latest.get(file.code) ?? 0);
    return { ...file, isDue: row.compared_to === null || isBehind };
  });
}

/** Those who want their files compared. */
export async function usersWhoCompare(): Promise<number[]> {
  const users = await getDatabase().all<{ id: number }>(
    'SELECT id FROM users WHERE efactura_verify_enabled <> 0 ORDER BY id',
  );
  return users.map(({ id }) => id);
}

const mostCompared = 24;

const isWanted = 'user_id IN (SELECT id FROM users WHERE efactura_verify_enabled <> 0)';

/** By the canonical code of the company: older versions archived under other forms of it. */
async function latestOfEach(userId: number): Promise<Map<string, number>> {
  const rows = await getDatabase().all<{ cif: string; latest: number }>(
    'SELECT cif, MAX(id) AS latest FROM efactura_invoices WHERE user_id = ? GROUP BY cif',
    [userId],
  );
  const found = new Map<string, number>();
  for (const { cif, latest } of rows) {
    const code = firmCode(cif);
    found.set(code, Math.max(latest, found.get(code) ?? 0));
  }
  return found;
}

const comparable = (file: ImportRow) => (holds(file, 'documents') ? ofPeriod(file) : null);

function ofPeriod(file: ImportRow): FileToCompare | null {
  if (!file.cui) return null;
  const { period_start, period_start_year, period_end, period_end_year } = file;
  if (!period_start || !period_start_year || !period_end || !period_end_year) return null;
  const monthAfter = new Date(Date.UTC(period_end_year, period_end)).toISOString().slice(0, 10);
  return {
    id: file.id,
    userId: file.user_id,
    code: firmCode(file.cui),
    start: `${period_start_year}-${String(period_start).padStart(2, '0')}-01`,
    end: addDays(monthAfter, -1),
    isSegment: (file.total_segments ?? 1) > 1,
  };
}
