import type { SafeUser } from '../../../contract/account.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { forgetAccount } from './activeAccounts.ts';
import { noteAddress } from './knownAddresses.ts';

/** What an account may see of itself; no hash, token or key is among it. */
const safeColumns = `id, email, name, company_name, cui, role, totp_enabled, onboarding_completed, theme,
  twofa_prompt_dismissed, twofa_remind_after, created_at`;

/** Read only where a password or a mail decides; never part of an answer. */
interface AccountSecrets {
  password_hash: string;
  email_verified: number;
  verification_token: string | null;
  is_active: number;
}

/** The active account with this id. */
export async function readSafeUser(userId: number): Promise<SafeUser | null> {
  return getDatabase().get<SafeUser>(`SELECT ${safeColumns} FROM users WHERE id = ? AND is_active = 1`, [
    userId,
  ]);
}

/** The account with this address, active or not; letter case does not tell addresses apart, diacritics do. */
export async function findAccount(
  email: string,
): Promise<{ user: SafeUser; secrets: AccountSecrets } | null> {
  const db = getDatabase();
  // MySQL's collation ignores letter case by itself; databases of the desktop may hold both spellings.
  const sameAddress = db._type === 'sqlite' ? 'email = ? COLLATE NOCASE' : 'email = ?';
  const row = await db.get<SafeUser & AccountSecrets>(
    `SELECT ${safeColumns}, password_hash, email_verified, verification_token, is_active
     FROM users WHERE ${sameAddress} ORDER BY email = ? DESC, id LIMIT 1`,
    [email, email],
  );
  // MySQL finds the account of "sara@x.ro" for "șara@x.ro" too.
  if (row?.email.toLowerCase() !== email.toLowerCase()) return null;
  const { password_hash, email_verified, verification_token, is_active, ...user } = row;
  return { user, secrets: { password_hash, email_verified, verification_token, is_active } };
}

export async function findActiveAccount(email: string) {
  const account = await findAccount(email);
  return account?.secrets.is_active === 1 ? account : null;
}

/**
 * The one way to make an account; answers its id. After a restore that can be the number of one that was made since the
 * back-up, whose browser and links must not open this one.
 */
export async function insertAccount(
  account: { email: string; password_hash: string } & Record<string, Value>,
): Promise<number> {
  const columns = { ...account, sessions_from: Math.floor(Date.now() / 1000) };
  const names = Object.keys(columns);
  const { lastInsertRowid } = await getDatabase().run(
    `INSERT INTO users (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
    Object.values(columns),
  );
  forgetAccount(lastInsertRowid);
  return lastInsertRowid;
}

/** Writes these columns of one account; their names come from the code, never from a request. */
export async function changeAccount(userId: number, columns: Record<string, Value>): Promise<void> {
  const names = Object.keys(columns);
  await getDatabase().run(`UPDATE users SET ${names.map((name) => `${name} = ?`).join(', ')} WHERE id = ?`, [
    ...Object.values(columns),
    userId,
  ]);
}

/** The stored hash of an account's password, for a check before a change that only its owner may make. */
export async function readPasswordHash(userId: number): Promise<string | null> {
  const row = await getDatabase().get<{ password_hash: string }>(
    'SELECT password_hash FROM users WHERE id = ?',
    [userId],
  );
  return row?.password_hash ?? null;
}

/** Stands in place of the password's hash while an account is being removed; no password fits it. */
export const beingDeleted = 'deleted';

/**
 * Administrators see who still comes, and strangers cannot shut the owner out at this address. Where a sign-in could
 * not be noted it counts all the same.
 */
export async function noteSignIn(
  { id, email }: Pick<SafeUser, 'id' | 'email'>,
  address: string,
): Promise<void> {
  try {
    await noteAddress(email, address);
    // MySQL would take it for a change of the account.
    await getDatabase().run('UPDATE users SET last_login = NOW(), updated_at = updated_at WHERE id = ?', [
      id,
    ]);
  } catch (error) {
    console.error('[Auth Error]', messageOf(error));
  }
}
