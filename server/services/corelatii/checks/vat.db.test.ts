/*
 * Runs the VAT checks on small made-up books and compares the rows they report. A test fills an
 * AuditFile through sell, purchase or post, often bends the last posting or the tax table so that
 * invoices and journal disagree, and hands the file to rowOf, which runs the check and picks the
 * row of one code. Where a test sets nothing else, sales bear 19% VAT, so 5000 lei carry 950. The
 * order matters: postedVat looks at the entry posted last, so it has to follow the sale it is
 * meant for, and a change counts only for the rowOf calls after it.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  auditFile,
  credit,
  debit,
  emptyBooks,
  numberByJournal,
  type AuditFile,
} from '../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { waysToWrite } from '../../../../test/fixtures/waysToWrite.ts';
import { migrate } from '../../../migrate/index.ts';
import { fmtNum } from '../../../utils/money.ts';
import { verifyTVA, verifyTVANeplatit } from './vat.ts';

// The checks read their data with SQL, so the tables have to exist before the first test loads any
// books.
beforeAll(migrate);

/**
 * The result is undefined when the check says nothing under this code, which some tests expect.
 * Otherwise it is an array of code, status, title and details, followed by the expected and found
 * amounts where the finding has them. verifyTVA reports under two codes, hence the filter; a code
 * reported twice fails here instead of being hidden by find.
 */
async function rowOf(code: string, file: AuditFile) {
  const rows = await rowsOf({ check: verifyTVA }, file);
  expect(rows.map(([ofRow]) => ofRow).filter((ofRow) => ofRow === code).length).toBeLessThan(2);
  return rows.find(([ofRow]) => ofRow === code);
}

/**
 * The changes are spread last and shallowly, so a test that passes its own lines replaces the
 * default line whole, and the amount argument then has no effect.
 */
function sell(file: AuditFile, amount: number, changes: Partial<Parameters<AuditFile['sale']>[0]> = {}) {
  return file.sale({ customer: 'Atelier Nord SRL', lines: [{ account_id: '704', amount }], ...changes });
}

/** The journal line that carries the VAT of the invoice posted last. */
function postedVat(file: AuditFile) {
  // What comes back is the line object inside the books, not a copy, so assigning to it changes
  // what the check will read. Only 4427 is searched; a test that moves the VAT to 4428 does so on
  // the line it got here. The error keeps a test from going on with books that have no VAT to
  // bend.
  const line = file.transactions.at(-1)?.lines.find(({ account_id }) => account_id === '4427');
  if (!line) throw new Error('The last entry has no VAT');
  return line;
}

describe('TVA-002: the VAT of sales invoices is posted', () => {
  // Expected row when invoices and journal agree. With one argument the posted sum equals the
  // invoiced one and the difference is 0.
  const allClear = (invoiced: number, posted = invoiced, difference = 0) => [
    'TVA-002',
    'ok',
    'TVA colectat facturi = Cont TVA colectat',
    `TVA total din facturi emise (vânzări): ${fmtNum(invoiced)} RON concordă cu TVA contabilizat pe ct. 4427/4428: ` +
      `${fmtNum(posted)} RON. Diferența de ${fmtNum(difference)} RON este în limita toleranței.`,
    invoiced,
    posted,
  ];

  // Two invoices of 5000 carry 950 each, 1900 together. Lowering the second posting to 940 leaves
  // 1890, so the difference is 10 and the share 10 / 1900 = 0,53%. The ampersand in the number
  // proves that values from the books are escaped in the HTML, and the invoice that agrees must
  // not be listed.
  test('a difference is reported with the invoices behind it', async () => {
    const file = emptyBooks();
    sell(file, 5000, { invoice_no: 'EX-1' });
    sell(file, 5000, { invoice_no: 'EX & 2', invoice_date: '2025-03-07' });
    postedVat(file).credit_amount = 940;
    expect(await rowOf('TVA-002', file)).toEqual([
      'TVA-002',
      'avertisment',
      'TVA colectat facturi ≠ Cont TVA colectat',
      'TVA total din facturi emise (vânzări): 1.900,00 RON. TVA contabilizat pe ct. 4427/4428 (înregistrare ' +
        'inițială): 1.890,00 RON. Diferența: 10,00 RON (0,53%).<br><strong>Facturi cu diferențe:</strong>' +
        `<ul style="margin: 4px 0; padding-left: 20px"><li><strong>EX &amp; 2</strong> (client: Atelier Nord SRL, ` +
        'data: 07.03.2025) — TVA din factură: 950,00 RON, TVA contabilizat (ct. 4427/4428): 940,00 RON, ' +
        'diferență: <strong>10,00 RON</strong></li></ul>',
      1900,
      1890,
    ]);
  });

  // Each invoice has 19 of VAT and is posted i % 15 too low: EX-1 by 1, EX-14 by 14, EX-15 by 0.
  // So 14 invoices differ, the ten largest are listed from 14 down to 5, and 4 are left for the
  // closing item.
  test('ten invoices are listed, the worst first', async () => {
    const file = emptyBooks();
    for (let i = 1; i <= 15; i += 1) {
      sell(file, 100, { invoice_no: `EX-${i}` });
      postedVat(file).credit_amount = 19 - (i % 15);
    }
    const details = String((await rowOf('TVA-002', file))?.[3]);
    const listed = [...details.matchAll(/<strong>(EX-\d+)/g)].map(([, number]) => number);
    expect(listed).toEqual([14, 13, 12, 11, 10, 9, 8, 7, 6, 5].map((number) => `EX-${number}`));
    expect(details).toContain('<li>... și încă 4 facturi</li></ul>');
  });

  test.each<{ name: string; plant: (file: AuditFile) => void; gives: unknown[] | undefined }>([
    { name: 'nothing is sold', plant: () => undefined, gives: undefined },
    {
      name: 'a credit note writes its VAT without the minus',
      // The invoice line turns negative while its tax amount keeps its plus sign, and the journal
      // debits 190 instead of crediting it. Both sides have to come to 570 - 190 = 380, so the
      // sign of the VAT must follow the line amount on one side and debit or credit on the other.
      plant(file) {
        sell(file, 3000);
        sell(file, 1000).lines.forEach((line) => (line.amount = -1000));
        Object.assign(postedVat(file), { credit_amount: null, debit_amount: 190 });
      },
      gives: allClear(380),
    },
    {
      name: 'VAT falls due with the payment',
      // With VAT due on payment, the sale is credited to 4428 and not 4427. That has to count as
      // posted too.
      plant(file) {
        sell(file, 100);
        postedVat(file).account_id = '4428';
      },
      gives: allClear(19),
    },
    {
      name: 'the same where each pair is an entry of its own under one id',
      // Splitting the entry into pairs that share one id must not lose the VAT pair or count it
      // twice: the sum stays 19.
      plant(file) {
        sell(file, 100);
        postedVat(file).account_id = '4428';
        waysToWrite['each pair an entry of its own under one id']?.(file);
      },
      gives: allClear(19),
    },
    {
      name: 'taxes other than VAT stand on the invoice',
      plant(file) {
        // The inner sell makes a second sale, so two invoices of 19 give 38. The added line has
        // tax type 150, and its 5 lei must stay out of the sum.
        sell(file, 100).lines.push({ ...sell(file, 100).lines[0]!, tax_type: '150', tax_amount: 5 });
      },
      gives: allClear(38),
    },
  ])('$name', async ({ plant, gives }) => {
    const file = emptyBooks();
    plant(file);
    expect(await rowOf('TVA-002', file)).toEqual(gives);
  });

  // In floating point 0.1 + 0.2 - 0.3 is not exactly 0 but about 5.5e-17. Without rounding this
  // would count as a sale and the check would report something. Once 4.7 is posted in place of
  // -0.3, the journal holds 5 against nothing invoiced, and the share has to be 0% instead of a
  // division by that tiny rest.
  test('a credit note cancels VAT without a trace of noise', async () => {
    const file = emptyBooks();
    for (const amount of [1, 2, -3]) {
      sell(file, amount, { lines: [{ account_id: '704', amount, tax_amount: amount / 10 }] });
    }
    expect(await rowOf('TVA-002', file)).toBeUndefined();
    postedVat(file).credit_amount = 4.7;
    expect(String((await rowOf('TVA-002', file))?.[3])).toContain('Diferența: 5,00 RON (0%).');
  });

  // The sale is posted without VAT. The later set-off has the same customer and a net 19 on 4427
  // and 4428 (-19 + 19 + 19), exactly what the invoice lacks. With the transaction ids emptied,
  // the sale can't be found by id, and the set-off must still not be taken for its posting, so the
  // full 19 stay missing.
  test('VAT that falls due as debts are set off is none of an invoice that lacks its own', async () => {
    const file = emptyBooks();
    const entry = [debit('4111', 119), credit('704', 119)];
    const { customer_id } = sell(file, 100, { entry });
    const due = [debit('4428', 19), credit('4427', 19), debit('4426', 19), credit('4428', 19)];
    file.post([debit('401', 119), credit('4111', 119), ...due], { customer_id });
    for (const sale of file.sales) sale.transaction_id = '';
    expect(String((await rowOf('TVA-002', file))?.[3])).toContain('Diferența: 19,00 RON');
  });

  // With zero tax on all the invoices, a comparison would blame them for the whole 950. The check
  // gives another title instead and no expected or found amounts, which is why the rest of the row
  // has to be empty.
  test('invoices that are silent about their VAT neither agree with the journal nor differ', async () => {
    const file = auditFile();
    for (const { lines } of file.sales) for (const line of lines) line.tax_amount = 0;
    const [, status, title, details, ...values] = (await rowOf('TVA-002', file)) ?? [];
    expect([status, title, ...values]).toEqual(['avertisment', 'Facturile emise nu arată TVA']);
    expect(details).toContain('TVA contabilizat pe ct. 4427/4428 (înregistrare inițială): 950,00 RON');
  });

  // The second sale has no entry of its own and takes the transaction id of the first. Both carry
  // 19, the shared entry posts 30, so there is a single item with 38 against 30. As the customers
  // differ, the item says so instead of naming one of them.
  test('an entry of several invoices differs once', async () => {
    const file = emptyBooks();
    const lines = [{ account_id: '704', amount: 100 }];
    const entry = [debit('4111', 230), credit('704', 200), credit('4427', 30)];
    const { transaction_id } = sell(file, 100, { invoice_no: 'EX-1', lines, entry });
    sell(file, 100, { invoice_no: 'EX-2', lines, entry: [], transaction_id, customer: 'Librăria Veche SRL' });
    const details = String((await rowOf('TVA-002', file))?.[3]);
    expect(details.match(/<li>/g)).toHaveLength(1);
    expect(details).toContain('<strong>EX-1, EX-2</strong> (client: mai mulți, data: 01.03.2025)');
    expect(details).toContain('TVA din factură: 38,00 RON, TVA contabilizat (ct. 4427/4428): 30,00 RON');
  });

  // Each entry holds a proper sale with 19 of VAT plus something else that touches 4427: cash
  // sales, VAT that the buyer owes and deducts, a gift card, a refund, a debt written off. Four
  // sales must still give 4 × 19 = 76, without the 9.5, 7.6 or -190 of the others.
  test('VAT that no sales invoice has is none of theirs where one entry holds a whole day', async () => {
    const file = emptyBooks();
    const sale = [debit('4111', 119), credit('704', 100), credit('4427', 19)];
    const till = [debit('5311', 59.5), credit('707', 50), credit('4427', 9.5)];
    const owedByBuyer = [debit('628', 40), credit('401', 40), debit('4426', 7.6), credit('4427', 7.6)];
    sell(file, 100, { entry: [...sale, ...till] });
    sell(file, 100, { entry: [...sale, ...owedByBuyer] });
    const giftCard = [debit('472', 59.5), credit('707', 50), credit('4427', 9.5)];
    sell(file, 100, { entry: [...sale, ...giftCard] });
    const givenBack = [debit('707', 50), debit('4427', 9.5), credit('5311', 59.5)];
    const neverPaid = [debit('654', 1000), credit('4427', -190), credit('4111', 1190)];
    sell(file, 100, { entry: [...sale, ...givenBack, ...neverPaid] });
    expect(await rowOf('TVA-002', file)).toEqual(allClear(76));
    // What is missing is missed there too.
    sell(file, 100, { entry: [...sale.slice(0, 2), ...owedByBuyer] });
    // Here the sale has lost its own 19, and the 7.6 in the same entry does count against it: 19 -
    // 7.6 = 11.40.
    expect(String((await rowOf('TVA-002', file))?.[3])).toContain('Diferența: 11,40 RON');
  });

  // Both invoices have number 1 but different customers, with 190 and 19 of VAT. Only the second
  // is posted wrongly, at 9. Matching by number would mix the amounts, so the single item has to
  // show 19 against 9.
  test('invoices of the same number keep their own amounts', async () => {
    const file = emptyBooks();
    sell(file, 1000, { invoice_no: '1' });
    sell(file, 100, { invoice_no: '1', customer: 'Librăria Veche SRL' });
    postedVat(file).credit_amount = 9;
    const details = String((await rowOf('TVA-002', file))?.[3]);
    expect(details.match(/<li>/g)).toHaveLength(1);
    expect(details).toContain('TVA din factură: 19,00 RON, TVA contabilizat (ct. 4427/4428): 9,00 RON');
  });

  // After the renumbering, both journals use the ids 1 to 3, so an id alone points to a sale and
  // to a closing entry. The assertion on the ids makes sure that this clash really exists before
  // the check runs. The added sale of 700 bears no VAT, hence still 950.
  test('entries of other journals with the id of an invoice are not its own', async () => {
    const file = auditFile();
    sell(file, 700, { lines: [{ account_id: '704', amount: 700, tax_code: '000000' }] });
    file.closeMonths();
    numberByJournal(file);
    const ids = (journal: string) =>
      file.transactions.filter(({ journal_id }) => journal_id === journal).map((one) => one.transaction_id);
    expect([ids('VANZ'), ids('NOTE')]).toEqual([
      ['1', '2', '3'],
      ['1', '2', '3'],
    ]);
    expect(await rowOf('TVA-002', file)).toEqual(allClear(950));
  });

  // With the id 1 on all entries and invoices, the id says nothing, and the result must still be
  // the 950 of the untouched books.
  test('entries that all have one id are told apart by their customers', async () => {
    const file = auditFile();
    file.closeMonths();
    for (const one of [...file.transactions, ...file.sales]) one.transaction_id = '1';
    expect(await rowOf('TVA-002', file)).toEqual(allClear(950));
  });
});

describe('TVA-003: the tax table holds Romanian rates', () => {
  const rate = (tax_percentage: number, tax_code: string, tax_code_description = '') => ({
    tax_type: '300',
    description: 'TVA',
    tax_code,
    tax_code_description,
    tax_percentage,
    base_rate: 100,
    country: 'RO',
  });
  const unusual = (details: string) => [
    'TVA-003',
    'avertisment',
    'Cote TVA nestandard detectate',
    `Cote nestandard: ${details}`,
  ];

  // The tax table repeats a rate and an invoice repeats a line, yet each is named once. Two
  // suppliers with the same invoice number are both named, and an empty date shows as a question
  // mark. Code 310399 has no invoice, so its journal lines stand in, one text per account. An
  // empty code is still reported, without uses.
  test('an unusual rate comes with the documents that use it', async () => {
    const file = emptyBooks();
    file.taxes.push(rate(24, '301101', 'Achiziții <24%>'), rate(24, '301101', 'Achiziții <24%>'));
    file.taxes.push(rate(19.5, '310399'), rate(20, ''), rate(20, '301199'));
    const lines = [{ account_id: '604', amount: 100, tax_code: '301101' }];
    file.purchase({ supplier: 'Papetărie SRL', invoice_no: '1', lines: [...lines, ...lines] });
    file.purchase({ supplier: 'Servicii SRL', invoice_no: '1', invoice_date: '', lines });
    file.sale({
      customer: 'Atelier Nord SRL',
      invoice_no: 'EX-7',
      lines: [{ account_id: '704', amount: 100, tax_code: '301101' }],
    });
    const { transaction_id } = file.post([
      debit('5311', 5, { tax_type: '300', tax_code: '310399' }),
      credit('704', 5, { tax_type: '300', tax_code: '310399' }),
    ]);
    expect(await rowOf('TVA-003', file)).toEqual(
      unusual(
        '24% (TaxCode=301101 "Achiziții &lt;24%&gt;"): ' +
          `Fact.cumpărare 1 din 01.03.2025 (furnizor Papetărie SRL); ` +
          `Fact.cumpărare 1 din ? (furnizor Servicii SRL); ` +
          `Fact.vânzare EX-7 din 01.03.2025 (client Atelier Nord SRL)` +
          ` | 19,5% (TaxCode=310399): Tranzacție ${transaction_id} cont 5311; Tranzacție ${transaction_id} cont 704` +
          ' | 20% (TaxCode=?) | 20% (TaxCode=301199)',
      ),
    );
  });

  // Twelve sales use the code; the list stops at ten.
  test('ten invoices of a kind are named', async () => {
    const file = emptyBooks();
    file.taxes.push(rate(24, '310301'));
    for (let i = 0; i < 12; i += 1)
      sell(file, 10, { lines: [{ account_id: '704', amount: 10, tax_code: '310301' }] });
    expect(String((await rowOf('TVA-003', file))?.[3]).match(/Fact\.vânzare/g)).toHaveLength(10);
  });

  // Codes run from 90 upwards, so the 200th rate is 9199 and 33,000 - 200 = 32,800 are only
  // counted.
  test('of countless rates the first 200 are named', async () => {
    const file = emptyBooks();
    for (let i = 0; i < 33_000; i += 1) file.taxes.push(rate(33, `9${i}`));
    const details = String((await rowOf('TVA-003', file))?.[3]);
    expect(details.match(/33%/g)).toHaveLength(200);
    expect(details).toMatch(/TaxCode=9199\) \| … și încă 32\.800$/);
  });

  // Code 308301 passes by its prefix and 301500 by its description, whatever the case of the
  // letters. The 16% row is of tax type 150 and isn't looked at. An 8% rate with neither mark is
  // reported.
  test('farmers are compensated with 8%, others have no such rate', async () => {
    const file = emptyBooks();
    file.taxes.push(rate(8, '308301'), rate(8, '301500', 'Regim special pentru AGRICULTORI'));
    // Nobody corrects an invoice of 2015 here: the code is only listed.
    file.taxes.push(rate(24, '300905'), rate(21, '310321'), rate(11, '310311'), {
      ...rate(16, '150001'),
      tax_type: '150',
    });
    expect(await rowOf('TVA-003', file)).toEqual([
      'TVA-003',
      'ok',
      'Cotele TVA folosite există în lege',
      'Cotele TVA folosite sunt standard (0%, 5%, 9%, 11%, 19%, 21%), iar vânzările noi au cotele în vigoare',
    ]);
    file.taxes.push(rate(8, '301501', 'Achiziții'));
    expect(await rowOf('TVA-003', file)).toEqual(unusual('8% (TaxCode=301501 "Achiziții")'));
  });
});

test('TVA-003: codes that the table of taxes lists with 0% are named once, where invoices have them', async () => {
  const file = auditFile();
  for (const tax of file.taxes) tax.tax_percentage = 0;
  // A copy of a listed tax gets a code that no invoice has. It is at 0% as well but must be
  // missing from the message, which names used codes only.
  const [unused] = file.taxes.slice(1);
  if (unused) file.taxes.push({ ...unused, tax_code: '300901' });
  const row = await rowOf('TVA-003', file);
  expect(row?.slice(0, 3)).toEqual(['TVA-003', 'avertisment', 'Coduri de TVA cu cota 0% în tabelul de taxe']);
  expect(row?.[3]).toContain('nomenclatorul ANAF: 301104 (21%), 310309 (19%).');
});

// The rate of code 310309 may be used on new invoices up to the 15th of the month after it ended,
// so August 15 passes and August 16 doesn't. A negative line on 709 is a discount and leaves the
// invoice a new sale; one on 704 makes it a correction, which may keep the old rate.
describe('TVA-003: new sales have the rate of their day', () => {
  const line = { account_id: '704', amount: 100, tax_code: '310309' };
  test.each([
    ['invoiced in time', '2025-08-15', [line], {}, 'ok'],
    ['invoiced too late', '2025-08-16', [line], {}, 'avertisment'],
    ['with a discount', '2026-05-05', [line, { ...line, account_id: '709', amount: -9 }], {}, 'avertisment'],
    ['a credit note', '2026-05-05', [{ ...line, amount: -100 }], {}, 'ok'],
    ['a correction of the price', '2026-05-05', [line, { ...line, amount: -90 }], {}, 'ok'],
    ['a corrected invoice', '2026-05-05', [line], { invoice_type: '384' }, 'ok'],
    ['a home that was promised before', '2026-05-05', [{ ...line, tax_code: '310357' }], {}, 'ok'],
  ])('%s', async (_case, invoice_date, lines, changes, status) => {
    // The period begins in the month of the invoice, because the check decides by the end of the
    // period which rates are over.
    const file = emptyBooks({ start_date: `${invoice_date.slice(0, 7)}-01` });
    file.sale({ customer: 'Atelier Nord SRL', invoice_date, lines, ...changes });
    expect((await rowOf('TVA-003', file))?.[1]).toBe(status);
  });
});

// Arrears up to 100 lei are let pass: 5000 - 4900.5 = 99.5 gives no row, 5000 - 4899 = 101 gives
// one.
test.each([
  { paid: 4900.5, gives: [] },
  {
    paid: 4899,
    gives: [
      [
        'TVA-004',
        'avertisment',
        'TVA de plată restant: 101,00 RON',
        'Sold inițial TVA de plată (4423): 5.000,00, plătit în lună: 4.899,00, restant: 101,00. ' +
          'Asigurați-vă că plătiți la timp pentru a evita executarea silită.',
        0,
        101,
      ],
    ],
  },
])('TVA-004: $paid of 5000 lei of VAT are paid', async ({ paid, gives }) => {
  const file = emptyBooks();
  // Both the opening balance and the payment are split between 4423 and a subaccount, so the test
  // fails if only the main account is summed.
  file.account('4423', { opening_credit_balance: 4000 });
  file.account('4423.1', { opening_credit_balance: 1000 });
  file.post([debit('4423', paid - 100), debit('4423.1', 100), credit('5121', paid)]);
  expect(await rowsOf({ check: verifyTVANeplatit }, file)).toEqual(gives);
});
