/*
 * Calls the public registry routes and company pages over HTTP, against a test server, a trade
 * register and local peers for ANAF, the courts and VIES. beforeAll starts them, points
 * settings.outside at the peers and stores three yearly statements. The tests share that database
 * and those settings and run in file order, so a row changed in one is seen by the later ones.
 * Callers are counted by address, which is why the tests about limits send an X-Forwarded-For of
 * their own.
 */
import mysql from 'mysql2/promise';
import { afterAll, beforeAll, beforeEach, expect, it, test, vi } from 'vitest';
import { firmNamed } from '../../../test/fixtures/firms.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { startCourts } from '../../../test/peers/courts.ts';
import { startVies } from '../../../test/peers/vies.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let courts: Awaited<ReturnType<typeof startCourts>>;
let vies: Awaited<ReturnType<typeof startVies>>;

const metal = firmNamed('Metal Global Impex SRL').code;
const grocer = firmNamed('Băcănia Dealul Verde SRL').code;
/**
 * Added to ANAF's firms below but absent from the trade register, so it shows what happens when
 * only one of the two knows a code.
 */
const association = '10080';

beforeAll(async () => {
  // The awaits inside the array run in turn, so the register is up before the server starts. The
  // three peers start side by side.
  [register, server] = [await startTradeRegister(), await startTestServer()];
  [anaf, courts, vies] = await Promise.all([startAnaf(), startCourts(), startVies()]);
  anaf.firms = [...anaf.firms, { name: 'Asociația Alfa', code: association }];
  Object.assign(settings.outside, { anaf: anaf.url, just: courts.url, iccj: courts.url, vies: vies.url });
  // Code, year, CAEN, turnover, profit, debts. CAEN codes are stored as numbers, so 111 here is
  // 0111 in the answers. The nulls are deliberate: later tests look at how a missing figure is
  // shown and ranked.
  const years = [
    [grocer, 2023, 4711, 900, 40, 10],
    [grocer, 2024, 111, 1000, 50, null],
    [metal, 2022, 4672, null, -7, 300],
  ];
  for (const [cui, an, caen, turnover, profit, debts] of years) {
    // The exclamation marks only satisfy the type checker; a null figure still reaches the table
    // as NULL.
    await db.run(
      `INSERT INTO sf_situatii (cui, an, tip, caen, denumire, judet, cifra_afaceri, profit_net, datorii)
       VALUES (?, ?, 'comercial', ?, ?, 'Cluj', ?, ?, ?)`,
      [Number(cui), an!, caen!, `FIRMA ${cui}`, turnover!, profit!, debts!],
    );
  }
});
// Many requests here fail on purpose, so the console is kept quiet. ANAF's fault is cleared for
// the next test; the one of the courts is not.
beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  anaf.fault = null;
});
afterAll(() => Promise.all([anaf.close(), courts.close(), vies.close(), register.close()]));

const get = (path: string) => server.ask('GET', `/api/public${path}`);
const post = (path: string, body: unknown) => server.ask('POST', `/api/public${path}`, { body });

// Bad input must end in its own message, not in a crash. A few rows are less plain: q[x]=abc is
// parsed into an object and so counts as no text, 12345678901 has one digit more than the ten
// allowed, and 400 nines exceed what a JavaScript number can hold.
test.each([
  ['/onrc/search?q=a', 400, 'Termenul de căutare trebuie să aibă minim 2 caractere.'],
  ['/onrc/search?q[x]=abc', 400, 'Termenul de căutare trebuie să aibă minim 2 caractere.'],
  ['/onrc/search?q=abc&type=x', 400, 'Tip căutare invalid.'],
  ['/onrc/firme-adresa?cod_inm=J99/1/2000', 400, /^Lipsesc parametri/],
  ['/onrc/top-adrese/999999/firme', 404, 'Adresa nu există în top.'],
  ['/onrc/firma/cui/99999999', 404, 'CUI negăsit nici în ONRC, nici în ANAF.'],
  ['/onrc/firma/inm/J99%2F1%2F2000', 404, 'Firmă negăsită pentru acest cod ONRC.'],
  ['/onrc/firma/conexiuni/99999999', 404, 'Firmă negăsită.'],
  ['/onrc/reprezentant?nume=ab', 400, 'Numele reprezentantului trebuie să aibă minim 3 caractere.'],
  ['/onrc/geo/judet/%20', 400, 'Județ lipsă.'],
  ['/onrc/geo/firme', 400, 'Parametrul judet este obligatoriu.'],
  ['/onrc/geo/adresa-optiuni?judet=Cluj', 400, 'Parametrii judet și localitate sunt obligatorii.'],
  ['/onrc/caen/123456/firme', 400, 'Cod CAEN invalid.'],
  ['/onrc/caen/9999/note', 404, 'Nu am găsit nota explicativă pentru acest cod.'],
  ['/mo/page-image?doc=1&subfolder=2', 400, 'Parametri lipsă.'],
  ['/mo/page-image?doc=1&subfolder=2&page=1', 404, 'Imagine indisponibilă.'],
  ['/just/dosare?nume=ab', 400, 'Numele firmei trebuie să aibă minim 3 caractere.'],
  ['/vies?country=DE&vat=', 400, 'Introduceți un cod TVA cu prefixul țării UE (ex: DE123456789).'],
  ['/vies?cod=XX123', 400, /^Cod TVA invalid/],
  ['/vies/pdf', 400, 'Cod TVA lipsă.'],
  ['/eu/registries?country=XX&q=abc', 400, 'Țară neacceptată.'],
  ['/eu/registries?country=FR&q=abc', 502, /^Registrul selectat nu a putut fi interogat/],
  ['/anaf/lookup/1', 400, 'CUI invalid. Introduceți un CUI valid (2-10 cifre).'],
  ['/anaf/report/12345678901/pdf', 400, 'CUI invalid.'],
  ['/anaf/report/123/pdf', 500, 'CUI-ul 123 nu a fost găsit în baza ANAF.'],
  ['/sf/cauta', 400, 'Anul (an) este obligatoriu.'],
  ['/sf/istoric/x', 400, 'CUI invalid.'],
  [`/sf/istoric/${'9'.repeat(400)}`, 400, 'CUI invalid.'],
])('%s is refused with %i', async (path, status, error) => {
  // A string must match exactly. A pattern needs the matcher, because toMatchObject would compare
  // it as an object instead of testing the text.
  const expected: unknown = typeof error === 'string' ? error : expect.stringMatching(error);
  expect(await get(path)).toMatchObject({ status, body: { error: expected } });
});

it('reads four searches at a time, two for each caller, and looks codes up beside them', async () => {
  const database = await mysql.createConnection({ host: '127.0.0.1', port: register.port, user: 'root' });
  // The write lock stalls every search that reads this table, so the searches at work stay there
  // to be counted.
  await database.query('LOCK TABLES corvanta_onrc.onrc_reprezentanti_if WRITE');
  const search = (address: string) =>
    fetch(`${server.base}/api/public/onrc/reprezentant?nume=ardelean`, {
      headers: { 'X-Forwarded-For': address },
    });
  const lookUp = () => get(`/onrc/search?q=${grocer}`);
  // Counts the connections stalled by the lock, which is the number of searches let through to the
  // database.
  const held = async () => {
    const [rows] = await database.query('SHOW PROCESSLIST');
    return (rows as { State: string }[]).filter(({ State }) => State.startsWith('Waiting for table')).length;
  };

  // Six at once from one address, of which two may run; the other four wait in the server and do
  // not show up in the database.
  const searches = Array.from({ length: 6 }, () => search('192.0.2.1'));
  // The finally frees the table even when an expectation fails; MySQL drops a session's table
  // locks when its connection ends.
  try {
    await expect.poll(held).toBe(2);
    // A lookup by code needs none of the places taken by searches, so it answers while they are
    // stalled.
    expect(await lookUp()).toMatchObject({ body: { count: 1 } });
    expect(await held()).toBe(2);
    // Three more callers with one search each: two fill the places still free, 2 + 2 = 4, and the
    // third has to wait.
    searches.push(...[2, 3, 4].map((caller) => search(`192.0.2.${caller}`)));
    await expect.poll(held).toBe(4);
    // Names that look like codes are searches: all firms that begin so are read.
    let answered = 0;
    for (const name of ['RO/1', 'RO 1&type=nume']) {
      searches.push(fetch(`${server.base}/api/public/onrc/search?q=${name}`).finally(() => (answered += 1)));
    }
    // Three full lookups give the two searches above time to finish, had they been let past the
    // queue. None may have answered by then.
    for (let time = 0; time < 3; time += 1) expect(await lookUp()).toMatchObject({ body: { count: 1 } });
    expect([await held(), answered]).toEqual([4, 0]);
  } finally {
    // Whoever waits for it is let in.
    await database.end();
  }
  // 6 from the first caller, 3 from the others and 2 by name make 11; waiting must delay them but
  // not fail them.
  expect((await Promise.all(searches)).map(({ status }) => status)).toEqual(Array(11).fill(200));
});

it('says of a service without an address that it is not set up', async () => {
  // A copy, because the next line empties addresses in the shared object itself.
  const addresses = { ...settings.outside };
  Object.assign(settings.outside, { anaf: '', vies: '', gleif: '' });
  for (const path of [
    '/vies?cod=DE123456789',
    '/eu/registries?country=DE&q=abc',
    '/anaf/lookup/123453',
    '/anaf/bilant/123453',
  ]) {
    // Only the end of the message is compared, as its beginning differs from service to service.
    expect(await get(path)).toMatchObject({
      body: { error: expect.stringMatching(/: serviciu neconfigurat\.$/) as string },
    });
  }
  Object.assign(settings.outside, addresses);
});

it('answers lists of codes up to their limits', async () => {
  // The same code over and over: 500 entries come back as one result, yet 501 are refused. The
  // limit thus counts the entries sent, not the different codes among them.
  const codes = (count: number) => Array.from({ length: count }, () => grocer);
  const verify = (cuis?: unknown) => post('/onrc/verify-cui-batch', { cuis });
  expect(await verify(codes(500))).toMatchObject({
    status: 200,
    body: { count: 1, results: [{ found: true }] },
  });
  expect(await verify(codes(501))).toMatchObject({ status: 400 });
  // An empty list, a missing one and a plain text are refused alike.
  for (const none of [[], undefined, 'x']) expect(await verify(none)).toMatchObject({ status: 400 });

  const partnerCuis = [firmNamed('Rapid Construct Sud SRL').code];
  expect(await post('/onrc/related-parties-admin', { selfCui: metal, partnerCuis })).toMatchObject({
    body: { ok: true, count: 1, results: [{ admin_nume: 'GHITA LAURENTIU' }] },
  });
  // Without the caller's own code there is nothing to relate the partners to.
  expect(await post('/onrc/related-parties-admin', { partnerCuis })).toMatchObject({ status: 400 });
});

it('shows a firm as both registries see it', async () => {
  const sheet = (code: string) => get(`/onrc/firma/cui/${code}`);
  // The firm is active in the register but inactive for tax, so the sheet has to carry both views
  // side by side.
  const found = { current: { cui: metal }, anaf: { found: true, stare_inactiv: { statusInactivi: true } } };
  expect(await sheet(`RO${metal}`)).toMatchObject({ status: 200, body: found });
  const { body } = (await get(`/onrc/search?q=metal%20global`)) as {
    body: { results: { cod_inmatriculare: string }[] };
  };
  // The registration number contains slashes, which would split the path if they were not encoded.
  const inm = encodeURIComponent(body.results[0]!.cod_inmatriculare);
  expect(await get(`/onrc/firma/inm/${inm}`)).toMatchObject({
    body: { current: { cui: metal }, anaf: { found: true } },
  });
  expect(await get(`/onrc/firma/conexiuni/${metal}`)).toMatchObject({ body: { ok: true, total_firme: 1 } });
  // Known to ANAF alone: the answer is still 200, with current empty and anaf_only set.
  expect(await sheet(association)).toMatchObject({
    status: 200,
    body: {
      ok: true,
      current: null,
      anaf_only: true,
      anaf: { date_generale: { denumire: 'ASOCIATIA ALFA' } },
    },
  });

  // From here on ANAF answers with an error page. A firm in the register is still shown, with a
  // note in its ANAF part.
  anaf.fault = 'error page';
  // Asked before, it would come from the mirror.
  expect(await sheet(firmNamed('Feronerie Napoca SRL').code)).toMatchObject({
    status: 200,
    body: { anaf: { found: false, error: 'ANAF indisponibil' } },
  });
  // Neither registry can vouch for this code, but ANAF could not be asked. The 404 therefore says
  // so, unlike the one for a code both have looked up.
  expect(await sheet('88888883')).toMatchObject({ status: 404, body: { anaf_indisponibil: true } });
});

it('adds what the latest statements say to lists of firms', async () => {
  const { body } = await get('/onrc/geo/firme?judet=Cluj&q=bacania');
  // The grocer has statements for 2023 (4711) and 2024 (111). The later one wins, and its code is
  // filled up to four digits.
  expect(body).toMatchObject({ firme: [{ cui: grocer, caen_principal: { cod: '0111', an: 2024 } }] });
  // Ids of top addresses are not known beforehand, so the first one is taken from the list itself.
  const top = (await get('/onrc/top-adrese?limit=1')) as { body: { results: { id: number }[] } };
  const atTop = (await get(`/onrc/top-adrese/${top.body.results[0]!.id}/firme`)) as {
    body: { results: { cui: string; bilant: unknown }[] };
  };
  const bilantOf = new Map(atTop.body.results.map(({ cui, bilant }) => [cui, bilant]));
  // The missing turnover of the 2022 statement is shown as 0, while the loss keeps its sign.
  expect(bilantOf.get(metal)).toEqual({ an: 2022, cifra_afaceri: 0, profit_net: -7, datorii: 300 });
  // A firm without statements gets null, so it cannot be mistaken for one whose figures are zero.
  expect(bilantOf.get(firmNamed('Enache Import Export SRL').code)).toBeNull();
});

// Code 6920 keeps its number but changes its name between these years, so the name must follow the
// year of the statement and not today's list.
it.each([
  [2024, 'Contabilitate şi audit'],
  [2025, 'Contabilitate, audit şi consultanţă fiscală'],
])('names the main activity in the statements of %i as it was called then', async (year, denumire) => {
  const { code } = firmNamed('Cabinet Contabil Mărăști SRL');
  await db.run("INSERT INTO sf_situatii (cui, an, tip, caen) VALUES (?, ?, 'comercial', 6920)", [code, year]);
  const { body } = await get('/onrc/geo/firme?judet=Cluj&q=marasti');
  // Removed before the expectation, so that a failure leaves no row behind for the other year's
  // run or the tests below.
  await db.run('DELETE FROM sf_situatii WHERE cui = ?', [code]);
  expect(body).toMatchObject({ firme: [{ caen_principal: { cod: '6920', an: year, denumire } }] });
});

it('finds the neighbours of a firm, or of an address, whatever firm is named with it', async () => {
  const neighbours = await get(`/onrc/firme-adresa?cui=${metal}`);
  expect(neighbours).toMatchObject({ body: { adresa: { bloc: 'K2', apartament: '14' } } });
  const { results } = neighbours.body as { results: { cui: string }[] };
  // The firm asked about shares the address but is not its own neighbour.
  expect(results.map(({ cui }) => cui)).not.toContain(metal);
  expect(results.length).toBeGreaterThan(5);
  // A given address wins over the address of the named firm: the search covers Dej, with no
  // street, although the code is that of a firm elsewhere.
  expect(await get(`/onrc/firme-adresa?judet=Cluj&localitate=Dej&cui=${metal}`)).toMatchObject({
    body: { adresa: { judet: 'Cluj', strada: null }, count: 2 },
  });
});

it('ranks the companies of a year, those without the figure last', async () => {
  const search = async (query: string) => {
    const { body } = (await get(`/sf/cauta?${query}`)) as { body: { rezultate: { cui: number }[] } };
    return { ...body, rezultate: body.rezultate.map(({ cui }) => String(cui)) };
  };
  // Puts both firms in the same year. This one has no turnover, which is what places it last in
  // the ranking below; the change stays for the tests after this one.
  await db.run('UPDATE sf_situatii SET an = 2024 WHERE cui = ?', [Number(metal)]);
  expect(await search('an=2024')).toEqual({
    an: 2024,
    order: 'cifra_afaceri',
    dir: 'DESC',
    rezultate: [grocer, metal],
  });
  expect(await search('an=2024&dir=asc&order=denumire')).toMatchObject({
    dir: 'ASC',
    rezultate: [grocer, metal],
  });
  // Ascending by profit, -7 comes before 50, so the order turns round.
  expect(await search('an=2024&dir=asc&order=profit_net')).toMatchObject({ rezultate: [metal, grocer] });
  // The dotted form finds the code stored as the number 111.
  expect(await search('an=2024&caen=01.11')).toMatchObject({ rezultate: [grocer] });
  // A negative limit does not fail and does not lift the limit: one row comes back.
  expect(await search('an=2024&limita=-3')).toMatchObject({ rezultate: [grocer] });
  // The history runs from the newest year to the oldest.
  expect(await get(`/sf/istoric/RO${grocer}`)).toMatchObject({
    body: { cui: grocer, denumire: `FIRMA ${grocer}`, ani: [{ an: 2024 }, { an: 2023 }] },
  });
  // A code without statements is an empty history, not an error.
  expect(await get('/sf/istoric/99')).toEqual({ status: 200, body: { cui: '99', denumire: null, ani: [] } });
});

it('has a page for every company, under one address', async () => {
  // Redirects are not followed, so that their status and target can be compared. The result is the
  // status with the target or, where there is none, the title of the page.
  const page = async (slug: string) => {
    const reply = await fetch(`${server.base}/cautare-firma/${slug}`, { redirect: 'manual' });
    const [, title] = /<title>(.*?)<\/title>/.exec(await reply.text()) ?? [];
    return [reply.status, reply.headers.get('location') ?? title];
  };
  const searchPage = 'Caută o firmă după denumire sau CUI — Corvanta';
  const own = `/cautare-firma/metal-global-impex-srl-cui-${metal}`;
  // A bare code leads to the address that has the name in it. For a code the register does not
  // know the name is just "firma".
  expect(await page(`ro${metal}`)).toEqual([301, own]);
  expect(await page('77777777')).toEqual([301, '/cautare-firma/firma-cui-77777777']);
  // Only the code after "cui-" picks the firm; the words before it and the letter case of "cui" do
  // not matter.
  expect(await page(`alt-nume-CUI-${metal}`)).toEqual([
    200,
    `METAL GLOBAL IMPEX SRL (CUI ${metal}) — date ONRC + ANAF | Corvanta`,
  ]);
  expect(await page(`x-cui-${association}`)).toEqual([
    200,
    expect.stringContaining('ASOCIATIA ALFA (CUI 10080)'),
  ]);
  // Too short, too long, or unknown to both registries: the visitor gets the search page with 200.
  for (const none of ['1', '12345678901', 'x-cui-77777777'])
    expect(await page(none)).toEqual([200, searchPage]);

  // Without the register the name cannot be looked up. The redirect is then 302 instead of 301,
  // since browsers may remember a permanent one and keep the nameless address.
  settings.onrc.configured = false;
  expect(await page(metal)).toEqual([302, `/cautare-firma/firma-cui-${metal}`]);
  expect(await page(`x-cui-${metal}`)).toEqual([200, searchPage]);
  settings.onrc.configured = true;
});

it('reads announcements by the code alone, and the courts by name', async () => {
  await db.run(
    "INSERT INTO mo_anunturi (cui, nr_mo, an, data_mo, dedup_key) VALUES ('123453', '12', '2026', '2026-01-05', 'a')",
  );
  // The prefix and the leading zeros are dropped, so RO00123453 finds the row stored under 123453.
  expect(await get('/mo/firma/RO00123453')).toMatchObject({
    body: { items: [{ nr_mo: '12', data_mo: '2026-01-05' }] },
  });
  expect(await get('/mo/firma/x')).toEqual({ status: 200, body: { ok: true, items: [] } });
  expect(await get('/just/dosare?nume=Nova%20Agro%20Cereale')).toMatchObject({
    body: { total: 1, count: 1 },
  });
  // Stays closed after this test, because beforeEach resets only ANAF's fault. A later test that
  // asks the courts has to clear it first.
  courts.fault = 'closed';
  expect(await get('/just/dosare?nume=Altcineva')).toMatchObject({ status: 502 });
});

it('counts the searches of the widget on other sites, and how often one address asks', async () => {
  const from = (address: string, path: string, headers = {}) =>
    fetch(`${server.base}/api/public${path}`, { headers: { 'X-Forwarded-For': address, ...headers } });
  // The Referer is what tells on which site the widget runs; the host alone is stored, without the
  // path.
  const site = { Referer: 'https://alta-firma.test/contact' };
  expect(await (await from('10.9.0.1', `/anaf/lookup/${grocer}`, site)).json()).toMatchObject({
    found: true,
  });
  // Polled, because the count need not be written yet when the answer arrives.
  await expect
    .poll(() => db.all('SELECT domain, searches FROM widget_installs'))
    .toEqual([{ domain: 'alta-firma.test', searches: 1 }]);

  // Searches refused with 400 count as well. Sixty of them use up the minute's allowance, and
  // /vies draws on the same one, hence the message about ONRC.
  for (let count = 0; count < 60; count += 1) await from('10.9.0.2', '/onrc/search?q=a');
  const refused = await from('10.9.0.2', '/vies');
  expect([refused.status, await refused.json()]).toEqual([
    429,
    { error: 'Prea multe cereri ONRC. Încercați din nou într-un minut.' },
  ]);
  // These do not draw on the used-up allowance and must go on answering the same address.
  for (const free of ['/onrc/meta', '/eu/countries', '/sf/istoric/99']) {
    expect((await from('10.9.0.2', free)).status).toBe(200);
  }
});

it('lets company pages ask the tax authority only so often, and never about a code that is none', async () => {
  const headers = { 'X-Forwarded-For': '10.9.9.9' };
  const page = async (code: string) =>
    (await fetch(`${server.base}/cautare-firma/x-cui-${code}`, { headers })).text();
  anaf.asked = [];
  // The last digit of a CUI is a check digit. For 8888888 the weighted sum is 8 × 23 = 184, and
  // 1840 leaves 3 when divided by 11. So 88888883 is well formed and 88888888 is not, and ANAF
  // must not be asked about it.
  expect(await page('88888888')).not.toContain('<article');
  expect(anaf.asked).toHaveLength(0);
  expect(await page(association)).toContain('ASOCIATIA ALFA');
  // Thirty pages use up this address's allowance, even though their code is never sent on.
  await Promise.all(Array.from({ length: 30 }, () => page('88888888')));
  expect(await page(association)).not.toContain('<article');
  // The association is known only through ANAF, so its page is now empty. This firm stands in the
  // trade register and is still shown.
  expect(await page(metal)).toContain('<article');
});
