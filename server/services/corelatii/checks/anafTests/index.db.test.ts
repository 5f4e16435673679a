/*
 * Checks the ANAF consistency tests from end to end: a case builds an audit file in memory, spoils
 * some of its fields, imports it into the database and compares the results with literal rows. The
 * file goes through resultsFor(), which imports it and runs the check on that import, and mostly
 * on through findings(), which drops the all-clear results. Cases share one database and are told
 * apart by import id. One case renames a column of that database for a while and has to put it
 * back for the cases after it.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import {
  auditFile,
  credit,
  debit,
  emptyBooks,
  type AuditFile,
} from '../../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf } from '../../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../../config/database.ts';
import { migrate } from '../../../../migrate/index.ts';
import { verifyTesteANAF } from './index.ts';

// The tables have to exist before the first import, so no query may run while this module is still
// loading, only inside tests.
beforeAll(migrate);

const db = getDatabase();
/**
 * The shape that resultsOf() takes; it names the single check under test.
 */
const family = { check: verifyTesteANAF };

/**
 * The check reads from the database, not from the object: changes made to a file after this call
 * would go unseen.
 */
async function resultsFor(file: AuditFile) {
  const { importId } = await importFixture(db, file);
  return resultsOf(family, importId);
}

/** The rows that are not all-clear. */
async function findings(file: AuditFile) {
  // Warnings stay in as well as errors, since only 'ok' is dropped. A row reads code, status,
  // title, details, and then the expected and the found amount where the finding has them.
  return (await resultsFor(file)).filter(({ status }) => status !== 'ok').map(asRow);
}

/**
 * Spread into lines to give them their type and code together. books() does not add this pair, and
 * the expected rows count on 19% for it.
 */
const vat = { tax_type: '300', tax_code: '301104' };
/**
 * A purchase at 0%: with a tax on it, one line breaks both ANAF-008 and ANAF-010, while exemptSale
 * breaks ANAF-008 alone.
 */
const exempt = { tax_type: '305', tax_code: '300701' };
const exemptSale = { tax_type: '303', tax_code: '310301' };
const reverse = { tax_type: '304', tax_code: '300801' };
/** Under type 300: what is bought exempt, under reverse charge, sold abroad, sold by other rules; a program's own. */
const vatCodes = { '308302': 0, '340906': 21, '310313': 0, '310327': 0, '380006': 21, N21: 19 };
/**
 * Withheld at 10%. The amount of a journal line with this code is not the base of the tax, so
 * ANAF-002 needs a base declared in a payment, or else leaves the line alone.
 */
const dividends = { tax_type: '390', tax_code: '600101' };

/** Without entries; the tax table has a code of every kind. */
function books(): AuditFile {
  const file = emptyBooks();
  // Shared by the added codes. Only exemptSale replaces the description, with characters that have
  // to come out escaped in the details; for the code of exempt, the finding says
  // "(scutit/neimpozabil)" in that place.
  const listed = { description: 'Taxă', base_rate: 100, country: 'RO', tax_code_description: '' };
  // N21 is put into the table on purpose. A line that uses it is still a finding of ANAF-007, with
  // the text about the list of SAF-T codes instead of the one about tax_table, so both ways to
  // fail are covered.
  file.taxes.push(
    { ...listed, ...exempt, tax_percentage: 0 },
    { ...listed, ...exemptSale, tax_percentage: 0, tax_code_description: 'Export & <altele>' },
    { ...listed, ...reverse, tax_percentage: 19 },
    { ...listed, ...dividends, tax_percentage: 10 },
    ...Object.entries(vatCodes).map(([tax_code, tax_percentage]) => ({
      ...listed,
      tax_type: '300',
      tax_code,
      tax_percentage,
    })),
  );
  return file;
}

// A file with entries and one without must both come out clean; the second also shows that each
// test answers with exactly one 'ok' when it has nothing to look at.
test('sound books pass every test, empty ones too, in the order of the tests', async () => {
  expect(await findings(auditFile())).toEqual([]);
  const results = await resultsFor(emptyBooks());
  // Not sorted by number: the currency tests, 18 and 19, follow the journal tests, and the invoice
  // percentages, 20 and 21, come last. This is the order of the list in verifyTesteANAF(), so
  // moving an entry there breaks this line.
  const order = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 18, 19, 12, 13, 14, 15, 16, 17, 20, 21];
  expect(results.map(({ cod_regula, status }) => `${cod_regula} ${status}`)).toEqual(
    order.map((number) => `ANAF-${String(number).padStart(3, '0')} ok`),
  );
  // Positions 14 to 17 of that order are ANAF-013 to ANAF-016. The first two have a title of their
  // own for the all-clear; the other two show the title of the rule.
  expect(results.slice(14, 18).map(asRow)).toEqual([
    [
      'ANAF-013',
      'ok',
      'Completitudine și consistență clienți',
      'Toți clienții au cod, nume, localitate și țară, iar RegistrationNumber, unde este completat, este egal cu CustomerID',
    ],
    expect.arrayContaining(['ANAF-014', 'Completitudine și consistență furnizori']),
    expect.arrayContaining(['ANAF-015', 'Câmpuri lipsă în Tax Table']),
    [
      'ANAF-016',
      'ok',
      'Solduri inițiale debitoare ≠ creditoare (excl cls 8,9)',
      'Egalitate solduri inițiale: debit=0,00, credit=0,00',
    ],
  ]);
});

describe('a journal line', () => {
  /** All lines of a case stand in one transaction; only some of them are wrong. */
  const cases: { rule: string; lines: ReturnType<typeof debit>[]; rows: unknown[][] }[] = [
    {
      rule: 'has a code with its tax',
      lines: [
        debit('604', 100, { tax_type: '300', tax_amount: 19 }),
        debit('604', 100, { tax_type: '000', tax_amount: -1.5 }),
        debit('604', 100, { tax_type: '300', tax_amount: 0 }),
        debit('604', 100, { tax_type: '301', tax_amount: 19 }),
      ],
      rows: [
        [
          'ANAF-001',
          'eroare',
          'TaxType 300 cu TaxAmount≠0 dar TaxCode=000000',
          'Tranzacția 7, cont 604: TaxType=300, TaxAmount=19,00 dar TaxCode=000000 (ar trebui completat cu un cod de taxă valid)',
          null,
          19,
        ],
        [
          'ANAF-003',
          'eroare',
          'TaxType 000 cu TaxAmount≠0 dar TaxCode=000000',
          'Tranzacția 7, cont 604: TaxType=000, TaxAmount=-1,50 dar TaxCode=000000',
          null,
          -1.5,
        ],
      ],
    },
    {
      rule: 'has the tax of its code, within a leu',
      lines: [
        debit('604', 100, { ...vat, tax_amount: 20.01 }),
        debit('604', 100, { ...vat, tax_amount: 20 }),
        debit('604', 100, { ...vat, tax_amount: 18 }),
        // What this tax was withheld from is unknown.
        debit('457', 100, { ...dividends, tax_amount: 80 }),
      ],
      rows: [
        [
          'ANAF-002',
          'eroare',
          'TaxAmount nu corespunde cu procentul de taxă',
          'Tranzacția 7, cont 604: bază=100,00, procent=19%, TaxAmount așteptat=19,00, TaxAmount găsit=20,01',
          19,
          20.01,
        ],
      ],
    },
    {
      rule: 'on an account of VAT does not repeat the tax',
      lines: [
        debit('4426', 19, { ...vat, tax_amount: 19 }),
        debit('4427.1', 100, { ...vat, tax_amount: 19 }),
        debit('4428', 100, { ...vat, tax_amount: 19 }),
        debit('4426', 100, { ...vat, tax_amount: 0 }),
      ],
      rows: [
        expect.arrayContaining(['ANAF-002', 3.61, 19]),
        [
          'ANAF-004',
          'eroare',
          'Cont 4426 (TVA deductibilă) cu TaxAmount completat',
          'Tranzacția 7, cont 4426: TaxAmount=19,00 pe linia contului de TVA deductibilă — taxa se declară pe linia de bază, aici se dublează',
          0,
          19,
        ],
        expect.arrayContaining(['ANAF-005', 'Cont 4427 (TVA colectată) cu TaxAmount completat']),
        expect.arrayContaining(['ANAF-006', 'Cont 4428 (TVA neexigibilă) cu TaxAmount completat']),
      ],
    },
    {
      rule: 'has a code that the tax table lists under its type',
      lines: [
        debit('371', 100, { tax_type: '301', tax_code: '301<104' }),
        debit('371', 100, { tax_type: '301', tax_code: vat.tax_code }),
        debit('371', 100, { tax_type: '301', tax_code: '000000' }),
        debit('371', 100, { tax_type: '301', tax_code: '' }),
        debit('371', 100, { tax_type: '300', tax_code: '301999' }),
        debit('371', 100, { tax_type: '300', tax_code: 'N21', tax_amount: 19 }),
        debit('371', 100, { ...reverse, tax_amount: 19 }),
      ],
      rows: [
        [
          'ANAF-007',
          'eroare',
          'TaxCode invalid pentru TaxType din nomenclatorul SAF-T',
          'Tranzacția 7, cont 371: TaxType=301, TaxCode=301&lt;104 nu există în nomenclatorul fiscal (tax_table)',
        ],
        expect.arrayContaining(['ANAF-007', expect.stringContaining('TaxCode=301104 nu există')]),
        expect.arrayContaining(['ANAF-007', expect.stringContaining('TaxCode=301999 nu există')]),
        expect.arrayContaining([
          'ANAF-007',
          'Tranzacția 7, cont 371: TaxType=300, TaxCode=N21 nu există în lista codurilor de taxă SAF-T',
        ]),
      ],
    },
    {
      rule: 'has no tax at 0%',
      lines: [
        debit('707', 100, { ...exemptSale, tax_amount: 5 }),
        debit('371', 100, { ...exempt, tax_amount: 4 }),
        debit('371', 100, exempt),
        debit('707', 100, { tax_type: '300', tax_code: '310313', tax_amount: 21 }),
        debit('707', 100, { tax_type: '300', tax_code: '310327', tax_amount: 21 }),
        debit('628', 100, { tax_type: '300', tax_code: '308302', tax_amount: 21 }),
      ],
      rows: [
        [
          'ANAF-008',
          'eroare',
          'Operațiune scutită/neimpozabilă cu TaxAmount≠0',
          'Tranzacția 7, cont 707: TaxCode=310301 (Export &amp; &lt;altele&gt;), procent=0% dar TaxAmount=5,00 (ar trebui 0)',
          0,
          5,
        ],
        expect.arrayContaining([
          'ANAF-008',
          expect.stringContaining('300701 (scutit/neimpozabil), procent=0%'),
        ]),
        expect.arrayContaining(['ANAF-008', expect.stringContaining('TaxCode=310313')]),
        [
          'ANAF-010',
          'eroare',
          'Achiziție scutită/neimpozabilă cu TaxAmount≠0',
          'Tranzacția 7, cont 371: TaxCode=300701 (achiziție scutită), procent=0% dar TaxAmount=4,00 (ar trebui 0)',
          0,
          4,
        ],
        expect.arrayContaining(['ANAF-010', expect.stringContaining('TaxCode=308302')]),
      ],
    },
    {
      rule: 'of a reverse charge or of goods missing has its tax',
      lines: [
        debit('628', 100, reverse),
        debit('4426', 100, reverse),
        debit('401', 100, reverse),
        debit('371', 100, { tax_type: '300', tax_code: '340906' }),
        debit('401', 100, { tax_type: '300', tax_code: '340906' }),
        debit('5121', 100, { tax_type: '300', tax_code: '340906' }),
        debit('635', 100, { tax_code: '380005' }),
        debit('4428', 100, { tax_code: '380005' }),
        debit('635', 100, { tax_code: '380005', tax_amount: 19 }),
        debit('635', 100, { tax_type: '300', tax_code: '380006' }),
        debit('635', 100, { tax_type: '300', tax_code: '380006', tax_amount: 100 }),
      ],
      rows: [
        [
          'ANAF-009',
          'eroare',
          'Achiziție taxare inversă fără TaxAmount pe cont bază',
          'Tranzacția 7, cont 628: TaxCode=300801 (taxare inversă), procent=19% dar TaxAmount=0 (trebuie completat)',
          null,
          0,
        ],
        expect.arrayContaining([expect.stringContaining('cont 371: TaxCode=340906')]),
        [
          'ANAF-011',
          'eroare',
          'Notă contabilă autocolectare fără TaxAmount',
          'Tranzacția 7, cont 635: TaxCode=380005 (autocolectare) dar TaxAmount=0 (trebuie completat)',
          null,
          0,
        ],
        expect.arrayContaining([expect.stringContaining('TaxCode=380006 (autocolectare)')]),
      ],
    },
    {
      rule: 'in lei has one amount, in another currency two',
      lines: [
        debit('5311', 190, { currency_code: 'ron', currency_amount: 191.01 }),
        debit('5311', 190, { currency_amount: 191 }),
        debit('5311', 190, { currency_amount: 0 }),
        debit('5314', 190, { currency_code: 'EUR', currency_amount: 190.01 }),
        debit('5314', 190, { currency_code: 'EUR', currency_amount: 190.02 }),
        debit('5314', 190, { currency_code: 'EUR', currency_amount: 0 }),
      ],
      rows: [
        [
          'ANAF-018',
          'eroare',
          'Amount ≠ CurrencyAmount în moneda RON',
          'Jurnal – Tranzacția 7, cont 5311: RON dar Amount=190,00 ≠ CurrencyAmount=191,01',
          191.01,
          190,
        ],
        [
          'ANAF-019',
          'eroare',
          'Amount = CurrencyAmount în monedă străină',
          'Jurnal – Tranzacția 7, cont 5314: EUR dar Amount=190,00 ≈ CurrencyAmount=190,01 (Amount trebuie să fie în RON)',
        ],
      ],
    },
  ];

  test.each(cases)('$rule', async ({ lines, rows }) => {
    const file = books();
    // The debits are summed to balance the transaction with one credit: four lines of 100 need 400
    // on account 5121. That credit line goes through the tests as well and must not add a finding.
    const total = lines.reduce((sum, line) => sum + (line.debit_amount ?? 0), 0);
    // The id is fixed because the expected details quote it as "Tranzacția 7".
    file.post([...lines, credit('5121', total)], { transaction_id: '7' });
    // The whole list is compared, so a finding too many fails the case as surely as one too few.
    // This is what covers the lines that are right, and the tests that a case is not about.
    expect(await findings(file)).toEqual(rows);
  });
});

// The base of such a tax is sought among the bases that payments declare under the same code, so
// these cases set bases and taxes independently of each other.
describe('a tax withheld', () => {
  /** Payments declare bases for dividends; the journal has taxes of 10%. */
  function withheld(bases: number[], taxes: number[]): AuditFile {
    // Starts from books() because its tax table lists the dividend code at 10%.
    const file = books();
    file.supplier('Asociat');
    for (const tax_base of bases) {
      // One payment for each base, in the order given, which matters when two bases fit equally
      // well. The amount of 1 is a filler; the base is set on the next line.
      const [line] = file.pay({ supplier: 'Asociat', amount: 1 }).lines;
      // The fallback object satisfies the type checker: if the payment had no line, the values
      // would be lost without an error, and the expected rows would then not match.
      Object.assign(line ?? {}, { ...dividends, account_id: '457', tax_base });
    }
    for (const tax_amount of taxes) {
      // The amount of 7 has nothing to do with the tax. Were it taken as the base, the details
      // would show 7,00 instead of a declared base.
      file.post([debit('457', 7, { ...dividends, tax_amount }), credit('446', 7)], { transaction_id: '7' });
    }
    return file;
  }

  // At 10%, a tax of 100 points to a base of 1000, which is declared. 301 points to 3010; the
  // nearest base is 3000, whose tax of 300 is within a leu. 150 points to 1500, nearest to 1000,
  // and is 50 away from the tax of 100: the one finding.
  test('is held against the declared base that fits it best', async () => {
    // Cuts the chosen base out of the details. In the second expectation the taxes point to 500,
    // 2000, 3900, 4100 and 20000. 2000 lies as far from 1000 as from 3000 and goes to 3000, which
    // is declared first; 3900 goes to 3000 and 4100 to 5000. Every tax there is off by more than a
    // leu, for a tax that fits would give no row to read the base from.
    const nearest = async (bases: number[], taxes: number[]) =>
      (await findings(withheld(bases, taxes))).map((row) => String(row[3]).match(/bază=(\S+)/)?.[1]);

    expect(await findings(withheld([3000, 1000], [100, 301, 150]))).toEqual([
      [
        'ANAF-002',
        'eroare',
        'TaxAmount nu corespunde cu procentul de taxă',
        'Tranzacția 7, cont 457: bază=1.000,00 (TaxBase declarat), procent=10%, TaxAmount așteptat=100,00, TaxAmount găsit=150,00',
        100,
        150,
      ],
    ]);
    // Below all, halfway (the one read first), near either of two, above all.
    expect(await nearest([3000, 1000, 1000, 9000, 5000], [50, 200, 390, 410, 2000])).toEqual([
      '1.000,00',
      '3.000,00',
      '3.000,00',
      '5.000,00',
      '9.000,00',
    ]);
  });

  test('is not tested where declared bases cannot be read', async () => {
    // With the base readable, this file would give a finding, 150 against 100, so an all-clear
    // below can only mean that the tax was left untested. The import comes before the column is
    // renamed.
    const { importId } = await importFixture(db, withheld([1000], [150]));
    // Keeps the expected error out of the test output and counts it.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Makes the query for declared bases fail, while the tables that the other tests read stay as
    // they are.
    await db.exec('ALTER TABLE payment_lines RENAME COLUMN tax_base TO older');
    try {
      expect((await resultsOf(family, importId)).every(({ status }) => status === 'ok')).toBe(true);
      // The failure has to be reported once, since the results alone no longer show that something
      // was skipped.
      expect(log).toHaveBeenCalledOnce();
    } finally {
      // Has to run even when an expectation fails: later cases use the same database and need the
      // column under its own name.
      await db.exec('ALTER TABLE payment_lines RENAME COLUMN older TO tax_base');
      log.mockRestore();
    }
  });
});

test('invoice lines have the VAT of their code and amounts in lei', async () => {
  const file = books();
  // Gives code 310309 a second row, at 9%. The sale is still expected as one finding, with 19% as
  // its percentage.
  const listedTwice = file.taxes.find(({ tax_code }) => tax_code === '310309');
  if (listedTwice) file.taxes.push({ ...listedTwice, tax_percentage: 9 });
  const line = { account_id: '628', amount: 100 };
  // Four lines that start alike; the next statements spoil the first three in different ways, and
  // the fourth stays right and must not appear. The invoice number has a character that the
  // details must escape.
  const purchase = file.purchase({ supplier: 'A', invoice_no: 'F<1', lines: [line, line, line, line] });
  const sale = file.sale({ customer: 'B', invoice_no: 'EX 1', lines: [{ ...line, account_id: '704' }] });
  // The journal has the right taxes by now.
  Object.assign(purchase.lines[0] ?? {}, { tax_amount: 20.01 });
  // The tax of 18 is off by exactly 1 and passes, so this line fails only for its amounts in lei,
  // 100 against 101.5.
  Object.assign(purchase.lines[1] ?? {}, { tax_amount: 18, currency_amount: 101.5 });
  // The amount in currency stays at 100, equal to the amount in lei, which is what ANAF-019
  // objects to.
  Object.assign(purchase.lines[2] ?? {}, { currency_code: 'EUR' });
  // Two faults on one line give two findings, one under ANAF-019 and one under ANAF-020.
  Object.assign(sale.lines[0] ?? {}, { tax_amount: 30, currency_code: 'USD' });

  // Rows are grouped by test and not by invoice; within ANAF-019 the purchase stands before the
  // sale.
  expect(await findings(file)).toEqual([
    [
      'ANAF-018',
      'eroare',
      'Amount ≠ CurrencyAmount în moneda RON',
      'Factură cumpărare F&lt;1 linia 2: RON dar Amount=100,00 ≠ CurrencyAmount=101,50',
      101.5,
      100,
    ],
    [
      'ANAF-019',
      'eroare',
      'Amount = CurrencyAmount în monedă străină',
      'Factură cumpărare F&lt;1 linia 3: EUR dar Amount=100,00 ≈ CurrencyAmount=100,00',
    ],
    expect.arrayContaining([
      'ANAF-019',
      'Factură vânzare EX 1 linia 1: USD dar Amount=100,00 ≈ CurrencyAmount=100,00',
    ]),
    [
      'ANAF-020',
      'eroare',
      'TVA incorect pe linie factură vânzare',
      'Factură vânzare EX 1 linia 1: bază=100,00, procent=19%, TVA așteptat=19,00, TVA găsit=30,00',
      19,
      30,
    ],
    [
      'ANAF-021',
      'eroare',
      'TVA incorect pe linie factură cumpărare',
      'Factură cumpărare F&lt;1 linia 1: bază=100,00, procent=19%, TVA așteptat=19,00, TVA găsit=20,01',
      19,
      20.01,
    ],
  ]);
});

// A tax of 0 on every line would be off by 19 each time. When that holds for all invoices of a
// kind, one warning for the kind replaces the findings line by line.
test('where no invoice states its VAT, that is said instead of an all-clear', async () => {
  const file = books();
  file.purchase({ supplier: 'A', lines: [{ account_id: '628', amount: 100, tax_amount: 0 }] });
  file.sale({ customer: 'B', lines: [{ account_id: '704', amount: 100, tax_amount: 0 }] });
  expect((await findings(file)).map((row) => row.slice(0, 3))).toEqual([
    ['ANAF-020', 'avertisment', 'Facturile de vânzare nu arată TVA'],
    ['ANAF-021', 'avertisment', 'Facturile de cumpărare nu arată TVA'],
  ]);
});

test('a wrong line is one finding, however often its code is listed', async () => {
  const file = books();
  const code = file.taxes.find(({ tax_code }) => tax_code === '310309');
  if (code) file.taxes.push(...Array.from({ length: 1100 }, () => code));
  const lines = Array.from({ length: 3 }, () => ({ account_id: '704', amount: 100 }));
  // Changed after sale() has posted the entry, so the fault is on the invoice lines and not in the
  // journal.
  for (const line of file.sale({ customer: 'B', lines }).lines) line.tax_amount = 30;
  expect(await findings(file)).toHaveLength(3);
});

test('a file may use more tax codes than a statement can name', async () => {
  const file = emptyBooks();
  // Codes run from 90 to 916999, all of them different.
  const codes = Array.from({ length: 17_000 }, (_, i) => `9${i}`);
  // An existing entry serves as the pattern for the new ones; the cast states that the table has
  // at least one.
  const [tax] = file.taxes as [AuditFile['taxes'][number]];
  file.taxes.push(...codes.map((tax_code) => ({ ...tax, tax_type: '300', tax_code })));
  const payment = file.pay({ supplier: 'Asociat', amount: 1 });
  // Repeats the line of the payment once for each code. The old lines are read in full before the
  // new list takes their place.
  payment.lines = codes.flatMap((tax_code) =>
    payment.lines.map((line) => ({ ...line, tax_code, tax_base: 1 })),
  );
  // Code 98 is the ninth of those generated, so the tax table lists it, but the list of SAF-T
  // codes does not. The one finding shows that the tests really ran on this large file and did not
  // merely give up.
  file.post([debit('628', 7, { tax_type: '300', tax_code: '98' }), credit('401', 7)]);
  expect((await findings(file)).map(([code, , , details]) => [code, details])).toEqual([
    ['ANAF-007', expect.stringContaining('TaxCode=98 nu există în lista codurilor de taxă SAF-T')],
  ]);
});

test('accounts, partners and the tax table have their fields', async () => {
  const file = books();
  file.account('461', { account_description: '', account_type: '' });
  // This customer has two faults, an empty city here and another registration number on the next
  // line, and is expected in two separate findings.
  const customer = file.customer('Unu & Fiii SRL', { address_city: '' });
  customer.registration_number = '77';
  // An empty registration number is no mismatch, so this customer must not appear.
  file.customer('Doi SRL').registration_number = '';
  const supplier = file.supplier('Trei SRL');
  // Without an id there is nothing to compare the registration number with: the supplier is
  // reported for its empty fields alone, with placeholders for its id and name.
  Object.assign(supplier, { supplier_id: '', name: '', address_country: '' });
  // The slice is a copy, so adding to the table does not prolong the loop.
  for (const entry of file.taxes.slice(0, 1)) file.taxes.push({ ...entry, tax_code: '' });

  // Within ANAF-013 the missing fields, an error, come before the differing codes, a warning.
  expect(await findings(file)).toEqual([
    [
      'ANAF-012',
      'eroare',
      'Câmpuri lipsă în planul de conturi',
      'Cont 461: lipsesc câmpurile: Account Description, Account Type',
    ],
    [
      'ANAF-013',
      'eroare',
      'Câmpuri lipsă la clienți',
      `Client ${customer.customer_id} – Unu &amp; Fiii SRL: lipsesc City`,
    ],
    [
      'ANAF-013',
      'avertisment',
      'RegistrationNumber ≠ CustomerID',
      `Client Unu &amp; Fiii SRL: RegistrationNumber=77 ≠ CustomerID=${customer.customer_id}`,
    ],
    [
      'ANAF-014',
      'eroare',
      'Câmpuri lipsă la furnizori',
      'Furnizor (gol) – (fără nume): lipsesc SupplierID, Name, Country',
    ],
    ['ANAF-015', 'eroare', 'Câmpuri lipsă în Tax Table', 'TaxType=000, TaxCode=(gol): lipsesc TaxCode'],
  ]);
});

test('balances are even up to the tolerance, classes 8 and 9 apart', async () => {
  const file = emptyBooks();
  file.account('1012', { opening_credit_balance: 100, closing_credit_balance: 100 });
  // The opening balances differ by 0.01, which the tolerance allows; the closing ones by 1234.5 −
  // 100 = 1134.5.
  file.account('5121', { opening_debit_balance: 100.01, closing_debit_balance: 1234.5 });
  // If class 8 were counted, the opening debit would be 150.01 against 100 and ANAF-016 would
  // fail.
  file.account('8035', { opening_debit_balance: 50, closing_debit_balance: 50 });
  const results = (await resultsFor(file)).filter(({ cod_regula }) => /01[67]/.test(cod_regula ?? ''));
  expect(results.map(asRow)).toEqual([
    expect.arrayContaining(['ANAF-016', 'ok', 'Egalitate solduri inițiale: debit=100,01, credit=100,00']),
    [
      'ANAF-017',
      'eroare',
      'Solduri finale debitoare ≠ creditoare (excl cls 8,9)',
      'Total solduri finale debitoare=1.234,50, creditoare=100,00, diferență=1.134,50',
      100,
      1234.5,
    ],
  ]);
  // The legal reference has the number of the test in the authority's list, 13, not the 17 of the
  // rule's code.
  expect(results[1]?.referinta_legala).toBe('SAF-T D406 – Test consistență ANAF nr. 13');
});
