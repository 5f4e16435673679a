import type { ClientKeyRoutes } from '../../../contract/clientKeys.ts';
import { requestsTo, type Id } from './requests.ts';

const { request } = requestsTo<ClientKeyRoutes>();

/** The keys that clients connect their own AI service with. */
export const clientKeys = {
  getClientKeys: () => request('GET /mcp-chei'),
  issueClientKey: (cui: string, label: string) => request('POST /mcp-chei', { body: { cui, label } }),
  revokeClientKey: (id: Id) => request('DELETE /mcp-chei/:id', { id }),
};
