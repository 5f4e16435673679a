/*
 * Draws small line charts in rows of two, each on a tinted panel with title, grid, labels and
 * legend. The outer function finds room for a row and places its panels; the inner one works from
 * that place alone, so the two panels of a row share their top. Afterwards the cursor is set below
 * the row, wherever the panels left it.
 */
import { roundRect } from './pdfBlocks.ts';
import { ensureSpace, type Pdf } from './pdfPage.ts';
import { pdfPalette } from './pdfPalette.ts';
import { write } from './pdfText.ts';

/** A small chart of how figures went over the years. */
export interface LinePanel {
  title: string;
  labels: string[];
  /**
   * One figure for each label, without gaps.
   */
  series: { name: string; colour: string; values: number[] }[];
  /** People or pieces: the scale has whole numbers only. */
  isCount?: boolean;
}

const height = 120;
const gap = 20;

/** Two beside each other in every row. */
export function drawLinePanels(pdf: Pdf, panels: LinePanel[]): void {
  const width = (pdf.width - gap) / 2;
  for (let first = 0; first < panels.length; first += 2) {
    ensureSpace(pdf, height + 16);
    // Read after the check for space, which may have turned the page.
    const top = pdf.doc.y;
    // With an odd number of panels the last row has its right half empty.
    for (const [place, panel] of panels.slice(first, first + 2).entries()) {
      drawPanel(pdf, panel, { x: pdf.left + place * (width + gap), y: top, width });
    }
    pdf.doc.y = top + height + 12;
  }
}

function drawPanel(
  pdf: Pdf,
  { title, labels, series, isCount = false }: LinePanel,
  place: { x: number; y: number; width: number },
): void {
  const { doc } = pdf;
  roundRect(pdf, place.x, place.y, place.width, height, 4, pdfPalette.altRow);
  write(pdf, title, place.x + 8, place.y + 7, { face: 'Bold', size: 8, width: place.width - 16 });

  const values = series.flatMap((one) => one.values);
  const low = Math.min(0, ...values);
  const steps = 3;
  // At least 1, while the low end is at most 0, so the division in `heightAt` never meets a span
  // of zero. With counts up to 7, the end is rounded up to 9 and the lines stand at 0, 3, 6 and 9.
  const top = Math.max(1, ...values);
  // Between two people there is no third line to draw.
  const high = isCount ? low + Math.ceil((top - low) / steps) * steps : top;
  const [x, y] = [place.x + 36, place.y + 24];
  // 36 on the left is for the numbers; the 58 holds the title above and the labels and legend
  // below.
  const [width, room] = [place.width - 52, height - 58];
  const heightAt = (value: number) => y + room - ((value - low) / (high - low)) * room;
  const small = { size: 6, colour: pdfPalette.gray500 };

  for (let step = 0; step <= steps; step += 1) {
    const value = low + ((high - low) * step) / steps;
    const line = heightAt(value);
    doc
      .lineWidth(0.5)
      .moveTo(x, line)
      .lineTo(x + width, line)
      .stroke(pdfPalette.gray200);
    const text = isCount ? String(Math.round(value)) : shortAmount(value);
    write(pdf, text, place.x + 4, line - 3.5, { ...small, align: 'right', width: 28 });
  }
  // The first label stands at the left edge and the last at the right; a single one goes in the
  // middle, which also avoids dividing by zero.
  const across = (index: number) =>
    x + (labels.length > 1 ? (width * index) / (labels.length - 1) : width / 2);
  for (const [index, label] of labels.entries()) {
    write(pdf, label, across(index) - 15, y + room + 4, { ...small, align: 'center', width: 30 });
  }

  for (const { colour, values: figures } of series) {
    const points = figures.map((value, index): [number, number] => [across(index), heightAt(value)]);
    const [first, last] = [points[0], points.at(-1)];
    // A series without figures draws nothing here but keeps its name in the legend.
    if (!first || !last) continue;
    // The tinted area goes up from the zero line, through the points and back down to it.
    doc.moveTo(first[0], heightAt(0));
    for (const point of points) doc.lineTo(...point);
    // Opacity returns to 1, or all later fills would be as faint.
    doc.lineTo(last[0], heightAt(0)).fillOpacity(0.08).fill(colour).fillOpacity(1);
    // Filling used up the path, so the line is traced again.
    doc
      .lineWidth(1.5)
      .lineJoin('round')
      .moveTo(...first);
    for (const point of points.slice(1)) doc.lineTo(...point);
    doc.stroke(colour);
    // Drawn last, so that the white dots cover the line beneath them.
    for (const point of points)
      doc
        .lineWidth(1)
        .circle(...point, 1.8)
        .fillAndStroke('#ffffff', colour);
  }

  let legend = place.x + 10;
  for (const { name, colour } of series) {
    doc.circle(legend + 2, place.y + height - 10, 2).fill(colour);
    legend =
      write(pdf, name, legend + 7, place.y + height - 13.5, { ...small, colour: pdfPalette.gray600 }) + 10;
  }
}

/** "1,2M", "350K", or the number itself. */
function shortAmount(value: number): string {
  // The size without its sign chooses the unit, so -350000 becomes "-350K".
  const size = Math.abs(value);
  if (size >= 1_000_000) return `${(value / 1_000_000).toFixed(1).replace('.', ',')}M`;
  if (size >= 1000) return `${(value / 1000).toFixed(0)}K`;
  return String(Math.round(value));
}
