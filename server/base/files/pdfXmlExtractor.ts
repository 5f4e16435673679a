import { closeSync, openSync, readSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { createInflate, createInflateRaw, type Inflate, type InflateRaw } from 'node:zlib';
import { MAX_UPLOAD_LABEL, MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { isPassing } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placesFor } from '../work/placesFor.ts';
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
  const { size } = await stat(filePath);
  const find = async () => attachedXml(await readFile(filePath));
  const xml = await (size > largePdf ? largeOnes.use(find) : find());
  yield* xml.open();
}

/** Forms are smaller. A larger PDF is searched for seconds, whole in memory all the while. */
const largePdf = 20_000_000;
const largeOnes = placesFor(2);

async function attachedXml(bytes: Buffer): Promise<ReadableXml> {
  const pdf = await openPdf(bytes);
  const attachments = newestFirst(pdf, await findAttachments(pdf));
  if (attachments.length === 0) {
    const names = pdf.bytes.includes('/EmbeddedFile') || pdf.bytes.includes('/Filespec');
    throw new Error(
      names ? 'Nu s-a găsit niciun fișier XML atașat în PDF' : 'PDF-ul nu conține fișiere atașate (XML)',
    );
  }
  const xml = await chooseXml(attachments);
  if (xml === null) throw new Error('PDF-ul conține fișiere atașate, dar niciunul nu este XML valid');
  if (xml.length === beyondLimit) {
    throw new Error(`Fișierul XML atașat în PDF depășește limita de ${MAX_UPLOAD_LABEL}`);
  }
  return xml;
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

async function openPdf(bytes: Buffer): Promise<Pdf> {
  if (textIn(bytes, 0, 4) !== '%PDF') throw new Error('Fișierul nu este un PDF valid');
  const objects = new Map<number, number>();
  for await (const headers of occurrences(bytes, /(?<!\d)(\d{1,10})\s{1,9}0\s{1,9}obj\b/g)) {
    for (const { end, match } of headers) objects.set(Number(match[1]), end);
    if (objects.size >= mostObjects) break;
  }
  return { bytes, objects };
}

/** Forms have hundreds; a file made to fill the memory stops here. */
const mostObjects = 1_000_000;

/** One character per byte, so that positions in the text are positions in the file. */
function textIn(bytes: Buffer, start: number, end: number): string {
  return bytes.toString('latin1', Math.max(0, start), end);
}

/**
 * Where a pattern occurs. A large file may hold nothing else: it is searched in parts, and others have their turn
 * between them.
 */
async function* occurrences(bytes: Buffer, pattern: RegExp): AsyncGenerator<Iterable<Occurrence>> {
  for (let from = 0; from < bytes.length; from += searchedInOneGo) {
    yield occurrencesIn(bytes, pattern, from);
    await turnOfEventLoop();
  }
}

function* occurrencesIn(bytes: Buffer, pattern: RegExp, from: number): Generator<Occurrence> {
  const to = from + searchedInOneGo;
  const reach = Math.max(0, from - surroundings);
  for (const match of textIn(bytes, reach, to + surroundings).matchAll(pattern)) {
    const start = reach + match.index;
    if (start >= from && start < to) yield { start, end: start + match[0].length, match };
  }
}

interface Occurrence {
  start: number;
  end: number;
  match: RegExpExecArray;
}

function before({ match }: Occurrence, length: number): string {
  return match.input.slice(Math.max(0, match.index - length), match.index);
}

function after({ match }: Occurrence, length: number): string {
  const end = match.index + match[0].length;
  return match.input.slice(end, end + length);
}

const searchedInOneGo = 250_000;
const longestDictionary = 1000;
/** The longest pattern and a dictionary beside it. */
const surroundings = longestDictionary + 200;

/** Files that a Filespec names first, then the embedded ones that none does. */
async function findAttachments(pdf: Pdf): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  const taken = new Set<number>();

  for await (const filespec of filespecs(pdf)) {
    if (taken.size === mostAttachments) break;
    const files = /\/EF\s*<<([^<>]*)>>/.exec(filespec)?.[1] ?? '';
    const reference = /\/F\s+(\d+)\s+0\s+R/.exec(files) ?? /\/UF\s+(\d+)\s+0\s+R/.exec(files);
    const number = Number(reference?.[1] ?? Number.NaN);
    if (Number.isNaN(number) || taken.has(number)) continue;
    taken.add(number);
    const name = /\/UF\s*\(([^)]*)\)/.exec(filespec) ?? /\/F\s*\(([^)]*)\)/.exec(filespec);
    const stream = readObjStream(pdf, number);
    if (stream) attachments.push({ ...stream, name: name?.[1] ?? '' });
    await turnOfEventLoop();
  }

  for await (const { start, end } of embeddedFiles(pdf)) {
    if (taken.size === mostAttachments) break;
    const header = /(?<!\d)(\d+)\s+0\s+obj\s*$/.exec(textIn(pdf.bytes, start - 200, start));
    // Without a header before it, the stream counts by its place.
    const number = header ? Number(header[1]) : -start;
    if (taken.has(number) || (pdf.objects.get(number) ?? 0) > start) continue;
    taken.add(number);
    const keyword = textIn(pdf.bytes, end, end + 16 + 'stream'.length).indexOf('stream');
    if (keyword === -1) continue;
    const stream = readStream(pdf, textIn(pdf.bytes, start, end), end + keyword);
    if (stream) attachments.push({ ...stream, name: '' });
    await turnOfEventLoop();
  }
  return attachments;
}

/**
 * A form that is corrected and saved again grows at its end and still holds the older attachment. Those
 * that were saved together stay in their order.
 */
function newestFirst({ bytes }: Pdf, attachments: Attachment[]): Attachment[] {
  const saves = new Map<Attachment, number>();
  let save = 0;
  let from = 0;
  for (const attachment of attachments.toSorted((a, b) => a.start - b.start)) {
    if (bytes.subarray(from, attachment.start).includes('%%EOF')) save += 1;
    saves.set(attachment, save);
    from = attachment.start;
  }
  return attachments.toSorted((a, b) => (saves.get(b) ?? 0) - (saves.get(a) ?? 0));
}

/** Forms have one to five. Each may cost a search through the whole file, and others have their turn only after it. */
const mostAttachments = 100;

/** Dictionaries of the type Filespec that begin and end within 800 characters around their type. */
async function* filespecs({ bytes }: Pdf): AsyncGenerator<string> {
  let from = 0;
  for await (const types of occurrences(bytes, /\/Type\s{0,99}\/Filespec/g)) {
    for (const type of types) {
      const [head, rest] = [before(type, Math.min(802, type.start - from)), after(type, 802)];
      const [start, end] = [head.indexOf('<<'), rest.indexOf('>>')];
      if (start === -1 || end === -1) continue;
      from = type.end + end + 2;
      yield head.slice(start) + type.match[0] + rest.slice(0, end + 2);
    }
  }
}

/** Dictionaries of the type EmbeddedFile that hold no other dictionary. */
async function* embeddedFiles({ bytes }: Pdf): AsyncGenerator<{ start: number; end: number }> {
  for await (const types of occurrences(bytes, /\/Type\s{0,99}\/EmbeddedFile/g)) {
    for (const type of types) {
      const head = before(type, longestDictionary);
      const start = head.lastIndexOf('<');
      if (start < 1 || head[start - 1] !== '<' || head.includes('>', start)) continue;
      const rest = after(type, longestDictionary);
      const end = rest.search(/[<>]/);
      if (end === -1 || !rest.startsWith('>>', end)) continue;
      yield { start: type.start - head.length + start - 1, end: type.end + end + 2 };
    }
  }
}

/** The stream data of an indirect object, as stored. */
function readObjStream(pdf: Pdf, number: number): Omit<Attachment, 'name'> | null {
  const start = pdf.objects.get(number);
  if (start === undefined) return null;
  const dictionary = textIn(pdf.bytes, start, start + longestDictionary);
  // The type of the attached file may be "application/octet-stream".
  const length = dictionary.search(/(?<![-\w])stream/);
  return length === -1 ? null : readStream(pdf, dictionary.slice(0, length), start + length);
}

function readStream(pdf: Pdf, dictionary: string, keyword: number): Omit<Attachment, 'name'> | null {
  const { bytes } = pdf;
  let start = keyword + 'stream'.length;
  const [first, second] = textIn(bytes, start, start + 2);
  if (first === '\r' && second === '\n') start += 2;
  else if (first === '\n') start += 1;

  const hasFlate = /\/Filter\s*(?:\/FlateDecode|\[[^[\]]*\/FlateDecode)/.test(dictionary);
  const length = streamLength(pdf, dictionary);
  if (length > 0 && start + length <= bytes.length) {
    return { start, payload: bytes.subarray(start, start + length), hasFlate };
  }
  let end = bytes.indexOf('endstream', start);
  if (end === -1) return null;
  if (end > start && bytes[end - 1] === 10) end -= 1;
  if (end > start && bytes[end - 1] === 13) end -= 1;
  return { start, payload: bytes.subarray(start, end), hasFlate };
}

/** 0 when the dictionary does not say. */
function streamLength({ bytes, objects }: Pdf, dictionary: string): number {
  const [, digits, reference] = /\/Length\s+(\d+)(\s+\d+\s+R)?/.exec(dictionary) ?? [];
  if (reference === undefined) return Number(digits ?? 0);
  const start = objects.get(Number(digits));
  const held = start === undefined ? null : /^\s*(\d+)\s*endobj/.exec(textIn(bytes, start, start + 100));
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
        await turnOfEventLoop();
      }
      return xml;
    } catch (error) {
      if (isPassing(error)) throw error;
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
