import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { open, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import PDFDocument from 'pdfkit';
import { type Workbook, workbookStream } from './workbook.ts';

/** What the makers of documents answer with: a PDF that is drawn but not ended, a workbook, or bytes. */
export type Document = InstanceType<typeof PDFDocument> | Workbook | Readable | Uint8Array;

/**
 * Makes a document and writes it whole into a temporary file, so that a failure shows before anything is sent;
 * then `use` reads it. The file goes in every case. `signal` stops the work wherever it pauses.
 */
export async function withWholeFile<T>(
  make: () => Document | Promise<Document>,
  use: (file: Omit<WholeFile, 'remove'>) => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  const file = await wholeFile(make, signal);
  try {
    return await use(file);
  } finally {
    await file.remove();
  }
}

export interface WholeFile {
  size: number;
  read: () => Readable;
  /** The same piece by piece, in a buffer that the next piece overwrites: new ones would fill the memory for a while. */
  pieces: () => AsyncGenerator<Uint8Array>;
  remove: () => Promise<void>;
}

/** The same for whoever cannot wait for `use`, and must remove the file. A failure leaves none. */
export async function wholeFile(
  make: () => Document | Promise<Document>,
  signal?: AbortSignal,
): Promise<WholeFile> {
  const path = join(tmpdir(), `corvanta-${randomUUID()}`);
  const remove = () => rm(path, { force: true });
  try {
    const document = await stoppable.run(signal, async () => make());
    await pipeline(bytesOf(document), createWriteStream(path, { mode: 0o600 }), { signal });
    return {
      size: (await stat(path)).size,
      read: () => createReadStream(path),
      pieces: () => piecesOf(path),
      remove,
    };
  } catch (error) {
    await remove();
    throw error;
  }
}

async function* piecesOf(path: string): AsyncGenerator<Uint8Array> {
  const buffer = Buffer.allocUnsafe(256 * 1024);
  const file = await open(path);
  try {
    for (;;) {
      const { bytesRead } = await file.read(buffer);
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}

/** Long drawing asks this at its pauses: nobody may be waiting for the document any more. */
export function stopIfUnwanted(): void {
  stoppable.getStore()?.throwIfAborted();
}

const stoppable = new AsyncLocalStorage<AbortSignal | undefined>();

/** The bytes of a document, for a file, a mail or an archive. */
export function bytesOf(document: Document): Readable {
  if (document instanceof Uint8Array) return Readable.from([document]);
  if (document instanceof PDFDocument) document.end();
  if (document instanceof Readable) return document;
  if ('sheets' in document) return workbookStream(document);
  throw new Error('Un PDF trebuie să poată fi citit ca flux');
}
