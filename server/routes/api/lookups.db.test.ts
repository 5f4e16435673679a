/*
 * Tries the lookups over HTTP: the history of codes, the day's gazette, and the company and VAT
 * registers. Two users share one server and one database, so what one of them does can be checked
 * through the eyes of the other. The outside services are local peers, and their addresses must be
 * in the settings before the first request that needs them. The gazette runs for the whole file,
 * while the other two peers live only within the last test.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { startGazette } from '../../../test/peers/gazette.ts';
import { startVies } from '../../../test/peers/vies.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

/**
 * Resolves to the body alone, so refusals are recognised here by their error text and not by their
 * status.
 */
type Ask = (method: 'GET' | 'POST' | 'DELETE', path: string, body?: object) => Promise<unknown>;

const db = getDatabase();
let gazette: Awaited<ReturnType<typeof startGazette>>;
let ana: Ask;
let dan: Ask;
let anaId: number;

beforeAll(async () => {
  gazette = await startGazette();
  settings.outside.mo = gazette.url;
  const { ask } = await startTestServer();
  // Binds a token to one user, so that the same request can be made as either of them.
  const signIn = (id: number): Ask => {
    const token = generateToken({ id, email: '', role: 'user' });
    return async (method, path, body) => (await ask(method, `/api${path}`, { token, body })).body;
  };
  anaId = await createUser(db);
  ana = signIn(anaId);
  dan = signIn(await createUser(db));
});
afterAll(() => gazette.close());

it('keeps the codes that a user looked up, for that user', async () => {
  expect(await ana('POST', '/cif-history', {})).toEqual({ error: 'CUI lipsă.' });
  // Sent one after another, because the order is checked below. 'RO 1234' is kept as 1234, the
  // number 14 as text, and 'RO' as an empty code; only a request without any code is refused.
  for (const cui of ['RO 1234', 14, 'RO']) await ana('POST', '/cif-history', { cui });
  // The same code again makes a new row and leaves the older one without a name, hence four rows
  // in all.
  await ana('POST', '/cif-history', { cui: '1234', denumire: 'Șapte SRL' });
  const listed = async (ask: Ask, query = '') => {
    const { items, ...rest } = (await ask('GET', `/cif-history${query}`)) as {
      items: Record<string, string>[];
    };
    return [items.map(({ cui, denumire }) => `${cui} ${denumire}`), rest];
  };
  expect(await listed(ana)).toEqual([
    ['1234 Șapte SRL', ' -', '14 -', '1234 -'],
    { total: 4, page: 1, limit: 20 },
  ]);
  // Newest first, three to a page: of four rows the second page holds only the oldest.
  expect(await listed(ana, '?page=2&limit=3')).toEqual([['1234 -'], { total: 4, page: 2, limit: 3 }]);
  // A negative page becomes the first and a negative limit the usual 20, while 500 is cut to 100.
  expect((await listed(ana, '?page=-1&limit=-5'))[1]).toEqual({ total: 4, page: 1, limit: 20 });
  expect((await listed(ana, '?limit=500'))[1]).toEqual({ total: 4, page: 1, limit: 100 });

  const newest = (await db.get<{ id: number }>('SELECT MAX(id) AS id FROM cif_history'))?.id;
  // Dan is told ok although the row is not his, so the reply proves nothing; the total that Ana
  // still sees does.
  expect(await dan('DELETE', `/cif-history/${newest}`)).toEqual({ ok: true });
  expect(await dan('DELETE', '/cif-history')).toEqual({ ok: true });
  expect((await listed(ana))[1]).toMatchObject({ total: 4 });
  await ana('DELETE', `/cif-history/${newest}`);
  expect((await listed(ana))[1]).toMatchObject({ total: 3 });
  await ana('DELETE', '/cif-history');
  expect((await listed(ana))[1]).toMatchObject({ total: 0 });
});

it("searches a day's gazette for the firms that somebody watches", async () => {
  const date = '2026-12-29';
  // Taken from the first page of that day's first issue, so that the watched firm is sure to be in
  // it.
  const cui = /înregistrare (\d+)/.exec(gazette.issuesOf(date)[0]?.pages[0] ?? '')?.[1] as string;
  // Stored with its RO, while the publication found below carries the bare digits: the match must
  // not depend on the prefix.
  await db.run("INSERT INTO monitorizare_parteneri (user_id, cui, company_name) VALUES (?, ?, 'A mea')", [
    anaId,
    `RO${cui}`,
  ]);
  expect(await ana('POST', '/mo/run', { date: '2026-1-5' })).toEqual({ error: 'date invalid (YYYY-MM-DD).' });
  // Read as Dan, who watches nobody: the state of the check is not tied to the user whose partner
  // is found.
  const check = async () => ((await dan('GET', '/mo/publicatii')) as { check: unknown }).check;
  expect(await check()).toBeNull();
  // The reply says only that the run has started, so everything after it has to be polled for.
  expect(await dan('POST', '/mo/run', { date })).toEqual({ ok: true, started: true });

  const found = async (ask: Ask) =>
    ((await ask('GET', '/mo/publicatii')) as { items: Record<string, unknown>[] }).items;
  await expect.poll(() => found(ana)).toHaveLength(1);
  const ended = (outcome: string) =>
    expect.poll(check, { timeout: 20_000 }).toEqual({ running: false, outcome });
  await ended('Verificare finalizată: 1 număr citit.');
  // The same day again, now with a gazette that does not answer. The outcome changes, and what the
  // first run found stays a single item.
  gazette.fault = 'closed';
  await dan('POST', '/mo/run', { date });
  await ended(
    'Ziua nu a putut fi verificată. Monitorul Oficial nu răspunde. Încercați din nou în câteva minute.',
  );
  gazette.fault = null;
  const [item] = await found(ana);
  expect(item).toMatchObject({ cui, company_name: 'A mea', nr_mo: '4363', data_mo: date, page: 1, seen: 0 });
  expect(item).toHaveProperty('created_at', expect.stringMatching(/Z$/));
  // The key against duplicates is kept out of the reply.
  expect(item).not.toHaveProperty('dedup_key');

  const seen = `/mo/publicatii/${String(item?.id)}/seen`;
  // Dan's call must leave Ana's item unseen; only the owner's own call marks it.
  await dan('POST', seen);
  expect(await found(ana)).toMatchObject([{ seen: 0 }]);
  expect(await ana('POST', seen)).toEqual({ ok: true });
  expect(await found(ana)).toMatchObject([{ seen: 1 }]);
});

it('looks up one company or VAT number, however it is written', async () => {
  const [anaf, vies] = await Promise.all([startAnaf(), startVies()]);
  Object.assign(settings.outside, { anaf: anaf.url, vies: vies.url });
  const grocer = '57120345';
  const year = new Date().getFullYear();

  expect(await ana('GET', `/anaf/lookup/RO ${grocer}`)).toMatchObject({
    found: true,
    date_generale: { cui: Number(grocer) },
    inregistrare_scop_Tva: { scpTVA: true },
  });
  // The same company on an earlier day: its VAT registration is told as of the date asked for.
  expect(await ana('GET', `/anaf/lookup/${grocer}?data=2010-01-01`)).toMatchObject({
    inregistrare_scop_Tva: { scpTVA: false },
  });
  // Well formed but unknown, so this is an answer and not an error.
  expect(await ana('GET', '/anaf/lookup/99')).toEqual({ found: false, cui: '99' });
  expect(await ana('GET', '/vies/lookup/de/123 456 789')).toMatchObject({ found: true, countryCode: 'DE' });

  const yearsAsked = async (query: string) => {
    // Empties the very array that the peer fills, so that its length afterwards counts the calls
    // of this one request.
    anaf.asked.length = 0;
    const reply = await ana('GET', `/anaf/bilant/RO${grocer}?${query}`);
    return [anaf.asked.length, reply] as const;
  };
  // A range that ends before it starts asks nobody and still gets a reply, with no indicators.
  expect(await yearsAsked('startYear=2025&endYear=2020')).toEqual([
    0,
    expect.objectContaining({ cui: grocer, indicators: [], altman: null }),
  ]);
  // The letter after the year does not spoil the request: two calls, as for last year and this
  // one.
  expect((await yearsAsked(`startYear=${year - 1}x`))[0]).toBe(2);
  // From 1900 to 2024 there are 125 years, but no more than ten calls are made.
  expect((await yearsAsked('startYear=1900&endYear=2024'))[0]).toBe(10);

  // One digit is too short and eleven are too many; both are refused, whereas the two digits of 99
  // passed above.
  for (const path of ['/anaf/lookup/1', '/anaf/bilant/1', '/anaf/bilant/12345678901']) {
    expect(await ana('GET', path)).toEqual({ error: 'CUI invalid' });
  }
  expect(await ana('GET', '/vies/lookup/d/123')).toEqual({ error: 'Cod țară sau număr VAT invalid' });
  await Promise.all([anaf.close(), vies.close()]);
});
