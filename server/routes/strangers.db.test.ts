/*
 * Tries to get into accounts with things that should not open them, or no longer: a token in an
 * address, a session that was signed out, old links and keys, guessed passwords and the portal's
 * key. Every test gets a new user and a session of that user, so password changes, roles and
 * blocked accounts do not carry over. Requests go to the running server, and states that would
 * otherwise need mail or an administrator are written straight to the database or set through the
 * services. Most tests show first that the way in works, and then that it is closed after the
 * change.
 */
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { auditFile, companyCode } from '../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../test/fixtures/importFixture.ts';
import { programOf } from '../../test/setup/program.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { hashPassword } from '../services/accounts/passwords.ts';
import { randomUUID } from 'node:crypto';
import { settings } from '../config/settings.ts';
import { getDatabase } from '../config/database.ts';
import { hashSecret } from '../base/secrets.ts';
import { openSession, shareAuditReport, shareLink } from '../services/accounts/activeAccounts.ts';
import { readSafeUser } from '../services/accounts/accounts.ts';
import { changeUser } from '../services/support/users.ts';
import { issueClientKey } from '../services/assistant/mcp/clientKeys.ts';

/** What people try who are not, or no longer, let into an account. */

const db = getDatabase();
let base: string;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let userId: number;
let token: string;

beforeAll(async () => ({ base, ask } = await startTestServer()));
// The user comes first, because signIn reads the id that is set here.
beforeEach(async () => {
  userId = await createUser(db);
  token = await signIn();
});

it("lets no page of a stranger act in an account whose token it puts into a form's address", async () => {
  const address = `${base}/api/efactura/connect?token=${token}`;
  // URLSearchParams makes fetch send the body as an ordinary web form, the kind a page elsewhere
  // can submit without asking.
  const reply = await fetch(address, { method: 'POST', body: new URLSearchParams({ label: 'x' }) });
  expect([reply.status, reply.headers.get('set-cookie')]).toEqual([401, null]);
  for (const method of ['POST', 'PUT', 'DELETE'] as const) {
    expect((await ask(method, `/api/auth/theme?token=${token}`, { body: { theme: 'dark' } })).status).toBe(
      401,
    );
  }
  // A token in the address is still enough for reading. The unchanged light theme also proves that
  // none of the three attempts above had an effect.
  expect(await ask('GET', `/api/auth/me?token=${token}`)).toMatchObject({
    status: 200,
    body: { theme: 'light' },
  });
});

it('opens nothing with what a signed-out browser remembers', async () => {
  // A second session of the same user, which has to survive the signing out of the first.
  const elsewhere = await signIn();
  const remembered = `/api/auth/me?token=${token}`;
  expect((await ask('GET', remembered)).status).toBe(200);
  expect(await ask('POST', '/api/auth/logout', { token })).toEqual({ status: 200, body: { success: true } });
  expect((await ask('GET', remembered)).status).toBe(401);
  expect((await ask('POST', '/api/auth/logout', { token })).status).toBe(401);
  expect((await ask('GET', '/api/auth/me', { token: elsewhere })).status).toBe(200);
  // Looks for the last twenty characters of the token, so that it would be found even if it were
  // stored within a longer value.
  expect(JSON.stringify(await db.all('SELECT * FROM used_links'))).not.toContain(token.slice(-20));
});

it('closes connectors and links of an account whose password was reset, and links of one that is switched off', async () => {
  const { importId } = await importFixture(db, auditFile(), { userId });
  await db.run("UPDATE imports SET status = 'verified' WHERE id = ?", [importId]);
  const program = await programOf(userId, () => base);
  // Issues new links at each call, using whatever key program holds at that moment. The three
  // kinds are a report link, a shared audit report and an invoice link, and the statuses below
  // follow that order.
  const links = async () => {
    const { body } = await program.ask(`/api/v1/imports/${importId}/report-links`);
    return [
      new URL(String(body.verificari_pdf)).pathname,
      `/api/public/verify-saft/${importId}/pdf?token=${encodeURIComponent(await shareAuditReport(userId, importId))}`,
      // There is no such invoice: 404 says that the link was let in.
      `/api/public/efactura/pdf/${await shareLink(userId, 'invoice', { inv: 1 }, 60)}`,
    ];
  };
  const open = (addresses: string[]) =>
    Promise.all(addresses.map(async (address) => (await ask('GET', address)).status));
  const issued = await links();
  expect(await open(issued)).toEqual([200, 200, 404]);
  await changeUser(userId, { is_active: 0 });
  // The links themselves are unchanged, so it is the state of the account that shuts them, not
  // their age.
  expect(await open(issued)).toEqual([401, 403, 401]);
  await changeUser(userId, { is_active: 1 });

  const { api_key } = await issueClientKey(userId, companyCode(1234567), '');
  const read = () => fetch(`${base}/api/mcp?api_key=${api_key}`).then(({ status }) => status);
  // This address does not answer GET, so 405 says that the key was accepted. After the reset the
  // same request gives 401.
  expect(await read()).toBe(405);
  await mailResetToken();
  const body = { token: resetToken, password: 'parola nouă' };
  expect(await ask('POST', '/api/auth/reset-password', { body })).toMatchObject({
    status: 200,
    body: { apiKeyCleared: true, connectorsCleared: 1 },
  });
  expect(await read()).toBe(401);
  // The account is active again by now, so it is the reset that keeps the earlier links shut.
  expect(await open(issued)).toEqual([401, 403, 401]);
  const anew = await programOf(userId, () => base);
  // Copies the new key into the same object that links uses, so the next call issues its links
  // with it.
  Object.assign(program, anew);
  expect(await open(await links())).toEqual([200, 200, 404]);
});

it('ends a reset link that was asked for before the password was changed', async () => {
  await db.run('UPDATE users SET password_hash = ? WHERE id = ?', [await hashPassword('parola', 4), userId]);
  // The token would run until 2999, so only the change of password that follows can be what ends
  // it.
  await mailResetToken();
  const change = { currentPassword: 'parola', newPassword: 'parola nouă' };
  expect((await ask('PUT', '/api/auth/change-password', { token, body: change })).status).toBe(200);
  const body = { token: resetToken, password: 'parola altcuiva' };
  expect(await ask('POST', '/api/auth/reset-password', { body })).toEqual({
    status: 400,
    body: { error: 'Link-ul de resetare este invalid sau a expirat.' },
  });
});

it('stops who guesses a password from many addresses, and lets the owner in meanwhile', async () => {
  const user = await readSafeUser(userId);
  await db.run('UPDATE users SET password_hash = ? WHERE id = ?', [await hashPassword('parola', 4), userId]);
  const from = async (address: string, password: string) => {
    const headers = { 'Content-Type': 'application/json', 'X-Forwarded-For': address };
    const body = JSON.stringify({ email: user?.email, password });
    const reply = await fetch(`${base}/api/auth/login`, { method: 'POST', headers, body });
    return reply.status;
  };
  // Signing in from here with the right password makes the place known. The address ending in ::99
  // shares its first four groups, 2001:db8:1:2, and is therefore let in later while others are
  // stopped.
  const home = '2001:db8:1:2::1';
  expect(await from(home, 'parola')).toBe(200);
  // Spreads 110 guesses over six addresses, so none sends more than 19. Still only 100 are
  // examined and ten get 429, which shows that they are counted together for the account.
  const guesses = Array.from({ length: 110 }, (_, i) => from(`192.0.2.${i % 6}`, `greșită ${i}`));
  const replies = await Promise.all(guesses);
  expect([401, 429].map((status) => replies.filter((one) => one === status).length)).toEqual([100, 10]);
  // Even the right password is refused here, so the answer does not tell a guesser that it was
  // found.
  expect(await from('192.0.2.1', 'parola')).toBe(429);
  // The same connection, from another of its addresses.
  expect(await from('2001:db8:1:2::99', 'greșită')).toBe(401);
  expect(await from('2001:db8:1:2::99', 'parola')).toBe(200);

  // From a new place whoever reads the account's mail comes in.
  expect(await from('10.99.0.1', 'parola')).toBe(429);
  // The reset is sent from the very address that was just refused. After it the new password works
  // there, which leaves the owner a way in while the guessing is still being held off.
  await mailResetToken();
  const reset = await fetch(`${base}/api/auth/reset-password`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Forwarded-For': '10.99.0.1' },
    body: JSON.stringify({ token: resetToken, password: 'parola nouă' }),
  });
  expect([reset.status, await from('10.99.0.1', 'parola nouă')]).toEqual([200, 200]);
});

it("opens no administrator's account to the holder of the portal's key", async () => {
  const user = await readSafeUser(userId);
  const fromPortal = (route: string) => askAsPortal(route, { email: user?.email, name: 'Ana' });
  // Both links are issued while the user is an ordinary one. The first exchange shows that such
  // links work, and the other link is kept until the role has changed.
  const [earlier, other] = [await fromPortal('sso-link'), await fromPortal('sso-link')];
  const exchange = ({ body }: typeof earlier) =>
    ask('GET', `/api/auth/sso-exchange${new URL(String(body.url)).search}`);
  expect((await exchange(other)).status).toBe(200);
  await changeUser(userId, { role: 'admin' });
  const refused = {
    status: 403,
    body: { error: 'Conturile de administrator nu se deschid din portal. Autentificați-vă cu parola.' },
  };
  expect(await fromPortal('provision')).toEqual(refused);
  expect(await fromPortal('sso-link')).toEqual(refused);
  // A link issued before the promotion is refused as well, so the role is checked when the link is
  // used and not only when it is made.
  expect(await exchange(earlier)).toEqual(refused);
});

it('refuses an address without end at once', async () => {
  // Sixty thousand dots between two at signs. A pattern that tries every way of dividing them
  // would need time that grows much faster than the length, and would hold up the server
  // meanwhile.
  const email = `a@${'.'.repeat(60_000)}@`;
  expect(await ask('POST', '/api/public/tickets', { body: { email, subject: 'x', message: 'x' } })).toEqual({
    status: 400,
    body: { error: 'Adresa de email nu este validă' },
  });
  expect(await askAsPortal('provision', { email })).toEqual({
    status: 400,
    body: { error: 'Email invalid sau lipsă.' },
  });
});

async function askAsPortal(route: string, body: object) {
  // Sets a key only if there is none, then sends the same one. The server reads the same settings
  // object, so the two agree.
  settings.privateApiKey ??= randomUUID();
  const reply = await fetch(`${base}/api/private/partner/${route}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Private-Api-Key': settings.privateApiKey },
    body: JSON.stringify(body),
  });
  return { status: reply.status, body: (await reply.json()) as Record<string, unknown> };
}

/**
 * Declared below the tests that use it, which is possible because they run only after the whole
 * module has been evaluated.
 */
const resetToken = 'the mailed token';

/**
 * Does what asking for a reset would leave behind, without any mail: the table gets only the hash,
 * and the tests know the token itself. The far expiry keeps time from deciding a result. It
 * applies to the current userId.
 */
async function mailResetToken(): Promise<void> {
  await db.run("UPDATE users SET reset_token = ?, reset_token_expires = '2999-01-01 00:00:00' WHERE id = ?", [
    hashSecret(resetToken),
    userId,
  ]);
}

async function signIn(): Promise<string> {
  const user = await readSafeUser(userId);
  // Stops with a clear message if the hook has not created the user, and lets the value be passed
  // on as one that is not null.
  if (!user) throw new Error('There is no such user');
  return openSession(user);
}
