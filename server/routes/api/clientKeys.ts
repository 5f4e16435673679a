/*
 * Lists, issues and revokes the signed-in user's keys; the user's id goes into each service call,
 * so a request never names its owner itself.
 */
import type { ClientKeyRoutes } from '../../../contract/clientKeys.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { issueClientKey, listClientKeys, revokeClientKey } from '../../services/assistant/mcp/clientKeys.ts';
import { fieldsOf, idOf, writtenText } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The keys with which clients connect their own AI service, each to one firm. */
export const clientKeysRoutes = routesOf<ClientKeyRoutes>({
  'GET /mcp-chei': async (request) => ({ chei: await listClientKeys(signedInUser(request).id) }),
  'POST /mcp-chei': issue,
  'DELETE /mcp-chei/:id': revoke,
});

async function issue(request: RequestTo<'POST /mcp-chei'>) {
  const userId = signedInUser(request).id;
  const { cui, label } = fieldsOf(request);
  const key = await issueClientKey(userId, writtenText(cui), writtenText(label));
  // Looked up by the code that the new key carries, which need not be written as the user typed
  // it.
  const firm = (await listClientKeys(userId)).find((one) => one.cui === key.cui)?.denumire;
  // A firm without a name or a key without a label is left out, with no stray dash. The key itself
  // is not put into the log.
  const details = [`CUI: ${key.cui}`, firm, key.label].filter(Boolean).join(' — ');
  // Not awaited, so the reply does not wait for the log entry.
  void logAction(userId, 'issue_client_key', 'firma', null, details, request.ip);
  return key;
}

async function revoke(request: RequestTo<'DELETE /mcp-chei/:id'>) {
  await revokeClientKey(signedInUser(request).id, idOf(request.params.id));
  return { ok: true } as const;
}
