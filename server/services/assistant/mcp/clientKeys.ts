/*
 * Issues, lists, resolves and revokes the keys that open an account, or one firm of it, to an
 * assistant. Issuing stores a key twice: a hash, by which an incoming key is later found, and an
 * encrypted copy, from which the list can show it again. Firms come from the account's stored
 * imports, which decide whether a key may be issued and lend the list its names. Changes to a key
 * are bound to the user's id as well as the key's own.
 */
import { randomBytes } from 'node:crypto';
import type { ClientKey } from '../../../../contract/clientKeys.ts';
import { cuiCanonic, digitsOfCode, firmCode } from '../../../../contract/companyCodes.ts';
import { decryptSecret, encryptSecret, hashSecret } from '../../../base/secrets.ts';
import { getDatabase } from '../../../config/database.ts';
import { isoTime } from '../../../utils/clock.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { findAccountByApiKey } from '../../accounts/apiKeys.ts';
import { importsOfFirm, storedImports } from './imports.ts';
import type { Caller } from './caller.ts';

/** Whom a key lets in: an account's own key to all of it, a client's key to one firm. Null for any other. */
export async function callerOf(key: string): Promise<Caller | null> {
  // The account's own key is tried first; if its account is inactive the answer is null and client
  // keys are not searched.
  const account = await findAccountByApiKey(key);
  if (account) return account.is_active ? { userId: account.id, scope: null } : null;
  // The join makes a client's key stop working while its issuer is inactive, though its row
  // remains.
  const client = await getDatabase().get<{ id: number; user_id: number; cui: string }>(
    `SELECT client.id, client.user_id, client.cui FROM mcp_chei_firma client JOIN users issuer ON issuer.id = client.user_id
     WHERE client.api_key = ? AND issuer.is_active = 1`,
    [hashSecret(key)],
  );
  return client ? { userId: client.user_id, scope: client.cui, connector: client.id } : null;
}

/** Newest first, each with the firm's name while the account holds its books. */
export async function listClientKeys(userId: number): Promise<ClientKey[]> {
  const keys = await getDatabase().all<Omit<ClientKey, 'api_key' | 'denumire'> & { api_key_enc: string }>(
    'SELECT id, cui, label, api_key_enc, created_at FROM mcp_chei_firma WHERE user_id = ? ORDER BY id DESC',
    [userId],
  );
  if (keys.length === 0) return [];
  // Both sides go through firmCode, so differently written codes still meet; of several imports of
  // one firm, the last one's name stays.
  const names = new Map((await storedImports(userId)).map((file) => [firmCode(file.cui), file.company_name]));
  return keys.map(({ api_key_enc, ...key }) => ({
    ...key,
    api_key: decryptSecret(api_key_enc) ?? '',
    denumire: names.get(firmCode(key.cui)) ?? null,
  }));
}

export async function issueClientKey(userId: number, sent: string, note: string) {
  const cui = cuiCanonic(digitsOfCode(sent));
  if (cui === '') throw new Refusal(400, 'CUI invalid.');
  if ((await importsOfFirm(userId, cui)).length === 0) {
    throw new Refusal(404, 'Firma nu există în contul tău (încarcă întâi o declarație SAF-T a ei).');
  }
  // 30 random bytes become 60 hex digits, 64 characters with the prefix.
  const api_key = `cvc_${randomBytes(30).toString('hex')}`;
  const label = note.trim().slice(0, 100) || null;
  await getDatabase().run(
    'INSERT INTO mcp_chei_firma (user_id, cui, label, api_key, api_key_enc, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    [userId, cui, label, hashSecret(api_key), encryptSecret(api_key), isoTime()],
  );
  return { cui, label, api_key };
}

/** The key opens nothing from the next request on. */
export async function revokeClientKey(userId: number, id: number | null): Promise<void> {
  const own = await getDatabase().get('SELECT id FROM mcp_chei_firma WHERE id = ? AND user_id = ?', [
    id,
    userId,
  ]);
  if (!own) throw new Refusal(404, 'Cheia nu există.');
  await getDatabase().run('DELETE FROM mcp_chei_firma WHERE id = ? AND user_id = ?', [id, userId]);
}

/** The keys that open this firm. */
export async function clientKeysOf(userId: number, cui: string): Promise<number[]> {
  const keys = await getDatabase().all<{ id: number; cui: string }>(
    'SELECT id, cui FROM mcp_chei_firma WHERE user_id = ?',
    [userId],
  );
  // Codes are compared here and not in SQL, because firmCode has to level both spellings first.
  return keys.filter((key) => firmCode(key.cui) === firmCode(cui)).map(({ id }) => id);
}
