import { generateToken, signLink, signPdfToken, verifyToken, type LinkKind } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { isNoted, note } from './notedUntil.ts';

/**
 * Whether a sign-in still counts: it was not ended, and its account is switched on and has got no other
 * password since. Every request asks; each answer is looked up once a minute.
 */
export async function isSignedIn(claims: Issued, token: string): Promise<boolean> {
  return (await stillCounts(claims)) && !(await endedSessions.read(token));
}

interface Issued {
  /** The account. */
  id: number;
  /** In seconds since 1970, as tokens count. */
  iat: number;
}

/** The same of a link that opens a document to whoever has it. */
export async function stillCounts({ id, iat }: Issued): Promise<boolean> {
  const { isActive, sessionsFrom } = await accounts.read(id);
  return isActive && iat >= sessionsFrom;
}

/** The token of a new sign-in; every way into an account ends here. */
export async function openSession(user: { id: number; email: string; role: string }): Promise<string> {
  return generateToken(user, await issuedFrom(user.id));
}

/** A link to one of the account's documents. */
export async function shareLink(
  userId: number,
  kind: LinkKind,
  claims: Record<string, unknown>,
  seconds: number,
): Promise<string> {
  return signLink(kind, { ...claims, uid: userId }, seconds, await issuedFrom(userId));
}

/** A link to the audit report of one of the account's imports. */
export async function shareAuditReport(userId: number, importId: number): Promise<string> {
  return signPdfToken(importId, await issuedFrom(userId));
}

/** Signing out: whoever finds the token, in the browser's history or elsewhere, opens nothing with it. */
export async function endSession(token: string): Promise<void> {
  await note(token, verifyToken(token).exp * 1000);
  endedSessions.forget(token);
}

/**
 * For the update that gives an account another password: sign-ins and links from before end with it. Tokens
 * count whole seconds, so the next one is the first that no older token can name. `forgetAccount` comes after.
 */
export function endingSessions(): { assignment: string; values: number[] } {
  const next = Math.floor(Date.now() / 1000) + 1;
  return {
    assignment: 'sessions_from = CASE WHEN sessions_from >= ? THEN sessions_from + 1 ELSE ? END',
    values: [next, next],
  };
}

/** To be called whenever an account is switched on or off, ends its sign-ins or is deleted. */
export function forgetAccount(userId: number): void {
  accounts.forget(userId);
}

const accounts = rememberedForAMinute(readState);
const endedSessions = rememberedForAMinute(isNoted);

/** The look-ups themselves are kept, so that one under way is forgotten as well. */
function rememberedForAMinute<Key, Value>(lookUp: (key: Key) => Promise<Value>) {
  const remembered = new Map<Key, { value: Promise<Value>; until: number }>();
  const forget = (key: Key) => void remembered.delete(key);
  return {
    forget,
    async read(key: Key): Promise<Value> {
      const known = remembered.get(key);
      if (known && known.until > Date.now()) return known.value;
      const value = lookUp(key);
      if (remembered.size > 10_000) remembered.clear();
      remembered.set(key, { value, until: Date.now() + 60_000 });
      try {
        return await value;
      } catch (error) {
        forget(key);
        throw error;
      }
    },
  };
}

async function issuedFrom(userId: number): Promise<number> {
  return (await readState(userId)).sessionsFrom;
}

async function readState(userId: number): Promise<{ isActive: boolean; sessionsFrom: number }> {
  const account = await getDatabase().get<{ is_active: number; sessions_from: number | null }>(
    'SELECT is_active, sessions_from FROM users WHERE id = ?',
    [userId],
  );
  return { isActive: account?.is_active === 1, sessionsFrom: account?.sessions_from ?? 0 };
}
