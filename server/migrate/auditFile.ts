import type { Database } from '../config/database.ts';

/** Every table of an audit file's content opens with its row id and the import that it goes with. */
function perImport(table: string, definitions: string): string {
  return `CREATE TABLE IF NOT EXISTS ${table} (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  ${definitions.trim()},
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;
}

const balances = `
  opening_debit_balance DOUBLE DEFAULT 0,
  opening_credit_balance DOUBLE DEFAULT 0,
  closing_debit_balance DOUBLE DEFAULT 0,
  closing_credit_balance DOUBLE DEFAULT 0`;

export const conturi = perImport(
  'conturi',
  `
  account_id VARCHAR(50) NOT NULL,
  account_description TEXT,
  standard_account_id VARCHAR(50),
  account_type VARCHAR(50),${balances}`,
);

export const journals = perImport(
  'journals',
  `
  journal_id VARCHAR(50) NOT NULL,
  description TEXT,
  type VARCHAR(50)`,
);

export const tranzactii = perImport(
  'tranzactii',
  `
  journal_id VARCHAR(50),
  transaction_id VARCHAR(100) NOT NULL,
  period INT,
  period_year INT,
  transaction_date VARCHAR(30),
  source_id VARCHAR(100),
  transaction_type VARCHAR(50),
  description TEXT,
  system_entry_date VARCHAR(30),
  gl_posting_date VARCHAR(30),
  customer_id VARCHAR(100),
  supplier_id VARCHAR(100),
  system_id VARCHAR(100)`,
);

export const transactionLines = perImport(
  'transaction_lines',
  `
  transaction_id VARCHAR(100) NOT NULL,
  record_id VARCHAR(100),
  account_id VARCHAR(50) NOT NULL,
  source_document_id VARCHAR(100),
  customer_id VARCHAR(100),
  supplier_id VARCHAR(100),
  description TEXT,
  debit_amount DOUBLE DEFAULT 0,
  credit_amount DOUBLE DEFAULT 0,
  currency_code VARCHAR(10) DEFAULT 'RON',
  currency_amount DOUBLE DEFAULT 0,
  exchange_rate DOUBLE DEFAULT 1,
  tax_type VARCHAR(50),
  tax_code VARCHAR(50),
  tax_amount DOUBLE DEFAULT 0`,
);

const partner = (code: string) => `
  ${code} VARCHAR(100) NOT NULL,
  registration_number VARCHAR(50),
  name VARCHAR(255),
  address_city VARCHAR(100),
  address_region VARCHAR(100),
  address_country VARCHAR(10),
  tax_registration_number VARCHAR(50),
  account_id VARCHAR(50),${balances}`;

export const suppliers = perImport('suppliers', partner('supplier_id'));
export const customers = perImport('customers', partner('customer_id'));

export const taxTable = perImport(
  'tax_table',
  `
  tax_type VARCHAR(50),
  description TEXT,
  tax_code VARCHAR(50),
  tax_code_description TEXT,
  tax_percentage DOUBLE DEFAULT 0,
  base_rate DOUBLE DEFAULT 1,
  country VARCHAR(10) DEFAULT 'RO'`,
);

const invoice = (partnerCode: string) => `
  invoice_no VARCHAR(100) NOT NULL,
  ${partnerCode} VARCHAR(100),
  account_id VARCHAR(50),
  period INT,
  period_year INT,
  invoice_date VARCHAR(30),
  invoice_type VARCHAR(50),
  self_billing_indicator VARCHAR(10),
  transaction_id VARCHAR(100)`;

const amountAndTax = `
  amount DOUBLE DEFAULT 0,
  currency_code VARCHAR(10) DEFAULT 'RON',
  currency_amount DOUBLE DEFAULT 0,
  exchange_rate DOUBLE DEFAULT 1,`;

const invoiceLine = `
  invoice_no VARCHAR(100) NOT NULL,
  line_number INT,
  account_id VARCHAR(50),
  quantity DOUBLE DEFAULT 0,
  unit_price DOUBLE DEFAULT 0,
  tax_point_date VARCHAR(30),
  description TEXT,${amountAndTax}
  debit_credit_indicator VARCHAR(5),
  tax_type VARCHAR(50),
  tax_code VARCHAR(50),
  tax_amount DOUBLE DEFAULT 0`;

export const purchaseInvoices = perImport('purchase_invoices', invoice('supplier_id'));
export const purchaseInvoiceLines = perImport('purchase_invoice_lines', invoiceLine);
export const salesInvoices = perImport('sales_invoices', invoice('customer_id'));
export const salesInvoiceLines = perImport('sales_invoice_lines', invoiceLine);

export const payments = perImport(
  'payments',
  `
  payment_ref_no VARCHAR(100),
  period INT,
  period_year INT,
  transaction_id VARCHAR(100),
  transaction_date VARCHAR(30),
  payment_method VARCHAR(50),
  description TEXT`,
);

export const paymentLines = perImport(
  'payment_lines',
  `
  payment_ref_no VARCHAR(100),
  payment_id INT,
  line_number INT,
  account_id VARCHAR(50),
  customer_id VARCHAR(100),
  supplier_id VARCHAR(100),
  description TEXT,
  debit_credit_indicator VARCHAR(5),${amountAndTax}
  tax_type VARCHAR(50),
  tax_code VARCHAR(50),
  tax_amount DOUBLE DEFAULT 0,
  FOREIGN KEY (payment_id) REFERENCES payments(id) ON DELETE CASCADE`,
);

export const auditFileIndexes = [
  'CREATE INDEX idx_conturi_import ON conturi(import_id)',
  'CREATE INDEX idx_conturi_account ON conturi(import_id, account_id)',
  'CREATE INDEX idx_tranzactii_import ON tranzactii(import_id)',
  'CREATE INDEX idx_tranzactii_txnid ON tranzactii(import_id, transaction_id)',
  'CREATE INDEX idx_transaction_lines_import ON transaction_lines(import_id)',
  'CREATE INDEX idx_transaction_lines_account ON transaction_lines(import_id, account_id)',
  'CREATE INDEX idx_tl_txnid ON transaction_lines(import_id, transaction_id)',
  'CREATE INDEX idx_tl_supplier ON transaction_lines(import_id, supplier_id)',
  'CREATE INDEX idx_tl_customer ON transaction_lines(import_id, customer_id)',
  'CREATE INDEX idx_suppliers_import_supplier ON suppliers(import_id, supplier_id)',
  'CREATE INDEX idx_customers_import_customer ON customers(import_id, customer_id)',
  'CREATE INDEX idx_purchase_invoices_import ON purchase_invoices(import_id)',
  'CREATE INDEX idx_purchase_invoices_supplier ON purchase_invoices(import_id, supplier_id)',
  'CREATE INDEX idx_sales_invoices_import ON sales_invoices(import_id)',
  'CREATE INDEX idx_purchase_invoice_lines_import ON purchase_invoice_lines(import_id)',
  'CREATE INDEX idx_sales_invoice_lines_import ON sales_invoice_lines(import_id)',
  'CREATE INDEX idx_payments_import ON payments(import_id)',
  'CREATE INDEX idx_payment_lines_import ON payment_lines(import_id)',
  'CREATE INDEX idx_payment_lines_supplier ON payment_lines(import_id, supplier_id)',
  'CREATE INDEX idx_payment_lines_customer ON payment_lines(import_id, customer_id)',
];

const turnover = (table: string) => `CREATE TABLE IF NOT EXISTS ${table} (
  import_id INT NOT NULL,
  account_id VARCHAR(50) NOT NULL,
  rulaj_debit DOUBLE NOT NULL,
  rulaj_credit DOUBLE NOT NULL,
  PRIMARY KEY (import_id, account_id),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/**
 * Turnover per account code of the journal, so that nobody sums all lines again. Filled with
 * `journal_order` by `storeJournalTotals` once an import's journal is written.
 */
export const rulaje = turnover('rulaje');

/** 1 for accounts of 4428 that hold the VAT in the retail price of goods, and nothing else: see `books/journal/goodsVat`. */
export const vatOfGoods = { tva_marfuri: 'INT' };

/** The same without the entries that close expenses and revenues into account 121, and those that settle VAT. */
export const rulajeFaraInchidere = turnover('rulaje_fara_inchidere');

/** What each day of the journal holds without closing entries; those without a date stand on none. */
export const zileJurnal = `CREATE TABLE IF NOT EXISTS zile_jurnal (
  import_id INT NOT NULL,
  zi VARCHAR(10) NOT NULL,
  tranzactii INT NOT NULL,
  rulaj_debit DOUBLE NOT NULL,
  PRIMARY KEY (import_id, zi),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** A large value that is kept with an import. */
const pieces = (table: string) => `CREATE TABLE IF NOT EXISTS ${table} (
  import_id INT NOT NULL,
  bucata INT NOT NULL,
  forma INT NOT NULL,
  continut LONGBLOB NOT NULL,
  PRIMARY KEY (import_id, bucata),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** What the invoice lines come to by product: see `SideSums` of the product analysis. */
export const produseFacturate = pieces('produse_facturate');

/** The same of many imports of a firm in one, kept with the first of them; `importuri` names them all. */
export const produseFirma = pieces('produse_firma');

/** What the products of all periods of a firm come to, kept with one of its imports; `importuri` names them all. */
export const analizeProduse = `CREATE TABLE IF NOT EXISTS analize_produse (
  import_id INT NOT NULL PRIMARY KEY,
  importuri TEXT NOT NULL,
  analiza LONGTEXT NOT NULL,
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** What came into the treasury accounts and went out, by the account that tells what it was for. */
export const fluxuriTrezorerie = `CREATE TABLE IF NOT EXISTS fluxuri_trezorerie (
  import_id INT NOT NULL,
  nr INT NOT NULL,
  account_id VARCHAR(50) NOT NULL,
  incasari DOUBLE NOT NULL,
  nr_incasari INT NOT NULL,
  plati DOUBLE NOT NULL,
  nr_plati INT NOT NULL,
  PRIMARY KEY (import_id, nr),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** The countries of partners abroad, as the addresses on their invoices have them. */
export const billingCountries = `CREATE TABLE IF NOT EXISTS billing_countries (
  import_id INT NOT NULL,
  nr INT NOT NULL,
  partner_id VARCHAR(100) NOT NULL,
  country VARCHAR(10) NOT NULL,
  PRIMARY KEY (import_id, nr),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** Where each transaction's lines begin in the journal by date: a page of the journal is a range. */
export const journalOrder = `CREATE TABLE IF NOT EXISTS journal_order (
  import_id INT NOT NULL,
  first_line INT NOT NULL,
  tranzactie_id INT NOT NULL,
  PRIMARY KEY (import_id, first_line),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** What an invoice comes to on each of its accounts and tax codes, as `books/documents/invoiceSums` understands its lines. */
const invoiceSums = (table: string) => `CREATE TABLE IF NOT EXISTS ${table} (
  import_id INT NOT NULL,
  invoice_id INT NOT NULL,
  nr INT NOT NULL,
  account_id VARCHAR(50) NOT NULL,
  tax_type VARCHAR(50) NOT NULL,
  tax_code VARCHAR(50) NOT NULL,
  base DOUBLE NOT NULL,
  vat DOUBLE NOT NULL,
  other_tax DOUBLE NOT NULL,
  owed DOUBLE NOT NULL,
  line_count INT NOT NULL,
  sign INT NOT NULL,
  PRIMARY KEY (import_id, invoice_id, nr),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;
export const purchaseInvoiceSums = invoiceSums('purchase_invoice_sums');
export const salesInvoiceSums = invoiceSums('sales_invoice_sums');

/** The same of payments, by account and partner: see `books/documents/paymentSums`. */
export const paymentSums = `CREATE TABLE IF NOT EXISTS payment_sums (
  import_id INT NOT NULL,
  payment_id INT NOT NULL,
  nr INT NOT NULL,
  account_id VARCHAR(50) NOT NULL,
  supplier_id VARCHAR(100) NOT NULL,
  customer_id VARCHAR(100) NOT NULL,
  amount DOUBLE NOT NULL,
  counts INT NOT NULL,
  PRIMARY KEY (import_id, payment_id, nr),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** Which entries post an invoice: those of its group. An entry that is missing here is a group of its own. */
const groupsOf = (table: string, document: string) => `CREATE TABLE IF NOT EXISTS ${table} (
  import_id INT NOT NULL,
  ${document} INT NOT NULL,
  entry_group INT NOT NULL,
  PRIMARY KEY (import_id, ${document}),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;
export const purchaseInvoiceEntries = groupsOf('purchase_invoice_entries', 'invoice_id');
export const salesInvoiceEntries = groupsOf('sales_invoice_entries', 'invoice_id');
export const entryGroups = groupsOf('entry_groups', 'tranzactie_id');

export const joinIndexes = [
  'CREATE INDEX idx_payment_lines_payment ON payment_lines(payment_id)',
  'CREATE INDEX idx_journals_import ON journals(import_id)',
  'CREATE INDEX idx_tax_table_import ON tax_table(import_id)',
  'CREATE INDEX idx_purchase_invoices_no ON purchase_invoices(import_id, invoice_no)',
  'CREATE INDEX idx_purchase_invoices_txn ON purchase_invoices(import_id, transaction_id)',
  'CREATE INDEX idx_sales_invoices_no ON sales_invoices(import_id, invoice_no)',
  'CREATE INDEX idx_sales_invoices_txn ON sales_invoices(import_id, transaction_id)',
  'CREATE INDEX idx_purchase_invoice_lines_invoice ON purchase_invoice_lines(invoice_id)',
  'CREATE INDEX idx_sales_invoice_lines_invoice ON sales_invoice_lines(invoice_id)',
  'CREATE INDEX idx_tranzactii_date ON tranzactii(import_id, transaction_date, transaction_id)',
  'CREATE INDEX idx_tl_tranzactie ON transaction_lines(tranzactie_id)',
  'CREATE INDEX idx_purchase_invoices_date ON purchase_invoices(import_id, invoice_date)',
  'CREATE INDEX idx_sales_invoices_date ON sales_invoices(import_id, invoice_date)',
  'CREATE INDEX idx_journal_order_entry ON journal_order(tranzactie_id)',
];

/** Files repeat almost every key, so a line knows its parent by row id; older lines by the first match. */
export async function linkOlderLines(db: Database): Promise<void> {
  for (const side of ['purchase', 'sales']) {
    await db.exec(`UPDATE ${side}_invoice_lines SET invoice_id = (
        SELECT MIN(invoice.id) FROM ${side}_invoices invoice
        WHERE invoice.import_id = ${side}_invoice_lines.import_id
          AND invoice.invoice_no = ${side}_invoice_lines.invoice_no)
      WHERE invoice_id IS NULL`);
  }
  await db.exec(`UPDATE transaction_lines SET tranzactie_id = (
      SELECT MIN(entry.id) FROM tranzactii entry
      WHERE entry.import_id = transaction_lines.import_id
        AND entry.transaction_id = transaction_lines.transaction_id
        AND (transaction_lines.journal_id IS NULL OR entry.journal_id = transaction_lines.journal_id))
    WHERE tranzactie_id IS NULL`);
}

/** Codes compare letter by letter on MySQL too; names, places and descriptions keep the default. */
export async function compareCodesExactly(db: Database): Promise<void> {
  if (db._type !== 'mysql') return;
  const loose = await db.all<CodeColumn>(`
    SELECT table_name AS tableName, column_name AS name, column_type AS type,
      is_nullable AS nullable, column_default AS initial
    FROM information_schema.columns
    WHERE table_schema = DATABASE() AND data_type = 'varchar' AND collation_name <> 'utf8mb4_bin'
      AND column_name NOT IN ('name', 'address_city', 'address_region')
      AND table_name IN ('conturi', 'journals', 'tranzactii', 'transaction_lines', 'suppliers', 'customers',
        'tax_table', 'purchase_invoices', 'purchase_invoice_lines', 'sales_invoices', 'sales_invoice_lines',
        'payments', 'payment_lines', 'rulaje', 'rulaje_fara_inchidere', 'purchase_invoice_sums',
        'sales_invoice_sums', 'payment_sums')
    ORDER BY table_name, ordinal_position`);
  for (const table of new Set(loose.map((column) => column.tableName))) {
    const changes = loose.filter((column) => column.tableName === table).map(exactColumn);
    await db.exec(`ALTER TABLE ${table} ${changes.join(', ')}`);
  }
}

interface CodeColumn {
  tableName: string;
  name: string;
  type: string;
  nullable: 'YES' | 'NO';
  initial: string | null;
}

function exactColumn({ name, type, nullable, initial }: CodeColumn): string {
  const rule = nullable === 'NO' ? 'NOT NULL' : 'NULL';
  // MariaDB writes a default as it stands in a statement, MySQL the bare text.
  const text = initial?.replace(/^'(.*)'$/, '$1') ?? 'NULL';
  const start = text === 'NULL' ? '' : ` DEFAULT '${text}'`;
  return `MODIFY ${name} ${type} COLLATE utf8mb4_bin ${rule}${start}`;
}
