import type { CompanySearchPage } from '../../../contract/partners.ts';
import type { RegistryLookupRoutes } from '../../../contract/registryLookups.ts';
import { encoded, get, given, post, remove, seconds, type Id } from './requests.ts';

/** The tax authority, VIES and the searches made there. */
export const registries = {
  lookupAnaf: (cui: string, data?: string) =>
    get<RegistryLookupRoutes['GET /anaf/lookup/:cui']>(`/anaf/lookup/${cui}`, { params: given({ data }) }),
  lookupVies: (countryCode: string, vatNumber: string) =>
    get<RegistryLookupRoutes['GET /vies/lookup/:countryCode/:vatNumber']>(
      `/vies/lookup/${encoded(countryCode)}/${encoded(vatNumber)}`,
    ),
  getBilant: (cui: string, startYear?: number, endYear?: number) =>
    get<RegistryLookupRoutes['GET /anaf/bilant/:cui']>(`/anaf/bilant/${cui}`, {
      ...seconds(60),
      params: given({ startYear, endYear }),
    }),
  saveCifHistory: (cui: string, denumire: string) => post<unknown>('/cif-history', { cui, denumire }),
  getCifHistory: (page = 1, limit = 20) =>
    get<CompanySearchPage>('/cif-history', { params: { page, limit } }),
  deleteCifHistory: (id: Id) => remove<unknown>(`/cif-history/${id}`),
  clearCifHistory: () => remove<unknown>('/cif-history'),
};
