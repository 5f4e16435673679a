import { getDatabase } from '../config/database.ts';
import { migrate } from '../migrate/index.ts';
import { createFirstAccount } from '../services/firstAccount.ts';

/** A new database gets one account, so that whoever starts the system can sign in. */
export async function prepareFirstStart(): Promise<{ email: string; password: string } | null> {
  await migrate();
  const db = getDatabase();
  const accounts = await db.get<{ n: number }>('SELECT COUNT(*) AS n FROM users');
  return accounts?.n === 0 ? createFirstAccount(db) : null;
}
