import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { CompanyProfile, EquillonRoutes, OlderRecords } from '../../contract/serviceApis.ts';
import { companyCode } from '../../test/fixtures/auditFile.ts';
import { firms, firmNamed } from '../../test/fixtures/firms.ts';
import { startAnaf } from '../../test/peers/anaf.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { startTradeRegister } from '../../test/setup/tradeRegister.ts';
import { closeDatabase, getDatabase } from '../config/database.ts';
import { settings } from '../config/settings.ts';
import { currentYear } from '../utils/clock.ts';

const portalKey = 'the key of the portal';
const privateKey = '0C7A41D2-9B7E-4F7D-8E57-2F3C1B7A9D10';
const grocer = firmNamed('Băcănia Dealul Verde SRL');
const struckOff = firms.find((firm) => firm.struckOff)!;
const insolvent = firms.find((firm) => firm.insolventFrom)!;
const moved = firms.find((firm) => firm.movedFrom)!;
const onlyAtAnaf = {
  name: 'SOCIETATEA NAȚIONALĂ DE CERCETARE, DEZVOLTARE ȘI INOVARE PENTRU TEHNOLOGII AGROALIMENTARE AVANSATE MIHAIL KOGĂLNICEANU SA',
  code: companyCode(2222222),
};

let base: string;
let register: Awaited<ReturnType<typeof startTradeRegister>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
/**
 * Counts the requests made through ask, each of which gives its number as the last part of its
 * address. No two of them then seem to come from the same caller, and limits counted by address do
 * not add up.
 */
let calls = 0;

beforeAll(async () => {
  register = await startTradeRegister();
  ({ base } = await startTestServer());
  anaf = await startAnaf([...firms, onlyAtAnaf]);
  settings.outside.anaf = anaf.url;
});
// Some tests clear or shorten a key to see the service closed, so both are set anew before each
// test. The console is silenced because failing sources are part of what is tested.
beforeEach(() => {
  Object.assign(settings, { equillonApiKey: portalKey, privateApiKey: privateKey });
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterAll(async () => {
  await Promise.all([anaf.close(), register.close(), closeDatabase()]);
});

/**
 * The presence of a body decides the method: with one it is a POST, without one a GET. The given
 * headers come last, so they win over the defaults.
 */
async function ask<Reply>(path: string, headers: Record<string, string>, body?: object) {
  calls += 1;
  const reply = await fetch(base + path, {
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', 'X-Forwarded-For': `10.9.0.${calls}`, ...headers },
    body: body && JSON.stringify(body),
  });
  return { status: reply.status, body: (await reply.json()) as Reply };
}

describe('the eQuillon portal', () => {
  // The contract's route names start with the method, so 'POST /administratori' is asked for at
  // /api/equillon/administratori. The type of the reply follows from the same name.
  const portal = <Route extends keyof EquillonRoutes>(route: Route, cifs: unknown[], key = portalKey) =>
    ask<EquillonRoutes[Route] & { error?: string }>(
      `/api/equillon${route.replace('POST ', '')}`,
      { 'X-Api-Key': key },
      { cifs },
    );

  it('is let in with its key alone, and told how many codes it may ask', async () => {
    expect((await portal('POST /administratori', ['1'], 'alta')).status).toBe(403);
    expect((await portal('POST /administratori', [])).status).toBe(400);
    // One code more than the limit of 500; the message repeats the number received.
    expect((await portal('POST /administratori', Array(501).fill('1'))).body.error).toBe(
      'Maxim 500 CIF-uri per cerere (primite: 501). Împarte lista în loturi.',
    );
    // With no key set the service counts as closed and answers 503, even to the key that was valid
    // a moment ago.
    settings.equillonApiKey = null;
    expect((await portal('POST /administratori', ['1'])).status).toBe(503);
  });

  it('gets a row for every code, with who leads the firm and what it may do', async () => {
    // The rows are read by position further down, so the order matters: one firm twice, as text
    // with its prefix and as a number, then a code that is none, an unknown one, the moved firm
    // and the struck-off one.
    const cifs = [
      `RO${grocer.code}`,
      Number(grocer.code),
      'abc',
      companyCode(9999999),
      moved.code,
      struckOff.code,
    ];
    const { body: people } = await portal('POST /administratori', cifs);
    // The gap skips the fifth row, the moved firm, which is examined with the activities below.
    const [first, second, invalid, unknown, , closed] = people.rezultate;
    expect(first).toMatchObject({
      cif: `RO${grocer.code}`,
      cui: grocer.code,
      gasit: true,
      stare: 'funcțiune',
    });
    expect(first).toHaveProperty('administratori', [
      { nume: 'ARDELEAN CRISTINA', calitate: 'administrator' },
    ]);
    // Apart from the code as it was asked, both rows are the same. The code sent as a number comes
    // back as text.
    expect(second).toEqual({ ...first, cif: grocer.code });
    expect(invalid).toEqual({ cif: 'abc', cui: null, gasit: false, eroare: 'CIF invalid' });
    expect(unknown).toMatchObject({ gasit: false });
    expect(closed).toMatchObject({ stare: 'radiată' });

    const { body: activities } = await portal('POST /caen-autorizate', cifs);
    expect(activities.data_sursa_onrc).toMatchObject({ set_onrc: '2026.04' });
    // The codes are expected in ascending order, whatever their order in the fixture, which
    // toSorted leaves unchanged.
    expect(activities.rezultate[0]).toMatchObject({
      data_inmatriculare: grocer.since,
      inmatriculare_aleasa: 'activa',
      caen_autorizate: grocer.caen.toSorted().map((cod) => ({ cod, versiune: 2 })),
    });
    expect(activities.rezultate[4]).toMatchObject({ total_inmatriculari: 2, inmatriculare_aleasa: 'activa' });
  });
});

describe('the private API', () => {
  // Sent in small letters while the setting holds capitals, so all tests of this group also rely
  // on the comparison ignoring letter case.
  const headers = { 'X-Private-Api-Key': privateKey.toLowerCase() };

  it('knows its one caller in either letter case', async () => {
    const status = async (key: string) =>
      (await ask(`/api/private/firma-compat/${grocer.code}`, { 'X-Private-Api-Key': key })).status;
    expect([await status(privateKey.toLowerCase()), await status('alta')]).toEqual([200, 401]);
    // Cuts the 36 characters down to 31. The caller sends exactly the same shortened key, so the
    // 503 comes from the setting being refused and not from a mismatch.
    settings.privateApiKey = privateKey.slice(0, 31);
    expect(await status(privateKey.slice(0, 31))).toBe(503);
  });

  it('tells a sound firm from one in trouble, and silence from nothing', async () => {
    const profile = async (code: string, query = '') =>
      (await ask<CompanyProfile>(`/api/private/firma/${code}${query}`, headers)).body;
    const sound = await profile(`RO${grocer.code}`);
    expect(sound).toMatchObject({
      cui: grocer.code,
      stare_onrc: 'ACTIVĂ',
      stare_tva: 'PLATITOR',
      surse_fara_raspuns: [],
    });
    expect(sound.pre_insolventa?.scor).toBeLessThan(25);

    const last = currentYear() - 1;
    const asked = anaf.firms.find(({ code }) => code === insolvent.code)!;
    // One year's statement as a list read by position. The expected signals can be traced to it:
    // -500 is the own capital, 900 the loss, and 20 over 1000 gives the liquidity of 0,02. The
    // revenue stands in two places.
    const figures = (revenue: number) => [
      10,
      20,
      0,
      0,
      0,
      0,
      1000,
      0,
      0,
      -500,
      200,
      0,
      revenue,
      revenue,
      0,
      0,
      0,
      0,
      900,
      1,
    ];
    // Revenue falls from 1000 to 600 between the two years, and (600 - 1000) / 1000 gives the -40%
    // below. Both years carry the loss, hence two out of two.
    Object.assign(asked, { filed: { [last - 1]: figures(1000), [last]: figures(600) } });
    const ill = await profile(insolvent.code);
    expect(ill.pre_insolventa).toMatchObject({ scor: 100, nivel: 'CRITIC' });
    // Compares the complete list, so neither an extra signal nor another order would pass.
    expect(ill.pre_insolventa?.semnale.map(({ text }) => text)).toEqual([
      'Stare ONRC: INSOLVENȚĂ',
      'Capitaluri proprii ≤ 0 (-500 lei)',
      `Pierdere netă în ${last}: 900 lei`,
      'Lichiditate curentă 0,02 (sub 1 — datoriile depășesc activele circulante)',
      'Pierderi nete în 2 din ultimii 2 ani',
      `Scădere venituri -40% (${last - 1} → ${last})`,
      expect.stringContaining('zona de pericol') as string,
    ]);

    expect(await profile(grocer.code, '?lite=1')).not.toHaveProperty('pre_insolventa');
    // Both firms are asked for while the tax authority is unreachable. The fault is taken away
    // before the checks, so that a failing one does not leave it on for later tests.
    anaf.fault = 'closed';
    const silent = await profile(grocer.code);
    const unknown = await profile(companyCode(9123456));
    anaf.fault = null;
    // The mirror answers for the tax authority; statements have none.
    expect(silent).toMatchObject({ stare_tva: 'PLATITOR' });
    // Sorted first, because the order in which the silent sources are listed is not part of what
    // is checked.
    expect(silent.surse_fara_raspuns?.toSorted()).toEqual(['ANAF', 'Situații financiare']);
    expect(silent.pre_insolventa).toMatchObject({ nivel: 'MINIM', semnale: [] });
    // A known firm still gets a level when sources are silent. For a code that nobody knows there
    // is neither level nor colour, so the lack of an answer does not look like good health.
    expect(unknown.pre_insolventa).toMatchObject({ nivel: null, color: null });
  });

  it('writes the older records of either registry', async () => {
    const records = async (code: string) =>
      (await ask<OlderRecords>(`/api/private/firma-compat/${code}`, headers)).body;
    const { DataActualizarii, Lista } = await records(grocer.code);
    // The offset is +02:00 or +03:00, Romanian time in winter or summer, so the test holds all
    // year round.
    expect(DataActualizarii).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\+0[23]:00$/);
    expect(Lista).toMatchObject([
      { cui: grocer.code, adresa_completa: 'CLUJ, Cluj-Napoca, STR. HOREA, NR.21' },
    ]);
    expect((await records(onlyAtAnaf.code)).Lista).toMatchObject([
      { _id: `anaf:${onlyAtAnaf.code}`, sursa: 'ANAF' },
    ]);
    expect((await records(companyCode(9999999))).Lista).toEqual([]);
  });

  it('opens an account once, takes one over from a stranger, and signs its person in', async () => {
    const provision = (email: string) =>
      ask<{ user_id: number; api_key: string; created: boolean }>('/api/private/partner/provision', headers, {
        email,
        name: 'Ana',
      });
    // The same address in two spellings, sent at the same moment. One request may open the account
    // and the other has to find it, with the same key for both.
    const replies = await Promise.all([provision('Ana@Firma.ro'), provision('ana@firma.ro')]);
    expect(replies.map(({ status, body }) => [status, body.created])).toEqual([
      [200, true],
      [200, false],
    ]);
    expect(replies[0].body.api_key).toBe(replies[1].body.api_key);
    expect((await provision('fără arond')).status).toBe(400);

    const db = getDatabase();
    // Someone has registered this address without confirming it, with a password of their own. The
    // takeover has to confirm the address and replace that password, or its holder could still
    // sign in.
    await db.run(
      "INSERT INTO users (email, password_hash, email_verified) VALUES ('ion@firma.ro', 'of a stranger', 0)",
    );
    const { body } = await provision('ion@firma.ro');
    expect(body.created).toBe(false);
    const stored = await db.get<Record<string, unknown>>(
      'SELECT email_verified, password_hash FROM users WHERE id = ?',
      [body.user_id],
    );
    expect(stored?.email_verified).toBe(1);
    expect(stored?.password_hash).not.toBe('of a stranger');
    // An account that was switched off is not opened again by asking for it: the answer is 409.
    await db.run('UPDATE users SET is_active = 0 WHERE id = ?', [body.user_id]);
    expect((await provision('ion@firma.ro')).status).toBe(409);

    const link = await ask<{ url: string }>('/api/private/partner/sso-link', headers, {
      email: 'ana@firma.ro',
    });
    const token = new URL(link.body.url).searchParams.get('token') ?? '';
    const exchange = () => fetch(`${base}/api/auth/sso-exchange?token=${encodeURIComponent(token)}`);
    // The two exchanges run one after the other with the same token. The first signs in and the
    // second is refused, so a link works once.
    expect([(await exchange()).status, (await exchange()).status]).toEqual([200, 401]);
    expect((await ask('/api/private/partner/sso-link', headers, { email: 'nimeni@firma.ro' })).status).toBe(
      404,
    );
  });
});

test('a preview picture is drawn for every company, and for none', async () => {
  const pictures = join(import.meta.dirname, '../../test/e2e/pictures');
  mkdirSync(pictures, { recursive: true });
  // The last value is the number of seconds the picture may be cached: an hour for firms that were
  // found, five minutes for codes that lead to none, as a firm may yet turn up.
  const cases = [
    ['scurt', `RO${grocer.code}`, 3600],
    ['lung', onlyAtAnaf.code, 3600],
    ['radiata', struckOff.code, 3600],
    ['insolventa', insolvent.code, 3600],
    ['necunoscuta', companyCode(9999999), 300],
    ['cod-gresit', '12345678', 300],
  ] as const;
  for (const [name, code, kept] of cases) {
    const reply = await fetch(`${base}/og/firma/${code}.png`);
    expect([name, reply.status, reply.headers.get('content-type')]).toEqual([name, 200, 'image/png']);
    expect(reply.headers.get('cache-control')).toContain(`max-age=${kept}`);
    const png = Buffer.from(await reply.arrayBuffer());
    // A PNG starts with eight bytes of signature, then four of length and four of type, so the
    // width stands at byte 16 and the height at byte 20, both big-endian.
    expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([1200, 630]);
    writeFileSync(join(pictures, `previzualizare-${name}.png`), png);
  }
  // This code is turned away with a text, while the wrong one of eight digits above still gets a
  // picture.
  const refused = await fetch(`${base}/og/firma/1.png`);
  expect([refused.status, await refused.text()]).toEqual([400, 'CUI invalid']);

  // Reads back two of the files the loop has just written. An unknown code and a wrong one must
  // give the same picture, byte for byte.
  const [unknown, wrong] = ['necunoscuta', 'cod-gresit'].map((name) =>
    readFileSync(join(pictures, `previzualizare-${name}.png`)),
  );
  expect(unknown?.equals(wrong ?? Buffer.alloc(0))).toBe(true);
  // Or whoever asks for the first one while many are connected would hold them all up for seconds.
  expect(process.report).toMatchObject({ excludeNetwork: true });
});

test('a preview picture that the trade register has not seen calls nobody sound, and is kept by nobody', async () => {
  const picture = async () => {
    const reply = await fetch(`${base}/og/firma/${firmNamed('Brutăria Spicul Câmpiei SRL').code}.png`);
    return [reply.headers.get('cache-control'), Buffer.from(await reply.arrayBuffer()).toString('base64')];
  };
  // Only the first picture is drawn without the register. The setting is back before anything is
  // checked, and the second request shows what the register adds: another picture, and permission
  // to keep it for an hour.
  settings.onrc.configured = false;
  const [kept, without] = await picture();
  settings.onrc.configured = true;
  expect(kept).toBe('no-store');
  const [keptWith, withRegister] = await picture();
  expect(keptWith).toContain('max-age=3600');
  expect(withRegister).not.toBe(without);

  // Nor is "unknown" kept of a code about which the tax authority was silent.
  anaf.fault = 'closed';
  const reply = await fetch(`${base}/og/firma/${companyCode(9999998)}.png`);
  anaf.fault = null;
  expect(reply.headers.get('cache-control')).toBe('no-store');
});

test('whoever asks for a hundred preview pictures at once gets a few, and holds nobody up', async () => {
  // A hundred different codes, from 7000000 to 7000099 before companyCode, so no request can be
  // served by the picture of another.
  const replies = await Promise.all(
    Array.from({ length: 100 }, async (_, i) => {
      const reply = await fetch(`${base}/og/firma/${companyCode(7000000 + i)}.png`);
      // The body is read to its end even though only the status counts, so that the connection is
      // released.
      await reply.arrayBuffer();
      return reply.status;
    }),
  );
  const drawn = replies.filter((status) => status === 200).length;
  // The number drawn may vary between 10 and 49, but the rest must all be 503: with 30 drawn,
  // exactly 70. Any other status would upset the sum.
  expect([drawn >= 10, drawn < 50, replies.filter((status) => status === 503).length]).toEqual([
    true,
    true,
    100 - drawn,
  ]);
});
