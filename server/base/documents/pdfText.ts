import { hasSign } from './pdfFont.ts';
import { ensureSpace, type Pdf } from './pdfPage.ts';
import { pdfPalette } from './pdfPalette.ts';
import { drawTitles } from './pdfTitles.ts';

export interface TextStyle {
  face?: 'Normal' | 'Bold' | 'Italic';
  size?: number;
  colour?: string;
  align?: 'left' | 'center' | 'right';
  /** Between two lines, beyond what the face asks for. */
  lineGap?: number;
  /** Longer texts are wrapped in a paragraph. */
  width?: number;
}

/**
 * One line of text with its top-left corner at (x, y). What is too long is cut ("…"), but on the right,
 * where figures stand, it becomes smaller: half an amount reads as another one. Answers where it ends.
 */
export function write(pdf: Pdf, text: string, x: number, y: number, style: TextStyle = {}): number {
  const { doc } = pdf;
  const { width, align = 'left', size = 9, colour = pdfPalette.gray900 } = style;
  drawTitles(pdf);
  choose(pdf, style);
  let line = printable(pdf, text);
  if (width !== undefined && !fits(pdf, line, width + 0.01)) {
    if (align === 'right') doc.fontSize((size * width) / doc.widthOfString(line));
    else line = `${longestStart(pdf, line, width - doc.widthOfString('…')).trimEnd()}…`;
  }
  const taken = doc.widthOfString(line);
  const room = (width ?? taken) - taken;
  const start = x + { left: 0, center: room / 2, right: room }[align];
  const cursor = { x: doc.x, y: doc.y };
  if (line !== '') doc.fillColor(colour).text(line, start, y, { lineBreak: false });
  Object.assign(doc, cursor);
  return start + taken;
}

/** Lines of text at the cursor, over as many pages as they need. The cursor ends below them. */
export function paragraph(
  pdf: Pdf,
  text: string,
  style: TextStyle & { indent?: number; after?: number } = {},
): void {
  const { indent = 0, after = 0 } = style;
  const width = style.width ?? pdf.width - indent;
  const height = lineHeight(pdf, style);
  for (const line of linesOf(pdf, text, { ...style, width })) {
    ensureSpace(pdf, height);
    write(pdf, line, pdf.left + indent, pdf.doc.y, { ...style, width });
    pdf.doc.y += height;
  }
  pdf.doc.y += after;
}

/** The lines that a text takes in the style's width. Words stay whole unless one alone is too long. */
export function linesOf(pdf: Pdf, text: string, style: TextStyle): string[] {
  return [...linesIn(pdf, text, style)];
}

function* linesIn(pdf: Pdf, text: string, style: TextStyle): Generator<string, void> {
  choose(pdf, style);
  const { doc } = pdf;
  const width = (style.width ?? pdf.width) + 0.01;
  for (const part of printable(pdf, text, '\n').split('\n')) {
    let line = '';
    // Words are laid out one by one, so a line is as wide as they are together.
    let taken = 0;
    // An amount keeps its currency.
    for (const word of part.split(/(?<= )(?! |(?<=\d )(?:RON|lei)\b)/)) {
      if (fits(pdf, word.trimEnd(), width - taken)) {
        line += word;
        taken += doc.widthOfString(word);
        continue;
      }
      if (line !== '') yield line.trimEnd();
      line = word;
      while (!fits(pdf, line.trimEnd(), width)) {
        const head = longestStart(pdf, line, width);
        yield head;
        line = line.slice(head.length);
      }
      taken = doc.widthOfString(line);
    }
    yield line.trimEnd();
  }
}

/** The text in this many lines; what is too long loses words before its ending, which stays whole. */
export function shortenedLines(
  pdf: Pdf,
  text: string,
  most: number,
  ending: string,
  style: TextStyle,
): string[] {
  const lines = firstLines(text);
  if (lines.length <= most) return lines;
  const start = text.slice(0, -ending.length - 1);
  // What is too long without the ending need not be tried with it.
  const length = longestLength(start.length, (length) => firstLines(start.slice(0, length)).length <= most);
  for (let kept = start.slice(0, length).trimEnd(); kept !== ''; kept = kept.slice(0, -1).trimEnd()) {
    const shorter = firstLines(`${kept}…${ending}`);
    if (shorter.length <= most) return shorter;
  }
  return lines.slice(0, most);

  /** One more than are wanted says that there are too many. */
  function firstLines(text: string): string[] {
    const lines: string[] = [];
    for (const line of linesIn(pdf, text, style)) if (lines.push(line) > most) break;
    return lines;
  }
}

export function lineHeight(pdf: Pdf, style: TextStyle): number {
  choose(pdf, style);
  return pdf.doc.currentLineHeight(true) + (style.lineGap ?? 0);
}

export function heightOf(pdf: Pdf, text: string, style: TextStyle): number {
  return linesOf(pdf, text, style).length * lineHeight(pdf, style);
}

function choose({ doc }: Pdf, { face = 'Normal', size = 9 }: TextStyle): void {
  doc.font(face).fontSize(size);
}

function fits(pdf: Pdf, text: string, width: number): boolean {
  return tooWideStart(pdf, text, width) === null;
}

/** The longest beginning that fits, at least one sign. */
function longestStart(pdf: Pdf, text: string, width: number): string {
  const signs = [...(tooWideStart(pdf, text, width) ?? text)];
  const length = longestLength(signs.length, (length) => {
    return pdf.doc.widthOfString(signs.slice(0, length).join('')) <= width;
  });
  return signs.slice(0, length).join('');
}

/** A beginning that is too wide, or null. A word can be endless: no more of it is laid out than it takes to know. */
function tooWideStart({ doc }: Pdf, text: string, width: number): string | null {
  for (let length = 100; ; length *= 2) {
    const start = text.slice(0, length);
    if (doc.widthOfString(start) > width) return start;
    if (length >= text.length) return null;
  }
}

/** The greatest length up to this one that will do, where every shorter one does too; at least 1. */
function longestLength(most: number, willDo: (length: number) => boolean): number {
  let low = 1;
  let high = most;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (willDo(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** Text without what the face cannot draw: pictures beyond its own signs, and the marks that colour them. */
function printable({ doc }: Pdf, text: string, lineBreak = ' '): string {
  const plain = text.replace(/\r\n?|\n/g, lineBreak).replace(/\t/g, ' ');
  if (!/\p{Cf}|\p{Variation_Selector}|\p{Extended_Pictographic}/u.test(plain)) return plain;
  return plain
    .replace(/\p{Cf}|\p{Variation_Selector}/gu, '')
    .replace(/\p{Extended_Pictographic} */gu, (sign) => (hasSign(doc, sign) ? sign : ''));
}
