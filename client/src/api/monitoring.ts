import type { FollowedDosarRoutes } from '../../../contract/courts.ts';
import type { BulkCheckRoutes, BulkCheckRow, BulkEntry } from '../../../contract/bulkCheck.ts';
import type { GazetteRoutes } from '../../../contract/gazette.ts';
import type { AutoWatchSettings, MonitoringRoutes } from '../../../contract/monitoring.ts';
import { saveDocument } from './download.ts';
import { get, post, put, remove, seconds, type Done, type Id } from './requests.ts';

/** Watched partners, the gazette and checks of many companies at once. */
export const monitoring = {
  getMonitorizare: () => get<MonitoringRoutes['GET /monitorizare']>('/monitorizare'),
  addMonitorizare: (cui: string, nota: string) =>
    post<MonitoringRoutes['POST /monitorizare']>('/monitorizare', { cui, nota }),
  // The tax authority is asked about a hundred partners a second.
  checkMonitorizare: () =>
    post<MonitoringRoutes['POST /monitorizare/check']>('/monitorizare/check', undefined, seconds(600)),
  updateMonitorizare: (id: Id, nota: string) =>
    put<MonitoringRoutes['PUT /monitorizare/:id']>(`/monitorizare/${id}`, { nota }),
  deleteMonitorizare: (id: Id) => remove<Done>(`/monitorizare/${id}`),
  getAutoWatch: () => get<MonitoringRoutes['GET /monitorizare/auto-settings']>('/monitorizare/auto-settings'),
  saveAutoWatch: (settings: AutoWatchSettings) => post<Done>('/monitorizare/auto-settings', settings),
  runAutoWatch: (settings: AutoWatchSettings) =>
    post<MonitoringRoutes['POST /monitorizare/auto-add']>('/monitorizare/auto-add', settings, seconds(600)),
  getMoPublicatii: () => get<GazetteRoutes['GET /mo/publicatii']>('/mo/publicatii'),
  runMoCheck: (date: string, limit = 0) => post<unknown>('/mo/run', { date, limit }),
  markMoSeen: (id: Id) => post<unknown>(`/mo/publicatii/${id}/seen`),
  getFollowedDosare: () => get<FollowedDosarRoutes['GET /dosare-urmarite']>('/dosare-urmarite'),
  followDosar: (dosar: object) =>
    post<FollowedDosarRoutes['POST /dosare-urmarite']>('/dosare-urmarite', dosar),
  unfollowDosar: (numar: string, institutie: string) =>
    remove<Done>('/dosare-urmarite', { params: { numar, institutie } }),
  verificareBulk: (entries: BulkEntry[], fields: string[], signal?: AbortSignal) =>
    post<BulkCheckRoutes['POST /verificare-bulk']>(
      '/verificare-bulk',
      { entries, fields },
      { ...seconds(600), signal },
    ),
  verificareBulkExport: (results: BulkCheckRow[], fields: string[]) =>
    saveDocument('/verificare-bulk/export', {}, { results, fields }),
};
