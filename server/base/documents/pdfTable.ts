import { newPage, pause, type Pdf } from './pdfPage.ts';
import { pdfPalette } from './pdfPalette.ts';
import { lineHeight, linesOf, type TextStyle, write } from './pdfText.ts';

export interface TableColumn {
  header: string;
  /** In points; columns without one share what the others leave. Below 1 it is a share of the whole width. */
  width?: number;
  align?: TextStyle['align'];
  /** Long texts take several lines; otherwise they are cut. */
  wrap?: boolean;
  style?: TextStyle;
}

export type TableCell = string | number | null | undefined | StyledText;

export interface StyledText extends Omit<TextStyle, 'width'> {
  text: string;
  /** A second text below the first. */
  under?: StyledText;
}

/** A row that looks unlike the others, such as a subtotal. */
export interface StyledRow {
  cells: TableCell[];
  fill?: string;
  style?: TextStyle;
}

export interface Table {
  columns: TableColumn[];
  rows: Iterable<TableCell[] | StyledRow> | AsyncIterable<TableCell[] | StyledRow>;
  /** The last row, in bold on a grey band. */
  totals?: TableCell[];
  size?: number;
  headHeight?: number;
  /** A quiet head for tables that are one part of many. */
  greyHead?: boolean;
  /** For documents with colours of their own. */
  headColour?: string;
  /** A row is never lower. */
  rowHeight?: number;
  /** From a cell's edge to its text, sideways and upwards. */
  padding?: [x: number, y: number];
  /** The head stands again on every page that the table goes on to. */
  repeatHead?: boolean;
}

interface Line {
  text: string;
  style: TextStyle;
  height: number;
}

/**
 * Draws a table at the cursor, over as many pages as its rows need. Rows move whole to the next page;
 * only one that is taller than a page is divided.
 */
export async function drawTable(pdf: Pdf, table: Table): Promise<void> {
  const {
    size = 7,
    headHeight = 18,
    rowHeight = 15,
    padding: [padX, padY] = [5, 4],
    repeatHead = true,
    greyHead = false,
    headColour = greyHead ? pdfPalette.gray100 : pdfPalette.headerBg,
  } = table;
  const { doc, left } = pdf;
  const columns = placed(pdf, table.columns);
  const totals = table.totals?.map((cell, index) => linesOfCell(cell, columns[index], { face: 'Bold' }));
  let striped = false;
  let isFirst = true;
  /** Drawn when it is known whether another one follows. */
  let last: { cells: Line[][]; background: string | null } | undefined;

  for await (const row of table.rows) {
    const { cells: texts, fill, style = {} } = Array.isArray(row) ? { cells: row } : row;
    const cells = texts.map((cell, index) => linesOfCell(cell, columns[index], style));
    // The head never stands alone at the foot of a page.
    if (isFirst) begin(heightOfRow(cells));
    isFirst = false;
    if (last) drawRow(last.cells, last.background);
    last = { cells, background: fill ?? (striped ? pdfPalette.altRow : null) };
    striped = !striped;
    await pause(pdf);
  }
  if (isFirst) begin(0);
  // Nor do the totals stand alone on the next one.
  if (last) drawRow(last.cells, last.background, totals ? heightOfRow(totals) : 0);
  if (totals) drawRow(totals, pdfPalette.gray100);
  doc.save().lineWidth(0.5).strokeColor(pdfPalette.gray200);
  doc
    .moveTo(left, doc.y)
    .lineTo(left + pdf.width, doc.y)
    .stroke()
    .restore();
  doc.y += 8;

  function begin(firstRow: number): void {
    if (doc.y + headHeight + Math.min(firstRow, 100) > pdf.end) newPage(pdf);
    drawHead();
  }

  function drawHead(): void {
    const top = doc.y;
    doc.roundedRect(left, top, pdf.width, headHeight, 3).fill(headColour);
    const colour = greyHead ? pdfPalette.gray600 : pdfPalette.headerText;
    const style: TextStyle = { face: 'Bold', size, colour };
    const textTop = top + (headHeight - lineHeight(pdf, style)) / 2;
    for (const { header, x, width, align } of columns) {
      write(pdf, header, x + padX, textTop, { ...style, align, width: width - 2 * padX });
    }
    doc.y = top + headHeight;
  }

  function drawRow(cells: Line[][], background: string | null, following = 0): void {
    let rest = cells;
    const isShort = heightOfRow(cells) + following < (pdf.end - pdf.top) / 2;
    while (doc.y + heightOfRow(rest) + (isShort ? following : 0) > pdf.end) {
      const room = pdf.end - doc.y - 2 * padY;
      const isTooTall = heightOfRow(rest) > pdf.end - pdf.top - headHeight;
      if (isTooTall && room > 40) {
        drawPart(
          rest.map((lines) => lines.slice(0, fitting(lines, room))),
          background,
        );
        rest = rest.map((lines) => lines.slice(fitting(lines, room)));
      }
      newPage(pdf);
      if (repeatHead) drawHead();
    }
    drawPart(rest, background);
  }

  function drawPart(cells: Line[][], background: string | null): void {
    const top = doc.y;
    const height = heightOfRow(cells);
    if (background) doc.rect(left, top, pdf.width, height).fill(background);
    for (const [index, lines] of cells.entries()) {
      const column = columns[index];
      let y = top + padY;
      for (const { text, style, height } of lines) {
        if (column) write(pdf, text, column.x + padX, y, { ...style, width: column.width - 2 * padX });
        y += height;
      }
    }
    doc.y = top + height;
  }

  function heightOfRow(cells: Line[][]): number {
    const heights = cells.map((lines) => lines.reduce((sum, { height }) => sum + height, 0));
    return Math.max(rowHeight, ...heights.map((height) => height + 2 * padY));
  }

  function linesOfCell(cell: TableCell, column: Placed | undefined, rowStyle: TextStyle): Line[] {
    if (!column || cell === null || cell === undefined || cell === '') return [];
    const { text, under, ...own } = typeof cell === 'object' ? cell : { text: String(cell) };
    const style: TextStyle = {
      size,
      colour: pdfPalette.gray800,
      align: column.align,
      ...column.style,
      ...rowStyle,
      ...own,
    };
    const width = column.width - 2 * padX;
    const height = lineHeight(pdf, style);
    const texts = column.wrap ? linesOf(pdf, text, { ...style, width }) : [text];
    return [
      ...texts.map((line) => ({ text: line, style, height })),
      ...(under ? linesOfCell(under, column, rowStyle) : []),
    ];
  }
}

function fitting(lines: Line[], room: number): number {
  let height = 0;
  const count = lines.findIndex((line) => (height += line.height) > room);
  return count < 0 ? lines.length : count;
}

interface Placed extends TableColumn {
  x: number;
  width: number;
}

function placed(pdf: Pdf, columns: TableColumn[]): Placed[] {
  const widths = columns.map(({ width }) => (width !== undefined && width <= 1 ? width * pdf.width : width));
  const taken = widths.reduce<number>((sum, width) => sum + (width ?? 0), 0);
  const open = widths.filter((width) => width === undefined).length;
  let x = pdf.left;
  return columns.map((column, index) => {
    const width = widths[index] ?? (pdf.width - taken) / open;
    x += width;
    return { ...column, width, x: x - width };
  });
}
