/*
 * Serves the watching of partners, the gazette and court files, and the checking of many companies
 * in one request. Long checks run inside a single request, so they raise the client's limit from
 * 120 to 600 seconds. The reply of a bulk check is handed back by the caller for the export, which
 * turns it into a workbook.
 */
import type { BulkCheckRoutes, BulkCheckReply, BulkEntry } from '../../../contract/bulkCheck.ts';
import type { FollowedDosarRoutes } from '../../../contract/courts.ts';
import type { GazetteRoutes } from '../../../contract/gazette.ts';
import type { AutoWatchSettings, MonitoringRoutes } from '../../../contract/monitoring.ts';
import { requestsTo, seconds, type Id } from './requests.ts';

const { request, saveDocument } = requestsTo<
  MonitoringRoutes & GazetteRoutes & FollowedDosarRoutes & BulkCheckRoutes
>();

/** Watched partners, the gazette and checks of many companies at once. */
export const monitoring = {
  getMonitorizare: () => request('GET /monitorizare'),
  addMonitorizare: (cui: string, nota: string) => request('POST /monitorizare', { body: { cui, nota } }),
  // The tax authority is asked about a hundred partners a second.
  checkMonitorizare: () => request('POST /monitorizare/check', seconds(600)),
  updateMonitorizare: (id: Id, nota: string) => request('PUT /monitorizare/:id', { id, body: { nota } }),
  deleteMonitorizare: (id: Id) => request('DELETE /monitorizare/:id', { id }),
  getAutoWatch: () => request('GET /monitorizare/auto-settings'),
  saveAutoWatch: (settings: AutoWatchSettings) =>
    request('POST /monitorizare/auto-settings', { body: settings }),
  runAutoWatch: (settings: AutoWatchSettings) =>
    request('POST /monitorizare/auto-add', { body: settings, ...seconds(600) }),
  getMoPublicatii: () => request('GET /mo/publicatii'),
  // A `limit` of 0 does reach the server, as it stands in the body and is not filtered.
  runMoCheck: (date: string, limit = 0) => request('POST /mo/run', { body: { date, limit } }),
  markMoSeen: (id: Id) => request('POST /mo/publicatii/:id/seen', { id }),
  getFollowedDosare: () => request('GET /dosare-urmarite'),
  followDosar: (dosar: object) => request('POST /dosare-urmarite', { body: dosar }),
  // A followed file is named here by its number together with its institution, not by a row id;
  // both go in the query.
  unfollowDosar: (numar: string, institutie: string) =>
    request('DELETE /dosare-urmarite', { query: { numar, institutie } }),
  // The caller's `signal` can end the wait before the ten minutes are over.
  verificareBulk: (entries: BulkEntry[], fields: string[], signal?: AbortSignal) =>
    request('POST /verificare-bulk', { body: { entries, fields }, ...seconds(600), signal }),
  // `alsoTexts` must be spread after the row: its undefined values then replace the row's two
  // lists, and JSON leaves undefined keys out. The caller's rows stay unchanged, as each is copied
  // first.
  verificareBulkExport: ({ results, errors }: Pick<BulkCheckReply, 'results' | 'errors'>, fields: string[]) =>
    saveDocument('POST /verificare-bulk/export', {
      body: { results: results.map((row) => ({ ...row, ...alsoTexts })), errors, fields },
    }),
};

/** Left out of what goes back for a workbook, which has them as texts. */
const alsoTexts = { caen_autorizate_list: undefined, reprezentanti_list: undefined };
