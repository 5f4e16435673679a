import { createHash } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { monthsOfFile, monthsText, type FilePeriod } from '../../../contract/declaredMonths.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { CompanionResult, DeclarationType } from '../../../contract/uploads.ts';
import type {
  WaitingFile,
  WatchedGroup,
  WatchScanSummary,
  WatchSkipped,
  WatchStatus,
} from '../../../contract/watchedFolder.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { codeOf, isPassing, messageOf, toldMessage } from '../../utils/errors.ts';
import { singleRuns } from '../../base/work/singleRuns.ts';
import { compareWithImport, type Companion } from './companions.ts';
import { isSamePart } from '../books/index.ts';
import { isKept, isStored } from '../books/record.ts';
import {
  auditFileFor,
  auditFilesFor,
  lackOfAuditFile,
  unreadAuditFile,
} from '../declarations/compared/auditFiles.ts';
import {
  classifyDeclaration,
  type ClassifiedDeclaration,
} from '../declarations/uploaded/declarationClassifier.ts';
import { xmlPieces } from '../../base/files/pdfXmlExtractor.ts';
import { clearFailedRuns, createImport, runImport } from './uploadPipeline.ts';

/** A file that has not stayed as it is for this long may still be being copied. */
const WATCH_STABLE_MS = 15_000;

/**
 * Imports what is new in the user's folder: every audit file with the declarations of its company and
 * period. The ledger remembers every file, so that nothing is done twice. One scan per user and folder at a time:
 * whoever asks meanwhile gets the running scan's answer.
 */
export async function runFolderScan(userId: number): Promise<WatchScanSummary | WatchSkipped> {
  const config = await getDatabase().get<{ folder: string | null }>(
    'SELECT folder FROM watch_config WHERE user_id = ?',
    [userId],
  );
  const folder = config?.folder;
  if (!folder) return { skipped: true, reason: 'no_folder' };
  isLeaving = false;
  return scans.run(`${userId} ${folder}`, () => scan(userId, folder));
}

const scans = singleRuns<WatchScanSummary | WatchSkipped>();

/** The running scans end after the file that they are at; the next ones go on from there. */
export async function endScans(): Promise<void> {
  isLeaving = true;
  await scans.allEnded();
}

let isLeaving = false;

/** What keeps the folder from being read, and what became of those of its files that are not verified. */
export async function stateOfFolder(
  userId: number,
  folder: string,
): Promise<Pick<WatchStatus, 'problem' | 'pending' | 'failed'>> {
  const names = folder ? await namesIn(folder, 5_000) : [];
  const problem = 'skipped' in names ? names : null;
  const there = 'skipped' in names ? null : new Set(names.map((name) => join(folder, name)));
  const rows = await getDatabase().all<WaitingFile & { file_path: string }>(
    `SELECT file_path, file_name, tip, cui, perioada, message FROM watch_files
     WHERE user_id = ? AND status IN ('pending', 'error') ORDER BY id DESC`,
    [userId],
  );
  // The ledger keeps files that the user has taken away.
  const left = rows.filter(({ file_path }) => !there || there.has(file_path));
  return {
    problem,
    pending: left
      .filter(({ message }) => message === noAuditFile)
      .map(({ file_name, tip, cui, perioada, message }) => ({ file_name, tip, cui, perioada, message })),
    failed: left
      .filter(({ message }) => message !== noAuditFile)
      .map(({ file_name: file, message: error }) => ({ file, error })),
  };
}

/** What a declaration waits for, unless its audit file is there and lacks something. */
const noAuditFile = 'Lipsește declarația SAF-T (D406) pentru această perioadă';

interface WatchedFile extends ClassifiedDeclaration {
  tip: DeclarationType;
  path: string;
  hash: string;
  fingerprint: string;
}

async function scan(userId: number, folder: string): Promise<WatchScanSummary | WatchSkipped> {
  const names = await namesIn(folder, 30_000);
  if ('skipped' in names) return names;

  const errors: WatchScanSummary['errors'] = [];
  const { written, copying } = await findNewFiles(userId, folder, names);
  const files = await withoutCopies(userId, await readDeclarations(userId, written, errors));
  const companions = files.filter(isCompanion);
  const matched = new Set<WatchedFile>();
  const processed: WatchedGroup[] = [];
  for (const saft of files.filter(({ tip }) => tip === 'SAF-T')) {
    if (isLeaving) break;
    try {
      const standing = await importInPlace(userId, saft);
      // Of one that its user has deleted, the file may come again.
      if ((standing || saft.luna === null) && (await isKnownDeclaration(userId, saft.hash))) {
        const import_id = standing?.file_path === saft.path ? standing.id : undefined;
        await recordWatchFile(userId, saft, { status: 'processed', import_id, message: 'Deja verificat' });
        continue;
      }
      if (standing) await refuseOutdated(userId, saft, standing);
      const group = companions.filter((companion) => belongsTo(companion, saft));
      for (const companion of group) matched.add(companion);
      const result = await processSaftGroupLocal(userId, saft, group);
      const { import_id, verificari } = result;
      const message = `${verificari.erori} erori, ${verificari.avertismente} avertismente`;
      await recordWatchFile(userId, saft, { status: 'processed', import_id, message });
      for (const companion of group) await recordCompared(userId, companion, result, errors);
      processed.push(result);
    } catch (error) {
      console.error('[Watch Import Error]', messageOf(error));
      const message = toldMessage(error);
      errors.push({ file: saft.originalName, error: message });
      if (!isPassing(error)) await recordWatchFile(userId, saft, { status: 'error', message });
    }
  }

  const pending: WatchScanSummary['pending'] = [];
  for (const companion of companions.filter((one) => !matched.has(one))) {
    if (isLeaving) break;
    const { tip, originalName: file } = companion;
    try {
      const late = await compareLate(userId, companion);
      if (late) {
        await recordCompared(userId, companion, late, errors);
        const group = processed.find(({ import_id }) => import_id === late.import_id);
        if (group) group.declaratii.push(...late.declaratii);
        else processed.push(late);
        continue;
      }
      const message = (await lackOfAuditFile(userId, companion)) ?? noAuditFile;
      await recordWatchFile(userId, companion, { status: 'pending', message });
      pending.push({ tip, cui: cuiCanonic(companion.cui), perioada: periodKey(companion), file });
    } catch (error) {
      console.error('[Watch Import Error]', messageOf(error));
      errors.push({ file, error: toldMessage(error) });
    }
  }

  const summary: WatchScanSummary = {
    runAt: isoTime(),
    processedCount: processed.length,
    pendingCount: pending.length,
    errorCount: errors.length,
    processed,
    pending,
    errors,
    copying,
  };
  await rememberScan(userId, summary);
  return summary;
}

/** A full disk, which the summary may tell of, takes no summary either. */
async function rememberScan(userId: number, summary: WatchScanSummary): Promise<void> {
  try {
    const values = [summary.runAt, JSON.stringify(summary), userId];
    await getDatabase().run(
      'UPDATE watch_config SET last_run_at = ?, last_summary = ? WHERE user_id = ?',
      values,
    );
  } catch (error) {
    console.error('[Watch]', messageOf(error));
  }
}

/**
 * A network folder may never answer, and each question to it holds one of the few threads that read files: so there is
 * one at a time.
 */
async function namesIn(folder: string, patience: number): Promise<string[] | WatchSkipped> {
  try {
    const names = await Promise.race([
      listings.run(folder, () => readdir(folder)),
      delay(patience, null, { ref: false }),
    ]);
    return names ?? { skipped: true, reason: 'no_answer', folder };
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return { skipped: true, reason: 'folder_missing', folder };
    return { skipped: true, reason: 'read_error', error: toldMessage(error) };
  }
}

const listings = singleRuns<string[]>();

interface FoundFile extends Pick<WatchedFile, 'originalName' | 'path' | 'fingerprint'> {
  changed: number;
}

/** The files that are new or changed, the newest last, and the names of those that are still being written. */
async function findNewFiles(userId: number, folder: string, names: string[]) {
  const now = Date.now();
  const ledger = await getDatabase().all<{ file_path: string; fingerprint: string }>(
    `SELECT file_path, fingerprint FROM watch_files
     WHERE user_id = ? AND status IN ('processed', 'ignored', 'error')`,
    [userId],
  );
  const settled = new Map(ledger.map((row) => [row.file_path, row.fingerprint]));
  const seenBefore = recentFiles.get(`${userId} ${folder}`);
  const seen: SeenFiles = new Map();
  recentFiles.set(`${userId} ${folder}`, seen);

  const written: FoundFile[] = [];
  const copying: string[] = [];
  for (const originalName of names.filter((name) => /\.(xml|pdf)$/i.test(name))) {
    const path = join(folder, originalName);
    const state = await stat(path).catch(() => null);
    if (!state?.isFile()) continue;
    const fingerprint = `${state.size}:${Math.round(state.mtimeMs)}`;
    if (settled.get(path) === fingerprint) continue;
    let changed = state.mtimeMs;
    if (changed > now - WATCH_STABLE_MS) {
      const before = seenBefore?.get(path);
      const since = before?.fingerprint === fingerprint ? before.since : now;
      seen.set(path, { fingerprint, since });
      // A time to come tells nothing of when the file was written.
      changed = Math.min(changed, since);
    }
    if (changed > now - WATCH_STABLE_MS) copying.push(originalName);
    else written.push({ originalName, path, fingerprint, changed });
  }
  // Of two files of a month the later import stands: it must be that of the corrected one.
  written.sort((a, b) => a.changed - b.changed || a.originalName.localeCompare(b.originalName));
  return { written, copying };
}

type SeenFiles = Map<string, { fingerprint: string; since: number }>;

/** By user and folder: since when each file that changed lately, or bears a time to come, has been as it is. */
const recentFiles = new Map<string, SeenFiles>();

/** The declarations among the files, in their order. */
async function readDeclarations(
  userId: number,
  found: FoundFile[],
  errors: WatchScanSummary['errors'],
): Promise<WatchedFile[]> {
  const files: WatchedFile[] = [];
  for (const { originalName, path, fingerprint } of found) {
    const unknown = { path, originalName, fingerprint };
    try {
      const declaration = await classifyDeclaration(path, originalName);
      const { tip } = declaration;
      if (tip === null) {
        await recordWatchFile(userId, unknown, { status: 'ignored', message: 'Fișier neidentificat' });
        continue;
      }
      files.push(Object.assign(declaration, { tip, path, fingerprint, hash: await hashOf(path) }));
    } catch (error) {
      if (isPassing(error)) errors.push({ file: originalName, error: unreadable });
      else
        await recordWatchFile(userId, unknown, { status: 'ignored', message: 'Nu este o declarație validă' });
    }
  }
  return files;
}

const unreadable = 'Fișierul nu a putut fi citit. Se încearcă din nou la scanarea următoare.';

/** Of several files with the same declaration an XML file stays before a PDF form. */
async function withoutCopies(userId: number, files: WatchedFile[]): Promise<WatchedFile[]> {
  const kept = new Map<string, WatchedFile>();
  for (const file of files) {
    const earlier = kept.get(file.hash);
    const wins = !earlier || extname(file.originalName).toLowerCase() === '.xml';
    // Whichever stays, stands at the place of the newest.
    kept.delete(file.hash);
    kept.set(file.hash, wins ? file : earlier);
    const loser = wins ? earlier : file;
    if (loser) {
      const message = 'Duplicat (aceeași declarație)';
      await recordWatchFile(userId, loser, { status: 'ignored', message });
    }
  }
  return [...kept.values()];
}

function isCompanion(file: WatchedFile): file is WatchedFile & Companion {
  return file.tip !== 'SAF-T';
}

function belongsTo(companion: Companion, saft: WatchedFile): boolean {
  return auditFilesFor(companion, [unreadAuditFile(saft)]).length > 0;
}

/** The import whose place that of an audit file would take: of the same company, months and part. */
async function importInPlace(userId: number, saft: WatchedFile): Promise<ImportRow | null> {
  const own = unreadAuditFile(saft);
  const files = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND period_end = ? AND period_end_year = ?
       AND ${isStored} AND ${isKept} ORDER BY id DESC`,
    [userId, own.period_end, own.period_end_year],
  );
  const isSameFirm = ({ cui }: ImportRow) => cuiCanonic(cui) === cuiCanonic(saft.cui);
  const isSameBooks = (file: ImportRow) => isSamePart(file, own) && periodOf(file) === periodOf(own);
  return files.find((file) => isSameFirm(file) && isSameBooks(file)) ?? null;
}

/**
 * Of two files of a month the one that was changed last stands, also when the older one comes later. An import that was
 * not made from this folder tells no such time: any file of the folder takes its place.
 */
async function refuseOutdated(userId: number, saft: WatchedFile, standing: ImportRow): Promise<void> {
  const source = await getDatabase().get<{
    file_name: string;
    file_path: string;
    fingerprint: string;
    seen_at: string;
  }>(
    `SELECT file_name, file_path, fingerprint, seen_at FROM watch_files
     WHERE user_id = ? AND tip = 'SAF-T' AND import_id = ?`,
    [userId, standing.id],
  );
  // Whoever saves over a file means the new one.
  if (!source || source.file_path === saft.path) return;
  // One with a time to come was written before it was read.
  const changed = Math.min(changedAt(source.fingerprint), Date.parse(source.seen_at));
  if (changed <= changedAt(saft.fingerprint)) return;
  throw new Error(
    `Pentru ${periodOf(standing)} s-a verificat deja ${source.file_name}, modificat mai târziu. Dacă fișierul mai vechi este ` +
      'cel bun, încărcați-l la „Verifică o declarație SAF-T”.',
  );
}

const changedAt = (fingerprint: string) => Number(fingerprint.split(':')[1]);

/** "3/2025", or "1/2025 – 3/2025". */
function periodOf(file: FilePeriod): string {
  const months = monthsOfFile(file);
  return months ? monthsText(months) : '';
}

async function isKnownDeclaration(userId: number, hash: string): Promise<boolean> {
  const known = await getDatabase().get(
    "SELECT id FROM watch_files WHERE user_id = ? AND hash = ? AND status = 'processed'",
    [userId, hash],
  );
  return known !== null;
}

/** Like an upload of several files, but from the user's own files, which stay where they are. */
async function processSaftGroupLocal(
  userId: number,
  saft: WatchedFile,
  companions: Companion[],
): Promise<WatchedGroup> {
  await clearFailedRuns(userId, saft.path);
  const job = await createImport(userId, saft.originalName, saft.path, companions, saft);
  const outcome = await runImport(job, { onProgress: () => undefined, imported: '', verifying: '' });
  const { cui, company_name, perioada, header_comment, segment_index, total_segments } = outcome.import;
  return {
    cui,
    denumire: company_name,
    perioada,
    header_comment,
    segment_index,
    total_segments,
    import_id: job.importId,
    replaced: outcome.replaced,
    verificari: outcome.verificari,
    declaratii: outcome.declaratii.map(toldResult),
  };
}

/** A declaration that came after its audit file was checked; null while there is no such file. */
async function compareLate(userId: number, companion: Companion): Promise<WatchedGroup | null> {
  const file = await auditFileFor(userId, companion);
  // One that is still being checked may yet go.
  if (file?.status !== 'verified' || file.unfinished) return null;
  const result = await compareWithImport(companion, { userId, importId: file.id, time: isoTime() });
  const { errors_count: erori, warnings_count: avertismente, ok_count: ok } = file;
  return {
    cui: file.cui,
    denumire: file.company_name,
    perioada: file.perioada,
    header_comment: file.header_comment,
    segment_index: file.segment_index,
    total_segments: file.total_segments,
    import_id: file.id,
    replaced: false,
    verificari: { total: erori + avertismente + ok, erori, avertismente, ok },
    declaratii: [toldResult(result)],
  };
}

function toldResult({
  tip,
  file,
  summary,
  error,
  isPassing,
}: CompanionResult): WatchedGroup['declaratii'][number] {
  return error === undefined ? { tip, file, summary } : { tip, file, error, isPassing };
}

/** One that could not be read or compared is told among the errors. */
async function recordCompared(
  userId: number,
  companion: WatchedFile,
  { import_id, declaratii }: WatchedGroup,
  errors: WatchScanSummary['errors'],
): Promise<void> {
  const own = declaratii.find(({ file }) => file === companion.originalName);
  const error = own?.error ?? (own?.summary ? undefined : 'Compararea cu SAF-T nu a reușit.');
  if (error === undefined) {
    await recordWatchFile(userId, companion, { status: 'processed', import_id, message: 'Corelat cu SAF-T' });
    return;
  }
  const lack = own?.error === undefined ? await lackOfAuditFile(userId, companion) : null;
  errors.push({ file: companion.originalName, error: lack ?? error });
  if (own?.isPassing) return;
  // A better audit file may come.
  if (lack) await recordWatchFile(userId, companion, { status: 'pending', message: lack });
  else await recordWatchFile(userId, companion, { status: 'error', import_id, message: error });
}

interface LedgerEntry {
  status: 'processed' | 'ignored' | 'error' | 'pending';
  message: string;
  import_id?: number;
}

/** The ledger's one row for a file; what could not be identified has neither type nor hash. */
async function recordWatchFile(
  userId: number,
  file: Pick<WatchedFile, 'path' | 'originalName' | 'fingerprint'> & Partial<WatchedFile>,
  { status, message, import_id }: LedgerEntry,
): Promise<void> {
  const db = getDatabase();
  // Paths differ by letter case alone on some systems, which MySQL would not see.
  const earlier = await db.all<{ id: number; file_path: string }>(
    'SELECT id, file_path FROM watch_files WHERE user_id = ? AND file_path = ?',
    [userId, file.path],
  );
  const now = isoTime();
  const identified = file.tip !== undefined;
  await db.runTransaction(async (transaction) => {
    for (const { id, file_path } of earlier) {
      if (file_path === file.path) await transaction.run('DELETE FROM watch_files WHERE id = ?', [id]);
    }
    await transaction.run(
      `INSERT INTO watch_files (user_id, hash, file_path, file_name, tip, cui, perioada, status, import_id,
         fingerprint, message, seen_at, processed_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        userId,
        file.hash ?? null,
        file.path,
        file.originalName,
        file.tip ?? null,
        identified ? cuiCanonic(file.cui) : null,
        identified ? periodKey(file) : null,
        status,
        import_id ?? null,
        file.fingerprint,
        message,
        now,
        status === 'processed' ? now : null,
      ],
    );
  });
}

/** "2025-03"; a D390 may name its year alone. */
function periodKey({ tip, an, luna }: Partial<Pick<WatchedFile, 'tip' | 'an' | 'luna'>>): string {
  return tip === 'D390' && !luna ? `${an ?? ''}` : `${an ?? ''}-${String(luna ?? 0).padStart(2, '0')}`;
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of xmlPieces(path)) hash.update(piece);
  return hash.digest('hex');
}
