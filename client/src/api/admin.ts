import { get, put, type Done, type Id, type Query } from './requests.ts';

/** Administration. */
export const admin = {
  getAdminStats: () => get<unknown>('/admin/stats'),
  getAdminUsers: (query: Query = {}) => get<unknown>('/admin/users', { params: query }),
  getAdminUser: (id: Id) => get<unknown>(`/admin/users/${id}`),
  updateAdminUser: (id: Id, fields: object) => put<Done>(`/admin/users/${id}`, fields),
};
