/*
 * Checks the product and EU trade analyses over HTTP, as JSON, as progress events and as PDFs. One
 * trading file for August 2025 is imported for the first user; a second user has nothing. PDFs are
 * judged by the texts recorded while they are drawn, not by their bytes.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

let base: string;
let tokens: string[];
/**
 * Taken from the file that is imported below, so the queries name a firm that has data.
 */
const { cui } = soundFile('trading', '2025-08').header;

beforeAll(async () => {
  ({ base } = await startTestServer());
  const db = getDatabase();
  const { userId } = await importFixture(db, soundFile('trading', '2025-08'));
  // Index 0 is the owner of the import, index 1 the stranger; `ask` picks the token by that
  // number.
  tokens = [userId, await createUser(db)].map((id) =>
    generateToken({ id, email: 'ana@exemplu.ro', role: 'user' }),
  );
});

// Puts back whatever a test has spied on, so the next one starts with the real functions.
afterEach(() => vi.restoreAllMocks());

/**
 * The token is joined on with '&', so a path must already hold a '?' and one parameter.
 */
const ask = (path: string, user = 0) => fetch(`${base}/api/${path}&token=${tokens[user]}`);

test.each(['analiza-produse', 'analiza-produse/progres', 'statistica-ue', 'statistica-ue/pdf'])(
  '%s wants a firm',
  async (path) => {
    // The plus sign decodes to a space, so this is a firm that is written but blank.
    const reply = await ask(`${path}?cui=+`);
    expect([reply.status, await reply.json()]).toEqual([400, { error: 'Selectați o firmă (CUI).' }]);
  },
);

test('a month that cannot be read is refused, not ignored', async () => {
  for (const path of ['analiza-produse', 'analiza-produse/pdf']) {
    const reply = await ask(`${path}?cui=${cui}&from=10/2025`);
    const error = 'Luna „10/2025” nu poate fi citită. Scrieți-o ca 2025-10.';
    expect([reply.status, await reply.json()]).toEqual([400, { error }]);
  }
});

test('the analysis is prepared, told, and only its owner’s', async () => {
  // Reading the text waits for the stream to end, so the closing event has to be in it.
  const events = await (await ask(`analiza-produse/progres?cui=${cui}`)).text();
  expect(events).toContain('data: {"percent":100,"done":true}');
  const lines = async (user: number) =>
    ((await (await ask(`analiza-produse?cui=${cui}`, user)).json()) as { topSales: [] }).topSales.length;
  expect(await lines(0)).toBeGreaterThan(0);
  // Naming the same firm does not open the data of its owner: the stranger gets an empty analysis
  // and no error.
  expect(await lines(1)).toBe(0);
});

test.each([
  [
    `analiza-produse/pdf?cui=${cui}`,
    `Analiza-produse-${cui}.pdf`,
    'Top 25 produse vândute (după valoare, fără TVA)',
  ],
  [
    `analiza-produse/pdf?cui=99`,
    'Analiza-produse-99.pdf',
    'Perioade: — … — · 0 declarații SAF-T · Monedă: RON',
  ],
  [`statistica-ue/pdf?cui=${cui}&trim=3&an=2025`, `Statistica-UE-T3-2025-${cui}.pdf`, 'Germania (DE)'],
  [
    'statistica-ue/pdf?cui=99&trim=3&an=2025',
    'Statistica-UE-T3-2025-99.pdf',
    'TOTAL Trimestrul 3/2025 — Vânzări: 0,00 RON   ·   Achiziții: 0,00 RON',
  ],
])('%s shows a document', async (path, name, text) => {
  // Watching starts before the request, or the texts drawn for it would be missed.
  const { find, texts, pages } = watchPdfs();
  const reply = await ask(path);
  expect(reply.headers.get('Content-Type')).toBe('application/pdf');
  expect(reply.headers.get('Content-Disposition')).toContain(`inline; filename="${name}"`);
  expect(find(text)).not.toEqual([]);
  // A page with fewer than four entries would be nearly blank, as after a needless page break.
  expect(pages().filter((page) => page.length < 4)).toEqual([]);
  // Looks for values that slipped through the formatting, including a zero with a minus sign. The
  // firm '99' has no data and tests this best, since its totals are empty.
  expect(texts.filter(({ text }) => /undefined|NaN|Infinity|-0,00/.test(text))).toEqual([]);
});
