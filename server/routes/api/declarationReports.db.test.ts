/*
 * Uploads generated D394 and D390 declarations through the HTTP API and checks the reports that
 * are calculated from them. A test builds its declaration with a fixture, uploads it and passes
 * the returned import id to the report routes, so upload, storage and sums are exercised together.
 * The tests share one server for the whole run, while the token is replaced before each test by
 * that of a new user, so no declaration of an earlier test enters a comparison. The last test
 * writes its rows straight into the tables, because it needs far more of them than the other
 * tests.
 */
import { beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { DeclarationReport, DeclarationReportRoutes } from '../../../contract/declarationReports.ts';
import type { DeclarationOperation, UploadedDeclaration } from '../../../contract/declarations.ts';
import { d390, d394 } from '../../../test/fixtures/declarations.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

let server: Awaited<ReturnType<typeof startTestServer>>;
let token: string;

beforeAll(async () => {
  server = await startTestServer();
});
const newUser = async () =>
  generateToken({ id: await createUser(getDatabase()), email: 'ana@exemplu.ro', role: 'user' });
beforeEach(async () => {
  token = await newUser();
});

/**
 * Goes through the real upload route; the id it returns is what the report routes take in their
 * path.
 */
async function upload(content: string): Promise<number> {
  const send = uploadsTo(server.base, token).send;
  const { body } = await send('/api/d394/upload', 'saftFile', { name: 'd.xml', content });
  return (body as UploadedDeclaration).import.id;
}

/** Operations of one lei amount per partner. */
const sales = (amounts: Record<string, number>) =>
  Object.entries(amounts).map(([name, baza]) => ({ cuiP: name, denP: name, baza, tva: baza / 10 }));

async function report(id: number) {
  const { body } = await server.ask('GET', `/api/d394/imports/${id}/rapoarte`, { token });
  return body as DeclarationReportRoutes['GET /d394/imports/:id/rapoarte'];
}

describe('the report of a declaration', () => {
  it('adds its operations up in every direction', async () => {
    // The set covers a correction that cancels an invoice, a partner who appears without a name, a
    // purchase without a partner code and an operation without a type. The sums below can be
    // followed from these six rows.
    const operations = [
      { tip: 'L', cota: 19, cuiP: '20', denP: 'Beta', baza: 100, tva: 19, nrFact: 2 },
      { tip: 'L', cota: 19, cuiP: '20', denP: 'Beta', baza: -100, tva: -19, nrFact: 1 },
      { tip: 'L', cota: 9, cuiP: '3', denP: 'Alfa', baza: 300, tva: 27, nrFact: 1 },
      { tip: 'A', cota: 19, cuiP: '3', denP: '', baza: 50, tva: 9.5, nrFact: 1 },
      { tip: 'C', cota: 19, cuiP: '', denP: '', tip_partener: 2, baza: 40, tva: 0, nrFact: 1 },
      { tip: '', cota: 0, cuiP: '3', denP: 'Alfa', tip_partener: '', baza: 1, tva: 0, nrFact: 1 },
    ];
    const { import: row, ...sums } = await report(await upload(d394({ operations })));
    expect(row.company_name).toBe('Exemplu & Fiii SRL');
    // The count is of operations, not of invoices: L has 3 rows here although their nrFact adds up
    // to 4. The row without a type goes to Altele, last, and its amount still enters the total:
    // 300 + 50 + 40 + 1 = 391.
    expect(sums.balantaTva).toEqual({
      rows: [
        { tip: 'L', label: 'Livrări (L)', baza: 300, tva: 27, count: 3 },
        { tip: 'A', label: 'Achiziții (A)', baza: 50, tva: 9.5, count: 1 },
        { tip: 'C', label: 'Cumpărări taxare inversă (C)', baza: 40, tva: 0, count: 1 },
        { tip: 'Altele', label: 'Altele', baza: 1, tva: 0, count: 1 },
      ],
      totalBaza: 391,
      totalTva: 36.5,
    });
    expect(sums.sintezaTipuri.map(({ tip, cota, baza }) => [tip, cota, baza])).toEqual([
      ['', 0, 1],
      ['A', 19, 50],
      ['C', 19, 40],
      ['L', 9, 300],
      ['L', 19, 0],
    ]);
    // The rates come by amount, the largest first, and not by rate. For 19 the correction is taken
    // off: 100 - 100 + 50 + 40 = 90.
    expect(sums.distributieCote.map(({ cota, baza }) => [cota, baza])).toEqual([
      [9, 300],
      [19, 90],
      [0, 1],
    ]);
    // Partner 3 gathers 300 + 50 + 1 = 351 over three types, and its name comes from a row that
    // has one. Beta nets to 0 but keeps its 3 invoices.
    expect(sums.topParteneri).toEqual([
      { cui: '3', den: 'Alfa', baza: 351, tva: 36.5, nrFact: 3 },
      { cui: 'Necunoscut', den: 'Necunoscut', baza: 40, tva: 0, nrFact: 1 },
      { cui: '20', den: 'Beta', baza: 0, tva: 0, nrFact: 3 },
    ]);
    // A correction does not cancel what it corrects.
    expect(sums.concentrarePareto.rows.map(({ cui, baza }) => [cui, baza])).toEqual([
      ['3', 351],
      ['20', 200],
      ['Necunoscut', 40],
    ]);
    expect(sums.analizaTipPartener.map(({ label, count }) => [label, count])).toEqual([
      ['Înregistrat în scopuri de TVA', 4],
      ['Neînregistrat în scopuri de TVA', 1],
      ['Necunoscut', 1],
    ]);
    // The operation without a code counts among the 6 operations and 7 invoices but not among the
    // 2 partners. The deducted base joins A and C, 50 + 40 = 90, while the untyped row is on
    // neither side.
    expect(sums.totals).toEqual({
      totalOps: 6,
      totalParteneri: 2,
      totalFacturi: 7,
      tvaColectat: 27,
      tvaDedus: 9.5,
      bazaColectat: 300,
      bazaDedus: 90,
    });
  });

  // The partner who carries the sum past 80 % is not counted: with 50, 40 and 10 the second
  // reaches 90 %, so one of three remains, 33.33 %. With 50, 30 and 20 the second lands on 80 %
  // exactly and counts. A single partner counts even though he passes the limit at once, and
  // amounts of zero leave everybody in.
  test.each([
    ['exactly 80 %', { a: 50, b: 30, c: 20 }, 2, 66.67],
    ['the one that passes 80 %', { a: 50, b: 40, c: 10 }, 1, 33.33],
    ['a single partner', { a: 5 }, 1, 100],
    ['no amounts', { a: 0, b: 0 }, 2, 100],
    ['nobody', {}, 0, 0],
  ])('tells how few partners make up most of it: %s', async (_case, amounts, count, share) => {
    const { concentrarePareto } = await report(await upload(d394({ operations: sales(amounts) })));
    expect(concentrarePareto.pareto80Count).toBe(count);
    expect(concentrarePareto.pareto80Pct).toBeCloseTo(share, 2);
  });
});

it('compares a declaration with those of its type alone, and prints them', async () => {
  const january = await upload(d394({ luna: 1, operations: sales({ 11: 100, 12: 100 }) }));
  // A D390 of the same month; if it were mixed in, the figures for 01/2025 below would change.
  await upload(d390({ luna: 1 }));
  await upload(d394({ luna: 2, operations: sales({ 12: 150 }) }));
  const march = await upload(d394({ luna: 3, operations: sales({ 11: 60, 12: 60, 13: 60 }) }));
  const { body } = await server.ask('GET', `/api/d394/imports/${march}/rapoarte/evolutie`, { token });
  const { evolutie, parteneriNouRecurenti } =
    body as DeclarationReportRoutes['GET /d394/imports/:id/rapoarte/evolutie'];
  expect(evolutie?.months.map(({ label, totalBaza, parteneri }) => [label, totalBaza, parteneri])).toEqual([
    ['01/2025', 200, 2],
    ['02/2025', 150, 1],
    ['03/2025', 180, 3],
  ]);
  // Each month is compared with the one just before it. In March partner 12 recurs, while 11
  // counts as new together with 13, because February did not have him although January did.
  expect(parteneriNouRecurenti).toEqual([
    { label: '01/2025', total: 2, noi: 2, recurenti: 0, pierduti: 0 },
    { label: '02/2025', total: 1, noi: 0, recurenti: 1, pierduti: 1 },
    { label: '03/2025', total: 3, noi: 2, recurenti: 1, pierduti: 0 },
  ]);

  // The watcher has to be in place before the request, since it collects the texts while the PDF
  // is drawn.
  const drawn = watchPdfs();
  const pdf = await fetch(`${server.base}/api/d394/imports/${january}/rapoarte/pdf?token=${token}`);
  expect(pdf.headers.get('content-disposition')).toContain('Raport_D394_Exemplu_Fiii_SRL_01_2025.pdf');
  expect(Buffer.from(await pdf.arrayBuffer()).toString('latin1')).toMatch(/^%PDF/);
  const texts = drawn.texts.map(({ text }) => text);
  // March against February, 180 to 150, is +20 %. The PDF was asked for January, so it covers the
  // later months too.
  expect(texts).toContain('Variație față de luna precedentă: Bază +20,0%  ·  TVA +20,0%');
  expect(texts).toContain('1 rec. + 2 noi');
  expect(Math.max(...drawn.texts.map(({ right }) => right))).toBeLessThan(556);
});

it('takes several declarations together, of their owner alone', async () => {
  const ids = [
    await upload(d394({ luna: 1, operations: sales({ 11: 100 }) })),
    await upload(d394({ luna: 2, operations: sales({ 11: 50, 12: 10 }) })),
  ];
  const ask = (body: unknown) => server.ask('POST', '/api/d394/rapoarte/multi', { token, body });
  // The first id comes twice, once as a string, and the last belongs to no import. Partner 11
  // still gets 100 + 50 = 150 and not 250, and the unknown id does not fail the request.
  const { body } = await ask({ ids: [...ids, String(ids[0]), 999_999] });
  expect((body as DeclarationReport).topParteneri.map(({ cui, baza }) => [cui, baza])).toEqual([
    ['11', 150],
    ['12', 10],
  ]);
  expect(await ask({ ids: 5 })).toEqual({
    status: 400,
    body: { error: 'Selectează cel puțin un import' },
  });
  // The helper reads the token when it is called, so from here on the same ids are asked for by
  // another user.
  token = await newUser();
  expect(await ask({ ids })).toEqual({ status: 404, body: { error: 'Import negăsit' } });
});

it('refuses what no form has: thousands of types or rates', async () => {
  // One type more than the 1.000 that the message names. The upload itself succeeds; the refusal
  // comes when a report is asked for.
  const operations = Array.from({ length: 1001 }, (_none, place) => ({ tip: `L${place}`, baza: 1 }));
  const id = await upload(d394({ operations }));
  for (const path of ['rapoarte', 'rapoarte/evolutie']) {
    const { status, body } = await server.ask('GET', `/api/d394/imports/${id}/${path}`, { token });
    expect([status, body]).toEqual([413, { error: expect.stringContaining('mai mult de 1.000 de tipuri') }]);
  }
});

it('reads a declaration of any length some rows at a time', async () => {
  const db = getDatabase();
  const id = await upload(d394({ operations: [] }));
  const length = 21_000;
  // 7919 and 21,000 have no common factor, so each name occurs once but in scattered order. Rows
  // read back in order of insertion would fail the comparison below.
  const names = Array.from({ length }, (_none, i) => `Client ${(i * 7919) % length}`);
  await db.bulkInsert(
    'd394_operatiuni',
    ['import_id', 'tip', 'cui_partener', 'den_partener', 'baza'],
    names.map((name, i) => [id, i % 2 ? 'L' : 'A', String(i + 10), name, 1]),
  );
  await db.bulkInsert(
    'd394_verificari',
    ['import_id', 'categorie', 'regula', 'status'],
    names.map((name, i) => [id, 'D394', name, i % 2 ? 'avertisment' : 'eroare']),
  );
  // Set up after the inserts, so the sizes collected are those of the reads that the five requests
  // below make.
  const read = vi.spyOn(db, 'all');
  const ask = async (path: string) =>
    (await server.ask('GET', `/api/d394/imports/${id}/${path}`, { token })).body as never;
  const operations: DeclarationOperation[] = await ask('operatiuni');
  const keys = operations.map(({ tip, den_partener }) => `${tip} ${den_partener}`);
  expect(keys).toEqual(names.map((name, i) => `${i % 2 ? 'L' : 'A'} ${name}`).sort());
  const results: { status: string }[] = await ask('verificari');
  // Every second row is an error, so the first warning may come no sooner than place 10,500: the
  // errors have to come first over the whole length, not within each portion.
  expect(results.findIndex(({ status }) => status === 'avertisment')).toBeGreaterThanOrEqual(length / 2);
  const { topParteneri, totals }: DeclarationReport = await ask('rapoarte');
  // The codes start at 10 and all amounts are equal, so 29 is the twentieth partner. The list is
  // cut there, while the total still counts all 21,000.
  expect([topParteneri.at(-1)?.cui, totals.totalParteneri]).toEqual(['29', length]);
  await ask('rapoarte/evolutie');
  await ask('export');
  const counts = await Promise.all(read.mock.results.map(async ({ value }) => ((await value) as []).length));
  // No single read may return the whole declaration; one that loaded it at once would bring 21,000
  // rows.
  expect(Math.max(...counts)).toBeLessThan(length);
});
