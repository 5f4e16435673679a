import type { SignedIn } from '../../../contract/account.ts';
import { Refusal } from '../../utils/refusal.ts';
import { readSafeUser } from './accounts.ts';
import { readLink, generateToken } from '../../base/tokens.ts';

/** Turns the one-use link of the eQuillon portal into a sign-in. */
export async function exchangeSsoToken(token: unknown): Promise<SignedIn> {
  const { uid, jti } = readSsoToken(token);
  useOnce(jti);
  const user = await readSafeUser(uid);
  if (!user) throw new Refusal(404, 'Cont inexistent sau dezactivat.');
  return { user, token: generateToken(user) };
}

function readSsoToken(token: unknown): { uid: number; jti: string } {
  let claims: Record<string, unknown> | null;
  try {
    claims = readLink('sso', token);
  } catch {
    throw new Refusal(401, 'Link de autentificare expirat sau invalid. Redeschide aplicația din eQuillon.');
  }
  const { uid, jti } = claims ?? {};
  if (typeof uid !== 'number' || !Number.isSafeInteger(uid) || typeof jti !== 'string' || jti === '') {
    throw new Refusal(400, 'Token invalid.');
  }
  return { uid, jti };
}

/** From a link's id to the moment when it may be forgotten; links themselves live 5 minutes. */
const usedSsoJti = new Map<string, number>();

/** Looks up and records without a wait between, so that two exchanges at once never both succeed. */
function useOnce(jti: string): void {
  const now = Date.now();
  for (const [used, until] of usedSsoJti) if (until <= now) usedSsoJti.delete(used);
  if (usedSsoJti.has(jti)) {
    throw new Refusal(401, 'Linkul a fost deja folosit. Generează unul nou din eQuillon.');
  }
  usedSsoJti.set(jti, now + 10 * 60_000);
}
