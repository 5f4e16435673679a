/*
 * Runs the server in desktop mode against a small web service started for these tests, and checks
 * how local accounts follow the ones kept there. A sign-in goes to the web service, and its answer
 * becomes a row in the local users table together with the web token for later calls. The tests
 * steer the web service through its fault, noProfile and expired switches and through its accounts
 * array, then look at both sides. The settings, the database and both servers are shared, so
 * beforeEach resets the switches, the accounts and the users.
 */
import bcrypt from 'bcrypt';
import { once } from 'node:events';
import { get } from 'node:http';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { startTestServer } from '../../../test/setup/server.ts';
import { startWebService } from '../../../test/peers/webService.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { getRemoteToken } from '../../services/accounts/webAccount.ts';

const db = getDatabase();
const password = 'parola Anei';
const unreachable = 'Nu se poate conecta la server. Verifică conexiunea la internet.';
const silent = 'Serverul nu răspunde. Verifică conexiunea la internet.';

let web: Awaited<ReturnType<typeof startWebService>>;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let base: string;

// The web service comes first because its address has to be in the settings, along with desktop
// mode, before the server under test starts.
beforeAll(async () => {
  web = await startWebService();
  Object.assign(settings, { desktop: true, webServiceUrl: web.url });
  ({ ask, base } = await startTestServer());
});
afterAll(async () => {
  await web.close();
  await closeDatabase();
});

beforeEach(async () => {
  Object.assign(web, { fault: null, noProfile: false, expired: false });
  // The array is emptied in place and not replaced, so anything that already holds it sees the new
  // accounts.
  web.accounts.splice(0);
  web.accounts.push({ id: 71, email: 'ana@exemplu.ro', password, name: 'Ana Pop' });
  await db.run('DELETE FROM users');
});

// Covers three ways in from outside: a page of another origin, a foreign host name and another
// network address.
it('answers its own pages on this computer, and nobody else', async () => {
  // Redirects are not followed, so the headers checked are those of the first reply.
  const reply = await fetch(base, { headers: { Origin: 'https://exemplu.ro' }, redirect: 'manual' });
  expect(reply.headers.get('access-control-allow-origin')).toBeNull();
  expect(reply.headers.get('cross-origin-resource-policy')).toBe('same-origin');
  // The foreign Host must be refused even though the forwarded header claims localhost. The plain
  // http client is used because it sends the Host header exactly as given.
  const renamed = get(base, { headers: { Host: 'exemplu.ro:3099', 'X-Forwarded-Host': 'localhost' } });
  expect(await once(renamed, 'response')).toMatchObject([{ statusCode: 403 }]);
  // Another address of this computer stands in for its network.
  await expect(fetch(base.replace('localhost', '127.0.0.2'))).rejects.toThrow();
});

it('sends whoever wants an account to the web site', async () => {
  expect(await ask('POST', '/api/auth/register')).toEqual({
    status: 400,
    body: {
      error: `Înregistrarea se face pe ${web.url}. Accesează site-ul pentru a crea un cont.`,
    },
  });
});

// The first sign-in creates the local row. The second comes after the name and password have
// changed on the web, with the address in other capitals, and must update that row and keep its
// id.
it('keeps one copy of an account that signs in there, however its address is typed', async () => {
  const first = await signIn();
  const id = first.body.user?.id;
  expect(first).toEqual({
    status: 200,
    body: {
      user: {
        id,
        email: 'ana@exemplu.ro',
        name: 'Ana Pop',
        role: 'user',
        totp_enabled: 0,
        onboarding_completed: 0,
      },
      token: expect.any(String),
    },
  });
  expect(await ask('GET', '/api/auth/me', { token: first.body.token })).toMatchObject({
    status: 200,
    body: { id, role: 'user' },
  });

  Object.assign(web.accounts[0] ?? {}, { name: 'Ana Popescu', password: 'parola nouă' });
  const second = await signIn({ email: 'Ana@Exemplu.ro', password: 'parola nouă' });
  expect(second.body.user).toMatchObject({ id, email: 'ana@exemplu.ro', name: 'Ana Popescu' });
  const copies = await db.all<{ password_hash: string; remote_token: string }>('SELECT * FROM users');
  expect(copies).toHaveLength(1);
  // The local hash follows the password that the web service has just accepted.
  expect(await bcrypt.compare('parola nouă', copies[0]?.password_hash ?? '')).toBe(true);
  // The web service's token contains the address in plain text, so its absence from the column
  // shows that the token is not stored as it is. getRemoteToken must still give back the original.
  expect(copies[0]?.remote_token).not.toContain('ana@exemplu.ro');
  expect(await getRemoteToken(id ?? 0)).toBe('token of ana@exemplu.ro');
});

// Separates refusals, which keep the status and words of the web service, from failures to get a
// usable answer, which become a 500 with a message of their own.
it('passes on what the web service answers, and says when it does not', async () => {
  const cases: [object, number, object][] = [
    [{ password: 'alta' }, 401, { error: 'Email sau parolă incorectă' }],
    [{ password: '' }, 400, { error: 'Email și parola sunt obligatorii' }],
  ];
  for (const [typed, status, body] of cases) expect(await signIn(typed)).toEqual({ status, body });

  web.fault = 'welcome page';
  expect(await signIn()).toEqual({ status: 500, body: { error: 'Răspuns invalid de la server' } });
  web.fault = 'silent';
  expect(await impatiently(signIn)).toEqual({ status: 500, body: { error: silent } });
  // None of the failed attempts so far may have left a local account behind.
  expect(await db.all('SELECT id FROM users')).toEqual([]);

  web.fault = null;
  // When the profile cannot be fetched, the sign-in still succeeds with the name that came in its
  // own reply.
  web.noProfile = true;
  expect(await signIn()).toMatchObject({ status: 200, body: { user: { name: 'Ana Pop' } } });

  // Nothing is expected to listen on port 1, so the connection is refused at once. That gives
  // another message than a server that accepts and stays silent.
  settings.webServiceUrl = 'http://127.0.0.1:1';
  expect(await signIn()).toEqual({ status: 500, body: { error: unreachable } });
  // beforeEach does not touch this setting, so it is put back here for the tests that follow.
  settings.webServiceUrl = web.url;
});

// The local copy took the code 12345674 at sign-in, and the web has since been given RO12345674.
// The form sends 12345674 again, unchanged from the local copy, and this must not overwrite the
// newer code, while the changed name does go through.
it('changes the profile of the account itself, from which the next sign-in takes it', async () => {
  Object.assign(web.accounts[0] ?? {}, { company_name: 'Contabil SRL', cui: '12345674' });
  const { token } = (await signIn()).body;
  await ask('PUT', '/api/auth/onboarding-complete', { token });
  // Meanwhile somebody gave the account another code on the web.
  Object.assign(web.accounts[0] ?? {}, { cui: 'RO12345674' });
  const body = { name: 'Ana Popescu', companyName: 'Contabil SRL', cui: '12345674' };
  expect(await ask('PUT', '/api/auth/profile', { token, body })).toMatchObject({ status: 200 });
  expect(web.accounts[0]).toMatchObject({
    name: 'Ana Popescu',
    company_name: 'Contabil SRL',
    cui: 'RO12345674',
  });
  const again = (await signIn()).body;
  // The name comes from the web, but onboarding_completed was set through this server before and
  // has to survive the refreshed copy.
  expect(again.user).toMatchObject({ name: 'Ana Popescu', onboarding_completed: 1 });
  expect(await ask('GET', '/api/auth/me', { token: again.token })).toMatchObject({
    body: { cui: 'RO12345674' },
  });

  // An expired web token stops the change with a 401 that asks for a new sign-in, although the
  // local token is still accepted.
  web.expired = true;
  expect(await ask('PUT', '/api/auth/profile', { token: again.token, body })).toMatchObject({
    status: 401,
    body: { error: expect.stringMatching(/^Sesiune expirată.*schimba profilul\.$/) },
  });
});

// Two-step sign-in is decided by the web service, and totp_enabled is the local mirror of it. The
// mirror may change only after the web service has confirmed the step.
it('hands the second step on and mirrors it', async () => {
  const { token, user } = (await signIn()).body;
  const post = (path: string, body?: unknown) => ask('POST', `/api/auth/2fa/${path}`, { token, body });
  // No WHERE is needed: beforeEach empties the table and this test signs in a single account.
  const isOn = async () => (await db.get('SELECT totp_enabled FROM users'))?.totp_enabled;
  const done = { status: 200, body: { success: true } };

  expect(await post('setup', { password })).toMatchObject({
    status: 200,
    body: { secret: expect.any(String) },
  });
  expect(await post('verify', { code: '654321' })).toEqual({
    status: 400,
    body: { error: 'Cod invalid. Încearcă din nou.' },
  });
  expect(await isOn()).toBe(0);
  expect(await post('verify', { code: '123456' })).toEqual(done);
  expect(await isOn()).toBe(1);
  // Without a code the reply asks for the second step and carries neither token nor user.
  expect(await signIn()).toEqual({ status: 200, body: { needs2FA: true, email: 'ana@exemplu.ro' } });
  expect((await signIn({ totpCode: '123456' })).body.user).toMatchObject({ id: user?.id, totp_enabled: 1 });

  web.expired = true;
  // The profile is refused then; the sign-in itself knows of the second step too.
  expect((await signIn({ totpCode: '123456' })).body.user).toMatchObject({ totp_enabled: 1 });
  // Three failures follow: an expired token, a silent server and an unreadable answer. After them
  // the mirror must still be 1, since switching off was never confirmed.
  expect(await post('disable', { password })).toEqual({
    status: 401,
    body: { error: 'Token invalid sau expirat' },
  });
  web.fault = 'silent';
  expect(await impatiently(() => post('disable', { password }))).toEqual({
    status: 500,
    body: { error: silent },
  });
  web.fault = 'welcome page';
  expect(await post('disable', { password })).toEqual({
    status: 500,
    body: { error: 'Răspuns invalid de la server' },
  });
  expect(await isOn()).toBe(1);
  Object.assign(web, { fault: null, expired: false });
  expect(await post('disable', { password })).toEqual(done);
  expect(await isOn()).toBe(0);

  // With no web token stored there is nothing to authorize the call with, so the user is told to
  // sign in again.
  await db.run('UPDATE users SET remote_token = NULL');
  expect(await post('setup', { password })).toEqual({
    status: 401,
    body: {
      error: 'Sesiune expirată. Deconectează-te și autentifică-te din nou pentru a gestiona 2FA.',
    },
  });
});

// The order matters: if the web service does not confirm the change, the local hash must stay as
// it was, or the two passwords would differ.
it('changes the password there first, then here, and goes on with the new sign-in', async () => {
  const { token, user } = (await signIn()).body;
  // A second sign-in of the same account, which has to stop working once the password changes.
  const other = (await signIn()).body.token;
  const change = (currentPassword: string) =>
    ask('POST', '/api/auth/change-password', {
      token,
      body: { currentPassword, newPassword: 'parola nouă' },
    });
  const hash = async () => String((await db.get('SELECT password_hash FROM users'))?.password_hash);

  expect(await change('alta')).toEqual({ status: 401, body: { error: 'Parola curentă este incorectă' } });
  web.fault = 'welcome page';
  expect(await change(password)).toEqual({ status: 500, body: { error: 'Răspuns invalid de la server' } });
  expect(await bcrypt.compare(password, (await hash()) ?? '')).toBe(true);

  web.fault = null;
  const changed = (await change(password)).body as { token: string };
  expect(web.accounts[0]?.password).toBe('parola nouă');
  expect(await bcrypt.compare('parola nouă', (await hash()) ?? '')).toBe(true);
  // The change makes the old web token useless, so the new one must have replaced it in the local
  // row.
  expect(await getRemoteToken(user?.id ?? 0)).toBe('token of ana@exemplu.ro after change 1');
  expect(await ask('GET', '/api/auth/me', { token: changed.token })).toMatchObject({ status: 200 });
  expect(await ask('GET', '/api/auth/me', { token: other })).toMatchObject({ status: 401 });
  expect(await signIn({ password: 'parola nouă' })).toMatchObject({ status: 200 });

  await db.run('UPDATE users SET remote_token = NULL');
  const { token: late } = (await signIn({ password: 'parola nouă' })).body;
  // The local token stays usable while the web token is gone, so the request gets past the sign-in
  // check and is refused for want of the web token.
  await db.run('UPDATE users SET remote_token = NULL');
  const body = { currentPassword: 'parola nouă', newPassword: password };
  expect(await ask('PUT', '/api/auth/change-password', { token: late, body })).toEqual({
    status: 401,
    body: { error: 'Sesiune expirată. Deconectează-te și autentifică-te din nou pentru a schimba parola.' },
  });
});

/**
 * Token and user are optional because a refusal, or a request for the second step, has neither.
 */
interface SignInReply {
  status: number;
  body: { token?: string; user?: { id: number } };
}

/**
 * Starts from the valid address and password; whatever is typed replaces them, so { password: '' }
 * tests a missing password with the address intact.
 */
function signIn(typed: object = {}): Promise<SignInReply> {
  const body = { email: 'ana@exemplu.ro', password, ...typed };
  return ask('POST', '/api/auth/login', { body }) as Promise<SignInReply>;
}

/** The 15 seconds that the web service has pass a hundred times faster. */
async function impatiently<T>(work: () => Promise<T>): Promise<T> {
  // At a scale of 0.01 the 15 seconds become 150 milliseconds. The old scale is restored even when
  // the work throws, so later tests keep their normal patience.
  const { timeoutScale } = settings.outside;
  settings.outside.timeoutScale = 0.01;
  try {
    return await work();
  } finally {
    settings.outside.timeoutScale = timeoutScale;
  }
}
