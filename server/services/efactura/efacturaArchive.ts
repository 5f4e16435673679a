import { mkdirSync } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { zipEntries } from '../../base/documents/zip.ts';
import { decodedInTurns } from '../../base/files/longText.ts';
import { settings } from '../../config/settings.ts';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';

/**
 * The archive of e-invoices: one ZIP per message as the tax authority delivered it, named by the
 * owner's id, an underscore and the message's id.
 */
export function efacturaDir(): string {
  const folder = join(settings.archiveRoot, 'efactura');
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** The XML of an archived invoice; `file_path` as its row has it. Refuses where there is none, a lost file in the words of `lost`. */
export async function readInvoiceXml(
  file_path: string | null,
  lost = 'Fișierul arhivat al facturii nu mai există pe disc (mesaj fără conținut sau arhivă mutată).',
): Promise<string> {
  const xml = await invoiceXmlIn(await archivedFile(file_path, lost));
  if (xml === null) throw new Refusal(404, 'Arhiva nu conține XML-ul facturii.');
  return xml;
}

/** The first XML that is not the tax authority's signature; null when the ZIP holds none. */
export async function invoiceXmlIn(archive: Buffer): Promise<string | null> {
  for await (const { name, content } of zipEntries(archive, largestXml)) {
    if (/\.xml$/i.test(name) && !/semnatura/i.test(name)) return decodedInTurns(content);
  }
  return null;
}

/** Keeps what was delivered; gives the name that goes into `file_path`. */
export async function archiveMessage(userId: number, anafId: string, archive: Buffer): Promise<string> {
  const name = `${userId}_${anafId.replace(/[^\w-]/g, '')}.zip`;
  await writeFile(join(efacturaDir(), name), archive);
  return name;
}

export async function removeArchived(name: string): Promise<void> {
  await rm(join(efacturaDir(), name), { force: true });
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

async function archivedFile(file_path: string | null, lost: string): Promise<Buffer> {
  // Older versions stored the whole path, which another computer does not have.
  const name = file_path?.split(/[\\/]/).at(-1);
  try {
    if (name) return await readFile(join(efacturaDir(), name));
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  }
  throw new Refusal(404, lost);
}

/** With attachments; far beyond what the tax authority takes. */
const largestXml = 100 * 1024 * 1024;
