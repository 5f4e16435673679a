/*
 * Reaches the groups of firms in two ways: `request` sends at once, while `signedUrl` only builds
 * an address for a link.
 */
import type { GroupRoutes } from '../../../contract/groups.ts';
import { requestsTo, seconds, type Id } from './requests.ts';

const { request, signedUrl } = requestsTo<GroupRoutes>();

/** Groups of firms, and what their books say together. */
export const groups = {
  getGrupuri: () => request('GET /grupuri'),
  addGrup: (nume: string) => request('POST /grupuri', { body: { nume } }),
  deleteGrup: (id: Id) => request('DELETE /grupuri/:id', { id }),
  addGrupFirma: (id: Id, firm: { cui: string; denumire?: string }) =>
    request('POST /grupuri/:id/firme', { id, body: firm }),
  deleteGrupFirma: (id: Id, fid: Id) => request('DELETE /grupuri/:id/firme/:fid', { id, fid }),
  getGrupSugestii: (id: Id) => request('GET /grupuri/:id/sugestii', { id, ...seconds(120) }),
  /** Without a month that of the latest books. */
  getGrupRaport: (id: Id, month: { an: number; luna: number } | null) =>
    request('GET /grupuri/:id/raport', { id, query: month ?? {}, ...seconds(120) }),
  // The token is written into the address when this runs, so build the link after signing in. A
  // link needs texts: `{ an: 2024, luna: 3 }` gives `?an=2024&luna=3&token=…`.
  getGrupPdfUrl: (id: Id, { an, luna }: { an: number; luna: number }) =>
    signedUrl('GET /grupuri/:id/raport/pdf', { id, query: { an: String(an), luna: String(luna) } }),
};
