import type { BrowserContextOptions } from 'playwright-core';
import { getDatabase } from '../../server/config/database.ts';
import { readSafeUser } from '../../server/services/accounts/accounts.ts';
import { generateToken } from '../../server/base/tokens.ts';
import { createUser } from '../fixtures/importFixture.ts';

interface Account {
  role?: 'user' | 'admin';
  /** Unless told otherwise, a person knows the application. */
  onboarding_completed?: 0 | 1;
  /** Nor is anybody invited to two-step sign-in. */
  twofa_prompt_dismissed?: 0 | 1;
}

/** Somebody with an account: their id and token, and the browser in which they are signed in. */
export async function person(
  base: string,
  { role = 'user', onboarding_completed = 1, twofa_prompt_dismissed = 1 }: Account = {},
) {
  const userId = await createUser(getDatabase());
  await getDatabase().run(
    'UPDATE users SET role = ?, onboarding_completed = ?, twofa_prompt_dismissed = ? WHERE id = ?',
    [role, onboarding_completed, twofa_prompt_dismissed, userId],
  );
  return { userId, ...(await signIn(base, userId)) };
}

/** The same person in another browser, signed in only now. */
export async function signIn(base: string, userId: number) {
  const user = await readSafeUser(userId);
  if (!user) throw new Error('There is no such user');
  const token = generateToken(user);
  const localStorage = [
    { name: 'token', value: token },
    { name: 'user', value: JSON.stringify(user) },
  ];
  const browser: BrowserContextOptions = {
    storageState: { cookies: [], origins: [{ origin: base, localStorage }] },
  };
  return { token, browser };
}
