import type { Cell, CellValue, Sheet, StyledCell } from './workbook.ts';
import { codeOf, type Format } from './workbookStyles.ts';

/** A sheet of whose columns it is known how much room they take. */
export type MeasuredSheet = Omit<Sheet, 'columns'> & {
  columns: (Sheet['columns'][number] & { width: number })[];
};

/**
 * Long text is cut or takes several lines, but a number or a date without room shows as "###", so no column is narrower
 * than those in these rows. One without a width of its own is as wide as all that stands in it, up to 50.
 */
export function measured(sheet: Sheet, rows: Cell[][]): MeasuredSheet {
  const columns = sheet.columns.map((column, index) => {
    const { header, width, style } = column;
    const cells = rows.map((row) => cellOf(row[index] ?? null, style?.format));
    const figures = cells.map(({ value, format }) => figureLength(value, format));
    const texts = [header, ...cells.map(({ value }) => (typeof value === 'string' ? value : ''))];
    const own = width ?? Math.min(50, longest(texts.map(({ length }) => length)) + besideHeader);
    const word = longest(header.split(' ').map(({ length }) => length));
    return { ...column, width: Math.max(own, longest(figures) + besideFigure, word + besideHeader) };
  });
  return { ...sheet, columns };
}

/** The button that filters stands in the header; bold figures are a little wider. */
export const besideHeader = 3;
const besideFigure = 2;

const longest = (lengths: number[]) => lengths.reduce((most, length) => Math.max(most, length), 0);

function cellOf(cell: Cell, format: Format | undefined): { value: CellValue; format?: Format } {
  return isStyled(cell) ? { format, ...cell } : { value: cell, format };
}

/** How many lines a text takes in a column, whose words stay whole where they fit. */
export function linesOf(text: string, width: number): number {
  return text.split('\n').reduce((lines, line) => {
    let [taken, more] = [0, 1];
    for (const { length } of line.split(' ')) {
      if (taken > 0 && taken + 1 + length > width) [taken, more] = [0, more + 1];
      taken += length + (taken > 0 ? 1 : 0);
      // A word too long for a line goes on in the next.
      for (; taken > width; more += 1) taken -= width;
    }
    return lines + more;
  }, 0);
}

export function isStyled(cell: Cell): cell is StyledCell {
  return typeof cell === 'object' && cell !== null && !(cell instanceof Date);
}

/** How many signs a number or a date takes in its format; 0 for everything else. */
function figureLength(value: CellValue, format: Format | undefined): number {
  if (value instanceof Date || format === 'date') return codeOf(format ?? 'dateTime').length;
  if (typeof value !== 'number') return 0;
  // Without a format decimals are rounded to the room that there is.
  if (!format) return Math.trunc(value).toFixed().length;
  const code = codeOf(format);
  const digits = Math.trunc(Math.abs(value)).toFixed().length;
  const groups = code.includes(',') ? Math.floor((digits - 1) / 3) : 0;
  const rest = /[.].*|".*/.exec(code)?.[0].replaceAll('"', '').length ?? 0;
  return (value < 0 ? 1 : 0) + digits + groups + rest;
}
