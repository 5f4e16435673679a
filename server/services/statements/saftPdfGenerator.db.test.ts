/*
 * Imports small sets of books into a real database, draws their reports and checks the words and
 * positions that reach the page. The helper report() does the round trip: it imports, watches the
 * drawing, generates the PDF, keeps a copy and offers the texts in drawing order, so that a figure
 * is found by the label before it. Some tests stop earlier and check the computed figures or the
 * forms alone. All share one database connection, one local peer for the ANAF service and the
 * global settings, which point to that peer once the setup has run.
 */
import { mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { AuditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { ledgerFile } from '../../../test/fixtures/ledgerFile.ts';
import { soundFigures, soundXml } from '../../../test/fixtures/soundBooks/index.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { fmt } from '../../base/documents/pdf.ts';
import { withWholeFile } from '../../base/documents/wholeFile.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { saftAltman } from './report/altmanScores.ts';
import { gatherReportData } from './report/reportData.ts';
import { reportFigures } from './report/reportFigures.ts';
import { generateBilantPdf, generateSaftPdf, type Language } from './saftPdfGenerator.ts';

const db = getDatabase();
let anaf: Awaited<ReturnType<typeof startAnaf>>;

// The tables must exist before the first import, and the peer must be running before its address
// is known. Reports drawn before that address is set would not reach the peer.
beforeAll(async () => {
  await migrate();
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
});
afterEach(() => vi.restoreAllMocks());
afterAll(() => anaf.close());

/** All that a report says; it stays among the pictures, to be looked at. */
async function report(file: AuditFile | string, lang: Language, picture: string) {
  const { importId } = await importFixture(db, file);
  // Watching begins before the drawing, since the texts are gathered while the report is being
  // generated.
  const drawn = watchPdfs();
  mkdirSync('test/e2e/pictures', { recursive: true });
  await withWholeFile(
    () => generateSaftPdf(importId, lang),
    ({ read }) => writeFile(`test/e2e/pictures/situatie-${picture}.pdf`, read()),
  );
  // Texts stay in drawing order, which is what after() relies on: it takes the first text equal to
  // the label and moves on by place. A label that is not there gives index -1, so the default
  // place returns the very first text of the document, and not undefined.
  const texts = drawn.texts.map(({ text }) => text);
  return {
    ...drawn,
    told: texts.join('\n'),
    /** What stands after a label. */
    after: (label: string, place = 1) => texts[texts.indexOf(label) + place],
  };
}

// The two companies also divide the languages between them, so each wording is drawn once with
// full books. The const assertion keeps "ro" and "en" as literal types, which report() demands.
describe.each([
  ['trading', '2025-08', 'ro'],
  ['services', '2025-09', 'en'],
] as const)('sound books of %s', (company, month, lang) => {
  test(`${month}: every page has its place, and the figures are those of the books`, async () => {
    const { texts, pages, told, after } = await report(soundXml(company, month), lang, `${company}-${lang}`);
    // Expected amounts come from the fixture books and not from reportFigures, so an error in the
    // report's own calculation cannot confirm itself.
    const { accounts, revenues, expenses, result } = soundFigures(company, month);
    const lei = (amount: number) => `${fmt(amount)} RON`;
    // Codes such as 5121 and 5311 count as cash. Short credits under 519 do not match, because
    // they are a debt and would lower the sum.
    const cash = Object.entries(accounts).filter(([code]) => /^(51[12]|53[12])/.test(code));
    const labels = {
      ro: ['Profit net', 'Total venituri (cl. 7)', 'Total cheltuieli (cl. 6)', 'Disponibil bancă/casă'],
      en: ['Net profit', 'Total revenues (class 7)', 'Total expenses (class 6)', 'Cash at bank'],
    }[lang];
    expect(labels.map((label) => after(label))).toEqual([
      lei(result),
      lei(revenues),
      lei(expenses),
      lei(cash.reduce((sum, [, { closing }]) => sum + closing, 0)),
    ]);

    // A chapter of two recommendations may need a page, what is left of one may not.
    expect(pages().filter((page) => page.length < 9)).toEqual([]);
    expect(texts.filter(({ x, right, y }) => x < 39.9 || right > 555.4 || y > 800)).toEqual([]);
    // These are the traces of a missing value, a division by zero, a text cut short with an
    // ellipsis, or a tiny negative amount rounded to minus zero.
    expect(texts.filter(({ text }) => /undefined|NaN|Infinity|…$|-0,00/.test(text))).toEqual([]);
    expect(texts.filter(({ text }) => /^(Pagina|Page) \d+$/.test(text))).toHaveLength(pages().length);
    // The forms keep their Romanian titles in the English report too, so the same list serves both
    // runs.
    for (const form of ['BILANȚ prescurtat', 'CONTUL DE PROFIT ȘI PIERDERE', 'F30 —', 'F40 —']) {
      expect(told).toContain(form);
    }
    // The period is written without a leading zero: "2025-08" is cut to "08", and Number makes it
    // 8, as in 8/2025.
    expect(told).toMatch(new RegExp(`: ${Number(month.slice(5))}/2025   ·`));
    // A sound company is told so.
    expect(told).not.toMatch(/insolvență|Insolvency|Deficit de lichiditate|Liquidity deficit/);
  });
});

// In these books debit balances are positive and credit balances negative, and an entry names
// debit, credit and amount. The sale of 20,000 takes the bank from 9,000 to 29,000.
test('what the owners have lent is a debt, what tenants have left is no loan', async () => {
  const file = ledgerFile({
    opening: { 212: 900_000, 4551: -850_000, 167: -9000, 1012: -50_000, 5121: 9000 },
    closing: { 212: 900_000, 4551: -850_000, 167: -9000, 1012: -50_000, 121: -20_000, 5121: 29_000 },
    entries: [['5121', '706', 20_000]],
  });
  file.account('167', { account_description: 'Garanții de la chiriași' });
  const { importId } = await importFixture(db, file);
  const data = await gatherReportData(importId);
  const figures = reportFigures(data);
  expect(figures.totalImprumuturi).toBe(0);
  const altman = saftAltman(data, figures);
  // Assets are 900,000 + 29,000. Debts are the owners' 850,000 and the tenants' 9,000, although
  // the line above counts neither as a loan. Equity is 50,000 of capital and the 20,000 earned,
  // which closes the balance at 929,000.
  expect(altman).toMatchObject({ totalAssets: 929_000, totalDebts: 859_000, equity: 70_000 });
  expect(altman?.zone.zona).toBe('PERICOL');
});

/** A shop that lives on loans, in the first quarter of 2026. */
const troubled = () =>
  ledgerFile({
    header: { company_name: 'Alfa & Beta SRL', start_date: '2026-01-01', end_date: '2026-03-31' },
    opening: { 4315: -250, 1621: -10_000, 5121: 50_000, 1012: -200 },
    closing: {
      1621: -6000,
      5121: 2000,
      4111: 50_000,
      401: -90_000,
      4423: -8000,
      4424: 12_000,
      421: -500,
      457: -1000,
      461: 300,
      542: 400,
      1012: -200,
      117: 3000,
    },
    entries: [
      ['4111', '707', 100_000],
      ['709', '4111', 2066.59],
      ['5121', '766', 10],
      ['607', '371', 95_000],
      ['401', '609', 500],
      ['666', '5121', 700],
      // Two instalments and one taken back, beside what the rate, another loan and its interest come to.
      ['1621', '5121', 3000],
      ['1621', '5124', 2000],
      ['1621', '5121', -1000],
      ['1621', '765', 300],
      ['765', '1621', 300],
      ['5121', '1621', 200],
      ['1682', '5121', 70],
      ['6811', '2813', 4000],
      ['644', '421', 600],
    ],
  });

// Revenues are 100,000 - 2,066.59 + 10 = 97,943.41 and expenses 95,000 - 500 + 700 + 4,000 + 600 =
// 99,800, hence the loss of 1,856.59. Adding back depreciation of 4,000 and interest of 700 gives
// the EBITDA.
test('a company in trouble: discounts, loans, dividends, and what to do', async () => {
  const file = troubled();
  const name =
    'Venituri din vânzarea mărfurilor către clienți din țară, prin magazinul propriu și prin reprezentanți';
  file.account('707', { account_description: name });
  const { told, after } = await report(file, 'ro', 'probleme');
  // The long name wraps over several drawn lines, so the breaks are turned into spaces before it
  // is looked for.
  expect(told.replaceAll('\n', ' ')).toContain(name);
  const between = (from: string, to: string) => told.slice(told.indexOf(from), told.indexOf(to));
  expect(told).toContain('Alfa & Beta SRL');
  expect(after('PIERDERE NETĂ')).toBe('1.856,59 RON');
  expect(after('EBITDA')).toBe('2.843,41 RON');
  expect(after('MARJA EBITDA')).toBe('2,9%');
  // 8000 + 500 + 90,000 and dividends of 1000 against 2000, 50,000 and 300.
  expect(after('NECESAR DE FINANȚARE')).toBe('47.200,00 RON');

  expect(after('Dividende de ridicat (sold ct. 457)')).toBe('1.000,00 RON');
  expect(after('Impozit estimat pe dividende (16%)')).toBe('160,00 RON');
  expect(told).toMatch(/Suma maximă ce poate fi\s+compensată:\s+700,00 RON/);

  expect(after('− Reduceri comerciale acordate (ct. 709)')).toBe('-2.066,59');
  expect(after('Alte venituri', 1)).toBe('10,00 RON');
  expect(between('Structura cheltuielilor', 'TOTAL CHELTUIELI')).toMatch(
    /609x\nReduceri comerciale primite\n-500,00/,
  );
  // VAT to recover has grown; nobody has paid it.
  expect(after('Scăderea datoriilor fiscale în perioadă')).toBe('250,00 RON');
  expect(told).toContain('Participarea personalului la profit');
  // The balance of the loan agrees with this: it falls from 10,000 to 6,000.
  expect(told).toContain('✓ În această perioadă s-au rambursat 4.000,00 RON din împrumuturi.');

  const advice = told.slice(told.indexOf('9. Recomandări'), told.indexOf('BILANȚ prescurtat'));
  // A heading is a mark followed by two spaces. The whole list is compared in order, so a new
  // recommendation, or a changed limit that lets one more through, fails here.
  expect(advice.match(/^[⚠!✓ℹ] {2}.*$/gm)).toEqual([
    '⚠  Pierdere netă',
    '!  Marja EBITDA scăzută',
    '⚠  Deficit de lichiditate',
    // 50,000 of a quarter's 100,000: 46 days, not 183.
    '!  Termen de încasare ridicat',
    '⚠  Obligații fiscale neacoperite',
    'ℹ  Creanțe semnificative de la stat',
    '!  Scădere semnificativă a trezoreriei',
  ]);
  expect(advice).toContain('DSO estimat: ~46 zile.');
});

test('a short credit is a debt of the company, and no less money', async () => {
  const file = ledgerFile({
    closing: { 5121: 1000, 5191: -400, 1012: -600 },
    entries: [['5121', '704', 900]],
  });
  const { after } = await report(file, 'ro', 'credit');
  // The credit of 400 does not reduce the money to 600. It stands among the liabilities instead,
  // where 400 + 600 of capital equals the 1,000 in the bank.
  expect(after('Trezorerie (cls. 5, fără 519)')).toBe('1.000,00');
  expect(after('= TOTAL ACTIVE')).toBe('1.000,00');
  expect(after('= TOTAL PASIVE')).toBe('1.000,00');
});

test('a table that shows the largest amounts tells what the others come to', async () => {
  const groups = '601 602 603 604 605 607 608 611 612 613 621 622 623 624 625 626 627 628 635 641 645 658';
  // Twenty-two expense groups of 200 to 221 exceed a table of twenty, leaving 200 + 201 = 401.
  // Seventeen revenue accounts of 100 to 116 exceed one of fifteen, leaving 201. Revenue is drawn
  // first, so its remainder is expected first.
  const { told } = await report(
    ledgerFile({
      entries: [
        ...groups.split(' ').map((group, place): [string, string, number] => [group, '401', 200 + place]),
        ...Array.from({ length: 17 }, (_, place): [string, string, number] => [
          '461',
          `758.${10 + place}`,
          100 + place,
        ]),
      ],
    }),
    'ro',
    'multe-conturi',
  );
  expect(told.match(/Celelalte însumează .*/g)).toEqual([
    'Celelalte însumează 201,00 RON.',
    'Celelalte însumează 401,00 RON.',
  ]);
});

test('fixed assets come to the same in the balance sheet and in their own form', async () => {
  // The cents are chosen so that rounding matters. The amounts add up to 801.5, but rounded one by
  // one they give 1000 - 300 + 50 + 20 + 30 = 800, which both forms must show.
  const file = ledgerFile({
    closing: { 2133: 1000.4, 2813: -300.1, 4093: 50.4, 205: 20.4, 264: 30.4, 1012: -801.5 },
  });
  const { texts, after } = await report(file, 'ro', 'imobilizari');
  expect(after('ACTIVE IMOBILIZATE - TOTAL (rd. 01 + 02 + 03)', 2)).toBe('800');
  // The word TOTAL ends more than one table, so the last one is taken. The amount is two texts
  // further on, past one other cell.
  const last = texts.findLastIndex(({ text }) => text === 'TOTAL');
  expect(texts[last + 2]?.text).toBe('800,00');
});

test('what a month earned belongs to the owners before anybody closes it', async () => {
  const file = ledgerFile({
    closing: { 5121: 1000, 1012: -200, 704: -900, 628: 100 },
    entries: [['5121', '704', 900]],
  });
  const { after } = await report(file, 'ro', 'deschis');
  // The result still lies in the open accounts, 900 of revenue less 100 of expense. Equity has to
  // include that 800 beside the capital of 200, though account 121 is empty.
  expect(after('Capitaluri proprii')).toBe('1.000,00 RON');
});

test('filed statements: a year without an answer is named, one without figures scores nothing', async () => {
  // The failed answer below is expected, so what would be written to the error log is silenced;
  // afterEach restores it.
  vi.spyOn(console, 'error').mockReturnValue();
  const file = troubled();
  const year = new Date().getFullYear();
  // The order of the list is its meaning, so no number may be moved. Only the first varies, to
  // file one year with assets of 100 and another with 0.
  const figures = (assets: number) => [
    assets,
    0,
    0,
    0,
    0,
    0,
    50,
    0,
    0,
    50,
    10,
    0,
    100,
    100,
    90,
    10,
    0,
    8,
    0,
    1,
  ];
  anaf.firms = [
    {
      name: 'Alfa & Beta SRL',
      code: String(file.header.cui).replace(/\D/g, ''),
      filed: { [year - 3]: figures(100), [year - 2]: figures(0) },
    },
  ];
  // A single fault is queued, so one request fails and the later ones are answered. The report
  // must name that year, here year - 4, and still score the others.
  anaf.nextFaults = ['error page'];
  const { told, after } = await report(file, 'en', 'declarat');
  expect(told).toContain(`did not answer for ${year - 4}:`);
  expect(after(`Z' ${year - 3}`)).toMatch(/^\d,\d\d — (SAFE|GREY)$/);
  // With assets of 0 there is nothing to divide by, so the year is shown without a score instead
  // of as infinity.
  expect(after(`Z' ${year - 2}`)).toBe('N/A');
  expect(told).not.toContain('calculation detail');
});

test('an installation that asks no such service says nothing of it', async () => {
  settings.outside.anaf = '';
  const { told } = await report(troubled(), 'en', 'nedeclarat');
  // The tests share these settings, so the peer's address is put back for those that follow.
  settings.outside.anaf = anaf.url;
  expect(told).not.toContain('did not answer');
});

test('an import without accounts has no forms, but a report', async () => {
  const { told } = await report(ledgerFile({ header: { company_name: '' } }), 'ro', 'gol');
  expect(told).toContain('Nu au fost identificate conturi de împrumuturi');
  expect(told).not.toMatch(/BILANȚ prescurtat|8\.1 Scor/);
  expect(told).toContain('Acest raport a fost generat automat');
  // This number is far above the ids the tests create, yet fits a 32-bit integer, so the expected
  // answer is that the import was not found.
  await expect(generateSaftPdf(2 ** 30)).rejects.toThrow('Import negăsit');
});

test('the forms alone', async () => {
  const { importId } = await importFixture(db, soundXml('trading', '2025-08'));
  const drawn = watchPdfs();
  await generateBilantPdf(importId);
  const titles = /^(BILANȚ|CONTUL DE|F30)/;
  // Three titles at the same height of 40 show that each form begins at the top of a page.
  expect(drawn.texts.filter(({ text }) => titles.test(text)).map(({ y }) => y)).toEqual([40, 40, 40]);
  const empty = await importFixture(db, ledgerFile({}));
  // The whole report can do without accounts and leaves the forms out, but a document made of
  // forms alone would be blank, so it is refused.
  await expect(generateBilantPdf(empty.importId)).rejects.toThrow('Nu există date contabile');
});
