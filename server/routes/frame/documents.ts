import { once } from 'node:events';
import { pipeline } from 'node:stream/promises';
import type { Response } from 'express';
import { type Document, withWholeFile } from '../../base/documents/wholeFile.ts';
import { zipArchive, type ZipEntry } from '../../base/documents/zip.ts';

/**
 * Sends a document whole or not at all: a failure while it is made is thrown, and answered as any other.
 * Answers false when the caller has gone away, which also stops the work.
 */
export async function sendDocument(
  response: Response,
  name: string,
  make: () => Document | Promise<Document>,
  options: { inline?: boolean } = {},
): Promise<boolean> {
  const gone = new AbortController();
  const leave = () => gone.abort();
  response.once('close', leave);
  try {
    return await withWholeFile(
      make,
      async ({ size, read }) => {
        setHeaders(response, name, options.inline);
        response.set('Content-Length', String(size));
        await pipeline(read(), response);
        return true;
      },
      gone.signal,
    );
  } catch (error) {
    if (gone.signal.aborted) return false;
    throw error;
  } finally {
    response.off('close', leave);
  }
}

/**
 * Sends an archive while its entries are made. A failure before the first one is thrown and answered;
 * after that the connection breaks, so that nobody takes half an archive for a whole one.
 */
export async function sendZip(
  response: Response,
  name: string,
  entries: AsyncIterable<ZipEntry> | Iterable<ZipEntry>,
  compressionLevel?: number,
): Promise<boolean> {
  const archive = zipArchive(entries, compressionLevel);
  const leave = () => archive.destroy();
  response.once('close', leave);
  try {
    await once(archive, 'readable');
    setHeaders(response, name);
    await pipeline(archive, response);
    return true;
  } catch (error) {
    if (response.closed && !archive.errored) return false;
    throw error;
  } finally {
    response.off('close', leave);
  }
}

const types: Record<string, string> = {
  pdf: 'application/pdf',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  zip: 'application/zip',
  xdp: 'application/vnd.adobe.xdp+xml',
};

function setHeaders(response: Response, name: string, inline = false): void {
  // Old programs read the plain name only, and no accents in it.
  const plain = name
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[^\x20-\x7e]|["\\]/g, '_');
  const encoded = encodeURIComponent(name.replace(/\p{Cs}/gu, '_')).replace(
    /['()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  response.set({
    'Content-Type': types[name.split('.').at(-1) ?? ''] ?? 'application/octet-stream',
    'Content-Disposition': `${inline ? 'inline' : 'attachment'}; filename="${plain}"; filename*=UTF-8''${encoded}`,
    'Cache-Control': 'no-store',
  });
}
