import type { FirmField, FirmRoutes } from '../../../contract/firms.ts';
import { get, post, put, remove, type Done, type Id } from './requests.ts';

/** The firms that a user manages. */
export const firms = {
  getFirme: () => get<FirmRoutes['GET /firme']>('/firme'),
  addFirma: (cui: string, denumire: string) => post<FirmRoutes['POST /firme']>('/firme', { cui, denumire }),
  updateFirma: (id: Id, fields: Partial<Record<FirmField, string>>) =>
    put<FirmRoutes['PUT /firme/:id']>(`/firme/${id}`, fields),
  setFirmaDefault: (id: Id) => put<Done>(`/firme/${id}/default`),
  deleteFirma: (id: Id) => remove<Done>(`/firme/${id}`),
  autoPopulateFirme: () => post<FirmRoutes['POST /firme/auto-populate']>('/firme/auto-populate'),
  refreshFirmaAnaf: (id: Id) => post<FirmRoutes['POST /firme/:id/refresh-anaf']>(`/firme/${id}/refresh-anaf`),
  getFirmaStats: (id: Id) => get<FirmRoutes['GET /firme/:id/stats']>(`/firme/${id}/stats`),
};
