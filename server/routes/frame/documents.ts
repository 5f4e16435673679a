import { once } from 'node:events';
import { finished, pipeline } from 'node:stream/promises';
import type { Request, Response } from 'express';
import type { Download } from '../../../contract/replies.ts';
import { type Document, withWholeFile } from '../../base/documents/wholeFile.ts';
import { zipArchive, type ZipEntry } from '../../base/documents/zip.ts';
import { placesFor } from '../../base/work/background.ts';
import { callerAddress } from '../../middleware/caller.ts';
import { codeOf } from '../../utils/errors.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import type { ReplyWriter } from './routes.ts';

interface Options {
  /** The browser shows the document instead of saving it. */
  inline?: boolean;
  /** What follows when the caller has it whole, such as an entry in the audit trail. */
  sent?: () => void | Promise<void>;
}

/**
 * Sends a document whole or not at all: what fails while it is made is answered as any other failure.
 * The work ends when the caller goes away.
 */
export function download(
  name: string,
  make: () => Document | Promise<Document>,
  { inline, sent }: Options = {},
): ReplyWriter<Download> {
  return (response) =>
    whileWanted(response, sent, (gone) =>
      withWholeFile(
        make,
        async ({ size, pieces }) => {
          setFileHeaders(response, name, inline);
          response.set('Content-Length', String(size));
          await sendPieces(pieces(), response);
        },
        gone,
      ),
    );
}

/** Each is on its way before the next is asked for. */
async function sendPieces(pieces: AsyncIterable<Uint8Array>, response: Response): Promise<void> {
  const ended = finished(response);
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
 * to make are told when the caller has gone.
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

/** A caller who leaves before the end is no failure. */
async function whileWanted(
  response: Response,
  sent: Options['sent'],
  send: (gone: AbortSignal) => Promise<void>,
): Promise<void> {
  const gone = new AbortController();
  const leave = () => gone.abort();
  response.once('close', leave);
  try {
    await inPlaceOf(response.req, async () => {
      gone.signal.throwIfAborted();
      await givingWay(() => send(gone.signal));
    });
  } catch (error) {
    const hasLeft =
      codeOf(error) === 'ERR_STREAM_PREMATURE_CLOSE' ||
      (error instanceof Error && error.name === 'AbortError');
    if (gone.signal.aborted && hasLeft) return;
    throw error;
  } finally {
    response.off('close', leave);
  }
  await sent?.();
}

/** What takes memory while it is made, which all callers share. A browser asks for no more at once. */
const mostAtOnce = 6;

/** Lets each caller have so many things made at a time; the others wait in their caller's line. */
export function placesOfCallers() {
  const callers = new Map<string | number, { places: ReturnType<typeof placesFor>; asked: number }>();
  return async <T>(request: Request, work: () => Promise<T>): Promise<T> => {
    const caller = request.user?.id ?? callerAddress(request);
    const own = callers.get(caller) ?? { places: placesFor(mostAtOnce), asked: 0 };
    callers.set(caller, own);
    own.asked += 1;
    try {
      return await own.places.use(work);
    } finally {
      own.asked -= 1;
      if (own.asked === 0) callers.delete(caller);
    }
  };
}

/** Makes a document in one of the caller's places; `download` and `zipDownload` do so by themselves. */
export const inPlaceOf = placesOfCallers();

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
