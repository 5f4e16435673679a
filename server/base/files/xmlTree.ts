import { SaxesParser } from 'saxes';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';

/** One element of a small document; names keep their prefix, references are expanded. */
export interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  children: XmlElement[];
  /** Its own text, trimmed. */
  text: string;
}

/** The root element of a document that is small enough to be held as a tree. */
export function parseXmlTree(text: string): XmlElement {
  if (text.length > longest) throw tooLong();
  const tree = growingTree(most);
  tree.write(text);
  return tree.root();
}

/** The same for the answer of a service, which bounds its size; others have their turn while it is read. */
export async function parseLongXmlTree(text: string): Promise<XmlElement> {
  const tree = growingTree(Infinity);
  for (let start = 0; start < text.length; start += pieceLength) {
    tree.write(text.slice(start, start + pieceLength));
    await turnOfEventLoop();
  }
  return tree.root();
}

/** The text of such a document: of one that is too long, no more is read than what it may hold. */
export async function smallXml(pieces: AsyncIterable<string>): Promise<string> {
  let text = '';
  for await (const piece of pieces) {
    text += piece;
    if (text.length > longest) throw tooLong();
  }
  return text;
}

function growingTree(mostElements: number) {
  const open: XmlElement[] = [];
  let root: XmlElement | undefined;
  let count = 0;
  const parser = xmlEvents(start, end);
  parser.on('text', (part) => addText(part));
  parser.on('cdata', (part) => addText(part.replaceAll('&amp;', '&')));
  return {
    write: (piece: string) => parser.write(piece),
    root(): XmlElement {
      parser.close();
      if (!root) throw new Error(noElements);
      return root;
    },
  };

  function start(name: string, attributes: Record<string, string>): void {
    const element: XmlElement = { name, attributes, children: [], text: '' };
    if ((count += 1) > mostElements) {
      throw new Error('Fișierul XML are prea multe elemente pentru o declarație');
    }
    open.at(-1)?.children.push(element);
    open.push(element);
    root ??= element;
  }

  function end(): void {
    const element = open.pop();
    if (element) element.text = element.text.trim();
  }

  function addText(part: string): void {
    const element = open.at(-1);
    if (element) element.text += part;
  }
}

/**
 * An event parser for declarations. It forgives what does not touch the structure, since accounting
 * programs write stray ampersands and signs that XML forbids; a cut-off or mixed-up document fails.
 * `start` and `end` hear of every element. References are the five named and the numeric ones: those that a DOCTYPE defines stay as written.
 */
export function xmlEvents(
  start: (name: string, attributes: Record<string, string>) => void,
  end: () => void,
): SaxesParser {
  const parser = new ForgivingParser();
  let level = 0;
  parser.on('opentag', ({ name, attributes }) => {
    level += 1;
    // The parser remembers every open element: 88 KB of them, unpacked, would fill the memory of all.
    if (level > deepest) throw new Error('Fișierul XML are elemente imbricate pe prea multe niveluri');
    start(name, attributes);
  });
  parser.on('closetag', () => {
    level -= 1;
    end();
  });
  parser.on('error', ({ message }) => {
    if (/must contain a root/.test(message)) throw new Error(noElements);
    if (/unclosed tag|unexpected end/.test(message)) throw new Error('Fișierul XML este incomplet');
    if (structural.test(message)) throw parser.failure();
    parser.forgive(1);
  });
  let attributes = 0;
  parser.on('opentagstart', () => {
    attributes = 0;
  });
  parser.on('attribute', () => {
    attributes += 1;
    if (attributes > mostAttributes) throw parser.failure();
  });
  return parser;
}

const structural =
  /unexpected close|unmatched|one root|without value|unquoted|disallowed character in (tag|attribute)/;

class ForgivingParser extends SaxesParser {
  private rest = '';
  private forgiven = 0;

  forgive(faults: number): void {
    this.forgiven += faults;
    if (this.forgiven > mostForgiven) throw this.failure();
  }

  failure(): Error {
    return new Error(`Fișierul XML este greșit la linia ${this.line}`);
  }

  /** A stray ampersand would swallow the text up to the next semicolon. */
  override write(piece: string | null): this {
    const text = this.rest + (piece ?? '');
    const last = piece === null ? -1 : text.lastIndexOf('&');
    const end = last !== -1 && last > text.length - longestReference ? last : text.length;
    this.rest = text.slice(end);
    const written = text.slice(0, end);
    const mended = written.replace(strayAmpersand, '&amp;');
    this.forgive((mended.length - written.length) / 'amp;'.length);
    super.write(mended);
    return piece === null ? super.write(null) : this;
  }
}

const strayAmpersand = /&(?!(?:#\d+|#x[\da-f]+|[a-z][\w.-]*);)/gi;
const longestReference = 12;
/** Each takes time and memory: a file of nothing else would hold everybody up for minutes. */
const mostForgiven = 100_000;

const tooLong = () => new Error('Fișierul XML este prea mare pentru o declarație');
const noElements = 'Fișierul nu conține date XML';

/**
 * Far beyond any declaration that is read as a tree, which everybody waits for. Whoever walks one may do so
 * by recursion.
 */
const deepest = 100;
const most = 10_000;
const mostAttributes = 10_000;
const longest = 3_000_000;
const pieceLength = 100_000;
