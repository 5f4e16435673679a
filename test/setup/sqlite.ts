/*
 * Selects SQLite for a test file and closes its database afterwards.
 */
import { afterAll } from 'vitest';

process.env.DB_TYPE = 'sqlite';

afterAll(async () => {
  const { closeDatabase } = await import('../../server/config/database.ts');
  await closeDatabase();
});
