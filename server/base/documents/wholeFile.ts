import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync, openSync, rmSync } from 'node:fs';
import { open, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import PDFDocument from 'pdfkit';
import { settings } from '../../config/settings.ts';
import { documentPlaces, longAnalysisPlaces } from '../work/places.ts';
import type { Places, Turn } from '../work/placesFor.ts';
import { currentCaller } from '../work/caller.ts';
import { unlessReplaced } from './source.ts';
import { type Workbook, workbookStream } from './workbook.ts';

/** What the makers of documents answer with: a PDF that is drawn but not ended, a workbook, or bytes. */
export type Document = InstanceType<typeof PDFDocument> | Workbook | Readable | Uint8Array;

/** Once whoever waits for a document has `gone`, the work stops wherever it pauses. */
export interface Wanted extends Pick<Turn, 'gone'> {
  /** It reads a whole import while it is made, and whoever asks for it has no place for that yet. */
  readsImport?: boolean;
  /** It takes much more than others: one of these places is taken before any other. */
  first?: Places;
  /** Everybody waits for it: it takes no place from those who do. */
  isForAll?: boolean;
}

/**
 * Makes a document and writes it whole into a temporary file, so that a failure shows before anything is sent;
 * then `use` reads it. The file goes in every case.
 */
export async function withWholeFile<T>(
  make: () => Document | Promise<Document>,
  use: (file: Omit<WholeFile, 'remove'>) => Promise<T>,
  wanted?: Wanted,
): Promise<T> {
  const file = await wholeFile(make, wanted);
  try {
    return await use(file);
  } finally {
    await file.remove();
  }
}

export interface WholeFile {
  size: number;
  read: () => Readable;
  /**
   * The same piece by piece, in a buffer that the next piece overwrites: new ones would fill the memory for a while. Once
   * somebody has the last one, the file has gone.
   */
  pieces: () => AsyncGenerator<Uint8Array>;
  remove: () => Promise<void>;
}

/** The same for whoever cannot wait for `use`, and must remove the file. A failure leaves none. */
export function wholeFile(
  make: () => Document | Promise<Document>,
  { readsImport, first, isForAll, ...turn }: Wanted = {},
): Promise<WholeFile> {
  if (isForAll) return writeWhole(make);
  // Strangers are known by their address.
  const places = typeof currentCaller() === 'string' ? documentPlaces.ofStrangers : documentPlaces.ofAccounts;
  const write = () => places.use(() => writeWhole(make, turn.gone), turn);
  const read = readsImport ? () => longAnalysisPlaces.use(write, turn) : write;
  return first ? first.use(read, turn) : read();
}

async function writeWhole(
  make: () => Document | Promise<Document>,
  signal?: AbortSignal,
): Promise<WholeFile> {
  let remove = async () => {};
  try {
    return await unlessReplaced(async () => {
      const document = await stoppable.run(signal, async () => make());
      const { path, fd } = ({ remove } = newFile());
      await pipeline(bytesOf(document), createWriteStream(path, { fd }), { signal });
      const { size } = await stat(path);
      return { size, read: () => createReadStream(path), pieces: () => piecesOf(path, size, remove), remove };
    });
  } catch (error) {
    await remove();
    throw error;
  }
}

/** In a folder that is there for as long as any document is: nobody else's files are in it. */
function newFile() {
  // In one go, so that no other document's end takes the folder away.
  mkdirSync(folder(), { recursive: true });
  const path = join(folder(), randomUUID());
  const fd = openSync(path, 'wx', 0o600);
  filesThere += 1;
  let isThere = true;
  const remove = async () => {
    await rm(path, { force: true });
    if (isThere) filesThere -= 1;
    isThere = false;
    if (filesThere === 0) removeUnfinishedDocuments();
  };
  return { path, fd, remove };
}

const folder = () => join(settings.uploadsDir, 'unfinished-documents');
let filesThere = 0;

/** For the start of a server that has the database to itself, too: they were being made when the last one ended. */
export function removeUnfinishedDocuments(): void {
  rmSync(folder(), { recursive: true, force: true });
}

async function* piecesOf(
  path: string,
  size: number,
  remove: () => Promise<void>,
): AsyncGenerator<Uint8Array> {
  const buffer = Buffer.allocUnsafe(256 * 1024);
  const file = await open(path);
  try {
    for (let left = size; left > 0;) {
      const { bytesRead } = await file.read(buffer);
      if (bytesRead === 0) throw new Error('Documentul nu mai este întreg');
      left -= bytesRead;
      if (left === 0) await file.close().then(remove);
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
