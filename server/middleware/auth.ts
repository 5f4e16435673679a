import type { NextFunction, Request, Response } from 'express';
import { verifyToken, type SessionClaims } from '../base/tokens.ts';
import { asCaller } from '../base/work/caller.ts';
import { isSignedIn } from '../services/accounts/activeAccounts.ts';
import { messageOf, toldMessage } from '../utils/errors.ts';
import { textOf } from '../utils/records.ts';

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

/** The sign-in token itself, once `authMiddleware` has let it in. */
export function sessionToken(request: Request): string {
  return textOf(presentedToken(request));
}

/** A valid sign-in token of an account that is switched on and has not ended this sign-in. */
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
    if (!(await isSignedIn(claims, sessionToken(request)))) {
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
  asCaller(claims.id, next);
}

/**
 * Links, new windows and streams send no header, so a token in the address opens what only reads. With it a page of
 * somebody else could have a visitor's browser do things in the account whose token it names.
 */
function presentedToken(request: Request): unknown {
  const header = request.get('Authorization');
  // Node trims header values: "Bearer " with nothing behind it arrives as "Bearer".
  if (header === 'Bearer') return '';
  if (header?.startsWith('Bearer ')) return header.slice('Bearer '.length);
  return request.method === 'GET' || request.method === 'HEAD' ? request.query.token : undefined;
}
