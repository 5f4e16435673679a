import { setTimeout as delay } from 'node:timers/promises';
import { firmCode } from '../../../contract/companyCodes.ts';
import type { FirmSync, SyncResult } from '../../../contract/efactura.ts';
import type { ResultCounts, VerificationResult } from '../../../contract/results.ts';
import { runInBackground } from '../../base/work/background.ts';
import { importPlaces } from '../../base/work/places.ts';
import { asCaller } from '../../base/work/caller.ts';
import { getDatabase } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { neverEnding } from '../../utils/memory.ts';
import { Refusal } from '../../utils/refusal.ts';
import { efacturaRules } from '../corelatii/rules/efactura.ts';
import { findingsOf } from '../corelatii/storedResults.ts';
import {
  expectEarlier,
  filesToCompare,
  isExpected,
  latestEInvoice,
  noteComparison,
  usersWhoCompare,
} from '../efactura/comparisons.ts';
import { CATEGORIA, compareWithEInvoices, failedComparison, firmToSync } from '../efactura/crossCheck.ts';
import { loadDesktopEfacturaCredentials } from '../efactura/desktopCredentials.ts';
import { syncFirm } from '../efactura/synchronisation.ts';
import { replaceFindings } from './importChecks.ts';

/**
 * Holds an import against the company's e-invoices, fetched first where that is asked for. Null where there is nothing
 * to compare; then what an earlier run has found stays, unless a new one was to take its place.
 */
export async function runEfacturaVerification(
  userId: number,
  importId: number,
  { syncFirst = false, patience = 30_000 } = {},
): Promise<ResultCounts | null> {
  if (syncFirst) await synchroniseFirst(userId, importId, patience);
  const latest = await latestEInvoice(importId);
  return replaceFindings(
    importId,
    CATEGORIA,
    async () => {
      const found = await givingWay(() => compareWithEInvoices(importId));
      return found ?? ((await isExpected(importId)) ? [] : null);
    },
    (transaction) => noteComparison(transaction, importId, latest),
  );
}

/**
 * After the other checks of an import, which must not fail with this one. Gives what to tell the user if it fails: then
 * it stays due, and the results say so, beside what was found last, be it in the import that this one `replaces`.
 */
export async function addEInvoices(
  userId: number,
  importId: number,
  { syncFirst, replaces }: { syncFirst: boolean; replaces?: number },
): Promise<string | undefined> {
  try {
    await runEfacturaVerification(userId, importId, { syncFirst });
    return undefined;
  } catch (error) {
    // Its user has deleted it meanwhile: nothing is left to be compared.
    if (error instanceof Refusal && error.status === 404) return undefined;
    console.error(`[eFactura verify] import ${importId}:`, messageOf(error));
  }
  try {
    await replaceFindings(
      importId,
      CATEGORIA,
      async () => failedComparison(await latestFindings(importId, replaces)),
      (transaction) => noteComparison(transaction, importId, null),
    );
  } catch (error) {
    console.error(`[eFactura verify] import ${importId}, failure not noted:`, messageOf(error));
  }
  return 'Compararea cu e-Factura nu a reușit. Se reia la următoarea sincronizare.';
}

async function latestFindings(importId: number, replaces?: number): Promise<VerificationResult[]> {
  const own = await findingsOf(importId, CATEGORIA);
  if (own.length > 0 || replaces === undefined) return own;
  const earlier = await findingsOf(replaces, CATEGORIA);
  // The rows that they lead to go with their import.
  return earlier.map(({ subject, ...finding }) => ({
    ...finding,
    subject: subject && { kind: subject.kind, code: subject.code },
  }));
}

/**
 * Compares again what a synchronisation may have changed: whatever waits for e-invoices, and after new ones the latest
 * imports. A failure is logged; the synchronisation has succeeded.
 */
export async function reverifyAfterSync(userId: number, result: SyncResult, except?: number): Promise<void> {
  const code = firmCode(result.cif);
  await compareDue(userId, async () => {
    const files = (await filesToCompare(userId)).filter((file) => file.code === code && file.id !== except);
    const waiting = 'error' in result ? new Set() : await waitingForEInvoices(files.map(({ id }) => id));
    return files.filter(({ id, isDue }) => isDue || waiting.has(id));
  });
}

/**
 * What a month lacks may be booked in a later one: once that has come, come again or gone, the earlier are compared anew.
 */
export async function compareEarlier(importId: number): Promise<void> {
  const due = await expectEarlier(importId);
  const [file] = due;
  if (!file) return;
  const comparing = compareDue(file.userId, () => Promise.resolve(due));
  await importPlaces.away(() => Promise.race([comparing, delay(5000, undefined, { ref: false })]));
}

/** At every start: the comparisons that a stop of the server has cut off or kept from beginning. */
export async function compareWhatIsDue(): Promise<void> {
  for (const userId of await usersWhoCompare()) {
    await compareDue(userId, async () => (await filesToCompare(userId)).filter(({ isDue }) => isDue));
  }
}

async function compareDue(userId: number, findDue: () => Promise<{ id: number }[]>): Promise<void> {
  try {
    for (const { id } of await findDue()) {
      await asCaller(userId, () => importPlaces.use(() => addEInvoices(userId, id, { syncFirst: false })));
    }
  } catch (error) {
    console.error(`[eFactura reverify] user ${userId}:`, messageOf(error));
  }
}

/** A first synchronisation takes up to two hours: an upload waits half a minute, and is compared again at its end. */
async function synchroniseFirst(userId: number, importId: number, patience: number): Promise<void> {
  const firm = await firmToSync(importId);
  if (!firm) return;
  const synchronising = synchronise(userId, firm.id);
  const result = await importPlaces.away(() => Promise.race([synchronising, delay(patience)]));
  runInBackground('eFactura verify', async () => {
    const later = await synchronising;
    if (later) await reverifyAfterSync(userId, later, result ? importId : undefined);
  });
}

async function synchronise(userId: number, firmId: number): Promise<FirmSync | null> {
  try {
    await loadDesktopEfacturaCredentials(userId);
    // It goes on when the import has ended, and holds one invoice at a time.
    return await neverEnding(() => syncFirm(firmId));
  } catch (error) {
    // The archive is compared as it stands.
    console.error('[eFactura JIT sync]', messageOf(error));
    return null;
  }
}

/** Those that had invoices too recent for the archive, or no archive at all. */
async function waitingForEInvoices(ids: number[]): Promise<Set<number>> {
  const waiting = new Set<number>();
  for await (const slice of slicesInTurns(ids)) {
    const rows = await getDatabase().all<{ import_id: number }>(
      `SELECT DISTINCT import_id FROM verificari WHERE import_id IN (${placeholders(slice)})
         AND status = 'info' AND categorie = ? AND (cod_regula IN ('EF-005', 'EF-105') OR regula = ?)`,
      [...slice, CATEGORIA, efacturaRules['EF-000'].title ?? ''],
    );
    for (const { import_id } of rows) waiting.add(import_id);
  }
  return waiting;
}
