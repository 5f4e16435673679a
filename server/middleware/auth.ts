import type { NextFunction, Request, Response } from 'express';
import { getDatabase } from '../config/database.ts';
import { verifyToken, type SessionClaims } from '../base/tokens.ts';
import { messageOf, toldMessage } from '../utils/errors.ts';

declare module 'express-serve-static-core' {
  interface Request {
    /** Set by the guards; the API key's carries no role. */
    user?: Pick<SessionClaims, 'id' | 'email'> & Partial<SessionClaims>;
  }
}

/** The user that a guard has put on the request. */
export function signedInUser(request: Request) {
  if (!request.user) throw new Error('Ruta nu se află în spatele verificării de autentificare');
  return request.user;
}

/** A valid sign-in token of an account that exists and is switched on. */
export async function authMiddleware(
  request: Request,
  response: Response,
  next: NextFunction,
): Promise<void> {
  const token = presentedToken(request);
  if (token === undefined || token === '') {
    response.status(401).json({ error: 'Token de autentificare lipsă' });
    return;
  }
  let claims: SessionClaims;
  try {
    claims = verifyToken(token);
  } catch {
    response.status(401).json({ error: 'Token invalid sau expirat' });
    return;
  }
  try {
    if (!(await isActiveAccount(claims.id))) {
      response.status(401).json({ error: 'Token invalid sau expirat' });
      return;
    }
  } catch (error) {
    // Never a 401: the client signs out on one.
    console.error('[Auth Error]', messageOf(error));
    response.status(500).json({ error: toldMessage(error) });
    return;
  }
  request.user = claims;
  next();
}

/** To be called whenever an account is switched on or off, or deleted. */
export function forgetAccount(userId: number): void {
  rememberedAccounts.delete(userId);
}

/** The look-ups themselves are kept, so that one under way is forgotten as well. */
const rememberedAccounts = new Map<number, { isActive: Promise<boolean>; until: number }>();

async function isActiveAccount(userId: number): Promise<boolean> {
  const remembered = rememberedAccounts.get(userId);
  if (remembered && remembered.until > Date.now()) return remembered.isActive;
  const isActive = readActivity(userId);
  if (rememberedAccounts.size > 10_000) rememberedAccounts.clear();
  rememberedAccounts.set(userId, { isActive, until: Date.now() + 60_000 });
  try {
    return await isActive;
  } catch (error) {
    forgetAccount(userId);
    throw error;
  }
}

async function readActivity(userId: number): Promise<boolean> {
  const account = await getDatabase().get<{ is_active: number }>('SELECT is_active FROM users WHERE id = ?', [
    userId,
  ]);
  return account?.is_active === 1;
}

function presentedToken(request: Request): unknown {
  const header = request.get('Authorization');
  // Node trims header values: "Bearer " with nothing behind it arrives as "Bearer".
  if (header === 'Bearer') return '';
  if (header?.startsWith('Bearer ')) return header.slice('Bearer '.length);
  return request.query.token;
}
