/*
 * Fills a database with one large, regular import by writing rows straight into its tables.
 * storeLargeCompany adds partners, invoices, payments, check results and e-invoices to the journal
 * that storeLargeImport writes. The rows built here are computed from a running number, so the
 * same line count gives the same content apart from ids, and they refer to each other through
 * codes made from that number, such as NC-12 or F12. Totals and sums are ensured after the rows
 * have been written.
 */
import type { Database, Value } from '../server/config/database.ts';
import { storeCounts } from '../server/migrate/imports.ts';
import { ensureDocumentSums } from '../server/services/books/documents/documentSums.ts';
import { ensureJournalTotals } from '../server/services/books/journal/journalTotals.ts';
import { storeEInvoices } from './eInvoices.ts';

export const companyCode = '12345674';
/**
 * Must equal the first entry of accounts, 5121 with index 0, or the busy lines would name an
 * account that conturi does not hold.
 */
export const busyAccount = '5121.0';
const linesPerTransaction = 4;
const transactionsPerSlice = 5000;
/** Money, an expense and a revenue in every ten. */
const accounts = Array.from({ length: 400 }, (_, i) => {
  const synthetic = { 0: '5121', 5: '628', 7: '704' }[i % 10];
  return synthetic ? `${synthetic}.${i}` : String(4000 + i);
});

/** A wholesale company's documents and e-invoices beside a journal of that many lines. */
export async function storeLargeCompany(db: Database, userId: number, lineCount: number): Promise<number> {
  // A million lines make 250,000 transactions, 100,000 invoices and 72,000 payments. With fewer
  // invoices than transactions, the NC number of an invoice is also found in the journal.
  const importId = await storeLargeImport(db, userId, lineCount);
  await storePartners(db, importId);
  await storeInvoices(db, importId, lineCount / 10);
  await storePayments(db, importId, lineCount * 0.072);
  await storeResults(db, importId, 2000);
  await storeEInvoices(db, userId, companyCode);
  await ensureDocumentSums(importId);
  return importId;
}

/** An import of that many journal lines, written straight into the tables. */
export async function storeLargeImport(db: Database, userId: number, lineCount: number): Promise<number> {
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status)
     VALUES (?, 'mare.xml', ?, 'Exemplu Mare SRL', '2025-04-10T08:00:00.000Z', 'imported')`,
    [userId, companyCode],
  );
  await db.bulkInsert(
    'conturi',
    ['import_id', 'account_id', 'account_description', 'account_type'],
    accounts.map((account) => [importId, account, `Contul ${account}`, 'Bifunctional']),
  );
  // Rounded up to whole transactions of four lines: 10 lines asked for become 12. Slices of 5000
  // transactions build at most 20,000 line rows at a time.
  const count = Math.ceil(lineCount / linesPerTransaction);
  for (let first = 0; first < count; first += transactionsPerSlice) {
    const length = Math.min(transactionsPerSlice, count - first);
    await storeTransactions(
      db,
      importId,
      Array.from({ length }, (_, i) => first + i),
    );
  }
  await ensureJournalTotals(importId);
  return importId;
}

/** A tenth of all lines stands on one account. */
function accountOf(entry: number, line: number): string {
  // 7 shares no factor with 400, so the entries spread over all accounts. Two entries in five put
  // their second line on the busy account, 2/5 × 1/4 = 1/10: entry 1 does, while entry 3 gets
  // accounts[22], which is 4022.
  const usual = accounts[(entry * 7 + line) % accounts.length] ?? '';
  return line === 1 && entry % 5 < 2 ? busyAccount : usual;
}

/**
 * 13 and 31 share no factor, so 31 successive numbers fall on 31 different days: 0, 1 and 2 give
 * the 1st, the 14th and the 27th.
 */
const day = (n: number) => `2025-03-${String(1 + ((n * 13) % 31)).padStart(2, '0')}`;

async function storeTransactions(db: Database, importId: number, numbers: number[]): Promise<void> {
  const journal = (n: number) => `J${n % 7}`;
  // The highest id before the insert marks where the new rows begin; it is null in an empty table,
  // hence the 0 below. The rows read back are paired with numbers by position, which needs ids
  // that rise in the order of insertion.
  const known = await db.get<{ id: number | null }>('SELECT MAX(id) AS id FROM tranzactii', []);
  await db.bulkInsert(
    'tranzactii',
    ['import_id', 'journal_id', 'transaction_id', 'transaction_date', 'description', 'supplier_id'],
    numbers.map((n) => [importId, journal(n), `NC-${n}`, day(n), `Nota contabilă ${n}`, `F${n % 900}`]),
  );
  const added = await db.all<{ id: number }>(
    'SELECT id FROM tranzactii WHERE import_id = ? AND id > ? ORDER BY id',
    [importId, known?.id ?? 0],
  );
  const lines: Value[][] = added.flatMap(({ id }, i) => {
    const n = numbers[i] ?? 0;
    // The first and third lines are debits and the other two credits of this same amount, so a
    // transaction balances: n = 1234 gives 234.25 on each line and 468.50 on each side.
    const amount = (n % 1000) + 0.25;
    return Array.from({ length: linesPerTransaction }, (_, line) => [
      importId,
      id,
      journal(n),
      `NC-${n}`,
      String(line + 1),
      accountOf(n, line),
      `DOC ${n}`,
      `F${n % 900}`,
      '',
      `Linia ${line + 1} a notei ${n}`,
      line % 2 === 0 ? amount : 0,
      line % 2 === 0 ? 0 : amount,
      ['000000', '380305', '301104', '301104'][line] ?? '',
      line === 0 ? 0 : amount * 0.21,
    ]);
  });
  await db.bulkInsert(
    'transaction_lines',
    [
      'import_id',
      'tranzactie_id',
      'journal_id',
      'transaction_id',
      'record_id',
      'account_id',
      'source_document_id',
      'supplier_id',
      'customer_id',
      'description',
      'debit_amount',
      'credit_amount',
      'tax_code',
      'tax_amount',
    ],
    lines,
  );
}

/** Purchases of two lines each, spread over the month. */
async function storeInvoices(db: Database, importId: number, count: number): Promise<void> {
  const numbers = Array.from({ length: count }, (_, n) => n);
  // Invoice numbers repeat after 5000: 0 and 5000 are both invoice '0', from F0 and F500. The
  // lines below are therefore tied to their invoice by id.
  await db.bulkInsert(
    'purchase_invoices',
    ['import_id', 'invoice_no', 'supplier_id', 'invoice_date', 'transaction_id'],
    numbers.map((n) => [importId, String(n % 5000), `F${n % 900}`, day(n), `NC-${n}`]),
  );
  const invoices = await db.all<{ id: number; invoice_no: string }>(
    'SELECT id, invoice_no FROM purchase_invoices WHERE import_id = ?',
    [importId],
  );
  await db.bulkInsert(
    'purchase_invoice_lines',
    ['import_id', 'invoice_id', 'invoice_no', 'line_number', 'amount', 'tax_amount', 'tax_code'],
    invoices.flatMap(({ id, invoice_no }) =>
      [1, 2].map((line) => [importId, id, invoice_no, line, 100, 21, '301104']),
    ),
  );
  await db.run("INSERT INTO tax_table (import_id, tax_code, tax_percentage) VALUES (?, '301104', 21)", [
    importId,
  ]);
}

/** Half of them come in, half go out; programs number them anew every day. */
async function storePayments(db: Database, importId: number, count: number): Promise<void> {
  const numbers = Array.from({ length: count }, (_, n) => n);
  await db.bulkInsert(
    'payments',
    ['import_id', 'payment_ref_no', 'transaction_date', 'payment_method', 'description'],
    numbers.map((n) => [importId, String(n % 50), day(n), '03', `Plata ${n} prin bancă`]),
  );
  const payments = await db.all<{ id: number }>('SELECT id FROM payments WHERE import_id = ? ORDER BY id', [
    importId,
  ]);
  await db.bulkInsert(
    'payment_lines',
    [
      'import_id',
      'payment_id',
      'payment_ref_no',
      'supplier_id',
      'customer_id',
      'debit_credit_indicator',
      'amount',
    ],
    payments.map(({ id }, n) => {
      // Here n is the position in id order and so the payment's own number, which keeps
      // payment_ref_no the same in both tables. Payment 1 names supplier F1, payment 2 customer
      // C2, and the partner not involved is '0'.
      const [supplier, customer, side] = n % 2 ? [`F${n % 900}`, '0', 'C'] : ['0', `C${n % 3000}`, 'D'];
      return [importId, id, String(n % 50), supplier, customer, side, 119];
    }),
  );
}

async function storePartners(db: Database, importId: number): Promise<void> {
  // The counts match the remainders used elsewhere, n % 900 for F and n % 3000 for C; lower ones
  // would leave rows that name no partner.
  for (const [table, code, letter, count] of [
    ['suppliers', 'supplier_id', 'F', 900],
    ['customers', 'customer_id', 'C', 3000],
  ] as const) {
    await db.bulkInsert(
      table,
      ['import_id', code, 'name', 'account_id'],
      Array.from({ length: count }, (_, n) => [importId, `${letter}${n}`, `Firma ${letter} ${n} SRL`, '401']),
    );
  }
}

/** What the checks say of a file full of errors. */
export async function storeResults(db: Database, importId: number, count: number): Promise<void> {
  await db.bulkInsert(
    'verificari',
    ['import_id', 'categorie', 'cod_regula', 'regula', 'status', 'detalii'],
    Array.from({ length: count }, (_, n) => [
      importId,
      `Categoria ${n % 12}`,
      `CNT-0${10 + (n % 40)}`,
      `Cod de taxă greșit pe linia ${n}`,
      n % 3 ? 'eroare' : 'avertisment',
      `Linia ${n} a notei NC-${n} are un cod de taxă care nu există în nomenclator.`,
    ]),
  );
  // Old counts go first, so that a second call for the same import leaves no stale ones beside the
  // new.
  await db.run('DELETE FROM result_counts WHERE import_id = ?', [importId]);
  await db.run(storeCounts, [importId]);
}
