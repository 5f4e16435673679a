/*
 * Reads the manual's Markdown files into chapters made of the few kinds of blocks that the PDF can
 * draw. readChapters picks and orders the files; readChapter walks marked's tokens once, and its
 * inner functions share the chapter being filled and the line where the current token begins. Text
 * that does not fit the rules throws nothing: it is noted in faults with its place, and reading
 * goes on with what can be kept. Title and description are set along the way, so whether they are
 * there is checked after the loop.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Marked, type MarkedToken, type Token, type Tokens } from 'marked';
import { folders } from '../../config/folders.ts';
import { settings } from '../../config/settings.ts';

export interface Chapter {
  number: number;
  title: string;
  /** Stands below the title in the contents. */
  description: string;
  blocks: Block[];
  /** What the text says that the document cannot show, each with its file and line. Tests want none. */
  faults: string[];
}

/**
 * A picture holds the joined path of a file that was there when the chapter was read. Steps hold
 * their first number, because a picture between two steps ends the Markdown list and the next one
 * has to go on counting.
 */
export type Block =
  | { kind: 'section' | 'subSection' | 'paragraph'; text: string }
  | { kind: 'bullets'; items: string[] }
  | { kind: 'steps'; items: string[]; from: number }
  | { kind: 'tip'; tip: TipKind; text: string }
  | { kind: 'features'; head: string[]; rows: string[][] }
  | { kind: 'picture'; file: string; caption: string }
  | { kind: 'link'; address: string };

/**
 * In upper case these are the signs written in the files. TipKind follows from the list, so a new
 * kind also needs its colours where tips are drawn.
 */
export const tipKinds = ['info', 'warning', 'success', 'danger'] as const;
export type TipKind = (typeof tipKinds)[number];

/**
 * Fixed when the module loads, while the default of readChapters looks up folders.templates anew
 * at each call.
 */
export const manualFolder = join(folders.templates, 'manual');

/** The chapters that are there, in order. */
export async function readChapters(folder = join(folders.templates, 'manual')): Promise<Chapter[]> {
  // Takes "10-securitate.md" and passes over pictures such as "10-poza.png" in the same folder.
  const names = (await readdir(folder)).filter((name) => /^\d+-.*\.md$/.test(name));
  const chapters = await Promise.all(
    names.map(async (name) => readChapter(await readFile(join(folder, name), 'utf8'), name, folder)),
  );
  // By number, since by name "10-" would come before "2-".
  return chapters.sort((one, other) => one.number - other.number);
}

// Addresses in a sentence are words of it.
const markdown = new Marked({ gfm: true, tokenizer: { url: () => undefined } });

export function readChapter(source: string, name: string, folder = manualFolder): Chapter {
  // parseInt stops at the hyphen: "2-dashboard.md" gives 2, which the title and the sections must
  // repeat.
  const number = parseInt(name);
  const chapter: Chapter = { number, title: '', description: '', blocks: [], faults: [] };
  let line = 1;
  // Without extensions there are no tokens but marked's own.
  for (const token of markdown.lexer(source) as MarkedToken[]) {
    const block = read(token);
    if (block) chapter.blocks.push(block);
    // Moves on only after the token was read, so that faults found in it count from its first
    // line.
    line += linesIn(token.raw);
  }
  // What is missing from the whole file is reported at its first line.
  line = 1;
  if (!chapter.title) fault(`begins with "# ${number}. Title"`);
  if (!chapter.description) fault('has its description in *italics* below the title');
  return chapter;

  function read(token: MarkedToken): Block | undefined {
    switch (token.type) {
      case 'space':
        return;
      case 'heading':
        return readHeading(token);
      case 'paragraph':
        return readParagraph(token);
      case 'list':
        return readList(token);
      case 'blockquote':
        return readTip(token);
      case 'table':
        return readTable(token);
      default:
        fault(`a manual has no "${token.type}"`);
        return 'text' in token ? { kind: 'paragraph', text: token.text } : undefined;
    }
  }

  function readHeading(token: Tokens.Heading): Block | undefined {
    const text = plain(token.tokens, token);
    if (token.depth === 1) {
      // "2. Dashboard" gives own "2" and title "Dashboard". Without such a number the whole text
      // becomes the title, and the fault below is noted.
      const [, own, title = text] = /^(\d+)\. (.+)$/.exec(text) ?? [];
      if (own !== String(number) || chapter.title) fault(`the only title is "# ${number}. …"`);
      chapter.title ||= title;
      return;
    }
    if (token.depth > 2) {
      if (token.depth > 3) fault('headings have three levels');
      return { kind: 'subSection', text };
    }
    // For chapter 2, "2.1 Carduri" and "2.1.3 Carduri" pass, "3.1 Carduri" and "2 Carduri" do not.
    // The section is kept either way.
    if (!new RegExp(`^${number}(\\.\\d+)+ \\S`).test(text)) fault(`sections are "## ${number}.1 Name"`);
    return { kind: 'section', text: text.replace(/^([\d.]+) /, '$1  ') };
  }

  function readParagraph(token: Tokens.Paragraph): Block | undefined {
    const [only, ...others] = token.tokens as MarkedToken[];
    // Only a paragraph wholly in italics that comes before any block is the description. The title
    // is no block, so it may stand above; later italics reach plain and are a fault.
    if (others.length === 0 && only?.type === 'em' && chapter.blocks.length === 0 && !chapter.description) {
      chapter.description = plain(only.tokens, token);
      return;
    }
    if (others.length === 0 && only?.type === 'image') {
      const file = join(folder, only.href);
      if (!only.text) fault('a picture has a caption', only.raw, token);
      // A missing picture gives a fault and no block, so the drawing never tries to read it.
      if (existsSync(file)) return { kind: 'picture', file, caption: only.text };
      fault(`there is no picture "${only.href}"`, only.raw, token);
      return;
    }
    if (others.length === 0 && only?.type === 'link') {
      // An address that begins with "/" gets the base in front; others stay as written. The link's
      // own words are not kept, since the address itself is shown.
      const base = settings.publicBaseUrl || settings.webServiceUrl;
      return { kind: 'link', address: only.href.startsWith('/') ? base + only.href : only.href };
    }
    return { kind: 'paragraph', text: plain(token.tokens, token) };
  }

  function readList(token: Tokens.List): Block {
    const items = token.items.map((item) => {
      const [text, ...others] = item.tokens as MarkedToken[];
      // A list inside an item arrives as a second token: it is noted and dropped, while the item's
      // first text stays.
      if (others.length > 0 || !(text?.type === 'text' || text?.type === 'paragraph'))
        fault('an item is one text', item.raw, token);
      return plain(text && 'tokens' in text ? text.tokens : undefined, token);
    });
    return token.ordered
      ? { kind: 'steps', items, from: Number(token.start) || 1 }
      : { kind: 'bullets', items };
  }

  function readTip(token: Tokens.Blockquote): Block {
    const paragraphs = (token.tokens as MarkedToken[]).flatMap((part) => {
      if (part.type === 'paragraph') return plain(part.tokens, token);
      if (part.type !== 'space') fault(`a tip has no "${part.type}"`, part.raw, token);
      return [];
    });
    // plain has already turned the line break after the sign into a space, so "[!WARNING] Text"
    // gives "WARNING" and "Text". The s flag lets the text run over the breaks between joined
    // paragraphs. An unknown sign is a fault and is drawn as info.
    const [, sign = '', text = ''] = /^(?:\[!(.*?)\]\s*)?(.*)$/s.exec(paragraphs.join('\n')) ?? [];
    const tip = tipKinds.find((kind) => kind.toUpperCase() === sign);
    if (!tip || !text) fault('a tip is "> [!INFO]", WARNING, SUCCESS or DANGER, with its text below');
    return { kind: 'tip', tip: tip ?? 'info', text };
  }

  function readTable(token: Tokens.Table): Block {
    if (token.header.length !== 2) fault('a table has two columns');
    const texts = (cells: Tokens.TableCell[]) => cells.map((cell) => plain(cell.tokens, token));
    return { kind: 'features', head: texts(token.header), rows: token.rows.map(texts) };
  }

  /** The words of a text, which knows no other marks. */
  function plain(tokens: Token[] = [], block: MarkedToken): string {
    // Marked-up words are a fault but keep their text: "cu **bold**" still reads "cu bold".
    const words = (tokens as MarkedToken[]).map((token) => {
      if (token.type !== 'text' && token.type !== 'escape') {
        fault(`a text has no "${token.type}"`, token.raw, block);
      }
      return 'text' in token ? token.text : '';
    });
    return words.join('').replace(/\s*\n\s*/g, ' ');
  }

  /** `raw` is where it stands in the block, unless that begins with it. */
  function fault(what: string, raw = '', block?: MarkedToken): void {
    const before = block?.raw.slice(0, Math.max(0, block.raw.indexOf(raw))) ?? '';
    chapter.faults.push(`${name}:${line + linesIn(before)}: ${what}`);
  }
}

const linesIn = (text: string) => text.split('\n').length - 1;
