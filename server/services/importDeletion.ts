import type { Database } from '../config/database.ts';
import { turnOfEventLoop } from '../utils/eventLoop.ts';

/** Everything that goes with an import; lines before what they belong to. */
export const importTables = [
  'verificari',
  'declaration_comparisons',
  'journal_order',
  'rulaje',
  'transaction_lines',
  'tranzactii',
  'journals',
  'purchase_invoice_lines',
  'purchase_invoices',
  'sales_invoice_lines',
  'sales_invoices',
  'payment_lines',
  'payments',
  'tax_table',
  'customers',
  'suppliers',
  'conturi',
];

/**
 * The one way to delete an import. A file leaves millions of rows: they go in slices between which
 * other requests are served, and the import's own row, marked "error" meanwhile, goes last.
 */
export async function deleteImport(db: Database, importId: number): Promise<void> {
  await db.run("UPDATE imports SET status = 'error' WHERE id = ?", [importId]);
  for (const table of importTables) await deleteInSlices(db, table, 'import_id', importId);
  await db.run('DELETE FROM imports WHERE id = ?', [importId]);
}

const rowsPerSlice = 10_000;

/** Deletes the rows whose column holds the id, and lets other requests in after every slice. */
export async function deleteInSlices(db: Database, table: string, column: string, id: number): Promise<void> {
  const slice =
    db._type === 'mysql'
      ? `DELETE FROM ${table} WHERE ${column} = ? LIMIT ${rowsPerSlice}`
      : `DELETE FROM ${table} WHERE rowid IN
          (SELECT rowid FROM ${table} WHERE ${column} = ? LIMIT ${rowsPerSlice})`;
  for (;;) {
    const { changes } = await db.run(slice, [id]);
    await turnOfEventLoop();
    if (changes < rowsPerSlice) return;
  }
}
