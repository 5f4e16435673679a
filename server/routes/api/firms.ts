/*
 * Lets signed-in users manage their firms: list, add, change, refresh from the tax authority,
 * choose a default and remove. The handlers check and shape the input, and the services get the
 * user's id along with the firm's. Adding, changing, refreshing and removing end in noted, which
 * writes the audit entry and hands the firm back as the answer. Removal can also end the e-invoice
 * synchronisation and the connectors, which otherwise outlive the firm.
 */
import type { Request } from 'express';
import { digitsOfCode } from '../../../contract/companyCodes.ts';
import { firmFieldNames, firmFields, type Firma, type FirmRoutes } from '../../../contract/firms.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { clientKeysOf, revokeClientKey } from '../../services/assistant/mcp/clientKeys.ts';
import { archiveOfFirm } from '../../services/efactura/archive.ts';
import { switchFirm } from '../../services/efactura/synchronisation.ts';
import {
  addFirm,
  addFirmsOfFiles,
  changeFirm,
  firmStats,
  listFirms,
  makeDefault,
  ownFirm,
  refreshFirm,
  removeFirm,
} from '../../services/firms/managedFirms.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, idOf, limitedText, writtenText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The companies whose books a user keeps. */
export const firmsRoutes = routesOf<FirmRoutes>({
  'GET /firme': (request) => listFirms(signedInUser(request).id),
  'POST /firme': add,
  'POST /firme/auto-populate': (request) => addFirmsOfFiles(signedInUser(request).id),
  'PUT /firme/:id/default': chooseDefault,
  'POST /firme/:id/refresh-anaf': refresh,
  'GET /firme/:id/stats': (request) => firmStats(signedInUser(request).id, idOf(request.params.id)),
  'PUT /firme/:id': change,
  'GET /firme/:id/ties': showTies,
  'DELETE /firme/:id': remove,
});

/** As many digits as the column holds. */
const longestCode = 20;

async function add(request: RequestTo<'POST /firme'>) {
  const fields = fieldsOf(request);
  const cui = digitsOfCode(writtenText(fields.cui));
  // Counted in digits alone: 'RO1' leaves one and is refused, 'RO12' leaves two and passes.
  if (cui.length < 2 || cui.length > longestCode) throw new Refusal(400, 'CUI invalid');
  // Cut to the limit without a word, whereas a name that is too long in a change is refused.
  const name = writtenText(fields.denumire).slice(0, firmFields.denumire.limit);
  return noted(request, 'add_firma', await addFirm(signedInUser(request).id, cui, name));
}

async function change(request: RequestTo<'PUT /firme/:id'>) {
  const fields = fieldsOf(request);
  // Only the known fields that were sent are taken over, so a code in the body has no effect. An
  // empty text is kept, because it clears the field.
  const changes = Object.fromEntries(
    firmFieldNames
      .filter((field) => fields[field] !== undefined)
      .map((field) => [field, limitedText(fields[field], firmFields[field].label, firmFields[field].limit)]),
  );
  const firm = await changeFirm(signedInUser(request).id, idOf(request.params.id), changes);
  return noted(request, 'edit_firma', firm);
}

async function chooseDefault(request: RequestTo<'PUT /firme/:id/default'>) {
  await makeDefault(signedInUser(request).id, idOf(request.params.id));
  return done;
}

async function refresh(request: RequestTo<'POST /firme/:id/refresh-anaf'>) {
  const known = await refreshFirm(signedInUser(request).id, idOf(request.params.id));
  // A firm unknown to the authority is an ordinary answer with success false, not an error, and
  // leaves no audit entry.
  if (!known) return { success: false as const, message: 'CUI negăsit la ANAF' };
  // The date is added only if the service names one, so the field is absent otherwise and not
  // null.
  const of = known.lastKnown ? { verificat_la: known.lastKnown } : {};
  return { success: true as const, firma: noted(request, 'refresh_anaf_firma', known.firma), ...of };
}

async function showTies(request: RequestTo<'GET /firme/:id/ties'>) {
  const userId = signedInUser(request).id;
  // Comes first because it supplies the code that the other lookups need, and because it refuses a
  // firm of another user.
  const { cui } = await ownFirm(userId, idOf(request.params.id));
  const connectors = (await clientKeysOf(userId, cui)).length;
  return { ...(await archiveOfFirm(userId, cui)), connectors };
}

async function remove(request: RequestTo<'DELETE /firme/:id'>) {
  // Only the exact text 'true' ends the ties. Without it the firm goes, while synchronisation and
  // client keys stay.
  if (request.query.end === 'true') {
    const userId = signedInUser(request).id;
    // First: who finds the firm gone would not look for them.
    const { cui } = await ownFirm(userId, idOf(request.params.id));
    await switchFirm(userId, cui, false);
    for (const key of await clientKeysOf(userId, cui)) await revokeClientKey(userId, key);
  }
  const firm = await removeFirm(signedInUser(request).id, idOf(request.params.id));
  noted(request, 'delete_firma', firm, ` — ${firm.denumire}`);
  return done;
}

/** `name` of a firm that is no longer there to be looked up. */
function noted(request: Request, action: string, firm: Firma, name = ''): Firma {
  // Gives 'CUI: 123' or, with a name, 'CUI: 123 — ALFA'.
  const details = `CUI: ${firm.cui}${name}`;
  // Not awaited, so the answer does not wait for the log.
  void logAction(signedInUser(request).id, action, 'firma', firm.id, details, request.ip);
  return firm;
}
