import { cleanCompanyCui, cuiCanonic } from '../../../contract/companyCodes.ts';
import type { DeclarationHead } from '../../../contract/declarationHead.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { ResultCounts } from '../../../contract/results.ts';
import type { CompanionResult, ImportStats, OnProgress } from '../../../contract/uploads.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { neverEnding } from '../../utils/memory.ts';
import { readingFile, Refusal } from '../../utils/refusal.ts';
import { asOwnRun } from '../../base/outside/outsideService.ts';
import { importPlaces } from '../../base/work/places.ts';
import { singleRuns } from '../../base/work/singleRuns.ts';
import { tryLater } from '../../base/work/laterTries.ts';
import { processCompanion, type Companion, type CompanionOwner } from './companions.ts';
import { addEInvoices, compareEarlier } from './efacturaChecks.ts';
import { checkImport, checkLaterMonths, countStored } from './importChecks.ts';
import { deleteImport, deleteSurely, isDeleted, markDeleted, replacing } from './importDeletion.ts';
import { isSamePart } from '../books/index.ts';
import {
  compareWithSuccessor,
  countErrors,
  keepComparisons,
} from '../declarations/compared/storedComparisons.ts';
import { switchFirm } from '../efactura/synchronisation.ts';
import { findImport } from '../books/record.ts';
import { importSaftData } from './saftImporter/index.ts';
import { refuseLongPeriod } from './saftImporter/longLists.ts';

/** An audit file that has its row in `imports` and waits to be read. */
export interface ImportJob extends CompanionOwner {
  importId: number;
  filePath: string;
  companions: Companion[];
}

export interface ImportOutcome {
  import: ImportRow;
  stats: ImportStats;
  /** An older import of the same company and period has gone. */
  replaced: boolean;
  verificari: ResultCounts;
  declaratii: CompanionResult[];
  /** What failed beside the import, in a sentence for its user. */
  warning?: string;
}

/** What the user reads between the steps that importer and engine report themselves. */
export interface JobProgress {
  onProgress: OnProgress;
  imported: string;
  verifying: string;
  onWait?: (position: number) => void;
  /** Fetches the company's new e-invoices first; the file is held against those that are there in any case. */
  withEInvoices?: boolean;
}

/** What is known of its first page stands with it from the start: a stop could come before the header is read. */
export async function createImport(
  userId: number,
  filename: string,
  filePath: string,
  companions: Companion[] = [],
  head: DeclarationHead | null = null,
): Promise<ImportJob> {
  const time = isoTime();
  // Not a copy of the head: it would read the whole file, whose text stands behind one of its fields.
  const known =
    head?.tip === 'SAF-T' ? { cui: head.cui, denumire: head.denumire, ...periodOfHead(head) } : null;
  const { lastInsertRowid: importId } = await getDatabase().run(
    `INSERT INTO imports (filename, file_path, data_import, status, user_id, unfinished, unread_declarations,
       cui, company_name, perioada, period_start, period_start_year, period_end, period_end_year)
     VALUES (?, ?, ?, 'processing', ?, 'run', ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      ...[filename, filePath, time, userId, namesOf(companions)],
      cleanCompanyCui(known?.cui ?? '').slice(0, 20) || null,
      known?.denumire?.slice(0, 255) ?? null,
      ...(known?.period ?? [null, null, null, null, null]),
    ],
  );
  return { importId, filePath, userId, time, companions };
}

function periodOfHead({ periodStart: start, periodEnd: end }: DeclarationHead) {
  if (!start || !end) return null;
  const label = `${start.month}/${start.year} - ${end.month}/${end.year}`;
  return { period: [label, start.month, start.year, end.month, end.year] };
}

function namesOf(companions: Companion[]): string | null {
  return companions.map(({ tip, originalName }) => `${tip} ${originalName}`).join(', ') || null;
}

/**
 * The one way from a file to a verified import, whatever road it came by: import, checks, companions,
 * replacement of the older import. A run that fails leaves nothing of its import, and the older one whole.
 */
export function runImport(job: ImportJob, progress: JobProgress): Promise<ImportOutcome> {
  return importRuns.run(job.importId, async () => {
    try {
      // The request that brought the file may have ended, or its sender have gone: the registries are asked all the same.
      const work = () => importAndVerify(job, progress);
      return await asOwnRun(job.userId, () => importPlaces.use(work, { onWait: progress.onWait }));
    } catch (error) {
      throw (await discard(job.importId)) ? error : deleted();
    }
  });
}

const importRuns = singleRuns<ImportOutcome>();

/** Fulfilled when no import is under way or waits for its turn. */
export const importsEnded = importRuns.allEnded;

/**
 * A full disk lets nobody clear away the import that it has made fail. Before the file is tried again this must be
 * done, or every try would leave one more.
 */
export async function clearFailedRuns(userId: number, filePath: string): Promise<void> {
  const left = await getDatabase().all<{ id: number }>(
    `SELECT id FROM imports
     WHERE user_id = ? AND file_path = ? AND unfinished IS NOT NULL AND status <> 'verified'`,
    [userId, filePath],
  );
  for (const { id } of left) if (!importRuns.isRunning(id)) await deleteImport(id);
}

async function importAndVerify(job: ImportJob, progress: JobProgress): Promise<ImportOutcome> {
  const { importId } = job;
  const { onProgress } = progress;
  const stats = await readingFile(() => importSaftData(job.filePath, importId, onProgress));
  if (await hasNewerImport(importId)) {
    throw new Refusal(
      409,
      'Între timp a fost importat un fișier mai nou al aceleiași companii și perioade, care îl înlocuiește pe acesta',
    );
  }
  const file = await findImport(importId);
  if (!file) throw deleted();
  await refuseLongPeriod(file);
  onProgress('import_done', progress.imported);
  // Whoever sends a company's books keeps them again.
  await switchFirm(job.userId, file.cui ?? '', true);

  onProgress('verify_start', progress.verifying);
  await checkImport(importId, onProgress);
  const syncFirst = progress.withEInvoices ?? false;
  if (syncFirst) onProgress('efactura', 'Corelare cu e-Factura (SPV)...');
  const replaces = (await successions('newer.id = ?', importId)).find(isFinished)?.older_id;
  const warning = await addEInvoices(job.userId, importId, { syncFirst, replaces });

  const row = await findImport(importId);
  if (!row) throw deleted();

  const declaratii = await readCompanions(job, onProgress);
  // A run that ends for want of memory does so here at the latest, also where only a declaration's entry has told of it.
  await turnOfEventLoop();
  // Last, since a run that fails after this would leave the user with neither.
  const replaced = await neverEnding(() => replaceOlderImport(importId));
  if (isDeleted(importId)) throw deleted();
  const verificari = await countStored(importId);
  return { import: row, stats, replaced, verificari, declaratii, warning };
}

/** What is not read yet stands with the import: after a stop of the server nobody else could name it. */
async function readCompanions(job: ImportJob, onProgress: OnProgress): Promise<CompanionResult[]> {
  const results: CompanionResult[] = [];
  const unread = new Set(job.companions);
  for (const companion of job.companions) {
    onProgress(`decl_${companion.tip.toLowerCase()}`, `Procesare ${companion.tip}...`);
    const result = await processCompanion(companion, job);
    results.push(result);
    if (result.error !== undefined) continue;
    unread.delete(companion);
    await noteUnread(job.importId, [...unread]);
  }
  return results;
}

async function noteUnread(importId: number, companions: Companion[]): Promise<void> {
  try {
    const names = namesOf(companions);
    await getDatabase().run('UPDATE imports SET unread_declarations = ? WHERE id = ?', [names, importId]);
  } catch (error) {
    console.error('[Import]', messageOf(error));
  }
}

/** Answers whether the failed import was still there. */
async function discard(importId: number): Promise<boolean> {
  // While the database is away, nobody can tell.
  const kept = await Promise.resolve(findImport(importId)).catch(() => undefined);
  await deleteSurely(importId);
  return kept !== null;
}

/** The user has deleted the import meanwhile, which shows as one database failure or another. */
const deleted = () => new Refusal(409, 'Importul a fost șters în timpul procesării');

/**
 * The end of a run: the import takes the place of the latest finished one of its company and period, and of
 * every unfinished one that nobody works on. The new import stands by now, so a failure is no reason to lose
 * it: what it cuts off is done later. What the older one was compared with is compared with the new one first, and what
 * later months say of earlier ones is judged anew.
 */
export async function replaceOlderImport(importId: number): Promise<boolean> {
  try {
    await checkLaterMonths(importId);
    const older = await olderImports(importId);
    const kept: number[] = [];
    for (const id of older) kept.push(...(await compareWithSuccessor(id, importId)));
    for (const id of [importId, ...older]) await compareEarlier(id);
    // Whoever deletes the new import meanwhile wants to keep the older one.
    if (isDeleted(importId)) return false;
    replacing.add(importId);
    // All of it or nothing: done twice, it would take one more away.
    await getDatabase().runTransaction(async (transaction) => {
      await keepComparisons(transaction, kept, importId);
      for (const id of older) await markDeleted(transaction, id);
      await transaction.run("UPDATE imports SET unfinished = NULL WHERE id = ? AND unfinished = 'run'", [
        importId,
      ]);
    });
    if (kept.length > 0) await countErrors(importId);
    for (const id of older) await deleteSurely(id);
    return older.length > 0;
  } catch (error) {
    console.error('[Import]', messageOf(error));
    tryLater(`import ${importId}`, () => replaceOlderImport(importId));
    return false;
  } finally {
    replacing.delete(importId);
  }
}

/** Those that are to go; a run of one of them ends first. */
async function olderImports(importId: number): Promise<number[]> {
  const ofPeriod = (await successions('newer.id = ?', importId)).filter(
    // One that is being read finds out by itself that it has been overtaken.
    ({ older_id, older_status, older_unfinished }) =>
      older_unfinished !== 'deletion' && !(older_status === 'processing' && importRuns.isRunning(older_id)),
  );
  const latest = ofPeriod.find(isFinished);
  const running = ofPeriod.find(({ older_id }) => importRuns.isRunning(older_id));
  if (running) {
    await importPlaces.away(() => importRuns.ended(running.older_id));
    return olderImports(importId);
  }
  return ofPeriod.filter((older) => older === latest || !isFinished(older)).map(({ older_id }) => older_id);
}

/** One that overtook this import found nothing to replace as long as this one's company was not known. */
async function hasNewerImport(importId: number): Promise<boolean> {
  return (await successions('older.id = ?', importId)).length > 0;
}

interface Succession {
  older_id: number;
  older_status: string;
  older_unfinished: string | null;
  older_cui: string;
  newer_cui: string;
  older_comment: string | null;
  newer_comment: string | null;
  older_segment: number | null;
  newer_segment: number | null;
}

const isFinished = (older: Succession) => older.older_status === 'verified' && !older.older_unfinished;

/**
 * Only a verified import takes the place of an older one; whose month is not known is no other's successor,
 * nor is a file of stocks or assets, which has no journal, that of the month's books.
 */
async function successions(condition: string, importId: number): Promise<Succession[]> {
  const ofPeriod = await getDatabase().all<Succession>(
    `SELECT older.id AS older_id, older.status AS older_status, older.unfinished AS older_unfinished,
       older.cui AS older_cui, newer.cui AS newer_cui,
       older.header_comment AS older_comment, newer.header_comment AS newer_comment,
       older.segment_index AS older_segment, newer.segment_index AS newer_segment
     FROM imports newer JOIN imports older ON older.user_id = newer.user_id
       AND older.period_start = newer.period_start AND older.period_start_year = newer.period_start_year
       AND older.period_end = newer.period_end AND older.period_end_year = newer.period_end_year
     WHERE ${condition} AND newer.status = 'verified' AND newer.cui <> ''
       AND newer.period_end <> 0 AND newer.period_end_year <> 0
       AND (newer.total_journal_entries > 0 OR older.total_journal_entries = 0)
       AND older.id < newer.id AND (older.status <> 'processing' OR older.unfinished IS NOT NULL)
     ORDER BY older.data_import DESC, older.id DESC`,
    [importId],
  );
  return ofPeriod.filter(
    (pair) =>
      cuiCanonic(pair.older_cui) === cuiCanonic(pair.newer_cui) &&
      isSamePart(
        { header_comment: pair.older_comment, segment_index: pair.older_segment },
        { header_comment: pair.newer_comment, segment_index: pair.newer_segment },
      ),
  );
}
