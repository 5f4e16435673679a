/*
 * Tests the comparison of XML tax declarations (D300, D394, D390) with accounting books imported
 * into the database. A test typically builds an audit file, writes a declaration whose figures
 * were worked out by hand, imports the books and checks the resulting rows, where
 * `valoare_declaratie` minus `valoare_saft` gives `diferenta`. A row is `ok`, `info` when the
 * books themselves account for the difference, or `avertisment` or `eroare` otherwise. Tests
 * therefore tend to come in pairs: a right return that must pass, and a wrong one beside it that
 * must still be reported. They share one migrated database, and each comparison names its import
 * by id.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { d300, d390, d394 } from '../../../../test/fixtures/declarations.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { soundFigures, soundFile } from '../../../../test/fixtures/soundBooks/index.ts';
import { smallFiles, type SmallFirm } from '../../../../test/fixtures/soundBooks/small/index.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { generateD394FromSaft } from '../filed/d394Generator.ts';
import { generateD394Xml } from '../filed/d394Xml.ts';
import { compareDeclarationWithSaft, detectDeclarationType } from './declarationComparison.ts';

// The schema has to exist before the first fixture is imported.
beforeAll(migrate);

/**
 * Every call imports the file again, so a test may change its `AuditFile` between two calls and
 * the second comparison sees the change.
 */
const compare = async (declaration: string, file: AuditFile, type?: string) =>
  compareDeclarationWithSaft(declaration, (await importFixture(getDatabase(), file)).importId, type);

/** A return of August 2025, base and VAT by row. */
const returnOf = (rows: Record<string, readonly [base: number, vat: number]>, luna = 8) =>
  d300({
    luna,
    root: Object.fromEntries(
      Object.entries({ 22: [0, 0], ...rows }).flatMap(([row, [base, vat]]) => [
        [`R${row}_1`, base],
        [`R${row}_2`, vat],
      ]),
    ),
  });

// The declared figures are whole lei while the books have bani, so `ok` has to tolerate rounding:
// row 9 declares 2169 of VAT where the books have 2168.57.
test('a VAT return drawn up from sound books agrees with them, row by row', async () => {
  const file = soundFile('trading', '2025-08');
  // By hand from the journal: invoices, the cash register's reports, and the espresso machine from Germany.
  const rows: Parameters<typeof returnOf>[0] = {
    5: [10552, 2216],
    9: [10327, 2169],
    10: [72474, 7972],
    18: [10552, 2216],
    22: [10347, 2173],
    23: [57205, 6293],
  };
  const result = await compare(returnOf(rows), file);
  // Six rows with a base and a VAT amount each give twelve checks.
  expect(result.summary).toEqual({ total: 12, ok: 12, avertismente: 0, erori: 0 });
  // Column 3 is the VAT and column 2 the base. The sum takes the values of the books, not those of
  // the return, so it ties the rows to the independently kept total of the fixture. The limit of
  // 19 leaves out the deductible side, whose rows are numbered from there up.
  const collected = result.comparatii
    .filter(({ d300_rand, coloana }) => Number(d300_rand) < 19 && coloana === 3)
    .reduce((sum, { valoare_saft }) => sum + (valoare_saft ?? 0), 0);
  // Two bani of rounding lie between the lines of an invoice and its whole.
  expect(collected).toBeCloseTo(soundFigures('trading', '2025-08').vat.collected, 1);

  // One cell is raised by 60 lei. The other eleven must stay `ok`, and 2229 - 2168.57 = 60.43
  // counts as a warning and not yet as an error.
  const wrong = await compare(returnOf({ ...rows, 9: [10327, 2229] }), file);
  expect(wrong.comparatii.filter(({ status }) => status !== 'ok')).toEqual([
    {
      verificare:
        'Rând 9 — Livrări de bunuri și prestări de servicii cu cota standard (19% / 21% post 01.08.25) — TVA',
      valoare_declaratie: 2229,
      valoare_saft: 2168.57,
      diferenta: 60.43,
      status: 'avertisment',
      d300_rand: '9',
      d300_element: '9',
      d300_label: 'Livrări de bunuri și prestări de servicii cu cota standard (19% / 21% post 01.08.25)',
      coloana: 3,
      surse_saft: 'vânzări+GLE(4 coduri), note contabile(2 coduri)',
    },
  ]);
});

// Attributes R10 and R23 are left out of the XML, not set to zero. They must be read as 0 and
// still be listed, since the books have amounts for them. Attribute names and printed row numbers
// differ: R23 is shown as row 25, as R22 is shown as row 24.
test('a VAT return without rows that the books have lacks their amounts', async () => {
  const rows = { 5: [10552, 2216], 9: [10327, 2169], 18: [10552, 2216], 22: [10347, 2173] } as const;
  const { comparatii } = await compare(returnOf(rows), soundFile('trading', '2025-08'));
  const wrong = comparatii.filter(({ status }) => status !== 'ok');
  expect(wrong.map((row) => [row.d300_rand, row.valoare_declaratie, row.valoare_saft, row.status])).toEqual([
    ['10', 0, 72_473.95, 'eroare'],
    ['10', 0, 7972.15, 'eroare'],
    ['25', 0, 57_204.9, 'eroare'],
    ['25', 0, 6292.54, 'eroare'],
  ]);
});

// The file already has sales of 5000 with 950 of VAT and purchases of 1500 with 285. The three
// entries have no invoice, so they stay out of `valoare_saft` and can only explain what is left
// over.
test('what the journal has under codes of invoices is named, and informs where it explains the difference', async () => {
  const file = auditFile();
  // Fuel by receipt, customs duty, and a rebate of last year's sales.
  file.post([debit('6022', 200, under('301104', 42)), debit('4426', 42), credit('5311', 242)]);
  // Duty adds 60 to the base and nothing to the VAT, so the purchases row is explained by 200 + 60
  // = 260 in its base but by 42 alone in its VAT.
  file.post([debit('371', 60, under('301104', 0)), credit('446', 60)]);
  file.post([credit('709', -100, under('310309', -19)), credit('4427', -19), credit('4111', 119)]);
  // Reduces each row to its difference, its status and the part of the source text that speaks of
  // the notes. That part is undefined when a row has no such text.
  const rowsOf = async (root: Record<string, number>) =>
    (await compare(d300({ root }), file)).comparatii.map((row) => [
      row.diferenta,
      row.status,
      /note contabile.*/.exec(row.surse_saft ?? '')?.[0],
    ]);
  const known = 'note contabile fără factură, sub aceleași coduri';
  // Each difference equals the sum of the notes under the codes of its row: 4900 - 5000 = -100,
  // 931 - 950 = -19, 1760 - 1500 = 260 and 327 - 285 = 42.
  expect(await rowsOf({ R9_1: 4900, R9_2: 931, R22_1: 1760, R22_2: 327 })).toEqual([
    [-100, 'info', `${known}, suma lor explică diferența`],
    [-19, 'info', `${known}, suma lor explică diferența`],
    [260, 'info', `${known}, suma lor explică diferența`],
    [42, 'info', `${known}, suma lor explică diferența`],
  ]);
  // Index 2 is the base of purchases. 2500 - 1500 = 1000 is not the 260 of the notes, so the notes
  // are still named but no longer said to explain anything, and the row is an error.
  expect((await rowsOf({ R22_1: 2500 }))[2]).toEqual([1000, 'eroare', known]);
});

// The entry books 2047.99 + 1 under the code while the invoice line has 2047.99. The return
// declares 2049, which is 1.01 above the line, so the leu beyond the invoice must be found
// although the declared amount was rounded as well.
test('one leu that the entry of an invoice has beyond it is named, whatever its fractions come to', async () => {
  const line = { account_id: '604', amount: 2047.99, ...under('301104', 389.12) };
  const entry = [
    debit('604', 2047.99, under('301104', 389.12)),
    debit('604', 1, under('301104')),
    debit('4426', 389.12),
    credit('401', 2438.11),
  ];
  const file = emptyBooks();
  file.purchase({ supplier: 'Unu SRL', lines: [line], entry });
  const { comparatii } = await compare(d300({ root: { R22_1: 2049, R22_2: 389 } }), file);
  expect(comparatii.find(({ coloana, d300_rand }) => d300_rand === '24' && coloana === 2)).toMatchObject({
    status: 'info',
    surse_saft: expect.stringContaining('1,00 lei din notele unor facturi'),
  });
});

// Fuel of 1500 has 285 of VAT, half of it deducted. The line and account 4426 show 142.50 and the
// other 142.50 is part of the expense, while the return declares the whole 285.
test.each([
  ['alone', []],
  ['beside the other as an expense', [{ tax_code: '391101', amount: 142.5, tax_amount: 0 }]],
])('the deducted half of the VAT on a company car explains a return with all of it: %s', async (_, rest) => {
  const file = auditFile();
  const fuel = { tax_code: '341101', amount: 1500, tax_amount: 142.5 };
  const lines = [fuel, ...rest].map((line) => ({ account_id: '6022', tax_type: '300', ...line }));
  file.purchase({
    supplier: 'Papetărie SRL',
    lines,
    entry: [debit('6022', 1642.5, under('341101', 142.5)), debit('4426', 142.5), credit('401', 1785)],
  });
  // The base of 3000 is the file's own 1500 and the fuel's 1500, so the argument varies the VAT
  // alone.
  const gradesOf = async (R22_2: number) =>
    (await compare(d300({ root: { R22_1: 3000, R22_2 } }), file)).comparatii
      .filter(({ status }) => status !== 'ok')
      .map(({ coloana, status }) => `${coloana} ${status}`);
  // Written as a second invoice line, the undeducted half gives the base column a difference to
  // explain too, so one more `info` is expected in that case and none in the other.
  const base = rest.map(() => '2 info');
  // The books deduct 285 + 142.50 = 427.50. Declaring 570 differs by 142.50, exactly the other
  // half, and informs; declaring 670 differs by 242.50, which the half does not cover.
  expect(await gradesOf(570)).toEqual([...base, '3 info']);
  expect(await gradesOf(670)).toEqual([...base, '3 eroare']);
});

test('goods that a shop lacks, and duties that an importer pays, explain their rows', async () => {
  const statusesOf = async (
    firm: SmallFirm,
    rows: Parameters<typeof returnOf>[0],
    [file] = smallFiles(firm),
  ) => {
    const { comparatii } = await compare(returnOf(rows, 10), file!);
    // Rows with a `cod_taxa` are about single codes without a certain row in the return, so they
    // are left out here.
    const differing = comparatii.filter(({ status, cod_taxa }) => status !== 'ok' && !cod_taxa);
    // The source text begins with codes in brackets. Splitting at `), ` and taking the second
    // piece keeps the explanation that follows them.
    return differing.map((row) => [
      row.d300_rand,
      row.diferenta,
      row.status,
      row.surse_saft?.split('), ')[1],
    ]);
  };
  // By hand from the journal: the till's reports and the VAT on spoilt goods.
  const shop = { 9: [3599, 756], 10: [39_165, 4308], 22: [4009, 842], 23: [11_055, 1216] } as const;
  const explained = 'suma de sub codul 380006 explică diferența';
  expect(await statusesOf('shop', shop)).toEqual([
    ['9', 214, 'info', explained],
    ['9', 45.15, 'info', explained],
  ]);
  // Of used goods the margin is taxed, 7,865 lei with its VAT.
  const antiques = { 9: [6500, 1365], 22: [2250, 473] } as const;
  const gradesOf = async (rows: Parameters<typeof returnOf>[0]) =>
    (await statusesOf('antiques', rows)).map(([row, , status]) => [row, status].join(' '));
  expect(await gradesOf(antiques)).toEqual(['9 info', '9 info']);
  // Here the margin is declared with its VAT still inside: 6500 x 1.21 = 7865, and 21% of that is
  // 1652. The explanation must fit the net 6500 only, so both cells become errors.
  expect(await gradesOf({ ...antiques, 9: [7865, 1652] })).toEqual(['9 eroare', '9 eroare']);
  const importer = { 1: [16_538, 0], 9: [42_460, 8917], 14: [10_071, 0] } as const;
  // The return has 52,196 and the invoices 46,210.20, a difference of 5985.80 against 5986.00 in
  // the notes. An explanation may thus be off by the rounding to whole lei.
  expect(await statusesOf('importer', { ...importer, 22: [52_196, 10_961] })).toMatchObject([
    ['24', 5985.8, 'info', expect.stringContaining('5.986,00 lei din note contabile')],
    ['24', 1256.86, 'info', expect.stringContaining('suma lor explică')],
  ]);
  // The base now fits the invoices and only the VAT is wrong: 11,704 - 9704.14 = 1999.86. The
  // 1257.06 lei found in the notes are too few, so they are named without excusing the row.
  expect(await statusesOf('importer', { ...importer, 22: [46_210, 11_704] })).toMatchObject([
    ['24', 1999.86, 'eroare', expect.stringContaining('1.257,06 lei')],
  ]);

  // Some book the duties in the entry of the supplier's invoice.
  const [file] = smallFiles('importer');
  const duties = file!.transactions.findIndex(({ description }) =>
    description?.startsWith('Declarație vamală'),
  );
  // The entry is taken out of the journal before its lines are added to the invoice's entry.
  // Leaving it in place would count the duties twice.
  const [entry] = file!.transactions.splice(duties, 1);
  const ofInvoice = file!.transactions.find(({ lines }) =>
    lines.some(({ description }) => /Formosa|FCW/.test(description ?? '')),
  );
  ofInvoice!.lines.push(...entry!.lines);
  const beside =
    'lei din notele unor facturi, peste valoarea lor, sub aceleași coduri, suma lor explică diferența';
  // The same duties have moved from a note of their own to the entry of an invoice. Differences
  // and statuses stay what they were, and only the wording of the source changes.
  expect(await statusesOf('importer', { ...importer, 22: [52_196, 10_961] }, [file!])).toMatchObject([
    ['24', 5985.8, 'info', expect.stringContaining(`5.986,00 ${beside}`)],
    ['24', 1256.86, 'info', expect.stringContaining(beside)],
  ]);
  expect(await statusesOf('importer', { ...importer, 22: [46_210, 11_704] }, [file!])).toMatchObject([
    ['24', 1999.86, 'eroare', expect.stringContaining('1.257,06 lei mai mult')],
  ]);
});

// These amounts stand on 4427 and 4426 with no tax code, so nothing but the accounts themselves
// can show them.
test('VAT that notes have without a tax code explains a right return, and no other', async () => {
  const rowsOf = async (root: Record<string, number>, post: (file: AuditFile) => void) => {
    const file = auditFile();
    post(file);
    const { comparatii } = await compare(d300({ root }), file);
    return comparatii.map(({ d300_rand, diferenta, status }) => [d300_rand, diferenta, status].join(' '));
  };
  // A dealer's margin of 1,000 lei, and what an importer pays at the customs for duties of 500.
  const post = (file: AuditFile) => {
    // No base is booked for the margin, only its VAT of 190. The base of 1000 that the row lacks
    // has to follow from that amount at 19%.
    file.post([debit('707', 190), credit('4427', 190)]);
    file.post([debit('371', 500), credit('446', 500), debit('4426', 95), credit('5121', 95)]);
  };
  // The file's own 5000/950 and 1500/285, with the margin's 1000/190 and the duties' 500/95 added.
  const right = { R9_1: 6000, R9_2: 1140, R22_1: 2000, R22_2: 380 };
  expect(await rowsOf(right, post)).toEqual(['9 1000 info', '9 190 info', '24 500 info', '24 95 info']);
  // Declaring 2000 more instead of 1000 leaves 380 of VAT to explain with only 190 on the account.
  // Without the entries, the right return itself has nothing to support it.
  expect(await rowsOf({ ...right, R9_1: 7000, R9_2: 1330 }, post)).toContain('9 380 eroare');
  expect(await rowsOf(right, () => undefined)).toContain('9 190 eroare');
  // An invoice that was neither posted nor declared.
  const unposted = (file: AuditFile) =>
    file.sale({ customer: 'Ana SRL', lines: [{ account_id: '704', amount: 1000 }], entry: [] });
  // The invoice has VAT that account 4427 never received. The difference is negative, -190, and a
  // missing posting must not serve as an excuse for a missing declaration.
  expect(await rowsOf({}, unposted)).toContain('9 -190 eroare');
});

describe('a till that sells at two rates', () => {
  /** 1.000 lei at 21% and 3.000 at 11%, 100 lei of goods that were sold at 19% come back, one invoice has 500 lei at 21%. */
  const right = { 9: [1500, 315], 10: [3000, 330], 69: [-100, -19] } as const;
  // Builds the books with or without tax codes. `code` yields the extra fields for a sales line at
  // a given rate and `vatCode` those for a line of account 4427, so a test can put codes on
  // either, on both or on neither. The invoice always has its code, which makes its 500/105 the
  // part that can be found without the accounts.
  const soldUnder = (code: (rate: 21 | 11 | 19) => object, vatCode: typeof code = () => ({})) => {
    const file = emptyBooks({ start_date: '2025-10-01' });
    file.sale({
      customer: 'Ana SRL',
      lines: [{ account_id: '707', amount: 500, tax_code: '310344', tax_amount: 105 }],
    });
    // One entry holds both rates and nothing links a VAT line to its sales line. Only the amounts
    // tell them apart: 210 is 21% of 1000 and 330 is 11% of 3000.
    file.post([
      ...[debit('5311', 4540), credit('707', 1000, code(21)), credit('707', 3000, code(11))],
      ...[credit('4427', 210, vatCode(21)), credit('4427', 330, vatCode(11))],
    ]);
    file.post([debit('707', 100, code(19)), debit('4427', 19, vatCode(19)), credit('5311', 119)]);
    return file;
  };
  const codes = { 21: under('380305', 210), 11: under('380306', 330), 19: under('380301', 19) };
  // Lists the cells that are neither `ok` nor `info` as row/column, so `9/3` is the VAT of row 9.
  // An empty list means that the return is accepted.
  const told = async (rows: Parameters<typeof returnOf>[0], file: AuditFile) =>
    (await compare(returnOf(rows, 10), file)).comparatii.flatMap(({ d300_rand, coloana, status }) =>
      ['ok', 'info'].includes(status) ? [] : [`${d300_rand}/${coloana}`],
    );

  test.each([
    ['without tax codes', () => soldUnder(() => ({}))],
    ['with codes on the sales', () => soldUnder((rate) => codes[rate])],
    [
      'with codes on the VAT alone',
      () =>
        soldUnder(
          () => ({}),
          (rate) => codes[rate],
        ),
    ],
  ])('%s has its return right, and hears of a wrong one', async (_name, file) => {
    // The wrong returns are the two rates exchanged, everything put in row 9, and 1000 lei missing
    // from row 10. The second keeps the total VAT of both rows, 315 + 330 = 645, so comparing
    // totals would not expose it. `arrayContaining` lets further cells be told as well.
    expect(await told(right, file())).toEqual([]);
    for (const [wrong, rows] of [
      [{ 9: right[10], 10: right[9] }, ['9/2', '9/3', '10/2', '10/3']],
      [{ 9: [4500, 645], 10: [0, 0] }, ['9/2', '9/3']],
      [{ 10: [2000, 220] }, ['10/2', '10/3']],
    ] as const) {
      expect(await told({ ...right, ...wrong }, file())).toEqual(expect.arrayContaining([...rows]));
    }
  });

  // Sales at 21% are 200 and returns 300, so the row is negative: -100 with -21 of VAT. The return
  // of goods is booked once by swapping debit and credit and once by negative amounts, and both
  // must read alike.
  test.each([
    ['on the other side', [debit('707', 300), debit('4427', 63), credit('5311', 363)]],
    ['in red', [debit('5311', -363), credit('707', -300), credit('4427', -63)]],
  ])('may give back more at one rate than it sold, %s', async (_name, returned) => {
    const file = emptyBooks({ start_date: '2025-10-01' });
    file.post([
      ...[debit('5311', 3572), credit('707', 200), credit('707', 3000)],
      ...[credit('4427', 42), credit('4427', 330)],
    ]);
    file.post(returned);
    expect(await told({ 9: [-100, -21], 10: [3000, 330] }, file)).toEqual([]);
    // The sign matters, and so does the limit: neither +100 nor -400 can be drawn from 200 sold
    // and 300 returned.
    expect(await told({ 9: [100, 21], 10: [3000, 330] }, file)).toContain('9/2');
    expect(await told({ 9: [-400, -84], 10: [3000, 330] }, file)).toContain('9/2');
    // Neither posted nor declared: a credit note is no return at the till.
    const customer = 'Ana SRL';
    const sale = { account_id: '704', tax_code: '310344' };
    file.sale({ customer, lines: [{ ...sale, amount: 1000, tax_amount: 210 }], entry: [] });
    file.sale({ customer, lines: [{ ...sale, amount: -1000, tax_amount: -210 }] });
    // The invoice and its credit note cancel out, so the right base is still -100. Declaring -1100
    // takes the credit note and leaves out the sale. Accepting it would mean reading the posted
    // credit note as goods brought back to the till.
    expect(await told({ 9: [-1100, -231], 10: [3000, 330] }, file)).toContain('9/2');
  });

  // The entry of Bob's invoice, which two of the cases below post a second time after reversing
  // it.
  const inInvoice = [debit('4111', 6050), credit('704', 5000), credit('4427', 1050)];
  // Each entry puts negative amounts or the opposite side on accounts of sales, VAT or discounts,
  // as a return of goods does, yet nothing came back. The first two empty the till's accounts
  // exactly: 200 + 3000 = 3200 and 42 + 330 = 372. The last two cancel an invoice and book it
  // again, for a net of zero.
  test.each([
    ['accounts that are closed in red', [credit('707', -3200), credit('121', 3200)]],
    ['VAT that is settled in red', [credit('4427', -372), credit('4423', 372)]],
    ['discounts', [debit('709', 1500), credit('4111', 1500)]],
    [
      'an invoice that is reversed in red and written again',
      [...[debit('4111', -6050), credit('704', -5000), credit('4427', -1050)], ...inInvoice],
    ],
    [
      'an invoice that is reversed on the other side and written again',
      [...[credit('4111', 6050), debit('704', 5000), debit('4427', 1050)], ...inInvoice],
    ],
  ])('is given nothing back by %s: a sale that nobody declared is told', async (_name, entry) => {
    const file = emptyBooks({ start_date: '2025-10-01' });
    file.post([
      ...[debit('5311', 3572), credit('707', 200), credit('707', 3000)],
      ...[credit('4427', 42), credit('4427', 330)],
    ]);
    const sale = { account_id: '704', tax_code: '310344' };
    file.sale({
      customer: 'Bob SRL',
      lines: [{ ...sale, amount: 5000, tax_amount: 1050 }],
      entry: inInvoice,
    });
    file.post(entry);
    // The till's 200/42 and the invoice's 5000/1050 make 5200/1092. The same return must fail once
    // a further sale of 1000 is neither posted nor declared, so none of these entries may be used
    // to excuse that amount.
    expect(await told({ 9: [5200, 1092], 10: [3000, 330] }, file)).toEqual([]);
    file.sale({ customer: 'Ana SRL', lines: [{ ...sale, amount: 1000, tax_amount: 210 }], entry: [] });
    expect(await told({ 9: [5200, 1092], 10: [3000, 330] }, file)).toContain('9/2');
  });

  // The account has 210 + 330 - 19 = 521 lei without a code. The invoice's 105 are found by their
  // code and are not part of it.
  test('hears which rows its VAT without a code explains, and how much it is where it does not', async () => {
    const sourceOf10 = async (rows: Parameters<typeof returnOf>[0]) => {
      const { comparatii } = await compare(
        returnOf(rows, 10),
        soldUnder(() => ({})),
      );
      return comparatii.find(({ d300_rand }) => d300_rand === '10')?.surse_saft;
    };
    const more = 'contul 4427 are cu 521,00 lei mai mult decât s-a găsit după coduri';
    expect(await sourceOf10(right)).toBe(`${more}, ceea ce explică rândurile 9, 9.1 și 10`);
    // The amount is named in either case. The rows that it explains are listed only while the
    // return as a whole fits it, which a row 10 of 2000/220 no longer does.
    expect(await sourceOf10({ ...right, 10: [2000, 220] })).toBe(more);
  });
});

// Both cases book the same money: 1000 for the fuel, 105 of VAT added to the expense and 105
// deducted. The return declares the full 210, so 105 of it cannot be found on account 4426.
test.each([
  [
    'on an invoice that shows the deducted half',
    (file: AuditFile) => {
      const lines = [{ account_id: '6022', amount: 1000, ...under('341104', 105) }];
      const entry = [debit('6022', 1105, under('341104', 105)), debit('4426', 105), credit('401', 1210)];
      file.purchase({ supplier: 'Petrol Olt SA', lines, entry });
    },
  ],
  [
    'on a receipt without a tax code',
    (file: AuditFile) =>
      file.post([debit('6022', 1000), debit('6022', 105), debit('4426', 105), credit('5311', 1210)]),
  ],
])('fuel of a company car %s is no fault beside other receipts without a code', async (_name, buyFuel) => {
  // The other purchases are 800 + 200 = 1000 at 11%, with 88 + 22 = 110 of VAT, and 200/22 of that
  // has no code. The half deduction has to be recognised although this receipt also leaves VAT
  // without a code.
  const file = emptyBooks({ start_date: '2025-10-01' });
  file.purchase({
    supplier: 'Angro SRL',
    lines: [{ account_id: '371', amount: 800, tax_code: '301105', tax_amount: 88 }],
  });
  file.post([debit('604', 200), debit('4426', 22), credit('5311', 222)]);
  buyFuel(file);
  const { importId } = await importFixture(getDatabase(), file);
  // Counts errors alone, so rows may still warn or inform. Row 9 is set to zero because these
  // books have no sales.
  const errorsOf = async (fuel: readonly [number, number]) =>
    (await compareDeclarationWithSaft(returnOf({ 9: [0, 0], 22: fuel, 23: [1000, 110] }, 10), importId))
      .summary.erori;
  expect(await errorsOf([1000, 210])).toBe(0);
  expect(await errorsOf([1500, 315])).toBeGreaterThan(0);
});

/**
 * The fields that put a line under a tax code. As a const it cannot be read before this line has
 * run: functions and test callbacks further up may use it because they are called later, but a
 * table built at the top level above it could not.
 */
const under = (tax_code: string, tax_amount = 0) => ({ tax_type: '300', tax_code, tax_amount });

/** What a return of October 2025 differs by, where it does. */
async function differences(root: Record<string, number>, write: (file: AuditFile) => void) {
  // The books start empty and `noRows` sets the usual rows to zero, so only what `root` and
  // `write` add can differ. Everything that is not `ok` is listed, `info` included, which makes
  // this stricter than a count of errors. A line without a row number is named by its tax code.
  const file = emptyBooks({ start_date: '2025-10-01' });
  write(file);
  const { comparatii } = await compare(d300({ luna: 10, root: { ...noRows, ...root } }), file);
  return comparatii.flatMap(({ d300_rand, coloana, cod_taxa, diferenta, status }) =>
    status === 'ok' ? [] : [[d300_rand ?? cod_taxa, coloana === 2 ? 'bază' : 'TVA', diferenta].join(' ')],
  );
}
const noRows = { R9_1: 0, R9_2: 0, R22_1: 0, R22_2: 0 };

// The rates are 21, 19 and 9 per cent, the last two from before August 2025. Without usable codes,
// the rate has to come from the amounts, as in -38 / -200 = 19%.
test.each([
  ['corrections of earlier rates stand in rows of their own', true],
  ['VAT without a tax code stands in the row of the rate that it shows', false],
])('%s', async (_name, hasCodes) => {
  const write = (file: AuditFile) => {
    const line = (amount: number, code: string, rate: number) => {
      const tax_code = hasCodes ? code : '000000';
      return { lines: [{ account_id: '704', amount, tax_code, tax_amount: (amount * rate) / 100 }] };
    };
    file.sale({ customer: 'Ana SRL', ...line(1000, '310344', 21) });
    file.sale({ customer: 'Ana SRL', ...line(-200, '310309', 19) });
    file.purchase({ supplier: 'Bob SRL', ...line(-300, '301101', 19) });
    // Reverse charge: the supplier is credited with the base alone, while the VAT of -36 stands on
    // both 4426 and 4427. It therefore belongs in a row of each side, R72 and R76.
    const entry = [debit('704', -400), debit('4426', -36), credit('4427', -36), credit('401', -400)];
    file.purchase({ supplier: 'Bob SRL', ...line(-400, '300902', 9), entry });
  };
  const [sold, bought] = [
    { R9_1: 1000, R9_2: 210, R69_1: -200, R69_2: -38 },
    { R74_1: -300, R74_2: -57 },
  ];
  const reversed = { R72_1: -400, R72_2: -36, R76_1: -400, R76_2: -36 };
  expect(await differences({ ...sold, ...bought, ...reversed }, write)).toEqual([]);
  // With the sign of one cell turned, the difference is 38 - (-38) = 76, and no other row may be
  // drawn into it.
  expect(await differences({ ...sold, ...bought, ...reversed, R69_2: 38 }, write)).toEqual(['9.1 TVA 76']);
});

// The tax code stands on a different line of the entry from case to case, and sometimes without a
// tax amount. The sign must come from how the VAT account moves: crediting 4426 lessens the
// deduction, debiting 4426 raises it and debiting 4427 lessens the VAT collected. Two of the
// bankruptcy entries have only the 1500 of VAT, so their base of 7895 has to be worked out from
// it, 1500 / 0.19 being about 7894.74.
test.each<{ name: string; row: Record<string, number>; entry: Parameters<AuditFile['post']>[0] }>([
  {
    name: 'by the pro rata, on the expense',
    row: { R31_2: -1500 },
    entry: [debit('635', 1500, under('307311', 1500)), credit('4426', 1500)],
  },
  {
    name: 'by the pro rata, on the account of VAT',
    row: { R31_2: -1500 },
    entry: [debit('635', 1500), credit('4426', 1500, under('307329'))],
  },
  {
    name: 'upwards',
    row: { R31_2: 1500 },
    entry: [debit('4426', 1500), credit('7588', 1500, under('307302', 1500))],
  },
  {
    name: 'as a customer is bankrupt, on the loss',
    row: { R16_1: -7895, R16_2: -1500 },
    entry: [debit('654', 7895, under('310317', 1500)), debit('4427', 1500), credit('4111', 9395)],
  },
  {
    name: 'as a customer is bankrupt, on the account of VAT',
    row: { R16_1: -7895, R16_2: -1500 },
    entry: [debit('4427', 1500, under('310317')), credit('4111', 1500)],
  },
  {
    name: 'as a customer is bankrupt, on his account',
    row: { R16_1: -7895, R16_2: -1500 },
    entry: [debit('4427', 1500), credit('4111', 1500, under('310317', 1500))],
  },
])('VAT that an entry adjusts has its sign in the return: $name', async ({ row, entry }) => {
  const post = (file: AuditFile) => void file.post(entry);
  expect(await differences(row, post)).toEqual([]);
  // Turning every sign must make every cell differ, which proves that the comparison does not look
  // at absolute amounts.
  const opposite = Object.fromEntries(Object.entries(row).map(([name, amount]) => [name, -amount]));
  expect(await differences(opposite, post)).toHaveLength(Object.keys(row).length);
});

// Code 308301 has a base of 1000, but its row R43 takes only the VAT of 80. Purchases under the
// other two codes add up in R26, 500 + 300 = 800, and the 300 appears once more in the row below
// it.
test('rows without a base are compared by their VAT, and exempt purchases contain those from the Union', async () => {
  const write = (file: AuditFile) => {
    const buy = (amount: number, tax_code: string, tax_amount = 0) =>
      file.purchase({ supplier: 'Ion Lup', lines: [{ account_id: '371', amount, tax_code, tax_amount }] });
    buy(1000, '308301', 80);
    buy(500, '308302');
    buy(300, '308303');
  };
  const right = { R43_2: 80, R26_1: 800, R26_1_1: 300 };
  expect(await differences(right, write)).toEqual([]);
  // Declaring the base-like 800 as VAT gives 800 - 80 = 720, and leaving the 300 out of the
  // containing row gives 500 - 800 = -300.
  expect(await differences({ ...right, R43_2: 800, R26_1: 500 }, write)).toEqual([
    '30 bază -300',
    '28 TVA 720',
  ]);
});

// The sale carries 190 of foreign VAT under a code whose rate in the tax table is 0. The second
// account is a subaccount of 4427, so its number alone must not make the amount domestic VAT.
test("another state's VAT is no part of the return, on whatever account it stands", async () => {
  const sellAbroad = (account: string) => (file: AuditFile) => {
    const tax = under('310340', 190);
    file.taxes.push({ ...file.taxes[1]!, tax_code: '310340', tax_percentage: 0 });
    file.sale({
      customer: 'Anke Vogt',
      lines: [{ account_id: '707', amount: 1000, ...tax }],
      entry: [debit('4111', 1190), credit('707', 1000, tax), credit(account, 190)],
    });
  };
  for (const account of ['446', '4427.DE']) {
    // A return that leaves the sale out agrees, and one that declares it differs by the full base
    // and the full VAT.
    expect(await differences({}, sellAbroad(account))).toEqual([]);
    expect(await differences({ R9_1: 1000, R9_2: 190 }, sellAbroad(account))).toEqual([
      '9 bază 1000',
      '9 TVA 190',
    ]);
  }
});

// The import covers January to March with equal figures for every month, 5000 of sales and 1500 of
// purchases. The figures thus reveal which months a declaration was set beside: one month or three
// times as much.
test('of an import of several months a declaration is set beside those that it covers', async () => {
  const quarter = auditFile({ start_date: '2025-01-01' });
  const { importId } = await importFixture(getDatabase(), quarter);
  const threefold = { R9_1: 15_000, R9_2: 2850, R22_1: 4500, R22_2: 855 };
  const gradesOf = async (xml: string) => (await compareDeclarationWithSaft(xml, importId)).summary;
  const allWell = { avertismente: 0, erori: 0 };
  // The first and third returns name their period, L for a month and T for a quarter. The other
  // two name none here: January must match the figures of one month, and the threefold return
  // those of the whole quarter.
  for (const declaration of [
    d300({ luna: 2, root: { tip_decont: 'L' } }),
    d300({ luna: 1 }),
    d300({ root: { ...threefold, tip_decont: 'T' } }),
    // Most small firms file by quarter.
    d300({ root: threefold }),
  ]) {
    expect(await gradesOf(declaration)).toMatchObject({ total: 4, ...allWell });
  }
  // The figures of a quarter in a return marked as monthly are wrong in all four cells, so the
  // declared period outweighs what the amounts would suggest.
  expect(await gradesOf(d300({ root: { ...threefold, tip_decont: 'L' } }))).toMatchObject({ erori: 4 });
  for (const form of [{ luna: 2, tip_D394: 'L' }, { luna: 3, tip_D394: 'L' }, {}]) {
    // The declaration is generated from the same import, so both sides must choose the same
    // months: 5000 of sales where a month was asked for and 15,000 where it was not.
    const declaration = await generateD394FromSaft(importId, form);
    expect(declaration.totals.totalBazaL).toBe('luna' in form ? 5000 : 15_000);
    const declarant = { caen: '4711', adresa: 'Cluj', telefon: '0264123456', denR: 'Ana Pop' };
    const xml = generateD394Xml(declaration, { ...form, ...declarant });
    expect(await gradesOf(xml)).toMatchObject({ total: 4, ...allWell });
    // Only the letter of the period is changed, with all amounts kept. Month and quarter then
    // change places, and every cell must be an error.
    const asOther = xml.replace(/tip_D394="."/, `tip_D394="${'luna' in form ? 'T' : 'L'}"`);
    expect((await gradesOf(asOther)).erori).toBe(4);
  }
});

// The return declares zero purchases, so the row differs by its full amount and would be an error
// if it were judged. It informs when there are purchases on cash VAT or when the firm itself has
// tax type 100040; codes that merely appear in the tax table are no reason.
test('a row with purchases on cash VAT informs, one whose cash codes are only listed is judged', async () => {
  const statusOf = async (company: 'trading' | 'services', company_tax_type = '100010') => {
    const file = soundFile(company, '2025-08');
    Object.assign(file.header, { company_tax_type });
    const { comparatii } = await compare(returnOf({ 22: [0, 0] }), file);
    const [row] = comparatii.filter(({ d300_element }) => d300_element === '22');
    return [row?.status, /\(informativ — TVA la încasare\)$/.test(row?.verificare ?? '')];
  };
  expect(await statusOf('services')).toEqual(['info', true]);
  expect(await statusOf('trading')).toEqual(['eroare', false]);
  expect(await statusOf('trading', '100040')).toEqual(['info', true]);
});

// 1000 - 100 - 200 = 700, with 133 of VAT. The 50 lei under 301301 are not added, but they turn
// the row into `info`.
test('beside purchases on cash VAT, credit notes lessen the others, and settling the VAT does not', async () => {
  const file = emptyBooks();
  const buy = (amount: number, tax_code: string, isCredited = false) => {
    const vat = amount * 0.19;
    const code = { tax_type: '300', tax_code };
    // A credit note comes in two forms: negative amounts on the usual sides, or positive ones on
    // the opposite sides. For -200 the second form debits the supplier with 238 and credits 628
    // with 200 and 4426 with 38.
    file.purchase({
      supplier: 'Ana SRL',
      lines: [{ account_id: '628', amount, tax_amount: vat, tax_code }],
      entry: isCredited
        ? [debit('401', -amount - vat), credit('628', -amount, code), credit('4426', -vat, code)]
        : [debit('628', amount, code), debit('4426', vat, code), credit('401', amount + vat)],
    });
  };
  buy(1000, '301101');
  buy(-100, '301101');
  buy(-200, '301101', true);
  buy(50, '301301');
  const code = { tax_type: '300', tax_code: '301101' };
  // Settling the month's VAT also credits 4426 under the purchase code, just as a credit note
  // does. Taken for one, it would bring the VAT of the row down from 133 to 0.
  file.post([debit('4423', 133), credit('4426', 133, code)]);
  const { comparatii } = await compare(returnOf({ 9: [0, 0], 22: [700, 133] }, 3), file);
  expect(comparatii.map(({ valoare_saft, status }) => [valoare_saft, status])).toEqual([
    [700, 'info'],
    [133, 'info'],
  ]);
});

// Sixty codes, 399900 to 399959, have 10 lei each. Fifty get lines of their own and one closing
// line holds the other ten, 10 x 10 = 100 lei, so a file full of unknown codes cannot flood the
// result.
test('of codes that a file made up, fifty are named and the others counted', async () => {
  const file = emptyBooks();
  const lines = Array.from({ length: 60 }, (_none, place) => ({
    account_id: '704',
    amount: 10,
    tax_amount: 0,
    tax_code: String(399_900 + place),
  }));
  file.sale({ customer: 'Ana SRL', lines });
  const { comparatii } = await compare(returnOf({ 9: [0, 0] }, 3), file);
  const uncertain = comparatii.filter(({ cod_taxa }) => cod_taxa);
  expect(uncertain).toHaveLength(51);
  expect(uncertain.at(-1)).toMatchObject({
    verificare: '… și încă 10 coduri de taxă fără rând sigur în decont',
    valoare_saft: 100,
    status: 'info',
  });
});

// The mark `D` puts a sales line on the debit side, so its positive 100 is subtracted: 1000 - 100
// = 900, and 190 - 19 = 171.
test('a reversed sale reduces its row, and a code without a certain row is named', async () => {
  const file = emptyBooks();
  const lines = (amount: number, tax_code: string, mark?: string) => [
    { account_id: '704', amount, tax_amount: amount * 0.19, tax_code, debit_credit_indicator: mark },
  ];
  file.sale({ customer: 'Ana SRL', lines: lines(1000, '310309') });
  file.sale({ customer: 'Ana SRL', lines: lines(100, '310309', 'D') });
  file.sale({ customer: 'Ana SRL', lines: lines(50, '310357') });
  // This posting of 7 lei must add no line of its own: the expected list is complete with three.
  file.post([debit('5311', 7, { tax_type: '300', tax_code: '380200', tax_amount: 7 })]);
  const { comparatii } = await compare(returnOf({ 9: [900, 171] }, 3), file);
  expect(comparatii.map(({ valoare_saft, status, cod_taxa }) => [valoare_saft, status, cod_taxa])).toEqual([
    [900, 'ok', undefined],
    [171, 'ok', undefined],
    [50, 'info', '310357'],
  ]);
});

const operations = [
  { tip: 'L', cota: 21, baza: 37_750, tva: 7928 },
  { tip: 'A', cota: 21, baza: 3600, tva: 756 },
  { tip: 'AI', cota: 21, baza: 3500, tva: 735 },
  { tip: 'C', cota: 21, baza: 24_600, tva: 5166 },
  { tip: 'L', cota: 5, baza: 999, tva: 50 },
];

// 33,000 different codes, from 399999 down to 367000. Binding one value for each in a single query
// would pass the limit of the database, so the test asks only that the comparison returns without
// an error.
test('a journal may have more tax codes than a statement takes values', async () => {
  const file = emptyBooks();
  const codes = Array.from({ length: 33_000 }, (_none, place) => String(399_999 - place));
  file.post([...codes.map((tax_code) => debit('607', 1, { tax_code })), credit('5121', codes.length)]);
  expect(await compare(d300(), file)).not.toHaveProperty('error');
});

test('a D394 agrees with sound books, reverse charge apart', async () => {
  const file = soundFile('services', '2025-08');
  const result = await compare(d394({ luna: 8, operations }), file);
  expect(result).toMatchObject({
    tip: 'D394',
    d394_data: { luna: '8', total_plata: '7735' },
    saft_cui: '57618731',
    saft_perioada: '8/2025 - 8/2025',
    company_on_cash_vat: false,
    summary: { total: 6, ok: 6 },
  });

  // Relabelling AI as A moves 3500 and its VAT of 735 from one kind of purchase to the other. A
  // then has 3500 too much and AI lacks as much, which shows that the kinds are not netted against
  // each other.
  const changed = operations.map((one) => (one.tip === 'AI' ? { ...one, tip: 'A' } : one));
  const wrong = await compare(d394({ luna: 8, operations: changed }), file);
  expect(wrong.comparatii.slice(2).map((row) => [row.verificare, row.diferenta, row.status])).toEqual([
    ['Achiziții (A, fără TVA la încasare) cota 21% — Bază', 3500, 'eroare'],
    ['Achiziții (A, fără TVA la încasare) cota 21% — TVA', 735, 'eroare'],
    ['Achiziții (AI, cu TVA la încasare) cota 21% — Bază', -3500, 'eroare'],
    ['Achiziții (AI, cu TVA la încasare) cota 21% — TVA', -735, 'eroare'],
  ]);

  // A firm on cash VAT itself may declare them either way.
  file.header.company_tax_type = ' 100040 ';
  // For a firm on cash VAT the two kinds are compared as one, so the four purchase checks become
  // two and the total drops from six to four. The spaces around the tax type must not prevent it
  // from being recognised.
  expect((await compare(d394({ luna: 8, operations: changed }), file)).summary).toMatchObject({
    total: 4,
    ok: 4,
  });
});

// Sixteen invoices of 100.15 make 1602.40 and are declared as sixteen times 100. The description
// of the goods mentions VAT, and the line must still count as goods and not as a line of tax.
test('whole lei leave no difference in a D394, nor do goods whose text speaks of VAT', async () => {
  const file = emptyBooks();
  const customers = Array.from({ length: 16 }, (_, i) => `Client ${i} SRL`);
  for (const customer of customers) {
    const line = { account_id: '707', amount: 100.15, tax_amount: 19.03, description: 'Marfă, TVA 19%' };
    file.sale({ customer, lines: [line] });
  }
  const declared = customers.map(() => ({ tip: 'L', cota: 19, baza: 100, tva: 19 }));
  const rowsOf = async (operations: Record<string, string | number>[]) =>
    (await compare(d394({ operations }), file)).comparatii.map(({ valoare_saft, diferenta, status }) => [
      valoare_saft,
      diferenta,
      status,
    ]);
  expect(await rowsOf(declared)).toEqual([
    [1602.4, -2.4, 'ok'],
    [304.48, -0.48, 'ok'],
  ]);
  // The same sum in a single operation can have been rounded only once, so -2.40 now earns a
  // warning. The tolerance grows with the number of operations; the VAT, only 0.48 off, passes
  // either way.
  expect(await rowsOf([{ tip: 'L', cota: 19, baza: 1600, tva: 304 }])).toMatchObject([
    [1602.4, -2.4, 'avertisment'],
    [304.48, -0.48, 'ok'],
  ]);
});

// Of the purchases only the last, 500 with 95 of VAT, belongs in the form, so a single pair of
// checks is expected while the declaration names nobody from abroad.
test('a D394 has no imports and no farmers, and of partners abroad those whom it names', async () => {
  const file = emptyBooks();
  const sample = file.taxes[1]!;
  // The codes are added to the tax table of the file so that the purchases below have a known
  // rate.
  for (const [tax_code, tax_percentage] of [
    ['301204', 19],
    ['300104', 19],
    ['308301', 8],
  ] as const) {
    file.taxes.push({ ...sample, tax_code, tax_percentage });
  }
  const buy = (supplier: string, tax_code: string, amount: number) =>
    file.purchase({ supplier, lines: [{ account_id: '371', amount, tax_code }] });
  // The customs office, and a supplier from the Union whom somebody entered without his country.
  buy('Biroul Vamal Constanța', '301204', 8000);
  buy('Holz GmbH', '300104', 2500);
  buy('Ion Lup', '308301', 700);
  buy('Papetărie SRL', '301104', 500);
  const guest = file.customer('Gast GmbH', { address_country: 'DE', tax_registration_number: 'DE129273398' });
  file.sale({ customer: guest.name, lines: [{ account_id: '704', amount: 300 }] });
  const purchase = { tip: 'A', cota: 19, baza: 500, tva: 95 };
  const stay = { tip: 'L', cota: 19, tip_partener: 3, cuiP: '129273398', baza: 300, tva: 57 };
  // The German customer's sale enters the comparison only with a declaration that names him. His
  // number is declared without the country prefix that the books have, and the two must still be
  // matched.
  for (const [operations, total] of [
    [[purchase], 2],
    [[purchase, stay], 4],
  ] as const) {
    expect((await compare(d394({ operations: [...operations] }), file)).summary).toMatchObject({
      total,
      ok: total,
    });
  }
});

// The root uses `cui_piF` and `an_r` in place of `cui` and `an`, and a capital letter in its name.
// Year and company number must be read all the same.
test('a D390 agrees with sound books, whatever the case of its root', async () => {
  const declaration = d390({
    luna: 8,
    root: { cui: undefined, cui_piF: '57618731', an: undefined, an_r: 2025 },
    operations: [
      { tip: 'S', tara: 'IE', codO: '3884610QH', baza: 1572 },
      { tip: 'P', tara: 'AT', codO: 'U77192547', baza: 0, valoare: 24_335 },
    ],
  });
  const result = await compare(
    declaration.replaceAll('declaratie390', 'Declaratie390'),
    soundFile('services', '2025-08'),
  );
  expect(result.d390_data).toMatchObject({ cui: '57618731', luna: '8', an: '2025' });
  // Goods have a `baza` of 0 and their amount in `valoare`, so the declared 24,335 must come from
  // there. The last line compares the number of partners and only informs.
  expect(result.comparatii.map((row) => [row.valoare_declaratie, row.valoare_saft, row.status])).toEqual([
    [1572, 1572, 'ok'],
    [24_335, 24_335, 'ok'],
    [2, 2, 'info'],
  ]);
});

// With the purchases and sales of the fixture removed, the credit note is all there is. Its
// negative total must not pass for an absence of data: -500 against -700 is an error, and one
// partner is counted on each side.
test('a D390 of credit notes alone is compared, and counts suppliers without a code', async () => {
  const file = auditFile();
  [file.purchases, file.sales] = [[], []];
  file.supplier('Liten SIA', { address_country: 'LV', registration_number: '05LV00001' });
  file.purchase({ supplier: 'Liten SIA', lines: [{ account_id: '628', amount: -700, tax_code: '300701' }] });
  const declared = d390({ operations: [{ tip: 'S', tara: 'LV', codO: '', denO: 'Liten SIA', baza: -500 }] });
  const { comparatii } = await compare(declared, file);
  expect(comparatii.map((row) => [row.valoare_declaratie, row.valoare_saft, row.status])).toEqual([
    [-500, -700, 'eroare'],
    [1, 1, 'info'],
  ]);
});

test('the root tells the type, and what cannot be compared comes back as a result', async () => {
  // The company name contains a word for a tax return, so detection must go by the root element
  // and not by text found anywhere in the XML.
  expect([d300(), d394({ den: 'Un decont SRL' }), d390(), '<a/>'].map(detectDeclarationType)).toEqual([
    'D300',
    'D394',
    'D390',
    null,
  ]);
  // An unknown root without a given type is the one case here that rejects. The failures below
  // resolve to a result whose `error` and single `info` line carry the message, with a total of 0.
  await expect(compareDeclarationWithSaft('<a/>', 1)).rejects.toThrow('Nu s-a putut detecta tipul');
  // A given type is checked against the root in both directions, and it is case-sensitive: `d394`
  // is an unsupported type even for a real D394.
  for (const [xml, type, message] of [
    [d300(), 'D394', 'Fișierul este o declarație D300, nu o declarație D394.'],
    [d394(), 'D300', 'Fișierul este o declarație D394, nu o declarație D300.'],
    [d394(), 'd394', 'Tip declarație nesuportat: d394'],
  ] as const) {
    expect(await compare(xml, emptyBooks(), type)).toMatchObject({
      error: `Eroare la comparare: ${message}`,
      comparatii: [
        { verificare: 'Eroare internă', status: 'info', detalii: `Eroare la comparare: ${message}` },
      ],
      summary: { total: 0 },
    });
  }
  // An import id that is not in the database.
  expect((await compareDeclarationWithSaft(d300(), 2 ** 30)).error).toContain('înlocuită sau ștearsă');

  const { importId } = await importFixture(getDatabase(), emptyBooks());
  // Renaming a column imitates a database whose structure does not fit the queries. The import is
  // made first, and `finally` restores the name even if the comparison throws, because the tests
  // share the database.
  await getDatabase().run('ALTER TABLE tax_table RENAME COLUMN tax_percentage TO rate');
  const { error } = await compareDeclarationWithSaft(d394(), importId).finally(() =>
    getDatabase().run('ALTER TABLE tax_table RENAME COLUMN rate TO tax_percentage'),
  );
  expect(error).toMatch(
    /^Eroare structură bază de date — coloana inexistentă: .*tax_percentage.* Reimportați/,
  );
});

describe('a large declaration', () => {
  // A block of 360 operations, each with a base of 1 and VAT of 0.21, from which the generator
  // builds texts of any length without holding them whole.
  const piece =
    '<op1 tip="L" tip_partener="1" cota="21" cuiP="12345674" denP="Client" baza="1" tva="0.21"/>\n'.repeat(
      360,
    );
  /** Endless, unless it is told how many pieces there are. */
  async function* written(root: string, pieces = Infinity, onEnd = () => {}) {
    yield `<${root} cui="12345674" luna="8" an="2025">`;
    for (let written = 0; written < pieces; written += 1) yield `${piece}<!--${written}-->`;
    onEnd();
    yield `</${root}>`;
  }

  // Measures memory while the document is still open: the callback runs once the reader asks for
  // more after the last piece, before the closing tag is handed over.
  test('is added up while it is read, and none of it is kept', async () => {
    const { importId } = await importFixture(getDatabase(), emptyBooks());
    // The flag makes `gc` available only in contexts created after it is set, so the function is
    // fetched from a new one.
    setFlagsFromString('--expose-gc');
    const collect = runInNewContext('gc') as () => void;
    // Collects garbage before measuring, so that the figure counts what is still referenced and
    // not what merely awaits collection.
    const held = () => (collect(), process.memoryUsage().heapUsed);
    const before = held();
    let added = 0;
    const declaration = written('declaratie394', 1000, () => (added = held() - before));
    const { comparatii } = await compareDeclarationWithSaft(declaration, importId);
    // 1000 pieces of 360 operations give 360,000 of base and 0.21 x 360,000 = 75,600 of VAT, which
    // proves that the whole text was read.
    expect(comparatii.map((row) => row.valoare_declaratie)).toEqual([360_000, 75_600]);
    // The text alone is 34 MB long.
    expect(added).toBeLessThan(8e6);
  });

  test('is refused as a VAT return as soon as it is too long for one', async () => {
    // This text has no end, so the test can finish only if reading stops by itself at a limit. The
    // limit is that of a VAT return; the D394 above is 34 MB long and is accepted.
    const { error } = await compareDeclarationWithSaft(written('declaratie300'), 1);
    expect(error).toBe('Eroare la comparare: Fișierul XML este prea mare pentru o declarație');
  });
});
