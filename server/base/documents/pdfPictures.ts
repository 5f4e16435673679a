import { ensureSpace, type Pdf } from './pdfPage.ts';
import { heightOf, paragraph, type TextStyle } from './pdfText.ts';
import { drawTitles } from './pdfTitles.ts';

interface PictureLook {
  /** Points for each of its pixels, if there is room. */
  scale: number;
  frame: string;
  caption: TextStyle;
}

/**
 * A PNG picture in a thin frame with its caption below, both on one page and with room for some text beside them.
 * It becomes a little smaller where it would otherwise leave the foot of a page empty.
 */
export function drawPicture(
  pdf: Pdf,
  png: Buffer,
  caption: string,
  { scale, frame, caption: style }: PictureLook,
): void {
  const { doc, left } = pdf;
  const [columns, rows] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  const tallest = ((pdf.end - pdf.top) * 2) / 3;
  const pixel = Math.min(scale, pdf.width / columns, tallest / rows);
  const below = 4 + heightOf(pdf, caption, style);
  const fitting = (pdf.end - doc.y - below - 1) / (rows * pixel);
  const share = fitting > 0.8 ? Math.min(1, fitting) : 1;
  const [width, height] = [columns * pixel * share, rows * pixel * share];
  ensureSpace(pdf, height + below);
  drawTitles(pdf);
  const top = doc.y;
  doc.image(png, left, top, { width });
  doc.save().lineWidth(0.5).rect(left, top, width, height).stroke(frame).restore();
  doc.y = top + height + 4;
  paragraph(pdf, caption, style);
}
