/*
 * Reads the claims of a link, spends its identifier, loads the account and opens a session, in
 * that order. A malformed token is refused before its identifier is noted, while a link refused
 * for its account has already been spent.
 */
import type { SignedIn } from '../../../contract/account.ts';
import { readLink } from '../../base/tokens.ts';
import { Refusal } from '../../utils/refusal.ts';
import { noteSignIn, readSafeUser } from './accounts.ts';
import { openSession } from './activeAccounts.ts';
import { noteOnce } from './notedUntil.ts';
import { refuseAdministrator } from './provisioning.ts';

/** Turns the one-use link of the eQuillon portal into a sign-in. */
export async function exchangeSsoToken(token: unknown, address: string): Promise<SignedIn> {
  const { uid, jti, exp } = readSsoToken(token);
  // exp counts seconds, the clock milliseconds. The later moment wins, so even with exp already
  // past, jti stays noted for ten minutes from now.
  if (!(await noteOnce(jti, Math.max(exp * 1000, Date.now()) + 10 * 60_000))) {
    throw new Refusal(401, 'Linkul a fost deja folosit. Generează unul nou din eQuillon.');
  }
  const user = await readSafeUser(uid);
  if (!user) throw new Refusal(404, 'Cont inexistent sau dezactivat.');
  // The link may be older than the role.
  refuseAdministrator(user);
  // Not awaited: the session does not wait for this note.
  void noteSignIn(user, address);
  return { user, token: await openSession(user) };
}

function readSsoToken(token: unknown): { uid: number; jti: string; exp: number } {
  let claims: Record<string, unknown> | null;
  try {
    claims = readLink('sso', token);
  } catch {
    throw new Refusal(401, 'Link de autentificare expirat sau invalid. Redeschide aplicația din eQuillon.');
  }
  const { uid, jti, exp } = claims ?? {};
  if (typeof uid !== 'number' || !Number.isSafeInteger(uid) || typeof jti !== 'string' || jti === '') {
    throw new Refusal(400, 'Token invalid.');
  }
  return { uid, jti, exp: typeof exp === 'number' ? exp : 0 };
}
