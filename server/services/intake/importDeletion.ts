import type { Database } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { verificationEnded } from '../corelatii/index.ts';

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
 * other requests are served, and the import's own row goes last. Meanwhile, and after a stop in between,
 * it reads like one that was never imported whole, so that nobody checks the rest of it.
 */
export async function deleteImport(db: Database, importId: number): Promise<void> {
  deleted.add(importId);
  try {
    await verificationEnded(importId);
    await db.run("UPDATE imports SET status = 'error', total_accounts = 0 WHERE id = ?", [importId]);
    for (const table of importTables) await deleteInSlices(db, table, 'import_id', importId);
    await db.run('DELETE FROM imports WHERE id = ?', [importId]);
  } catch (error) {
    deleted.delete(importId);
    throw error;
  }
}

/** True from the moment the deletion was asked for, also while it waits for the import's checks to end. */
export function isDeleted(importId: number): boolean {
  return deleted.has(importId);
}

/** Ids never recur, so those that are gone may stay. */
const deleted = new Set<number>();

/** Deletes the rows whose column holds the id, and lets other requests in after every slice. */
export async function deleteInSlices(db: Database, table: string, column: string, id: number): Promise<void> {
  if (db._type === 'mysql') {
    const slice = `DELETE FROM ${table} WHERE ${column} = ? LIMIT ${longestSlice}`;
    while ((await db.run(slice, [id])).changes === longestSlice);
    return;
  }
  // SQLite holds every other request up while it deletes: slices grow only as long as they stay short.
  for (let length = shortestSlice; ;) {
    const started = performance.now();
    const { changes } = await db.run(
      `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE ${column} = ? LIMIT ${length})`,
      [id],
    );
    const took = performance.now() - started;
    await turnOfEventLoop();
    if (changes < length) return;
    if (took < 15) length = Math.min(length * 2, longestSlice);
    else if (took > 30) length = Math.max(length / 2, shortestSlice);
  }
}

const shortestSlice = 625;
const longestSlice = 10_000;
