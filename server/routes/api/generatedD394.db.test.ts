import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import {
  ownDaysUnknown,
  type DerivedD394,
  type D394FormData,
} from '../../../contract/generatedDeclarations.ts';
import { auditFile, companyCode, credit, debit, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { faultsOfD394 } from '../../../test/fixtures/d394Rules.ts';
import { d300, d394 } from '../../../test/fixtures/declarations.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundCompanies, soundFirmsAtAnaf } from '../../../test/fixtures/soundBooks/index.ts';
import { auditFilesOf, yearBefore, type Company } from '../../../test/fixtures/soundBooks/journal.ts';
import { smallFirms, smallFirmsAtAnaf } from '../../../test/fixtures/soundBooks/small/index.ts';
import { rateOf, taxTable } from '../../../test/fixtures/soundBooks/taxCodes.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { correlateD394Saft } from '../../services/declarations/compared/d394Correlation.ts';
import { generateD390FromSaft } from '../../services/declarations/filed/d390Generator.ts';
import { compareDeclarationWithSaft } from '../../services/declarations/compared/declarationComparison.ts';
import { generateD394GenPdf } from '../../services/declarations/filed/generatedPdf.ts';
import {
  comparisonsOf,
  renewComparisons,
  storeComparison,
} from '../../services/declarations/compared/storedComparisons.ts';
import { round2, sumOf } from '../../utils/money.ts';

const db = getDatabase();
/**
 * Registration from long before the invoices, for partners whose status must not play a part
 * through its dates.
 */
const since = { from: '2010-01-15' };
/** Partners of the tests below, as the tax authority knows them. */
const known = [
  { name: 'Client Plătitor SRL', code: companyCode(7001), vat: since },
  { name: 'Atelier Mic PFA', code: companyCode(7002), vat: null },
  { name: 'Anticariat Alt SRL', code: companyCode(7003), vat: since },
  { name: 'Nou Plătitor SRL', code: companyCode(7004), vat: { from: '2025-03-15' } },
  {
    name: 'Fost Plătitor SRL',
    code: companyCode(7005),
    vat: { from: '2025-04-01' },
    vatBefore: [{ from: '2012-01-01', to: '2025-03-15' }],
  },
  { name: 'Zece Zile SRL', code: companyCode(7006), vat: { from: '2025-03-11', to: '2025-03-21' } },
  { name: 'De Marți SRL', code: companyCode(7010), vat: { from: '2025-03-11' } },
  { name: 'Carne și Vin SRL', code: companyCode(7007), vat: since, cashVatFrom: '2015-01-01' },
  {
    name: 'Fost la Încasare SRL',
    code: companyCode(7008),
    vat: since,
    cashVatFrom: '2015-01-01',
    cashVatUntil: '2025-01-01',
  },
  {
    name: 'Demult la Încasare SRL',
    code: companyCode(7012),
    vat: since,
    cashVatFrom: '2015-01-01',
    cashVatUntil: '2019-12-31',
  },
];
let base: string;
let userId: number;
let token: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  ({ base } = await startTestServer());
  userId = await createUser(db);
  token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
  anaf = await startAnaf([...soundFirmsAtAnaf(), ...smallFirmsAtAnaf(), ...known]);
  // Has to be set before a test asks about a partner: from here on the lookups go to the local
  // service. The returned function is run by Vitest after the last test and closes it.
  settings.outside.anaf = anaf.url;
  return anaf.close;
});
// Spies, such as the one on the clock, must not reach the next test. Plain values assigned to anaf
// are not undone by this.
afterEach(() => vi.restoreAllMocks());

/**
 * Enough for the form to be accepted. xmlOf spreads the test's own form after it, so single fields
 * can be made wrong.
 */
const declarant = { caen: '4711', adresa: 'Str. Lungă 1, Cluj', telefon: '0264123456', denR: 'Ana Pop' };

async function ask(path: string, form: D394FormData, method = 'POST') {
  const reply = await fetch(`${base}/api/imports/${path}`, {
    method,
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify(form),
  });
  return { status: reply.status, text: await reply.text() };
}

/**
 * Leaves out the declarant's data and does not look at the status, so a preview can also be read
 * for books that the XML route would refuse.
 */
async function previewOf(importId: number, form: D394FormData = {}): Promise<DerivedD394> {
  return JSON.parse((await ask(`${importId}/d394/preview`, form)).text) as DerivedD394;
}

/** What the file says, after it has been held against the form's rules. */
async function xmlOf(importId: number, form: D394FormData = {}): Promise<string> {
  const { status, text } = await ask(`${importId}/d394gen/xml`, { ...declarant, ...form });
  // The body is compared along with the status, so a failure shows the text of the refusal and not
  // just its number.
  expect([status, text]).toEqual([200, expect.stringContaining('<declaratie394')]);
  expect(faultsOfD394(text)).toEqual([]);
  return text;
}

/** Uploads what was made and sets it beside the import: rows that differ. */
async function differencesOf(xml: string, importId: number): Promise<unknown[]> {
  // Goes through the real upload, since the correlation reads the stored declaration by its id,
  // while the other comparison parses the XML it is given. Rows of both are joined, and those
  // marked as error or warning remain.
  const form = new FormData();
  form.append('saftFile', new Blob([xml]), 'd394.xml');
  const reply = await fetch(`${base}/api/d394/upload`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: form,
  });
  const uploaded = (await reply.json()) as { import: { id: number } };
  // An error here would mean that nothing was compared, and an empty list of differences would
  // then prove nothing.
  const { error, comparatii } = await compareDeclarationWithSaft(xml, importId);
  expect(error).toBeUndefined();
  const correlated = await correlateD394Saft(uploaded.import.id, importId);
  return [...comparatii, ...correlated.comparatie].filter(({ status }) => /eroare|avertisment/.test(status));
}

const firms: Record<string, Company> = { ...soundCompanies, ...smallFirms };

// Runs each firm twice, with its own dates and moved a year back, because rates and rules that
// hang on the period have to suit both.
test.each(
  Object.entries(firms).flatMap(([name, firm]) => [
    [name, 'today', firm] as const,
    [name, 'a year earlier', yearBefore(firm)] as const,
  ]),
)('what the sound books of a firm make is taken and agrees with them: %s, %s', async (_name, _when, firm) => {
  for (const file of auditFilesOf(firm).values()) {
    const { importId } = await importFixture(db, file, { userId });
    // The XML is made first and then set beside the very import it came from, so any difference is
    // a disagreement between the generator and the comparisons.
    expect(await differencesOf(await xmlOf(importId), importId)).toEqual([]);
  }
});

/** Invoices of March 2025 and nothing else. */
function invoices(fill: (file: AuditFile) => void): AuditFile {
  // Empties both invoice lists before the test fills in its own. The tax table is cloned, so a
  // test that changes it cannot affect the others.
  const file = auditFile();
  [file.purchases, file.sales] = [[], []];
  file.taxes = structuredClone(taxTable);
  fill(file);
  return file;
}

/**
 * One line on a goods account with the VAT that its code implies: 1000 under 301301 gets 190, and
 * 4000 under 301302 gets 360. Tests that need several lines in one invoice join the lines of
 * several calls.
 */
const lineOf = (amount: number, tax_code: string, description = 'Marfă') => ({
  lines: [
    { account_id: '371', amount, tax_code, tax_amount: (amount * rateOf(tax_code)) / 100, description },
  ],
});

test('who a partner is decides about his rows', async () => {
  const file = invoices((one) => {
    // Each customer has one way of being identified: a company code, a personal code, a foreign
    // VAT number or a program's internal number. Country and region default to a Romanian one, so
    // the rows name them just where they matter.
    const customers: [name: string, code: string, country?: string, region?: string][] = [
      ['Client Plătitor SRL', `00${companyCode(7001)}`],
      ['Atelier Mic PFA', `00${companyCode(7002)}`],
      ['Pop Ion', '031900101123457'],
      // A wrong check digit.
      ['Pop Vasile', '031900101123456', 'RO', 'RO-CJ'],
      // A program's own number that looks like a company's code.
      ['Rusu Dan', `04${companyCode(123456)}`, 'RO', 'Bacău'],
      ['Alpen Handel GmbH', '01DE129273398', 'DE'],
      ['Bergbahn AG', '02CHE123456789', 'CH'],
      ['Müller Hans', '0400000017', 'DE'],
      ['Smith Jane', '06US0000000018', 'US'],
      ['Weber Anna', '05DE0000000019', 'DE'],
    ];
    for (const [name, code, address_country = 'RO', address_region = 'RO-IS'] of customers) {
      one.customer(name, {
        registration_number: code,
        tax_registration_number: '',
        address_country,
        address_region,
      });
      // The amount and the tax code are the same for everybody, so a difference between the rows
      // can come from the partner alone.
      one.sale({ customer: name, ...lineOf(100, '310309') });
    }
  });
  const { importId } = await importFixture(db, file, { userId });
  const { operations, neverificati } = await previewOf(importId);
  // A code that fails its check, or an internal number that merely looks like a company's, is left
  // empty, and country and county stand in its place. The county is read from 'RO-CJ' as 12 and
  // from the plain name 'Bacău' as 04. A foreign private person has a country and no county.
  expect(
    operations.map(({ denP, tip_partener, cuiP, taraP, judP }) => [denP, tip_partener, cuiP, taraP, judP]),
  ).toEqual([
    ['Alpen Handel GmbH', 3, '129273398', undefined, undefined],
    ['Atelier Mic PFA', 2, companyCode(7002), undefined, undefined],
    ['Bergbahn AG', 4, 'CHE123456789', undefined, undefined],
    ['Client Plătitor SRL', 1, companyCode(7001), undefined, undefined],
    ['Müller Hans', 2, '', 'DE', undefined],
    ['Pop Ion', 2, '1900101123457', undefined, undefined],
    ['Pop Vasile', 2, '', 'RO', '12'],
    ['Rusu Dan', 2, '', 'RO', '04'],
    ['Smith Jane', 2, '', 'US', undefined],
    ['Weber Anna', 2, '', 'DE', undefined],
  ]);
  // An invalid code is not a question the tax authority left open, so it must not appear among the
  // unverified partners.
  expect(neverificati).toEqual([]);
  // Romanian VAT charged to a private person abroad is declared without a code, and found again.
  expect(await differencesOf(await xmlOf(importId), importId)).toEqual([]);
});

test('what is done decides about the rest, and what has no place is named', async () => {
  const file = invoices((one) => {
    // Takes the country apart from the number, because a foreign supplier is recognised by both.
    // The empty tax registration number leaves the registration number as the one source.
    const supplier = (name: string, registration_number: string, address_country = 'RO') =>
      one.supplier(name, { registration_number, tax_registration_number: '', address_country });
    supplier('Atelier Mic PFA', `00${companyCode(7002)}`);
    supplier('Anticariat Alt SRL', `00${companyCode(7003)}`);
    supplier('Pop Ion', '031900101123457');
    supplier('Dachbau GmbH', '01DE129273398', 'DE');
    supplier('Hotel am Markt GmbH', '01DE811204573', 'DE');
    supplier('Moeder BV', '01NL862417909B01', 'NL');
    supplier('Cloud Inc', '02US99', 'US');
    supplier('Jones Mary', '06US0000000021', 'US');
    // The same exempt code is used for an unregistered trader, a registered one, a private person
    // and a foreign hotel. Each ends up somewhere else, which shows that the code does not decide
    // alone.
    one.purchase({ supplier: 'Atelier Mic PFA', ...lineOf(200, '308302') });
    one.purchase({ supplier: 'Anticariat Alt SRL', ...lineOf(300, '308302', 'Scrin vechi') });
    one.purchase({ supplier: 'Pop Ion', ...lineOf(400, '308302', 'Porumb boabe') });
    one.purchase({ supplier: 'Dachbau GmbH', ...lineOf(5000, '300501', 'Acoperiș') });
    one.purchase({ supplier: 'Jones Mary', ...lineOf(70, '300501', 'Traducere') });
    one.purchase({ supplier: 'Hotel am Markt GmbH', ...lineOf(600, '308302', 'Cazare') });
    one.purchase({ supplier: 'Moeder BV', ...lineOf(900, '308303', 'Dobândă') });
    one.purchase({ supplier: 'Cloud Inc', ...lineOf(90, '300701', 'Abonament') });
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    one.sale({ customer: 'Client Plătitor SRL', ...lineOf(700, '310327', 'Scrin restaurat') });
    one.sale({ customer: 'Client Plătitor SRL', ...lineOf(800, '310326', 'Chirie') });
  });
  const { importId } = await importFixture(db, file, { userId });
  const { operations, leftOut } = await previewOf(importId);
  // join writes a missing field as an empty piece of text, which is why some expected rows end in
  // blanks: they have no document type or no goods.
  const shown = operations.map(({ denP, tip, tip_partener, cota, baza, tva, tip_document, bunuri }) =>
    [denP, tip, tip_partener, cota, baza, tva, tip_document, bunuri?.map(({ codPR }) => codPR)].join(' '),
  );
  expect(shown).toEqual([
    'Atelier Mic PFA N 2 0 200 0 1 ',
    'Dachbau GmbH C 3 19 5000 950  ',
    'Jones Mary C 4 19 70 13  ',
    'Pop Ion N 2 0 400 0 2 1005',
    'Client Plătitor SRL LS 1 0 700 0  ',
  ]);
  // Each omission carries its reason and whether it is a sale or a purchase. Just the exempt
  // purchase from the registered Romanian trader may be turned into a special-scheme row; the same
  // reason on a sale or a foreign purchase does not allow it.
  expect(leftOut.map(({ denP, motiv, fel, baza, poateFiAS }) => [denP, motiv, fel, baza, poateFiAS])).toEqual(
    [
      ['Anticariat Alt SRL', 'scutite', 'achizitii', 300, true],
      ['Client Plătitor SRL', 'scutite', 'vanzari', 800, false],
      ['Cloud Inc', 'codUe', 'achizitii', 90, false],
      ['Hotel am Markt GmbH', 'scutite', 'achizitii', 600, false],
      ['Moeder BV', 'scutite', 'achizitii', 900, false],
    ],
  );
  const xml = await xmlOf(importId);
  expect(await differencesOf(xml, importId)).toEqual([]);

  // Only the user knows that the old cupboard was bought under a special scheme, and by what the maize is shown.
  const keyOf = (name: string) => [...leftOut, ...operations].find(({ denP }) => denP === name)?.key ?? '';
  // One key belongs to a row that was left out and one to a row that is declared, so the same map
  // of choices can bring a row in and change how another is documented.
  const alegeri = { [keyOf('Anticariat Alt SRL')]: 'AS', [keyOf('Pop Ion')]: '3' };
  const chosen = await xmlOf(importId, { alegeri });
  expect(chosen).toContain('<op1 tip="AS" tip_partener="1" cota="0"');
  expect(chosen).toContain('document_N="3"');
});

test('purchase slips: waste of who trades in it, and a slip counts once for each code', async () => {
  // Each inner array is one slip, and each text in it one line of 100. That makes it possible to
  // tell the number of slips from the number of lines.
  const slips = (goods: string[][]) =>
    invoices((one) => {
      one.supplier('Pop Ion', { registration_number: '031900101123457', tax_registration_number: '' });
      for (const texts of goods) {
        const lines = texts.flatMap((text) => lineOf(100, '308302', text).lines);
        one.purchase({ supplier: 'Pop Ion', lines });
      }
    });
  // Reads the first operation alone, which is enough as the one seller's slips fall into a single
  // row with several goods.
  const goodsOf = async (importId: number, form?: D394FormData) =>
    (await previewOf(importId, form)).operations[0]?.bunuri?.map(
      ({ codPR, nrFact }) => `${codPR} × ${nrFact}`,
    );

  const metal = await importFixture(db, slips([['Cupru', 'Porumb'], ['Inox'], ['Teren']]), { userId });
  // Copper and stainless steel are on two different slips and become code 34 twice. For a firm
  // whose trade is class 4677 the same two are code 22, while maize and land do not change.
  expect(await goodsOf(metal.importId, { caen: '5610' })).toEqual(['34 × 2', '1005 × 1', '32 × 1']);
  expect(await goodsOf(metal.importId, { caen: '4677' })).toEqual(['22 × 2', '1005 × 1', '32 × 1']);
  const named = await importFixture(db, slips([['Deșeuri fier', 'Cupru'], ['Deșeuri carton'], ['Inox']]), {
    userId,
  });
  // The first slip has two lines of waste and counts once, so three slips give 3 and not 4. The
  // steel is taken for waste although its own text does not say so, as the other slips do.
  expect(await goodsOf(named.importId)).toEqual(['22 × 3']);

  const { operations } = await previewOf(metal.importId);
  // Gives all goods the same code by hand. The merged row must count slips again, not add up the
  // earlier counts: copper and maize share one slip, so 2 + 1 + 1 becomes 3, with a value of 4 ×
  // 100 = 400.
  const alegeri = Object.fromEntries((operations[0]?.bunuri ?? []).map(({ key }) => [key, '34']));
  const xml = await xmlOf(metal.importId, { alegeri });
  expect(xml).toContain('<op11 nrFactPR="3" codPR="34" bazaPR="400"/>');
  expect(xml).toContain('<detaliu bun="34" nrN="3" valN="400"/>');
});

test('numbers are filed as people mean them', async () => {
  const file = invoices((one) => {
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    // Number 41 comes before 40 to show that a range is found by value and not by order. Two
    // numbers end in a full date and one in a mere year, which are to be treated differently.
    for (const invoice_no of [
      'SIR & Co 41',
      'SIR & Co 40',
      '123/03.03.2025',
      '124 din 4.3.2025',
      '12/2025',
    ]) {
      one.sale({ customer: 'Client Plătitor SRL', invoice_no, ...lineOf(100, '310309') });
    }
  });
  const { importId } = await importFixture(db, file, { userId });
  const { serieFacturi } = await previewOf(importId);
  // Full dates are cut off, so 123 and 124 form one range without a series. A bare year stays and
  // becomes the series '/2025' of number 12. The letters before 40 and 41 are kept as their
  // series, ampersand included.
  expect(serieFacturi.map(({ serieI, nrI, nrF }) => [serieI, nrI, nrF].join('|'))).toEqual([
    '|123|124',
    '/2025|12|12',
    'SIR & Co|40|41',
  ]);
  // Separators go, a leading plus stays, and of two numbers the first is filed.
  for (const [written, filed] of [
    ['0264/123.456', '0264123456'],
    ['0264 123456 / 0722 111 222', '0264123456'],
    ['+40 21/3112233; 0722111222', '+40213112233'],
  ] as const) {
    expect(await xmlOf(importId, { telefon: written })).toContain(` telefon="${filed}"`);
  }
  // Neither a zero month nor a year that overflows to infinity is usable, so the period of the
  // file is declared: March 2025.
  expect(await xmlOf(importId, { luna: '0', an: '1e999' })).toContain(' luna="3" an="2025"');
});

test('who joins or leaves VAT within the month is judged by the day of each invoice', async () => {
  const file = invoices((one) => {
    one.customer('Nou Plătitor SRL', { registration_number: `00${companyCode(7004)}` });
    one.supplier('Fost Plătitor SRL', { registration_number: `00${companyCode(7005)}` });
    // Dates are built from the day alone, so it needs two digits here. Four different amounts let
    // each invoice be recognised in the result.
    const sell = (day: number, amount: number) =>
      one.sale({
        customer: 'Nou Plătitor SRL',
        invoice_date: `2025-03-${day}`,
        ...lineOf(amount, '310309'),
      });
    const buy = (day: number, amount: number, code: string) =>
      one.purchase({
        supplier: 'Fost Plătitor SRL',
        invoice_date: `2025-03-${day}`,
        ...lineOf(amount, code),
      });
    sell(14, 100);
    sell(15, 200);
    buy(14, 300, '301101');
    buy(15, 400, '308302');
  });
  const { importId } = await importFixture(db, file, { userId });
  const { operations } = await previewOf(importId);
  // The buyer registers on the 15th: his 100 of the 14th is a sale to an unregistered partner, his
  // 200 of the 15th one to a registered partner. The seller's registration ends on the 15th, which
  // is already his first day without it, so the 400 of that day become a row of type N at rate 0.
  expect(
    operations.map(({ tip, tip_partener, cota, baza }) => [tip, tip_partener, cota, baza].join(' ')),
  ).toEqual(['A 1 19 300', 'N 2 0 400', 'L 2 19 100', 'L 1 19 200']);
  expect(await differencesOf(await xmlOf(importId), importId)).toEqual([]);
});

test('a firm that was registered for some days declares their invoices alone', async () => {
  const file = invoices((one) => {
    // Makes the declaring firm itself the one that is registered from 11 to 21 March, where the
    // end date is the first day out.
    one.header.cui = companyCode(7006);
    one.header.company_tax_type = '100020';
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    one.supplier('Anticariat Alt SRL', { registration_number: `00${companyCode(7003)}` });
    for (const [day, amount] of [
      [10, 100],
      [11, 200],
      [20, 300],
      [21, 400],
    ] as const) {
      const invoice_date = `2025-03-${day}`;
      // The amounts 200 and 300 belong to the 11th and the 20th, the first and last registered
      // day. The 10th and 21st lie just outside on either side.
      const isPayer = amount === 200 || amount === 300;
      one.sale({
        customer: 'Client Plătitor SRL',
        invoice_date,
        ...lineOf(amount, isPayer ? '310309' : '310324'),
      });
      // Purchases are ten times the sales, so the two cannot be mistaken for each other in the
      // sums.
      one.purchase({ supplier: 'Anticariat Alt SRL', invoice_date, ...lineOf(amount * 10, '301101') });
    }
  });
  const { importId } = await importFixture(db, file, { userId });
  const { operations, leftOut, zileInregistrate, informatii } = await previewOf(importId);
  // Inside the registered days there are purchases of 2000 + 3000 = 5000 and sales of 200 + 300 =
  // 500. The other two days come to the same sums by the choice of amounts, and are left out with
  // their reason.
  expect(operations.map(({ tip, baza }) => [tip, baza])).toEqual([
    ['A', 5000],
    ['L', 500],
  ]);
  expect(leftOut.map(({ motiv, baza }) => [motiv, baza])).toEqual([
    ['neinregistrat', 5000],
    ['neinregistrat', 500],
  ]);
  // Counts the two sales that are declared, not the four that were issued nor the purchases.
  expect(informatii.nrFacturi).toBe(2);
  expect(zileInregistrate).toEqual([{ prima: '2025-03-11', ultima: '2025-03-20' }]);
  expect(await differencesOf(await xmlOf(importId), importId)).toEqual([]);
  // So does its VAT return, beside purchases of 1.500 lei that the journal has alone.
  const rows = { R9_1: 500, R9_2: 95, R22_1: 6500, R22_2: 1235 };
  // Line R22 has 5000 of invoices and 1500 more, which makes 6500 with VAT of 1235 at 19 %. The
  // comparison has to accept this with no error and no warning, although the books also have trade
  // outside the registered days.
  const { summary } = await compareDeclarationWithSaft(d300({ root: rows }), importId);
  expect(summary).toMatchObject({ erori: 0, avertismente: 0 });
});

test('while nobody tells when the firm itself was registered all its invoices count, which is said and not final', async () => {
  const cui = companyCode(7010);
  const file = invoices((one) => {
    one.header.cui = cui;
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    // The firm is registered from 11 March on, so 1000 is its real turnover and 4000 falls the day
    // before. The total tells whether the date was known: 5000 without it, 1000 with it.
    for (const [invoice_date, amount] of [
      ['2025-03-10', 4000],
      ['2025-03-11', 1000],
    ] as const) {
      one.sale({ customer: 'Client Plătitor SRL', invoice_date, ...lineOf(amount, '310309') });
    }
  });
  const { importId } = await importFixture(db, file, { userId });
  const drawn = watchPdfs();
  const declared = async () => {
    // The watcher goes on collecting texts, so they are cleared first; otherwise the note from an
    // earlier PDF would still be found when it should be gone.
    drawn.texts.length = 0;
    await generateD394GenPdf(importId);
    const { operations, firmaNeverificata } = await previewOf(importId);
    return [operations[0]?.baza, firmaNeverificata, drawn.find(ownDaysUnknown).length > 0];
  };
  const errors = async () => (await comparisonsOf(importId)).map(({ error_count }) => error_count);

  anaf.leftOut = [cui];
  expect(await declared()).toEqual([5000, true, true]);
  // Declares what is right once the registration is known. Against books that still count 5000 it
  // must look wrong, which gives the stored comparison something to correct later.
  const right = d394({ root: { cui }, operations: [{ baza: 1000, tva: 190 }] });
  const result = await compareDeclarationWithSaft(right, importId);
  await storeComparison({ userId, importId, type: 'D394', filename: 'd394.xml' }, result);
  await renewComparisons();
  // The stored result keeps its errors after a renewal, because the authority is still silent and
  // nothing new is known.
  expect(await errors()).toEqual([2]);

  // A new start asks at once.
  anaf.leftOut = [];
  // Puts the clock ten minutes ahead for this renewal alone, and restores it before the next
  // steps. With the authority answering again the stored errors have to vanish without a new
  // upload.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_000);
  await renewComparisons();
  clock.mockRestore();
  expect(await errors()).toEqual([0]);
  // Preview and PDF follow as well: the 4000 of the day before no longer count, and neither the
  // flag nor the note remains.
  expect(await declared()).toEqual([1000, false, false]);
});

test('VAT without a tax code counts at the rate that it shows', async () => {
  const invoiced = (...sums: [account: string, amount: number, vat: number][]) => ({
    lines: sums.map(([account_id, amount, tax_amount]) => {
      // Code '000000' says nothing of a rate, so the sums of each tuple, account, net amount and
      // VAT, have to show it.
      return { account_id, amount, tax_amount, tax_code: '000000', description: 'Marfă' };
    }),
  });
  const file = invoices((one) => {
    one.supplier('Anticariat Alt SRL', { registration_number: `00${companyCode(7003)}` });
    one.supplier('Hotel am Markt GmbH', {
      registration_number: '01DE811204573',
      tax_registration_number: '',
      address_country: 'DE',
    });
    one.supplier('Biroul Vamal Otopeni', { registration_number: '0400000033', tax_registration_number: '' });
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    one.customer('Alpen Handel GmbH', {
      registration_number: '01DE129273398',
      tax_registration_number: '',
      address_country: 'DE',
    });
    const supplier = 'Anticariat Alt SRL';
    // Two rates on one account, and a deposit without any.
    one.purchase({ supplier, ...invoiced(['371', 100, 19], ['371', 200, 18], ['371', 5, 0]) });
    // The VAT of both lines stands in the second, or in one of its own.
    one.purchase({ supplier, ...invoiced(['371', 1000, 0], ['371', 1000, 380]) });
    // Here the VAT is a line of its own on account 4426, written as an amount: 360 against 4000 is
    // 9 %. It must not be taken for another purchase.
    one.purchase({ supplier, ...invoiced(['371', 4000, 0], ['4426', 360, 0]) });
    // 42 on 600 is 7 %, foreign VAT charged by a foreign hotel, so it is left out and not forced
    // to a Romanian rate.
    one.purchase({ supplier: 'Hotel am Markt GmbH', ...invoiced(['625', 600, 42]) });
    // VAT of 1957 on a base of 300 fits no rate. It comes from a customs office, so it is left out
    // instead of being refused as an invoice with a wrong rate.
    one.purchase({ supplier: 'Biroul Vamal Otopeni', ...invoiced(['371', 300, 1957]) });
    // What the buyer owes he collects, too.
    const [scrap, wheat] = invoiced(['301', 900, 171], ['301', 200, 18]).lines;
    // The supplier's credit is 1100 without VAT, while the entry has 189 on both 4426 and 4427.
    // That pair shows that the buyer owes the tax, even though the invoice lines display it.
    one.purchase({
      supplier,
      lines: [
        { ...scrap!, description: 'Fier vechi' },
        { ...wheat!, description: 'Grâu' },
      ],
      entry: [debit('301', 1100), debit('4426', 189), credit('4427', 189), credit('401', 1100)],
    });
    // The supplier has written none.
    const laptop = invoiced(['303', 600, 0]).lines.map((line) => ({ ...line, description: 'Laptop' }));
    const owed = [debit('303', 600), debit('4426', 54), credit('4427', 54), credit('401', 600)];
    // The lines show no VAT, so the rate comes from the entry: 54 on 600 is 9 %.
    one.purchase({ supplier, lines: laptop, entry: owed });
    // He is on cash VAT.
    const waiting = [debit('371', 500), debit('4428', 95), credit('401', 595)];
    // VAT booked on 4428 is not yet deductible, which moves this purchase from type A to type AI.
    one.purchase({ supplier, ...invoiced(['371', 500, 95]), entry: waiting });
    // A correction at an old rate: -12 on -50 is 24 %, and both signs have to survive.
    one.sale({ customer: 'Client Plătitor SRL', ...invoiced(['704', -50, -12]) });
    one.sale({ customer: 'Alpen Handel GmbH', ...invoiced(['704', 700, 133]) });
    one.sale({ customer: 'Alpen Handel GmbH', ...invoiced(['707', 800, 0]) });
  });
  const { importId } = await importFixture(db, file, { userId });
  const { operations, leftOut } = await previewOf(importId);
  // At 19 % the ordinary purchases are 100 + 1000 + 1000 = 2100, at 9 % they are 200 + 4000 =
  // 4200. The invoice that has both rates is counted once, under 19, so the counts 2 and 1 add up
  // to three invoices. The reverse-charged 9 % row joins wheat and laptop: 200 + 600 = 800 with 18
  // + 54 = 72.
  expect(
    operations.map(({ denP, tip, cota, nrFact, baza, tva, bunuri = [] }) => [
      ...[denP, tip, cota, nrFact, baza, tva],
      ...bunuri.map(({ codPR }) => codPR),
    ]),
  ).toEqual([
    ['Anticariat Alt SRL', 'A', 19, 2, 2100, 399],
    ['Anticariat Alt SRL', 'C', 19, 1, 900, 171, '22'],
    ['Anticariat Alt SRL', 'AI', 19, 1, 500, 95],
    ['Anticariat Alt SRL', 'A', 9, 1, 4200, 378],
    ['Anticariat Alt SRL', 'C', 9, 1, 800, 72, '1001', '31'],
    ['Alpen Handel GmbH', 'L', 19, 1, 700, 133],
    ['Client Plătitor SRL', 'L', 24, 1, -50, -12],
  ]);
  expect(leftOut.map(({ denP, motiv, baza }) => [denP, motiv, baza])).toEqual([
    ['Alpen Handel GmbH', 'ue', 800],
    ['Anticariat Alt SRL', 'scutite', 5],
    ['Biroul Vamal Otopeni', 'faraCod', 300],
    ['Hotel am Markt GmbH', 'altStat', 600],
  ]);
  // The foreign sale without VAT that was left out here is declared in the D390 instead, while the
  // one with 19 % is not declared twice.
  const { operations: withUnion } = await generateD390FromSaft(importId);
  expect(withUnion.map(({ denO, baza }) => [denO, baza])).toEqual([['Alpen Handel GmbH', 800]]);
  expect(await differencesOf(await xmlOf(importId), importId)).toEqual([]);
});

test.each<[how: string, lines: [tax_code: string, amount: number, tax_amount: number][]]>([
  ['all of it', [['341101', 1500, 285]]],
  ['the half that is deducted', [['341101', 1500, 142.5]]],
  [
    'the other half as VAT of its own',
    [
      ['341101', 1500, 142.5],
      ['391101', 0, 142.5],
    ],
  ],
  [
    'the other half as an expense',
    [
      ['341101', 1500, 142.5],
      ['391101', 142.5, 0],
    ],
  ],
  [
    'the other half as an expense under the same code',
    [
      ['341101', 1500, 142.5],
      ['341101', 142.5, 0],
    ],
  ],
  [
    'a credit note and another rate beside it',
    [
      ['331101', 1600, 152],
      ['331101', -100, -9.5],
      ['341102', 300, 13.5],
    ],
  ],
])('the VAT on a company car is declared whole, where the file has %s', async (_how, sums) => {
  // The cases come to the same purchase of 1500 with 285 of VAT, of which 142.5 may be deducted.
  // What differs is where the file puts the other half: nowhere, in a line of VAT alone, or in a
  // line whose amount is that VAT.
  const file = invoices((one) => {
    one.supplier('Anticariat Alt SRL', { registration_number: `00${companyCode(7003)}` });
    const lines = sums.map(([tax_code, amount, tax_amount]) => {
      return { account_id: '6022', tax_code, amount, tax_amount, description: 'Motorină' };
    });
    one.purchase({ supplier: 'Anticariat Alt SRL', lines });
  });
  const { importId } = await importFixture(db, file, { userId });
  const { operations } = await previewOf(importId);
  // A line of 142.5 that is really VAT must not raise the base to 1642.5. In the last case 1600 -
  // 100 = 1500 and 152 - 9.5 = 142.5, which is again doubled to 285; its line at the other rate
  // makes a row of its own, while the invoice still counts once.
  expect(operations[0]).toMatchObject({ tip: 'A', cota: 19, nrFact: 1, baza: 1500, tva: 285 });
  expect(await differencesOf(await xmlOf(importId), importId)).toEqual([]);
});

test('a program that writes no VAT with its invoices makes the same declaration, if the journal has it', async () => {
  const withoutVat = (file: AuditFile) => {
    // Changes the given file in place and leaves its journal entries alone, so the VAT can still
    // be found there.
    for (const { lines } of [...file.purchases, ...file.sales]) for (const line of lines) line.tax_amount = 0;
    return file;
  };
  for (const firm of [soundCompanies.trading, smallFirms.restaurant]) {
    // Takes the first file of each firm. The default is evaluated when there is none, and then
    // fails the test.
    const [file = expect.fail()] = auditFilesOf(firm).values();
    const form = { sistemTVA: 1 };
    // Has to be made before withoutVat runs, because both imports come from the same file object.
    const xml = await xmlOf((await importFixture(db, file, { userId })).importId, form);
    const { importId } = await importFixture(db, withoutVat(file), { userId });
    // The two texts must be identical, not merely free of differences: VAT taken from the journal
    // gives the same rows in the same order.
    expect(await xmlOf(importId, form)).toBe(xml);
    expect(await differencesOf(xml, importId)).toEqual([]);
  }

  // Buys the same from a registered and an unregistered supplier under a taxed code, with no VAT
  // on the lines. Without an entry of its own each invoice keeps the fixture's booking; with one,
  // the journal may lack the VAT too.
  const bought = async (entry?: ReturnType<typeof debit | typeof credit>[]) => {
    const file = invoices((one) => {
      for (const [supplier, code] of [
        ['Anticariat Alt SRL', 7003],
        ['Atelier Mic PFA', 7002],
      ] as const) {
        one.supplier(supplier, { registration_number: `00${companyCode(code)}` });
        one.purchase({ supplier, ...lineOf(1000, '301101'), entry });
      }
    });
    const { importId } = await importFixture(db, withoutVat(file), { userId });
    return (await previewOf(importId)).operations.map(({ tip, baza, tva }) => [tip, baza, tva]);
  };
  // VAT that nobody has written proves no supplier registered.
  expect(await bought()).toEqual([
    ['A', 1000, 190],
    ['N', 1000, 0],
  ]);
  // Who deducts none may book the price alone.
  expect(await bought([debit('371', 1000), credit('401', 1000)])).toEqual([
    ['A', 1000, 0],
    ['N', 1000, 0],
  ]);
});

/** What the form tells of VAT that fell due on payment: two suppliers are there, the first on cash VAT. */
async function dueOnPayment(fill: (file: AuditFile) => void, form?: D394FormData) {
  // Both suppliers exist before fill runs, so cases can name them at once. The file goes through a
  // real import, as the figures need the journal, the invoices and the partners together.
  const file = invoices((one) => {
    one.supplier('Carne și Vin SRL', { registration_number: `00${companyCode(7007)}` });
    one.supplier('Anticariat Alt SRL', { registration_number: `00${companyCode(7003)}` });
    fill(one);
  });
  const { importId } = await importFixture(db, file, { userId });
  // The three maps go from rate to VAT: deducted on purchases from suppliers on cash VAT, deducted
  // on other purchases and collected on sales. An empty map means that nothing fell due.
  const { tvaDedAI, tvaDed, tvaCol } = (await previewOf(importId, form)).informatii;
  return { tvaDedAI, tvaDed, tvaCol };
}

test('VAT that falls due on payment goes by the invoices that are paid', async () => {
  // 4000 at 9 % and 1000 at 19 % give 360 + 190 = 550 of VAT, and 5550 to pay.
  const bought = {
    supplier: 'Carne și Vin SRL',
    invoice_no: 'CV 7',
    lines: [...lineOf(4000, '301302').lines, ...lineOf(1000, '301301').lines],
  };
  const deferred = [debit('371', 5000), debit('4428', 550), credit('401', 5550)];
  const paid = [debit('401', 5550), credit('5121', 5550)];
  const ofBoth = { tvaDedAI: { 9: 360, 19: 190 }, tvaDed: {}, tvaCol: {} };

  // By the codes of either side.
  expect(
    await dueOnPayment((one) => {
      // The debit is one sum under one code, but the credits split it into 360 and 190 with a code
      // each. Going by the debit alone would put all 550 under 9 %.
      const moved = [
        debit('4426', 550, { tax_code: '301302' }),
        credit('4428', 360, { tax_code: '301302' }),
        credit('4428', 190, { tax_code: '301301' }),
      ];
      one.pay({ supplier: 'Carne și Vin SRL', amount: 5550, entry: [...paid, ...moved] });
    }),
  ).toEqual(ofBoth);
  // By the invoice that the payment names.
  expect(
    await dueOnPayment((one) => {
      // The movement of 550 has no code. The payment's line carries the invoice number, and that
      // invoice's own lines divide the sum between the rates.
      one.purchase({ ...bought, entry: deferred });
      const [settled = expect.fail(), ...others] = paid;
      const entry = [
        { ...settled, source_document_id: 'CV 7' },
        ...others,
        debit('4426', 550),
        credit('4428', 550),
      ];
      one.pay({ supplier: 'Carne și Vin SRL', amount: 5550, entry });
    }),
  ).toEqual(ofBoth);
  // By what each payment comes to, where a bank's statement is one entry.
  expect(
    await dueOnPayment((one) => {
      // 4360 contains 360 at 9 %, and 1190 contains 190 at 19 %, so each movement can be given to
      // its payment. The second supplier is not on cash VAT, which leaves the 360 alone.
      const [first, second] = ['Carne și Vin SRL', 'Anticariat Alt SRL'].map((name) => one.supplier(name));
      one.post([
        debit('401', 4360, { supplier_id: first?.supplier_id }),
        debit('401', 1190, { supplier_id: second?.supplier_id }),
        credit('5121', 5550),
        ...[debit('4426', 360), credit('4428', 360), debit('4426', 190), credit('4428', 190)],
      ]);
    }),
  ).toEqual({ ...ofBoth, tvaDedAI: { 9: 360 } });
  // Booked as due at once, and paid; what is still owed does not count.
  const atOnce = (one: AuditFile) => {
    // Here the VAT goes straight to the deductible account, so there is no movement to follow and
    // the payments have to show what fell due. The invoice of 300 from 25 March is never paid and
    // must add nothing.
    one.purchase(bought);
    one.pay({ supplier: 'Carne și Vin SRL', amount: 5550, transaction_date: '2025-03-20' });
    one.purchase({ supplier: 'Carne și Vin SRL', invoice_date: '2025-03-25', ...lineOf(300, '301301') });
    // Paid from the cash register within the purchase's own entry, without passing account 401. It
    // still counts as paid, with its 19.
    const inCash = [debit('371', 100), debit('4426', 19), credit('5311', 119)];
    one.purchase({ supplier: 'Carne și Vin SRL', ...lineOf(100, '301301'), entry: inCash });
    one.purchase({ supplier: 'Anticariat Alt SRL', invoice_date: '2025-03-05', ...lineOf(700, '301101') });
    one.pay({ supplier: 'Anticariat Alt SRL', amount: 833, transaction_date: '2025-03-05' });
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    one.sale({ customer: 'Client Plătitor SRL', ...lineOf(200, '310309') });
    one.receive({ customer: 'Client Plătitor SRL', amount: 238, transaction_date: '2025-03-09' });
    one.closeMonths();
  };
  // 190 from the paid invoice plus 19 paid in cash make 209. The firm itself is on normal VAT, so
  // its sale and its purchase from the other supplier do not appear.
  expect(await dueOnPayment(atOnce)).toEqual({ ...ofBoth, tvaDedAI: { 9: 360, 19: 209 } });
  // A firm that is on cash VAT itself has it on all its trade, but for what it owes in its suppliers' place or has paid
  // at the customs.
  expect(
    await dueOnPayment(
      (one) => {
        // The buyer owes this VAT himself, with 171 on both 4426 and 4427, so paying the 900 makes
        // nothing fall due.
        one.purchase({
          supplier: 'Carne și Vin SRL',
          ...lineOf(900, '300901', 'Laptop'),
          entry: [debit('303', 900), debit('4426', 171), credit('4427', 171), credit('401', 900)],
        });
        one.pay({ supplier: 'Carne și Vin SRL', amount: 900 });
        one.supplier('Biroul Vamal Otopeni', {
          registration_number: '0400000033',
          tax_registration_number: '',
        });
        // The customs' 190 is paid in full as well, and must stay out of the deduction that
        // depends on payment.
        one.purchase({
          supplier: 'Biroul Vamal Otopeni',
          lines: [{ account_id: '371', amount: 50, tax_amount: 190, tax_code: '000000' }],
        });
        one.pay({ supplier: 'Biroul Vamal Otopeni', amount: 240 });
        atOnce(one);
      },
      { sistemTVA: 1 },
    ),
  ).toEqual({ tvaDedAI: { 9: 360, 19: 209 }, tvaDed: { 19: 133 }, tvaCol: { 19: 38 } });
});

/**
 * Moves each sum from deferred to deductible VAT in a pair of its own, so that moved(190, 270)
 * keeps the two rates visible while moved(460) hides them.
 */
const moved = (...sums: number[]) => sums.flatMap((vat) => [debit('4426', vat), credit('4428', vat)]);
/**
 * Payment and movement of VAT stand in one entry, which ties the VAT to the supplier. Without sums
 * of VAT it books the payment alone.
 */
const paidWith = (one: AuditFile, supplier: string, amount: number, ...vat: number[]) =>
  one.pay({ supplier, amount, entry: [debit('401', amount), credit('5121', amount), ...moved(...vat)] });
/**
 * Names the partner on an entry that has no payment in it.
 */
const by = (one: AuditFile, name: string) => ({ supplier_id: one.supplier(name).supplier_id });

test.each<[string, (file: AuditFile) => void, Record<number, number>]>([
  [
    'it has left cash VAT, and pays older invoices',
    (one) => {
      // This firm left cash VAT on 1 January 2025. What it still moves for an ordinary supplier
      // stems from its own earlier status, so the 1900 stays out and the 950 of the supplier on
      // cash VAT remains.
      one.header.cui = companyCode(7008);
      paidWith(one, 'Anticariat Alt SRL', 11_900, 1900);
      paidWith(one, 'Carne și Vin SRL', 5950, 950);
      // It had such codes on all that it bought.
      for (const { lines } of one.transactions) for (const line of lines) line.tax_code = '301301';
    },
    { 19: 950 },
  ],
  [
    'it has left cash VAT, and its notes name nobody',
    (one) => {
      one.header.cui = companyCode(7008);
      for (const [supplier, amount] of [
        ['Anticariat Alt SRL', 3000],
        ['Carne și Vin SRL', 1000],
      ] as const) {
        waiting(one, { supplier, ...lineOf(amount, '301301') });
        one.pay({ supplier, amount: amount * 1.19, transaction_date: '2025-03-20' });
      }
      // One note of 760 covers both payments: 570 belongs to the 3000 and 190 to the 1000. The
      // part of the supplier on cash VAT has to be worked out from the payments, as the note names
      // nobody.
      one.post(moved(760), { transaction_date: '2025-03-31' });
    },
    { 19: 190 },
  ],
  [
    'electricity had been booked before its invoice came',
    (one) => {
      for (const [invoice_no, amount] of [
        ['E 1', 500],
        ['E 2', 300],
      ] as const) {
        // The invoices merely replace an earlier estimate on account 408, so 4428 was used because
        // the invoice was late and not because payment was awaited.
        const entry = [debit('408', amount * 1.19), credit('401', amount * 1.19)];
        one.purchase({ supplier: 'Anticariat Alt SRL', invoice_no, ...lineOf(amount, '301101'), entry });
      }
      one.post(moved(95), by(one, 'Anticariat Alt SRL'));
      one.post(moved(57));
      // 95 and 57 belong to one invoice each, and 152 is their sum. Whether the note names the
      // supplier, names nobody or covers both invoices, none of it counts.
      one.post(moved(152));
    },
    {},
  ],
  [
    'notes name nobody, and have no code or that of any purchase',
    (one) => {
      // Nothing in the books contradicts that these fell due on payment, so they count whole: 950
      // + 190 = 1140. A code used for ordinary purchases is no reason to drop the second note.
      one.post(moved(950));
      one.post([debit('4426', 190, { tax_code: '301101' }), credit('4428', 190)]);
    },
    { 19: 1140 },
  ],
  [
    'a supplier has left cash VAT, but not what he invoiced before',
    (one) => {
      one.supplier('Fost la Încasare SRL', { registration_number: `00${companyCode(7008)}` });
      one.supplier('Demult la Încasare SRL', { registration_number: `00${companyCode(7012)}` });
      // The first supplier left cash VAT at the start of 2025, so a payment in March may settle an
      // invoice from before. The second left at the end of 2019, too long ago for that, and his
      // 380 is not counted.
      paidWith(one, 'Fost la Încasare SRL', 1190, 190);
      paidWith(one, 'Demult la Încasare SRL', 2380, 380);
      // What he has delivered since was booked before its invoice came.
      const entry = [debit('408', 357), credit('401', 357)];
      one.purchase({ supplier: 'Fost la Încasare SRL', ...lineOf(300, '301101'), entry });
      // 57 is the VAT of the 300 that was first booked as an estimate, so it adds nothing to the
      // 190.
      one.post(moved(57), by(one, 'Fost la Încasare SRL'));
    },
    { 19: 190 },
  ],
  [
    'half of the VAT on a company car becomes an expense',
    (one) => {
      const half = debit('635', 142.5);
      // Three ways to book the same thing: half goes directly to the expense, all is deducted and
      // half taken back, or another purchase of 1000 is mixed in. The whole VAT is declared each
      // time: 285 + 285 + 475 = 1045.
      for (const [amount, vat] of [
        [1785, [debit('4426', 142.5), half, credit('4428', 285)]],
        [1785, [...moved(285), half, credit('4426', 142.5)]],
        [2975, [...moved(190, 142.5), half, credit('4428', 142.5)]],
      ] as const) {
        const entry = [debit('401', amount), credit('5121', amount), ...vat];
        one.pay({ supplier: 'Carne și Vin SRL', amount, entry });
      }
    },
    { 19: 1045 },
  ],
  [
    'the authority is silent',
    (one) => {
      // Nothing is known of this supplier's status. The 190 moved together with a payment is taken
      // as due on payment; the 95 in a note without one is not.
      anaf.leftOut = [companyCode(7009)];
      one.supplier('Tăcere SRL', { registration_number: `00${companyCode(7009)}` });
      paidWith(one, 'Tăcere SRL', 1190, 190);
      one.post(moved(95), by(one, 'Tăcere SRL'));
    },
    { 19: 190 },
  ],
])('a firm on normal VAT declares what it paid to suppliers on cash VAT: %s', async (_, fill, tvaDedAI) => {
  expect(await dueOnPayment(fill)).toEqual({ tvaDedAI, tvaDed: {}, tvaCol: {} });
});

/**
 * By default 1000 at the standard rate and 3000 at the reduced one. At 19 and 9 % that is 190 +
 * 270 = 460 of VAT and 4460 to pay, from which the cases below derive their halves.
 */
const mixed = (standard: string, reduced: string, base = 1000) => ({
  supplier: 'Anticariat Alt SRL',
  lines: [...lineOf(base, standard).lines, ...lineOf(3000, reduced).lines],
});

/** Bought or sold by who is on cash VAT. */
function waiting(one: AuditFile, invoice: Parameters<AuditFile['purchase']>[0]) {
  const base = sumOf(invoice.lines, 'amount');
  const vat = invoice.lines.reduce((sum, line) => sum + (line.tax_amount ?? 0), 0);
  // The VAT is parked on 4428 until payment and the supplier is owed the gross sum. A line without
  // a VAT amount adds zero, and a negative invoice books negative sums on the same accounts.
  one.purchase({ ...invoice, entry: [debit('371', base), debit('4428', vat), credit('401', base + vat)] });
}

test.each<[string, (file: AuditFile) => void, Record<number, number>]>([
  ['a line for each', (one) => paidWith(one, 'Anticariat Alt SRL', 4460, 190, 270), { 9: 270, 19: 190 }],
  ['half of them', (one) => paidWith(one, 'Anticariat Alt SRL', 2230, 95, 135), { 9: 135, 19: 95 }],
  [
    'a line for each on 4428 alone',
    (one) => {
      // The debit is a single 460, so the rates can be seen on the credit side alone.
      const entry = [debit('4426', 460), credit('4428', 190), credit('4428', 270)];
      one.pay({
        supplier: 'Anticariat Alt SRL',
        amount: 4460,
        entry: [debit('401', 4460), credit('5121', 4460), ...entry],
      });
    },
    { 9: 270, 19: 190 },
  ],
  [
    'in notes of their own',
    (one) => {
      one.pay({ supplier: 'Anticariat Alt SRL', amount: 4460 });
      // The notes name the supplier but contain no payment, so they have to be matched with his
      // payment of 4460 elsewhere in the file.
      for (const vat of [190, 270]) one.post(moved(vat), by(one, 'Anticariat Alt SRL'));
    },
    { 9: 270, 19: 190 },
  ],
  [
    'one sum, half of an invoice',
    (one) => {
      const entry = [debit('371', 4000), debit('4428', 460), credit('401', 4460)];
      one.purchase({ ...mixed('301101', '301102'), entry });
      // 2230 is half of 4460. The invoice gives the split: half of 190 is 95 and half of 270 is
      // 135.
      paidWith(one, 'Anticariat Alt SRL', 2230, 230);
    },
    { 9: 135, 19: 95 },
  ],
  [
    'one sum, half of an invoice of last month, and this month has another',
    (one) => {
      const entry = [debit('371', 3500), debit('4428', 365), credit('401', 3865)];
      one.purchase({ ...mixed('301101', '301102', 500), entry });
      // The invoice in this file has 95 and 270, which would split 230 wrongly. The sums
      // themselves settle it: 2000 net with 230 of VAT can only be 500 at 19 % and 1500 at 9 %,
      // hence 95 and 135.
      paidWith(one, 'Anticariat Alt SRL', 2230, 230);
    },
    { 9: 135, 19: 95 },
  ],
  [
    'the same in a note of its own',
    (one) => {
      const entry = [debit('371', 3500), debit('4428', 365), credit('401', 3865)];
      one.purchase({ ...mixed('301101', '301102', 500), entry });
      // Payment and VAT stand in separate entries now, so the two have to be brought together by
      // the supplier before the same calculation can be made.
      one.pay({ supplier: 'Anticariat Alt SRL', amount: 2230 });
      one.post(moved(230), by(one, 'Anticariat Alt SRL'));
    },
    { 9: 135, 19: 95 },
  ],
  [
    'one sum for two invoices, which looks like 19 %',
    (one) => {
      // From October the rates are 21 and 11 %. 12 000 and 3000 carry 2520 + 330 = 2850, exactly
      // 19 % of 15 000, so a test of the overall share would find a rate that neither line has.
      Object.assign(one.header, { start_date: '2025-10-01', end_date: '2025-10-31' });
      const entry = [debit('371', 15_000), debit('4428', 2850), credit('401', 17_850)];
      for (const invoice_no of ['A 1', 'A 2']) {
        one.purchase({ ...mixed('301104', '301105', 12_000), invoice_no, entry });
      }
      // Pays both invoices at once: 2 × 17 850 = 35 700, with VAT of 5700. Doubling the parts
      // gives 5040 at 21 % and 660 at 11 %.
      paidWith(one, 'Anticariat Alt SRL', 35_700, 5700);
    },
    { 11: 660, 21: 5040 },
  ],
  [
    'once a month, in a note that names him',
    (one) => {
      // The invoice comes to 5650 with 380 + 270 of VAT. Half of it, 2825, is paid, so the note of
      // 325 at the month's end splits into 190 and 135.
      waiting(one, mixed('301101', '301102', 2000));
      one.pay({ supplier: 'Anticariat Alt SRL', amount: 2825, transaction_date: '2025-03-20' });
      one.post(moved(325), { transaction_date: '2025-03-31', ...by(one, 'Anticariat Alt SRL') });
    },
    { 9: 135, 19: 190 },
  ],
  [
    'the same of drinks, whose bottles have a deposit, and a credit note is still open',
    (one) => {
      const { supplier, lines } = mixed('301101', '301102', 2000);
      // The deposit is paid but carries no VAT: 5000 + 400 + 650 = 6050. If it were taken for a
      // taxed amount the rates would not fit the 650.
      const deposit = { account_id: '461', amount: 400, tax_code: '000000', tax_amount: 0 };
      waiting(one, { supplier, lines: [...lines, deposit] });
      // An open credit note of another supplier, at 9 %. Nobody has settled it, so it must not
      // draw any of the nameless 650 to its rate.
      waiting(one, { supplier: 'Carne și Vin SRL', ...lineOf(-5000, '301102') });
      one.pay({ supplier, amount: 6050, transaction_date: '2025-03-20' });
      one.post(moved(650), { transaction_date: '2025-03-31' });
    },
    { 9: 270, 19: 380 },
  ],
  [
    'once a month, where he has no invoices and others another rate',
    (one) => {
      waiting(one, { supplier: 'Carne și Vin SRL', ...lineOf(500, '301101') });
      // There is no invoice of his in the file, but 90 out of 1090 is 9 %. The other supplier's
      // open invoice at 19 % must not lend its rate.
      one.pay({ supplier: 'Anticariat Alt SRL', amount: 1090, transaction_date: '2025-03-20' });
      one.post(moved(90), { transaction_date: '2025-03-31', ...by(one, 'Anticariat Alt SRL') });
    },
    { 9: 90 },
  ],
  [
    'once a month, while others have a bill that is not paid yet, or sent the money back',
    (one) => {
      const supplier = 'Carne și Vin SRL';
      waiting(one, { supplier, ...lineOf(3000, '301102') });
      // The debt of 3270 moves to a bill on account 403, which closes 401 without any money being
      // paid, so its VAT is not yet due.
      one.post([debit('401', 3270), credit('403', 3270)], by(one, supplier));
      waiting(one, { supplier, ...lineOf(1000, '301102') });
      one.pay({ supplier, amount: 1090, transaction_date: '2025-03-18' });
      // The payment of 1090 comes back two days later and cancels itself. Of the month's payments
      // just the 1190 remains, and with it the whole note of 190 at 19 %.
      one.post([debit('5121', 1090), credit('401', 1090)], {
        transaction_date: '2025-03-20',
        ...by(one, supplier),
      });
      waiting(one, { supplier: 'Anticariat Alt SRL', ...lineOf(1000, '301101') });
      one.pay({ supplier: 'Anticariat Alt SRL', amount: 1190, transaction_date: '2025-03-20' });
      one.post(moved(190), { transaction_date: '2025-03-31' });
    },
    { 19: 190 },
  ],
  [
    'once a month, while the debt to another is given up',
    (one) => {
      const supplier = 'Carne și Vin SRL';
      waiting(one, { supplier, ...lineOf(1000, '301102') });
      // Closing the debt against income on 7588 is no payment, so the 90 of this invoice has no
      // share in the note.
      one.post([debit('401', 1090), credit('7588', 1090)], by(one, supplier));
      waiting(one, { supplier: 'Anticariat Alt SRL', ...lineOf(1000, '301101') });
      one.pay({ supplier: 'Anticariat Alt SRL', amount: 1190, transaction_date: '2025-03-20' });
      one.post(moved(190), { transaction_date: '2025-03-31' });
    },
    { 19: 190 },
  ],
  [
    'once a month, where one paid a credit note back, and has another bill that is not paid yet',
    (one) => {
      waiting(one, { supplier: 'Papetărie SRL', ...lineOf(9000, '301102') });
      one.pay({ supplier: 'Papetărie SRL', amount: 9810, transaction_date: '2025-03-18' });
      const supplier = 'Anticariat Alt SRL';
      // Gross these are 3570, -1428 and 5950. The first is paid, the second is received back, and
      // the third stays open.
      for (const amount of [3000, -1200, 5000]) waiting(one, { supplier, ...lineOf(amount, '301101') });
      one.pay({ supplier, amount: 3570, transaction_date: '2025-03-18' });
      one.post([debit('5121', 1428), credit('401', 1428)], {
        transaction_date: '2025-03-20',
        ...by(one, supplier),
      });
      // 9000 at 9 % gives 810. The other supplier's settled part is 3000 - 1200 = 1800, which
      // gives 342 at 19 %, and 810 + 342 = 1152. Ignoring the money that came back, or counting
      // the open 5000, would break the sum.
      one.post(moved(1152), { transaction_date: '2025-03-31' });
    },
    { 9: 810, 19: 342 },
  ],
  [
    'a share that was a rate until 2016',
    (one) => paidWith(one, 'Anticariat Alt SRL', 1200, 200),
    { 19: 200 },
  ],
  [
    'a day as one entry that pays him twice, and another one between',
    (one) => {
      const [him, another] = [by(one, 'Anticariat Alt SRL'), by(one, 'Papetărie SRL')];
      // 476 holds 76 and 1190 holds 190, both at 19 %; 2180 holds 180 at 9 %. The movements follow
      // the order of the payments, so adding up one partner's payments first would lose the match.
      // 76 + 190 = 266.
      const paid = [debit('401', 476, him), debit('401', 1190, another), debit('401', 2180, him)];
      one.post([...paid, credit('5121', 3846), ...moved(76, 190, 180)]);
    },
    { 9: 180, 19: 266 },
  ],
  [
    'a day as one entry that first pays somebody who charges no VAT',
    (one) => {
      waiting(one, mixed('301101', '301102', 2000));
      const [him, landlord] = [by(one, 'Anticariat Alt SRL'), by(one, 'Papetărie SRL')];
      // The first payment of 1000 has no VAT, yet there is one movement of 108. It fits the second
      // payment, as 1308 is 1200 plus 9 %, so movements cannot simply be paired with payments by
      // position.
      const paid = [debit('401', 1000, landlord), debit('401', 1308, him), credit('5121', 2308)];
      one.post([...paid, ...moved(108)]);
    },
    { 9: 108 },
  ],
  [
    'a small invoice that no file has beside a large one',
    (one) => {
      waiting(one, { supplier: 'Anticariat Alt SRL', ...lineOf(10_000, '301101') });
      paidWith(one, 'Anticariat Alt SRL', 11_900, 1900);
      // 9 out of 109 is 9 %. The supplier's known invoice is at 19 % and already paid in full, so
      // it must not decide the rate of this second payment.
      paidWith(one, 'Anticariat Alt SRL', 109, 9);
    },
    { 9: 9, 19: 1900 },
  ],
])('a firm on cash VAT pays what has two rates: %s', async (_, fill, tvaDed) => {
  // On cash VAT of its own, the firm has these deductions in tvaDed. The suppliers here are not
  // themselves shown as being on cash VAT, so tvaDedAI stays empty.
  expect(await dueOnPayment(fill, { sistemTVA: 1 })).toEqual({ tvaDedAI: {}, tvaDed, tvaCol: {} });
});

test.each(['000000', '301301'])(
  'VAT that names nobody is shared out among the suppliers who were paid: under code %s',
  async (tax_code) => {
    const due = await dueOnPayment(
      (one) => {
        for (const [supplier, amount] of [
          ['Carne și Vin SRL', 1000],
          ['Anticariat Alt SRL', 3000],
        ] as const) {
          waiting(one, { supplier, ...lineOf(amount, '301101') });
          one.pay({ supplier, amount: amount * 1.19, transaction_date: '2025-03-20' });
        }
        // The same code stands on both sides or there is none. Neither tells whose VAT it is,
        // though 301301 occurs in other cases with suppliers on cash VAT, so both runs must give
        // the same result.
        const note = [debit('4426', 760, { tax_code }), credit('4428', 760, { tax_code })];
        one.post(note, { transaction_date: '2025-03-31' });
      },
      { sistemTVA: 1 },
    );
    // 760 is shared by what was paid: 19 % of 1000 is 190 for the supplier on cash VAT, and 19 %
    // of 3000 is 570 for the other.
    expect(due).toEqual({ tvaDedAI: { 19: 190 }, tvaDed: { 19: 570 }, tvaCol: {} });
  },
);

test.each([
  ['notes name nobody', false],
  ['notes name the partner, and no invoice its entry', true],
])('a month of a quarter has what was paid in it, not what the others had: %s', async (_, isNamed) => {
  const quarter = (one: AuditFile) => {
    one.header.start_date = '2025-01-01';
    const supplier = 'Anticariat Alt SRL';
    for (const [month, code, vat] of [
      ['01', '301101', 190],
      ['02', '301102', 90],
    ] as const) {
      waiting(one, { supplier, invoice_date: `2025-${month}-05`, ...lineOf(1000, code) });
      // Each invoice is paid in the following month: January's in February and February's in
      // March. The month of payment, not that of the invoice, has to decide.
      const paid = `2025-0${Number(month) + 1}`;
      one.pay({ supplier, amount: 1000 + vat, transaction_date: `${paid}-10` });
      one.post(moved(vat), { transaction_date: `${paid}-28`, ...(isNamed ? by(one, supplier) : {}) });
    }
    // Cuts the link from the invoices to their journal entries, so the way the VAT was booked can
    // no longer be looked up through it.
    if (isNamed) for (const invoice of one.purchases) invoice.transaction_id = '';
  };
  const form = { sistemTVA: 1, tip_D394: 'L', an: 2025 };
  // February pays the January invoice of 1000 at 19 %, and March the February one at 9 %. The sum
  // of both, or the rate of the month's own invoice, would be wrong.
  expect((await dueOnPayment(quarter, { ...form, luna: 2 })).tvaDed).toEqual({ 19: 190 });
  expect((await dueOnPayment(quarter, { ...form, luna: 3 })).tvaDed).toEqual({ 9: 90 });
});

test.each([
  ['with its VAT', [debit('654', 1090), credit('4111', 1090)]],
  ['without its VAT', [debit('654', 1000), debit('4428', 90), credit('4111', 1090)]],
  ['and its VAT moved', [debit('654', 1090), credit('4111', 1090), debit('4428', 90), credit('4427', 90)]],
])('what a customer owed and will never pay is not collected: lost %s', async (_, lost) => {
  const due = await dueOnPayment(
    (one) => {
      one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
      const { customer_id } = one.customer('Client Falit SRL', {
        registration_number: `00${companyCode(7014)}`,
      });
      for (const [customer, code, vat] of [
        ['Client Plătitor SRL', '310309', 190],
        ['Client Falit SRL', '310310', 90],
      ] as const) {
        // The customer owes the gross sum while the VAT waits on 4428, as it does for a seller on
        // cash VAT.
        const entry = [debit('4111', 1000 + vat), credit('707', 1000), credit('4428', vat)];
        one.sale({ customer, ...lineOf(1000, code), entry });
      }
      // Closes the customer's account at 1090 against a loss, so 4111 is credited as it would be
      // by a payment. In one of the cases even the VAT moves on to 4427, and still no money has
      // come in.
      one.post(lost, { customer_id, transaction_date: '2025-03-15' });
      one.receive({ customer: 'Client Plătitor SRL', amount: 1190, transaction_date: '2025-03-20' });
      one.post([debit('4428', 190), credit('4427', 190)], { transaction_date: '2025-03-31' });
    },
    { sistemTVA: 1 },
  );
  // The 190 of the customer who paid is there, and the other's 90 at 9 % must not appear under any
  // rate.
  expect(due.tvaCol).toEqual({ 19: 190 });
});

test('a bank statement as one entry has the rates that the firm charges, in whatever order', async () => {
  const sold = Array.from({ length: 100 }, (_, place) => {
    // Multiplying by a prime and taking the remainder scatters the prices from 20 to below 480
    // without chance, so the test gives the same figures in each run.
    const price = 20 + ((place * 7919) % 46_000) / 100;
    return { name: `Client ${place}`, price, vat: round2(price * 0.19) };
  });
  const due = await dueOnPayment(
    (one) => {
      // This sale tells that the firm charges 19 %. Its entry is empty, so it adds nothing that
      // could be collected.
      one.sale({ customer: 'Client Plătitor SRL', ...lineOf(100, '310309'), entry: [] });
      const paid = sold.map(({ name, price, vat }, place) => {
        const { customer_id } = one.customer(name, { registration_number: `00${companyCode(8000 + place)}` });
        return credit('4111', round2(price + vat), { customer_id });
      });
      // Sorted by size while the payments keep their own order, so a movement cannot be matched
      // with the payment at the same position.
      const vat = sold.map((each) => each.vat).sort((each, other) => each - other);
      const moves = vat.flatMap((amount) => [debit('4428', amount), credit('4427', amount)]);
      // The bank's debit is rounded because adding a hundred prices in floating point can leave a
      // tiny remainder, and the entry has to balance.
      one.post([debit('5121', round2(sumOf(sold, 'price') + sumOf(sold, 'vat'))), ...paid, ...moves]);
    },
    { sistemTVA: 1 },
  );
  // Compared after rounding the total once. If small differences between matched sums were put
  // under other rates, further keys would appear here.
  expect(due.tvaCol).toEqual({ 19: Math.round(sumOf(sold, 'vat')) });
});

test.each<[string, string, (file: AuditFile) => void, Record<number, number>]>([
  [
    'one sum for a part of it is of both its rates',
    '4428',
    (one) => paidWith(one, 'Anticariat Alt SRL', 2230, 230),
    { 9: 135, 19: 95 },
  ],
  [
    'who was not on cash VAT then owes nothing anew',
    '4426',
    (one) => {
      waiting(one, { supplier: 'Anticariat Alt SRL', ...lineOf(500, '301101') });
      // Pays the February invoice of 4460 and this month's 595. February's VAT was already
      // deducted, so of the two payments just the second makes 95 fall due.
      for (const amount of [4460, 595]) one.pay({ supplier: 'Anticariat Alt SRL', amount });
      one.post(moved(95), { transaction_date: '2025-03-31' });
    },
    { 19: 95 },
  ],
])('a firm on cash VAT pays an invoice of an earlier file: %s', async (_, account, fill, tvaDed) => {
  // Each case has a firm of its own, so the February file stored by one cannot be found as the
  // earlier file of the other.
  const cui = companyCode(account === '4428' ? 7011 : 7013);
  const february = invoices((one) => {
    Object.assign(one.header, { cui, start_date: '2025-02-01', end_date: '2025-02-28' });
    one.supplier('Anticariat Alt SRL', { registration_number: `00${companyCode(7003)}` });
    // The account decides what February left behind: 4428 means that the VAT still waits for
    // payment, 4426 that it was deducted at once.
    const entry = [debit('371', 4000), debit(account, 460), credit('401', 4460)];
    one.purchase({ ...mixed('301101', '301102'), invoice_date: '2025-02-20', entry });
  });
  // Must be imported before the March file, which has neither the invoice nor its rates and can
  // learn of them from this import alone.
  await importFixture(db, february, { userId });
  const inMarch = (one: AuditFile) => {
    one.header.cui = cui;
    fill(one);
  };
  expect((await dueOnPayment(inMarch, { sistemTVA: 1 })).tvaDed).toEqual(tvaDed);
});

test('a partner whom the file does not list has the name that the tax authority knows', async () => {
  const file = invoices((one) => {
    one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
    one.sale({ customer: 'Client Plătitor SRL', ...lineOf(100, '310309') });
    // Emptied after the sale was made, so the invoice keeps its partner's code while the file has
    // no name for it. The expected name is in the register's capitals, without diacritics.
    one.customers = [];
  });
  const { importId } = await importFixture(db, file, { userId });
  expect((await previewOf(importId)).operations).toMatchObject([
    { cuiP: companyCode(7001), denP: 'CLIENT PLATITOR SRL' },
  ]);
});

test('the tax authority’s silence makes nobody unregistered, and is told', async () => {
  const file = invoices((one) => {
    one.customer('Tăcere SRL', { registration_number: `00${companyCode(7009)}` });
    one.sale({ customer: 'Tăcere SRL', ...lineOf(100, '310309') });
  });
  anaf.leftOut = [companyCode(7009)];
  const { importId } = await importFixture(db, file, { userId });
  const { operations, neverificati } = await previewOf(importId);
  // A silent authority leaves the partner as registered, type 1, as the VAT on his invoice
  // suggests. He is listed apart as unverified so that the user can check him.
  expect(operations).toMatchObject([{ tip: 'L', tip_partener: 1 }]);
  expect(neverificati).toEqual([{ cuiP: companyCode(7009), denP: 'Tăcere SRL' }]);
});

test('of very many partners of whom it is silent, the PDF names the first', async () => {
  // Three more than the 500 names that the PDF prints, so the expected text has to say that three
  // others remain.
  const codes = Array.from({ length: 503 }, (_none, place) => companyCode(8000 + place));
  const file = invoices((one) => {
    for (const code of codes) {
      one.customer(`Tăcere ${code}`, { registration_number: `00${code}` });
      one.sale({ customer: `Tăcere ${code}`, ...lineOf(100, '310309') });
    }
  });
  anaf.leftOut = codes;
  const { importId } = await importFixture(db, file, { userId });
  const drawn = watchPdfs();
  await generateD394GenPdf(importId);
  expect(drawn.texts.map(({ text }) => text).join(' ')).toContain('… și încă 3 parteneri.');
});

test('what the form would not take is refused by name', async () => {
  // Expects a 409 and returns its text. The declarant's data is complete unless the form says
  // otherwise, so a refusal comes from the one thing that a case breaks.
  const refusalOf = async (fill: (file: AuditFile) => void, form: D394FormData = {}) => {
    const { importId } = await importFixture(db, invoices(fill), { userId });
    const { status, text } = await ask(`${importId}/d394gen/xml`, { ...declarant, ...form });
    expect(status).toBe(409);
    return text;
  };
  // An internal number and no tax number: the partner has no usable code. For a sale that is
  // acceptable with a county, for a purchase with VAT it is not.
  const nobody = { registration_number: '0400000017', tax_registration_number: '' };
  const sell = (one: AuditFile) => {
    one.customer('Rusu Dan', { ...nobody, address_region: '' });
    one.sale({ customer: 'Rusu Dan', ...lineOf(100, '310309') });
  };
  expect(
    await refusalOf((one) => {
      one.supplier('Fără Cod SRL', nobody);
      one.purchase({ supplier: 'Fără Cod SRL', ...lineOf(100, '301101') });
    }),
  ).toContain('„Fără Cod SRL” v-a facturat TVA');
  expect(
    await refusalOf((one) => {
      one.customer('Prea Devreme SRL', nobody);
      // Code 310344 stands for a rate of 21 %, which the form of March 2025 does not have.
      one.sale({ customer: 'Prea Devreme SRL', ...lineOf(100, '310344') });
    }),
  ).toMatch(/nu are cota de 21%.*„Prea Devreme SRL”/);
  expect(
    await refusalOf((one) => {
      one.customer('Client Plătitor SRL', { registration_number: `00${companyCode(7001)}` });
      // 15 on 100 is no rate of any line of the form, so the refusal names the invoice by number
      // and partner for the user to find it.
      const lines = [{ account_id: '704', amount: 100, tax_amount: 15, tax_code: '000000' }];
      one.sale({ customer: 'Client Plătitor SRL', invoice_no: 'EX 77', lines });
    }),
  ).toContain('Factura „EX 77” către „Client Plătitor SRL” are TVA fără cod de taxă');
  expect(await refusalOf((one) => (one.header.cui = '12345675'))).toContain('„12345675”, este greșit');
  // The buyer has neither a code nor a region, so the form asks for a county to use. The following
  // cases supply 12 and thereby get past this obstacle.
  expect(await refusalOf(sell)).toContain('„Județul partenerilor fără adresă”');
  // A class of the newer nomenclature, in a month whose form has the older one.
  expect(await refusalOf(sell, { judP: 12, caen: '6210' })).toContain(
    'Corectați la „Date declarant”: „CAEN principal”',
  );
  expect(await refusalOf(sell, { judP: 12, cifR: '12345675' })).toContain('„Codul reprezentantului”');
  // The pattern wants both names in this order, which shows that one refusal gathers several
  // faults.
  expect(await refusalOf(sell, { judP: 12, telefon: '', intocmit: 'persoana' })).toMatch(
    /„Telefon”.*„Codul celui care întocmește”/,
  );
  const byOthers = {
    intocmit: 'contabilitate',
    den_intocmit: 'Conta SRL',
    calitate_intocmit: 'Împuternicit',
  };
  expect(await refusalOf(sell, { judP: 12, ...byOthers, cif_intocmit: '12345675' })).toContain('Corectați');

  const { importId } = await importFixture(db, invoices(sell), { userId });
  // The same data with a valid code is accepted. The prefix 'RO' is taken off before filing, and
  // the choice of an accounting firm is written as 0.
  const xml = await xmlOf(importId, { judP: 12, ...byOthers, cif_intocmit: 'RO12345674', prsAfiliat: 1 });
  expect(xml).toContain('tip_intocmit="0" den_intocmit="Conta SRL" cif_intocmit="12345674"');
  expect(xml).toContain('prsAfiliat="1"');
});

test('goods from outside the Union under the code of an ordinary purchase may be left out', async () => {
  const supplier = 'Formosa Cycle Works Co';
  const file = invoices((one) => {
    one.supplier(supplier, {
      registration_number: '02TW80214467',
      tax_registration_number: '',
      address_country: 'TW',
    });
    // An ordinary purchase code on a supplier outside the Union: the VAT cannot be declared under
    // a Romanian partner, so the user has to say whether it was an import.
    one.purchase({ supplier, ...lineOf(1000, '301101') });
  });
  const { importId } = await importFixture(db, file, { userId });
  const { piedici, posibilImport } = await previewOf(importId);
  expect(piedici[0]).toMatch(/nu are un cod fiscal românesc valid.*3012xx.*3005xx/);
  // Marks each offered row as an import. The obstacle then goes away, and the 1000 moves to the
  // omissions with that reason.
  const alegeri = Object.fromEntries(posibilImport.map(({ key }) => [key, 'import']));
  const chosen = await previewOf(importId, { alegeri });
  expect(chosen).toMatchObject({ operations: [], piedici: [], leftOut: [{ motiv: 'import', baza: 1000 }] });
  await xmlOf(importId, { alegeri });

  // Of services the buyer owes the VAT, whatever he would like.
  file.purchases[0]!.lines[0]!.account_id = '628';
  const services = await importFixture(db, file, { userId });
  expect((await previewOf(services.importId)).posibilImport).toEqual([]);
});

test('a large one whose partners are known does not wait for what the tax authority says of another one’s', async () => {
  const imported = async (customer: string, number: number) => {
    const file = invoices((one) => {
      one.customer(customer, { registration_number: `00${companyCode(number)}` });
      one.sale({ customer, ...lineOf(100, '310309') });
    });
    const { importId } = await importFixture(db, file, { userId });
    // Makes a small import pass for a very large one by its stored number of invoices, without
    // creating them.
    await db.run('UPDATE imports SET total_invoices = 60000 WHERE id = ?', [importId]);
    return importId;
  };
  // Here `known` is the id of an import and hides the list of partners above.
  const [known, asking] = [await imported('Client Știut SRL', 7101), await imported('Client Nou SRL', 7102)];
  // This first preview has the partner looked up, so the later one for the same import has no need
  // to ask.
  const { operations } = await previewOf(known);
  const asked = anaf.asked.length;
  anaf.fault = 'held';
  const other = previewOf(asking);
  // Waits until the second import's question has really reached the service. Before that moment
  // the next preview would prove nothing about waiting.
  await expect.poll(() => anaf.asked.length).toBeGreaterThan(asked);
  // Must be answered while the other lookup is still held. If previews of large imports queued
  // behind each other, this line would hang, as release comes after it.
  expect((await previewOf(known)).operations).toEqual(operations);
  anaf.release();
  expect((await other).operations).toMatchObject([{ cuiP: companyCode(7102), baza: 100 }]);
});
