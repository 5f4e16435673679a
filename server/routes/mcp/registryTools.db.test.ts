/*
 * Asks the tools that answer about any company, against a started trade register, a tax authority
 * peer and three inserted rows of public statements. One setup serves all tests: the peer's
 * address goes into the settings and the statements into the database before the first question.
 * Questions go through `ask` as a client connected with a key issued for the grocer. The tests
 * share the peer, so the one that silences it must wake it again: the last test expects both
 * registries to answer.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { firmNamed } from '../../../test/fixtures/firms.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { callTool, connectClients } from '../../../test/setup/mcpClients.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { getOnrcPool } from '../../config/tradeRegister.ts';
import { issueClientKey } from '../../services/assistant/mcp/clientKeys.ts';

let register: Awaited<ReturnType<typeof startTradeRegister>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let client: Awaited<ReturnType<typeof connectClients>>['current'];
const metal = firmNamed('Metal Global Impex SRL').code;
const grocer = firmNamed('Băcănia Dealul Verde SRL').code;

beforeAll(async () => {
  register = await startTradeRegister();
  const { base } = await startTestServer();
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  const db = getDatabase();
  // The turnovers make the sums below checkable: for 2024 they are 1000 + 3001, and the row of
  // 2023 must stay out. Each row also has a profit of 50 and 3 employees.
  for (const [cui, an, caen, turnover] of [
    [grocer, 2023, 4711, 900],
    [grocer, 2024, 111, 1000],
    [metal, 2024, 4672, 3001],
  ] as const) {
    await db.run(
      `INSERT INTO sf_situatii (cui, an, tip, caen, denumire, judet, cifra_afaceri, profit_net, nr_salariati)
       VALUES (?, ?, 'comercial', ?, ?, 'Cluj', ?, 50, 3)`,
      [Number(cui), an, caen, `FIRMA ${cui}`, turnover],
    );
  }
  const { userId } = await importFixture(db, soundFile('trading', '2025-08'));
  // A client's key: these tools answer about any company all the same.
  client = (await connectClients(base, (await issueClientKey(userId, grocer, '')).api_key)).current;
});
afterAll(() => Promise.all([anaf.close(), register.close()]));

/**
 * An error, or an answer without a structured value, comes back as its text, so one helper serves
 * both `toMatchObject` on data and `toBe` or `toContain` on messages.
 */
const ask = async (name: string, input: object) => {
  const { text, value, isError } = await callTool(client, name, input);
  return isError || value === null ? text : (value as unknown);
};

test('the tax authority is asked as of today or of a past day', async () => {
  // The blank and the RO prefix around the code must not matter, and the answer carries the code
  // as a number.
  expect(await ask('verifica_cui', { cui: ` RO ${metal}` })).toMatchObject({ cui: Number(metal) });
  expect(await ask('verifica_cui', { cui: grocer, data: '2009-01-05' })).toMatchObject({
    data_interogare: '2009-01-05',
    platitor_tva: false,
  });
  // This is the same day as above in dotted order; it is refused with a hint at the expected form.
  expect(await ask('verifica_cui', { cui: grocer, data: '05.01.2009' })).toContain('AAAA-LL-ZZ');
  expect(await ask('verifica_cui', { cui: grocer, data: '2999-01-05' })).toContain('în viitor');
  expect(await ask('verifica_cui', { cui: '99' })).toBe('Eroare: CUI 99 nu a fost găsit la ANAF.');
  expect(await ask('date_financiare_anaf', { cui: grocer, an_start: 2023, an_sfarsit: 2024 })).toMatchObject({
    ani: '2023–2024',
    indicatori_pe_ani: [{ an: 2023 }, { an: 2024 }],
  });
});

test('what was last known of a company is told as of its day while the tax authority is silent', async () => {
  // This first question makes the company known, so that there is a stored row to age.
  await ask('verifica_cui', { cui: metal });
  const age = "UPDATE anaf_companii SET data_interogare = '2026-03-12' WHERE cui = ?";
  // The update is repeated until it changes exactly one row, so the test also holds when the row
  // is stored only after the answer was given.
  await expect.poll(async () => (await getOnrcPool().run(age, [Number(metal)])).changes).toBe(1);
  anaf.fault = 'closed';
  expect(await ask('verifica_cui', { cui: metal })).toMatchObject({
    data_interogare: '2026-03-12',
    avertisment: 'ANAF nu răspunde; datele sunt cele din 12.03.2026.',
    inactiv: true,
  });
  // The peer is shared with the tests that follow, which need it to answer.
  anaf.fault = null;
});

test('the trade register tells of a firm and finds it by name and county', async () => {
  const sheet = (await ask('onrc_firma', { cui: grocer })) as { denumire: string; activa: boolean };
  expect(sheet).toMatchObject({ cui: grocer, activa: true, stare_negativa: false });
  const found = (await ask('onrc_cautare', { nume: 'dealul verde' })) as { cui: string; judet: string }[];
  // The search may find several firms, so the grocer is picked by its code. Its own county, in
  // lower case, then narrows the second search and must still find the same entry.
  const firm = found.find(({ cui }) => cui === grocer);
  expect(firm).toBeDefined();
  const inCounty = await ask('onrc_cautare', { nume: 'dealul verde', judet: firm?.judet.toLowerCase() });
  expect(inCounty).toContainEqual(firm);
  expect(await ask('onrc_cautare', { nume: 'dealul verde', judet: 'Tulcea' })).toBe('Nicio firmă găsită.');
});

test('the public statements are ranked, told and added up', async () => {
  // The county matches the stored 'Cluj' despite the prefix and the lower case. The larger
  // turnover stands first: 3001 before 1000.
  expect(await ask('top_firme', { an: 2024, judet: 'jud. cluj' })).toMatchObject({
    rezultate: [{ cui: Number(metal), cifra_afaceri: 3001, salariati: 3 }, { cui: Number(grocer) }],
  });
  expect(await ask('top_firme', { an: 2024, caen: '46.72' })).toMatchObject({ rezultate: [{ caen: 4672 }] });
  // Nobody has filed for the running year.
  expect(await ask('top_firme', { an: 2031 })).toMatch(/^Nu se știe: baza cuprinde .*2023–2024/);
  expect(await ask('situatii_financiare_firma', { cui: grocer })).toMatchObject({
    ani: [{ an: 2024 }, { an: 2023 }],
  });
  // The mean is 4001 / 2 = 2000.5, told rounded as 2001. Profit is 2 × 50 and employees 2 × 3, so
  // a row of 2023 slipping in would change every sum.
  expect(await ask('statistica_sector', { an: 2024 })).toEqual({
    an: 2024,
    caen: 'toate',
    judet: 'toate',
    tip: 'toate',
    numar_firme: 2,
    cifra_afaceri_totala: 4001,
    cifra_afaceri_medie: 2001,
    profit_net_total: 100,
    salariati_total: 6,
  });
});

test('partners are screened at both registries', async () => {
  // With `doar_probleme` off, partners without a problem are listed too, which the last check
  // needs.
  const answer = await ask('verifica_parteneri_bulk', { cui: grocer, doar_probleme: false });
  expect(answer).not.toHaveProperty('surse_fara_raspuns');
  expect((answer as { fara_probleme: [] }).fara_probleme.length).toBeGreaterThan(0);
});
