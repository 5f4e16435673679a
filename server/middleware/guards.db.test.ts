/*
 * Sends requests through the guards to a running server and compares status and body. Three small
 * routes, each behind other guards, answer with the user that the guard has put on the request, so
 * a reply shows who was let in and as whom. They are mounted before the server starts. Each test
 * begins with one active administrator and a token for that account, then changes the row or its
 * keys and asks again.
 */
import { Router, type Request, type Response } from 'express';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { startTestServer } from '../../test/setup/server.ts';
import { getDatabase } from '../config/database.ts';
import { clearApiKey, makeApiKey, readApiKey } from '../services/accounts/apiKeys.ts';
import { generateToken } from '../base/tokens.ts';
import { requireAdmin } from './adminCheck.ts';
import { apiKeyAuth } from './apiKeyAuth.ts';
import { forgetAccount } from '../services/accounts/activeAccounts.ts';
import { authMiddleware, signedInUser } from './auth.ts';

const db = getDatabase();
const answerUser = (request: Request, response: Response) => void response.json(signedInUser(request));
const routes = Router();
routes.get('/signed-in', authMiddleware, answerUser);
routes.get('/admin', authMiddleware, requireAdmin, answerUser);
routes.get('/key', apiKeyAuth, answerUser);

const refused = (status: number, error: string) => ({ status, body: { error } });

let server: Awaited<ReturnType<typeof startTestServer>>;
let id: number;
let token: string;

beforeAll(async () => {
  const { mounts } = await import('../routes/mounts.ts');
  mounts.unshift({ path: '/guarded', router: async () => routes });
  server = await startTestServer();
});

beforeEach(async () => {
  await db.run('DELETE FROM users');
  ({ lastInsertRowid: id } = await db.run(
    "INSERT INTO users (email, password_hash, role) VALUES ('ana@exemplu.ro', '-', 'admin')",
  ));
  token = generateToken({ id, email: 'ana@exemplu.ro', role: 'admin' });
});

it('shuts a switched-off account out as soon as it is forgotten, and lets it in again', async () => {
  const enter = () => server.ask('GET', '/guarded/signed-in', { token });
  expect(await enter()).toMatchObject({ status: 200, body: { id, email: 'ana@exemplu.ro', role: 'admin' } });
  for (const active of [0, 1]) {
    await db.run('UPDATE users SET is_active = ? WHERE id = ?', [active, id]);
    // The UPDATE goes straight to the table, so what the guard remembers of the account has to be
    // dropped by hand.
    forgetAccount(id);
    expect((await enter()).status).toBe(active ? 200 : 401);
  }
});

it('never takes a database failure for a bad token', async () => {
  const rename = (from: string, to: string) => db.exec(`ALTER TABLE ${from} RENAME TO ${to}`);
  // Forgotten first, so that the guard has to ask the table while it is away.
  forgetAccount(id);
  await rename('users', 'users_away');
  const reply = await server.ask('GET', '/guarded/signed-in', { token });
  // Put back before anything is expected: a failed expectation would otherwise leave the next
  // tests without the table.
  await rename('users_away', 'users');
  expect(reply.status).toBe(500);
  expect((await server.ask('GET', '/guarded/signed-in', { token })).status).toBe(200);
});

it('knows administrators by their account, not by their token', async () => {
  expect((await server.ask('GET', '/guarded/admin', { token })).status).toBe(200);
  // The token says admin throughout. The second change gives the role back, so that the
  // switched-off account alone is the reason. The 403 cannot come from `authMiddleware`, which
  // refuses with 401 or 500.
  for (const change of ["role = 'user'", "role = 'admin', is_active = 0"]) {
    await db.run(`UPDATE users SET ${change}`);
    expect(await server.ask('GET', '/guarded/admin', { token })).toEqual(refused(403, 'Acces interzis'));
  }
});

it('opens to the newest API key only', async () => {
  const missing = refused(401, 'API key lipsă sau invalidă. Trimiteți headerul X-Api-Key.');
  const unknown = refused(401, 'API key invalidă.');
  const enter = (query: string) => server.ask('GET', `/guarded/key${query}`);
  const old = await makeApiKey(id);
  const key = await makeApiKey(id);
  expect(key).toMatch(/^cv_[0-9a-f]{60}$/);
  expect(await readApiKey(id)).toBe(key);
  // Compared without its `cv_`, so that a key stored without the prefix would be found too.
  expect(JSON.stringify(await db.get('SELECT * FROM users'))).not.toContain(key.slice(3));

  // Nineteen characters count as no key, twenty as an unknown one. A key given twice arrives as a
  // list and counts as none.
  for (const [query, reply] of [
    ['', missing],
    [`?api_key=${'x'.repeat(19)}`, missing],
    [`?api_key=${key}&api_key=${key}`, missing],
    [`?api_key=${'x'.repeat(20)}`, unknown],
    [`?api_key=${old}`, unknown],
    [`?api_key=${key}`, { status: 200, body: { id, email: 'ana@exemplu.ro' } }],
  ] as const) {
    expect([query, await enter(query)]).toEqual([query, reply]);
  }
  // A replaced key in the header is refused although the address holds the right one.
  const wrongHeader = await fetch(`${server.base}/guarded/key?api_key=${key}`, {
    headers: { 'X-Api-Key': old },
  });
  expect(wrongHeader.status).toBe(401);

  await db.run('UPDATE users SET is_active = 0');
  expect(await enter(`?api_key=${key}`)).toEqual(refused(403, 'Contul este dezactivat.'));
  // The account stays switched off, so the change from 403 to 401 shows that an unknown key is
  // refused before the account's state matters.
  await clearApiKey(id);
  expect(await enter(`?api_key=${key}`)).toEqual(unknown);
  expect(await readApiKey(id)).toBeNull();
});
