import { Secret, TOTP } from 'otpauth';
import QRCode from 'qrcode';
import type { TwoStepSetup } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { Refusal } from '../../utils/refusal.ts';
import { changeAccount, readPasswordHash } from './accounts.ts';
import { passwordFits } from './passwords.ts';
import { decryptSecret, encryptSecret } from '../../base/secrets.ts';

/**
 * A new secret for the authenticator app. Codes are asked for only once one was verified. Without the password
 * whoever finds a session open could shut the owner out for good.
 */
export async function setUpTwoStep(userId: number, password: string): Promise<TwoStepSetup> {
  await requirePassword(userId, password);
  const db = getDatabase();
  const account = await db.get<{ email: string }>('SELECT email FROM users WHERE id = ?', [userId]);
  if (!account) throw new Refusal(404, 'Utilizator negăsit');
  const secret = new Secret({ size: 10 }).base32;
  const { changes } = await db.run('UPDATE users SET totp_secret = ? WHERE id = ? AND totp_enabled = 0', [
    encryptSecret(secret),
    userId,
  ]);
  if (changes === 0) throw new Refusal(400, '2FA este deja activat');
  return { secret, qr: await QRCode.toDataURL(codesOf(secret, account.email).toString()) };
}

export async function switchTwoStepOn(userId: number, code: string): Promise<void> {
  const secret = await readSecret(userId);
  if (!secret) throw new Refusal(400, 'Configurează 2FA mai întâi');
  if (!codeFits(secret, code)) throw new Refusal(400, 'Cod invalid. Încearcă din nou.');
  await changeAccount(userId, { totp_enabled: 1 });
}

/** The password alone is enough: who lost the authenticator must get out. */
export async function switchTwoStepOff(userId: number, password: string): Promise<void> {
  await requirePassword(userId, password);
  await changeAccount(userId, { totp_enabled: 0, totp_secret: null });
}

async function requirePassword(userId: number, password: string): Promise<void> {
  const hash = await readPasswordHash(userId);
  if (hash === null) throw new Refusal(404, 'Utilizator negăsit');
  if (!(await passwordFits(password, hash))) throw new Refusal(401, 'Parolă incorectă');
}

/** The second step of a sign-in whose password was right. A code signs in once. */
export async function checkSignInCode(userId: number, code: string): Promise<void> {
  const wrong = wrongCodesOf(userId);
  if (wrong.count >= mostWrongCodes) {
    throw new Refusal(429, 'Prea multe coduri 2FA greșite. Încercați din nou peste 15 minute.');
  }
  // Counted before it is looked at: guesses that come at once count too.
  wrong.count += 1;
  const secret = await readSecret(userId);
  if (!secret || !codeFits(secret, code) || !(await useUp(userId))) {
    throw new Refusal(401, 'Cod 2FA invalid', { code: 'INVALID_2FA' });
  }
  wrong.count -= 1;
}

/** By account, since whoever has the password can guess from any number of addresses. */
const wrongCodes = new Map<number, { count: number; until: number }>();
const mostWrongCodes = 10;

function wrongCodesOf(userId: number) {
  const now = Date.now();
  for (const [id, { until }] of wrongCodes) if (until <= now) wrongCodes.delete(id);
  const known = wrongCodes.get(userId) ?? { count: 0, until: now + 15 * 60_000 };
  wrongCodes.set(userId, known);
  return known;
}

/** False when the code of this half minute has signed in already. */
async function useUp(userId: number): Promise<boolean> {
  const step = Math.floor(Date.now() / 30_000);
  const { changes } = await getDatabase().run(
    'UPDATE users SET totp_last_step = ? WHERE id = ? AND (totp_last_step IS NULL OR totp_last_step <> ?)',
    [step, userId, step],
  );
  return changes === 1;
}

async function readSecret(userId: number): Promise<string | null> {
  const account = await getDatabase().get<{ totp_secret: string | null }>(
    'SELECT totp_secret FROM users WHERE id = ?',
    [userId],
  );
  if (!account) throw new Refusal(404, 'Utilizator negăsit');
  return decryptSecret(account.totp_secret);
}

/** Only the code of the present half minute. Authenticators show it as "931 387", and people type what they see. */
function codeFits(secret: string, code: string): boolean {
  return codesOf(secret).validate({ token: code.replace(/\s/g, ''), window: 0 }) !== null;
}

function codesOf(secret: string, email = ''): TOTP {
  return new TOTP({ issuer: 'Corvanta', label: email, algorithm: 'SHA1', digits: 6, period: 30, secret });
}
