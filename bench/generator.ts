/*
 * Writes a large audit file whose balances agree with its entries. Documents are not kept:
 * documentOf works each one out again from its number whenever a section needs it, so memory
 * hardly grows with the file. settle goes through all of them first, to total the accounts and
 * partners and to make the monthly closing entries; then master files, journals, invoices and
 * payments are written in that order. Amounts are whole bani, debit positive and credit negative,
 * and become lei only on their way into the XML.
 */
import { closeSync, openSync, writeSync } from 'node:fs';
import { isMainProgram } from '../server/utils/mainProgram.ts';
import { postedIn } from '../test/fixtures/auditFile.ts';
import {
  accountXml,
  customerXml,
  headerXml,
  paymentXml,
  purchaseInvoiceXml,
  salesInvoiceXml,
  supplierXml,
  taxXml,
  transactionXml,
  type Balances,
} from '../test/fixtures/auditFileXml.ts';
import {
  customer,
  customerCount,
  documentOf,
  euroRate,
  kindOf,
  months,
  ownCode,
  sum,
  supplier,
  supplierCount,
  taxes,
  type Document,
  type DocumentKind,
  type EntryLine,
  type Partner,
  type Tax,
} from './books.ts';

/**
 * Writes an audit file of about that many megabytes, as the accounting programs do; with a wrong tax code
 * throughout, nearly every line of it is a finding.
 */
export function generateAuditFile(path: string, megabytes: number, wrongTaxCode?: string): void {
  // The number of documents is rounded up to a multiple of 20. If a document took 4,900 bytes, 3
  // MB would give 612.2 and so 620 documents.
  const count = Math.ceil((megabytes * 1e6) / bytesPerDocument() / 20) * 20;
  const books = settle(count);
  const file = openSync(path, 'w');
  let waiting = '';
  const write = (xml: string) => {
    waiting += xml;
    // Text is flushed only between calls of write, so a tag is never cut in two as long as each
    // call passes whole tags. The replacements in flush depend on that.
    if (waiting.length > 16_000) flush();
  };
  const flush = () => {
    // The tax code is replaced before prefixed runs, because the lookbehind knows the element by
    // its bare name.
    const xml = wrongTaxCode ? waiting.replace(/(?<=<TaxCode>)\d+/g, wrongTaxCode) : waiting;
    writeSync(file, prefixed(xml));
    waiting = '';
  };

  write('<?xml version="1.0" encoding="UTF-8"?>\n');
  write('<AuditFile xmlns:nsSAFT="mfp:anaf:dgti:d406:declaratie:v1">\n');
  write(headerXml(company));
  writeMasterFiles(write, books);
  write('<GeneralLedgerEntries>\n');
  for (const [journal, description, kinds] of journals) {
    write(
      `<Journal><JournalID>${journal}</JournalID><Description>${description}</Description><Type>${journal}</Type>\n`,
    );
    for (const document of documents(count, kinds)) write(journalEntryXml(document));
    // Closing entries exist only in books.closings, since documents stops at count. Left out here,
    // they would still be in the balances but in no journal.
    if (journal === 'NOTE') for (const entry of books.closings) write(journalEntryXml(entry));
    write('</Journal>\n');
  }
  write('</GeneralLedgerEntries>\n<SourceDocuments>\n<SalesInvoices>\n');
  for (const document of documents(count, ['sale'])) write(invoiceXml(document));
  write('</SalesInvoices>\n<PurchaseInvoices>\n');
  for (const document of documents(count, ['purchase'])) write(invoiceXml(document));
  write('</PurchaseInvoices>\n<Payments>\n');
  for (const document of documents(count, ['payment', 'receipt'])) write(settlementXml(document));
  write('</Payments>\n</SourceDocuments>\n</AuditFile>\n');
  // Up to 16,000 characters may still be waiting, the closing tags among them.
  flush();
  closeSync(file);
}

const company = {
  cui: ownCode,
  company_name: 'Depozitul Exemplu SRL',
  company_email: 'contabilitate@exemplu.ro',
  company_tax_type: '100010',
  currency: 'RON',
  tax_accounting_basis: 'A',
  software: 'Registru',
  country: 'RO',
  start_date: `${months[0]}-01`,
  end_date: `${months.at(-1)}-31`,
};

/**
 * Each of the six document kinds belongs to exactly one journal. A kind missing here would count
 * in the balances of settle without an entry in the file; one listed twice would be written twice
 * under the same transaction_id.
 */
const journals: [id: string, description: string, kinds: DocumentKind[]][] = [
  ['CUMP', 'Jurnal de cumpărări', ['purchase']],
  ['VANZ', 'Jurnal de vânzări', ['sale']],
  ['BANCA', 'Registru de bancă', ['payment', 'receipt']],
  ['NOTE', 'Note contabile', ['delivery', 'stock']],
];

/**
 * Yields documents in the order of their numbers, and asks kindOf first so that those of other
 * kinds are not built.
 */
function* documents(count: number, kinds: DocumentKind[]): Generator<Document> {
  for (let number = 0; number < count; number += 1) {
    if (kinds.includes(kindOf(number))) yield documentOf(number, count);
  }
}

/** Turnover in bani by account, and by partner and account. */
interface Books {
  accounts: Map<string, number>;
  partners: Map<string, number>;
  closings: Document[];
}

/** Works out every document once for its totals, since a file states balances before entries. */
function settle(count: number): Books {
  const books: Books = { accounts: new Map(), partners: new Map(), closings: [] };
  // What the expense, revenue and VAT accounts have gathered since they were last closed. Closing
  // entries are posted here too, which brings these accounts back to zero for the next month.
  const open = new Map<string, number>();
  const post = (document: Document) => {
    for (const { account, amount } of document.entry) {
      add(books.accounts, account, amount);
      if (/^(40|41)/.test(account)) add(books.partners, `${document.partner.id} ${account}`, amount);
      if (/^(6|7|442[67])/.test(account)) add(open, account, amount);
    }
  };
  let number = 0;
  for (const month of months) {
    // The number runs on across months. At the first document of another month the loop breaks
    // before the increment, so the next month begins with that same document. This needs documents
    // in order of date: one out of order would keep itself and all after it from being posted.
    for (; number < count; number += 1) {
      const document = documentOf(number, count);
      if (!document.date.startsWith(month)) break;
      post(document);
    }
    // Closings are numbered on from the documents, so transaction ids stay unique: after 620
    // documents, numbered 0 to 619, the first closing is number 620 and transaction 621. Day 28
    // exists in every month.
    for (const entry of closingEntries(open)) {
      const closing = {
        kind: 'stock',
        number: count + books.closings.length,
        date: `${month}-28`,
        entry,
      } as const;
      books.closings.push({ ...closing, partner: ownCompany, items: [] });
      post({ ...closing, partner: ownCompany, items: [] });
    }
  }
  return books;
}

/** Expenses and revenues go to the result, VAT to what is due. */
function closingEntries(open: Map<string, number>): EntryLine[][] {
  return [
    { accounts: /^6/, into: '121' },
    { accounts: /^7/, into: '121' },
    { accounts: /^442/, into: '4423' },
  ].map(({ accounts, into }) => {
    // Each open amount is posted with the opposite sign, and the last line takes the balance. With
    // 607 at 300 and 628 at 50, the lines are 607 -300, 628 -50 and 121 +350.
    const lines = [...open]
      .filter(([account, amount]) => accounts.test(account) && amount !== 0)
      .map(([account, amount]) => ({ account, amount: -amount }));
    return [...lines, { account: into, amount: -sum(lines.map(({ amount }) => amount)) }];
  });
}

/**
 * Stands in as the partner of closing entries. Their accounts never begin with 40 or 41, so it
 * gathers no partner balance.
 */
const ownCompany: Partner = { number: 0, id: ownCode, name: '', city: '', country: 'RO' };

function add(totals: Map<string, number>, key: string, amount: number): void {
  totals.set(key, (totals.get(key) ?? 0) + amount);
}

const chart: [id: string, description: string, type: string, opening?: number][] = [
  ['1012', 'Capital subscris vărsat', 'Pasiv'],
  ['121', 'Profit sau pierdere', 'Bifunctional'],
  ['371', 'Mărfuri', 'Activ', 5e12],
  ['401', 'Furnizori', 'Pasiv'],
  ['408', 'Furnizori - facturi nesosite', 'Pasiv'],
  ['4111', 'Clienți', 'Activ'],
  ['4423', 'TVA de plată', 'Bifunctional'],
  ['4426', 'TVA deductibilă', 'Activ'],
  ['4427', 'TVA colectată', 'Pasiv'],
  ['4428', 'TVA neexigibilă', 'Bifunctional'],
  ['5121', 'Conturi la bănci în lei', 'Activ', 5e12],
  ['5124', 'Conturi la bănci în valută', 'Activ', 5e12],
  ['607', 'Cheltuieli privind mărfurile', 'Activ'],
  ['628', 'Alte cheltuieli cu serviciile executate de terți', 'Activ'],
  ['707', 'Venituri din vânzarea mărfurilor', 'Pasiv'],
];

function writeMasterFiles(write: (xml: string) => void, books: Books): void {
  // The capital balances the other openings: three accounts of 5e12 bani in debit give 1012 a
  // credit of 15e12 bani, or 150 billion lei.
  const capital = -sum(chart.map(([, , , opening = 0]) => opening));
  write('<MasterFiles>\n<GeneralLedgerAccounts>\n');
  for (const [account_id, account_description, account_type, opening = 0] of chart) {
    const brought = account_id === '1012' ? capital : opening;
    write(
      accountXml({
        account_id,
        account_description,
        standard_account_id: account_id,
        account_type,
        ...balances(brought, books.accounts.get(account_id) ?? 0),
      }),
    );
  }
  write('</GeneralLedgerAccounts>\n<Customers>\n');
  for (let i = 0; i < customerCount; i += 1) {
    const partner = customer(i);
    write(customerXml({ customer_id: partner.id, ...partnerRecord(partner, '4111', books) }));
  }
  write('</Customers>\n<Suppliers>\n');
  for (let i = 0; i < supplierCount; i += 1) {
    const partner = supplier(i);
    for (const account of ['401', '408']) {
      // Every supplier is listed under 401, even without turnover, but under 408 only if something
      // was posted there.
      if (account === '408' && !books.partners.has(`${partner.id} 408`)) continue;
      write(supplierXml({ supplier_id: partner.id, ...partnerRecord(partner, account, books) }));
    }
  }
  write('</Suppliers>\n<TaxTable>\n');
  // The code that taxOf gives to lines without tax; it has to be in the table like the others.
  const none = { code: '000000', percentage: 0, description: 'Nu se aplică' };
  for (const tax of [none, ...Object.values(taxes)]) {
    write(
      taxXml({
        tax_type: tax === none ? '000' : '300',
        description: tax === none ? 'Fără taxă' : 'TVA',
        tax_code: tax.code,
        tax_code_description: tax.description,
        tax_percentage: tax.percentage,
        base_rate: 100,
        country: 'RO',
      }),
    );
  }
  write('</TaxTable>\n</MasterFiles>\n');
}

/**
 * Partners open at zero, as 4111, 401 and 408 do in the chart, so partner and account balances
 * agree from the start. A Romanian partner's id loses its first two characters for the tax number:
 * 0012345678 becomes RO12345678.
 */
function partnerRecord(partner: Partner, account_id: string, books: Books) {
  return {
    registration_number: partner.id,
    name: partner.name,
    address_city: partner.city,
    address_region: '',
    address_country: partner.country,
    tax_registration_number: partner.country === 'RO' ? `RO${partner.id.slice(2)}` : partner.id,
    account_id,
    ...balances(0, books.partners.get(`${partner.id} ${account_id}`) ?? 0),
  };
}

/**
 * Splits signed bani into debit and credit columns in lei. An opening of 1000 with a turnover of
 * -2500 gives an opening debit of 10 and a closing credit of 15.
 */
function balances(opening: number, turnover: number): Balances {
  const closing = opening + turnover;
  return {
    opening_debit_balance: Math.max(opening, 0) / 100,
    opening_credit_balance: Math.max(-opening, 0) / 100,
    closing_debit_balance: Math.max(closing, 0) / 100,
    closing_credit_balance: Math.max(-closing, 0) / 100,
  };
}

function journalEntryXml(document: Document): string {
  const { kind, number, date, entry } = document;
  const ids = partnerIds(document);
  const description = descriptions[kind](document);
  // The invoice and payment of a document carry the same transaction_id, number + 1, and so lead
  // back to this entry. An amount of zero is written as a credit of 0, not as a debit.
  return transactionXml(
    {
      transaction_id: String(number + 1),
      ...postedIn(date),
      transaction_date: date,
      source_id: 'MIHAELA.POPESCU',
      transaction_type: kind.toUpperCase(),
      description,
      system_entry_date: date,
      gl_posting_date: date,
      ...ids,
      system_id: `SYS${number + 1}`,
    },
    entry.map((line, i) => ({
      record_id: String(i + 1),
      account_id: line.account,
      source_document_id: document.items.length > 0 ? invoiceNumber(document) : '',
      ...ids,
      description,
      debit_amount: line.amount > 0 ? line.amount / 100 : null,
      credit_amount: line.amount > 0 ? null : -line.amount / 100,
      ...currencyOf(date, line.currencyAmount),
      ...taxOf(line.tax, line.vat),
    })),
  );
}

const descriptions: Record<DocumentKind, (document: Document) => string> = {
  sale: (document) => `Factura ${invoiceNumber(document)} ${document.partner.name}`,
  purchase: (document) => `Factura ${invoiceNumber(document)} ${document.partner.name}`,
  delivery: ({ number, partner }) => `Aviz ${number} ${partner.name}`,
  payment: ({ number, partner }) => `OP ${number} ${partner.name}`,
  receipt: ({ number, partner }) => `Încasare ${number} ${partner.name}`,
  stock: ({ number }) => `Notă contabilă ${number}`,
};

function invoiceXml(document: Document): string {
  const { kind, number, date, partner, items } = document;
  const invoice = {
    invoice_no: invoiceNumber(document),
    account_id: kind === 'sale' ? '4111' : '401',
    ...postedIn(date),
    invoice_date: date,
    invoice_type: '380',
    self_billing_indicator: '0',
    transaction_id: String(number + 1),
  };
  const lines = items.map((item, i) => ({
    line_number: i + 1,
    account_id: item.account,
    quantity: item.quantity,
    unit_price: item.price / 100,
    tax_point_date: date,
    description: item.description,
    amount: item.net / 100,
    ...currencyOf(date, partner.country === 'RO' ? undefined : item.currencyNet),
    debit_credit_indicator: kind === 'sale' ? 'C' : 'D',
    ...taxOf(item.tax, item.vat),
  }));
  return kind === 'sale'
    ? salesInvoiceXml({ ...invoice, customer_id: partner.id }, lines)
    : purchaseInvoiceXml({ ...invoice, supplier_id: partner.id }, lines);
}

function settlementXml(document: Document): string {
  const { kind, number, date, entry } = document;
  const description = descriptions[kind](document);
  // Only the first line of the entry is read, so a payment or receipt must begin with the line of
  // the partner's account.
  const [owed] = entry;
  return paymentXml(
    {
      // Every bank day begins with number 1.
      payment_ref_no: String(1 + (number % 50)),
      ...postedIn(date),
      transaction_id: String(number + 1),
      transaction_date: date,
      payment_method: '42',
      description,
    },
    [
      {
        line_number: 1,
        account_id: owed?.account ?? '',
        ...partnerIds(document),
        description,
        debit_credit_indicator: kind === 'payment' ? 'C' : 'D',
        amount: Math.abs(owed?.amount ?? 0) / 100,
        ...currencyOf(date, owed?.currencyAmount),
        ...taxOf(),
        tax_base: null,
      },
    ],
  );
}

/** Sellers number their own invoices, so numbers repeat from seller to seller. */
function invoiceNumber({ kind, number, partner }: Document): string {
  // Purchase numbers run from 1 to 5000: document 12 of partner 3 gets 1 + (12 + 21) = 34. Two
  // invoices of one seller share a number only if their documents are a multiple of 5000 apart.
  return kind === 'sale' ? `DEX ${number}` : String(1 + ((number + 7 * partner.number) % 5000));
}

function partnerIds({ kind, partner }: Document) {
  return kind === 'sale' || kind === 'receipt'
    ? { customer_id: partner.id, supplier_id: '0' }
    : { customer_id: '0', supplier_id: kind === 'stock' ? ownCode : partner.id };
}

function currencyOf(date: string, inEuro?: number) {
  // Compared with undefined, so that an amount of zero euro still counts as euro.
  return inEuro === undefined
    ? { currency_code: 'RON', currency_amount: null, exchange_rate: null }
    : { currency_code: 'EUR', currency_amount: Math.abs(inEuro) / 100, exchange_rate: euroRate(date) };
}

function taxOf(tax?: Tax, vat = 0) {
  return tax
    ? { tax_type: '300', tax_code: tax.code, tax_amount: vat / 100 }
    : { tax_type: '000', tax_code: '000000', tax_amount: 0 };
}

/**
 * Averages a sample rendered just as the file will be, prefixes included, and counts UTF-8 bytes
 * because Romanian letters take more than one. Master files and closing entries are not in the
 * average, so the file comes out somewhat larger than asked.
 */
function bytesPerDocument(): number {
  const sample = 2000;
  let xml = '';
  for (const document of documents(
    sample,
    journals.flatMap(([, , kinds]) => kinds),
  )) {
    xml += journalEntryXml(document);
    if (document.kind === 'sale' || document.kind === 'purchase') xml += invoiceXml(document);
    if (document.kind === 'payment' || document.kind === 'receipt') xml += settlementXml(document);
  }
  return Buffer.byteLength(prefixed(xml)) / sample;
}

/** Most programs write every element with its namespace prefix. */
function prefixed(xml: string): string {
  // Opening and closing tags are both matched by the capital letter of their name, which leaves
  // the XML declaration alone.
  return xml.replace(/<(\/?)(?=[A-Z])/g, '<$1nsSAFT:');
}

if (isMainProgram(import.meta.filename)) {
  const [, , path = 'd406.xml', megabytes = '100'] = process.argv;
  generateAuditFile(path, Number(megabytes));
}
