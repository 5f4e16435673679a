import { get, post, put, remove, type Done, type Id } from './requests.ts';

/** The firms that a user manages. */
export const firms = {
  getFirme: () => get<unknown>('/firme'),
  addFirma: (cui: string, denumire: string) => post<unknown>('/firme', { cui, denumire }),
  updateFirma: (id: Id, fields: object) => put<unknown>(`/firme/${id}`, fields),
  setFirmaDefault: (id: Id) => put<Done>(`/firme/${id}/default`),
  deleteFirma: (id: Id) => remove<Done>(`/firme/${id}`),
  autoPopulateFirme: () => post<unknown>('/firme/auto-populate'),
  refreshFirmaAnaf: (id: Id) => post<unknown>(`/firme/${id}/refresh-anaf`),
  getFirmaStats: (id: Id) => get<unknown>(`/firme/${id}/stats`),
};
