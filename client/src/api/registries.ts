/*
 * Looks companies up at the tax authority and VIES through the signed-in client, and keeps the
 * history of such searches on the server. A lookup does not write to that history by itself:
 * `saveCifHistory` is a request of its own.
 */
import type { CompanySearchRoutes } from '../../../contract/partners.ts';
import type { RegistryLookupRoutes } from '../../../contract/registryLookups.ts';
import { given, requestsTo, seconds, type Id } from './requests.ts';

const { request } = requestsTo<RegistryLookupRoutes & CompanySearchRoutes>();

/** The tax authority, VIES and the searches made there. */
export const registries = {
  lookupAnaf: (cui: string, data?: string) =>
    request('GET /anaf/lookup/:cui', { cui, query: given({ data }) }),
  lookupVies: (countryCode: string, vatNumber: string) =>
    request('GET /vies/lookup/:countryCode/:vatNumber', { countryCode, vatNumber }),
  // A year left out is dropped from the query by `given`, so `startYear` can be sent alone.
  getBilant: (cui: string, startYear?: number, endYear?: number) =>
    request('GET /anaf/bilant/:cui', { cui, query: given({ startYear, endYear }), ...seconds(60) }),
  saveCifHistory: (cui: string, denumire: string) =>
    request('POST /cif-history', { body: { cui, denumire } }),
  getCifHistory: (page = 1, limit = 20) => request('GET /cif-history', { query: { page, limit } }),
  deleteCifHistory: (id: Id) => request('DELETE /cif-history/:id', { id }),
  clearCifHistory: () => request('DELETE /cif-history'),
};
