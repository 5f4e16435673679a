import type { FiledStatementRoutes } from '../../../contract/filedStatements.ts';
import type { Done } from '../../../contract/replies.ts';
import { given, requestsTo, type Id, type Query } from './requests.ts';

const { request } = requestsTo<FiledStatementRoutes & ComingRoutes>();

interface ComingRoutes {
  'GET /admin/stats': unknown;
  'GET /admin/users': unknown;
  'GET /admin/users/:id': unknown;
  'PUT /admin/users/:id': Done;
}

/** Administration. */
export const admin = {
  getAdminStats: () => request('GET /admin/stats'),
  getAdminUsers: (query: Query = {}) => request('GET /admin/users', { query }),
  getAdminUser: (id: Id) => request('GET /admin/users/:id', { id }),
  getFiledHistory: (cui: string) => request('GET /admin/sf/istoric', { query: { cui } }),
  searchFiledStatements: (query: object) => request('GET /admin/sf/cauta', { query: given(query) }),
  updateAdminUser: (id: Id, fields: object) => request('PUT /admin/users/:id', { id, body: fields }),
};
