import { once } from 'node:events';
import { finished, pipeline } from 'node:stream/promises';
import type { Response } from 'express';
import type { Download } from '../../../contract/replies.ts';
import { type Document, type Wanted, withWholeFile } from '../../base/documents/wholeFile.ts';
import { zipArchive, type ZipEntry } from '../../base/documents/zip.ts';
import { asCaller, currentCaller } from '../../base/work/caller.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { inPlaceOf, placesOfCallers } from './places.ts';
import type { ReplyWriter } from './routes.ts';

interface Options extends Pick<Wanted, 'readsImport' | 'first'> {
  /** The browser shows the document instead of saving it. */
  inline?: boolean;
  /** What follows when the caller has it whole, such as an entry in the audit trail. */
  sent?: () => void | Promise<void>;
  /** The account from which a stranger has got the link: the document is made as one of its own. */
  owner?: number;
}

/**
 * Sends a document whole or not at all: what fails while it is made is answered as any other failure.
 * The work ends when the caller goes away.
 */
export function download(
  name: string,
  make: () => Document | Promise<Document>,
  { inline, sent, owner, ...wanted }: Options = {},
): ReplyWriter<Download> {
  return (response) =>
    whileWanted(response, sent, (gone) =>
      asCaller(owner ?? currentCaller(), () =>
        withWholeFile(
          make,
          async ({ size, pieces }) => {
            setFileHeaders(response, name, inline);
            response.set('Content-Length', String(size));
            await sendPieces(pieces(), response);
          },
          { gone, ...wanted },
        ),
      ),
    );
}

/** Each is on its way before the next is asked for. */
async function sendPieces(pieces: AsyncIterable<Uint8Array>, response: Response): Promise<void> {
  const ended = finished(response);
  // It may end while a piece is read, and is heard of after that.
  ended.catch(() => undefined);
  for await (const piece of pieces) {
    const written = new Promise<void>((resolve) => response.write(piece, () => resolve()));
    await Promise.race([written, ended]);
  }
  response.end();
  await ended;
}

type ZipEntries = AsyncIterable<ZipEntry> | Iterable<ZipEntry>;

/**
 * Sends an archive while its entries are made. A failure before the first one is answered; after that
 * the connection breaks, so that nobody takes half an archive for a whole one. Entries that take long
 * to make are told when nobody waits for them any more.
 */
export function zipDownload(
  name: string,
  entries: ZipEntries | ((gone: AbortSignal) => ZipEntries),
  { sent, compressionLevel }: Pick<Options, 'sent'> & { compressionLevel?: number } = {},
): ReplyWriter<Download> {
  return (response) =>
    whileWanted(response, sent, async (gone) => {
      const archive = zipArchive(typeof entries === 'function' ? entries(gone) : entries, compressionLevel);
      gone.addEventListener('abort', () => archive.destroy());
      await once(archive, 'readable', { signal: gone });
      setFileHeaders(response, name);
      await pipeline(archive, response);
    });
}

/** Pages go before documents. */
async function whileWanted(
  response: Response,
  sent: Options['sent'],
  send: (gone: AbortSignal) => Promise<void>,
): Promise<void> {
  let isSent = false;
  await inPlaceOf(response, placesOfDocuments, async (gone) => {
    await givingWay(() => send(gone));
    isSent = true;
  });
  if (isSent) await sent?.();
}

const placesOfDocuments = placesOfCallers();

const types: Record<string, string> = {
  pdf: 'application/pdf',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  zip: 'application/zip',
  xdp: 'application/vnd.adobe.xdp+xml',
  xml: 'application/xml',
};

/** For files that need no making; old programs and the pages each find their name in it. */
export function setFileHeaders(response: Response, name: string, inline = false): void {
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
