import type { NextFunction, Request, Response } from 'express';
import type { EfacturaArchiveRoutes } from '../../../contract/efactura.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { Refusal } from '../../utils/refusal.ts';
import { idOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The invoices that the tax authority keeps; all of it behind the gate. */
export const efacturaRoutes = routesOf<Pick<EfacturaArchiveRoutes, 'DELETE /efactura/firms/:id'>>({
  'DELETE /efactura/firms/:id': removeFirm,
});

/** The addresses that are let in; "*" stands for everybody. */
const EFACTURA_BETA_EMAILS = settings.efacturaBetaEmails
  .split(',')
  .map((email) => email.trim().toLowerCase())
  .filter((email) => email !== '');

export async function efacturaBetaGate(
  request: Request,
  _response: Response,
  next: NextFunction,
): Promise<void> {
  if (!EFACTURA_BETA_EMAILS.includes('*')) {
    const account = await getDatabase().get<{ email: string }>('SELECT email FROM users WHERE id = ?', [
      signedInUser(request).id,
    ]);
    if (!account || !EFACTURA_BETA_EMAILS.includes(account.email.toLowerCase())) {
      throw new Refusal(
        403,
        'Modulul e-Factura este în testare și nu este încă disponibil pentru contul tău.',
      );
    }
  }
  next();
}

/** Takes a company out of the synchronisation. */
async function removeFirm(request: RequestTo<'DELETE /efactura/firms/:id'>) {
  await getDatabase().run('DELETE FROM efactura_firms WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    signedInUser(request).id,
  ]);
  return { ok: true } as const;
}
