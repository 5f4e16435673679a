/*
 * Imports one set of deliberately faulty books, runs the verifications on it and checks where the
 * findings lead. `faultyBooks` plants the mistakes, and `leads` says which rule codes must turn up
 * for which kind of subject. For a finding with a subject, `isInFile` and `holdsLine` look up the
 * named record and line in the database, so a subject that is well formed but points nowhere fails
 * too.
 */
import { beforeAll, expect, test } from 'vitest';
import type { ResultSubject } from '../../../contract/results.ts';
import { auditFile, credit, debit, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { textOfHtml } from '../../utils/html.ts';
import { runAllVerifications } from './index.ts';
import { subjectInWords } from './storedSubjects.ts';

beforeAll(migrate);

const db = getDatabase();

/** The rules whose results lead to one of these. */
const leads: Partial<Record<ResultSubject['kind'], string>> = {
  account:
    'ANAF-012 BAL-001 BAL-002 BAL-005 CHV-001 CHV-002 CLI-001 CLI-002 CNT-013 COR-002 FRN-001 SNC-001 SNE-001',
  transaction:
    'ANAF-001 ANAF-002 ANAF-003 ANAF-004 ANAF-005 ANAF-006 ANAF-007 ANAF-008 ANAF-009 ANAF-010 ANAF-011 ' +
    'ANAF-018 ANAF-019 CNT-007 CNT-008 CNT-009 CNT-010 CNT-011 CNT-012 CNT-014 CNT-015 CNT-016 CNT-017 JRN-001',
  purchase:
    'ANAF-018 ANAF-019 ANAF-021 CNT-001 CNT-002 CNT-003 CNT-004 CNT-005 CNT-006 CNT-018 CNT-019 DUB-001 ' +
    'LEG-006 PLF-001 PLF-002',
  sales: 'ANAF-018 ANAF-019 ANAF-020 CNT-001 CNT-002 CNT-006 CNT-018 CNT-019 DUB-002 TVA-002',
  supplier: 'ANAF-014',
  customer: 'ANAF-013',
};
/** Amounts and dates that are written otherwise than on the pages, and one of several. */
const foreign =
  /\d{4}-\d\d-\d\d|\d\.\d{1,2}(?=[\s),;]|$)|(?<![\d.,/-])1 (conturi|facturi|linii|tranzacții|furnizori|clienți|apariții)\b/;

test('every finding brings the account, entry, document or partner that it is about', async () => {
  const { importId } = await importFixture(db, faultyBooks());
  const found: Record<string, Set<string>> = {};
  for (const result of await runAllVerifications(importId)) {
    const { status, subject, cod_regula } = result;
    // Markup is turned into plain text first. The pattern then catches a date like 2025-03-08, an
    // amount like 4.97 and a count like "1 facturi"; an account such as 371.01-A passes, because a
    // dash follows its digits.
    expect(textOfHtml(`${result.regula} | ${result.detalii}`)).not.toMatch(foreign);
    // A finding without a subject is collected under `nowhere`, which `leads` does not list, so
    // its code counts for no kind.
    if (status === 'ok') expect(subject).toBeUndefined();
    else (found[subject?.kind ?? 'nowhere'] ??= new Set()).add(cod_regula ?? '');
    if (subject) expect(await isInFile(importId, subject), JSON.stringify(result)).toBe(true);
    if (subject?.line) expect(await holdsLine(subject), JSON.stringify(result)).toBe(true);

    // Results of earlier versions have the same texts, and nothing else to tell it by.
    const inWords = subjectInWords(result);
    // Compares just the fields that could be read from the words; where the text yields no
    // subject, there is nothing to compare.
    if (inWords) expect(subject, JSON.stringify(result)).toMatchObject(inWords);
  }
  for (const [kind, codes] of Object.entries(leads)) {
    // Further codes may turn up, but none of the listed ones may be missing. A code listed under
    // several kinds, like ANAF-018, has to be found for each of them.
    expect([...(found[kind] ?? [])], kind).toEqual(expect.arrayContaining(codes.split(' ')));
  }
});

async function isInFile(importId: number, { kind, code, id }: ResultSubject): Promise<boolean> {
  // The code is matched as it was imported, so one that still carries HTML escapes, such as
  // `P&amp;G&lt;7`, finds no row. Without an id, `COALESCE(?, id)` compares the id with itself and
  // the code alone decides.
  const [table, column] = {
    account: ['conturi', 'account_id'],
    transaction: ['tranzactii', 'transaction_id'],
    purchase: ['purchase_invoices', 'invoice_no'],
    sales: ['sales_invoices', 'invoice_no'],
    payment: ['payments', 'payment_ref_no'],
    supplier: ['suppliers', 'supplier_id'],
    customer: ['customers', 'customer_id'],
    eInvoice: [],
  }[kind];
  return Boolean(
    await db.get(`SELECT id FROM ${table} WHERE import_id = ? AND ${column} = ? AND id = COALESCE(?, id)`, [
      importId,
      code,
      id ?? null,
    ]),
  );
}

/** Whether the faulty line is one of the entry or invoice. */
async function holdsLine({ kind, id, line }: ResultSubject): Promise<boolean> {
  const [table, owner] = {
    transaction: ['transaction_lines', 'tranzactie_id'],
    purchase: ['purchase_invoice_lines', 'invoice_id'],
    sales: ['sales_invoice_lines', 'invoice_id'],
  }[kind as 'transaction' | 'purchase' | 'sales'];
  // A missing id becomes NULL, which equals nothing in SQL, so a line whose owner is not named
  // counts as not found.
  const values = [line ?? null, id ?? null];
  return Boolean(await db.get(`SELECT id FROM ${table} WHERE id = ? AND ${owner} = ?`, values));
}

/** Every rule about an account, an entry or an invoice finds something, and texts look like other texts. */
function faultyBooks(): AuditFile {
  const file = auditFile();
  const own = file.header.cui;
  const vat = { tax_type: '300', tax_code: '301104' };
  const exempt = { tax_type: '305', tax_code: '300701' };
  const reverse = { tax_type: '304', tax_code: '300801' };
  const listed = { description: 'Taxă', base_rate: 100, country: 'RO', tax_code_description: '' };
  // Gives both codes a known rate, 0 and 19 percent, so that a tax of 4 on 100 with the `exempt`
  // code below contradicts its rate.
  file.taxes.push({ ...listed, ...exempt, tax_percentage: 0 }, { ...listed, ...reverse, tax_percentage: 19 });

  const entry = { transaction_id: 'P&G<7', transaction_date: '2025-03-08' };
  // One entry gathers many separate mistakes. For example, 100 EUR at 4.97 make 497 and not 520,
  // and the lines add up to 1667 debit against 23 credit. Its id contains `&` and `<`, which have
  // a meaning in HTML.
  file.post(
    [
      debit('604', 100, { tax_type: '300', tax_amount: 19 }),
      debit('604', 100, { tax_type: '000', tax_amount: 2 }),
      debit('604', 100, { ...vat, tax_amount: 50 }),
      ...['4426', '4427', '4428'].map((account) => debit(account, 19, { ...vat, tax_amount: 19 })),
      debit('371', 100, { tax_type: '301', tax_code: '301105' }),
      debit('371', 100, { ...exempt, tax_amount: 4 }),
      debit('628', 100, reverse),
      debit('635', 100, { tax_code: '380005' }),
      debit('5311', 190, { currency_amount: 150 }),
      debit('5314', 190, { currency_code: 'EUR', currency_amount: 190 }),
      debit('5124', 520, { currency_code: 'EUR', currency_amount: 100, exchange_rate: 4.97 }),
      debit('604', 1, { supplier_id: '0812' }),
      debit('604', 1, { supplier_id: '0' }),
      debit('401', 5, { supplier_id: own }),
      credit('4111', 5, { customer_id: own }),
      credit('707', 5, { tax_type: '' }),
      credit('707', 5, { tax_code: '' }),
      credit('707', 5, { tax_type: '300', tax_code: '600001' }),
      credit('604', 3),
      debit('707', 3),
    ],
    entry,
  );
  // The description reads as if it named a sales invoice, although it belongs to an entry; the
  // date is left empty.
  file.post([debit('5121', 5), credit('401', 5, vat)], {
    transaction_id: '1',
    transaction_date: '',
    description: 'Factura vânzare V 9: avans',
  });

  // Purchases and sales share these lines. Among the mistakes are 3 pieces at 9 for an amount of
  // 100, and a tax of 50 on 100. The text `Dulap: cont 3` looks like a reference to an account,
  // while the line is on 303.
  const lines = [
    { account_id: '628', amount: 100, tax_amount: 50 },
    { account_id: '707', amount: 100 },
    { account_id: '628', amount: 520, currency_code: 'EUR', currency_amount: 100, exchange_rate: 4.97 },
    { account_id: '628', amount: 100, exchange_rate: 4.97 },
    { account_id: '628', amount: 100, quantity: 3, unit_price: 9 },
    { account_id: '628', amount: 100, tax_code: '000000' },
    { account_id: '628', amount: 100, currency_amount: 120 },
    { account_id: '628', amount: 100, currency_code: 'EUR', currency_amount: 100 },
    { account_id: '303', amount: 9000, description: 'Dulap: cont 3' },
    { account_id: '2131', amount: 90 },
  ];
  // The first two rounds repeat the same number and date, which makes duplicates on both sides;
  // the third has no date. As the numbers are equal, only the id tells these invoices apart.
  for (const invoice_date of ['2025-03-09', '2025-03-09', '']) {
    const bought = file.purchase({ supplier: 'Unu SRL', invoice_no: 'P&G 8/2', invoice_date, lines });
    const sold = file.sale({ customer: 'Doi SRL', invoice_no: 'V: 8', invoice_date, lines });
    for (const { account_id, lines } of [bought, sold]) {
      // Two copies of the first line are added: one on the account of the invoice itself, one on
      // 6289.
      const [line] = lines;
      if (line) lines.push({ ...line, account_id }, { ...line, account_id: '6289' });
    }
  }

  // Balances are overwritten after the postings, so they contradict the entries: a debit balance
  // below zero here, a credit balance on 5311 next, and on 4111 a closing balance equal to the
  // opening one despite the posted credit.
  Object.assign(file.account('5121'), { closing_debit_balance: -7 });
  Object.assign(file.account('5311'), { closing_debit_balance: 0, closing_credit_balance: 9 });
  Object.assign(file.account('401'), { closing_credit_balance: 12, account_type: '' });
  Object.assign(file.account('4111'), { opening_debit_balance: 12, closing_debit_balance: 12 });
  Object.assign(file.account('628'), { closing_debit_balance: 12 });
  Object.assign(file.account('371.01-A'), { closing_debit_balance: 12 });
  // An empty city is a fault in the partner's own record, not in an entry or invoice.
  file.customer('Doi SRL').address_city = '';
  file.supplier('Unu SRL').address_city = '';
  return file;
}
