import { getDatabase, type Database, type Value } from '../server/config/database.ts';
import { ensureJournalTotals } from '../server/services/books/journalTotals.ts';
import { storeEInvoices } from './eInvoices.ts';
import { d300, d390, d394 } from '../test/fixtures/declarations.ts';

/** The views that must answer within 300 ms however large the import or the archive of e-invoices is. */
const views = {
  'starea e-Factura': '/efactura/status',
  'facturile din e-Factura': '/efactura/invoices?cif=CUI&directie=emisa&page=400',
  'o căutare între ele': '/efactura/invoices?search=partenerul+7',
  balanța: 'conturi?withBalance=true',
  sumarul: 'summary',
  'jurnalul, prima pagină': 'jurnal-lines?page=1&limit=100',
  'jurnalul, la mijloc': 'jurnal-lines?page=MIDDLE&limit=100',
  'jurnalul, ultima pagină': 'jurnal-lines?page=LAST&limit=100',
  'facturile, prima pagină': 'facturi?page=1&limit=50',
  'facturile, ultima pagină': 'facturi?page=2000&limit=50',
  bilanțul: 'bilant',
  'fluxul de numerar': 'cash-flow',
  'fluxul banilor pe an': 'sankey',
};

/**
 * Milliseconds that a browser waits for the slowest view of an import of that many journal lines, the longest
 * of five requests, and for a declaration to be compared with it. The server runs at `base` in this process, over the same database; the import stays there.
 */
export async function measureViews(
  base: string,
  owner: User,
  lineCount = 1_000_000,
): Promise<Record<'views' | 'comparison', number>> {
  const db = getDatabase();
  const importId = await storeLargeImport(db, owner.id, lineCount);
  await storeInvoices(db, importId, 100_000);
  await storeEInvoices(db, owner.id, companyOfLargeImport);
  const headers = { Authorization: `Bearer ${owner.token}` };
  const lastPage = Math.ceil(lineCount / 100);

  const waits: Record<string, number> = {};
  for (const [name, path] of Object.entries(views)) {
    const page = path
      .replace('MIDDLE', String(Math.ceil(lastPage / 2)))
      .replace('LAST', String(lastPage))
      .replace('CUI', companyOfLargeImport);
    const address = page.startsWith('/') ? `${base}/api${page}` : `${base}/api/imports/${importId}/${page}`;
    waits[name] = 0;
    for (let request = 0; request < 5; request += 1) {
      const start = performance.now();
      const reply = await fetch(address, { headers });
      await reply.text();
      if (!reply.ok) throw new Error(`${page}: ${reply.status}`);
      waits[name] = Math.max(waits[name], Math.round(performance.now() - start));
    }
  }
  return {
    views: Math.max(...Object.values(waits)),
    comparison: await measureComparison(base, importId, headers),
  };
}

export interface User {
  id: number;
  token: string;
}

const linesPerTransaction = 4;
const transactionsPerSlice = 5000;
/** Money, an expense and a revenue in every ten. */
const accounts = Array.from({ length: 400 }, (_, i) => {
  const synthetic = { 0: '5121', 5: '628', 7: '704' }[i % 10];
  return synthetic ? `${synthetic}.${i}` : String(4000 + i);
});

export const companyOfLargeImport = '12345674';

/** An import of that many journal lines, written straight into the tables. */
export async function storeLargeImport(db: Database, userId: number, lineCount: number): Promise<number> {
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status)
     VALUES (?, 'mare.xml', ?, 'Exemplu Mare SRL', '2025-04-10T08:00:00.000Z', 'imported')`,
    [userId, companyOfLargeImport],
  );
  await db.bulkInsert(
    'conturi',
    ['import_id', 'account_id', 'account_description', 'account_type'],
    accounts.map((account) => [importId, account, `Contul ${account}`, 'Bifunctional']),
  );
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

const day = (n: number) => `2025-03-${String(1 + ((n * 13) % 31)).padStart(2, '0')}`;

async function storeTransactions(db: Database, importId: number, numbers: number[]): Promise<void> {
  const journal = (n: number) => `J${n % 7}`;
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
    const amount = (n % 1000) + 0.25;
    return Array.from({ length: linesPerTransaction }, (_, line) => [
      importId,
      id,
      journal(n),
      `NC-${n}`,
      String(line + 1),
      accounts[(n * 7 + line) % accounts.length] ?? '',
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

/** Each declaration beside that import, as its reader waits for it; the longest. */
async function measureComparison(
  base: string,
  importId: number,
  headers: Record<string, string>,
): Promise<number> {
  let longest = 0;
  for (const declaration of [d300({ luna: 9 }), d394(), d390()]) {
    const body = new FormData();
    body.set('importId', String(importId));
    body.set('declarationFile', new Blob([declaration]), 'declaratie.xml');
    const start = performance.now();
    const reply = await fetch(`${base}/api/declaratii/compare`, { method: 'POST', headers, body });
    const { error } = (await reply.json()) as { error?: string };
    if (error) throw new Error(error);
    longest = Math.max(longest, Math.round(performance.now() - start));
  }
  return longest;
}
