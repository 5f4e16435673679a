/*
 * Asks the admin statistics routes of a test server about a few imports with known results, and
 * compares the counts worked out by hand. The imports are written once, before the tests, and
 * shared by them, so a row added there shifts the numbers expected in several places. A test that
 * stores an import of its own has to delete it again, since the comparison of programs expects
 * exactly two of them.
 */
import { beforeAll, expect, it } from 'vitest';
import type { FindingStatisticsRoutes } from '../../../contract/findingStatistics.ts';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { runAllVerifications } from '../corelatii/index.ts';
import { countAgain } from '../corelatii/resultCounts.ts';
import { saveResults } from '../corelatii/storedResults.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
let token: string;

type Found = [categorie: string, cod: string | null, status: string, detalii?: string];
/**
 * The argument brings the opening bracket and the name along, as in "77 (name", and the text after
 * it closes the bracket.
 */
const missing = (partner: string): Found => [
  'Verificare ONRC',
  'ONRC-001',
  'avertisment',
  `CUI ${partner}, furnizor) nu a fost găsit în baza locală ONRC.`,
];
/**
 * The account is 607 for both kinds, so the word before it is all that can tell revenues from
 * expenses.
 */
const untaxed = (kind: string): Found => ['TaxCode eronat', 'CNT-017', 'eroare', `x - Contul de ${kind} 607`];

beforeAll(async () => {
  server = await startTestServer();
  const id = await createUser(db);
  await db.run("UPDATE users SET role = 'admin' WHERE id = ?", [id]);
  token = generateToken({ id, email: 'sef@exemplu.ro', role: 'admin' });

  // One firm under two spellings, and another one.
  await checked(id, 'RO12345674', 'Saga', [
    missing('RO0045 (POPA, ION &amp; FIII SRL'),
    missing('77 (Dan Pop'),
    untaxed('venituri'),
    ['Teste ANAF', 'ANAF-002', 'eroare'],
    ['Balanță', null, 'avertisment'],
    ['Balanță', 'BAL-001', 'ok'],
  ]);
  // Its missing partner makes three for this firm, with the two of the file before: the highest
  // count at one firm.
  await checked(id, '12345674', 'Saga', [
    missing('77 (Dan Pop'),
    untaxed('cheltuieli'),
    untaxed('cheltuieli'),
  ]);
  await checked(id, '33', 'Ciel', [
    missing('45 (POPA, ION &amp; FIII SRL'),
    ['Verificare ANAF', 'ANAF-002', 'avertisment'],
  ]);
  // From an earlier year: it counts for the period "all" and in the sums of a detail, but neither
  // in the year nor in the monthly trend.
  await checked(id, '44', 'Ciel', [['Balanță', 'BAL-001', 'eroare']], '2024-12-31 21:30:00');
});

/**
 * The route's name starts with its method: slice(4) cuts "GET " off, and "/api" goes before the
 * rest.
 */
const ask = async <Route extends keyof FindingStatisticsRoutes>(route: Route, query: object) => {
  const path = `/api${route.slice(4)}?${new URLSearchParams({ ...query })}`;
  const { status, body } = await server.ask('GET', path, { token });
  // Compared as a pair, so that a failure shows the body beside the status.
  expect([status, body]).toEqual([200, expect.anything()]);
  return body as FindingStatisticsRoutes[Route];
};

it('counts the firms at which each type was found, however their code is written', async () => {
  // A period that isn't known is answered as the year.
  const { tipuri, ...whole } = await ask('GET /admin/neconcordante', { period: 'ieri' });
  expect(whole).toEqual({ period: 'year', total_firme: 2 });
  // Sorted by firms, then by occurrences, then by name: the last three tie at 1 and 1, and a type
  // without a code is named by its category.
  expect(tipuri.map(({ categorie, cod, firme, aparitii }) => [categorie, cod, firme, aparitii])).toEqual([
    ['Verificare ONRC', 'ONRC-001', 2, 4],
    ['TaxCode eronat', 'CNT-017', 1, 3],
    // Two rules with one code.
    ['Teste ANAF', 'ANAF-002', 1, 1],
    ['Verificare ANAF', 'ANAF-002', 1, 1],
    ['Balanță', null, 1, 1],
  ]);
  expect(await ask('GET /admin/neconcordante', { period: 'all' })).toMatchObject({ total_firme: 3 });
});

it('tells of a type what it finds, at whom and when, and names only partners of several firms', async () => {
  // RO0045 and 45 are one partner, found at two firms. Partner 77 stands in two files of the same
  // firm, so it is merely counted in la_o_firma.
  const partners = await ask('GET /admin/neconcordante-detaliu', { cod: 'ONRC-001' });
  expect(partners).toMatchObject({
    categorie: 'Verificare ONRC',
    descriere: expect.stringMatching(/^Partener/),
    firme: 2,
    aparitii: 4,
    max_pe_firma: 3,
    subtotal: null,
    parteneri: {
      sistematici: [{ cif: '45', denumire: 'POPA, ION & FIII SRL', firme: 2, aparitii: 2 }],
      la_o_firma: 1,
    },
    trend: [{ firme: 2, aparitii: 4 }],
  });
  const taxes = await ask('GET /admin/neconcordante-detaliu', { tip: 'CNT-017', cod: 'CNT-017' });
  expect(taxes).toMatchObject({ parteneri: null, referinte: ['Legea'] });
  expect(taxes.subtotal?.buckets.map(({ aparitii, firme }) => [aparitii, firme])).toEqual([[1, 1], [2, 1]]); // prettier-ignore

  const one = { cod: 'ANAF-002', categorie: 'Verificare ANAF' };
  // The category decides which of the two rules with this code gives the description.
  expect(await ask('GET /admin/neconcordante-detaliu', one)).toMatchObject({
    aparitii: 1,
    descriere: 'TVA dedusă de la furnizori care nu sunt înregistrați în scopuri de TVA.',
  });
  // Saga's file has the code in the other category only, so nothing is left: zeros and empty
  // lists, not an error.
  expect(await ask('GET /admin/neconcordante-detaliu', { ...one, software: 'Saga' })).toMatchObject({
    categorie: null,
    firme: 0,
    aparitii: 0,
    max_pe_firma: 0,
    referinte: [],
    trend: [],
  });
  // Without a code, the type is the category of results that have none; BAL-001 of the same
  // category stays out.
  expect(await ask('GET /admin/neconcordante-detaliu', { tip: 'Balanță' })).toMatchObject({ aparitii: 1 });
  // The result with status "ok" isn't counted, which leaves the old error.
  const old = await ask('GET /admin/neconcordante-detaliu', { cod: 'BAL-001' });
  expect([old.aparitii, old.trend]).toEqual([1, []]);
});

it('counts new results by their facts, however they are worded', async () => {
  const file = emptyBooks({ software: 'Nou' });
  // Hides the outer function of that name: this one makes invoice lines, not stored results.
  const untaxed = (account_id: string) => [{ account_id, amount: 100, tax_code: '000000', tax_amount: 0 }];
  file.sale({ customer: 'Atelier SRL', lines: untaxed('704') });
  file.purchase({ supplier: 'Papetărie SRL', lines: untaxed('628') });
  file.purchase({ supplier: 'Papetărie SRL', lines: untaxed('604') });
  const { importId } = await importFixture(db, file);
  const results = [...(await runAllVerifications(importId))];
  // Every result gets the same text, so the groups can't come from the wording: one sale on 704,
  // two purchases on 628 and 604.
  await saveResults(db, importId, [results.map((result) => ({ ...result, detalii: 'Altfel spus' }))]);
  const { subtotal } = await ask('GET /admin/neconcordante-detaliu', { cod: 'CNT-017', software: 'Nou' });
  expect(subtotal?.buckets.map(({ eticheta, aparitii }) => [eticheta, aparitii])).toEqual([
    ['Venituri (7x)', 1],
    ['Cheltuieli (6x)', 2],
  ]);
  // Otherwise "Nou" would appear among the programs compared in the next test.
  await db.run('DELETE FROM imports WHERE id = ?', [importId]);
});

it('compares the programs that wrote the files', async () => {
  const { aplicatii } = await ask('GET /admin/erori-aplicatii', {});
  // Saga's two files hold 4 errors and 4 warnings, on average 8 / 2 = 4 a file. Ciel's old file is
  // outside the default period, so one import remains.
  expect(aplicatii).toEqual([
    { software: 'Saga', importuri: 2, firme: 1, erori: 4, avertismente: 4, total: 8, medie: 4 },
    { software: 'Ciel', importuri: 1, firme: 1, erori: 0, avertismente: 2, total: 2, medie: 2 },
  ]);
  const saga = await ask('GET /admin/erori-aplicatii-detaliu', { software: 'Saga' });
  // ONRC-001 is also found 3 times in these files; the name breaks the tie. The average is 3 / 2 =
  // 1.5.
  expect([saga.importuri, saga.coduri[0]]).toEqual([
    2,
    { cod: 'CNT-017', categorie: 'TaxCode eronat', aparitii: 3, firme: 1, medie: 1.5 },
  ]);
  for (const [path, error] of [
    ['neconcordante-detaliu', 'Lipsește tipul'],
    ['erori-aplicatii-detaliu?software=%20', 'Lipsește aplicația'],
  ]) {
    // Asked of the server directly, as the helper above expects status 200. A program name of one
    // space counts as missing.
    expect(await server.ask('GET', `/api/admin/${path}`, { token })).toEqual({
      status: 400,
      body: { error },
    });
  }
});

/**
 * Stores an import with its results as given, without running the checks.
 */
async function checked(userId: number, cui: string, software: string, found: Found[], at = databaseTime()) {
  const { lastInsertRowid: id } = await db.run(
    "INSERT INTO imports (user_id, filename, data_import, cui, software) VALUES (?, 'd406.xml', '2025-04-01', ?, ?)",
    [userId, cui, software],
  );
  for (const [categorie, code, status, details = ''] of found) {
    await db.run(
      `INSERT INTO verificari (import_id, categorie, regula, cod_regula, status, detalii, referinta_legala, created_at)
       VALUES (?, ?, 'Regula', ?, ?, ?, 'Legea', ?)`,
      [id, categorie, code, status, details, at],
    );
  }
  // The statistics read gathered counts, not the results themselves, so this has to follow the
  // last insert.
  await countAgain(db, id, []);
}
