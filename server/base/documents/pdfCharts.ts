/*
 * Draws bars, charts with columns and lines, and gauges straight onto the current page. Each
 * drawing starts at `doc.y`, makes sure of its room first and leaves `doc.y` below itself, so
 * calls simply stack down the page. Charts turn their values into a round scale first, and grid,
 * columns and lines then share one mapping from value to height. Gauges do the same with angles.
 */
import { ensureSpace, newPage, type Pdf } from './pdfPage.ts';
import { pdfPalette } from './pdfPalette.ts';
import { roundRect, subtitle } from './pdfBlocks.ts';
import { write } from './pdfText.ts';

export interface Bar {
  label: string;
  value: number;
  /** What stands beside the bar, such as the formatted amount. */
  text: string;
  colour?: string;
}

/**
 * Horizontal bars, as long as their values are large; the smallest still shows. One alone compares with nothing and is
 * left out, and so are hundreds, which nobody compares. On a page of their own they stand below the title of what they tell.
 */
export function drawBars(
  pdf: Pdf,
  bars: Bar[],
  colour = pdfPalette.primary,
  labelWidth = 100,
  title?: string,
): void {
  if (bars.length < 2 || bars.length > 200) return;
  const { doc, left, width } = pdf;
  // At least 1, so that bars that are all zero do not divide by zero.
  const largest = Math.max(1, ...bars.map(({ value }) => Math.abs(value)));
  // The text takes 76 at the right edge, which leaves 4 between it and the longest bar.
  const room = width - labelWidth - 80;
  // Rows are 15 apart but ask for 16, so the last one needs the extra point.
  const isCut = doc.y + 15 * bars.length + 1 > pdf.end;
  // Without a title, a list of more than 20 starts where it is and breaks between its rows.
  if (isCut && (title || bars.length <= 20)) newPage(pdf);
  if (isCut && title) subtitle(pdf, title);
  for (const bar of bars) {
    ensureSpace(pdf, 16);
    const { y } = doc;
    write(pdf, bar.label, left, y + 2, { size: 7, colour: pdfPalette.gray700, width: labelWidth - 6 });
    // A negative value is drawn to the right like a positive one. With a room of 335 and a largest
    // value of 200, 50 gets a bar of about 84.
    const length = Math.max(3, (Math.abs(bar.value) / largest) * room);
    roundRect(pdf, left + labelWidth, y + 1, length, 10, 3, bar.colour ?? colour);
    write(pdf, bar.text, left + width - 76, y + 2, {
      size: 7,
      colour: pdfPalette.gray500,
      align: 'right',
      width: 76,
    });
    doc.y = y + 15;
  }
  doc.y += 4;
}

export interface Series {
  name: string;
  colour: string;
  /** One for each label; null leaves a gap. */
  values: (number | null)[];
  /**
   * Columns when it is left out.
   */
  kind?: 'columns' | 'line';
}

export interface Chart {
  labels: string[];
  series: Series[];
  height?: number;
  /** Writes the numbers on the left; whole numbers with grouping unless it is given. */
  format?: (value: number) => string;
}

/** Columns and lines over the same labels, with a scale of round numbers and a legend. */
export function drawChart(pdf: Pdf, { labels, series, height = 130, format = wholeNumber }: Chart): void {
  // 18 above for the legend and 16 below for the labels.
  ensureSpace(pdf, height + 34);
  const { doc } = pdf;
  const small = { size: 6.5, colour: pdfPalette.gray500 };
  const values = series.flatMap((one) => one.values.filter((value) => value !== null));
  // Zero is part of the scale even when no value is near it, because columns stand on it. Without
  // values the scale is 0 to 1.
  const scale = roundScale(Math.min(0, ...values), Math.max(0, ...values));
  // Widths are measured in the chosen face and size, so this comes before the margin.
  doc.font('Normal').fontSize(small.size);
  const margin = Math.max(...scale.map((value) => doc.widthOfString(format(value)))) + 8;
  const x = pdf.left + margin;
  const width = pdf.width - margin;
  const top = doc.y + 18;
  const [low = 0, high = 1] = [scale[0], scale.at(-1)];
  // Heights grow downwards, so larger values get a smaller y: on a scale of 0 to 200 and a height
  // of 130, 50 lies 97.5 below the top.
  const heightAt = (value: number) => top + height - ((value - low) / (high - low)) * height;

  let legend = x;
  for (const { name, colour } of series) {
    roundRect(pdf, legend, doc.y + 1, 7, 7, 2, colour);
    // `write` answers where the text ended, and the next name begins 14 after that.
    legend = write(pdf, name, legend + 11, doc.y, { ...small, colour: pdfPalette.gray700 }) + 14;
  }
  for (const value of scale) {
    const y = heightAt(value);
    doc
      .lineWidth(0.5)
      .moveTo(x, y)
      .lineTo(x + width, y);
    doc.stroke(value === 0 ? pdfPalette.gray400 : pdfPalette.gray200);
    write(pdf, format(value), pdf.left, y - 3.5, { ...small, align: 'right', width: margin - 6 });
  }

  const step = width / Math.max(1, labels.length);
  const columns = series.filter(({ kind }) => kind !== 'line');
  // Columns fill at most 70% of a label's step: with a step of 40 and two series each is 14 thick,
  // and their middles lie 7 to either side of the label's middle.
  const thickness = Math.min(22, (step * 0.7) / Math.max(1, columns.length));
  for (const [place, { values: heights, colour }] of columns.entries()) {
    for (const [index, value] of heights.entries()) {
      if (value === null || value === 0) continue;
      const middle = x + step * (index + 0.5) + (place - (columns.length - 1) / 2) * thickness;
      // A negative column hangs from the zero line, a positive one stands on it.
      const [upper, lower] = [heightAt(Math.max(0, value)), heightAt(Math.min(0, value))];
      doc
        .rect(middle - thickness / 2 + 0.75, upper, thickness - 1.5, Math.max(0.75, lower - upper))
        .fill(colour);
    }
  }
  // Drawn after the columns, so that lines lie on top of them.
  for (const { values: heights, colour } of series.filter(({ kind }) => kind === 'line')) {
    drawLine(
      pdf,
      colour,
      heights.map((value, index) => (value === null ? null : [x + step * (index + 0.5), heightAt(value)])),
    );
  }

  // As many labels as stand beside each other without touching.
  doc.font('Normal').fontSize(small.size);
  const widest = Math.max(1, ...labels.map((label) => doc.widthOfString(label))) + 6;
  // With labels 46 wide and a step of 20, every third one is written.
  const every = Math.ceil(widest / step);
  for (const [index, label] of labels.entries()) {
    if (index % every !== 0) continue;
    write(pdf, label, x + step * (index + 0.5) - widest / 2, top + height + 4, {
      ...small,
      align: 'center',
      width: widest,
    });
  }
  doc.y = top + height + 22;
}

/**
 * A null lifts the pen, so the line resumes at the next point instead of bridging the gap. A point
 * between two gaps has no line and shows as a dot alone.
 */
function drawLine({ doc }: Pdf, colour: string, points: ([number, number] | null)[]): void {
  let isDrawing = false;
  doc.lineWidth(1.5).lineJoin('round');
  for (const point of points) {
    if (point && isDrawing) doc.lineTo(...point);
    else if (point) doc.moveTo(...point);
    isDrawing = point !== null;
  }
  // The whole line is stroked before the dots, since each dot is a path of its own.
  doc.stroke(colour);
  for (const point of points) if (point) doc.circle(...point, 2).fill(colour);
}

export interface Gauge {
  value: number;
  /** Written large in the middle. */
  text: string;
  label: string;
  /** From the left: where each zone ends, its colour, and its name. */
  zones: { to: number; colour: string }[];
  /**
   * Where the scale begins; 0 unless it is given. It ends where the last zone does, so zones must
   * be in ascending order.
   */
  from?: number;
}

/** A half circle of zones with a needle; as many beside each other as are given. */
export function drawGauges(pdf: Pdf, gauges: Gauge[]): void {
  const radius = 52;
  ensureSpace(pdf, radius + 46);
  const { doc } = pdf;
  const top = doc.y + 4;
  const room = pdf.width / gauges.length;
  for (const [index, { value, text, label, zones, from = 0 }] of gauges.entries()) {
    const x = pdf.left + room * (index + 0.5);
    // The centre of the circle; the extra 4 is what the needle reaches beyond the radius.
    const y = top + radius + 4;
    const to = zones.at(-1)?.to ?? 1;
    // Runs from π on the left over the top to 2π on the right. On a scale of 0 to 100, 25 gives
    // 1.25π, halfway up the left side. Values outside the scale stop at its ends.
    const angleAt = (at: number) => Math.PI * (1 + (Math.min(to, Math.max(from, at)) - from) / (to - from));
    let start = from;
    for (const zone of zones) {
      // The stroke is 10 wide, so its outer edge lies on the radius; the small angles leave a gap
      // between zones.
      arc(pdf, x, y, radius - 5, angleAt(start) + 0.015, angleAt(zone.to) - 0.015);
      doc.lineWidth(10).stroke(zone.colour);
      start = zone.to;
    }
    const angle = angleAt(value);
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    doc
      .lineWidth(2)
      .lineCap('round')
      .moveTo(x + cos * (radius - 14), y + sin * (radius - 14))
      .lineTo(x + cos * (radius + 4), y + sin * (radius + 4));
    // The round cap is taken back, or the zones of the next gauge would run into their gaps.
    doc.stroke(pdfPalette.gray900).lineCap('butt');
    // A value on a border belongs to the next zone: with zones to 30 and 70, 30 has the second
    // colour. From the last end on, the last colour stays.
    const colour = zones.find((zone) => value < zone.to)?.colour ?? zones.at(-1)?.colour;
    write(pdf, text, x - room / 2, y - 8, { face: 'Bold', size: 16, colour, align: 'center', width: room });
    write(pdf, label, x - room / 2, y + 13, {
      size: 8,
      colour: pdfPalette.gray600,
      align: 'center',
      width: room,
    });
  }
  doc.y = top + radius + 38;
}

/** A part of a circle as short curves, clockwise. */
function arc({ doc }: Pdf, x: number, y: number, radius: number, from: number, to: number): void {
  // No curve covers more than an eighth of a circle, where a Bézier curve is very close to a true
  // arc.
  const parts = Math.max(1, Math.ceil((to - from) / (Math.PI / 4)));
  const step = (to - from) / parts;
  // How far the control points stand from the ends, along the tangent there.
  const pull = (4 / 3) * Math.tan(step / 4) * radius;
  doc.moveTo(x + radius * Math.cos(from), y + radius * Math.sin(from));
  for (let part = 0; part < parts; part += 1) {
    const [a, b] = [from + part * step, from + (part + 1) * step];
    doc.bezierCurveTo(
      x + radius * Math.cos(a) - pull * Math.sin(a),
      y + radius * Math.sin(a) + pull * Math.cos(a),
      x + radius * Math.cos(b) + pull * Math.sin(b),
      y + radius * Math.sin(b) - pull * Math.cos(b),
      x + radius * Math.cos(b),
      y + radius * Math.sin(b),
    );
  }
}

/** Four or five round numbers that cover the values. */
function roundScale(low: number, high: number): number[] {
  if (low === high) return [0, 1];
  const span = high - low;
  const rough = span / 4;
  const power = 10 ** Math.floor(Math.log10(rough));
  // For 0 to 870 the rough step is 217.5 and the power 100, so 250 is the first that is large
  // enough, and the scale reads 0, 250, 500, 750, 1000. With a low of -50 it would begin at -250.
  const step = ([1, 2, 2.5, 5].find((factor) => factor * power >= rough) ?? 10) * power;
  const first = Math.floor(low / step);
  // Multiplying instead of adding up keeps zero exact, which the darker zero line relies on.
  return Array.from(
    { length: Math.max(1, Math.ceil(high / step) - first) + 1 },
    (_none, index) => (first + index) * step,
  );
}

function wholeNumber(value: number): string {
  // Grouping applies to four digits too: 1234 becomes "1.234".
  return Math.round(value).toLocaleString('ro-RO', { useGrouping: 'always' });
}
