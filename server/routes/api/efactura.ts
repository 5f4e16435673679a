import { Router, type NextFunction, type Request, type Response } from 'express';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { leadingWholeNumber } from '../../utils/numbers.ts';
import { Refusal } from '../../utils/refusal.ts';

export const efacturaRoutes = Router();
efacturaRoutes.use('/efactura', efacturaBetaGate);
efacturaRoutes.delete('/efactura/firms/:id', removeFirm);

/** The addresses that are let in; "*" stands for everybody. */
const EFACTURA_BETA_EMAILS = settings.efacturaBetaEmails
  .split(',')
  .map((email) => email.trim().toLowerCase())
  .filter((email) => email !== '');

async function efacturaBetaGate(request: Request, _response: Response, next: NextFunction): Promise<void> {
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
async function removeFirm(request: Request<{ id: string }>, response: Response): Promise<void> {
  await getDatabase().run('DELETE FROM efactura_firms WHERE id = ? AND user_id = ?', [
    leadingWholeNumber(request.params.id) ?? 0,
    signedInUser(request).id,
  ]);
  response.json({ ok: true });
}
