/*
 * Takes a seller through the marketplace routes, against a local peer: no access yet, access saved
 * and used, then access that fails. The tests run in order on one user, and the second overwrites
 * what the first has stored.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startEmag } from '../../../test/peers/emag.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

const db = getDatabase();
let emag: Awaited<ReturnType<typeof startEmag>>;
/**
 * Unlike a bare body, the reply here keeps its status, since the difference between 400 and 502 is
 * part of what is checked.
 */
let ask: (method: 'GET' | 'POST' | 'PUT', path: string, body?: object) => Promise<unknown>;

beforeAll(async () => {
  emag = await startEmag();
  settings.outside.emagRo = emag.url;
  const server = await startTestServer();
  const token = generateToken({ id: await createUser(db), email: '', role: 'user' });
  ask = (method, path, body) => server.ask(method, `/api/emag${path}`, { token, body });
});
afterAll(() => emag.close());

it("keeps a seller's access, and reads a month with it", async () => {
  const unset = { status: 400, body: { error: 'Configurează întâi credențialele eMAG.' } };
  expect(await ask('GET', '/settings')).toMatchObject({
    body: { hasCreds: false, user: '', platform: 'ro' },
  });
  expect([await ask('POST', '/test'), await ask('POST', '/orders', {})]).toEqual([unset, unset]);
  expect(await ask('PUT', '/settings', { user: ' ', pass: 'x' })).toEqual({
    status: 400,
    body: { error: 'Utilizator și parolă eMAG obligatorii.' },
  });

  // Longer than the 255 characters that are kept, and outside ASCII, so that both the cut and the
  // encoding show in the header below.
  const pass = 'ț'.repeat(300);
  // The spaces around the name go, and a platform that is not on the list becomes 'ro'.
  expect(await ask('PUT', '/settings', { user: ' ana ', pass, platform: 'de' })).toMatchObject({
    status: 200,
  });
  expect(await ask('GET', '/settings')).toEqual({
    status: 200,
    body: { hasCreds: true, user: 'ana', platform: 'ro' },
  });
  const stored = await db.get('SELECT emag_api_pass FROM users WHERE emag_api_user = ?', ['ana']);
  // The column must not hold the password as it was typed.
  expect(stored?.emag_api_pass).not.toContain('ț');

  expect(await ask('POST', '/test')).toEqual({ status: 200, body: { success: true } });
  const authorization = emag.asked.at(-1)?.headers.authorization ?? '';
  // Behind the six characters of 'Basic ' stand the name and the password, decrypted again and cut
  // from 300 letters to 255.
  expect(Buffer.from(authorization.slice(6), 'base64').toString()).toBe(`ana:${'ț'.repeat(255)}`);
  // The text 'nu' is not the boolean false, so the filter stays on: 60 of 90 orders are listed.
  expect(await ask('POST', '/orders', { year: 2026, month: 11, onlyWithInvoice: 'nu' })).toMatchObject({
    body: { ok: true, period: '11/2026', totalOrders: 90, orders: { length: 60 } },
  });
});

it('tells what the marketplace said', async () => {
  // Saving does not try the access, so a wrong password is accepted here and fails only when used.
  await ask('PUT', '/settings', { user: 'ana', pass: 'wrong' });
  const advice = 'Verifică credențialele și că IP-ul serverului e pe whitelist în contul eMAG.';
  expect(await ask('POST', '/test')).toEqual({
    status: 502,
    body: { error: `Conexiune eMAG eșuată: eMAG: You are not allowed to use this API; IP. ${advice}` },
  });
  // Even a month that cannot exist comes back as 502, because every failure of the work is told
  // that way.
  expect(await ask('POST', '/orders', { year: 2026, month: 13 })).toEqual({
    status: 502,
    body: { error: 'eMAG: Perioadă invalidă.' },
  });
  emag.fault = 'closed';
  expect(await ask('POST', '/test')).toMatchObject({
    body: {
      error: `Conexiune eMAG eșuată: Marketplace-ul eMAG nu răspunde. Încercați din nou în câteva minute. ${advice}`,
    },
  });
});
