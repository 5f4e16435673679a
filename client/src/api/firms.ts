/*
 * Ties the operations on a user's firms to the routes of their contract: `request` puts an `id`
 * into the path and sends the rest as query or body.
 */
import type { FirmField, FirmRoutes } from '../../../contract/firms.ts';
import { requestsTo, type Id } from './requests.ts';

const { request } = requestsTo<FirmRoutes>();

/** The firms that a user manages. */
export const firms = {
  getFirme: () => request('GET /firme'),
  addFirma: (cui: string, denumire: string) => request('POST /firme', { body: { cui, denumire } }),
  updateFirma: (id: Id, fields: Partial<Record<FirmField, string>>) =>
    request('PUT /firme/:id', { id, body: fields }),
  setFirmaDefault: (id: Id) => request('PUT /firme/:id/default', { id }),
  getFirmaTies: (id: Id) => request('GET /firme/:id/ties', { id }),
  // `end` is turned into text, and a refusal is sent too: false gives `?end=false`, not an address
  // without the parameter.
  deleteFirma: (id: Id, end: boolean) => request('DELETE /firme/:id', { id, query: { end: String(end) } }),
  autoPopulateFirme: () => request('POST /firme/auto-populate'),
  refreshFirmaAnaf: (id: Id) => request('POST /firme/:id/refresh-anaf', { id }),
  getFirmaStats: (id: Id) => request('GET /firme/:id/stats', { id }),
};
