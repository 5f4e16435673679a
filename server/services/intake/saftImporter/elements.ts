export const notAnAuditFile = 'Fișierul nu conține un element AuditFile valid';

/** Who listens to the elements of a document. Names come without their namespace prefix. */
export interface ElementListener {
  /** Answers whether the element's own text is wanted. */
  open(name: string): boolean;
  /** The text is trimmed and otherwise as written; empty when it was not wanted or there were children. */
  close(text: string): void;
}

/**
 * Reads an XML document of any size, in UTF-8, part by part. An audit file holds elements and text;
 * attributes, comments, instructions and a DOCTYPE are passed over, and references stay as they are written.
 *
 * It is quick because it looks at bytes, makes strings only of what is wanted, and expects after each tag
 * the one that followed it last time: the records of an audit file are alike.
 */
export class ElementReader {
  private readonly listener: ElementListener;
  /** What is not dealt with yet: `length` bytes, and a "<" behind them at which every search ends. */
  private bytes: Buffer = Buffer.of(less);
  private length = 0;
  private readonly strings = new Strings();
  /** Those that may be expected again, by what is written in them. */
  private readonly tags = new Map<string, Tag>();
  /** The open elements; an end tag must repeat the last. */
  private readonly open: Tag[] = [];
  /** What followed last time on the tag that was read last. */
  private expected: Expected = { tag: null };
  private finished = false;
  private root = '';
  /** The innermost element may still turn out to hold nothing but text. */
  private wanted = false;
  /** Its text before a comment or a CDATA section. */
  private before = '';

  constructor(listener: ElementListener) {
    this.listener = listener;
  }

  write(part: Uint8Array): void {
    const waiting = this.length;
    this.length += part.length;
    if (this.bytes.length <= this.length) this.bytes = Buffer.concat([this.bytes], this.length + 1);
    this.bytes.set(part, waiting);
    this.bytes[this.length] = less;
    this.strings.from(this.bytes, this.length);

    const done = this.read();
    this.bytes.copyWithin(0, done, this.length);
    this.length -= done;
    if (this.length > longestToken) throw this.failure();
  }

  /** The document must be whole by now. */
  end(): void {
    const last = this.open.at(-1);
    if (last !== undefined) {
      throw new Error(
        `Fișierul este incomplet: se oprește în interiorul elementului ${last.written}. Exportați-l sau copiați-l din nou.`,
      );
    }
    if (!this.finished) throw this.failure();
  }

  /** The root's start tag as written, with its namespaces; empty before it came. */
  get rootTag(): string {
    return this.root;
  }

  private failure(): Error {
    if (this.root === '') return new Error(notAnAuditFile);
    const place = this.open.at(-1);
    return new Error(
      `Fișierul XML este deteriorat${place === undefined ? '' : ` în elementul ${place.written}`}`,
    );
  }

  /** Answers up to where the bytes are dealt with; the rest waits for the next part. */
  private read(): number {
    const { bytes, length } = this;
    let at = 0;
    for (;;) {
      let tag = at;
      while (bytes[tag] !== less) tag += 1;
      if (tag === length) return at;
      const sign = bytes[tag + 1];
      const next =
        sign === slash
          ? this.endTag(tag, at)
          : sign === exclamation || sign === question
            ? this.aside(tag, at)
            : this.startTag(tag);
      if (next === notYet) return at;
      at = next;
    }
  }

  private startTag(start: number): number {
    const { bytes, length } = this;
    let { tag } = this.expected;
    let end = tag === null ? notYet : endOfSame(tag, bytes, start + 1, length);
    if (tag === null || end === notYet) {
      const nameEnd = endOfName(bytes, start + 1, length);
      end = endOfTag(bytes, nameEnd, length);
      if (end === notYet) return notYet;
      tag = this.tagOf(bytes.toString('utf8', start + 1, nameEnd));
      if (tag.name === '') throw this.failure();
    }
    if (this.finished) throw this.failure();
    if (this.open.length === deepest) {
      throw new Error('Fișierul XML are elemente imbricate pe prea multe niveluri');
    }
    if (this.root === '') this.root = bytes.toString('utf8', start, end + 1);

    this.wanted = this.listener.open(tag.name);
    this.before = '';
    this.expected = tag.afterStart;
    this.open.push(tag);
    if (bytes[end - 1] === slash) this.close(tag, '');
    return end + 1;
  }

  private tagOf(written: string): Tag {
    const known = this.tags.get(written);
    const tag = known ?? newTag(written);
    // A file with millions of names must not fill the memory.
    if (!known && this.tags.size < mostTags) this.tags.set(written, tag);
    if (known) this.expected.tag = tag;
    return tag;
  }

  private endTag(start: number, textStart: number): number {
    const { bytes, length } = this;
    const tag = this.open.at(-1);
    if (tag === undefined) throw this.failure();
    let end = endOfSame(tag, bytes, start + 2, length);
    if (end === notYet) {
      // There are blanks before its end, or it goes on in the next part.
      end = endOfTag(bytes, start + 2, length);
      if (end === notYet) return notYet;
      if (bytes.toString('utf8', start + 2, end).trimEnd() !== tag.written) throw this.failure();
    }
    this.close(tag, this.wanted ? this.text(textStart, start) : '');
    return end + 1;
  }

  private close(tag: Tag, text: string): void {
    this.open.pop();
    this.listener.close(text);
    this.expected = tag.afterEnd;
    this.wanted = false;
    this.finished = this.open.length === 0;
  }

  private text(from: number, to: number): string {
    if (this.before !== '') return (this.before + this.strings.slice(from, to)).trim();
    if (from === to) return '';
    const text = this.strings.slice(from, to);
    return isPlain(this.bytes[from]) && isPlain(this.bytes[to - 1]) ? text : text.trim();
  }

  /** A comment, a CDATA section, an instruction or a DOCTYPE with its definitions. */
  private aside(start: number, textStart: number): number {
    const { bytes, length } = this;
    // The first signs do not tell yet what it is.
    if (length - start < cdata.length) return notYet;
    const opening = bytes.toString('latin1', start, start + cdata.length);
    const [kind, closing] = asides.find(([begin]) => opening.startsWith(begin)) ?? [];
    if (closing === undefined) return endOfDefinitions(bytes, start, length);

    const end = bytes.indexOf(closing, start + 2);
    if (end === -1 || end >= length) return notYet;
    if (this.wanted) {
      this.before += this.strings.slice(textStart, start);
      if (kind === cdata) this.before += this.strings.slice(start + cdata.length, end);
      if (this.before.length > longestToken) throw this.failure();
    }
    return end + closing.length;
  }
}

interface Tag {
  /** With its prefix, as the end tag must repeat it. */
  written: string;
  /** The same with the ">" that ends most tags. */
  bytes: Uint8Array;
  name: string;
  afterStart: Expected;
  afterEnd: Expected;
}

interface Expected {
  tag: Tag | null;
}

function newTag(written: string): Tag {
  return {
    written,
    bytes: Buffer.from(`${written}>`),
    name: written.slice(written.lastIndexOf(':') + 1),
    afterStart: { tag: null },
    afterEnd: { tag: null },
  };
}

/**
 * Strings of the bytes. One is made of many bytes at once and cut up as long as they are ASCII, which is
 * much quicker than a call for each; longer ones leave the engine's quick memory.
 */
class Strings {
  private bytes: Buffer = Buffer.alloc(0);
  private length = 0;
  private piece = '';
  private start = 0;

  from(bytes: Buffer, length: number): void {
    this.bytes = bytes;
    this.length = length;
    this.piece = '';
    this.start = 0;
  }

  slice(from: number, to: number): string {
    const { bytes } = this;
    for (let at = from; at < to; at += 1) {
      if ((bytes[at] ?? 0) >= 0x80) return bytes.toString('utf8', from, to);
    }
    if (to > this.start + this.piece.length) {
      this.piece = bytes.toString('latin1', from, Math.max(to, Math.min(from + pieceSize, this.length)));
      this.start = from;
    }
    return this.piece.slice(from - this.start, to - this.start);
  }
}

const pieceSize = 32 * 1024;

/** The end of what begins here is in the next part. */
const notYet = -1;
const [less, slash, greater, exclamation, question, blank] = [0x3c, 0x2f, 0x3e, 0x21, 0x3f, 0x20];
const cdata = '<![CDATA[';
/** An audit file has ten levels and some 200 names. */
const deepest = 100;
const mostTags = 1000;
/** No text or tag of an audit file comes near this many bytes. */
const longestToken = 1024 * 1024;

/** Where the tag ends if it is written here once more, without attributes or blanks. */
function endOfSame(tag: Tag, bytes: Uint8Array, from: number, length: number): number {
  const expected = tag.bytes;
  const end = from + expected.length - 1;
  if (end >= length) return notYet;
  for (let at = 0; at < expected.length; at += 1) if (bytes[from + at] !== expected[at]) return notYet;
  return end;
}

function endOfName(bytes: Uint8Array, from: number, length: number): number {
  let at = from;
  while (at < length && bytes[at] !== greater && bytes[at] !== slash && !isBlank(bytes[at])) at += 1;
  return at;
}

/** Where a start tag with attributes ends; their values may hold ">". */
function endOfTag(bytes: Uint8Array, from: number, length: number): number {
  let quote = 0;
  for (let at = from; at < length; at += 1) {
    const byte = bytes[at] ?? 0;
    if (quote !== 0) {
      if (byte === quote) quote = 0;
    } else if (byte === 0x22 || byte === 0x27) quote = byte;
    else if (byte === greater) return at;
  }
  return notYet;
}

const asides = [
  ['<!--', '-->'],
  [cdata, ']]>'],
  ['<?', '?>'],
] as const;

/** Behind a DOCTYPE, whose definitions stand in brackets. */
function endOfDefinitions(bytes: Uint8Array, start: number, length: number): number {
  let at = start;
  while (at < length && bytes[at] !== greater && bytes[at] !== bracket) at += 1;
  if (bytes[at] === bracket) {
    while (at < length && bytes[at] !== closingBracket) at += 1;
    at += 1;
    while (at < length && isBlank(bytes[at])) at += 1;
  }
  return at < length && bytes[at] === greater ? at + 1 : notYet;
}

const [bracket, closingBracket] = [0x5b, 0x5d];

function isBlank(byte = 0): boolean {
  return byte <= blank;
}

/** Other blanks than those of ASCII are trimmed too. */
function isPlain(byte = 0): boolean {
  return byte > blank && byte < 0x80;
}
