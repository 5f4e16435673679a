/*
 * Lets a request pass only if the database knows the signed-in account as active and as an admin.
 * Every other case is answered here, with 403 or, where the lookup fails, 500.
 */
import type { NextFunction, Request, Response } from 'express';
import { getDatabase } from '../config/database.ts';
import { messageOf, toldMessage } from '../utils/errors.ts';
import { signedInUser } from './auth.ts';

/** After `authMiddleware`: the account's role of this moment counts, not the token's. */
export async function requireAdmin(request: Request, response: Response, next: NextFunction): Promise<void> {
  try {
    const account = await getDatabase().get<{ role: string }>(
      'SELECT role FROM users WHERE id = ? AND is_active = 1',
      [signedInUser(request).id],
    );
    // A deleted or inactive account gives no row, so it is refused like one with another role.
    if (account?.role !== 'admin') {
      response.status(403).json({ error: 'Acces interzis' });
      return;
    }
  } catch (error) {
    console.error('[Auth Error]', messageOf(error));
    response.status(500).json({ error: toldMessage(error) });
    return;
  }
  // Stands outside the `try`, which is meant for the lookup only.
  next();
}
