import { generateToken, type SessionClaims } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

/**
 * Whether a sign-in still counts: its account is switched on and has not ended it since. Every request
 * asks; the account is looked up once a minute.
 */
export async function isSignedIn({ id, iat }: Pick<SessionClaims, 'id' | 'iat'>): Promise<boolean> {
  const { isActive, sessionsFrom } = await rememberedState(id);
  return isActive && iat >= sessionsFrom;
}

/** The token of a new sign-in; every way into an account ends here. */
export async function openSession(user: { id: number; email: string; role: string }): Promise<string> {
  const { sessionsFrom } = await readState(user.id);
  return generateToken(user, sessionsFrom);
}

/**
 * For the update that gives an account another password: sign-ins from before end with it. Tokens count
 * whole seconds, so the next one is the first that no older token can name. `forgetAccount` comes after.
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
  rememberedAccounts.delete(userId);
}

interface AccountState {
  isActive: boolean;
  /** In seconds since 1970, as tokens count. */
  sessionsFrom: number;
}

/** The look-ups themselves are kept, so that one under way is forgotten as well. */
const rememberedAccounts = new Map<number, { state: Promise<AccountState>; until: number }>();

async function rememberedState(userId: number): Promise<AccountState> {
  const remembered = rememberedAccounts.get(userId);
  if (remembered && remembered.until > Date.now()) return remembered.state;
  const state = readState(userId);
  if (rememberedAccounts.size > 10_000) rememberedAccounts.clear();
  rememberedAccounts.set(userId, { state, until: Date.now() + 60_000 });
  try {
    return await state;
  } catch (error) {
    forgetAccount(userId);
    throw error;
  }
}

async function readState(userId: number): Promise<AccountState> {
  const account = await getDatabase().get<{ is_active: number; sessions_from: number | null }>(
    'SELECT is_active, sessions_from FROM users WHERE id = ?',
    [userId],
  );
  return { isActive: account?.is_active === 1, sessionsFrom: account?.sessions_from ?? 0 };
}
