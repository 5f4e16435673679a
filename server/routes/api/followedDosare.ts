/*
 * Serves the routes by which a signed-in user lists, adds and deletes followed court cases. The
 * handlers take the user's id from the session, not from the request's fields. Adding and deleting
 * both pass number and institution through one normalising helper, and refuse unusable values with
 * a 400 before the service is called.
 */
import type { FollowedDosarRoutes } from '../../../contract/courts.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { followDosar, listFollowed, unfollowDosar } from '../../services/monitoring/dosareUrmarite.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The court cases whose changes a user is mailed. */
export const followedDosareRoutes = routesOf<FollowedDosarRoutes>({
  'GET /dosare-urmarite': failingAs('Dosare urmarite list', list),
  'POST /dosare-urmarite': failingAs('Dosare urmarite add', follow),
  'DELETE /dosare-urmarite': failingAs('Dosare urmarite delete', unfollow),
});

function list(request: RequestTo<'GET /dosare-urmarite'>) {
  return listFollowed(signedInUser(request).id);
}

async function follow(request: RequestTo<'POST /dosare-urmarite'>) {
  const { sursa, nume, dosar, ...key } = fieldsOf(request);
  const { numar, institutie } = caseNamed(key);
  if (numar.length < 3 || institutie === '') throw new Refusal(400, 'Date dosar invalide.');
  // Any source other than 'iccj' becomes 'portal', so an unknown value is stored as the default
  // instead of being refused. A blank name becomes null, not an empty string.
  const wanted = {
    numar,
    institutie,
    sursa: sursa === 'iccj' ? ('iccj' as const) : ('portal' as const),
    nume_cautat: textOf(nume).slice(0, 255) || null,
  };
  return { ...done, ...(await followDosar(signedInUser(request).id, wanted, dosar)) };
}

async function unfollow(request: RequestTo<'DELETE /dosare-urmarite'>) {
  // A deletion may name its case in the body or in the query. The query is spread last, so it wins
  // where both have a key.
  const { numar, institutie } = caseNamed({ ...fieldsOf(request), ...request.query });
  if (numar === '' || institutie === '') throw new Refusal(400, 'Lipsesc numar/institutie.');
  await unfollowDosar(signedInUser(request).id, { numar, institutie });
  return done;
}

/** As the table holds them, so that a case is found again by what it was followed with. */
function caseNamed({ numar, institutie }: Record<string, unknown>) {
  return {
    numar: textOf(numar).trim().slice(0, 100),
    institutie: textOf(institutie).trim().slice(0, 160),
  };
}
