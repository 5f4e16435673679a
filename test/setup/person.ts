import type { BrowserContextOptions } from 'playwright-core';
import { getDatabase } from '../../server/config/database.ts';
import { readSafeUser } from '../../server/services/accounts.ts';
import { generateToken } from '../../server/services/tokens.ts';
import { createUser } from '../fixtures/importFixture.ts';

/** A user who knows the application: their id and token, and the browser in which they are signed in. */
export async function person(base: string) {
  const userId = await createUser(getDatabase());
  await getDatabase().run('UPDATE users SET onboarding_completed = 1 WHERE id = ?', [userId]);
  const user = await readSafeUser(userId);
  if (!user) throw new Error('The new user is missing');
  const token = generateToken(user);
  const localStorage = [
    { name: 'token', value: token },
    { name: 'user', value: JSON.stringify(user) },
  ];
  const browser: BrowserContextOptions = {
    storageState: { cookies: [], origins: [{ origin: base, localStorage }] },
  };
  return { userId, token, browser };
}
