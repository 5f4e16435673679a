import type { AnafMirrorStats, AnafSyncRun } from '../../../../contract/tradeRegisterAdmin.ts';
import { asLongRun, noteFailure, outsidePause } from '../../../base/outside/outsideService.ts';
import type { Database, Value } from '../../../config/database.ts';
import { settings } from '../../../config/settings.ts';
import { databaseTime, isoFromDatabase, romanianDate } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { askInSlices } from '../anafService.ts';
import { getMeta } from '../onrc/meta.ts';
import { ensureAnafTables, upsertBatch } from './mirror.ts';
import { getSyncSettings, isWithinWindow, minutesUntilWindowEnd } from './schedule.ts';

export interface SyncOptions {
  /** Codes in one call. */
  batchSize: number;
  /** The pause after each call. */
  delayMs: number;
  maxBatches: number;
  maxMinutes: number;
  /** A mirrored code is asked about again after this many days. */
  refreshDays: number;
}

interface SyncCounters {
  batches: number;
  cuisQueried: number;
  found: number;
  notFound: number;
  errors: number;
}

export interface SyncSummary extends SyncCounters {
  runId: number;
  status: 'done' | 'aborted' | 'error';
  note: string | null;
}

let running = false;

/** What the clock does every quarter of an hour: inside the window it runs until the window closes. */
export async function syncInWindow(now = new Date()): Promise<void> {
  const { enabled, startHour, endHour } = await getSyncSettings();
  if (!enabled || !isWithinWindow(now, startHour, endHour)) return;
  const maxMinutes = minutesUntilWindowEnd(now, endHour);
  if (maxMinutes <= 0) return;
  const summary = await runNightlySync({ maxMinutes });
  if (!('skipped' in summary)) console.log('[Cron] ANAF sync tick finished:', JSON.stringify(summary));
}

/**
 * Asks the service about the register's codes, those never asked about first, then the stalest. Three failed
 * calls in a row end the run. One run at a time.
 */
export async function runNightlySync(
  options: Partial<SyncOptions> = {},
): Promise<SyncSummary | { skipped: true; reason: 'already-running' }> {
  if (running) return { skipped: true, reason: 'already-running' };
  running = true;
  try {
    const db = await ensureAnafTables();
    const { lastInsertRowid: runId } = await db.run(
      "INSERT INTO anaf_sync_runs (started_at, status) VALUES (?, 'running')",
      [databaseTime()],
    );
    const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
    const summary = await asLongRun(() => walk(db, runId, { ...settings.anafSync, ...given }));
    console.log(`[ANAF Sync] run #${runId}`, summary.status, JSON.stringify(summary));
    return summary;
  } finally {
    running = false;
  }
}

async function walk(db: Database, runId: number, options: SyncOptions): Promise<SyncSummary> {
  const run: SyncSummary = {
    runId,
    status: 'done',
    note: null,
    batches: 0,
    cuisQueried: 0,
    found: 0,
    notFound: 0,
    errors: 0,
  };
  const end = (status: SyncSummary['status'], note: string) => Object.assign(run, { status, note });
  const started = Date.now();
  const today = romanianDate();
  const codes = pendingCodes(options.refreshDays);
  let failures = 0;
  try {
    for (let call = 0; call < options.maxBatches; call += 1) {
      if (Date.now() - started >= options.maxMinutes * 60_000) return end('aborted', 'time-budget reached');
      let batch: string[];
      try {
        batch = await codes.next(options.batchSize);
      } catch (error) {
        run.errors += 1;
        return end('error', `getPendingCuis: ${messageOf(error)}`);
      }
      if (batch.length === 0) return end('done', 'all CUIs up to date');
      try {
        const counts = await upsertBatch(batch, await askInSlices(batch, today), today);
        codes.done(batch);
        run.batches += 1;
        run.cuisQueried += batch.length;
        run.found += counts.found;
        run.notFound += counts.notFound;
        failures = 0;
      } catch (error) {
        noteFailure('[ANAF Sync] batch error:', error);
        run.errors += 1;
        failures += 1;
        if (failures === 3) return end('aborted', `ANAF indisponibil (${messageOf(error)})`);
      }
      // A crash leaves a record that is worth reading.
      if (run.batches % 10 === 0) await record(db, run, 'running');
      await outsidePause(options.delayMs);
    }
    return run;
  } finally {
    await record(db, run, run.status, databaseTime());
  }
}

/** The record of a run never stops it. */
async function record(db: Database, run: SyncSummary, status: string, finished: string | null = null) {
  const { runId, batches, cuisQueried, found, notFound, errors, note } = run;
  try {
    await db.run(
      `UPDATE anaf_sync_runs SET batches = ?, cuis_queried = ?, found = ?, not_found = ?, errors = ?, status = ?,
       note = ?, finished_at = ? WHERE id = ?`,
      [batches, cuisQueried, found, notFound, errors, status, note?.slice(0, 500) ?? null, finished, runId],
    );
  } catch (error) {
    console.error('[ANAF Sync]', messageOf(error));
  }
}

/**
 * Codes to ask about next, some thousand at a time. Those of a failed call come again; those that an answer left out
 * keep their old row, and wait for the next run.
 */
function pendingCodes(refreshDays: number) {
  const atOnce = 5000;
  let waiting: string[] = [];
  let last = '';
  let stale: Stale = { cui: 0, synced_at: null };
  return {
    async next(count: number): Promise<string[]> {
      if (waiting.length === 0) {
        const fresh = await neverMirrored(last, atOnce);
        last = fresh.at(-1) ?? last;
        waiting = fresh;
        if (fresh.length === 0) {
          const rows = await stalest(atOnce, refreshDays, stale);
          stale = rows.at(-1) ?? stale;
          waiting = rows.map(({ cui }) => String(cui));
        }
      }
      return waiting.slice(0, count);
    },
    done(batch: string[]): void {
      waiting = waiting.slice(batch.length);
    },
  };
}

/** At most so many codes, those never asked about first. */
export async function getPendingCuis(limit: number, refreshDays: number): Promise<string[]> {
  const fresh = await neverMirrored('', limit);
  if (fresh.length >= limit) return fresh;
  const stale = await stalest(limit - fresh.length, refreshDays);
  return [...fresh, ...stale.map(({ cui }) => String(cui))];
}

/** Codes of the register above the given one, in its order. What cannot be a code would never leave this list. */
async function neverMirrored(above: string, limit: number): Promise<string[]> {
  const db = await ensureAnafTables();
  const rows = await db.all<{ cui: string }>(
    `SELECT DISTINCT f.cui FROM onrc_firme f
     LEFT JOIN anaf_companii a ON a.cui = CAST(f.cui AS UNSIGNED)
     WHERE f.cui > ? AND f.cui REGEXP '^[0-9]{2,10}$' AND f.cui REGEXP '[1-9]' AND a.cui IS NULL
     ORDER BY f.cui LIMIT ${Math.trunc(limit)}`,
    [above],
  );
  return rows.map(({ cui }) => cui);
}

interface Stale {
  cui: number;
  synced_at: string | null;
}

/**
 * Those after the given one in their order, without the codes of one digit, which the register pads with zeros: nobody
 * answers for them.
 */
async function stalest(
  limit: number,
  refreshDays: number,
  after: Stale = { cui: 0, synced_at: null },
): Promise<Stale[]> {
  const db = await ensureAnafTables();
  const before = databaseTime(new Date(Date.now() - refreshDays * 86_400_000));
  const read = (condition: string, values: Value[], most: number) =>
    db.all<Stale>(
      `SELECT cui, synced_at FROM anaf_companii WHERE cui > 9 AND ${condition}
       ORDER BY synced_at, cui LIMIT ${Math.trunc(most)}`,
      values,
    );
  const { cui, synced_at } = after;
  const unknown = synced_at === null ? await read('synced_at IS NULL AND cui > ?', [cui], limit) : [];
  if (unknown.length === limit) return unknown;
  const known = await read(
    'synced_at >= ? AND synced_at < ? AND (synced_at > ? OR cui > ?)',
    [synced_at ?? '1970-01-01', before, synced_at ?? '1970-01-01', synced_at === null ? 0 : cui],
    limit - unknown.length,
  );
  return [...unknown, ...known];
}

/** Millions, which only a new load changes: they are counted once for each. */
async function codesInRegister(db: Database): Promise<number> {
  const load = (await getMeta())?.imported_at;
  if (load && counted.load === load) return counted.codes;
  const register = await db.get<{ total: number }>(
    "SELECT COUNT(DISTINCT cui) AS total FROM onrc_firme WHERE cui REGEXP '^[0-9]+$'",
  );
  counted = { load, codes: register?.total ?? 0 };
  return counted.codes;
}

let counted: { load?: string | undefined; codes: number } = { codes: 0 };

/** What the mirror covers, and the last runs. */
export async function getSyncStats(): Promise<AnafMirrorStats> {
  const db = await ensureAnafTables();
  // Each from an index of its own: whatever reads the rows reads all answers of the service.
  const cached = await db.get<{ total: number; found: number; last: string | null }>(
    `SELECT COUNT(*) AS total, (SELECT COUNT(*) FROM anaf_companii WHERE found = 1) AS found,
       (SELECT MAX(synced_at) FROM anaf_companii) AS last FROM anaf_companii`,
  );
  const runs = await db.all<AnafSyncRun>('SELECT * FROM anaf_sync_runs ORDER BY id DESC LIMIT 10');
  const total = cached?.total ?? 0;
  const found = cached?.found ?? 0;
  return {
    cached_total: total,
    cached_found: found,
    cached_not_found: total - found,
    last_sync: cached?.last ? isoFromDatabase(cached.last) : null,
    onrc_total_cui: await codesInRegister(db),
    is_running: running,
    recent_runs: runs.map((run) => ({
      ...run,
      started_at: isoFromDatabase(run.started_at),
      finished_at: run.finished_at && isoFromDatabase(run.finished_at),
    })),
  };
}
