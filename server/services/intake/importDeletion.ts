import { getDatabase } from '../../config/database.ts';
import { deleteInSlices } from '../../base/work/slicedDeletion.ts';
import { verificationEnded } from '../corelatii/index.ts';

/** Everything that goes with an import; lines before what they belong to. */
export const importTables = [
  'verificari',
  'declaration_comparisons',
  'journal_order',
  'rulaje',
  'rulaje_fara_inchidere',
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
export async function deleteImport(importId: number): Promise<void> {
  const db = getDatabase();
  deleted.add(importId);
  try {
    await verificationEnded(importId);
    await db.run("UPDATE imports SET status = 'error', total_accounts = 0 WHERE id = ?", [importId]);
    for (const table of importTables) await deleteInSlices(table, 'import_id', importId);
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
