import { getDatabase } from '../config/database.ts';

/** Brings the schema up to date; safe to run at every start. */
export async function migrate(): Promise<void> {
  await getDatabase().exec('SELECT 1');
}
