import { singleRuns } from '../../../base/work/singleRuns.ts';
import { getDatabase } from '../../../config/database.ts';
import { taxCodes } from '../../../data/taxCodes.ts';
import { messageOf } from '../../../utils/errors.ts';
import { placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { versionOf } from '../../../utils/versions.ts';
import { ensureJournalTotals } from '../journal/journalTotals.ts';
import { tieInvoicesToEntries } from './invoiceEntries.ts';
import { storeInvoiceSums } from './invoiceSums.ts';
import { storePaymentSums } from './paymentSums.ts';
import { storeByDocument } from './storeByDocument.ts';

/*
 * Programs write the same documents in many ways: credit notes with a minus or on the other side, VAT beside a line or
 * as a line of its own, payments from the bank's side or the partner's. What a file means by them takes the whole file
 * to tell. So it is settled once, and everybody reads the outcome.
 */

/**
 * Raised whenever the code comes to understand the same file otherwise: imports are read anew when they are next asked for.
 * A new tax code or rate does so by itself.
 */
const currentSums = versionOf(
  11,
  [...taxCodes.values()].map(({ code, kind, rate }) => [code, kind, rate]),
);

/** For all who read the sums of invoices and payments, or their entries. */
export async function ensureDocumentSums(...importIds: number[]): Promise<void> {
  for await (const ids of slicesInTurns(importIds)) {
    for (const id of await withoutSums(ids)) {
      await runs.run(id, async () => {
        // Somebody else may have stored them since.
        const [isMissing] = await withoutSums([id]);
        if (isMissing) await storeDocumentSums(id);
      });
    }
  }
}

/** Runs at every start, beside the server's work. */
export async function storeMissingSums(): Promise<void> {
  const older = await getDatabase().all<{ id: number }>(`SELECT id FROM imports WHERE ${lacksSums}`);
  for (const { id } of older) {
    await ensureDocumentSums(id).catch((error: unknown) =>
      console.error('[Documente]', id, messageOf(error)),
    );
  }
}

const runs = singleRuns<void>();

const lacksSums = `status IN ('imported', 'verified') AND COALESCE(document_sums, 0) <> ${currentSums}`;

async function withoutSums(importIds: number[]): Promise<number[]> {
  const missing = await getDatabase().all<{ id: number }>(
    `SELECT id FROM imports WHERE id IN (${placeholders(importIds)}) AND ${lacksSums}`,
    importIds,
  );
  return missing.map(({ id }) => id);
}

async function storeDocumentSums(importId: number): Promise<void> {
  const db = getDatabase();
  // In older imports they join the entries that stand in pieces.
  await ensureJournalTotals(importId);
  for (const table of sumTables) await db.run(`DELETE FROM ${table} WHERE import_id = ?`, [importId]);
  for (const [table, date] of Object.entries(datesOfDocuments)) await cutTimes(importId, table, date);
  // First: where all sales are below zero, their entries tell what that means.
  await tieInvoicesToEntries(importId);
  await storeInvoiceSums(importId, 'purchase');
  await storeInvoiceSums(importId, 'sales');
  await storePaymentSums(importId);
  // Last: it says that all tables are complete.
  await db.run('UPDATE imports SET document_sums = ? WHERE id = ?', [currentSums, importId]);
}

/** Imports stored before a document had a day may hold times or time zones behind the dates. */
async function cutTimes(importId: number, table: string, date: string): Promise<void> {
  const isTimed = `${date} LIKE '____-__-___%'`;
  const some = await getDatabase().get(`SELECT id FROM ${table} WHERE import_id = ? AND ${isTimed} LIMIT 1`, [
    importId,
  ]);
  if (!some) return;
  await storeByDocument(importId, table, (ofRange) => ({
    sql: `UPDATE ${table} SET ${date} = SUBSTR(${date}, 1, 10) WHERE ${ofRange('id')} AND ${isTimed}`,
    parameters: [],
  }));
}

const datesOfDocuments = {
  purchase_invoices: 'invoice_date',
  sales_invoices: 'invoice_date',
  payments: 'transaction_date',
};

export const sumTables = [
  'purchase_invoice_sums',
  'sales_invoice_sums',
  'payment_sums',
  'purchase_invoice_entries',
  'sales_invoice_entries',
  'entry_groups',
];
