import type { ImportRow } from './imports.ts';
import type { Done, Download, Paging } from './replies.ts';
import type { ResultCounts, StoredResult } from './results.ts';

/**
 * A stored import, below /api. Amounts are as stored, not rounded; dates are the file's own texts; names
 * and descriptions are ready to be shown, codes stand as the file writes them.
 */
export interface ImportRoutes {
  'GET /imports': ImportRow[];
  /** Each company of the user with the import of its latest period. */
  'GET /imports/firme-switcher': SwitcherCompany[];
  'GET /imports/:id': ImportRow;
  'DELETE /imports/:id': Done;
  'GET /imports/:id/summary': ImportSummary;
}

export interface ResultRoutes {
  /** With the query `compact` a `CompactResultsPage`. */
  'GET /imports/:id/verificari': ResultsPage<StoredResult[] | Partial<AdvisedResult>[]>;
  /** `warning`: what failed beside the checks, in a sentence. */
  'POST /imports/:id/reverify': ResultCounts & { warning?: string };
  'GET /verificari/:verificareId/xml-snippet': XmlSnippet;
}

export interface LedgerRoutes {
  'GET /imports/:id/conturi': TrialBalanceAccount[];
  /** With all lines; the queries `page` and `limit` ask for some of them. */
  'GET /imports/:id/fisa-cont/:accountId': AccountLedger;
  'GET /imports/:id/jurnal': JournalTransaction[];
  /** The query `id`, a row's id, names one of the entries that share a code. */
  'GET /imports/:id/jurnal/:txnId/lines': TransactionLine[];
  'GET /imports/:id/jurnal-lines': JournalPage;
  'GET /imports/:id/transactions-by-date/:date': DayDetails;
  'GET /imports/:id/tax-breakdown': TaxBreakdown;
}

export interface DocumentRoutes {
  /** The query `invoice_no` asks for the invoices of exactly that number. */
  'GET /imports/:id/facturi': InvoicesPage;
  'GET /imports/:id/facturi/:invoiceNo/lines': InvoiceLine[];
  /** All of them. */
  'GET /imports/:id/plati': PaymentRow[];
  /** Those of one kind, page by page. */
  'GET /imports/:id/plati/:tip': PaymentsPage;
  /** Where the payment of that row id stands, or the first of that number, when a page has `limit` payments. */
  'GET /imports/:id/plata/:payment': PaymentPlace | null;
}

export interface PartnerRoutes {
  'GET /imports/:id/furnizori': SupplierRow[];
  'GET /imports/:id/clienti': CustomerRow[];
  'GET /imports/:id/payment-details/:supplierId': PaymentDetails;
}

/** What of an import can be taken along. */
export interface ExportRoutes {
  'GET /imports/:id/verificari/pdf': Download;
  'GET /imports/:id/raport-audit/pdf': Download;
  /** What the company may be worth. */
  'GET /imports/:id/evaluare/pdf': Download;
  'GET /imports/:id/export/balanta': Download;
  'GET /imports/:id/export/jurnal': Download;
  /** The query `tip` asks for the "sales"; without it they are the purchases. */
  'GET /imports/:id/export/facturi': Download;
  'GET /imports/:id/export/verificari': Download;
  'GET /imports/:id/export/taxe': Download;
  /** The workbooks and the audit report together. */
  'GET /imports/:id/export/zip': Download;
}

export interface SwitcherCompany {
  cui: string;
  company_name: string | null;
  import_id: number;
  perioada: string | null;
  period_start: number | null;
  period_end: number | null;
  data_import: string;
}

export interface ResultsPage<Data = StoredResult[]> {
  data: Data;
  /** Rows that pass both filters. */
  total: number;
  page: number;
  limit: number;
  /** Per status over all results of the import, whatever the filters. */
  counts: { total: number; ok: number; avertisment: number; eroare: number; info?: number };
  /** Per category, under the status filter only; in the order of the names. */
  categoryCounts: Record<string, number>;
}

/** The same with the query `compact`: a third as long, since thousands of results repeat each other. */
export type CompactResultsPage = ResultsPage<[] | [AdvisedResult, ...Partial<AdvisedResult>[]]>;

/** A result whose details stand apart from the advice after them. Later ones tell only what is different. */
export interface AdvisedResult extends StoredResult {
  sfaturi: string;
}

export interface ImportSummary {
  import: ImportRow;
  categories: CategoryCounts[];
  balanceTotals: {
    total_si_debit: number;
    total_si_credit: number;
    total_sf_debit: number;
    total_sf_credit: number;
  };
  journalTotals: { total_debit: number; total_credit: number };
}

export interface CategoryCounts {
  categorie: string;
  erori: number;
  avertismente: number;
  ok: number;
  total: number;
}

interface Balances {
  opening_debit_balance: number;
  opening_credit_balance: number;
  closing_debit_balance: number;
  closing_credit_balance: number;
}

/** One account of the file. */
export interface Account extends Balances {
  id: number;
  import_id: number;
  account_id: string;
  account_description: string | null;
  standard_account_id: string | null;
  account_type: string | null;
}

export interface TrialBalanceAccount extends Account {
  rulaj_debit: number;
  rulaj_credit: number;
}

export interface AccountLedger {
  account: TrialBalanceAccount | null;
  /** Of all its lines, as the turnover is. */
  total: number;
  turnover: { debit: number; credit: number };
  /** Debits less credits of the lines that stand before these. */
  before: number;
  lines: LedgerLine[];
}

export interface LedgerLine {
  id: number;
  transaction_id: string;
  transaction_date: string | null;
  source_document_id: string | null;
  description: string | null;
  debit_amount: number;
  credit_amount: number;
  customer_id: string | null;
  supplier_id: string | null;
}

export interface JournalTransaction {
  id: number;
  import_id: number;
  journal_id: string | null;
  transaction_id: string;
  period: number | null;
  period_year: number | null;
  transaction_date: string | null;
  source_id: string | null;
  transaction_type: string | null;
  description: string | null;
  system_entry_date: string | null;
  gl_posting_date: string | null;
  customer_id: string | null;
  supplier_id: string | null;
  system_id: string | null;
  journal_description: string | null;
}

export interface TransactionLine {
  id: number;
  import_id: number;
  transaction_id: string;
  transaction_date: string | null;
  record_id: string | null;
  account_id: string;
  source_document_id: string | null;
  customer_id: string | null;
  supplier_id: string | null;
  description: string | null;
  debit_amount: number;
  credit_amount: number;
  currency_code: string | null;
  currency_amount: number;
  exchange_rate: number;
  tax_type: string | null;
  tax_code: string | null;
  /** What the code stands for; null where the nomenclature does not know it. */
  tax_name: string | null;
  tax_amount: number;
  journal_id: string | null;
  tranzactie_id: number | null;
}

export interface JournalPage extends Paging {
  rows: JournalLine[];
}

export interface JournalLine {
  id: number;
  /** The transaction's row: its identifier recurs across journals. */
  tranzactie_id: number;
  transaction_id: string;
  transaction_date: string | null;
  source_document_id: string | null;
  description: string | null;
  account_id: string;
  debit_amount: number;
  credit_amount: number;
}

export interface InvoicesPage extends Paging {
  data: InvoiceRow[];
}

export interface InvoiceRow {
  id: number;
  import_id: number;
  invoice_no: string;
  /** On purchases. */
  supplier_id?: string | null;
  /** On sales. */
  customer_id?: string | null;
  account_id: string | null;
  period: number | null;
  period_year: number | null;
  invoice_date: string | null;
  invoice_type: string | null;
  self_billing_indicator: string | null;
  transaction_id: string | null;
  partner_name: string | null;
  /** Without VAT. */
  total_amount: number;
  total_tax: number;
}

/**
 * GET /api/imports/:id/facturi/:invoiceNo/lines answers a list of these. Two partners may have an
 * invoice of the same number: the query `id`, the row's id, names the one that is meant.
 */
export interface InvoiceLine {
  id: number;
  import_id: number;
  invoice_no: string;
  invoice_id: number | null;
  line_number: number | null;
  account_id: string | null;
  quantity: number;
  unit_price: number;
  tax_point_date: string | null;
  description: string | null;
  amount: number;
  currency_code: string | null;
  currency_amount: number;
  exchange_rate: number;
  debit_credit_indicator: string | null;
  tax_type: string | null;
  tax_code: string | null;
  tax_amount: number;
  /** What the line adds to the sums of its invoice, whatever its mark: below zero where something is taken off. */
  base: number;
  vat: number;
}

/** What comes in and what goes out, by the side on which the lines stand; without lines it is neither. */
export type PaymentKind = 'incasari' | 'plati';

export interface PaymentsPage extends Paging {
  data: PaymentRow[];
}

export interface PaymentPlace {
  id: number;
  kind: PaymentKind;
  page: number;
}

export interface PaymentRow {
  id: number;
  import_id: number;
  payment_ref_no: string | null;
  period: number | null;
  period_year: number | null;
  transaction_id: string | null;
  transaction_date: string | null;
  payment_method: string | null;
  description: string | null;
  total_amount: number;
  /** "D" is a receipt, "C" a payment; null without lines. */
  dc_indicator: string | null;
  supplier_name: string | null;
  sup_id: string | null;
  customer_name: string | null;
  cust_id: string | null;
}

export interface SupplierRow extends PartnerRow {
  supplier_id: string;
}

export interface CustomerRow extends PartnerRow {
  customer_id: string;
}

interface PartnerRow extends Balances {
  id: number;
  import_id: number;
  registration_number: string | null;
  name: string | null;
  address_city: string | null;
  address_region: string | null;
  address_country: string | null;
  tax_registration_number: string | null;
  account_id: string | null;
}

export interface PaymentDetails {
  supplierId: string;
  supplierName: string;
  /** What the supplier was paid, less what he gave back. */
  paid: number;
  payments: {
    payment_ref_no: string | null;
    account_id: string | null;
    description: string | null;
    debit_credit_indicator: string | null;
    amount: number;
    currency_code: string | null;
    transaction_date: string | null;
    payment_description: string | null;
  }[];
  gleLines: {
    transaction_id: string;
    transaction_date: string | null;
    account_id: string;
    description: string | null;
    debit_amount: number;
    credit_amount: number;
  }[];
}

export interface DayDetails {
  date: string;
  transactions: DayTransaction[];
  lines: DayLine[];
  purchaseInvoices: (DayInvoice & { supplier_id: string | null; supplier_name: string | null })[];
  salesInvoices: (DayInvoice & { customer_id: string | null; customer_name: string | null })[];
}

export interface DayTransaction {
  /** The transaction's row: identifiers recur across journals, `tranzactie_id` of the lines does not. */
  id: number;
  transaction_id: string;
  transaction_date: string | null;
  description: string | null;
  transaction_type: string | null;
}

export interface DayLine {
  tranzactie_id: number;
  transaction_id: string;
  account_id: string;
  description: string | null;
  debit_amount: number;
  credit_amount: number;
  supplier_id: string | null;
  customer_id: string | null;
}

export interface DayInvoice {
  invoice_no: string;
  invoice_date: string | null;
  transaction_id: string | null;
  lines: DayInvoiceLine[];
}

export interface DayInvoiceLine {
  invoice_no: string;
  description: string | null;
  quantity: number;
  unit_price: number;
  amount: number;
  debit_credit_indicator: string | null;
  tax_amount: number;
}

export interface TaxBreakdown {
  cumparari: TaxBreakdownRow[];
  vanzari: TaxBreakdownRow[];
}

export interface TaxBreakdownRow {
  taxType: string | null;
  taxCode: string;
  descriere: string | null;
  baza: number;
  tva: number;
  /** Per cent; null when the file's tax table does not tell. */
  cota: number | null;
}

export interface XmlSnippet {
  snippet: string | null;
}
