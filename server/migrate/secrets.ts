import type { Database } from '../config/database.ts';
import { encryptSecret, hashSecret } from '../base/secrets.ts';

/**
 * Keys, two-step secrets and tokens that older versions stored in clear: keys become their hash with
 * an encrypted copy for their owner, the others are encrypted.
 */
export async function protectStoredSecrets(db: Database): Promise<void> {
  for (const table of ['users', 'mcp_chei_firma']) {
    const clear = await db.all<{ id: number; api_key: string }>(
      `SELECT id, api_key FROM ${table} WHERE api_key IS NOT NULL AND api_key_enc IS NULL`,
    );
    for (const { id, api_key } of clear) {
      await db.run(`UPDATE ${table} SET api_key = ?, api_key_enc = ? WHERE id = ?`, [
        hashSecret(api_key),
        encryptSecret(api_key),
        id,
      ]);
    }
  }

  // An encrypted text has at least 40 characters and no point.
  const clear = await db.all<{ id: number; totp_secret: string | null; remote_token: string | null }>(
    `SELECT id, totp_secret, remote_token FROM users
     WHERE LENGTH(totp_secret) BETWEEN 1 AND 39 OR remote_token LIKE '%.%'`,
  );
  for (const { id, totp_secret, remote_token } of clear) {
    await db.run('UPDATE users SET totp_secret = ?, remote_token = ? WHERE id = ?', [
      totp_secret && totp_secret.length < 40 ? encryptSecret(totp_secret) : totp_secret,
      remote_token?.includes('.') ? encryptSecret(remote_token) : remote_token,
      id,
    ]);
  }
}
