import type { SafeUser } from '../../../contract/account.ts';
import { keepSearches } from './companySearches.ts';

/** The signed-in user as the server last answered it. */
export type StoredUser = SafeUser;

/*
 * The sign-in as it survives a reload. The guard and the HTTP clients read it here at the moment of
 * each decision; only the sign-in store and a refused token change it.
 */

export function storedToken(): string | null {
  return localStorage.getItem('token') || null;
}

export function storedUser(): StoredUser | null {
  return readJson('user') as StoredUser | null;
}

export function storeUser(user: StoredUser | null): void {
  shown = user?.id;
  if (user) localStorage.setItem('user', JSON.stringify(user));
  else localStorage.removeItem('user');
}

export function storeToken(token: string | null): void {
  if (token) localStorage.setItem('token', token);
  else localStorage.removeItem('token');
}

/** Whoever comes to this browser next finds nothing of the account. */
export function forgetSignIn(): void {
  storeUser(null);
  storeToken(null);
  keepSearches([]);
}

/** The person whose pages this window shows. */
let shown: number | undefined;

/** All windows of a browser share one sign-in: when another changes it to somebody else's, this one begins anew. */
export function followOtherWindows(): void {
  shown = storedUser()?.id;
  window.addEventListener('storage', ({ key }) => {
    if (key === 'user') isStillShown();
  });
}

/** Whether this window still shows the pages of somebody who has signed out in another one. */
export const isSignedOutElsewhere = (): boolean => shown !== undefined && storedToken() === null;

/** For what is sent to the server: nothing goes there in the name of somebody who has signed in elsewhere meanwhile. */
export function tokenToSend(): string | null {
  // A window that was open before anybody signed in shows from now on the pages of whoever has.
  shown ??= storedUser()?.id;
  return isStillShown() ? storedToken() : null;
}

function isStillShown(): boolean {
  const signedIn = storedUser()?.id;
  if (shown === undefined || signedIn === shown) return true;
  // Without anybody, the server's refusal leads to the sign-in page.
  if (signedIn !== undefined) window.location.reload();
  return false;
}

/** A value that is missing or does not parse counts as absent. */
export function readJson(key: string): unknown {
  const text = localStorage.getItem(key);
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
