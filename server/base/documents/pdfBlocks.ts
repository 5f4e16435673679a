import { logoPdf, RAPORT_LOGO } from './pdfBrand.ts';
import { ensureSpace, moveDown, pause, type Pdf } from './pdfPage.ts';
import { pdfPalette, pdfTints } from './pdfPalette.ts';
import { keepTitle } from './pdfTitles.ts';
import { heightOf, lineHeight, linesOf, paragraph, type TextStyle, write } from './pdfText.ts';

/** A blue band across the content: title, a line of facts and the white logo. */
export function drawTitleBand(pdf: Pdf, title: string, facts: string): void {
  const { doc, left, width } = pdf;
  const top = doc.y;
  const logoWidth = 76;
  const large: TextStyle = { face: 'Bold', size: 16, colour: '#ffffff', width: width - logoWidth - 44 };
  const small: TextStyle = { size: 9, colour: '#dbeafe', width: width - 32 };
  const height = Math.max(60, 28 + heightOf(pdf, title, large) + heightOf(pdf, facts, small));
  roundRect(pdf, left, top, width, height, 6, pdfPalette.primary);
  logoPdf(doc, 'white', left + width - 16 - logoWidth, top + 8, logoWidth);
  doc.y = top + 12;
  paragraph(pdf, title, { ...large, indent: 16, after: 4 });
  paragraph(pdf, facts, { ...small, indent: 16 });
  doc.y = top + height + 16;
}

/** The head of a cover: a thin band, the logo on its right, a large title and what stands below it. */
export function drawCoverHead(pdf: Pdf, title: string, subtitle: string): void {
  const { doc, left, width } = pdf;
  const logoWidth = 104;
  doc.rect(left, 30, width, 5).fill(pdfPalette.primary);
  logoPdf(doc, 'light', left + width - logoWidth, 46, logoWidth);
  doc.y = 55;
  const room = width - logoWidth - 20;
  paragraph(pdf, title, { face: 'Bold', size: 22, colour: pdfPalette.primary, width: room, after: 2 });
  paragraph(pdf, subtitle, { face: 'Bold', size: 12, colour: pdfPalette.gray600, width: room });
  doc.y = Math.max(doc.y, 46 + logoWidth / RAPORT_LOGO) + 14;
}

/** Whom the document is about: a name and the facts below it. */
export function drawCompanyCard(pdf: Pdf, name: string, facts: string[]): void {
  const { doc, left, width } = pdf;
  const style: TextStyle = { face: 'Bold', size: 16, width: width - 40 };
  const height = Math.max(70, 24 + heightOf(pdf, name, style) + facts.length * 14);
  ensureSpace(pdf, height);
  const top = doc.y;
  roundRect(pdf, left, top, width, height, 6, pdfPalette.gray100);
  stripe(pdf, left, top, 5, height, 6, pdfPalette.primary);
  doc.y = top + 12;
  paragraph(pdf, name, { ...style, indent: 20, after: 3 });
  for (const fact of facts) {
    write(pdf, fact, left + 20, doc.y, { size: 10, colour: pdfPalette.gray600, width: width - 40 });
    doc.y += 14;
  }
  doc.y = top + height + 12;
}

/** The title of a section: under a short rule, or beside a bar. */
export function section(pdf: Pdf, title: string, mark: 'rule' | 'bar' = 'rule'): void {
  const { doc, left, width } = pdf;
  const style: TextStyle = { face: 'Bold', size: 11, colour: pdfPalette.gray900 };
  if (mark === 'bar') {
    const height = heightOf(pdf, title, { ...style, width: width - 10 });
    keepTitle(pdf, {
      gap: 0,
      height: height + 8,
      draw: () => {
        doc.rect(left, doc.y, 3, Math.max(16, height)).fill(pdfPalette.primary);
        doc.y += 2;
        paragraph(pdf, title, { ...style, indent: 10 });
      },
    });
    return;
  }
  keepTitle(pdf, {
    gap: 8,
    height: 21,
    draw: () => {
      doc.rect(left, doc.y, 30, 2).fill(pdfPalette.primary);
      write(pdf, title, left, doc.y + 5, { ...style, width });
    },
  });
}

/** A large heading without a mark, for numbered reports. */
export function heading(pdf: Pdf, text: string, size = 16): void {
  keepText(pdf, text, { face: 'Bold', size }, { gap: size / 2, after: size / 2 });
}

export function subtitle(pdf: Pdf, text: string): void {
  keepText(pdf, text, { size: 7.5, colour: pdfPalette.gray500 }, { gap: 0, after: 4 });
}

/** A text that heads what follows, and stands on the same page; `drawing` is told when it is known which. */
export function keepText(
  pdf: Pdf,
  text: string,
  style: TextStyle,
  { gap, after, drawing }: { gap: number; after: number; drawing?: () => void },
): void {
  const height = heightOf(pdf, text, style) + after;
  const draw = () => {
    drawing?.();
    paragraph(pdf, text, style);
  };
  keepTitle(pdf, { gap, height, draw });
}

export function hLine(pdf: Pdf, after = 6): void {
  const { doc, left, width } = pdf;
  doc.save().lineWidth(0.5).strokeColor(pdfPalette.gray200);
  doc
    .moveTo(left, doc.y)
    .lineTo(left + width, doc.y)
    .stroke()
    .restore();
  doc.y += after;
}

export interface Figure {
  label: string;
  value: string;
  colour: string;
}

/** Key figures side by side, in the looks that reports have for them. */
export const drawStatBoxes = figureRow(
  { height: 34, gap: 8, after: 6, radius: 4, fill: 'grey', bar: 3, inset: 4 },
  [7, 10, 6],
  [9, 10, 17],
);
export const drawCounters = figureRow(
  { height: 48, gap: 10, after: 16, radius: 5, fill: 'tint', bar: 4, inset: 0 },
  [8, 14, 30],
  [18, 14, 7],
);
export const drawCards = figureRow(
  { height: 55, gap: 10, after: 15, radius: 4, fill: 'framed', bar: 0, inset: 0 },
  [9, 8, 8],
  [22, 8, 23],
);
export const drawIndicators = figureRow(
  { height: 48, gap: 10, after: 6, radius: 6, fill: 'outline', bar: 5, inset: 0 },
  [7.5, 14, 8],
  [14, 14, 21],
);

interface FigureLook {
  height: number;
  gap: number;
  after: number;
  radius: number;
  fill: 'grey' | 'tint' | 'framed' | 'outline';
  bar: number;
  inset: number;
}

/** Where a text stands in its box: size, from the left, from the top. */
type Place = [size: number, x: number, y: number];

function figureRow(look: FigureLook, label: Place, value: Place) {
  return (pdf: Pdf, figures: Figure[]): void => {
    const { height, gap, after, radius, fill, bar, inset } = look;
    ensureSpace(pdf, height + after);
    const { doc } = pdf;
    const top = doc.y;
    const width = (pdf.width - (figures.length - 1) * gap) / figures.length;
    for (const [index, figure] of figures.entries()) {
      const x = pdf.left + index * (width + gap);
      if (fill === 'outline')
        doc.lineWidth(1).roundedRect(x, top, width, height, radius).stroke(figure.colour);
      else
        roundRect(
          pdf,
          x,
          top,
          width,
          height,
          radius,
          fill === 'tint' ? (pdfTints[figure.colour] ?? pdfPalette.gray100) : pdfPalette.altRow,
        );
      if (fill === 'framed')
        doc.lineWidth(0.5).roundedRect(x, top, width, height, radius).stroke(pdfPalette.gray200);
      if (bar > 0 && inset > 0) doc.rect(x, top + inset, bar, height - 2 * inset).fill(figure.colour);
      else if (bar > 0) stripe(pdf, x, top, bar, height, radius, figure.colour);
      const room = width - label[1] - 6;
      write(pdf, figure.label, x + label[1], top + label[2], {
        // A little smaller reads better than cut; four boxes side by side leave little room.
        size: Math.max(label[0] * 0.8, fittingSize(pdf, figure.label, label[0], room, 'Normal')),
        colour: fill === 'tint' ? pdfPalette.gray600 : pdfPalette.gray500,
        width: room,
      });
      // An amount is never cut: it would read as another one.
      const size = fittingSize(pdf, figure.value, value[0], room);
      write(pdf, figure.value, x + value[1], top + value[2] + (value[0] - size) / 2, {
        face: 'Bold',
        size,
        colour: figure.colour,
      });
    }
    doc.y = top + height + after;
  };
}

/** The size in which a text stands on one line of this width, never larger than asked. */
export function fittingSize(
  pdf: Pdf,
  text: string,
  size: number,
  width: number,
  face: TextStyle['face'] = 'Bold',
): number {
  pdf.doc.font(face).fontSize(size);
  return Math.min(size, (size * width) / Math.max(1, pdf.doc.widthOfString(text)));
}

/** A box with one message, such as an all-clear. */
export function drawNotice(pdf: Pdf, text: string, colour = pdfPalette.success): void {
  const { doc, left, width } = pdf;
  const style: TextStyle = { face: 'Bold', size: 10, colour, width: width - 24 };
  const height = heightOf(pdf, text, style) + 22;
  ensureSpace(pdf, height);
  const top = doc.y;
  roundRect(pdf, left, top, width, height, 5, pdfTints[colour] ?? pdfPalette.gray100);
  doc.y = top + 11;
  paragraph(pdf, text, { ...style, indent: 12 });
  doc.y = top + height + 14;
}

interface Advice {
  icon: string;
  title: string;
  body: string;
  colour: string;
}

/** A coloured title with its sign, and what it means. */
export function drawAdvice(pdf: Pdf, advice: Advice): void {
  const { doc, left } = pdf;
  const { title, body, titleHeight, height } = adviceLook(pdf, advice);
  ensureSpace(pdf, height + 8);
  const top = doc.y;
  roundRect(pdf, left, top, pdf.width, height, 4, pdfPalette.altRow);
  doc.rect(left, top + 4, 3, height - 8).fill(advice.colour);
  write(pdf, `${advice.icon}  ${advice.title}`, left + 12, top + 6, title);
  doc.y = top + 6 + titleHeight + 4;
  paragraph(pdf, advice.body, { ...body, indent: 12 });
  doc.y = top + height + 6;
}

/** What pieces of advice take below each other. */
export function heightOfAdvice(pdf: Pdf, advice: Advice[]): number {
  return advice.reduce((sum, one) => sum + adviceLook(pdf, one).height + 6, 2);
}

function adviceLook(pdf: Pdf, advice: Advice) {
  const width = pdf.width - 24;
  const title: TextStyle = { face: 'Bold', size: 8, colour: advice.colour, width };
  const body: TextStyle = { size: 7, colour: pdfPalette.gray700, width };
  const titleHeight = lineHeight(pdf, title);
  const height = Math.max(42, titleHeight + heightOf(pdf, advice.body, body) + 18);
  return { title, body, titleHeight, height };
}

/** Texts under each other, each with a sign before it; further lines of a text stand under its first. */
export async function drawList(
  pdf: Pdf,
  texts: Iterable<string> | AsyncIterable<string>,
  options: TextStyle & {
    sign?: string;
    signColour?: string;
    /** Numbers in bold take the sign's place, from this one on. */
    from?: number;
    indent?: number;
    /** From there to the text. */
    signWidth?: number;
    after?: number;
  } = {},
): Promise<void> {
  const { sign = '•', signColour = options.colour, from, indent = 6, after = 3, ...rest } = options;
  const { signWidth = (rest.size ?? 9) * 1.3, ...style } = rest;
  const hang = indent + signWidth;
  let number = from;
  for await (const text of texts) {
    const width = pdf.width - hang - 6;
    const [first = ''] = linesOf(pdf, text, { ...style, width });
    ensureSpace(pdf, lineHeight(pdf, style) * (first === text ? 1 : 2));
    write(pdf, number === undefined ? sign : `${number}.`, pdf.left + indent, pdf.doc.y, {
      ...style,
      face: number === undefined ? 'Normal' : 'Bold',
      colour: signColour,
    });
    if (number !== undefined) number += 1;
    paragraph(pdf, text, { ...style, width, indent: hang, after });
    await pause(pdf);
  }
}

/** What a report says of itself at its end. It begins no sheet: a full one has room right above its footer, or below. */
export function closingNote(pdf: Pdf, text: string, look: TextStyle = {}): void {
  const { doc, left, width, end, footer } = pdf;
  const style: TextStyle = {
    face: 'Italic',
    size: 7,
    colour: pdfPalette.gray400,
    align: 'center',
    width,
    ...look,
  };
  const lines = linesOf(pdf, text, style);
  const height = lines.length * lineHeight(pdf, style);
  if (doc.y + 14 + height <= end) {
    moveDown(pdf, 6);
    hLine(pdf);
    paragraph(pdf, text, style);
    return;
  }
  const lowest = footer.top - 1 - height;
  const top = doc.y <= lowest ? lowest : footer.end + 4;
  for (const [place, line] of lines.entries()) {
    write(pdf, line, left, top + place * lineHeight(pdf, style), style);
  }
  doc.y = end;
}

export function roundRect(
  pdf: Pdf,
  x: number,
  y: number,
  width: number,
  height: number,
  radius: number,
  colour: string,
): void {
  const wide = Math.max(1, width);
  pdf.doc.roundedRect(x, y, wide, height, Math.min(radius, wide / 2, height / 2)).fill(colour);
}

/** A bar along the left edge of a rounded box, rounded as the box is. */
function stripe(
  pdf: Pdf,
  x: number,
  y: number,
  width: number,
  height: number,
  radius: number,
  colour: string,
): void {
  const { doc } = pdf;
  doc.save().rect(x, y, width, height).clip();
  doc.roundedRect(x, y, 4 * radius, height, radius).fill(colour);
  doc.restore();
}
