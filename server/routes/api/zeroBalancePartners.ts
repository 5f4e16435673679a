/*
 * Keeps a list of partners for each user in parteneri_sold_zero, with handlers to show it, add to
 * it and delete from it. Each statement is bound to the signed-in user's id, so one user's request
 * cannot reach another's rows.
 */
import { canon } from '../../../contract/companyCodes.ts';
import type { ZeroBalancePartner, ZeroBalanceRoutes } from '../../../contract/partners.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, idOf, writtenText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The partners who must close every month at zero, such as payment processors. */
export const zeroBalancePartnersRoutes = routesOf<ZeroBalanceRoutes>({
  'GET /parteneri-sold-zero': listPartners,
  'POST /parteneri-sold-zero': addPartner,
  'DELETE /parteneri-sold-zero/:id': removePartner,
});

function listPartners(request: RequestTo<'GET /parteneri-sold-zero'>) {
  return getDatabase().all<ZeroBalancePartner & { created_at: string }>(
    'SELECT id, cui, denumire, created_at FROM parteneri_sold_zero WHERE user_id = ? ORDER BY denumire, cui, id',
    [signedInUser(request).id],
  );
}

/**
 * The length limits apply after trimming: a code of 2 to 50 characters passes. An overlong name is
 * cut to 255 characters, not refused.
 */
async function addPartner(request: RequestTo<'POST /parteneri-sold-zero'>) {
  const db = getDatabase();
  const userId = signedInUser(request).id;
  const fields = fieldsOf(request);
  const cui = writtenText(fields.cui).trim().toUpperCase();
  const denumire = writtenText(fields.denumire).trim().slice(0, 255);
  if (cui.length < 2 || cui.length > 50) throw new Refusal(400, 'CUI/cod de înregistrare invalid');
  const listed = await db.all<{ cui: string }>('SELECT cui FROM parteneri_sold_zero WHERE user_id = ?', [
    userId,
  ]);
  // Codes are compared in their canonical form but stored as typed, so the comparison runs here
  // over the user's whole list and not in SQL.
  if (listed.some((partner) => canon(partner.cui) === canon(cui))) {
    throw new Refusal(409, 'Partenerul este deja în listă');
  }
  // An empty name is stored as NULL, while the reply gives it back as an empty string.
  const { lastInsertRowid: id } = await db.run(
    'INSERT INTO parteneri_sold_zero (user_id, cui, denumire) VALUES (?, ?, ?)',
    [userId, cui, denumire || null],
  );
  return { id, cui, denumire };
}

/**
 * An id that is missing or belongs to somebody else deletes nothing and is still answered as done.
 */
async function removePartner(request: RequestTo<'DELETE /parteneri-sold-zero/:id'>) {
  await getDatabase().run('DELETE FROM parteneri_sold_zero WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    signedInUser(request).id,
  ]);
  return done;
}
