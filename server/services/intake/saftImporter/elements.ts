export const notAnAuditFile = 'Fișierul nu conține un element AuditFile valid';

/** Who listens to the elements of a document. Names come without their namespace prefix. */
export interface ElementListener {
  /** Answers whether the element's own text is wanted. */
  open(name: string): boolean;
  /** The text is trimmed and otherwise as written; empty when it was not wanted or there were children. */
  close(text: string): void;
}

/**
 * Reads an XML document of any size piece by piece. An audit file holds elements and text; attributes,
 * comments, instructions and a DOCTYPE are passed over, and references stay as they are written.
 */
export class ElementReader {
  private readonly listener: ElementListener;
  private rest = '';
  /** The open elements, as written; an end tag must repeat the last. */
  private readonly open: string[] = [];
  private finished = false;
  private root = '';
  /** The innermost element may still turn out to hold nothing but text. */
  private wanted = false;
  /** Its text before a comment or a CDATA section. */
  private before = '';

  constructor(listener: ElementListener) {
    this.listener = listener;
  }

  write(piece: string): void {
    const source = this.rest === '' ? piece : this.rest + piece;
    const done = this.read(source);
    this.rest = source.slice(done);
    if (this.rest.length > longestToken) throw this.failure();
  }

  /** The document must be whole by now. */
  end(): void {
    const last = this.open.at(-1);
    if (last !== undefined) {
      throw new Error(
        `Fișierul este incomplet: se oprește în interiorul elementului ${last}. Exportați-l sau copiați-l din nou.`,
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
    return new Error(`Fișierul XML este deteriorat${place === undefined ? '' : ` în elementul ${place}`}`);
  }

  /** Answers up to where the text is dealt with; the rest waits for the next piece. */
  private read(source: string): number {
    let at = 0;
    for (;;) {
      const tag = source.indexOf('<', at);
      if (tag === -1) return at;
      const sign = source.charCodeAt(tag + 1);
      const next =
        sign === slash
          ? this.endTag(source, tag, at)
          : sign === exclamation || sign === question
            ? this.aside(source, tag, at)
            : this.startTag(source, tag);
      if (next === notYet) return at;
      at = next;
    }
  }

  private startTag(source: string, tag: number): number {
    let nameStart = tag + 1;
    let nameEnd = nameStart;
    let code = source.charCodeAt(nameEnd);
    while (code !== greater && code !== slash && code > blank) {
      if (code === colon) nameStart = nameEnd + 1;
      nameEnd += 1;
      code = source.charCodeAt(nameEnd);
    }
    const end = code === greater ? nameEnd : endOfTag(source, nameEnd);
    if (end === notYet) return notYet;
    if (nameEnd === nameStart || this.finished) throw this.failure();
    if (this.open.length === deepest) {
      throw new Error('Fișierul XML are elemente imbricate pe prea multe niveluri');
    }
    if (this.root === '') this.root = source.slice(tag, end + 1);

    this.wanted = this.listener.open(source.slice(nameStart, nameEnd));
    this.before = '';
    if (source.charCodeAt(end - 1) === slash) this.close('');
    else this.open.push(source.slice(tag + 1, nameEnd));
    return end + 1;
  }

  private endTag(source: string, tag: number, textStart: number): number {
    const name = this.open.at(-1);
    const nameEnd = tag + 2 + (name?.length ?? 0);
    if (nameEnd >= source.length) return notYet;
    if (name === undefined || !source.startsWith(name, tag + 2)) throw this.failure();
    const end = source.charCodeAt(nameEnd) === greater ? nameEnd : source.indexOf('>', nameEnd);
    if (end === notYet) return notYet;
    if (end > nameEnd && source.slice(nameEnd, end).trim() !== '') throw this.failure();
    this.open.pop();
    this.close(this.wanted ? trimmed(this.before, source, textStart, tag) : '');
    return end + 1;
  }

  private close(text: string): void {
    this.listener.close(text);
    this.wanted = false;
    this.finished = this.open.length === 0;
  }

  private aside(source: string, start: number, textStart: number): number {
    const end = endOfAside(source, start);
    if (end !== notYet && this.wanted) {
      this.before += source.slice(textStart, start);
      if (source.startsWith(cdata, start)) this.before += source.slice(start + cdata.length, end - 3);
    }
    return end;
  }
}

/** The end of what begins here is in the next piece; also what `indexOf` answers then. */
const notYet = -1;
const [slash, greater, exclamation, question, colon, blank] = [0x2f, 0x3e, 0x21, 0x3f, 0x3a, 0x20];
const cdata = '<![CDATA[';
/** An audit file has ten levels. */
const deepest = 100;
/** No text or tag of an audit file comes near this many characters. */
const longestToken = 1024 * 1024;

/** Where a start tag with attributes ends; their values may hold ">". */
function endOfTag(source: string, from: number): number {
  let quote = 0;
  for (let at = from; at < source.length; at += 1) {
    const code = source.charCodeAt(at);
    if (quote !== 0) {
      if (code === quote) quote = 0;
    } else if (code === 0x22 || code === 0x27) quote = code;
    else if (code === greater) return at;
  }
  return notYet;
}

/** Behind a comment, a CDATA section, an instruction or a DOCTYPE with its definitions. */
function endOfAside(source: string, start: number): number {
  // The first signs do not tell yet what it is.
  if (source.length - start < cdata.length) return notYet;
  const [, closing] = asides.find(([opening]) => source.startsWith(opening, start)) ?? [];
  if (closing !== undefined) {
    const end = source.indexOf(closing, start + 2);
    return end === notYet ? notYet : end + closing.length;
  }
  const definitions = /[^>[]*(?:\[[^\]]*\]\s*)?>/y;
  definitions.lastIndex = start;
  return definitions.test(source) ? definitions.lastIndex : notYet;
}

const asides = [
  ['<!--', '-->'],
  [cdata, ']]>'],
  ['<?', '?>'],
] as const;

function trimmed(before: string, source: string, from: number, to: number): string {
  if (before !== '') return (before + source.slice(from, to)).trim();
  if (from === to) return '';
  const text = source.slice(from, to);
  return isPlain(source.charCodeAt(from)) && isPlain(source.charCodeAt(to - 1)) ? text : text.trim();
}

function isPlain(code: number): boolean {
  return code > blank && code < 0x80;
}
