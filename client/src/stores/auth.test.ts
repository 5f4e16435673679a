/*
 * Runs the sign-in store against canned replies: the adapter of authHttp is replaced, so the
 * store's requests end there instead of on the network. Each test starts with a new Pinia, sets
 * the replies, calls store actions and then compares the store's state with localStorage. Tests
 * about other windows change localStorage behind the store's back or open a second Pinia over the
 * same storage. Replies must be set before the action that needs them, and a later call of
 * serverAnswers replaces the earlier ones for new requests.
 */
import { AxiosError, type InternalAxiosRequestConfig } from 'axios';
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, it, vi } from 'vitest';
import type { SafeUser } from '../../../contract/account.ts';
import { withBrowserStorage } from '../../../test/setup/browserStorage.ts';
import { authHttp } from '../api/http.ts';
import { authStore } from './auth.ts';
import { companySearches, keepSearches } from './companySearches.ts';

withBrowserStorage();
// The store reads user and token from localStorage when it is first used in a Pinia; a Pinia kept
// between tests would carry the last sign-in over.
beforeEach(() => setActivePinia(createPinia()));

/**
 * Without a name, userName falls back to the email. The fields for two-step sign-in are set so
 * that the invitation is due; the table of invitations below varies them one at a time.
 */
const user: SafeUser = {
  id: 1,
  email: 'ana@exemplu.ro',
  name: null,
  company_name: null,
  cui: null,
  role: 'user',
  totp_enabled: 0,
  onboarding_completed: 1,
  theme: 'light',
  twofa_prompt_dismissed: 0,
  twofa_remind_after: null,
  created_at: '2025-01-01T00:00:00.000Z',
};

/** What the account routes answer, by path; a missing path is refused. */
function serverAnswers(replies: Record<string, unknown>) {
  // Filled as requests arrive, so a test can hold on to the array and look into it later.
  const requests: InternalAxiosRequestConfig[] = [];
  authHttp.defaults.adapter = async (config) => {
    requests.push(config);
    // Awaiting lets a test give a plain value, a promise it settles later, or a rejected one that
    // stands for a failure without a response.
    const data = await replies[config.url ?? ''];
    const reply = { data, status: 200, statusText: '', headers: {}, config };
    // axios leaves the check of the status to its adapter, so this one has to throw by itself. The
    // 401 is one of the two statuses that fetchUser takes as the end of a sign-in.
    if (data === undefined)
      throw new AxiosError('refused', undefined, config, null, { ...reply, status: 401 });
    return reply;
  };
  return requests;
}

it('signs in only once the code is given', async () => {
  const auth = authStore();
  // A reply with needs2FA makes login return before setAuth, so neither the store nor the storage
  // gets a token.
  serverAnswers({ '/login': { needs2FA: true, email: user.email } });
  await auth.login({ email: user.email, password: 'x', totpCode: '' });
  expect([auth.isAuthenticated, localStorage.getItem('token')]).toEqual([false, null]);

  serverAnswers({ '/login': { user, token: 't1' } });
  await auth.login({ email: user.email, password: 'x', totpCode: '123456' });
  expect([auth.isAuthenticated, auth.userName]).toEqual([true, 'ana@exemplu.ro']);
  expect([localStorage.getItem('token'), localStorage.getItem('user')]).toEqual(['t1', JSON.stringify(user)]);
});

it('tells at registration where the person came from', async () => {
  localStorage.setItem('cv_src', '{"r":"https://exemplu.ro","l":"/"}');
  const requests = serverAnswers({ '/register': { needsVerification: true, email: user.email } });
  const account = { email: user.email, password: 'x', name: '', companyName: '', cui: '' };
  await authStore().register(account);
  localStorage.setItem('cv_src', 'not JSON');
  await authStore().register(account);
  // axios has already turned the body into JSON text by the time the adapter sees it. Text in
  // cv_src that does not parse becomes undefined, and JSON leaves undefined fields out.
  const [known, unknown] = requests.map((request) => JSON.parse(request.data));
  expect(known.signupSource).toEqual({ r: 'https://exemplu.ro', l: '/' });
  expect(unknown).not.toHaveProperty('signupSource');
  expect(authStore().isAuthenticated).toBe(false);
});

it('signs out an account that is refused, but not the one that has replaced it', async () => {
  const auth = authStore();
  auth.setAuth(user, 'old');
  let refuse = (_: Error) => {};
  // The promise hands out its reject function at once, so the test decides when "/me" fails.
  serverAnswers({ '/me': new Promise((_, reject) => (refuse = reject)) });
  const late = auth.fetchUser();
  // The second account signs in while the request of the first is still open.
  auth.setAuth({ ...user, id: 2 }, 'new');
  await vi.waitFor(() => refuse(new Error('expired')));
  await late;
  expect([auth.token, auth.user?.id]).toEqual(['new', 2]);

  // A network error has no response, so its status counts as 0, which is neither 401 nor 404, and
  // the sign-in stays.
  serverAnswers({ '/me': Promise.reject(new AxiosError('Network Error')) });
  await auth.fetchUser();
  expect(auth.token).toBe('new');

  // With no replies at all "/me" is refused with 401, and the stored token is still the one that
  // was sent: now the account is signed out.
  serverAnswers({});
  await auth.fetchUser();
  expect([auth.token, localStorage.getItem('token'), localStorage.getItem('user')]).toEqual([
    null,
    null,
    null,
  ]);
});

it.each([
  ['ended', null],
  ['given way to another one in a second window', 'other'],
])('keeps a late answer out of the browser when the sign-in has %s', async (_what, stored) => {
  const auth = authStore();
  auth.setAuth(user, 'old');
  // Without a stored record signed() finds no matching person and goes on with "old" instead of
  // taking the token from storage.
  localStorage.removeItem('user');
  if (stored) localStorage.setItem('token', stored);
  else localStorage.removeItem('token');
  // The answer reaches the store, but setUser does not write it to storage, because the token
  // there is no longer "old".
  serverAnswers({ '/me': user });
  await auth.fetchUser();
  // The refusal concerns "old" while storage holds another token or none, so fetchUser does not
  // log out and "other" survives.
  serverAnswers({});
  await auth.fetchUser();
  expect([localStorage.getItem('token'), localStorage.getItem('user')]).toEqual([stored, null]);
});

it('goes on with the token that a change of password brings, in every window', async () => {
  // Two Pinias over one localStorage act as two windows: separate state, shared storage.
  const [auth, otherWindow] = [authStore(), authStore(createPinia())];
  auth.setAuth(user, 'old');
  otherWindow.setAuth(user, 'old');
  const requests = serverAnswers({ '/change-password': { success: true, token: 'new' }, '/me': user });
  await auth.changePassword('parola', 'parola nouă');
  expect([auth.token, localStorage.getItem('token')]).toEqual(['new', 'new']);
  // This window still has "old" in its state. Before sending, signed() sees the same user id in
  // storage and takes the token stored beside it.
  await otherWindow.fetchUser();
  expect(requests.at(-1)?.headers.Authorization).toBe('Bearer new');
});

it('ends the sign-in on the server too, and leaves nothing of the account in the browser', () => {
  const auth = authStore();
  auth.setAuth(user, 't');
  keepSearches([{ id: 1, cui: '14399840', denumire: 'Exemplu SRL', searched_at: '' }]);
  const requests = serverAnswers({});
  auth.signOut();
  expect([auth.token, localStorage.getItem('token'), companySearches()]).toEqual([null, null, []]);
  // signOut does not wait for its request, which reaches the adapter only after the checks above.
  // Its header was built before the token was cleared, hence "Bearer t".
  return vi.waitFor(() =>
    expect(requests.map(({ url, headers }) => [url, headers.Authorization])).toEqual([
      ['/logout', 'Bearer t'],
    ]),
  );
});

it('waits for the deletion of an account however long it takes, then signs out', async () => {
  const auth = authStore();
  auth.setAuth(user, 't');
  const requests = serverAnswers({ '/account': { success: true } });
  await auth.deleteAccount('parola');
  // For axios a timeout of 0 means no limit.
  expect([requests[0]?.timeout, auth.isAuthenticated]).toEqual([0, false]);
});

it('keeps the theme that was chosen last, whichever reply comes last', async () => {
  const auth = authStore();
  auth.setAuth(user, 't');
  let reply = (_: object) => {};
  serverAnswers({ '/theme': new Promise((resolve) => (reply = resolve)) });
  const slow = auth.setTheme('dark');
  // axios copies its defaults into a request when it starts, so the slow one keeps the adapter
  // with the held reply and only the second gets this one.
  serverAnswers({ '/theme': { success: true } });
  await auth.setTheme('light');
  // The reply for "dark" comes last, but a newer call of setTheme has begun since, so it no longer
  // changes the user.
  reply({ success: true });
  await slow;
  expect(auth.user?.theme).toBe('light');
});

// The last two rows mark the limit: with the clock at 12:00:00 a reminder for that very second is
// due, one for a second later is not.
it.each<[Partial<SafeUser>, boolean]>([
  [{}, true],
  [{ totp_enabled: 1 }, false],
  [{ twofa_prompt_dismissed: 1 }, false],
  [{ role: 'admin' }, false],
  [{ twofa_remind_after: '2025-06-10 12:00:00' }, true],
  [{ twofa_remind_after: '2025-06-10 12:00:01' }, false],
])('invites %o to two-step sign-in: %s', (fields, invited) => {
  vi.useFakeTimers({ now: new Date('2025-06-10T12:00:00Z') });
  const auth = authStore();
  auth.setAuth({ ...user, ...fields }, 't');
  expect(auth.shouldShow2FAPrompt()).toBe(invited);
  vi.useRealTimers();
});

it('asks again a week after the invitation was put off', async () => {
  vi.useFakeTimers({ now: new Date('2025-06-10T12:00:00Z') });
  const auth = authStore();
  auth.setAuth(user, 't');
  serverAnswers({ '/2fa-prompt': { success: true } });
  await auth.dismiss2FAPrompt('snooze');
  expect(auth.shouldShow2FAPrompt()).toBe(false);
  // Put off on 10 June at 12:00, the reminder falls on 17 June at 12:00, and that exact moment
  // already counts as due.
  vi.setSystemTime(new Date('2025-06-17T12:00:00Z'));
  expect(auth.shouldShow2FAPrompt()).toBe(true);
  vi.useRealTimers();
});
