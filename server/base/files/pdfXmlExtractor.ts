import { closeSync, openSync, readSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createInflate, createInflateRaw, type Inflate, type InflateRaw } from 'node:zlib';
import { MAX_UPLOAD_LABEL, MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { decodedParts, fileParts, partSize, utf8Parts } from './xmlFile.ts';

/**
 * The official PDF forms carry their declaration as an attached XML file. The file's objects are found
 * by searching for their dictionaries; the PDF as a whole is never interpreted. A form of a few megabytes
 * can hold an audit file of hundreds, so attachments are read in parts.
 */

/**
 * The text of the attached XML file, in parts whose pieces come without waiting: a declaration before any other XML, a
 * named one before others.
 */
export function attachedXmlParts(filePath: string): AsyncGenerator<Iterable<string>> {
  return decodedParts(attachedParts(filePath));
}

async function* attachedParts(filePath: string): AsyncGenerator<Uint8Array> {
  const pdf = openPdf(await readFile(filePath));
  if (!pdf.text.startsWith('%PDF')) throw new Error('Fișierul nu este un PDF valid');
  if (!pdf.text.includes('/EmbeddedFile') && !pdf.text.includes('/Filespec')) {
    throw new Error('PDF-ul nu conține fișiere atașate (XML)');
  }
  const attachments = newestFirst(pdf, findAttachments(pdf));
  if (attachments.length === 0) throw new Error('Nu s-a găsit niciun fișier XML atașat în PDF');
  const xml = await chooseXml(attachments);
  if (xml === null) throw new Error('PDF-ul conține fișiere atașate, dar niciunul nu este XML valid');
  if (xml.length === beyondLimit) {
    throw new Error(`Fișierul XML atașat în PDF depășește limita de ${MAX_UPLOAD_LABEL}`);
  }
  yield* xml.open();
}

/** By its name, else by its first bytes. */
export function isPdf(filePath: string): boolean {
  return filePath.toLowerCase().endsWith('.pdf') || beginsLikePdf(filePath);
}

/** The text of an XML file, or of the one attached to a PDF form, in pieces; the first bytes tell which. */
export async function* xmlPieces(filePath: string): AsyncGenerator<string> {
  for await (const pieces of xmlParts(filePath)) yield* pieces;
}

/** The same in parts whose pieces come without waiting. */
export function xmlParts(filePath: string): AsyncGenerator<Iterable<string>> {
  return decodedParts(partsOf(filePath));
}

/** The same as bytes of UTF-8. */
export function xmlBytes(filePath: string): AsyncGenerator<Uint8Array> {
  return utf8Parts(partsOf(filePath));
}

function partsOf(filePath: string): AsyncGenerator<Uint8Array> {
  return beginsLikePdf(filePath) ? attachedParts(filePath) : fileParts(filePath);
}

/** A file that cannot be read is none; whoever reads it next says why. */
function beginsLikePdf(filePath: string): boolean {
  try {
    const file = openSync(filePath, 'r');
    try {
      const start = Buffer.alloc(4);
      readSync(file, start, 0, 4, 0);
      return start.toString('latin1') === '%PDF';
    } finally {
      closeSync(file);
    }
  } catch {
    return false;
  }
}

interface Pdf {
  bytes: Buffer;
  /** One character per byte, so that positions in the text are positions in the file. */
  text: string;
  /** Where each object is defined, by its number; a later definition replaces an earlier one. */
  objects: Map<number, number>;
}

interface Attachment {
  /** Its place in the file. */
  start: number;
  payload: Buffer;
  hasFlate: boolean;
  name: string;
}

function openPdf(bytes: Buffer): Pdf {
  const text = bytes.toString('latin1');
  const objects = new Map<number, number>();
  for (const match of text.matchAll(/(?<!\d)(\d{1,10})\s{1,9}0\s{1,9}obj\b/g)) {
    objects.set(Number(match[1]), match.index + match[0].length);
    if (objects.size === mostObjects) break;
  }
  return { bytes, text, objects };
}

/** Forms have hundreds; a file made to fill the memory stops here. */
const mostObjects = 1_000_000;

/** Files that a Filespec names first, then the embedded ones that none does. */
function findAttachments(pdf: Pdf): Attachment[] {
  const attachments: Attachment[] = [];
  const taken = new Set<number>();

  for (const filespec of filespecs(pdf.text)) {
    if (taken.size === mostAttachments) break;
    const files = /\/EF\s*<<([^<>]*)>>/.exec(filespec)?.[1] ?? '';
    const reference = /\/F\s+(\d+)\s+0\s+R/.exec(files) ?? /\/UF\s+(\d+)\s+0\s+R/.exec(files);
    const number = Number(reference?.[1] ?? Number.NaN);
    if (Number.isNaN(number) || taken.has(number)) continue;
    taken.add(number);
    const name = /\/UF\s*\(([^)]*)\)/.exec(filespec) ?? /\/F\s*\(([^)]*)\)/.exec(filespec);
    const stream = readObjStream(pdf, number);
    if (stream) attachments.push({ ...stream, name: name?.[1] ?? '' });
  }

  for (const { start, end } of embeddedFiles(pdf.text)) {
    if (taken.size === mostAttachments) break;
    const header = /(?<!\d)(\d+)\s+0\s+obj\s*$/.exec(pdf.text.slice(Math.max(0, start - 200), start));
    // Without a header before it, the stream counts by its place.
    const number = header ? Number(header[1]) : -start;
    if (taken.has(number) || (pdf.objects.get(number) ?? 0) > start) continue;
    taken.add(number);
    const keyword = pdf.text.slice(end, end + 16 + 'stream'.length).indexOf('stream');
    if (keyword === -1) continue;
    const stream = readStream(pdf, pdf.text.slice(start, end), end + keyword);
    if (stream) attachments.push({ ...stream, name: '' });
  }
  return attachments;
}

/**
 * A form that is corrected and saved again grows at its end and still holds the older attachment. Those
 * that were saved together stay in their order.
 */
function newestFirst({ text }: Pdf, attachments: Attachment[]): Attachment[] {
  const saves = new Map<Attachment, number>();
  let save = 0;
  let from = 0;
  for (const attachment of attachments.toSorted((a, b) => a.start - b.start)) {
    if (text.slice(from, attachment.start).includes('%%EOF')) save += 1;
    saves.set(attachment, save);
    from = attachment.start;
  }
  return attachments.toSorted((a, b) => (saves.get(b) ?? 0) - (saves.get(a) ?? 0));
}

/** Forms have one to five. Each may cost a search through the whole file, for which everybody waits. */
const mostAttachments = 100;

/** Dictionaries of the type Filespec that begin and end within 800 characters around their type. */
function* filespecs(text: string): Generator<string> {
  let from = 0;
  for (const type of text.matchAll(/\/Type\s{0,99}\/Filespec/g)) {
    const reach = Math.max(from, type.index - 802);
    const start = text.slice(reach, type.index).indexOf('<<');
    const after = type.index + type[0].length;
    const end = text.slice(after, after + 802).indexOf('>>');
    if (start === -1 || end === -1) continue;
    from = after + end + 2;
    yield text.slice(reach + start, from);
  }
}

/** Dictionaries of the type EmbeddedFile that hold no other dictionary. */
function* embeddedFiles(text: string): Generator<{ start: number; end: number }> {
  for (const type of text.matchAll(/\/Type\s{0,99}\/EmbeddedFile/g)) {
    const before = text.slice(Math.max(0, type.index - longestDictionary), type.index);
    const after = text.slice(type.index, type.index + longestDictionary);
    const start = before.lastIndexOf('<');
    const end = after.search(/[<>]/);
    if (start < 1 || before[start - 1] !== '<' || before.includes('>', start)) continue;
    if (end === -1 || !after.startsWith('>>', end)) continue;
    yield { start: type.index - before.length + start - 1, end: type.index + end + 2 };
  }
}

const longestDictionary = 1000;

/** The stream data of an indirect object, as stored. */
function readObjStream(pdf: Pdf, number: number): Omit<Attachment, 'name'> | null {
  const start = pdf.objects.get(number);
  if (start === undefined) return null;
  const dictionary = pdf.text.slice(start, start + longestDictionary);
  // The type of the attached file may be "application/octet-stream".
  const length = dictionary.search(/(?<![-\w])stream/);
  return length === -1 ? null : readStream(pdf, dictionary.slice(0, length), start + length);
}

function readStream(pdf: Pdf, dictionary: string, keyword: number): Omit<Attachment, 'name'> | null {
  const { bytes, text } = pdf;
  let start = keyword + 'stream'.length;
  if (text.startsWith('\r\n', start)) start += 2;
  else if (text[start] === '\n') start += 1;

  const hasFlate = /\/Filter\s*(?:\/FlateDecode|\[[^[\]]*\/FlateDecode)/.test(dictionary);
  const length = streamLength(pdf, dictionary);
  if (length > 0 && start + length <= bytes.length) {
    return { start, payload: bytes.subarray(start, start + length), hasFlate };
  }
  let end = text.indexOf('endstream', start);
  if (end === -1) return null;
  if (end > start && text[end - 1] === '\n') end -= 1;
  if (end > start && text[end - 1] === '\r') end -= 1;
  return { start, payload: bytes.subarray(start, end), hasFlate };
}

/** 0 when the dictionary does not say. */
function streamLength({ text, objects }: Pdf, dictionary: string): number {
  const [, digits, reference] = /\/Length\s+(\d+)(\s+\d+\s+R)?/.exec(dictionary) ?? [];
  if (reference === undefined) return Number(digits ?? 0);
  const start = objects.get(Number(digits));
  const held = start === undefined ? null : /^\s*(\d+)\s*endobj/.exec(text.slice(start, start + 100));
  return Number(held?.[1] ?? 0);
}

interface ReadableXml {
  open: () => AsyncIterable<Uint8Array>;
  head: string;
  /** Of its text, or `beyondLimit`. */
  length: number;
}

const beyondLimit = Number.POSITIVE_INFINITY;

async function chooseXml(attachments: Attachment[]): Promise<ReadableXml | null> {
  // A small PDF can hold gigabytes.
  const room = { left: 3 * MAX_UPLOAD_SIZE };
  let best: (ReadableXml & { rank: number }) | null = null;
  for (const attachment of attachments) {
    const xml = await tryDecode(attachment, room);
    if (xml === null || !looksLikeXml(xml.head)) continue;
    const named = attachment.name.toLowerCase().endsWith('.xml');
    const rank = looksLikeAnafDeclaration(xml.head) ? (named ? 1 : 2) : named ? 3 : 4;
    if (rank === 1) return xml;
    const better = !best || rank < best.rank || (rank === 4 && best.rank === 4 && xml.length > best.length);
    if (better) best = { ...xml, rank };
  }
  return best;
}

/** How the attachment can be read; null when it cannot, or when nothing but repetition unpacks to so much. */
async function tryDecode(attachment: Attachment, room: { left: number }): Promise<ReadableXml | null> {
  for (const open of waysToOpen(attachment)) {
    const xml = { open, head: '', length: 0 };
    try {
      for await (const pieces of decodedParts(within(room, mostUnpacked(attachment), open()))) {
        for (const piece of pieces) {
          if (xml.head.length < headLength) xml.head += piece;
          xml.length += piece.length;
        }
      }
      return xml;
    } catch (error) {
      if (error === tooLarge) {
        return mostUnpacked(attachment) === MAX_UPLOAD_SIZE ? { ...xml, length: beyondLimit } : null;
      }
    }
  }
  return null;
}

const headLength = 2000;

/** Some programs leave out the zlib header, others compress nothing at all. */
function waysToOpen({ payload, hasFlate }: Attachment): ReadableXml['open'][] {
  const inflated = (stream: Inflate | InflateRaw) => {
    stream.end(payload);
    return stream;
  };
  const options = { chunkSize: partSize };
  const compressed = [() => inflated(createInflate(options)), () => inflated(createInflateRaw(options))];
  return [...(hasFlate ? compressed : []), () => storedParts(payload)];
}

async function* storedParts(payload: Buffer): AsyncGenerator<Buffer> {
  for (let start = 0; start < payload.length; start += partSize) {
    yield payload.subarray(start, start + partSize);
    await turnOfEventLoop();
  }
}

const tooLarge = new Error('Fișierul atașat este prea mare');

/** The XML of real forms is packed to a tenth or a thirtieth of its length; nothing but repetition gets further. */
function mostUnpacked({ payload }: Attachment): number {
  return Math.min(MAX_UPLOAD_SIZE, Math.max(1_000_000, 200 * payload.length));
}

async function* within(
  room: { left: number },
  most: number,
  parts: AsyncIterable<Uint8Array>,
): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const part of parts) {
    size += part.length;
    room.left -= part.length;
    if (size > most || room.left < 0) throw tooLarge;
    yield part;
  }
}

function looksLikeXml(text: string): boolean {
  return text.slice(0, 200).trimStart().startsWith('<');
}

function looksLikeAnafDeclaration(text: string): boolean {
  return /<declaratie\d+(?!\w)/i.test(text.slice(0, headLength));
}
