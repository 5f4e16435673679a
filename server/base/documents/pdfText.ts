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
  if (width !== undefined && doc.widthOfString(line) > width + 0.01) {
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
  choose(pdf, style);
  const { doc } = pdf;
  const width = (style.width ?? pdf.width) + 0.01;
  const lines: string[] = [];
  for (const part of printable(pdf, text, '\n').split('\n')) {
    let line = '';
    // Words are laid out one by one, so a line is as wide as they are together.
    let taken = 0;
    // An amount keeps its currency.
    for (const word of part.split(/(?<= )(?! |(?<=\d )(?:RON|lei)\b)/)) {
      if (taken + doc.widthOfString(word.trimEnd()) <= width) {
        line += word;
        taken += doc.widthOfString(word);
        continue;
      }
      if (line !== '') lines.push(line.trimEnd());
      line = word;
      while (doc.widthOfString(line.trimEnd()) > width) {
        const head = longestStart(pdf, line, width);
        lines.push(head);
        line = line.slice(head.length);
      }
      taken = doc.widthOfString(line);
    }
    lines.push(line.trimEnd());
  }
  return lines;
}

/** The text in this many lines; what is too long loses words before its ending, which stays whole. */
export function shortenedLines(
  pdf: Pdf,
  text: string,
  most: number,
  ending: string,
  style: TextStyle,
): string[] {
  const lines = linesOf(pdf, text, style);
  if (lines.length <= most) return lines;
  const start = text.slice(0, text.length - ending.length);
  for (let length = start.length - 1; length > 0; length -= 1) {
    const shorter = linesOf(pdf, `${start.slice(0, length).trimEnd()}…${ending}`, style);
    if (shorter.length <= most) return shorter;
  }
  return lines.slice(0, most);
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

/** The longest beginning that fits, at least one sign. */
function longestStart({ doc }: Pdf, text: string, width: number): string {
  const signs = [...text];
  let low = 1;
  let high = signs.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (doc.widthOfString(signs.slice(0, middle).join('')) <= width) low = middle;
    else high = middle - 1;
  }
  return signs.slice(0, low).join('');
}

/** Text without what the face cannot draw: pictures beyond its own signs, and the marks that colour them. */
function printable({ doc }: Pdf, text: string, lineBreak = ' '): string {
  const plain = text.replace(/\r\n?|\n/g, lineBreak).replace(/\t/g, ' ');
  if (!/\p{Cf}|\p{Variation_Selector}|\p{Extended_Pictographic}/u.test(plain)) return plain;
  return plain
    .replace(/\p{Cf}|\p{Variation_Selector}/gu, '')
    .replace(/\p{Extended_Pictographic} */gu, (sign) => (hasSign(doc, sign) ? sign : ''));
}
