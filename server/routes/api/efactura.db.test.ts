/*
 * Tests the e-Factura routes over HTTP against a running test server, with local peers playing the
 * tax office and the web service. `beforeAll` starts the server and the e-Factura peer once;
 * `beforeEach` restores the client settings and creates a new user, in whose name `ask` sends its
 * requests. `browser` and `back` play the two halves of connecting a signature, which the browser
 * tests go through before they have one to work with. The settings are shared objects that tests
 * change in place, so each change has to be undone by `beforeEach` or by the test itself.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { EfacturaStatus } from '../../../contract/efactura.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { holders, invoiceMessage, startEfactura } from '../../../test/peers/efactura.ts';
import { startWebService } from '../../../test/peers/webService.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken, signLink } from '../../base/tokens.ts';
import { encryptSecret } from '../../base/secrets.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { syncEverybody } from '../../services/intake/efacturaSync.ts';

const db = getDatabase();
const partner = '57108457';
/**
 * `redirectUri` is filled in once the server has an address. `Object.assign` copies these values
 * into the settings, so a test that blanks the settings leaves this object whole.
 */
const client = { clientId: 'id', clientSecret: 'secret', redirectUri: '' };
let efactura: Awaited<ReturnType<typeof startEfactura>>;
let server: Awaited<ReturnType<typeof startTestServer>>;
let userId: number;
let ask: (method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, body?: object) => Promise<unknown>;

beforeAll(async () => {
  server = await startTestServer();
  // Whatever company is asked about has two invoices, `a` and `b`, sent to it by `partner` an hour
  // ago (3,600,000 ms). The totals of 2 in the tests below come from here.
  efactura = await startEfactura((cif) =>
    ['a', 'b'].map((name) =>
      invoiceMessage({
        id: `${cif}${name}`,
        cif,
        from: partner,
        to: cif,
        created: new Date(Date.now() - 3_600_000),
      }),
    ),
  );
  // Login and API are one peer, whose address is known only after it has started.
  Object.assign(settings.outside, { efacturaLogin: efactura.url, efacturaApi: efactura.url });
  client.redirectUri = `${server.base}/api/public/efactura/callback`;
});
beforeEach(async () => {
  // Tests overwrite the client and the whoami settings, so both are put back before each one.
  Object.assign(settings.efactura, client);
  Object.assign(settings.whoami, { url: '', proxySecret: null });
  userId = await createUser(db);
  const token = generateToken({ id: userId, email: '', role: 'user' });
  // Bound to the token of the user just created; requests for somebody else need a token of their
  // own, as in `browser`.
  ask = (method, path, body) => server.ask(method, `/api/efactura${path}`, { token, body });
});
afterAll(() => efactura.close());

const status = async () => ((await ask('GET', '/status')) as { body: EfacturaStatus }).body;

/** A browser that begins a connection; `accept` shows the certificate and gives the page it then stands on. */
async function browser(user: number, body: object = {}) {
  const reply = await fetch(`${server.base}/api/efactura/connect`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${generateToken({ id: user, email: '', role: 'user' })}`,
    },
    body: JSON.stringify(body),
  });
  // The cookie and the `state` in the address belong together: the callback accepts a state just
  // from the browser that holds its cookie. Both are returned so that tests can mix them up.
  const cookie = reply.headers.get('set-cookie') ?? '';
  const { url } = (await reply.json()) as { url: string };
  const state = new URL(url).searchParams.get('state') ?? '';
  // Another cookie can be passed to play a different browser. Each call asks the peer for a code
  // again.
  return { cookie, url, state, accept: (with_ = cookie) => back({ code: code(), state }, with_) };
}

/**
 * It is the first holder each time, so signatures made through it share one certificate.
 */
const code = () => efactura.codeFor(holders[0]!);

async function back(answer: Record<string, string>, cookie: string) {
  // The redirect is not followed, because its address is the result to be tested.
  const reply = await fetch(`${client.redirectUri}?${new URLSearchParams(answer)}`, {
    redirect: 'manual',
    headers: { Cookie: `other=1; ${cookie.split(';')[0]}` },
  });
  // Decoded, so that the expected messages can be written as plain text.
  return decodeURIComponent(reply.headers.get('location') ?? '');
}

it('connects a signature in the browser that asked for it, and in no other', async () => {
  expect(await status()).toMatchObject({ configured: true, connected: false, conturi: [], firms: [] });
  // Two blanks and 150 letters go in, and 98 letters are expected below: what is left when the
  // text is cut at 100 characters first and trimmed after.
  const own = await browser(userId, { label: `  ${'Ș'.repeat(150)}` });
  expect(own.cookie).toMatch(/^cv_efactura=.*Max-Age=900;.*HttpOnly; SameSite=Lax/);
  // The address really leads to the peer's page, and the state reaches it unchanged.
  expect(await (await fetch(own.url)).text()).toContain(`state=${encodeURIComponent(own.state)}`);

  const failed = (text: string) => `/app/efactura?error=${text}`;
  const stranger = await browser(await createUser(db));
  // A negative lifetime makes a link that has expired already.
  const session = signLink('efacturaState', { uid: userId }, -1);
  // Seven attempts, matched by position with the messages below: no cookie, a stranger's cookie,
  // consent denied, no state, an expired session, a link signed for another purpose, and a code
  // the peer does not know.
  expect([
    await own.accept(''),
    await own.accept(stranger.cookie),
    await back({ error: 'access_denied', state: own.state }, own.cookie),
    await back({ code: 'x' }, own.cookie),
    await back({ code: 'x', state: `cv.${session}` }, own.cookie),
    await back({ code: 'x', state: signLink('whoami', { uid: userId }, 60) }, own.cookie),
    await back({ code: 'x', state: own.state }, own.cookie),
  ]).toEqual(
    [
      'State invalid.',
      'State invalid.',
      'access_denied',
      'Răspuns incomplet de la ANAF (lipsește code/state).',
      'Sesiunea de conectare a expirat. Reia conectarea din aplicație.',
      'State invalid.',
      'ANAF OAuth: Codul sau tokenul nu mai este valabil',
    ].map(failed),
  );
  // None of the failed attempts has left a signature behind.
  expect((await status()).connected).toBe(false);

  // The same browser still succeeds, so the failures have not used up its state.
  expect(await own.accept()).toBe('/app/efactura?connected=1');
  const [signature] = (await status()).conturi;
  expect(signature).toMatchObject({ label: 'Ș'.repeat(98), cert_serie: holders[0]?.serial, cert_nume: null });
  // The same certificate again is the same signature.
  await (await browser(userId)).accept();
  // The second connection began with a state and cookie of its own; the certificate alone makes it
  // the same signature.
  expect((await status()).conturi).toHaveLength(1);
});

it('names, moves and removes signatures and companies of their owner only', async () => {
  await (await browser(userId)).accept();
  const [{ id = 0 } = {}] = (await status()).conturi;
  // The foreign signature is written straight into the database. Its owner never connects; it just
  // has to exist and belong to somebody else.
  const other = await createUser(db);
  const { lastInsertRowid: foreign } = await db.run(
    "INSERT INTO efactura_conturi (user_id, label) VALUES (?, 'x')",
    [other],
  );
  // A foreign signature must get the same answer as one that does not exist, so that the reply
  // does not tell which ids are taken.
  const missing = { status: 404, body: { error: 'Semnătura nu există' } };
  const ok = { status: 200, body: { ok: true } };
  // The requests run one after another, and their order counts. The company refused with the
  // foreign signature is not stored, so adding it later as RO57120345 succeeds; the same number
  // without RO is then a duplicate and gives 409.
  expect([
    await ask('PUT', `/conturi/${foreign}`, { label: 'a' }),
    await ask('DELETE', `/conturi/${foreign}`),
    await ask('POST', '/connect', { cont_id: foreign }),
    await ask('POST', '/firms', { cif: '57120345', cont_id: foreign }),
    await ask('PUT', `/conturi/${id}`, { label: ' ' }),
    await ask('PUT', `/conturi/${id}`, { label: ' Ana ' }),
    await ask('POST', '/firms', { cif: 'x' }),
    await ask('POST', '/firms', { cif: 'RO57120345', denumire: 'Băcănia' }),
    await ask('POST', '/firms', { cif: '57120345' }),
  ]).toEqual([
    ...Array(4).fill(missing),
    { status: 400, body: { error: 'Numele nu poate fi gol' } },
    ok,
    { status: 400, body: { error: 'CIF invalid' } },
    ok,
    { status: 409, body: { error: 'CIF-ul este deja în listă (pe una dintre semnături)' } },
  ]);
  const [firm] = (await status()).firms;
  // Stored without the RO prefix, and shown with the trimmed label "Ana".
  expect(firm).toMatchObject({ cif: '57120345', denumire: 'Băcănia', cont_label: 'Ana', syncing: false });
  expect(await ask('PUT', `/firms/${firm?.id}`, { cont_id: foreign })).toEqual(missing);
  expect(await ask('DELETE', `/conturi/${id}`)).toEqual(ok);
  // Removing a signature keeps its companies, which are left with no signature.
  expect(await status()).toMatchObject({ connected: false, firms: [{ cont_id: null }] });
  // With the last signature gone, a new company has nothing to be attached to and is refused.
  expect(await ask('POST', '/firms', { cif: '57120346' })).toMatchObject({
    body: { error: 'Conectează întâi o semnătură SPV.' },
  });
});

it('fetches the invoices of the companies, lists them and shows each as its file has it', async () => {
  await (await browser(userId)).accept();
  // No company is added by hand: the sync takes it from the `cui` of this import, hence
  // `firms_added: 1` below.
  await db.run("INSERT INTO imports (user_id, filename, data_import, cui) VALUES (?, '', '', 'RO57120345')", [
    userId,
  ]);
  // It must still be at work when somebody looks.
  efactura.fault = 'held';
  // The reply comes while the peer still holds its answers back, which shows that the sync runs on
  // in the background.
  expect(await ask('POST', '/initial-sync', { mode: 'full' })).toEqual({
    status: 200,
    body: { mode: 'full', firms: 1, firms_added: 1, started: true },
  });
  expect((await status()).firms).toMatchObject([{ syncing: true }]);
  efactura.release();
  // Nothing announces the end of the background sync, so the status is polled until it changes.
  await expect.poll(async () => (await status()).firms).toMatchObject([{ syncing: false }]);
  expect((await status()).counts).toEqual({ total: 2, primite: 2, emise: 0, erori: 0 });

  const list = async (query: string) =>
    (
      (await ask('GET', `/invoices?${query}`)) as {
        body: { total: number; limit: number; rows: { id: number }[] };
      }
    ).body;
  // A limit of 500 is lowered to 200, page 0 becomes page 1, and the RO prefix is accepted in the
  // filter.
  expect(await list('limit=500&page=0&cif=RO57120345')).toMatchObject({ total: 2, page: 1, limit: 200 });
  // `%25` reaches the server as `%`, so the second search is `5712%a`. It spans the digits in
  // between and finds the invoice ending in `a`, one of the two.
  const searches = {
    'search=DISTRIBUTIE': 2,
    'search=5712%25a': 1,
    'search=nimic': 0,
    'directie=emisa': 0,
    'limit=0': 2,
  };
  // The query is compared along with its total, so a failure shows which search it was.
  for (const [query, total] of Object.entries(searches))
    expect([query, (await list(query)).total]).toEqual([query, total]);

  const [row] = (await list('limit=1')).rows;
  expect(await ask('GET', `/invoices/${row?.id}`)).toMatchObject({
    status: 200,
    body: {
      meta: { id: row?.id, directie: 'primita' },
      detaliu: { tip: 'Factură', totaluri: { total: 121 } },
    },
  });
  expect(await ask('GET', `/invoices/${row?.id}?format=xml`)).toMatchObject({
    body: expect.stringMatching(/^<\?xml.*<Invoice/s),
  });
  // Gives the file name header for a real PDF and the body for anything else, so one comparison
  // covers both success and refusal.
  const pdf = async (path: string) => {
    const headers = { Authorization: `Bearer ${generateToken({ id: userId, email: '', role: 'user' })}` };
    const reply = await fetch(`${server.base}/api/${path}`, { headers });
    const content = await reply.text();
    return [reply.status, content.startsWith('%PDF') ? reply.headers.get('content-disposition') : content];
  };
  // The test does not rely on which of the two invoices the list puts first.
  const shown = [200, expect.stringMatching(/^inline; filename="Factura-FE_57120345[ab]\.pdf"/)];
  // A valid signature is not enough: the claims must name an invoice and the user who owns it.
  // Below, another user's id gives 404, no invoice gives 400, and unsigned text gives 401.
  const link = (claims: object) => `public/efactura/pdf/${signLink('invoice', { ...claims }, 60)}`;
  expect(await pdf(`efactura/invoices/${row?.id}/pdf`)).toEqual(shown);
  expect(await pdf(link({ uid: userId, inv: row?.id }))).toEqual(shown);
  expect(await pdf(link({ uid: await createUser(getDatabase()), inv: row?.id }))).toEqual([
    404,
    expect.stringContaining('nu există'),
  ]);
  expect(await pdf(link({ uid: userId }))).toEqual([400, '{"error":"Token invalid"}']);
  expect(await pdf('public/efactura/pdf/x')).toEqual([
    401,
    expect.stringContaining('Link expirat sau invalid'),
  ]);
  // A restored backup has the file in another folder.
  await db.run(
    "UPDATE efactura_invoices SET file_path = CONCAT('C:\\\\old\\\\efactura\\\\', file_path) WHERE id = ?",
    [row?.id ?? 0],
  );
  // The folder put in front of the path does not exist here, yet the invoice still opens.
  expect(await ask('GET', `/invoices/${row?.id}`)).toMatchObject({ status: 200 });
  // With no path at all there is nothing to show, and the answer is 404 though the row remains.
  await db.run('UPDATE efactura_invoices SET file_path = NULL WHERE id = ?', [row?.id ?? 0]);
  expect(await ask('GET', `/invoices/${row?.id}`)).toMatchObject({ status: 404 });

  expect(await ask('POST', '/sync', { cif: '1234' })).toMatchObject({ status: 404 });
  // The second sync finds the same two invoices and skips both, so repeating it makes no
  // duplicates.
  expect(await ask('POST', '/sync', { cif: 'RO57120345' })).toEqual({
    status: 200,
    body: { results: [{ cif: '57120345', found: 2, new: 0, skipped: 2, errors: 0 }] },
  });
});

it('names a signature after the holder of its certificate, whom only the proxy can tell', async () => {
  // Until the settings name a proxy, the route answers 501.
  expect(await ask('GET', '/whoami-link')).toMatchObject({ status: 501 });
  Object.assign(settings.whoami, { url: 'https://certificat.exemplu.ro', proxySecret: 'known to the proxy' });
  // With the proxy set, connecting ends at its address and not on the page of the application; the
  // query of that address carries the link used below.
  const link = new URL(await (await browser(userId)).accept());
  expect(`${link.origin}${link.pathname}`).toBe('https://certificat.exemplu.ro/whoami');

  const look = async (headers: Record<string, string>, search = link.search) => {
    const reply = await fetch(`${server.base}/api/public/efactura/whoami${search}`, {
      headers,
      redirect: 'manual',
    });
    return [reply.status, reply.headers.get('location') ?? (await reply.text())];
  };
  const proxy = { 'X-Whoami-Secret': 'known to the proxy' };
  // Writes the serial in capitals with a colon after every pair but the last, as "ab12cd" becomes
  // "AB:12:CD". It must still match the stored serial.
  const serial = holders[0]!.serial.toUpperCase().replace(/..(?=.)/g, '$&:');
  // `\C8\99` is the escaped UTF-8 form of "ș", so the name has to come out as "Crișan Daniela".
  const certificate = {
    ...proxy,
    'X-SSL-Client-DN': 'CN=Cri\\C8\\99an Daniela,C=RO',
    'X-SSL-Client-Serial': serial,
  };
  // A session token is signed too, but for another purpose, and must not pass as a whoami link.
  const session = `?t=${generateToken({ id: userId, email: '', role: 'user' })}`;
  const page = 'http://localhost:3000/app/efactura?connected=1&whoami=';
  // Each case gets one step further than the last: wrong proxy secret, unreadable link, token of
  // another kind, no certificate, a serial that does not fit, and the right one. The same link
  // still works at the end, so the tries before have not spent it.
  expect([
    await look({ ...certificate, 'X-Whoami-Secret': 'guessed' }),
    await look(certificate, '?t=x'),
    await look(certificate, session),
    await look(proxy),
    await look({ ...certificate, 'X-SSL-Client-Serial': 'ab' }),
    await look(certificate),
  ]).toEqual([
    [404, ''],
    [403, 'Linkul a expirat. Reia acțiunea din Setări.'],
    [403, 'Link invalid'],
    [302, `${page}nocert`],
    [302, `${page}nomatch`],
    [302, `${page}ok`],
  ]);
  expect((await status()).conturi).toMatchObject([{ label: 'Crișan Daniela', label_auto: false }]);
});

it('serves desktop installations, which have no registration of their own', async () => {
  // Here the server plays the web service, which hands its registration to a signed-in user.
  expect(await ask('GET', '/desktop-credentials')).toEqual({ status: 200, body: client });
  expect(await ask('GET', '/desktop-available')).toMatchObject({ status: 404 });

  const web = await startWebService({ id: 1, email: 'ana@exemplu.ro', password: 'x', name: 'Ana' });
  web.efactura = client;
  // From here on the same server plays a desktop installation: its own registration is emptied,
  // and the peer `web` holds one.
  Object.assign(settings, { desktop: true, webServiceUrl: web.url });
  Object.assign(settings.efactura, { clientId: null, clientSecret: null, redirectUri: null });
  // `beforeEach` does not restore the desktop flag, so it is put back in `finally` even when an
  // expectation fails.
  try {
    expect(await ask('GET', '/desktop-available')).toEqual({ status: 200, body: { available: false } });
    expect(await ask('POST', '/desktop-connect', { code: 'x' })).toEqual({
      status: 500,
      body: { error: 'Sesiunea cu serverul lipsește — deconectează-te și autentifică-te din nou.' },
    });
    // Gives the user the session with the web service that the call above lacked; the token is
    // stored encrypted.
    await db.run('UPDATE users SET remote_token = ? WHERE id = ?', [
      encryptSecret('token of ana@exemplu.ro'),
      userId,
    ]);
    web.expired = true;
    expect(await ask('POST', '/desktop-authorize-url')).toMatchObject({
      body: { error: 'Sesiunea cu serverul a expirat — deconectează-te și autentifică-te din nou.' },
    });
    web.expired = false;
    expect(await ask('POST', '/desktop-authorize-url')).toMatchObject({
      body: { url: expect.stringContaining('state=desktop') },
    });
    expect(await ask('POST', '/desktop-connect', { code: ' ' })).toMatchObject({ status: 400 });
    expect(await ask('POST', '/desktop-connect', { code: code(), label: 'Ana' })).toMatchObject({
      body: { ok: true, cont: expect.any(Number) },
    });
    // `configured` is true although the settings were emptied above: the registration came from
    // the web service.
    expect(await status()).toMatchObject({ configured: true, conturi: [{ label: 'Ana' }] });

    await ask('POST', '/firms', { cif: '57120345' });
    await db.run("UPDATE efactura_conturi SET access_expires_at = '' WHERE user_id = ?", [userId]);
    // The client id is taken away once more, so the sync has to manage without one in the
    // settings. The total of 2 shows that both invoices arrived.
    Object.assign(settings.efactura, { clientId: null });
    await syncEverybody();
    expect((await status()).counts.total).toBe(2);

    // This has no WHERE, because `syncEverybody` is not bound to one user: a signature of anybody
    // else that could still be renewed might let a company succeed, and the expected error would
    // not come.
    await db.run("UPDATE efactura_conturi SET access_expires_at = '', refresh_token_enc = NULL");
    await expect(syncEverybody()).rejects.toThrow('Nicio firmă nu a putut fi sincronizată: ');
  } finally {
    settings.desktop = false;
    await web.close();
  }
});
