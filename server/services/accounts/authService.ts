import { randomBytes } from 'node:crypto';
import type { PasswordReset, SafeUser, SignedIn } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { isDuplicateKey, messageOf } from '../../utils/errors.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { findAccount, findActiveAccount, insertAccount, readPasswordHash, readSafeUser } from './accounts.ts';
import { endingSessions, forgetAccount, openSession } from './activeAccounts.ts';
import { safeEmail } from '../../base/mail/address.ts';
import { sendEmail } from '../../base/mail/emailService.ts';
import { hasSignedInFrom, noteAddress } from './knownAddresses.ts';
import { confirmationMail, resetMail } from './mails.ts';
import { publicPage } from '../../base/mail/frame.ts';
import { checkNewPassword, hashPassword, passwordFits } from './passwords.ts';
import { replaceRemotePassword } from './webAccount.ts';
import { hashSecret } from '../../base/secrets.ts';
import { runInBackground } from '../../base/work/background.ts';
import { turnsOfEach } from '../../base/work/singleRuns.ts';

export { generateToken, verifyToken } from '../../base/tokens.ts';

export interface Registration {
  email: string;
  password: string;
  name?: string | null;
  companyName?: string | null;
  cui?: string | null;
  /** Where the visitor came from, as the landing site noted it. */
  signupSource?: unknown;
}

/*
 * No reply waits for a mail: it would take longer for an address that has an account. Whether the mail
 * went out changes nothing either: it can be asked for again.
 */

/** Stores an unconfirmed account and mails the link that confirms its address. */
export async function register(account: Registration) {
  const { email, password, name, companyName, cui } = account;
  if (safeEmail(email) === null) throw new Refusal(400, 'Adresa de email nu este validă');
  if (await findAccount(email)) throw addressTaken();
  const token = newToken();
  const source = recordOf(account.signupSource);
  try {
    await insertAccount({
      email,
      password_hash: await hashPassword(password),
      name: name || null,
      company_name: companyName || null,
      cui: cui || null,
      email_verified: 0,
      verification_token: token,
      signup_referrer: textOf(source.r).slice(0, 490) || null,
      signup_landing: textOf(source.l).slice(0, 490) || null,
      signup_utm: textOf(source.u).slice(0, 250) || null,
    });
  } catch (error) {
    // Two registrations of one address at once: the second is refused by the unique key.
    throw isDuplicateKey(error) ? addressTaken() : error;
  }
  sendVerificationEmail(email, name, token);
  return { needsVerification: true, email };
}

/** The account and its sign-in token; the answer never tells whether an address is known. */
export async function login(
  { email, password }: { email: string; password: string },
  address: string,
): Promise<SignedIn> {
  const account = await findActiveAccount(email);
  const guess = { isKnown: await hasSignedInFrom(email, address) };
  if (!(await passwordFits(password, account?.secrets.password_hash, guess)) || !account) {
    throw new Refusal(401, 'Email sau parolă incorectă');
  }
  if (account.secrets.email_verified !== 1) {
    throw new Refusal(403, 'Contul nu a fost verificat. Verifică-ți emailul pentru linkul de confirmare.', {
      code: 'EMAIL_NOT_VERIFIED',
      email,
    });
  }
  return { user: account.user, token: await openSession(account.user) };
}

/** Mails the confirmation link again: the same one, as long as it was not used. */
export async function resendVerification(email: string) {
  const account = await findActiveAccount(email);
  if (!account) throw new Refusal(400, 'Utilizatorul nu a fost găsit');
  const { user, secrets } = account;
  if (secrets.email_verified === 1) {
    throw new Refusal(400, 'Emailul este deja verificat. Poți te autentifica.');
  }
  let token = secrets.verification_token;
  if (!token) {
    token = newToken();
    await getDatabase().run('UPDATE users SET verification_token = ? WHERE id = ?', [token, user.id]);
  }
  sendVerificationEmail(user.email, user.name, token);
  return { success: true };
}

/**
 * What the link of the confirmation mail does; whoever only looks at it confirms nothing. The account keeps its token:
 * mail scanners open links before their reader does, who then learns that all is well.
 */
export async function confirmEmail(
  token: string,
  { onlyLook = false } = {},
): Promise<'confirmed' | 'already' | 'unknown'> {
  const db = getDatabase();
  const account = await db.get<{ id: number; email: string; email_verified: number }>(
    'SELECT id, email, email_verified FROM users WHERE verification_token = ?',
    [token],
  );
  if (!account) return 'unknown';
  if (account.email_verified === 1) return 'already';
  if (onlyLook) return 'confirmed';
  await db.run('UPDATE users SET email_verified = 1 WHERE id = ?', [account.id]);
  console.log(`[Auth] Email verified for ${account.email}`);
  return 'confirmed';
}

/** Mails a link that sets a new password within the hour; an unknown address gets the same answer. */
export async function forgotPassword(email: string) {
  const account = await findActiveAccount(email);
  if (account) runInBackground('Auth Error', () => mailResetLink(account.user));
  return { success: true };
}

async function mailResetLink({ id, email, name }: SafeUser): Promise<void> {
  const token = newToken();
  const now = Date.now();
  await getDatabase().run('UPDATE users SET reset_token = ?, reset_token_expires = ? WHERE id = ?', [
    hashSecret(token),
    databaseTime(new Date(now + 3600_000)),
    id,
  ]);
  const { subject, html } = resetMail(publicPage(`/app/reset-password?token=${token}&_t=${now}`), name);
  await sendEmail(email, subject, html);
}

/**
 * Whoever knew the old password is out: every sign-in ends, and the API key and the clients' connectors go.
 * Answers what there was of them, which their owner must make again.
 */
export async function resetPassword(
  token: string,
  newPassword: string,
  address: string,
): Promise<Pick<PasswordReset, 'apiKeyCleared' | 'connectorsCleared'>> {
  if (token.length < 10) throw new Refusal(400, 'Token invalid');
  checkNewPassword(newPassword);
  const db = getDatabase();
  const storedToken = hashSecret(token);
  const account = await db.get<{ id: number; email: string; api_key: string | null }>(
    'SELECT id, email, api_key FROM users WHERE reset_token = ? AND reset_token_expires > ? AND is_active = 1',
    [storedToken, databaseTime()],
  );
  if (!account) throw staleLink();
  // By the token, not the id: a link that is used twice at once works for one of the two.
  const hash = await hashPassword(newPassword);
  const { assignment, values } = endingSessions();
  const connectorsCleared = await db.runTransaction(async (transaction) => {
    const { changes } = await transaction.run(
      `UPDATE users SET password_hash = ?, reset_token = NULL, reset_token_expires = NULL,
         api_key = NULL, api_key_enc = NULL, ${assignment} WHERE reset_token = ?`,
      [hash, ...values, storedToken],
    );
    if (changes === 0) throw staleLink();
    return (await transaction.run('DELETE FROM mcp_chei_firma WHERE user_id = ?', [account.id])).changes;
  });
  forgetAccount(account.id);
  // Whoever reads the account's mail is no stranger, however many others are guessing at its password.
  await noteAddress(account.email, address).catch((error: unknown) => {
    console.error('[Reset]', messageOf(error));
  });
  return { apiKeyCleared: account.api_key !== null, connectorsCleared };
}

/** Ends every other sign-in; answers the token with which this one goes on. Of two at once the second comes late. */
export function changePassword(userId: number, current: string, wanted: string): Promise<string> {
  return changesOf(userId, async () => {
    const user = await readSafeUser(userId);
    const oldHash = await readPasswordHash(userId);
    if (!user) throw new Refusal(404, 'Utilizator negăsit');
    if (!(await passwordFits(current, oldHash))) throw new Refusal(401, 'Parola curentă este incorectă');
    return storePassword(user, wanted);
  });
}

const changesOf = turnsOfEach();

/** The same in the desktop setting: the account on the web service comes first, its copy here follows. */
export async function changePasswordAtWebService(
  userId: number,
  current: string,
  wanted: string,
): Promise<string> {
  const user = await readSafeUser(userId);
  if (!user) throw new Refusal(404, 'Utilizator negăsit');
  await replaceRemotePassword(userId, current, wanted);
  return storePassword(user, wanted);
}

/** Ends every sign-in of the account and opens a new one. */
async function storePassword(user: SafeUser, wanted: string): Promise<string> {
  const hash = await hashPassword(wanted);
  const { assignment, values } = endingSessions();
  await getDatabase().run(
    `UPDATE users SET password_hash = ?, reset_token = NULL, reset_token_expires = NULL, ${assignment}
     WHERE id = ?`,
    [hash, ...values, user.id],
  );
  forgetAccount(user.id);
  return openSession(user);
}

function sendVerificationEmail(email: string, name: string | null | undefined, token: string): void {
  const { subject, html } = confirmationMail(publicPage(`/api/public/verify-email?token=${token}`), name);
  runInBackground('Email', () => sendEmail(email, subject, html));
}

function newToken(): string {
  return randomBytes(48).toString('hex');
}

function addressTaken(): Refusal {
  return new Refusal(409, 'Adresa de email este deja înregistrată');
}

function staleLink(): Refusal {
  return new Refusal(400, 'Link-ul de resetare este invalid sau a expirat.');
}
