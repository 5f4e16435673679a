/*
 * Drives the MCP endpoint of a test server, from the list of tools to the life of a key. One user
 * owns two firms with an import each: the account key opens both, the client key just the firm of
 * `cui`. `beforeAll` stores the books first, then makes the keys, then connects the clients that
 * carry them. The tests share this state, and one of them closes the account for a while, so they
 * must run one after another.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { callTool, connectClients } from '../../../test/setup/mcpClients.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { analysisPlaces } from '../../base/work/places.ts';
import { asCaller } from '../../base/work/caller.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { makeApiKey } from '../../services/accounts/apiKeys.ts';
import { issueClientKey } from '../../services/assistant/mcp/clientKeys.ts';

type Clients = Awaited<ReturnType<typeof connectClients>>;

let base: string;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let userId: number;
let accountKey: string;
let clientKey: string;
let clients: Clients;
let ofClient: Clients;
/** Of a firm that the client's key does not open. */
let otherImport: number;
const cui = cuiCanonic(soundFile('trading', '2025-08').header.cui);
const otherCui = cuiCanonic(soundFile('services', '2025-08').header.cui);

beforeAll(async () => {
  ({ base, ask } = await startTestServer());
  const db = getDatabase();
  ({ userId } = await importFixture(db, soundFile('trading', '2025-08')));
  // The second firm goes to the same user, so what the client key is refused later is due to the
  // key's own limit and not to who owns the books.
  ({ importId: otherImport } = await importFixture(db, soundFile('services', '2025-08'), { userId }));
  accountKey = await makeApiKey(userId);
  clientKey = (await issueClientKey(userId, cui, 'Ana')).api_key;
  clients = await connectClients(base, accountKey);
  ofClient = await connectClients(base, clientKey);
});

test('clients of both generations see the same tools, and which of them asks first', async () => {
  const { tools } = await clients.current.listTools();
  const earlier = await clients.earlier.listTools();
  // Compares the order of the names as well.
  expect(earlier.tools.map(({ name }) => name)).toEqual(tools.map(({ name }) => name));
  for (const { name, title, description, inputSchema, annotations } of tools) {
    expect([name, title, (description ?? '').length > 150, inputSchema.type]).toEqual([
      name,
      expect.stringMatching(/^\p{Lu}/u),
      true,
      'object',
    ]);
    // Just this one tool may say that it does more than read; another such tool would have to be
    // named here, too.
    expect(annotations?.readOnlyHint).toBe(name !== 'trimite_factura_email');
  }
  expect(clients.current.getProtocolEra()).toBe('modern');
  expect(clients.earlier.getServerVersion()).toMatchObject({ name: 'corvanta', version: '1.0.0' });
  // The instructions depend on the key: those for a client key name its one firm, and those for an
  // account key must not speak of a limit.
  expect(clients.current.getInstructions()).not.toContain('limitată');
  expect(ofClient.earlier.getInstructions()).toContain(`limitată la o singură firmă, cu CUI ${cui}`);
});

test('an account key opens all firms, a client key one of them', async () => {
  const firms = async (client: Clients['current']) =>
    ((await callTool(client, 'lista_firme')).value as { cui: string }[]).map((firm) => firm.cui);
  // The order counts here: the firm that was imported second is expected first.
  expect(await firms(clients.current)).toEqual([otherCui, cui]);
  expect(await firms(ofClient.current)).toEqual([cui]);
  // A refusal by a tool arrives as a result marked `isError`, not as a rejected call, so its text
  // can be compared.
  const refused = await callTool(ofClient.current, 'balanta_firma', { cui: otherCui });
  expect(refused).toMatchObject({
    isError: true,
    text: expect.stringContaining(`Eroare: Această cheie de acces este limitată la firma cu CUI ${cui}.`),
  });
  // The CUI is the one this key opens, but the import belongs to the other firm. The answer does
  // not admit that such an import exists, although the account owns it.
  expect(await callTool(ofClient.current, 'balanta_firma', { cui, import_id: otherImport })).toMatchObject({
    isError: true,
    text: 'Eroare: Firma sau declarația nu există pentru acest utilizator.',
  });
  // Nor is one firm answered with the books of another.
  const mixed = await callTool(clients.current, 'balanta_firma', { cui, import_id: otherImport });
  // Given a string, `toMatch` looks for it literally, so the brackets need no escaping.
  expect(mixed.text).toMatch(`(CUI ${otherCui}), nu a celei cu CUI ${cui}.`);
  const own = { cui: otherCui, import_id: otherImport };
  // The same import with its own CUI is answered, so it was the mismatch that was refused above.
  expect(await callTool(clients.current, 'balanta_firma', own)).toMatchObject({ isError: false });
});

test('what a schema does not allow never reaches a tool, nor what it does not know', async () => {
  const { current } = clients;
  // A rejected call and a result marked `isError` both count as a refusal, whichever way the
  // client reports it.
  const answer = (input: object) =>
    callTool(current, 'balanta_firma', { cui: `RO ${cui}`, ...input }).then(
      ({ isError }) => isError,
      () => true,
    );
  expect(await answer({ limita: 301 })).toBe(true);
  expect(await answer({ import_id: '1' })).toBe(true);
  expect(await answer({ luna: '2025-13' })).toBe(true);
  expect(await answer({ altceva: 1 })).toBe(true);
  // Without this one, the four refusals above could as well come from the arguments they share.
  expect(await answer({})).toBe(false);
});

test('each call of a batch counts, and waits for a place among the analyses', async () => {
  const batch = async (calls: number, name = 'balanta_firma') => {
    // `Array.from` passes the index as the second argument, which gives each call of the batch an
    // id of its own.
    const call = (_: unknown, id: number) => ({
      jsonrpc: '2.0',
      id,
      method: 'tools/call',
      params: { name, arguments: { cui } },
    });
    const reply = await fetch(`${base}/api/mcp`, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        Accept: 'application/json, text/event-stream',
        Authorization: `Bearer ${clientKey}`,
      },
      body: JSON.stringify(Array.from({ length: calls }, call)),
    });
    // Counting the word in the raw text works for a JSON body and for an event stream alike.
    // Without any result the count is undefined, not 0.
    const answers = (await reply.text()).match(/"result"/g)?.length;
    return { answers, left: Number(reply.headers.get('RateLimit-Remaining')) };
  };
  const { left } = await batch(1);
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  // Four callers of their own take places and keep them until `release`, which leaves none for the
  // batch. Their ids are negative so that they are not taken for the test's user.
  const holders = [1, 2, 3, 4].map((caller) => asCaller(-caller, () => analysisPlaces.use(() => released)));
  let isAnswered = false;
  const waiting = batch(5).finally(() => (isAnswered = true));
  // This tool needs no such place and is answered meanwhile. It is sent after the batch, so its
  // reply also gives the batch time to have been answered wrongly.
  expect((await batch(1, 'verifica_cui')).answers).toBe(1);
  expect(isAnswered).toBe(false);
  // Has to come before the batch is awaited, which would otherwise wait for places that nobody
  // gives back.
  release();
  expect(await waiting).toEqual({ answers: 5, left: expect.any(Number) });
  await Promise.all(holders);
  // Since the first reading, 5 + 1 + 1 = 7 calls were made with this key. Counted by request it
  // would be 3.
  expect((await batch(1)).left).toBe(left - 7);
});

describe('the key', () => {
  const post = async (headers: Record<string, string>, query = '', method = 'POST') => {
    const reply = await fetch(`${base}/api/mcp${query}`, {
      method,
      headers: {
        'Content-Type': 'application/json',
        Accept: 'application/json, text/event-stream',
        ...headers,
      },
      body: method === 'POST' ? '{"jsonrpc":"2.0","id":1,"method":"tools/list"}' : undefined,
    });
    const body = await reply.text();
    return { status: reply.status, body };
  };

  test('comes as a bearer, a header or in the address, and the first of them counts', async () => {
    // The scheme is matched in any case, and spaces around the key are dropped.
    expect((await post({ Authorization: `bearer  ${accountKey} ` })).body).toContain('lista_firme');
    // An `Authorization` of another scheme holds no key, so the header after it is read.
    expect((await post({ Authorization: 'Basic abc', 'X-Api-Key': clientKey })).status).toBe(200);
    expect((await post({}, `?api_key=${clientKey}`)).status).toBe(200);
    // A parameter given twice is parsed as a list, which is not accepted as a key.
    expect((await post({}, `?api_key=${clientKey}&api_key=${clientKey}`)).status).toBe(401);
    // Thirty characters are enough to pass as a key, so the search ends there and the valid one in
    // the other header is never tried.
    const wrong = await post({ Authorization: `Bearer ${'x'.repeat(30)}`, 'X-Api-Key': accountKey });
    expect(wrong.status).toBe(401);
    expect(JSON.parse(wrong.body)).toEqual({
      jsonrpc: '2.0',
      id: null,
      error: {
        code: -32001,
        message:
          'Autentificare eșuată. Trimite cheia API Corvanta (cv_...) ca Authorization: Bearer <cheie>.',
      },
    });
  });

  test('comes before the method', async () => {
    // The same GET gets 401 without a key and 405 with one, so the key is checked first.
    expect((await post({}, '', 'GET')).status).toBe(401);
    expect(await post({ 'X-Api-Key': accountKey }, '', 'GET')).toMatchObject({
      status: 405,
      body: expect.stringContaining('-32000'),
    });
  });

  test('of a client is issued, listed and revoked by the account, and ends at once', async () => {
    const token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
    // The code is sent with spaces and "RO" and comes back in its canonical form; the label is
    // trimmed, then cut from 150 characters to 100.
    const issued = await ask('POST', '/api/mcp-chei', {
      token,
      body: { cui: ` RO ${cui}`, label: ` ${'a'.repeat(150)}` },
    });
    const { api_key } = issued.body as { api_key: string };
    expect(issued.body).toEqual({
      cui,
      label: 'a'.repeat(100),
      api_key: expect.stringMatching(/^cvc_[0-9a-f]{60}$/),
    });
    expect((await post({ 'X-Api-Key': api_key })).status).toBe(200);
    const { chei } = (await ask('GET', '/api/mcp-chei', { token })).body as { chei: { id: number }[] };
    // `beforeAll` issued a key for the same firm, so `api_key` tells that the first in the list is
    // the new one.
    expect(chei[0]).toMatchObject({ cui, api_key, denumire: 'Băcănia Dealul Verde SRL' });

    const path = `/api/mcp-chei/${chei[0]?.id}`;
    const stranger = generateToken({ id: userId + 1000, email: 'ion@exemplu.ro', role: 'user' });
    expect((await ask('DELETE', path, { token: stranger })).status).not.toBe(200);
    // The status of the refused deletion would not show whether the key was revoked all the same;
    // using it does.
    expect((await post({ 'X-Api-Key': api_key })).status).toBe(200);
    expect(await ask('DELETE', path, { token })).toEqual({ status: 200, body: { ok: true } });
    // The key is looked up for each request, so the very next one is refused.
    expect((await post({ 'X-Api-Key': api_key })).status).toBe(401);

    // A code without a firm in this account gives 404, while "RO" alone has no digits to make a
    // code of and gives 400.
    expect((await ask('POST', '/api/mcp-chei', { token, body: { cui: '14399840' } })).status).toBe(404);
    expect((await ask('POST', '/api/mcp-chei', { token, body: { cui: 'RO' } })).status).toBe(400);
  });

  test('opens nothing once the account is closed', async () => {
    const setActive = (active: number) =>
      getDatabase().run('UPDATE users SET is_active = ? WHERE id = ?', [active, userId]);
    await setActive(0);
    // The statuses are gathered first and compared after the account is open again, so a failed
    // comparison does not leave it closed.
    const statuses = [
      (await post({ 'X-Api-Key': accountKey })).status,
      (await post({ 'X-Api-Key': clientKey })).status,
    ];
    await setActive(1);
    expect(statuses).toEqual([401, 401]);
  });
});
