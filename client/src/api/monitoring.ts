import type { GazetteRoutes } from '../../../contract/gazette.ts';
import type { MonitoredPartner } from '../../../contract/partners.ts';
import { get, post, put, remove, seconds, type Done, type Id } from './requests.ts';

/** Watched partners, the gazette and checks of many companies at once. */
export const monitoring = {
  getMonitorizare: () => get<MonitoredPartner[]>('/monitorizare'),
  addMonitorizare: (cui: string, nota: string) => post<unknown>('/monitorizare', { cui, nota }),
  checkMonitorizare: () => post<unknown>('/monitorizare/check'),
  updateMonitorizare: (id: Id, nota: string) => put<unknown>(`/monitorizare/${id}`, { nota }),
  deleteMonitorizare: (id: Id) => remove<Done>(`/monitorizare/${id}`),
  getMoPublicatii: () => get<GazetteRoutes['GET /mo/publicatii']>('/mo/publicatii'),
  runMoCheck: (date: string, limit = 0) => post<unknown>('/mo/run', { date, limit }),
  markMoSeen: (id: Id) => post<unknown>(`/mo/publicatii/${id}/seen`),
  verificareBulk: (entries: { cui: string; data: string }[], fields: string[]) =>
    post<unknown>('/verificare-bulk', { entries, fields }, seconds(600)),
  verificareBulkExport: (results: unknown[], fields: string[]) =>
    post<Blob>('/verificare-bulk/export', { results, fields }, { ...seconds(60), responseType: 'blob' }),
};
