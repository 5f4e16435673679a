import { readdir, rm } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { runInBackground } from '../../base/work/background.ts';
import { replaceOlderImport } from './uploadPipeline.ts';

/**
 * Runs at every start: what a stop or crash cut off is marked "error" and its uploaded file goes.
 * An import still "imported" with its upload at hand was cut off during its checks; one that was
 * "verified" may still have an older import to replace, which can take longer than a start should.
 */
export async function recoverInterruptedImports(): Promise<void> {
  const db = getDatabase();
  const unfinished = await db.all<{ id: number; status: string; file_path: string | null }>(
    `SELECT id, status, file_path FROM imports
     WHERE status IN ('processing', 'imported') OR file_path IS NOT NULL`,
  );
  for (const { id, status, file_path } of unfinished) {
    const uploaded = file_path !== null && isInUploads(file_path);
    const cutOff = status === 'processing' || (status === 'imported' && uploaded);
    if (cutOff) await db.run("UPDATE imports SET status = 'error' WHERE id = ?", [id]);
    if (!uploaded) continue;
    await remove(file_path);
    const forgetFile = () => db.run('UPDATE imports SET file_path = NULL WHERE id = ?', [id]);
    if (status === 'verified') {
      runInBackground('Import', async () => {
        await replaceOlderImport(id);
        await forgetFile();
      });
    } else await forgetFile();
  }
  await db.run("UPDATE d394_imports SET status = 'error' WHERE status = 'processing'");
  await removeLeftUploads();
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
