import { rm } from 'node:fs/promises';
import { messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';

/** The files on the server's disk that their users have sent: being received, waiting, or read. */
const held = new Map<unknown, { user: unknown; bytes: number }>();

/** So much may one user have there at a time. */
export const uploadAllowance = { files: 200, bytes: 20 * 1024 ** 3 };

/** Makes room for what a request is about to send, or refuses it before a byte is stored. */
export function expectUpload(request: object, user: unknown, bytes: number): void {
  const own = [...held.values()].filter((upload) => upload.user === user);
  const taken = own.reduce((sum, upload) => sum + upload.bytes, 0);
  if (own.length >= uploadAllowance.files || taken + bytes > uploadAllowance.bytes) {
    const most = `${uploadAllowance.files} de fișiere, de ${uploadAllowance.bytes / 1024 ** 3} GB în total`;
    throw new Refusal(
      429,
      `Puteți avea în lucru cel mult ${most}. Încercați din nou după ce se termină o parte din ele.`,
    );
  }
  held.set(request, { user, bytes });
}

/** The request has been received whole, or broken off: from now on its stored files count. */
export function holdUploads(request: object, files: { path: string; size: number }[]): void {
  const user = held.get(request)?.user;
  held.delete(request);
  for (const { path, size } of files) held.set(path, { user, bytes: size });
}

/** Whoever has taken uploads over does this once the work on them is done. */
export async function removeUploads(files: { path: string }[]): Promise<void> {
  for (const { path } of files) {
    held.delete(path);
    await rm(path, { force: true }).catch((error: unknown) => console.error('[Uploads]', messageOf(error)));
  }
}
