import { setTimeout as delay } from 'node:timers/promises';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type { FirmSync, SyncResult } from '../../../contract/efactura.ts';
import type { ResultCounts } from '../../../contract/results.ts';
import { importPlaces, runInBackground } from '../../base/work/background.ts';
import { getDatabase } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import { isKept, isStored } from '../books/views/record.ts';
import { CATEGORIA, compareWithEInvoices, firmToSync } from '../efactura/crossCheck.ts';
import { loadDesktopEfacturaCredentials } from '../efactura/desktopCredentials.ts';
import { syncFirm } from '../efactura/synchronisation.ts';
import { efacturaRules } from '../corelatii/rules/efactura.ts';
import { replaceFindings } from './importChecks.ts';

/**
 * Holds an import against the company's e-invoices, fetched first where that is asked for. Null where there is nothing
 * to compare; then what an earlier run has found stays.
 */
export async function runEfacturaVerification(
  userId: number,
  importId: number,
  { syncFirst = false, patience = 30_000 } = {},
): Promise<ResultCounts | null> {
  if (syncFirst) await synchroniseFirst(userId, importId, patience);
  return replaceFindings(importId, CATEGORIA, () => givingWay(() => compareWithEInvoices(userId, importId)));
}

/** After the other checks of an import, which must not fail with this one. */
export async function addEInvoices(
  userId: number,
  importId: number,
  options = { syncFirst: true },
): Promise<void> {
  try {
    await runEfacturaVerification(userId, importId, options);
  } catch (error) {
    console.error(`[eFactura verify] import ${importId}:`, messageOf(error));
  }
}

/**
 * Compares again what a synchronisation may have changed: whatever waits for e-invoices, and after new ones the latest
 * imports. A failure is logged; the synchronisation has succeeded.
 */
export async function reverifyAfterSync(userId: number, result: SyncResult, except?: number): Promise<void> {
  if ('error' in result) return;
  try {
    for (const importId of await importsToCompare(userId, result)) {
      if (importId === except) continue;
      await importPlaces.use(() => addEInvoices(userId, importId, { syncFirst: false }), undefined, userId);
    }
  } catch (error) {
    console.error(`[eFactura reverify] ${result.cif}:`, messageOf(error));
  }
}

/** A first synchronisation takes up to two hours: an upload waits half a minute, and is compared again at its end. */
async function synchroniseFirst(userId: number, importId: number, patience: number): Promise<void> {
  const firm = await firmToSync(userId, importId);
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
    return await syncFirm(firmId);
  } catch (error) {
    // The archive is compared as it stands.
    console.error('[eFactura JIT sync]', messageOf(error));
    return null;
  }
}

async function importsToCompare(userId: number, { cif, new: fetched }: FirmSync): Promise<number[]> {
  const imports = await getDatabase().all<{ id: number; cui: string | null }>(
    `SELECT id, cui FROM imports WHERE user_id = ? AND ${isStored} AND ${isKept} ORDER BY id DESC`,
    [userId],
  );
  const ids = imports.filter(({ cui }) => cuiCanonic(cui) === cuiCanonic(cif)).map(({ id }) => id);
  const latest = fetched > 0 ? ids.slice(0, mostCompared) : [];
  const waiting = new Set<number>();
  for (const slice of slicesOf(ids, 500)) {
    const rows = await getDatabase().all<{ import_id: number }>(
      `SELECT DISTINCT import_id FROM verificari WHERE import_id IN (${placeholders(slice)})
         AND status = 'info' AND categorie = ? AND (cod_regula IN ('EF-005', 'EF-105') OR regula = ?)`,
      [...slice, CATEGORIA, efacturaRules['EF-000'].title ?? ''],
    );
    for (const { import_id } of rows) waiting.add(import_id);
  }
  return ids.filter((id) => latest.includes(id) || waiting.has(id));
}

const mostCompared = 24;
