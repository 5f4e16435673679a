import { randomBytes } from 'node:crypto';
import { getDatabase } from '../../config/database.ts';
import { changeAccount } from './accounts.ts';
import { decryptSecret, encryptSecret, hashSecret } from '../../base/secrets.ts';

/** The account API key: found by its hash, shown to its owner from the encrypted copy. */
export async function findAccountByApiKey(key: string) {
  return getDatabase().get<{ id: number; email: string; is_active: number }>(
    'SELECT id, email, is_active FROM users WHERE api_key = ?',
    [hashSecret(key)],
  );
}

export async function readApiKey(userId: number): Promise<string | null> {
  const account = await getDatabase().get<{ api_key_enc: string | null }>(
    'SELECT api_key_enc FROM users WHERE id = ?',
    [userId],
  );
  return decryptSecret(account?.api_key_enc);
}

/** A new key; the one before stops working at once. */
export async function makeApiKey(userId: number): Promise<string> {
  const key = `cv_${randomBytes(30).toString('hex')}`;
  await changeAccount(userId, { api_key: hashSecret(key), api_key_enc: encryptSecret(key) });
  return key;
}

export async function clearApiKey(userId: number): Promise<void> {
  await changeAccount(userId, { api_key: null, api_key_enc: null });
}
