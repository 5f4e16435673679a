/*
 * Describes as data which elements of an audit file become rows, in which table, and from which
 * paths their columns are read. `RecordReader` follows these mappings and builds a row in the
 * order of `columnsOf`: import id, parent id, inherited columns, then the columns as written here.
 * Paths start at the mapping's own element. Groups of columns that several tables share are spread
 * into them, so a change to one group changes the rows of each table that uses it.
 */
import { amount, day, eitherOf, exchangeRate, percentage, text, transactionId, whole } from './columns.ts';
import type { Column, Mapping } from './records.ts';

/** What is stored of each section of an audit file. */

const balances = {
  opening_debit_balance: amount('OpeningDebitBalance'),
  opening_credit_balance: amount('OpeningCreditBalance'),
  closing_debit_balance: amount('ClosingDebitBalance'),
  closing_credit_balance: amount('ClosingCreditBalance'),
};

export const accounts: Mapping = {
  element: 'Account',
  table: 'conturi',
  columns: {
    account_id: text('AccountID', 50),
    account_description: text('AccountDescription'),
    standard_account_id: text('StandardAccountID', 50),
    account_type: text('AccountType', 50),
    ...balances,
  },
};

/**
 * Shared by suppliers and customers. Where an address or tax registration repeats, the first one
 * counts; a second `Name` in the same structure leaves the name empty, as none of several is
 * taken.
 */
const partner = {
  registration_number: text('CompanyStructure/RegistrationNumber', 50),
  name: text('CompanyStructure/Name'),
  address_city: text('CompanyStructure/Address/City', 100),
  address_region: text('CompanyStructure/Address/Region', 100),
  address_country: text('CompanyStructure/Address/Country', 10),
  tax_registration_number: text('CompanyStructure/TaxRegistration/TaxRegistrationNumber', 50),
  account_id: text('AccountID', 50),
  ...balances,
};

export const suppliers: Mapping = {
  element: 'Supplier',
  table: 'suppliers',
  columns: { supplier_id: text('SupplierID', 100), ...partner },
};

export const customers: Mapping = {
  element: 'Customer',
  table: 'customers',
  columns: { customer_id: text('CustomerID', 100), ...partner },
};

/**
 * Has no table, so an entry leaves nothing but the rows of its details: three tax codes give three
 * rows with the same `tax_type`. The two descriptions differ: the entry's is inherited as
 * `description`, the detail's own goes to `tax_code_description`.
 */
export const taxes: Mapping = {
  element: 'TaxTableEntry',
  columns: { tax_type: text('TaxType', 50), description: text('Description') },
  lines: {
    element: 'TaxCodeDetails',
    table: 'tax_table',
    inherits: ['tax_type', 'description'],
    columns: {
      tax_code: text('TaxCode', 50),
      tax_code_description: text('Description'),
      tax_percentage: percentage('TaxPercentage'),
      base_rate: amount('BaseRate'),
      country: text('Country', 10, 'RO'),
    },
  },
};

/** The first tax of a line. */
const tax = {
  tax_type: text('TaxInformation/TaxType', 50),
  tax_code: text('TaxInformation/TaxCode', 50),
  tax_amount: amount('TaxInformation/TaxAmount/Amount'),
};

/**
 * Takes nothing but a path, so it can be passed to `ofEntry` in the same way as `amount` and
 * `exchangeRate`.
 */
const currencyCode = (path: string) => text(path, 10, 'RON');

/** A journal line's currency is that of its debit, or of its credit when it has no debit. */
const ofEntry = (field: string, column: (path: string) => Column) =>
  eitherOf('DebitAmount', 'CreditAmount', field, column);

/**
 * Its `journal_id` comes down two levels: the transaction inherits it from the journal first, then
 * passes it on to its lines. Exported by itself because the importer looks up positions of its
 * columns by name.
 */
export const journalLine: Mapping = {
  element: 'TransactionLine',
  table: 'transaction_lines',
  parent: 'tranzactie_id',
  inherits: ['journal_id', 'transaction_id'],
  columns: {
    record_id: text('RecordID', 100),
    account_id: text('AccountID', 50),
    source_document_id: text('SourceDocumentID', 100),
    customer_id: text('CustomerID', 100),
    supplier_id: text('SupplierID', 100),
    description: text('Description'),
    debit_amount: amount('DebitAmount/Amount'),
    credit_amount: amount('CreditAmount/Amount'),
    currency_code: ofEntry('CurrencyCode', currencyCode),
    currency_amount: ofEntry('CurrencyAmount', amount),
    exchange_rate: ofEntry('ExchangeRate', exchangeRate),
    ...tax,
  },
};

/**
 * Transactions are `entries`, not `lines`, so each is handed on as it closes, before the journal's
 * own row exists. That is why they carry `journal_id` and no parent row id, and why they get the
 * id just when `JournalID` stands before them in the file.
 */
export const journal: Mapping = {
  element: 'Journal',
  table: 'journals',
  columns: {
    journal_id: text('JournalID', 50),
    description: text('Description'),
    type: text('Type', 50),
  },
  entries: {
    element: 'Transaction',
    table: 'tranzactii',
    inherits: ['journal_id'],
    columns: {
      transaction_id: transactionId('TransactionID'),
      period: whole('Period'),
      period_year: whole('PeriodYear'),
      transaction_date: text('TransactionDate', 30),
      source_id: text('SourceID', 100),
      transaction_type: text('TransactionType', 50),
      description: text('Description'),
      system_entry_date: text('SystemEntryDate', 30),
      gl_posting_date: text('GLPostingDate', 30),
      customer_id: text('CustomerID', 100),
      supplier_id: text('SupplierID', 100),
      system_id: text('SystemID', 100),
    },
    lines: journalLine,
  },
};

/**
 * Spread in after the invoice number and the partner, which keeps the partner's id at the same
 * position in both invoice tables; the importer relies on that for billing countries.
 */
const invoice = {
  account_id: text('AccountID', 50),
  period: whole('Period'),
  period_year: whole('PeriodYear'),
  invoice_date: day('InvoiceDate'),
  invoice_type: text('InvoiceType', 50),
  self_billing_indicator: text('SelfBillingIndicator', 10),
  transaction_id: transactionId('TransactionID'),
};

/**
 * Builds the four money columns for an element: with `PaymentLineAmount`, `currency_code` is read
 * from `PaymentLineAmount/CurrencyCode`.
 */
const lineAmount = (element: string) => ({
  amount: amount(`${element}/Amount`),
  currency_code: currencyCode(`${element}/CurrencyCode`),
  currency_amount: amount(`${element}/CurrencyAmount`),
  exchange_rate: exchangeRate(`${element}/ExchangeRate`),
});

/**
 * Names no table, since purchases and sales each add their own. `invoice_id` therefore points to a
 * row of the table of the enclosing mapping.
 */
const invoiceLine = {
  element: 'InvoiceLine',
  parent: 'invoice_id',
  inherits: ['invoice_no'],
  columns: {
    line_number: whole('LineNumber'),
    account_id: text('AccountID', 50),
    quantity: amount('Quantity'),
    unit_price: amount('UnitPrice'),
    tax_point_date: day('TaxPointDate'),
    description: text('Description'),
    ...lineAmount('InvoiceLineAmount'),
    debit_credit_indicator: text('DebitCreditIndicator', 5),
    ...tax,
  },
};

/**
 * The row has ten columns with the import id, so the billing country stands at position 10, behind
 * them, until the importer takes it off.
 */
export const purchases: Mapping = {
  element: 'Invoice',
  table: 'purchase_invoices',
  columns: {
    invoice_no: text('InvoiceNo', 100),
    supplier_id: text('SupplierInfo/SupplierID', 100),
    ...invoice,
  },
  beside: { billing_country: text('SupplierInfo/BillingAddress/Country', 10) },
  lines: { table: 'purchase_invoice_lines', ...invoiceLine },
};

/**
 * Reads the same element name as purchases; the section's path tells them apart, and counts are
 * kept by mapping object, so the two are not mixed.
 */
export const sales: Mapping = {
  element: 'Invoice',
  table: 'sales_invoices',
  columns: {
    invoice_no: text('InvoiceNo', 100),
    customer_id: text('CustomerInfo/CustomerID', 100),
    ...invoice,
  },
  beside: { billing_country: text('CustomerInfo/BillingAddress/Country', 10) },
  lines: { table: 'sales_invoice_lines', ...invoiceLine },
};

/**
 * Customer and supplier stand on the lines, not on the payment, so one payment can settle with
 * several partners. Lines carry both the payment's row id and its reference number.
 */
export const payments: Mapping = {
  element: 'Payment',
  table: 'payments',
  columns: {
    payment_ref_no: text('PaymentRefNo', 100),
    period: whole('Period'),
    period_year: whole('PeriodYear'),
    transaction_id: transactionId('TransactionID'),
    transaction_date: day('TransactionDate'),
    payment_method: text('PaymentMethod', 50),
    description: text('Description'),
  },
  lines: {
    element: 'PaymentLine',
    table: 'payment_lines',
    parent: 'payment_id',
    inherits: ['payment_ref_no'],
    columns: {
      line_number: whole('LineNumber'),
      account_id: text('AccountID', 50),
      customer_id: text('CustomerID', 100),
      supplier_id: text('SupplierID', 100),
      description: text('Description'),
      debit_credit_indicator: text('DebitCreditIndicator', 5),
      ...lineAmount('PaymentLineAmount'),
      ...tax,
      tax_base: amount('TaxInformation/TaxBase'),
    },
  },
};
