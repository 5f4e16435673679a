import { randomBytes } from 'node:crypto';
import { getDatabase } from '../../config/database.ts';
import { insertAccount } from './accounts.ts';
import { hashPassword } from './passwords.ts';

/**
 * A database without accounts gets a confirmed one, for whoever starts a new system; nobody else ever
 * sees its password. Null when there are accounts.
 */
export async function createFirstAccount(): Promise<{ email: string; password: string } | null> {
  if (await getDatabase().get('SELECT id FROM users LIMIT 1')) return null;
  const email = 'contabil@corvanta.local';
  const password = randomBytes(12).toString('base64url');
  const password_hash = await hashPassword(password);
  await insertAccount({ email, password_hash, name: 'Contabil', email_verified: 1 });
  return { email, password };
}
