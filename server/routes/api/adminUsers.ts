/*
 * Connects the account administration routes to the user services. Reading routes turn their query
 * into text and bounded paging and pass it on; the list and the export take the same search text.
 * The one writing route first gathers and checks its fields, then saves them and notes the change
 * in the audit log.
 */
import type { AdminUserRoutes } from '../../../contract/administration.ts';
import { pageWanted } from '../../base/paging.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import {
  changeUser,
  systemCounts,
  userDetail,
  usersPage,
  usersWorkbook,
} from '../../services/support/users.ts';
import { isoTime } from '../../utils/clock.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { fieldsOf, idOf, oneOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** Everybody's accounts, for administrators. */
export const adminUsersRoutes = routesOf<AdminUserRoutes>({
  'GET /admin/users': ({ query }) =>
    usersPage(textOf(query.search), pageWanted(query.page, query.limit, { usual: 50, least: 10, most: 100 })),
  'GET /admin/users/export': ({ query }) =>
    download(`utilizatori-${isoTime().slice(0, 10)}.xlsx`, () => usersWorkbook(textOf(query.search))),
  'GET /admin/users/:id': ({ params }) => userDetail(idOf(params.id)),
  'PUT /admin/users/:id': change,
  'GET /admin/stats': () => systemCounts(),
});

/**
 * Only role and is_active are taken from the body; other fields are ignored, and a body with
 * neither is refused. Every refusal here comes before changeUser, so it leaves the account as it
 * was.
 */
async function change(request: RequestTo<'PUT /admin/users/:id'>) {
  const fields = fieldsOf(request);
  const changed: Parameters<typeof changeUser>[1] = {};
  if ('role' in fields) {
    const role = oneOf(fields.role, ['user', 'admin']);
    if (!role) throw new Refusal(400, 'Rol necunoscut');
    changed.role = role;
  }
  if ('is_active' in fields) {
    const { is_active: active } = fields;
    // Only true and non-zero numbers switch an account on. The text '1', null and false all give
    // 0.
    changed.is_active = active === true || (typeof active === 'number' && active !== 0) ? 1 : 0;
  }
  if (Object.keys(changed).length === 0) throw new Refusal(400, 'Nimic de actualizat');
  const id = idOf(request.params.id);
  if (!id) throw new Refusal(404, 'Utilizator negăsit');
  const caller = signedInUser(request).id;
  // Nobody else might be there to let them in again.
  if (id === caller && changed.is_active === 0)
    throw new Refusal(409, 'Nu vă puteți dezactiva propriul cont.');
  await changeUser(id, changed);
  const details = JSON.stringify(changed);
  // Not awaited, so the reply does not depend on when the entry is written.
  void logAction(caller, 'admin_update_user', 'user', id, details, request.ip);
  return done;
}
