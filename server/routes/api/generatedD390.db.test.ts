/*
 * Takes the D390 declaration from imported books to the finished file over HTTP and holds the
 * result against three things: the form's arithmetic, the rows expected for each firm, and the
 * application's own comparison of a declaration with the books. Server, user and token are made
 * once and shared, while the tests import files of their own. Where a comparison needs an uploaded
 * declaration, the generated XML is first parsed back into the database under a new id.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { ComparisonCheck } from '../../../contract/comparisons.ts';
import type { D390FormData, DerivedD390 } from '../../../contract/generatedDeclarations.ts';
import { auditFile, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { isVatNumber } from '../../data/vatNumbers.ts';
import { correlateD394Saft } from '../../services/declarations/compared/d394Correlation.ts';
import { compareDeclarationWithSaft } from '../../services/declarations/compared/declarationComparison.ts';
import { uploadedOperations } from '../../services/declarations/compared/declaredOperations.ts';
import { partnerBreakdownForRow } from '../../services/declarations/compared/partnerBreakdown.ts';
import { parseD390 } from '../../services/declarations/uploaded/d390Parser.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
let userId: number;
let token: string;

beforeAll(async () => {
  server = await startTestServer();
  userId = await createUser(db);
  token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
});

const declarant = {
  nume_declar: 'Pop',
  prenume_declar: 'Ana',
  functie_declar: 'Administrator',
  adresa: 'Str. Lungă 1, Cluj',
};

/** Asks for an import's D390 with all that its form needs, unless told otherwise. */
async function ask(importId: number, kind: 'preview' | 'xml' | 'pdf', form: D390FormData = {}) {
  // The form is spread after the declarant's data, so a test can blank or replace a single field
  // and leave the others valid. The body is returned as text because the three kinds of reply
  // differ: JSON, XML or a PDF.
  const reply = await fetch(`${server.base}/api/imports/${importId}/d390/${kind}`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ ...declarant, ...form }),
  });
  return { status: reply.status, headers: reply.headers, text: await reply.text() };
}

const made = async (file: AuditFile) => (await importFixture(db, file, { userId })).importId;

/**
 * Expects a JSON reply and does not look at the status, so it suits imports whose preview succeeds
 * even though the XML would be refused.
 */
async function preview(importId: number, form?: D390FormData): Promise<DerivedD390> {
  return JSON.parse((await ask(importId, 'preview', form)).text) as DerivedD390;
}

/** The elements of a file, each with its attributes. */
function read(xml: string) {
  // Closing tags and the XML declaration do not match the pattern, so the list has one entry for
  // each opening or self-closed element, in document order. The callers rely on that order: root
  // first, summary second, then the rows.
  return Array.from(xml.matchAll(/<(\w+)((?: [\w:]+="[^"]*")*)\/?>/g), ([, name = '', attributes = '']) => ({
    name,
    at: Object.fromEntries(
      Array.from(attributes.matchAll(/([\w:]+)="([^"]*)"/g), ([, key, value]) => [key, value]),
    ) as Record<string, string | undefined>,
  }));
}

/** What the tax authority's own program would refuse: the sums are those of the rows, no text is empty, no row stands twice. */
function faultsOf(xml: string): string[] {
  const [root, summary, ...rows] = read(xml);
  // A missing element or attribute gives NaN, which equals nothing, so the rule that uses it fails
  // instead of passing as zero.
  const amount = (one: (typeof rows)[number] | undefined, name: string) => Number(one?.at[name]);
  // Without a type it sums the bases of all rows; with one, the rows of that type alone.
  const sumOf = (tip?: string) =>
    rows.reduce((sum, row) => sum + (tip && row.at.tip !== tip ? 0 : amount(row, 'baza')), 0);
  // Country, code and name are part of the identity as well as the type, so goods and services of
  // one partner may stand in two rows. A missing code becomes an empty piece of the text, and the
  // name then tells such partners apart.
  const identities = rows.map(({ at: { tip, tara, codO, denO } }) => [tip, tara, codO, denO].join(' '));
  // Each rule has a name, so a failing test shows which ones were broken. The control sum is the
  // number of rows plus their bases: one row of 200 needs 201. The last rule demands a valid VAT
  // number in every row, so it fits files in which each partner has one.
  const rules: [string, boolean][] = [
    ['elements', [root?.name, summary?.name].join() === 'declaratie390,rezumat'],
    ['rows', rows.length > 0 && rows.every(({ name }) => name === 'operatie')],
    ['empty text', !/="\s*"/.test(xml)],
    ['declarant', Object.keys(declarant).every((name) => root?.at[name])],
    ['control sum', amount(root, 'totalPlata_A') === rows.length + sumOf()],
    ['total', amount(summary, 'total_baza') === sumOf() && amount(summary, 'nrOPI') === rows.length],
    ['types', [...'LTAPSR'].every((tip) => amount(summary, `baza${tip}`) === sumOf(tip))],
    ['pages', /^\d$/.test(summary?.at.nr_pag ?? '')],
    ['twice', new Set(identities).size === rows.length],
    ['numbers', rows.every(({ at: { tara = '', codO } }) => codO !== undefined && isVatNumber(tara, codO))],
  ];
  return rules.flatMap(([name, holds]) => (holds ? [] : name));
}

/** By firm and month. Who is not here trades with nobody in the Union. */
const unionTrade: Record<string, string[]> = {
  'trading 8': ['A DE 347182058 10552'],
  'trading 9': ['L AT U78304611 3590'],
  'services 8': ['S IE 3884610QH 1572', 'P AT U77192547 24335'],
  'services 9': ['S IE 3884610QH 1649', 'P AT U77192547 48737'],
  'carrier 10': ['S DE 294410871 6179', 'P DE 318827048 29783'],
  'importer 10': ['L HU 24718835 16538'],
  'webShop 11': ['S FI 27719947 198'],
  'furniture 10': ['A IT 02718450964 16717', 'L DE 811204576 65339'],
  'furniture 11': ['L DE 811204576 46791'],
  'guesthouse 10': ['S NL 862417909B01 450'],
  'software 7': ['S NL 859903321B01 867'],
  'software 8': ['S NL 859903321B01 867'],
  'software 9': ['S NL 859903321B01 868'],
};

// The two larger firms are given month by month, the small ones with whatever files they have. The
// firm's name is part of the key under which the expected rows are looked up.
test.each([
  ...(['trading', 'services'] as const).map(
    (firm) => [firm, soundMonths.map((month) => soundFile(firm, month))] as const,
  ),
  ...(Object.keys(smallFirms) as SmallFirm[]).map((firm) => [firm, smallFiles(firm)] as const),
])('what the tax authority takes, and what the books hold: %s', async (firm, files) => {
  for (const file of files) {
    const importId = await made(file);
    // Takes the month out of the period's dates: '2025-03-31' gives 3. A file may span several
    // months, and each of them is declared apart.
    const [first, last] = [file.header.start_date, file.header.end_date].map((day) =>
      Number(day.slice(5, 7)),
    );
    for (let luna = first ?? 0; luna <= (last ?? 0); luna += 1) {
      const expected = unionTrade[`${firm} ${luna}`];
      const { status, text } = await ask(importId, 'xml', { luna });
      // A month without trade in the Union has no declaration, so the request must be refused with
      // a 409 and not answered with an empty file.
      if (!expected) {
        expect([status, text]).toEqual([409, expect.stringContaining('nu se depune D390')]);
        continue;
      }
      expect([status, faultsOf(text)]).toEqual([200, []]);
      // Skips the root and the summary, which faultsOf has just confirmed to be the first two
      // elements.
      const rows = read(text).slice(2);
      expect(rows.map(({ at: { tip, tara, codO, baza } }) => [tip, tara, codO, baza].join(' '))).toEqual(
        expected,
      );
      // The generated file is also set beside the import it came from: neither an error nor a
      // warning may be left.
      const { comparatii } = await compareDeclarationWithSaft(text, importId);
      expect(comparatii.filter(({ status }) => /eroare|avertisment/.test(status))).toEqual([]);
    }
  }
});

/** A file with nothing but trade with partners in the Union. */
function unionFile(trade: {
  /**
   * The tuples hold partner, registration number, account, amount and, if wanted, a tax code.
   * Without one the line gets '000000', so that the account has to tell goods from services.
   */
  bought?: [supplier: string, code: string, account: string, amount: number, taxCode?: string][];
  sold?: [customer: string, code: string, account: string, amount: number, taxCode?: string][];
}): AuditFile {
  const file = auditFile();
  // Removes the invoices that the fixture starts with, which would otherwise add their own sums to
  // the expected ones.
  [file.purchases, file.sales] = [[], []];
  // Drops the leading digits and takes the next two letters as the country: '01DE111111111' gives
  // 'DE'. The tax registration number is emptied so that the registration number is what
  // identifies the partner.
  const partner = (code: string) => ({
    address_country: code.replace(/^\d*/, '').slice(0, 2),
    registration_number: code,
    tax_registration_number: '',
  });
  for (const [supplier, code, account_id, amount, tax_code = '000000'] of trade.bought ?? []) {
    file.supplier(supplier, partner(code));
    file.purchase({ supplier, lines: [{ account_id, amount, tax_code }] });
  }
  for (const [customer, code, account_id, amount, tax_code = '000000'] of trade.sold ?? []) {
    file.customer(customer, partner(code));
    file.sale({ customer, lines: [{ account_id, amount, tax_code }] });
  }
  return file;
}

/**
 * Reduces a row to type, code and base, which are enough to tell which lines were put together.
 */
const shown = ({ operations }: Pick<DerivedD390, 'operations'>) =>
  operations.map(({ tip, codO, baza }) => [tip, codO, baza].join(' '));

test('goods are told from services, and what is not declared stays out', async () => {
  const importId = await made(
    unionFile({
      bought: [
        ['Maschinen GmbH', '01DE111111111', '2131', 900],
        ['Beratung GmbH', '01DE222222222', '628', 80],
        // One supplier of both: the code of the service says so, the first line speaks for the rest.
        ['Maschinen GmbH', '01DE111111111', '628', 40, '300701'],
        ['Maschinen GmbH', '01DE111111111', '628', 5],
        ['Handel GmbH', '01DE333333333', '371', 100],
        ['Handel GmbH Filiale', '01DE333333333', '371', -100],
        // The code decides before the account does: firms that are registered for such trade alone have their own.
        ['Kraftstoff GmbH', '01DE666666666', '6022', 30, '306303'],
        ['Software GmbH', '01DE777777777', '205', 20, '306319'],
        ['Hotel am Markt GmbH', '01DE888888888', '625', 1500, '308302'],
        // Exempt where they are taxed: interest, and a course.
        ['Bank AG', '01DE888888889', '666', 700, '308303'],
      ],
      sold: [
        ['Kunde GmbH', '01DE 444 444 444', '707', 69.6],
        ['Kunde GmbH Filiale', '01DE444444444', '707', 0.8],
        ['Auftrag GmbH', '01DE555555555', '704', 60],
        ['Schule GmbH', '01DE888888887', '704', 600, '310306'],
      ],
    }),
  );
  const declaration = await preview(importId);
  // The first supplier's 900 and the uncoded 5 make 905 of goods, while the coded 40 is a service.
  // Purchases of 100 and -100 under one number cancel out and leave no row. The two sales of 69.6
  // and 0.8 are added before rounding: 70.4 gives 70, where rounding each would give 71.
  expect(shown(declaration)).toEqual([
    'A 111111111 905',
    'S 111111111 40',
    'S 222222222 80',
    'A 666666666 30',
    'S 777777777 20',
    'L 444444444 70',
    'P 555555555 60',
  ]);
  // 905 + 40 + 80 + 30 + 20 + 70 + 60 = 1205, in seven rows. The exempt interest, the course and
  // the hotel are in neither figure.
  expect(declaration.rezumat).toMatchObject({ nrOPI: 7, total_baza: 1205 });
});

test('a partner without a VAT number keeps his own sum; only who sells to the firm may lack one', async () => {
  const unnumbered = unionFile({
    bought: [
      ['Bauer Franz', '05DE0001', '371', 100],
      ['Bauer Josef', '05DE0002', '371', 200],
    ],
  });
  const { status, text } = await ask(await made(unnumbered), 'xml');
  expect(status).toBe(200);
  // The first three lines are the XML declaration, root and summary. Both sellers lack a code, so
  // the name has to keep their rows apart, and the code attribute is left out altogether rather
  // than written empty.
  expect(text.split('\n').slice(3, 5)).toEqual([
    '  <operatie tip="A" tara="DE" denO="Bauer Franz" baza="100"/>',
    '  <operatie tip="A" tara="DE" denO="Bauer Josef" baza="200"/>',
  ]);

  // The purchase has a German number whose last digit is wrong, the first sale a partner without a
  // number, and the second sale a valid one. Two of the three partners therefore stand in the way
  // of filing.
  const wrong = unionFile({
    bought: [['Falsch & Sohn GmbH', '01DE294410873', '628', 100]],
    sold: [
      ['Ohne GmbH', '05DE17', '704', 300],
      ['Richtig GmbH', '01DE294410871', '704', 400],
    ],
  });
  const importId = await made(wrong);
  // A job title of blanks counts as missing, like the empty address. The telephone is filled in
  // but too long, so the refusal puts it in a separate sentence.
  const refused = await ask(importId, 'xml', {
    functie_declar: '  ',
    adresa: '',
    telefon: '0712 345 678 / 0722',
  });
  expect([refused.status, JSON.parse(refused.text)]).toEqual([
    409,
    {
      error:
        'Completați la „Date declarant”: „Funcție”, „Adresa”. Scrieți mai scurt la „Date declarant”: „Telefon”. ' +
        'Codul de TVA DE 294410873 al partenerului „Falsch & Sohn GmbH” este greșit. „Ohne GmbH” (DE) nu are cod de TVA. ' +
        'Corectați codurile în programul de contabilitate și importați din nou fișierul SAF-T.',
    },
  ]);
  // The preview and the PDF remain available while the XML is refused. Invoices that cause an
  // obstacle still count in the total: 100 + 300 + 400 = 800. The obstacles are three here because
  // preview sends the declarant's data in full.
  const { piedici, rezumat } = await preview(importId);
  expect([piedici.length, rezumat.total_baza]).toEqual([3, 800]);
  expect((await ask(importId, 'pdf')).status).toBe(200);
});

test('the user says which sales are triangular trade, and no comparison does', async () => {
  const importId = await made(
    unionFile({
      sold: [
        ['Dreieck GmbH', '01DE294410871', '707', 1000, '310304'],
        ['Lager Kft', '01HU24718835', '707', 5000, '310304'],
        ['Kunde GmbH', '01DE318827048', '707', 70, '310301'],
      ],
    }),
  );
  // The two sales under code 310304 are set aside as possible triangular trade; the ordinary one
  // of 70 is declared without asking.
  const { posibilT, ...plain } = await preview(importId);
  expect(shown(plain)).toEqual(['L 318827048 70']);
  expect(posibilT.map(({ denO, baza }) => [denO, baza])).toEqual([
    ['Dreieck GmbH', 1000],
    ['Lager Kft', 5000],
  ]);
  // Choices are keyed by the key that the preview gave the row. Just the first of the two is
  // chosen, so the other stays undeclared.
  const alegeri = { [posibilT[0]?.key ?? '']: 'T' };
  // Without a choice the total is 70; with the first sale chosen it is 70 + 1000 = 1070. In both
  // cases the comparisons must take the books' side to the same figure, although 5000 under the
  // same code is still undeclared.
  for (const [form, total] of [
    [{}, 70],
    [{ alegeri }, 1070],
  ] as const) {
    const { text } = await ask(importId, 'xml', form);
    expect(faultsOf(text)).toEqual([]);
    const { comparatii, d390_data: header = {} } = await compareDeclarationWithSaft(text, importId);
    const [row] = comparatii;
    expect(row).toMatchObject({ valoare_declaratie: total, valoare_saft: total, status: 'ok' });
    // The partner breakdown and the correlation read an upload from the database, so the XML has
    // to be stored before either is asked.
    const id = await stored(text);
    const operations = uploadedOperations(id);
    const compared = { declType: 'D390', row: row as ComparisonCheck, importId, header, operations };
    const { totals } = await partnerBreakdownForRow(compared);
    expect(totals).toMatchObject({ baza_decl: total, baza_saft: total, diff_total_raw: 0 });
    const [sales] = (await correlateD394Saft(id, importId)).comparatie;
    expect(sales).toMatchObject({ d394_baza: total, saft_baza: total });
  }
  // More than the books have under that code is a difference like any other.
  const { text } = await ask(importId, 'xml', { alegeri });
  // Declares 70 + 9000 = 9070. The books hold at most 70 + 1000 + 5000 = 6070, counting both
  // possible triangular sales, so the excess must show as an error.
  const more = await compareDeclarationWithSaft(text.replace('baza="1000"', 'baza="9000"'), importId);
  expect(more.comparatii[0]).toMatchObject({
    valoare_declaratie: 9070,
    valoare_saft: 6070,
    status: 'eroare',
  });

  // With nothing else to declare, an undecided sale leaves no row at all. The refusal has to
  // mention the possible triangular trade, or the user would think there is nothing to file.
  const alone = unionFile({ sold: [['Dreieck GmbH', '01DE294410871', '707', 1000, '310304']] });
  const refused = await ask(await made(alone), 'xml');
  expect([refused.status, refused.text]).toEqual([409, expect.stringContaining('pot fi triunghiulare')]);
});

/** A file as an upload of it is stored. */
async function stored(xml: string): Promise<number> {
  const { lastInsertRowid: id } = await db.run(
    "INSERT INTO d394_imports (user_id, filename, data_import, tip_declaratie) VALUES (?, 'd.xml', '', 'D390')",
    [userId],
  );
  // A random name keeps files of several calls apart in the shared test folder. The import row
  // comes first because the parser attaches what it reads to that row's id.
  const path = join(testFolder, `${randomUUID()}.xml`);
  writeFileSync(path, xml);
  await parseD390(path, id);
  return id;
}

test('of a quarter the month that is declared', async () => {
  const quarter = auditFile({ start_date: '2025-01-01' });
  quarter.customer('Kunde GmbH', { address_country: 'DE', registration_number: '01DE294410871' });
  // The months get 100, 200 and 300, so a total shows at once which month was taken, or whether
  // several were added up.
  for (const month of [1, 2, 3]) {
    quarter.sale({
      customer: 'Kunde GmbH',
      invoice_date: `2025-0${month}-10`,
      lines: [{ account_id: '704', amount: month * 100, tax_code: '310307' }],
    });
  }
  const importId = await made(quarter);
  // With a month in the form that month is declared; with an empty form it is the last one of the
  // period, here March with 300. The file's name has to carry the same month.
  for (const [form, name, total] of [
    [{ luna: 2, an: 2025 }, 'D390_12345674_2025_2.xml', 200],
    [{}, 'D390_12345674_2025_3.xml', 300],
  ] as const) {
    expect((await preview(importId, form)).rezumat.total_baza).toBe(total);
    const { headers, text } = await ask(importId, 'xml', form);
    expect(headers.get('content-disposition')).toContain(`attachment; filename="${name}"`);
    // One row plus its base: 200 gives 201 and 300 gives 301.
    expect(text).toContain(`totalPlata_A="${total + 1}"`);
    const id = await stored(text);
    const { comparatii, d390_data: header = {} } = await compareDeclarationWithSaft(text, importId);
    // The import holds 600 for the quarter, so the comparison has to take from the declaration's
    // header which month of the books to look at.
    const [row] = comparatii;
    expect(row).toMatchObject({ valoare_declaratie: total, valoare_saft: total, status: 'ok' });
    const operations = uploadedOperations(id);
    const compared = { declType: 'D390', row: row as ComparisonCheck, importId, header, operations };
    expect((await partnerBreakdownForRow(compared)).totals).toMatchObject({
      baza_decl: total,
      baza_saft: total,
    });
    const [sales] = (await correlateD394Saft(id, importId)).comparatie;
    expect(sales).toMatchObject({ d394_baza: total, saft_baza: total });
  }
  // There is no month 13, and it must be refused instead of replaced by the default.
  expect(await ask(importId, 'xml', { luna: 13 })).toMatchObject({ status: 409 });
});
