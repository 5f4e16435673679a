import { readdir, rm } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import type { ImportRow } from '../../../contract/imports.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { runInBackground } from '../../base/work/background.ts';
import { tryLater } from '../../base/work/laterTries.ts';
import { allCount } from '../corelatii/storedResults.ts';
import { deleteDeclaration, deleteOperations } from '../declarations/uploaded/declarationParser.ts';
import { compareWhatIsDue } from './efacturaChecks.ts';
import { compareOthersWithout, deleteSurely, removeRows } from './importDeletion.ts';
import { replaceOlderImport } from './uploadPipeline.ts';

/**
 * Runs at every start. What a stop or crash cut off is marked "error", its uploaded file goes, and so do the
 * rows that it had. Deletions, replacements of older imports and comparisons with e-invoices come to their end. All
 * that takes long is done while the server is at work already.
 */
export async function recoverInterruptedImports(): Promise<void> {
  const db = getDatabase();
  const unfinished = await db.all<Pick<ImportRow, 'id' | 'status' | 'file_path' | 'unfinished'>>(
    `SELECT id, status, file_path, unfinished FROM imports
     WHERE status IN ('processing', 'imported') OR file_path IS NOT NULL OR unfinished IS NOT NULL`,
  );
  const later: (() => Promise<unknown>)[] = [];
  for (const { id, status, file_path, unfinished: work } of unfinished) {
    const uploaded = file_path !== null && isInUploads(file_path);
    if (work === 'deletion') later.push(() => deleteSurely(id, () => compareOthersWithout(id)));
    else if (status === 'verified') {
      if (work === 'run') later.push(() => replaceOlderImport(id));
    } else if (status === 'processing' || work === 'run' || (status === 'imported' && uploaded)) {
      await db.run(`UPDATE imports SET ${emptied}, unfinished = 'run' WHERE id = ?`, [id]);
      later.push(() => clearSurely(id));
    }
    if (!uploaded) continue;
    await remove(file_path);
    await db.run('UPDATE imports SET file_path = NULL WHERE id = ?', [id]);
  }
  later.push(...(await interruptedDeclarations()));
  await removeLeftUploads();
  runInBackground('Import', async () => {
    for (const work of later) await work();
  });
  runInBackground('eFactura verify', compareWhatIsDue);
}

/** Half a declaration would be compared as if it were whole. The start that marked it may have been cut off, too. */
async function interruptedDeclarations(): Promise<(() => Promise<unknown>)[]> {
  const db = getDatabase();
  const cutOff = await db.all<{ id: number; status: string }>(
    "SELECT id, status FROM d394_imports WHERE status IN ('processing', 'error', 'deletion')",
  );
  await db.run("UPDATE d394_imports SET status = 'error' WHERE status = 'processing'");
  return cutOff.map(({ id, status }) => {
    const finish = () => (status === 'deletion' ? deleteDeclaration(id) : deleteOperations(id));
    return () => finish().catch(() => tryLater(`declaration ${id}`, finish));
  });
}

/** Company and period stay, so that its owner knows which file to send again. */
const emptied = `status = 'error', total_accounts = 0, total_journal_entries = 0, total_invoices = 0,
  total_sales_invoices = 0, total_payments = 0, errors_count = 0, warnings_count = 0, ok_count = 0, risk_score = NULL, risk_level = NULL,
  ${allCount}`;

async function clearSurely(importId: number): Promise<void> {
  try {
    await removeRows(importId);
    await getDatabase().run("UPDATE imports SET unfinished = NULL WHERE id = ? AND unfinished = 'run'", [
      importId,
    ]);
  } catch (error) {
    console.error('[Import]', messageOf(error));
    tryLater(`import ${importId}`, () => clearSurely(importId));
  }
}

/** Uploads are stored under a UUID; at the start no request is using one. */
async function removeLeftUploads(): Promise<void> {
  const uuidName = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}(\.|$)/i;
  const names = await readdir(settings.uploadsDir).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  });
  for (const name of names) if (uuidName.test(name)) await remove(join(settings.uploadsDir, name));
}

function isInUploads(path: string): boolean {
  const inside = relative(settings.uploadsDir, path);
  return inside !== '' && !inside.startsWith('..') && !isAbsolute(inside);
}

async function remove(path: string): Promise<void> {
  try {
    await rm(path, { force: true });
  } catch (error) {
    console.error('[Uploads]', messageOf(error));
  }
}
