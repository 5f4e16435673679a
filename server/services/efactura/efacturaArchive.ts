import { mkdirSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { settings } from '../../config/settings.ts';
import { messageOf } from '../../utils/errors.ts';

/**
 * The archive of e-invoices: one ZIP per message as the tax authority delivered it, named by the
 * owner's id, an underscore and the message's id.
 */
export function efacturaDir(): string {
  const folder = join(settings.archiveRoot, 'efactura');
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** A file that cannot be removed is named in the log and does not keep the others. */
export async function removeArchiveOf(userId: number): Promise<void> {
  const folder = efacturaDir();
  for (const name of await readdir(folder)) {
    // The underscore keeps account 1 away from the files of account 12.
    if (name.startsWith(`${userId}_`) && name.endsWith('.zip')) {
      await rm(join(folder, name)).catch((error: unknown) => {
        console.warn('[eFactura] Fișier neșters:', messageOf(error));
      });
    }
  }
}
