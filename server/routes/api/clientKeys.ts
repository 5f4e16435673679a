import type { ClientKeyRoutes } from '../../../contract/clientKeys.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { issueClientKey, listClientKeys, revokeClientKey } from '../../services/assistant/mcp/clientKeys.ts';
import { fieldsOf, idOf, writtenText } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The keys with which clients connect their own AI service, each to one firm. */
export const clientKeysRoutes = routesOf<ClientKeyRoutes>({
  'GET /mcp-chei': async (request) => ({ chei: await listClientKeys(signedInUser(request).id) }),
  'POST /mcp-chei': issue,
  'DELETE /mcp-chei/:id': revoke,
});

function issue(request: RequestTo<'POST /mcp-chei'>) {
  const { cui, label } = fieldsOf(request);
  return issueClientKey(signedInUser(request).id, writtenText(cui), writtenText(label));
}

async function revoke(request: RequestTo<'DELETE /mcp-chei/:id'>) {
  await revokeClientKey(signedInUser(request).id, idOf(request.params.id));
  return { ok: true } as const;
}
