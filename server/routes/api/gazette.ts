/*
 * Lists the gazette entries found for a user's firms, marks them as seen and starts a check of one
 * day's issues. The check runs beside the requests: starting it answers at once, and the list
 * later returns its state together with the stored entries. Queries are bound to the signed-in
 * user's id.
 */
import type { GazetteRoutes, WatchedMoPublication } from '../../../contract/gazette.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { dayCheckOf, startDayCheck } from '../../services/monitoring/moDayCheck.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, idOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** What the Official Gazette publishes about the firms that a user watches. */
export const gazetteRoutes = routesOf<GazetteRoutes>({
  'GET /mo/publicatii': listPublications,
  'POST /mo/publicatii/:id/seen': markSeen,
  'POST /mo/run': startCheck,
});

async function listPublications(request: RequestTo<'GET /mo/publicatii'>) {
  const { id: userId } = signedInUser(request);
  // Before the list: whatever an ended check has found stands in it.
  const known = dayCheckOf(userId);
  // Copied because the check may go on changing its state while the query is awaited. Without a
  // check the value stays as it was found.
  const check = known && { ...known };
  const items = await getDatabase().all<WatchedMoPublication>(
    `SELECT id, cui, company_name, nr_mo, an, data_mo, doc, subfolder, page, tip_act, nr_hotarare, data_act,
       ref_publicare, excerpt, seen, created_at
     FROM mo_publicatii WHERE user_id = ? ORDER BY created_at DESC, id DESC LIMIT 500`,
    [userId],
  );
  return { items, check };
}

async function markSeen(request: RequestTo<'POST /mo/publicatii/:id/seen'>) {
  // The user id in the condition keeps one user from marking another's entry; such a request
  // changes no row and is still answered with ok.
  await getDatabase().run('UPDATE mo_publicatii SET seen = 1 WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    signedInUser(request).id,
  ]);
  return { ok: true } as const;
}

function startCheck(request: RequestTo<'POST /mo/run'>) {
  const { date, limit } = fieldsOf(request);
  const day = textOf(date).trim();
  if (!/^\d{4}-\d\d-\d\d$/.test(day)) throw new Refusal(400, 'date invalid (YYYY-MM-DD).');
  // Not awaited, so the reply says that the check has started, not that it has ended. A limit that
  // is no whole number is passed on as 0.
  startDayCheck(signedInUser(request).id, day, wholeNumberOf(limit) ?? 0);
  return { ok: true, started: true } as const;
}
