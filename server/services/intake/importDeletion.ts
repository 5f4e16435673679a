import { tryLater } from '../../base/work/laterTries.ts';
import { getDatabase, type Statements } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { deleteInSlices } from '../../base/work/slicedDeletion.ts';
import { importRecord } from '../books/record.ts';
import { endWhereLeft } from '../efactura/synchronisation.ts';
import { forgetSumsWith } from '../analyses/products/firmSums.ts';
import { sumTables } from '../books/documents/documentSums.ts';
import { compareEarlier } from './efacturaChecks.ts';
import { checkLaterMonths, inTurn } from './importChecks.ts';

/** Everything that goes with an import; lines before what they belong to. */
export const importTables = [
  'import_findings',
  'result_counts',
  'verificari',
  'declaration_comparisons',
  'journal_order',
  'rulaje',
  'rulaje_fara_inchidere',
  'fluxuri_trezorerie',
  'zile_jurnal',
  'billing_countries',
  'produse_facturate',
  'produse_firma',
  'analize_produse',
  ...sumTables,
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
 * other requests are served, and the import's own row goes last. From its mark on nobody sees the import any
 * more; what a failure cuts off is tried again, and what a stop cuts off is finished by the next start. `whenGone`
 * follows the mark.
 */
export async function deleteImport(importId: number, whenGone?: () => Promise<void>): Promise<void> {
  const db = getDatabase();
  deleted.add(importId);
  let isMarked = false;
  try {
    await inTurn(importId, () => markDeleted(db, importId));
    isMarked = true;
    await whenGone?.();
    await removeRows(importId);
    await db.run('DELETE FROM imports WHERE id = ?', [importId]);
  } catch (error) {
    if (isMarked) tryLater(`import ${importId}`, () => deleteImport(importId, whenGone));
    else deleted.delete(importId);
    throw error;
  }
}

/** For deletions that must come whatever happens, and whose failure is nobody's business. */
export async function deleteSurely(importId: number, whenGone?: () => Promise<void>): Promise<void> {
  try {
    await deleteImport(importId, whenGone);
  } catch (error) {
    console.error('[Import]', messageOf(error));
    tryLater(`import ${importId}`, () => deleteImport(importId, whenGone));
  }
}

/**
 * A user's wish to delete an import, which must not cost the older one that it is about to replace. With the last one
 * of a company that is none of the user's firms, its e-invoices stop coming.
 */
export async function deleteOnRequest(importId: number): Promise<void> {
  if (replacing.has(importId)) {
    throw new Refusal(409, 'Importul tocmai se încheie; încercați din nou.');
  }
  const { user_id, cui } = await importRecord(importId);
  await deleteImport(importId, async () => {
    if (cui) await endWhereLeft(user_id, cui);
    await compareOthersWithout(importId);
  });
}

/** What is said of other months may rest on one that has gone. */
export async function compareOthersWithout(importId: number): Promise<void> {
  await checkLaterMonths(importId);
  await compareEarlier(importId);
}

/** The imports that are taking away older ones: deleted now, they would leave the user with neither. */
export const replacing = new Set<number>();

/** From here on the import is one that was never whole, so that nobody checks the rest of it. */
export async function markDeleted(statements: Statements, importId: number): Promise<void> {
  await statements.run(
    "UPDATE imports SET status = 'error', total_accounts = 0, unfinished = 'deletion' WHERE id = ?",
    [importId],
  );
}

export async function removeRows(importId: number): Promise<void> {
  for (const table of importTables) await deleteInSlices(table, 'import_id', importId);
  await forgetSumsWith(importId);
}

/** True from the moment the deletion was asked for, also while it waits for the import's checks to end. */
export function isDeleted(importId: number): boolean {
  return deleted.has(importId);
}

/** Ids never recur, so those that are gone may stay. */
const deleted = new Set<number>();
