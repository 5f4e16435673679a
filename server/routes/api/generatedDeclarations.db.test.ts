/*
 * Drives the D390 and D394 endpoints of a running test server over HTTP and checks the
 * declarations they derive from imported audit files. A typical test builds or picks an audit
 * file, imports it for a user, asks for a preview, XML or PDF, and compares the answer with
 * figures worked out by hand. Generated XML is often parsed again as if a user had uploaded it, or
 * compared with the books it came from, so that generator, parsers and comparisons check each
 * other. The server address, the default user and the database are shared by the tests and set up
 * once, before the first of them.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { ComparisonCheck } from '../../../contract/comparisons.ts';
import type { DerivedD390, DerivedD394 } from '../../../contract/generatedDeclarations.ts';
import { auditFile, companyCode, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { firms } from '../../../test/fixtures/firms.ts';
import { soundFile, soundFirmsAtAnaf, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import {
  smallFiles,
  smallFirms,
  smallFirmsAtAnaf,
  type SmallFirm,
} from '../../../test/fixtures/soundBooks/small/index.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { parseD390 } from '../../services/declarations/uploaded/d390Parser.ts';
import { parseD394 } from '../../services/declarations/uploaded/d394Parser.ts';
import { correlateD394Saft } from '../../services/declarations/compared/d394Correlation.ts';
import { compareDeclarationWithSaft } from '../../services/declarations/compared/declarationComparison.ts';
import { uploadedOperations } from '../../services/declarations/compared/declaredOperations.ts';
import { partnerBreakdownForRow } from '../../services/declarations/compared/partnerBreakdown.ts';

const db = getDatabase();
let base: string;
let userId: number;

beforeAll(async () => {
  ({ base } = await startTestServer());
  userId = await createUser(db);
  const anaf = await startAnaf([...soundFirmsAtAnaf(), ...smallFirmsAtAnaf(), ...firms]);
  settings.outside.anaf = anaf.url;
  return anaf.close;
});

/** What the forms ask of whoever declares. */
const declarant = {
  caen: '4711',
  adresa: 'Str. Lungă 1, Cluj',
  telefon: '0264123456',
  denR: 'Ana Pop',
  nume_declar: 'Pop',
  prenume_declar: 'Ana',
  functie_declar: 'Administrator',
};

/** Asks for an import's declaration, with all that its form needs unless told otherwise. */
async function ask(path: string, data?: object, caller = userId) {
  // Without data the form stays undefined and the request becomes a GET. With data, even an empty
  // object, it is a POST, and only paths ending in /xml get the declarant's fields. The caller's
  // data is spread last, so a test can blank a default, as { caen: '' } does.
  const form = data && { ...(path.endsWith('/xml') && declarant), ...data };
  const token = generateToken({ id: caller, email: 'ana@exemplu.ro', role: 'user' });
  const reply = await fetch(`${base}/api/imports/${path}`, {
    method: form ? 'POST' : 'GET',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: form && JSON.stringify(form),
  });
  // The body is read once as bytes, because a PDF would not survive decoding to text and back; the
  // text form is there for XML, JSON and error messages.
  const content = Buffer.from(await reply.arrayBuffer());
  return { status: reply.status, headers: reply.headers, content, text: content.toString() };
}

/**
 * Imports the file afresh and reads its preview by GET. The type parameter is only a cast of the
 * parsed JSON: nothing checks the shape, so a wrong Declaration shows up in the assertions and not
 * here.
 */
async function preview<Declaration>(file: AuditFile, type: 'd390' | 'd394') {
  const { importId } = await importFixture(db, file, { userId });
  const { text } = await ask(`${importId}/${type}/preview`);
  return { importId, ...(JSON.parse(text) as Declaration) };
}

/** The operations of a generated file as an upload of it is stored. */
async function readBack(xml: string, parse: typeof parseD390) {
  // Both kinds of declaration are stored in the same two tables, told apart by tip_declaratie,
  // which is chosen by comparing the parser function itself. The head row must exist first,
  // because the parser is handed its id and the operations are found by it.
  const { lastInsertRowid: id } = await db.run(
    "INSERT INTO d394_imports (user_id, filename, data_import, tip_declaratie) VALUES (?, 'd.xml', '', ?)",
    [userId, parse === parseD390 ? 'D390' : 'D394'],
  );
  const path = join(testFolder, `${randomUUID()}.xml`);
  writeFileSync(path, xml);
  await parse(path, id);
  const rows = await db.all<Record<string, string | number>>(
    'SELECT * FROM d394_operatiuni WHERE import_id = ? ORDER BY id',
    [id],
  );
  // The head is read after parsing because the insert above sets only four columns; values such as
  // total_plata_a come from the parser.
  return { id, head: await db.get('SELECT * FROM d394_imports WHERE id = ?', [id]), rows };
}

test('the D394 of sound books has every domestic invoice once, credit notes taken off', async () => {
  const { importId } = await importFixture(db, soundFile('trading', '2025-08'), { userId });
  const { text } = await ask(`${importId}/d394gen/xml`, { sistemTVA: 1 });
  const { head, rows } = await readBack(text, parseD394);
  // The twelve rows are one for each direction, rate and partner, so a partner can stand in
  // several: 57455820 has one row at 21% and one at 11%, and 57377102 is both supplier and
  // customer.
  expect(
    rows.map((row) => [row.tip, row.cota, row.cui_partener, row.nr_fact, row.baza, row.tva].join(' ')),
  ).toEqual([
    'A 21 57299756 1 277 58',
    'A 21 57513280 1 740 155',
    'A 21 57245195 1 6930 1455',
    'A 11 57108457 2 48141 5295',
    'A 21 57402362 1 2400 504',
    'A 11 57314074 2 2804 308',
    'A 11 57377102 1 380 42',
    'A 11 57188626 2 5880 647',
    'L 11 57084579 2 977 107',
    'L 21 57455820 1 1217 255',
    'L 11 57455820 1 2067 227',
    'L 11 57377102 1 1260 139',
  ]);
  // Ten partners, and what was traded with them.
  const bases = rows.reduce((sum, { baza }) => sum + Number(baza), 0);
  // The bases add up to 73073 and the rows name ten different partner codes, so the control total
  // must be 73083. VAT is not part of it.
  expect(head).toMatchObject({ total_plata_a: 10 + bases, sistem_tva: '1', tip_d394: 'L' });
  expect(text).toContain('<serieFacturi tip="2" serieI="BDV" nrI="0412" nrF="0416"/>');
  expect(text).toContain('<rezumat1 tip_partener="1" cota="21" facturiL="1" bazaL="1217" tvaL="255" ');
});

// Every sound month is tried for both larger firms with one file each, while a small firm's files
// run one after another within a single case.
test.each([
  ...soundMonths.flatMap((month) =>
    (['trading', 'services'] as const).map((firm) => [firm, [soundFile(firm, month)]] as const),
  ),
  ...(Object.keys(smallFirms) as SmallFirm[]).map((firm) => [firm, smallFiles(firm)] as const),
])('the D390 of sound books agrees with them: %s', async (_firm, files) => {
  for (const file of files) {
    const { importId } = await importFixture(db, file, { userId });
    const { status, text } = await ask(`${importId}/d390/xml`, {});
    // Only a refusal saying that no D390 is due lets a month pass. A 409 for another reason goes
    // on to the comparison and has to fail there or in the checks after it.
    if (status === 409 && text.includes('nu se depune D390')) continue;
    const { error, comparatii } = await compareDeclarationWithSaft(text, importId);
    // The same XML goes through both ways of comparing: directly as text, and as a stored upload
    // correlated with the import.
    const correlated = await correlateD394Saft((await readBack(text, parseD390)).id, importId);
    expect(error).toBeUndefined();
    expect(
      [...comparatii, ...correlated.comparatie].filter(({ status }) => /eroare|avertisment/.test(status)),
    ).toEqual([]);
  }
});

test('partners on two accounts, repeated numbers and codes written in several ways count once', async () => {
  const file = auditFile();
  // With purchases and sales emptied, the expected operations can come only from the invoices
  // added below.
  [file.purchases, file.sales] = [[], []];
  const person = '031900101123457';
  // Every sale carries the invoice number 7, so counting different numbers would give one invoice
  // where three are expected.
  const sell = (customer: string, amount: number, changes: object = {}) =>
    file.sale({ customer, invoice_no: '7', lines: [{ account_id: '704', amount, ...changes }] });
  const code = companyCode(77);
  const written = { registration_number: `00${code}`, tax_registration_number: '' };
  file.customer('Alfa & "Fiii" <SRL>', written);
  file.customer('Alfa & "Fiii" <SRL>', { ...written, account_id: '419' });
  // The same code is written three ways in this test: with leading zeros, with RO and spaces, and
  // plain in the expectation. All spellings have to end in one partner.
  file.customer('Alfa Filiala', { registration_number: `RO ${code.slice(0, 3)} ${code.slice(3)}` });
  file.customer('Ion Pop', { registration_number: person });
  sell('Alfa & "Fiii" <SRL>', 100);
  // A debit line on a sale takes away from the base: 100 - 30 + 50 = 120. It still counts as an
  // invoice, which makes nrFact 3.
  sell('Alfa & "Fiii" <SRL>', 30, { debit_credit_indicator: 'D' });
  sell('Alfa Filiala', 50);
  sell('Ion Pop', 200);
  file.supplier('Norge AS', { address_country: 'NO', registration_number: '02NO123456789' });
  file.purchase({ supplier: 'Norge AS', lines: [{ account_id: '628', amount: 10, tax_code: 'fără' }] });

  const { importId, operations, informatii, leftOut } = await preview<DerivedD394>(file, 'd394');
  expect(
    operations.map(({ cuiP, tip_partener, nrFact, baza }) => [cuiP, tip_partener, nrFact, baza]),
  ).toEqual([
    // The tax authority knows no such company.
    [code, 2, 3, 120],
    [person.slice(2), 2, 1, 200],
  ]);
  expect(leftOut).toMatchObject([{ denP: 'Norge AS', baza: 10, poateFiAS: false }]);
  expect(informatii).toMatchObject({ nrCui1: 0, nrCui2: 2 });
  // Free text must come out escaped inside the attribute, and the control character must be gone
  // because XML 1.0 cannot hold it. A month that is no number gives way to the import's own, March
  // 2025.
  const { text } = await ask(`${importId}/d394gen/xml`, { denR: 'Ana "A" <Pop>\u0001', luna: '"/>' });
  expect(text).toContain('denP="Alfa &amp; &quot;Fiii&quot; &lt;SRL&gt;"');
  expect(text).toContain(' luna="3" an="2025"');
  expect(text).toContain('denR="Ana &quot;A&quot; &lt;Pop&gt;"');
});

test('VAT that stands as a line of its own is no base', async () => {
  const file = auditFile();
  [file.purchases, file.sales] = [[], []];
  const vatLine = { account_id: '4427', description: 'TVA 19%', amount: 19, tax_amount: 19 };
  const goods = { account_id: '707', amount: 100, tax_amount: 0 };
  const untaxed = { tax_code: '000000' };
  file.customer('Kunde GmbH', { address_country: 'DE', tax_registration_number: 'DE444444444' });
  // The VAT line comes first and has an amount of its own. Counted as goods it would make the base
  // 119; the expected result is base 100 with VAT 19, whether the lines carry a tax code or the
  // untaxed one.
  file.sale({ customer: 'Atelier Nord SRL', lines: [vatLine, goods] });
  file.sale({
    customer: 'Kunde GmbH',
    lines: [
      { ...vatLine, ...untaxed },
      { ...goods, ...untaxed },
    ],
  });
  const { importId, operations } = await preview<DerivedD394>(file, 'd394');
  const sold = { tip: 'L', cota: 19, nrFact: 1, baza: 100, tva: 19 };
  expect(operations).toMatchObject([sold, sold]);
  // What bears Romanian VAT is no trade within the Union, although no code says so.
  const { text } = await ask(`${importId}/d390/preview`);
  expect((JSON.parse(text) as DerivedD390).operations).toEqual([]);
});

test('what bears Romanian VAT stands in the D394, although the partner is abroad', async () => {
  const file = auditFile();
  [file.purchases, file.sales] = [[], []];
  file.customer('Gast GmbH', { address_country: 'DE', registration_number: '01DE129273398' });
  file.sale({ customer: 'Gast GmbH', lines: [{ account_id: '704', amount: 300 }] });
  // Same customer as the sale before, but another tax code: this one belongs in the D390 with base
  // 80 and the 300 lei sale in the D394. The line's VAT treatment decides, not the partner's
  // country.
  file.sale({ customer: 'Gast GmbH', lines: [{ account_id: '707', amount: 80, tax_code: '310301' }] });
  // A German address with a Romanian company code: the purchase is expected under partner type 1,
  // whereas the customer with only a German number gets type 3.
  const registered = { registration_number: `00${companyCode(88)}`, tax_registration_number: '' };
  file.supplier('Tankkarte GmbH', { address_country: 'DE', ...registered });
  file.purchase({ supplier: 'Tankkarte GmbH', lines: [{ account_id: '6022', amount: 500 }] });
  const { importId, operations } = await preview<DerivedD394>(file, 'd394');
  expect(
    operations.map(({ tip, tip_partener, cuiP, baza, tva }) => [tip, tip_partener, cuiP, baza, tva]),
  ).toEqual([
    ['A', 1, companyCode(88), 500, 95],
    ['L', 3, '129273398', 300, 57],
  ]);
  const { text } = await ask(`${importId}/d390/xml`, {});
  expect((await readBack(text, parseD390)).rows).toMatchObject([{ tip: 'L', baza: 80 }]);
  const declared = (await readBack((await ask(`${importId}/d394gen/xml`, {})).text, parseD394)).rows;
  expect(declared.map(({ cui_partener }) => cui_partener)).toEqual([companyCode(88), '129273398']);
  for (const type of ['d390/xml', 'd394gen/xml']) {
    const xml = (await ask(`${importId}/${type}`, {})).text;
    const { total, ok } = (await compareDeclarationWithSaft(xml, importId)).summary;
    expect(total - ok).toBe(type === 'd390/xml' ? 1 : 0);
  }
});

test('amounts are added before they are rounded, and reverse charge stands apart', async () => {
  const file = auditFile();
  [file.purchases, file.sales] = [[], []];
  const sample = file.taxes.find(({ tax_code }) => tax_code === '301104')!;
  // The added codes are copies of the 301104 entry, so they share its rate and differ in nothing
  // but the code.
  for (const tax_code of ['301101', '300901', '301201']) file.taxes.push({ ...sample, tax_code });
  // Four codes of one rate, each 0.4 lei above a round sum.
  for (const tax_code of ['301104', '301101']) {
    // Two codes times two amounts give 801.6, which rounds to 802. Rounding each invoice first
    // would give 100 + 300 + 100 + 300 = 800.
    for (const amount of [100.4, 300.4]) {
      file.purchase({ supplier: 'Papetărie SRL', lines: [{ account_id: '604', amount, tax_code }] });
    }
  }
  const abroad = { address_country: 'DE', registration_number: `00${companyCode(88)}` };
  file.supplier('Tankkarte GmbH', { ...abroad, tax_registration_number: '' });
  // One supplier with two tax codes must give two operations, an A of 500 and a C of 4000, and not
  // one sum of 4500.
  for (const [amount, tax_code] of [
    [500, '301104'],
    [4000, '300901'],
  ] as const) {
    file.purchase({ supplier: 'Tankkarte GmbH', lines: [{ account_id: '6022', amount, tax_code }] });
  }
  const { importId, operations } = await preview<DerivedD394>(file, 'd394');
  expect(operations.map(({ tip, denP, baza }) => [tip, denP, baza])).toEqual([
    ['A', 'Papetărie SRL', 802],
    ['A', 'Tankkarte GmbH', 500],
    ['C', 'Tankkarte GmbH', 4000],
  ]);
  // What the text does not name is for the user to say.
  const [goods] = operations.flatMap(({ bunuri = [] }) => bunuri);
  // Until the kind of goods is chosen, the XML is refused with a message naming the partner
  // concerned.
  const open = await ask(`${importId}/d394gen/xml`, {});
  expect([open.status, open.text]).toEqual([409, expect.stringContaining('„Tankkarte GmbH”')]);
  // The choice is sent under the key that the preview gave the goods, and comes back as codPR. The
  // VAT of 760 is 19% of 4000.
  const { text } = await ask(`${importId}/d394gen/xml`, { alegeri: { [goods?.key ?? '']: '22' } });
  expect(text).toContain('<op11 nrFactPR="1" codPR="22" bazaPR="4000" tvaPR="760"/>');
  expect((await compareDeclarationWithSaft(text, importId)).summary).toMatchObject({ total: 2, ok: 2 });
});

test('numbers that a program gave its partners are filed for nobody, and the partners still found', async () => {
  const file = auditFile();
  [file.purchases, file.sales] = [[], []];
  const numbered = { registration_number: 'C0045', tax_registration_number: '' };
  file.customer('Client ocazional', numbered);
  file.customer('Alt client', { ...numbered, registration_number: '08000006' });
  // This customer's registration number is also a program's own, but its tax registration number
  // holds a real code, and that one is filed.
  file.customer('Firmă SRL', {
    registration_number: 'C0046',
    tax_registration_number: `RO${companyCode(91)}`,
  });
  for (const [index, customer] of ['Client ocazional', 'Alt client', 'Firmă SRL'].entries()) {
    // Amounts of 100, 200 and 300 tell the customers apart in the results, even where the code is
    // empty.
    file.sale({ customer, lines: [{ account_id: '704', amount: 100 * (index + 1) }] });
  }
  const { importId, operations } = await preview<DerivedD394>(file, 'd394');
  expect(operations.map(({ denP, cuiP, baza }) => [denP, cuiP, baza])).toEqual([
    ['Alt client', '', 200],
    ['Client ocazional', '', 100],
    ['Firmă SRL', companyCode(91), 300],
  ]);
  const { text } = await ask(`${importId}/d394gen/xml`, {});
  // The number 08000006 is looked for without its leading zero, so that a trimmed form is caught
  // as well.
  expect(text).not.toMatch(/C0045|8000006/);
  const { id } = await readBack(text, parseD394);
  const { comparatii, d394_data: header = {} } = await compareDeclarationWithSaft(text, importId);
  const compared = { declType: 'D394', row: comparatii[0] as ComparisonCheck, importId, header };
  const { partners } = await partnerBreakdownForRow({ ...compared, operations: uploadedOperations(id) });
  // Two of the three partners have no code in the file, yet a zero difference for each shows that
  // declared and booked amounts were matched to one another.
  expect(partners.map(({ diff_raw }) => diff_raw)).toEqual([0, 0, 0]);
});

test('of months that an import lacks nothing is declared', async () => {
  const month = await importFixture(db, soundFile('trading', '2025-08'), { userId });
  const quarter = await importFixture(db, auditFile({ start_date: '2025-01-01' }), { userId });
  // The first import covers August 2025 alone, the second January to March 2025. Type T asks for
  // the whole quarter, so September means July to September. Where the form gives no year, the
  // message shows the import's.
  for (const [importId, path, form, wanted] of [
    [month.importId, 'd394gen/xml', { luna: 9, an: 2025, tip_D394: 'T' }, '7/2025 – 9/2025'],
    [month.importId, 'd390/pdf', { luna: 9 }, '9/2025'],
    [quarter.importId, 'd394gen/pdf', { luna: 4, tip_D394: 'L' }, '4/2025'],
    [quarter.importId, 'd390/xml', { luna: 3, an: 2024 }, '3/2024'],
  ] as const) {
    const { status, text } = await ask(`${importId}/${path}`, form);
    expect([status, text]).toEqual([409, expect.stringContaining(`se întocmește pentru ${wanted}. Alegeți`)]);
  }
  expect((await ask(`${quarter.importId}/d394gen/xml`, { luna: 3, tip_D394: 'T' })).status).toBe(200);
  // Purchases from the Union in February end the quarter early.
  const { text } = await ask(`${quarter.importId}/d394gen/xml`, { luna: 2, tip_D394: 'T' });
  expect(text).toContain('facturiL="4"');
});

test('the activity that a declarant leaves out comes from the registers, or the file is refused', async () => {
  const known = await importFixture(db, soundFile('services', '2025-08'), { userId });
  const { importId } = await importFixture(db, auditFile(), { userId });
  const without = { caen: '' };
  expect((await ask(`${known.importId}/d394gen/xml`, without)).text).toContain('caen="7112"');
  const refused = await ask(`${importId}/d394gen/xml`, without);
  expect([refused.status, refused.text]).toEqual([409, expect.stringContaining('„CAEN principal”')]);
  // The row is added only after the refusal has been checked, so the same request now succeeds.
  // The register holds the number 162, which must be filled up to the four digits 0162.
  await db.run("INSERT INTO sf_situatii (cui, an, tip, caen) VALUES (12345674, 2024, 'srl', 162)");
  expect((await ask(`${importId}/d394gen/xml`, without)).text).toContain('caen="0162"');
});

test('other people get no declaration of an import', async () => {
  const { importId } = await importFixture(db, auditFile(), { userId });
  const stranger = await createUser(db);
  for (const path of ['d390/xml', 'd394gen/xml', 'd390/pdf', 'd394gen/pdf']) {
    // The token is valid but belongs to another user. The answer is 404 with a "not found"
    // message, not 403, so it does not reveal that the import exists.
    const { status, text } = await ask(`${importId}/${path}`, {}, stranger);
    expect([status, text]).toEqual([404, '{"error":"Import negăsit"}']);
  }
});

test('the previews as PDFs', async () => {
  const { importId } = await importFixture(db, soundFile('services', '2025-08'), { userId });
  // Watching has to begin before the first PDF is requested, since the checks at the end read the
  // texts collected from all the requests below.
  const drawn = watchPdfs();
  const pictures = 'test/e2e/pictures';
  mkdirSync(pictures, { recursive: true });
  for (const [path, name] of [
    ['d390/pdf', 'D390'],
    ['d394gen/pdf', 'D394'],
  ]) {
    const form = { prenume_declar: 'Ana', functie_declar: 'Administrator' };
    const { status, headers, content } = await ask(`${importId}/${path}`, form);
    // The body serves as the assertion message, so a failed request shows the server's own error.
    expect(status, content.toString()).toBe(200);
    expect(headers.get('content-disposition')).toMatch(
      `inline; filename="${name}_Somes_Proiect_SRL_08_2025.pdf"`,
    );
    writeFileSync(join(pictures, `${name}.pdf`), content);
  }
  const quarter = await importFixture(db, auditFile({ start_date: '2025-01-01' }), { userId });
  expect((await ask(`${quarter.importId}/d394gen/pdf`, {})).status).toBe(200);
  // Of the 3000 signs in the address, 2000 may be drawn. They are counted over all texts, so it
  // does not matter how the address is split into lines.
  await ask(`${quarter.importId}/d390/pdf`, { nume_declar: 'Pop', adresa: '§'.repeat(3000) });
  expect(drawn.texts.reduce((sum, { text }) => sum + text.split('§').length - 1, 0)).toBe(2000);
  const texts = drawn.texts.map(({ text }) => text);
  // Only the presence of these texts is checked, not their order or what else is drawn; they come
  // from the PDFs of both firms.
  expect(texts).toEqual(
    expect.arrayContaining([
      'Exemplu SRL — 1/2025 – 3/2025',
      '1. Date declarant',
      '3. Detaliu operațiuni (2 parteneri)',
      'U77192547 — Baustudio Linz GmbH',
      'Someș Proiect SRL — 08/2025',
      'AI — Achiziții cu TVA la încasare (1)',
      'C — Cumpărări taxare inversă (1)',
    ]),
  );
});
