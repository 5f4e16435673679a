/*
 * Draws a form from the top down, with doc.y as the shared position: each part starts there and
 * moves it down by its own height. Title and column heads come first, then sections and rows in
 * the order of the calls. Sections and rows first ask ensureRow for room, which may start a new
 * page and repeat the heads. The same column widths from columnsOf serve heads and rows, so they
 * line up.
 */
import {
  heightOf,
  linesOf,
  newPage,
  pdfPalette as colours,
  roundRect,
  shortenedLines,
  write,
  type Pdf,
  type TextStyle,
} from '../../../../base/documents/pdf.ts';

/* Pages in the look of the official forms: a label, the row's number and two values in tinted cells. */

export interface FormHead {
  title: string;
  subtitle: string;
  /** Where the subtitle does not name it. */
  company?: string;
  /** Above the two values. */
  headings: [string, string];
}

/** Two whole numbers, either of which may be missing. */
export type FormValues = [first: number | null, second: number | null];

/**
 * Number and value columns have fixed widths; the label gets what remains of the page.
 */
const numberWidth = 28;
const valueWidth = 80;
const outline = '#a6a6a6';

/** Title and subtitle at the top of the current page. */
export function drawFormTitle(pdf: Pdf, { title, subtitle, company }: Omit<FormHead, 'headings'>): void {
  const { doc, left, width } = pdf;
  const centred = { align: 'center', width } as const;
  write(pdf, title, left, doc.y, { ...centred, face: 'Bold', size: 12 });
  const line = (text: string, y: number, style: TextStyle) => {
    // A long name leaves room for the code behind it.
    const [ending = ''] = / {2}· {2}CUI.*$/.exec(text) ?? [];
    const [fitting = ''] = shortenedLines(pdf, text, 1, ending, { ...centred, ...style });
    write(pdf, fitting, left, y, { ...centred, ...style });
  };
  line(subtitle, doc.y + 17, { size: 8, colour: colours.gray600 });
  if (company) line(company, doc.y + 30, { size: 7.5, colour: colours.gray400 });
  // The line for the company takes 10 points more.
  doc.y += company ? 46 : 36;
}

/** The heads of the columns; they stand again on every page that the form goes on to. */
export function drawFormHeader(pdf: Pdf, headings: FormHead['headings']): void {
  const { doc } = pdf;
  const top = doc.y;
  const height = 36;
  doc.rect(pdf.left, top, pdf.width, height).fill('#e8ecf0');
  // In the order of columnsOf: label, row number, then the two values.
  const texts = ['Denumirea indicatorului', 'rd.', ...headings];
  for (const [index, { x, width }] of columnsOf(pdf).entries()) {
    cell(pdf, x, top, width, height);
    const style = { align: 'center', width: width - 4 } as const;
    const isValue = index > 1;
    write(pdf, texts[index] ?? '', x + 2, top + (isValue ? 6 : 4), {
      ...style,
      face: 'Bold',
      size: isValue ? 8 : 7.5,
    });
    // Picks one character per column, so the heads are marked A, B, 1 and 2.
    write(pdf, 'AB12'.charAt(index), x + 2, top + height - 11, {
      ...style,
      size: 6.5,
      colour: colours.gray500,
    });
  }
  doc.y = top + height;
}

/**
 * The 20 points beyond its own 18 hold a row of the lowest height; a taller row may still go to
 * the next page.
 */
export function drawFormSection(pdf: Pdf, head: FormHead, text: string): void {
  // With the row that it heads.
  ensureRow(pdf, head, 20 + 18);
  const { doc, left, width } = pdf;
  doc.rect(left, doc.y, width, 18).fill('#e6e6e6');
  cell(pdf, left, doc.y, width, 18);
  write(pdf, text, left + 5, doc.y + 5, { face: 'Bold', size: 7.5, width: width - 10 });
  doc.y += 18;
}

export function drawFormRow(
  pdf: Pdf,
  head: FormHead,
  { rd, label, total = false, indented = false }: FormLabel,
  values: FormValues,
): void {
  const { doc } = pdf;
  const [labels, numbers, ...amounts] = columnsOf(pdf);
  // columnsOf gives four columns, so this serves the type checker.
  if (!labels || !numbers) return;
  const style = {
    face: total ? 'Bold' : 'Normal',
    size: 7,
    width: labels.width - (indented ? 20 : 8),
  } as const;
  // Measured in the style it is drawn in, bold and indent included, or the row could come out too
  // low for its label.
  const textHeight = heightOf(pdf, label, style);
  const height = Math.max(18, textHeight + 8);
  // Must come before top is read, since a new page changes doc.y.
  ensureRow(pdf, head, height);
  const top = doc.y;

  // Fills come before the text and the outlines, which they would otherwise cover.
  if (total) doc.rect(labels.x, top, pdf.width, height).fill('#f5f5dc');
  let y = top + (height - textHeight) / 2;
  for (const line of linesOf(pdf, label, style)) {
    write(pdf, line, labels.x + (indented ? 16 : 4), y, style);
    // The measured height is shared equally among the lines: 16 points for two lines moves down 8
    // each time.
    y += textHeight / linesOf(pdf, label, style).length;
  }
  doc.rect(numbers.x, top, numbers.width, height).fill('#000066');
  write(pdf, rd, numbers.x, top + height / 2 - 4.5, {
    face: 'Bold',
    size: 7.5,
    colour: '#ffffff',
    align: 'center',
    width: numbers.width,
  });
  for (const [index, { x, width }] of amounts.entries()) {
    // A row of 18 has a box of 14 with 2 points above and below; in taller rows the box stays at
    // 14, centred.
    const boxHeight = Math.min(height - 4, 14);
    const boxTop = top + (height - boxHeight) / 2;
    roundRect(pdf, x + 2, boxTop, width - 4, boxHeight, 0, total ? '#d9f5d9' : '#d6e8ff');
    // As on the official form, nothing stands for nothing.
    const value = values[index] ? String(values[index]) : '';
    write(pdf, value, x + 5, boxTop + boxHeight / 2 - 4.5, { size: 8, align: 'right', width: width - 10 });
  }
  for (const { x, width } of columnsOf(pdf)) cell(pdf, x, top, width, height);
  doc.y = top + height;
}

/**
 * A total is drawn in bold on its own tints; an indented label starts further right and wraps
 * sooner.
 */
export interface FormLabel {
  rd: string;
  label: string;
  total?: boolean;
  indented?: boolean;
}

/**
 * A row that ends exactly at pdf.end still fits. The title is not repeated on the new page.
 */
function ensureRow(pdf: Pdf, { headings }: FormHead, height: number): void {
  if (pdf.doc.y + height <= pdf.end) return;
  newPage(pdf);
  drawFormHeader(pdf, headings);
}

/**
 * A page width of 515 leaves 515 - 28 - 160 = 327 for the label.
 */
function columnsOf({ left, width }: Pdf): { x: number; width: number }[] {
  let x = left;
  return [width - numberWidth - 2 * valueWidth, numberWidth, valueWidth, valueWidth].map((columnWidth) => {
    x += columnWidth;
    return { x: x - columnWidth, width: columnWidth };
  });
}

/**
 * Saving and restoring keeps the line width and colour from reaching later drawing.
 */
function cell({ doc }: Pdf, x: number, y: number, width: number, height: number): void {
  doc.save().lineWidth(0.5).rect(x, y, width, height).stroke(outline).restore();
}
