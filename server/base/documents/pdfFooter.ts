import type { Pdf } from './pdfPage.ts';
import { pdfPalette } from './pdfPalette.ts';
import { lineHeight, shortenedLines, type TextStyle, write } from './pdfText.ts';

export interface Footer {
  cells: (page: number) => FooterCell[];
  /** Where its rule lies, measured from the top; 8 below the content unless it says otherwise. */
  rule?: number | false;
  /** From the rule to the text. */
  gap?: number;
  style?: TextStyle;
}

interface FooterCell {
  text: string;
  align?: TextStyle['align'];
  /** The share of the content's width that it may take; a third unless it says otherwise. */
  share?: number;
}

/** The footer that reports have unless they bring their own. */
export function houseFooter(label: string, centre = 'Corvanta', pageWord = 'Pagina'): Footer {
  return {
    cells: (page) => [
      { text: label },
      { text: centre, align: 'center' },
      { text: `${pageWord} ${page}`, align: 'right' },
    ],
  };
}

const drawing = new WeakSet<Pdf>();

/** Draws the footer of the current page; what is being written above it goes on as if nothing had happened. */
export function drawFooter(pdf: Pdf, footer: string | Footer): void {
  if (drawing.has(pdf)) return;
  drawing.add(pdf);
  const { doc } = pdf;
  const state = Object.fromEntries(
    Object.entries(doc).filter(([key]) => ['x', 'y', '_font', '_fontSize', '_fillColor'].includes(key)),
  );
  const { bottom } = doc.page.margins;
  // Below the content a text would begin a new page.
  doc.page.margins.bottom = 0;

  const {
    cells,
    rule = pdf.end + 8,
    gap = 4,
    style,
  } = typeof footer === 'string' ? houseFooter(footer) : footer;
  const top = rule === false ? pdf.end + 8 : rule;
  if (rule !== false) {
    doc.save().lineWidth(0.5).strokeColor(pdfPalette.gray200);
    doc
      .moveTo(pdf.left, top)
      .lineTo(pdf.left + pdf.width, top)
      .stroke()
      .restore();
  }
  pdf.footer = { top, end: top };
  for (const { text, align = 'left', share = 1 / 3 } of cells(pdf.page)) {
    const width = pdf.width * share;
    const x = pdf.left + { left: 0, center: (pdf.width - width) / 2, right: pdf.width - width }[align];
    const look = { size: 7, colour: pdfPalette.gray400, ...style, width, align };
    // A long company name goes on below, and makes room for the period or the code that stands behind it.
    const [ending = ''] = /(?: — | · )(?:[\d/.]+ — )?[^—·]*$/.exec(text) ?? [];
    const lines = align === 'left' ? shortenedLines(pdf, text, 2, ending, look) : [text];
    const height = lineHeight(pdf, look);
    for (const [place, line] of lines.entries()) write(pdf, line, x, top + gap + place * height, look);
    pdf.footer.end = Math.max(pdf.footer.end, top + gap + lines.length * height);
  }

  doc.page.margins.bottom = bottom;
  Object.assign(doc, state);
  drawing.delete(pdf);
}
