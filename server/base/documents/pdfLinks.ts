import type PDFDocument from 'pdfkit';
import { ensureSpace, type Pdf } from './pdfPage.ts';
import { lineHeight, linesOf, type TextStyle, write } from './pdfText.ts';

export type OutlineEntry = InstanceType<typeof PDFDocument>['outline'];

/** An entry of the list that viewers show beside the pages, below another one or by itself. It leads to the cursor. */
export function addToOutline({ doc }: Pdf, title: string, above: OutlineEntry = doc.outline): OutlineEntry {
  // The writer counts both from the far edges.
  const place = { expanded: false, top: Math.max(0, doc.y - 10), left: doc.page.width };
  return above.addItem(title, place);
}

/** An address that opens with a click, underlined, over as many lines as it needs. */
export function drawLink(pdf: Pdf, address: string, style: TextStyle & { indent?: number } = {}): void {
  const { doc } = pdf;
  const { indent = 0, size = 9 } = style;
  const height = lineHeight(pdf, style);
  for (const line of linesOf(pdf, address, { width: pdf.width - indent, ...style })) {
    ensureSpace(pdf, height);
    const [x, y] = [pdf.left + indent, doc.y];
    const right = write(pdf, line, x, y, style);
    const below = y + size * 1.08;
    doc.save().lineWidth(size / 14);
    doc.moveTo(x, below).lineTo(right, below).stroke(style.colour).restore();
    doc.link(x, y, right - x, height, address);
    doc.y = y + height;
  }
}
