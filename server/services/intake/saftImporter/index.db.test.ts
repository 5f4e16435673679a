/*
 * Runs whole imports against a real database and compares the rows they leave with the XML that
 * went in. Each case builds its content as a string, a buffer or a fixture object and hands it to
 * importFixture, which resolves with the import's id and its counts or rejects with the message
 * for the user. The cases share one database and do not clear it, so they look rows up by import
 * id or by user, or take the newest import when a refusal returned no id. The first group pins
 * down the columns, and the later ones cover split entries, the header, limits, parent links,
 * order and refusals.
 */
import { beforeAll, describe, expect, it } from 'vitest';
import { auditFile, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { pdfForm } from '../../../../test/fixtures/declarations.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import { waysToWrite } from '../../../../test/fixtures/waysToWrite.ts';
import { getDatabase, type Row } from '../../../config/database.ts';
import { ensureJournalTotals } from '../../books/journal/journalTotals.ts';
import { importTables } from '../importDeletion.ts';
import { migrate } from '../../../migrate/index.ts';

const db = getDatabase();
// The tables must exist before the first import. Vitest waits for a promise that a hook returns
// before it starts the cases.
beforeAll(migrate);

/** The rows of an import without the keys that the database gives. */
async function stored(table: string, importId: number): Promise<Row[]> {
  // A placeholder can bind a value but not a table name, so the name goes into the SQL text.
  // Ordering by id gives the rows a fixed order, which the comparisons of whole arrays below rely
  // on.
  const rows = await db.all(`SELECT * FROM ${table} WHERE import_id = ? ORDER BY id`, [importId]);
  // These two keys differ from import to import. The other columns stay, so toEqual against these
  // rows fails when a table gains a column that the expectation does not list. Links to a parent,
  // such as invoice_id, stay too and are matched by type.
  return rows.map(({ id, import_id, ...row }) => row);
}

/** Wraps sections in the least that a file must have. */
const file = (sections: string, header = '') =>
  `<?xml version="1.0"?><AuditFile><Header>${header}</Header>${sections}</AuditFile>`;

describe('every column takes its element', () => {
  // Four different values, two of them with decimals and one negative, so that a swapped column, a
  // lost fraction or a lost sign shows.
  const balances = `<OpeningDebitBalance>1.5</OpeningDebitBalance><OpeningCreditBalance>2</OpeningCreditBalance>
    <ClosingDebitBalance>3</ClosingDebitBalance><ClosingCreditBalance>-4.25</ClosingCreditBalance>`;
  const balanceColumns = {
    opening_debit_balance: 1.5,
    opening_credit_balance: 2,
    closing_debit_balance: 3,
    closing_credit_balance: -4.25,
  };
  // The second Address holds another city and neither region nor country. The columns must come
  // from the first one, so Bacău may not replace Iași.
  const partner = (name: string, id: string) => `<${name}><CompanyStructure>
      <RegistrationNumber>RN</RegistrationNumber><Name>Ion &amp; Fiii</Name>
      <Address><City>Iași</City><Region>RO-IS</Region><Country>RO</Country></Address>
      <Address><City>Bacău</City></Address>
      <TaxRegistration><TaxRegistrationNumber>RO18547290</TaxRegistrationNumber></TaxRegistration>
    </CompanyStructure>${id}<AccountID>401.10</AccountID>${balances}</${name}>`;
  // The name is expected as the file writes it, with &amp; still escaped. The tax number keeps its
  // RO prefix here, while the company's own code in the header loses it.
  const partnerColumns = {
    registration_number: 'RN',
    name: 'Ion &amp; Fiii',
    address_city: 'Iași',
    address_region: 'RO-IS',
    address_country: 'RO',
    tax_registration_number: 'RO18547290',
    account_id: '401.10',
    ...balanceColumns,
  };
  // The second TaxInformation has only a type, 301. The row must keep 300 from the first and not
  // mix the two.
  const tax = `<TaxInformation><TaxType>300</TaxType><TaxCode>301104</TaxCode><TaxBase>77</TaxBase>
      <TaxAmount><Amount>19</Amount></TaxAmount></TaxInformation>
    <TaxInformation><TaxType>301</TaxType></TaxInformation>`;
  // TaxBase is left out because only payment_lines is expected to have it; that table adds
  // tax_base: 77 by itself.
  const taxColumns = { tax_type: '300', tax_code: '301104', tax_amount: 19 };
  // The amount is 100 × 4.97 = 497. The three numbers differ, so an amount stored in the wrong
  // column is noticed.
  const inEuro = `<Amount>497</Amount><CurrencyCode>EUR</CurrencyCode><CurrencyAmount>100</CurrencyAmount>
    <ExchangeRate>4.97</ExchangeRate>`;
  const euroColumns = { currency_code: 'EUR', currency_amount: 100, exchange_rate: 4.97 };
  // Sales and purchase invoices differ only in the partner element passed in. The leading zeros
  // are deliberate test data: InvoiceNo 0012 must stay text, while Period 03 and LineNumber 010
  // must become the numbers 3 and 10.
  const invoice = (partnerInfo: string) => `<Invoice><InvoiceNo>0012</InvoiceNo>${partnerInfo}
    <AccountID>4111</AccountID><Period>03</Period><PeriodYear>2025</PeriodYear><InvoiceDate>2025-03-02</InvoiceDate>
    <InvoiceType>380</InvoiceType><SelfBillingIndicator>389</SelfBillingIndicator><TransactionID>T 1</TransactionID>
    <InvoiceLine><LineNumber>010</LineNumber><AccountID>707</AccountID><Quantity>2</Quantity><UnitPrice>50</UnitPrice>
      <TaxPointDate>2025-03-01</TaxPointDate><Description>Cuie</Description><InvoiceLineAmount>${inEuro}</InvoiceLineAmount>
      <DebitCreditIndicator>C</DebitCreditIndicator>${tax}</InvoiceLine></Invoice>`;
  // The transaction id is written "T 1" here, with a tab and outer spaces in the journal, and with
  // a no-break space in the payment. Each must be stored as T1, otherwise the same id would not
  // match across the tables.
  const invoiceColumns = {
    invoice_no: '0012',
    account_id: '4111',
    period: 3,
    period_year: 2025,
    invoice_date: '2025-03-02',
    invoice_type: '380',
    self_billing_indicator: '389',
    transaction_id: 'T1',
  };
  // The line repeats the number of its invoice, which the XML gives only on the parent. The
  // database chooses invoice_id, so only its type is checked here; whether it points to the right
  // parent is checked further down with repeated keys.
  const invoiceLine = {
    invoice_no: '0012',
    line_number: 10,
    account_id: '707',
    quantity: 2,
    unit_price: 50,
    tax_point_date: '2025-03-01',
    description: 'Cuie',
    amount: 497,
    ...euroColumns,
    debit_credit_indicator: 'C',
    ...taxColumns,
    invoice_id: expect.any(Number),
  };
  // The tax table yields a row for each TaxCodeDetails, not for each entry: type 300 gives two
  // rows, and type 000, which has no details, gives none. The second code omits its rate and
  // country to bring out the defaults.
  const xml = file(
    `<MasterFiles>
      <GeneralLedgerAccounts><Account><AccountID>401.10</AccountID><AccountDescription>Furnizori</AccountDescription>
        <StandardAccountID>401</StandardAccountID><AccountType>Pasiv</AccountType>${balances}</Account></GeneralLedgerAccounts>
      <Customers>${partner('Customer', '<CustomerID>0400783</CustomerID>')}</Customers>
      <Suppliers>${partner('Supplier', '<SupplierID>+40</SupplierID>')}</Suppliers>
      <TaxTable><TaxTableEntry><TaxType>300</TaxType><Description>TVA</Description>
        <TaxCodeDetails><TaxCode>1</TaxCode><Description>Normală</Description><TaxPercentage>0.21</TaxPercentage>
          <BaseRate>100</BaseRate><Country>BG</Country></TaxCodeDetails>
        <TaxCodeDetails><TaxCode>2</TaxCode></TaxCodeDetails></TaxTableEntry>
        <TaxTableEntry><TaxType>000</TaxType></TaxTableEntry></TaxTable>
    </MasterFiles>
    <GeneralLedgerEntries><NumberOfEntries>1</NumberOfEntries><Journal><JournalID>J1</JournalID>
      <Description>Bancă</Description><Type>B</Type>
      <Transaction><TransactionID> T\t1 </TransactionID><Period>3</Period><PeriodYear>2025</PeriodYear>
        <TransactionDate>2025-03-02</TransactionDate><SourceID>ana</SourceID><TransactionType>N</TransactionType>
        <Description>Notă</Description><SystemEntryDate>2025-03-03</SystemEntryDate>
        <GLPostingDate>2025-03-04</GLPostingDate><CustomerID>c</CustomerID><SupplierID>s</SupplierID><SystemID>y</SystemID>
        <TransactionLine><RecordID>1</RecordID><AccountID>5124</AccountID><SourceDocumentID>D1</SourceDocumentID>
          <CustomerID>c1</CustomerID><SupplierID>s1</SupplierID><Description>Linie</Description>
          <DebitAmount>${inEuro}</DebitAmount>${tax}</TransactionLine></Transaction></Journal></GeneralLedgerEntries>
    <SourceDocuments>
      <SalesInvoices>${invoice('<CustomerInfo><CustomerID>c</CustomerID></CustomerInfo>')}</SalesInvoices>
      <PurchaseInvoices>${invoice('<SupplierInfo><SupplierID>s</SupplierID></SupplierInfo>')}</PurchaseInvoices>
      <Payments><Payment><PaymentRefNo>1</PaymentRefNo><Period>3</Period><PeriodYear>2025</PeriodYear>
        <TransactionID>T\u00a01</TransactionID><TransactionDate>2025-03-02</TransactionDate><PaymentMethod>42</PaymentMethod>
        <Description>OP</Description><PaymentLine><LineNumber>1</LineNumber><AccountID>401</AccountID>
          <CustomerID>c</CustomerID><SupplierID>s</SupplierID><Description>Plată</Description>
          <DebitCreditIndicator>D</DebitCreditIndicator><PaymentLineAmount>${inEuro}</PaymentLineAmount>${tax}
        </PaymentLine></Payment></Payments>
    </SourceDocuments>`,
  );
  // Keyed by table name, with the full rows in order of id. A rate of 0.21 is expected as 21
  // percent, a missing tax country as RO, missing numbers as 0 and a missing description as an
  // empty string. The journal line has only a debit, so its credit is 0.
  const expected: Record<string, Record<string, unknown>[]> = {
    conturi: [
      {
        account_id: '401.10',
        account_description: 'Furnizori',
        standard_account_id: '401',
        account_type: 'Pasiv',
        ...balanceColumns,
      },
    ],
    suppliers: [{ supplier_id: '+40', ...partnerColumns }],
    customers: [{ customer_id: '0400783', ...partnerColumns }],
    tax_table: [
      {
        tax_type: '300',
        description: 'TVA',
        tax_code: '1',
        tax_code_description: 'Normală',
        tax_percentage: 21,
        base_rate: 100,
        country: 'BG',
      },
      {
        tax_type: '300',
        description: 'TVA',
        tax_code: '2',
        tax_code_description: '',
        tax_percentage: 0,
        base_rate: 0,
        country: 'RO',
      },
    ],
    journals: [{ journal_id: 'J1', description: 'Bancă', type: 'B' }],
    tranzactii: [
      {
        journal_id: 'J1',
        transaction_id: 'T1',
        period: 3,
        period_year: 2025,
        transaction_date: '2025-03-02',
        source_id: 'ana',
        transaction_type: 'N',
        description: 'Notă',
        system_entry_date: '2025-03-03',
        gl_posting_date: '2025-03-04',
        customer_id: 'c',
        supplier_id: 's',
        system_id: 'y',
      },
    ],
    transaction_lines: [
      {
        journal_id: 'J1',
        transaction_id: 'T1',
        record_id: '1',
        account_id: '5124',
        source_document_id: 'D1',
        customer_id: 'c1',
        supplier_id: 's1',
        description: 'Linie',
        debit_amount: 497,
        credit_amount: 0,
        ...euroColumns,
        ...taxColumns,
        tranzactie_id: expect.any(Number),
      },
    ],
    purchase_invoices: [{ supplier_id: 's', ...invoiceColumns }],
    purchase_invoice_lines: [invoiceLine],
    sales_invoices: [{ customer_id: 'c', ...invoiceColumns }],
    sales_invoice_lines: [invoiceLine],
    payments: [
      {
        payment_ref_no: '1',
        period: 3,
        period_year: 2025,
        transaction_id: 'T1',
        transaction_date: '2025-03-02',
        payment_method: '42',
        description: 'OP',
      },
    ],
    payment_lines: [
      {
        payment_ref_no: '1',
        payment_id: expect.any(Number),
        line_number: 1,
        account_id: '401',
        customer_id: 'c',
        supplier_id: 's',
        description: 'Plată',
        debit_credit_indicator: 'D',
        amount: 497,
        ...euroColumns,
        ...taxColumns,
        tax_base: 77,
      },
    ],
  };

  // The same rows must come out of each form. The pattern puts a prefix after "<" or "</" only
  // before a capital letter, so the XML declaration stays as it is. No xmlns declares that prefix.
  // In the UTF-16 form the encoding shows only in the bytes, which begin with a byte order mark,
  // since the declaration names none.
  it.each([
    ['plain', xml],
    // As most accounting programs write it.
    ['with prefixes', xml.replace(/<(\/?)(?=[A-Z])/g, '<$1nsSAFT:')],
    ['in UTF-16', Buffer.from(`\ufeff${xml}`, 'utf16le')],
    ['attached to a PDF form', pdfForm(xml)],
  ])('%s', async (_form, content) => {
    const { importId, stats } = await importFixture(db, content);
    // The second argument of expect puts the table's name in the failure message, which the loop
    // would otherwise hide.
    for (const [table, rows] of Object.entries(expected))
      expect(await stored(table, importId), table).toEqual(rows);
    // The two invoices are one sale and one purchase, counted together. Lines do not count: the
    // entry and the payment count as one each.
    expect(stats).toEqual({ totalAccounts: 1, totalJournalEntries: 1, totalInvoices: 2, totalPayments: 1 });
  });
});

it('counts an entry in pieces once', async () => {
  const { stats } = await importFixture(db, auditFile());
  // Inside this case the name hides the helper above and holds a fixture object, which the next
  // line changes in place before it is imported.
  const file = auditFile();
  waysToWrite['each line of an entry by itself']?.(file);
  expect((await importFixture(db, file)).stats).toEqual(stats);
});

// The first piece gives the entry its description. A line whose own text is empty or just "-"
// takes the text of its piece, and a line with real text keeps it: "-" becomes Chirie, the empty
// one Comision, and Extras 7 stays. Without this, merging the pieces would lose Comision.
it('keeps the text of every piece of an entry, in older imports too', async () => {
  const piece = (id: number, text: string, textOfLine: string, amount: string) =>
    `<Transaction><TransactionID>${id}</TransactionID><Description>${text}</Description><TransactionLine>
      <Description>${textOfLine}</Description>${amount}</TransactionLine></Transaction>`;
  // The ids decide whether the three pieces are one entry. Together they balance, 10 + 5 in debit
  // against 15 in credit, though no single piece does.
  const pieces = (ids: number[]) => {
    const [rent = 0, fee = 0, bank = 0] = ids;
    return file(`<GeneralLedgerEntries><Journal>
      ${piece(rent, 'Chirie', '-', '<DebitAmount><Amount>10</Amount></DebitAmount>')}
      ${piece(fee, 'Comision', '', '<DebitAmount><Amount>5</Amount></DebitAmount>')}
      ${piece(bank, 'Bancă', 'Extras 7', '<CreditAmount><Amount>15</Amount></CreditAmount>')}
      </Journal></GeneralLedgerEntries>`);
  };
  const { importId, stats } = await importFixture(db, pieces([1, 1, 1]));
  expect(stats.totalJournalEntries).toBe(1);
  // Imports the pieces as three separate entries first, then gives them the same id by hand. That
  // rebuilds the state of an import whose pieces were stored as rows of their own.
  const { importId: older } = await importFixture(db, pieces([1, 2, 3]));
  await db.run("UPDATE tranzactii SET transaction_id = '1' WHERE import_id = ?", [older]);
  // Clears the totals before ensureJournalTotals is called, so it meets an import that has none
  // yet.
  await db.run('UPDATE imports SET journal_totals = NULL WHERE id = ?', [older]);
  await ensureJournalTotals(older);
  for (const id of [importId, older]) {
    // For an array, toMatchObject also compares the length, so the three rows of the older import
    // must have become one.
    expect(await stored('tranzactii', id)).toMatchObject([{ description: 'Chirie' }]);
    const lines = await stored('transaction_lines', id);
    expect(lines.map(({ description }) => description)).toEqual(['Chirie', 'Comision', 'Extras 7']);
  }
});

describe('the header', () => {
  const criteria = (content: string) => `<SelectionCriteria>${content}</SelectionCriteria>`;

  // Two dates give the period: 2024-01-01 becomes month 1 of 2024. With only one date the numbers
  // are used, so the start in May is ignored and the period is 1 to 12. An empty header gives
  // zeros, which the label prints as blanks, hence "/ - /". The company code loses its space and
  // leading zeros. Two Contact elements leave the email empty instead of picking one.
  it.each([
    [
      criteria(
        '<SelectionStartDate>2024-01-01</SelectionStartDate><SelectionEndDate>2024-03-31</SelectionEndDate>',
      ),
      {
        perioada: '1/2024 - 3/2024',
        period_start: 1,
        period_start_year: 2024,
        period_end: 3,
        period_end_year: 2024,
      },
    ],
    [
      criteria(`<SelectionStartDate>2024-05-01</SelectionStartDate><PeriodStart>1</PeriodStart>
        <PeriodStartYear>2024</PeriodStartYear><PeriodEnd>12</PeriodEnd><PeriodEndYear>2024</PeriodEndYear>`),
      {
        perioada: '1/2024 - 12/2024',
        period_start: 1,
        period_start_year: 2024,
        period_end: 12,
        period_end_year: 2024,
      },
    ],
    ['', { perioada: '/ - /', period_start: 0, period_end_year: 0, currency: 'RON', cui: '' }],
    [
      `<DefaultCurrencyCode>EUR</DefaultCurrencyCode><TaxAccountingBasis>A</TaxAccountingBasis><SoftwareID>X</SoftwareID>
       <HeaderComment>L</HeaderComment><SegmentIndex>2</SegmentIndex><TotalSegmentsInsequence>3</TotalSegmentsInsequence>
       <Company><RegistrationNumber> 0012345674</RegistrationNumber><Name>Unu</Name><Contact><Email>a@b.ro</Email></Contact>
       <TaxRegistration><TaxType>100010</TaxType></TaxRegistration></Company>`,
      {
        currency: 'EUR',
        tax_accounting_basis: 'A',
        software: 'X',
        header_comment: 'L',
        segment_index: 2,
        total_segments: 3,
        cui: '12345674',
        company_name: 'Unu',
        company_email: 'a@b.ro',
        company_tax_type: '100010',
      },
    ],
    [
      '<Company><Contact><Email>a@b.ro</Email></Contact><Contact><Email>c@d.ro</Email></Contact></Company>',
      { company_email: '' },
    ],
  ])('%#', async (header, expected) => {
    const { importId } = await importFixture(db, file('', header));
    // The row has more columns than each case names, so only the named ones are compared. The
    // status shows that the import ran to its end, since it reads processing until then.
    expect(await db.get('SELECT * FROM imports WHERE id = ?', [importId])).toMatchObject({
      ...expected,
      status: 'imported',
    });
  });

  it('brings a new company among the firms of the user, once', async () => {
    // A user of its own, because the firms are looked up by user and the first one becomes the
    // default.
    const userId = await createUser(db);
    // The first two codes both clean to 12345674, so they are one firm, which keeps the name from
    // the first import. The third is a new firm and does not take over as default.
    for (const cui of ['RO12345674', '0012345674', '18547290']) {
      await importFixture(db, emptyBooks({ cui, company_name: `Firma ${cui}` }), { userId });
    }
    expect(
      await db.all('SELECT cui, denumire, is_default FROM firme WHERE user_id = ? ORDER BY id', [userId]),
    ).toEqual([
      { cui: '12345674', denumire: 'Firma RO12345674', is_default: 1 },
      { cui: '18547290', denumire: 'Firma 18547290', is_default: 0 },
    ]);
  });
});

// Line one has both sides: both amounts stay, but EUR wins over USD. Line two has an empty debit,
// so USD comes from the credit, and its rate of 0 is stored as 1. Line three has neither side and
// falls back to RON, with amount 0 and rate 1.
it('takes the currency of a journal line from its debit, unless that is empty', async () => {
  const amounts = [
    '<DebitAmount><Amount>5</Amount><CurrencyCode>EUR</CurrencyCode></DebitAmount><CreditAmount><Amount>7</Amount><CurrencyCode>USD</CurrencyCode></CreditAmount>',
    '<DebitAmount/><CreditAmount><Amount>7</Amount><CurrencyCode>USD</CurrencyCode><ExchangeRate>0</ExchangeRate></CreditAmount>',
    '',
  ];
  const lines = amounts.map((amount) => `<TransactionLine>${amount}</TransactionLine>`).join('');
  const { importId } = await importFixture(
    db,
    file(
      `<GeneralLedgerEntries><Journal><Transaction>${lines}</Transaction></Journal></GeneralLedgerEntries>`,
    ),
  );
  expect(await stored('transaction_lines', importId)).toMatchObject([
    { debit_amount: 5, credit_amount: 7, currency_code: 'EUR', currency_amount: 0, exchange_rate: 1 },
    { debit_amount: 0, credit_amount: 7, currency_code: 'USD', currency_amount: 0, exchange_rate: 1 },
    { debit_amount: 0, credit_amount: 0, currency_code: 'RON', currency_amount: 0, exchange_rate: 1 },
  ]);
});

// An emoji takes two UTF-16 units, so a cut that falls inside the first one must leave the 99
// digits and not half a character. The line number exceeds a signed 32-bit integer, whose maximum
// is 2147483647, and becomes 0. Debitor is cut to five characters.
it('takes texts and numbers that no column could hold', async () => {
  const payment = `<Payment><PaymentRefNo>${'1'.repeat(99)}🧾🧾</PaymentRefNo>
    <Description>${'ș'.repeat(70_000)}</Description><PaymentLine>
    <LineNumber>99999999999</LineNumber><DebitCreditIndicator>Debitor</DebitCreditIndicator></PaymentLine></Payment>`;
  const { importId } = await importFixture(
    db,
    file(`<SourceDocuments><Payments>${payment}</Payments></SourceDocuments>`),
  );
  expect(await stored('payment_lines', importId)).toMatchObject([
    { payment_ref_no: '1'.repeat(99), line_number: 0, debit_credit_indicator: 'Debit' },
  ]);
});

it('repeats no endless text on the lines of its element', async () => {
  // This is 236 + 20 × 6 = 356 characters as written, but 472 + 120 = 592 bytes in UTF-8. It must
  // survive whole, so the limit of 500 has to count characters and not bytes.
  const allowed = `${'ș'.repeat(236)}${'&quot;'.repeat(20)}`;
  // Two pieces with the same id, one for each side, whose lines have no text of their own. Each
  // line therefore takes the entry's description, which is how a long text would multiply.
  const entry = (id: number, text: string) => {
    const lines = ['Debit', 'Credit'].map(
      (
        side,
      ) => `<Transaction><TransactionID>${id}</TransactionID><Description>${text}</Description><TransactionLine>
        <${side}Amount><Amount>1</Amount></${side}Amount></TransactionLine></Transaction>`,
    );
    return lines.join('');
  };
  // Two details under one entry put its description on two rows.
  const taxes = (text: string) =>
    `<TaxTableEntry><Description>${text}</Description><TaxCodeDetails/><TaxCodeDetails/></TaxTableEntry>`;
  const endless = 'x'.repeat(20_000);
  const { importId } = await importFixture(
    db,
    file(`<MasterFiles><TaxTable>${taxes(endless)}${taxes(allowed)}</TaxTable></MasterFiles>
      <GeneralLedgerEntries><Journal>${entry(1, endless)}${entry(2, allowed)}</Journal></GeneralLedgerEntries>`),
  );
  const cut = endless.slice(0, 500);
  // Each table holds four rows, two for each text: the endless one cut to 500 characters, the
  // allowed one unchanged.
  for (const table of ['tax_table', 'transaction_lines']) {
    const texts = (await stored(table, importId)).map(({ description }) => description);
    expect(texts, table).toEqual([cut, cut, allowed, allowed]);
  }
});

it('ties every line to its own parent, though keys repeat', async () => {
  const books = emptyBooks();
  // The three suppliers share the same invoice number, payment number and transaction id. Only the
  // row ids can tell their records apart, so a lookup by number would tie lines to the wrong
  // parent.
  for (const [supplier, amount] of Object.entries({ Unu: 10, Doi: 20, Trei: 30 })) {
    books.purchase({ supplier, invoice_no: '1', lines: [{ account_id: '628', amount }] });
    books.pay({ supplier, amount, payment_ref_no: '1', transaction_id: '7' });
  }
  const { importId } = await importFixture(db, books);
  // Adds the filter and the order to the query, which must therefore call its table of lines
  // "line".
  const pairs = (sql: string) => db.all(`${sql} WHERE line.import_id = ? ORDER BY line.id`, [importId]);
  const suppliers = await db.all('SELECT supplier_id FROM suppliers WHERE import_id = ? ORDER BY id', [
    importId,
  ]);

  // The amounts 10, 20 and 30 identify the suppliers: line i must lead through its invoice to
  // supplier i, with 10 × (i + 1).
  expect(
    await pairs(`SELECT supplier_id, amount FROM purchase_invoice_lines line
      JOIN purchase_invoices invoice ON invoice.id = line.invoice_id`),
  ).toEqual(suppliers.map((supplier, i) => ({ ...supplier, amount: 10 * (i + 1) })));
  const payments = await pairs('SELECT payment_id, amount FROM payment_lines line');
  expect(new Set(payments.map(({ payment_id }) => payment_id)).size).toBe(3);
  // DISTINCT leaves a single row with 1 only if each joined line has the supplier of its entry;
  // one mismatch would add another row.
  expect(
    await pairs(`SELECT DISTINCT entry.supplier_id = line.supplier_id AS same FROM transaction_lines line
      JOIN tranzactii entry ON entry.id = line.tranzactie_id AND entry.transaction_id = line.transaction_id`),
  ).toEqual([{ same: 1 }]);
});

// Entry B has 25,000 lines between two entries of two lines each. If its lines were written in
// several goes, C must still wait for the last of them.
it('writes an entry of more lines than go at once in its order, before the next one', async () => {
  const entry = (id: string, lines: number) => {
    const line = (_: unknown, i: number) => `<TransactionLine><RecordID>${i}</RecordID></TransactionLine>`;
    return `<Transaction><TransactionID>${id}</TransactionID>${Array.from({ length: lines }, line).join('')}</Transaction>`;
  };
  const { importId } = await importFixture(
    db,
    file(
      `<GeneralLedgerEntries><Journal>${entry('A', 2)}${entry('B', 25_000)}${entry('C', 2)}</Journal></GeneralLedgerEntries>`,
    ),
  );
  // Record ids start again at 0 in each entry, so the entry's id is read as well: A0 and B0 are
  // different lines.
  const lines = await db.all<{ record_id: string; entry: string }>(
    `SELECT record_id, entry.transaction_id AS entry FROM transaction_lines line
     JOIN tranzactii entry ON entry.id = line.tranzactie_id WHERE line.import_id = ? ORDER BY line.id`,
    [importId],
  );
  const expected = ['A0', 'A1', ...Array.from({ length: 25_000 }, (_, i) => `B${i}`), 'C0', 'C1'];
  // The length has to be checked too, because the search below looks only at lines that exist and
  // would not notice missing ones at the end.
  expect(lines.length).toBe(expected.length);
  // Looks for the first line out of place; -1 means there is none among the 25,004.
  expect(lines.findIndex(({ record_id, entry }, i) => `${entry}${record_id}` !== expected[i])).toBe(-1);
});

it('knows its company while the rest is still being read', async () => {
  // In the replacement, $& stands for the matched closing tag, so the 200,000 spaces come after
  // it. They put a long stretch of input between the header and the point where the file breaks
  // off.
  const xml = auditFile()
    .xml()
    .replace('</Header>', `$&${' '.repeat(200_000)}`);
  await expect(importFixture(db, xml.slice(0, -500))).rejects.toThrow('incomplet');
  // A rejected import returns no id, so the newest row is taken. The company and the period are
  // already there although the rest failed, and the status has not moved on from processing.
  expect(await db.get('SELECT cui, period_end, status FROM imports ORDER BY id DESC')).toEqual({
    cui: '12345674',
    period_end: 3,
    status: 'processing',
  });
});

describe('a bad file is refused in plain words and leaves nothing', () => {
  const whole = auditFile().xml();
  const notAnAuditFile = 'Fișierul nu conține un element AuditFile valid';
  const foreign = '<Header><AuditFileCountry>NO</AuditFileCountry></Header>';

  // The tag cut ends in "</Pa". The middle cut removes an opening tag with 400 characters after
  // it, so the tags no longer pair and the file counts as damaged, not incomplete. Portugal is
  // named only in the namespace, as its Header is empty. The nested and the empty-account files
  // are also unclosed, yet must be refused for their depth or their empty records. The last case
  // is a UTF-16 byte order mark and one byte of a two-byte unit.
  it.each([
    ['empty', '', notAnAuditFile],
    ['without contents', '<AuditFile></AuditFile>', notAnAuditFile],
    ['another kind of XML', '<?xml version="1.0"?><declaratie300 cui="1"/>', notAnAuditFile],
    ['no XML', 'PK\u0003\u0004 foaie de calcul', notAnAuditFile],
    ['a PDF without attachment', '%PDF-1.7\n%%EOF', 'PDF-ul nu conține fișiere atașate (XML)'],
    ['cut off', whole.slice(0, -500), /^Fișierul este incomplet: se oprește în interiorul elementului/],
    ['cut off inside a tag', whole.slice(0, whole.lastIndexOf('</Pay') + 4), /^Fișierul este incomplet/],
    ['cut in the middle', whole.replace(/<TransactionID>.{400}/s, ''), 'Fișierul XML este deteriorat'],
    ['of Norway', `<AuditFile>${foreign}</AuditFile>`, /pentru altă țară \(NO\)/],
    [
      'of Portugal',
      '<AuditFile xmlns="urn:OECD:StandardAuditFile-Tax:PT_1.04_01"><Header/></AuditFile>',
      /\(PT\)/,
    ],
    [
      'a million levels',
      `<AuditFile>${'<a>'.repeat(1e6)}`,
      'Fișierul XML are elemente imbricate pe prea multe niveluri',
    ],
    [
      'full of empty accounts',
      `<AuditFile><MasterFiles><GeneralLedgerAccounts>${'<Account/>'.repeat(20_000)}`,
      /^Fișierul conține prea multe înregistrări goale/,
    ],
    [
      'half a character',
      Buffer.concat([Buffer.from([0xfe, 0xff]), Buffer.from([0x00])]),
      /^Fișierul este incomplet/,
    ],
  ])('%s', async (_kind, content, message) => {
    // A string has to occur somewhere in the message, while the patterns with ^ also fix how it
    // begins.
    await expect(importFixture(db, content)).rejects.toThrow(message);
    const last = await db.get<{ id: number; status: string }>(
      'SELECT id, status FROM imports ORDER BY id DESC',
    );
    // The row in imports remains after a refusal. Its status also tells it from an earlier import
    // that went through, whose rows would be no evidence here.
    expect(last?.status).toBe('processing');
    // Goes through the tables listed for deleting an import, so a table added to that list is
    // checked here as well.
    for (const table of importTables) {
      const left = await db.all(`SELECT * FROM ${table} WHERE import_id = ?`, [last?.id ?? 0]);
      expect(left, table).toEqual([]);
    }
  });
});
