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
    return new Error(this.root === '' ? notAnAuditFile : 'Fișierul XML este deteriorat');
  }

  /** Answers up to where the text is dealt with; the rest waits for the next piece. */
  private read(source: string): number {
    const { listener, open } = this;
    let at = 0;
    for (;;) {
      const tag = source.indexOf('<', at);
      if (tag === -1) return at;
      const sign = source.charCodeAt(tag + 1);

      if (sign === slash) {
        const name = open.at(-1);
        let end = tag + 2 + (name?.length ?? 0);
        if (end >= source.length) return at;
        if (name === undefined || !source.startsWith(name, tag + 2)) throw this.failure();
        if (source.charCodeAt(end) !== greater) {
          const further = source.indexOf('>', end);
          if (further === -1) return at;
          if (source.slice(end, further).trim() !== '') throw this.failure();
          end = further;
        }
        open.pop();
        listener.close(this.wanted ? trimmed(this.before, source, at, tag) : '');
        this.wanted = false;
        this.finished = open.length === 0;
        at = end + 1;
      } else if (sign === exclamation || sign === question) {
        const end = endOfAside(source, tag);
        if (end === -1) return at;
        if (this.wanted) {
          this.before += source.slice(at, tag);
          if (source.startsWith(cdata, tag)) this.before += source.slice(tag + cdata.length, end - 3);
        }
        at = end;
      } else {
        let nameEnd = tag + 1;
        let nameStart = nameEnd;
        let code = sign;
        while (code !== greater && code !== slash && code > blank) {
          if (code === colon) nameStart = nameEnd + 1;
          nameEnd += 1;
          code = source.charCodeAt(nameEnd);
        }
        const end = code === greater ? nameEnd : endOfTag(source, nameEnd);
        if (end === -1 || Number.isNaN(code)) return at;
        if (nameEnd === nameStart || this.finished) throw this.failure();
        if (open.length === deepest)
          throw new Error('Fișierul XML are elemente imbricate pe prea multe niveluri');
        if (this.root === '') this.root = source.slice(tag, end + 1);
        this.wanted = listener.open(source.slice(nameStart, nameEnd));
        this.before = '';
        if (source.charCodeAt(end - 1) === slash) {
          listener.close('');
          this.wanted = false;
          this.finished = open.length === 0;
        } else {
          open.push(source.slice(tag + 1, nameEnd));
        }
        at = end + 1;
      }
    }
  }
}

const [slash, greater, exclamation, question, colon, blank] = [0x2f, 0x3e, 0x21, 0x3f, 0x3a, 0x20];
const cdata = '<![CDATA[';
/** An audit file has ten levels. */
const deepest = 100;
/** No text or tag of an audit file comes near this many characters. */
const longestToken = 4 * 1024 * 1024;

/** Where a start tag with attributes ends; their values may hold ">". -1: not yet. */
function endOfTag(source: string, from: number): number {
  let quote = 0;
  for (let at = from; at < source.length; at += 1) {
    const code = source.charCodeAt(at);
    if (quote !== 0) {
      if (code === quote) quote = 0;
    } else if (code === 0x22 || code === 0x27) quote = code;
    else if (code === greater) return at;
  }
  return -1;
}

/** Behind a comment, a CDATA section, an instruction or a DOCTYPE with its definitions. -1: not yet. */
function endOfAside(source: string, from: number): number {
  const closing = source.startsWith('<!--', from)
    ? '-->'
    : source.startsWith(cdata, from)
      ? ']]>'
      : source.startsWith('<?', from)
        ? '?>'
        : null;
  // "<!" alone does not tell yet what follows.
  if (closing === null && source.length - from < cdata.length) return -1;
  if (closing !== null) {
    const end = source.indexOf(closing, from + 2);
    return end === -1 ? -1 : end + closing.length;
  }
  const end = source.indexOf('>', from);
  const definitions = source.indexOf('[', from);
  if (end === -1 || definitions === -1 || definitions > end) return end === -1 ? -1 : end + 1;
  const close = /\]\s*>/g;
  close.lastIndex = definitions;
  return close.test(source) ? close.lastIndex : -1;
}

function trimmed(before: string, source: string, from: number, to: number): string {
  if (before !== '') return (before + source.slice(from, to)).trim();
  if (from === to) return '';
  const text = source.slice(from, to);
  return isPlain(source.charCodeAt(from)) && isPlain(source.charCodeAt(to - 1)) ? text : text.trim();
}

function isPlain(code: number): boolean {
  return code > blank && code < 0x80;
}
