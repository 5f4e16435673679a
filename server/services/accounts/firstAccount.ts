import { randomBytes } from 'node:crypto';
import type { Database } from '../../config/database.ts';
import { hashPassword } from './passwords.ts';

/**
 * A database without accounts gets a confirmed one, for whoever starts a new system; nobody else ever
 * sees its password. Null when there are accounts.
 */
export async function createFirstAccount(db: Database): Promise<{ email: string; password: string } | null> {
  if (await db.get('SELECT id FROM users LIMIT 1')) return null;
  const email = 'contabil@corvanta.local';
  const password = randomBytes(12).toString('base64url');
  await db.run('INSERT INTO users (email, password_hash, name, email_verified) VALUES (?, ?, ?, 1)', [
    email,
    await hashPassword(password),
    'Contabil',
  ]);
  return { email, password };
}
