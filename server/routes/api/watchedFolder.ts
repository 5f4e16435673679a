/*
 * Lets a signed-in user name one folder, switch its watching on or off, start a scan and see how
 * things stand. The settings live in the user's watch_config row, which saveConfig writes and
 * readConfig reads for the other handlers. The scan and the folder's present state come from the
 * intake service. The route table does not apply watchGuard, so the guard works only where it is
 * mounted ahead of these routes.
 */
import type { NextFunction, Request, Response } from 'express';
import type { WatchConfig, WatchScanSummary, WatchedFolderRoutes } from '../../../contract/watchedFolder.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { runFolderScan, stateOfFolder } from '../../services/intake/watchedFolder.ts';
import { isoTime } from '../../utils/clock.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { withoutTimeout } from '../frame/uploads.ts';

/** The folder whose new files are imported by themselves. */
export const watchedFolderRoutes = routesOf<WatchedFolderRoutes>({
  'GET /watch/config': showConfig,
  'PUT /watch/config': saveConfig,
  'POST /watch/run': [withoutTimeout, failingAs('Watch Run Error', runScan)],
  'GET /watch/status': showStatus,
});

/** On the web service a scan would read the server's own disk. */
export function watchGuard(_request: Request, _response: Response, next: NextFunction): void {
  if (!settings.desktop && !settings.watchLocal) {
    throw new Refusal(403, 'Monitorizarea folderului este disponibilă doar în aplicația desktop.');
  }
  next();
}

async function showConfig(request: RequestTo<'GET /watch/config'>) {
  const { folder, enabled, last_run_at } = await readConfig(signedInUser(request).id);
  return { folder, enabled, last_run_at };
}

/**
 * Tries an UPDATE first and inserts when it touched nothing. Both statements share one values
 * array, so user_id must stay last in the INSERT's column list, as it is in the UPDATE.
 */
async function saveConfig(request: RequestTo<'PUT /watch/config'>) {
  const { folder, enabled } = fieldsOf(request);
  const config: WatchConfig = { folder: textOf(folder).trim(), enabled: Boolean(enabled) };
  const userId = signedInUser(request).id;
  const values = [config.folder, config.enabled ? 1 : 0, isoTime(), userId];
  const db = getDatabase();
  const { changes } = await db.run(
    'UPDATE watch_config SET folder = ?, enabled = ?, updated_at = ? WHERE user_id = ?',
    values,
  );
  if (changes === 0) {
    await db.run(
      'INSERT INTO watch_config (folder, enabled, updated_at, user_id) VALUES (?, ?, ?, ?)',
      values,
    );
  }
  return config;
}

/** The client's timer asks with `auto`; only a switched-on folder is scanned for it. */
async function runScan(request: RequestTo<'POST /watch/run'>) {
  const userId = signedInUser(request).id;
  if (request.query.auto) {
    const { folder, enabled } = await readConfig(userId);
    // A run without `auto` skips this check and goes straight to the scan, even when watching is
    // switched off.
    if (!enabled || folder === '') return { skipped: true, reason: 'disabled' } as const;
  }
  return runFolderScan(userId);
}

async function showStatus(request: RequestTo<'GET /watch/status'>) {
  const userId = signedInUser(request).id;
  // The raw summary text is taken out here so that the reply carries only its parsed form.
  const { last_summary, ...config } = await readConfig(userId);
  const state = await stateOfFolder(userId, config.folder);
  return { ...config, lastSummary: parseSummary(last_summary), ...state };
}

/**
 * A user without a row gets the same answer as one who never chose a folder: an empty path,
 * switched off, no last run.
 */
async function readConfig(userId: number) {
  const row = await getDatabase().get<{
    folder: string | null;
    enabled: number;
    last_run_at: string | null;
    last_summary: string | null;
  }>('SELECT folder, enabled, last_run_at, last_summary FROM watch_config WHERE user_id = ?', [userId]);
  return {
    folder: row?.folder ?? '',
    enabled: row?.enabled === 1,
    last_run_at: row?.last_run_at ?? null,
    last_summary: row?.last_summary ?? null,
  };
}

/**
 * Text that is not valid JSON gives null, so a damaged summary does not fail the status request.
 * The default comes before the spread, so a stored `copying` list replaces the empty one.
 */
function parseSummary(text: string | null): WatchScanSummary | null {
  try {
    // One of an earlier version names none.
    return text === null ? null : { copying: [], ...(JSON.parse(text) as Omit<WatchScanSummary, 'copying'>) };
  } catch {
    return null;
  }
}
