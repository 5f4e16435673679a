/*
 * Gives the administration pages typed functions over the routes of four contracts. A call names
 * its route, and `request` takes the path values, the query and the reply's type from there. Some
 * functions resolve with the whole HTTP response, others pass it through `body` and resolve with
 * its content alone, so a caller has to know which kind it uses. The export of users ends in a
 * saved file instead of data.
 */
import type { AdminUserRoutes } from '../../../contract/administration.ts';
import type { FiledStatementRoutes } from '../../../contract/filedStatements.ts';
import type { FindingPeriod, FindingStatisticsRoutes } from '../../../contract/findingStatistics.ts';
import type { TrafficRoutes, UsagePeriod } from '../../../contract/traffic.ts';
import { body, given, requestsTo, type Id, type Query } from './requests.ts';

const { request, saveDocument } = requestsTo<
  AdminUserRoutes & FiledStatementRoutes & FindingStatisticsRoutes & TrafficRoutes
>();

/** Administration; statistics resolve with the reply's body. */
export const admin = {
  // Resolves with the whole response, unlike the functions below that use `body`; a caller reads
  // `data`.
  getAdminStats: () => request('GET /admin/stats'),
  getAdminUsers: (query: Query = {}) => request('GET /admin/users', { query }),
  saveAdminUsers: (search: string) => saveDocument('GET /admin/users/export', { query: { search } }),
  getAdminUser: (id: Id) => request('GET /admin/users/:id', { id }),
  getFiledHistory: (cui: string) => request('GET /admin/sf/istoric', { query: { cui } }),
  getLastFiledYear: () => body(request('GET /admin/sf/ultimul-an')),
  // The filters go through `given` first, whereas `getAdminUsers` hands its query to `request` as
  // it comes.
  searchFiledStatements: (query: object) => request('GET /admin/sf/cauta', { query: given(query) }),
  updateAdminUser: (id: Id, fields: object) => request('PUT /admin/users/:id', { id, body: fields }),
  getFindingTypes: (period: FindingPeriod) =>
    body(request('GET /admin/neconcordante', { query: { period } })),
  // The object is the query itself, so its field names are the route's parameter names; axios
  // leaves an undefined `software` out.
  getFindingDetail: (type: { tip: string; cod: string; categorie: string; software?: string }) =>
    body(request('GET /admin/neconcordante-detaliu', { query: type })),
  getFindingsByApplication: (period: FindingPeriod) =>
    body(request('GET /admin/erori-aplicatii', { query: { period } })),
  getCodesOfApplication: (software: string, period: FindingPeriod) =>
    body(request('GET /admin/erori-aplicatii-detaliu', { query: { software, period } })),
  getUsage: (period: UsagePeriod) => body(request('GET /admin/usage', { query: { period } })),
  getWidgetInstalls: () => body(request('GET /admin/widget-installs')),
  getSiteVisits: (zile: number) => body(request('GET /admin/vizite', { query: { zile } })),
};
