import type { Done } from '../../../contract/replies.ts';
import { requestsTo, type Id, type Query } from './requests.ts';

const { request } = requestsTo<ComingRoutes>();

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
  updateAdminUser: (id: Id, fields: object) => request('PUT /admin/users/:id', { id, body: fields }),
};
