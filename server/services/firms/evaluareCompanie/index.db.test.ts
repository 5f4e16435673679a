/*
 * Runs the valuation from imported books to the drawn report, against a real database and with
 * local servers in place of the tax authority and the open data portal. The first test covers what
 * is read from the books and their checks, the second the filed statements and the comparison with
 * other firms, the third the text of the report. They depend on their order: the second empties
 * the table of statements, and the third counts on finding it empty.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { credit, debit, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { firmNamed } from '../../../../test/fixtures/firms.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import { ledgerFile } from '../../../../test/fixtures/ledgerFile.ts';
import { startAnaf } from '../../../../test/peers/anaf.ts';
import { startOpenData } from '../../../../test/peers/openData.ts';
import { watchPdfs } from '../../../../test/setup/drawnTexts.ts';
import { getDatabase } from '../../../config/database.ts';
import { settings } from '../../../config/settings.ts';
import { migrate } from '../../../migrate/index.ts';
import { currentYear } from '../../../utils/clock.ts';
import { runAllVerifications } from '../../corelatii/index.ts';
import { importYears } from '../../registries/situatii/importYears.ts';
import { gatherEvaluareData, generateEvaluarePdf } from './index.ts';

const db = getDatabase();
const { name: company_name, code: cui } = firmNamed('Tâmplăria Făget SRL');
/**
 * Taken from the clock, so that the statements imported below belong to the last full year
 * whenever the tests run.
 */
const year = currentYear() - 1;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let portal: Awaited<ReturnType<typeof startOpenData>>;

beforeAll(async () => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  await migrate();
  [anaf, portal] = await Promise.all([startAnaf(), startOpenData()]);
  // The addresses have to be replaced before importYears runs, because the statements are to come
  // from the local portal.
  Object.assign(settings.outside, { anaf: anaf.url, openData: portal.url });
  await importYears([year - 1, year]);
});
afterAll(() => Promise.all([anaf.close(), portal.close()]));

test('the books tell debts, money, the owner’s expenses and the largest client', async () => {
  const file = emptyBooks({ cui: `RO${cui}`, company_name });
  for (const [customer, amount] of [
    ['Alfa SRL', 65_000],
    ['Beta SRL', 35_000],
  ] as const) {
    // Sales of 65,000 out of 100,000 make the largest client's share 65%.
    file.customer(customer);
    file.sale({ customer, lines: [{ account_id: '701', amount }] });
  }
  // Nothing was on the bank account before, so this payment leaves it 20,000 below zero, which is
  // expected as debt and not as negative money. The period is one month, so the 10,000 found by
  // the check becomes 120,000 a year.
  file.post([debit('6022', 20_000), credit('5121', 20_000)]);
  const { importId } = await importFixture(db, file);
  await runAllVerifications(importId);
  expect(await gatherEvaluareData(importId)).toMatchObject({
    luniSaft: 1,
    cipPerioada: 10_000,
    cipAnualizat: 120_000,
    concentrareMax: 65,
    areAfiliati: false,
    // The account is overdrawn.
    datoriiFin: 20_000,
    lichiditati: 0,
  });
});

/**
 * Credit balances are negative and the whole adds up to 0. Equity is 200 + 700 = 900, without the
 * 50 on 151; the loan of 3000 less money of 1000 + 500 leaves a net debt of 1500.
 */
const closing = { 1012: -200, 121: -700, 151: -50, 1621: -3000, 5121: 1000, 5311: 500, 2131: 2450 };

test('a company stands among all of its activity, as its statements have it', async () => {
  const { importId } = await importFixture(db, ledgerFile({ header: { cui, company_name }, closing }));
  const { sector, baza, cagr, istoric, ...data } = await gatherEvaluareData(importId);
  // Provisions are no equity.
  expect(data).toMatchObject({ capitaluriSaft: 900, datoriiFin: 3000, lichiditati: 1500, datoriiNete: 1500 });

  const all = await db.all<{ cui: number; ca: number; profit: number }>(
    'SELECT cui, cifra_afaceri AS ca, profit_net AS profit FROM sf_situatii WHERE an = ? AND caen = 3109',
    [year],
  );
  const own = all.find((one) => one.cui === Number(cui)) ?? { ca: 0, profit: 0 };
  // Counts firms strictly below the company, while the company itself stays in the total.
  const below = (value: (one: typeof own) => number) =>
    (all.filter((one) => value(one) < value(own)).length / all.length) * 100;
  // The median below is taken at index 20 of the sorted turnovers, which is the middle only as
  // long as there are 41 firms.
  expect(all.length).toBe(41);
  expect(sector).toEqual({
    nivel: 'CAEN 3109',
    nrFirme: 41,
    an: year,
    medianaCA: all.map(({ ca }) => ca).sort((a, b) => a - b)[20],
    pctCA: below(({ ca }) => ca),
    pctMarja: below(({ ca, profit }) => profit / ca),
    marjaFirma: (own.profit / own.ca) * 100,
  });
  expect(baza).toEqual({ an: year, caen: 3109, ca: own.ca, profit: own.profit });
  expect(cagr).toBeCloseTo(7, 2);

  // Fewer than 30 of the code itself: the division; fewer than 20 there: nobody.
  await db.run('UPDATE sf_situatii SET caen = 3101 WHERE caen = 3109 AND cui <> ?', [Number(cui)]);
  // The company keeps its code and the others move within the division, so the same 41 firms are
  // compared and nothing but the level's name changes.
  expect((await gatherEvaluareData(importId)).sector).toEqual({ ...sector, nivel: 'diviziunea CAEN 31' });
  await db.run('UPDATE sf_situatii SET caen = 3200 WHERE caen = 3101', []);
  expect((await gatherEvaluareData(importId)).sector).toBeNull();

  // Where no statements are loaded, the tax authority has those of the company.
  await db.exec('DELETE FROM sf_situatii');
  const asked = await gatherEvaluareData(importId);
  expect(asked).toMatchObject({ baza, sector: null, bilanturiNecitite: null });
  const { an, caen, cifra_afaceri, profit_net, nr_salariati, capitaluri, datorii, active_total } =
    istoric.at(-1) ?? {};
  // Both sources have to give the same last year, field by field, since the valuation does not ask
  // where its figures came from.
  expect(asked.istoric.at(-1)).toEqual({
    an,
    caen,
    cifra_afaceri,
    profit_net,
    nr_salariati,
    capitaluri,
    datorii,
    active_total,
  });
});

test('the report says what it stands on, and why there is none', async () => {
  const userId = await createUser(db);
  const file = ledgerFile({ header: { cui, company_name }, closing });
  const { importId } = await importFixture(db, file, { userId });
  const drawn = watchPdfs();
  const textOf = async () => {
    // The watched list is emptied in place, so that a second report is not read together with the
    // first.
    drawn.texts.length = 0;
    const doc = await generateEvaluarePdf(importId);
    // The report comes back unfinished; reading it to nowhere and ending it completes the
    // document.
    doc.resume().end();
    const text = drawn.texts.map(({ text }) => text).join(' ');
    // A missing value placed in a template string would show up as one of these words.
    expect(text).not.toMatch(/NaN|undefined|null|Infinity/);
    return text;
  };
  // Its turnover grows: there is a point to choose, although nobody to compare with.
  const text = await textOf();
  expect(text).toContain('reflectă creșterea cifrei de afaceri');
  // Without a sector its chapter is left out and the later ones move up, and the reference to the
  // risk chapter has to follow.
  expect(text).toMatch(
    /2\. Compania în cifre .* 3\. Normalizarea profitului .*\(capitolul 5\).* 5\. Factorii de risc/,
  );
  expect(text).toContain('Intervalul rezultă din trei metode');

  anaf.fault = 'closed';
  const silent = await textOf();
  expect(silent).toContain('Evaluarea nu a putut fi calculată');
  expect(silent).toContain('nu a răspuns');
  // An authority that did not answer must not be reported as a company that filed nothing.
  expect(silent).not.toContain('Nu există bilanțuri');
});
