import type { Cell, CellValue, Sheet } from './workbook.ts';
import { type CellStyle, escapeXml, type styleBook } from './workbookStyles.ts';
import { besideHeader, isStyled, linesOf, type MeasuredSheet } from './workbookWidths.ts';

const TEXT_LIMIT = 32_767;

/** What every printed page begins with: the names of the columns, and on the next ones across whom a row is about. */
export function printTitlesOf(sheet: MeasuredSheet): string[] {
  const { repeated = 0 } = sheet;
  const row = headerRowOf(sheet);
  const columns = repeated > 0 && pagesAcross(sheet) > 1 ? [`$A:$${columnLetters(repeated - 1)}`] : [];
  return [...columns, `$${row}:$${row}`];
}

function headerRowOf({ above }: Sheet): number {
  return (above?.length ?? 0) + 1;
}

/** Writes one sheet row by row; what its end needs to know of the rows is a count and the merged cells. */
export function sheetWriter(sheet: MeasuredSheet, styles: ReturnType<typeof styleBook>) {
  const letters = sheet.columns.map((_column, index) => columnLetters(index));
  const columnStyles = sheet.columns.map(({ style }, index) => {
    // Figures stand on the right of their cells: text beside them would run into them.
    const isBesideFigures = !style?.format && sheet.columns[index - 1]?.style?.format;
    return isBesideFigures ? { ...style, align: 'left' as const, indent: 1 } : style;
  });
  const wrapped = sheet.columns.flatMap(({ width, style }, index) => (style?.wrap ? [{ width, index }] : []));
  const merged: string[] = [];
  const headerRow = headerRowOf(sheet);
  const headerLines = Math.max(
    ...sheet.columns.map(({ header, width }) => linesOf(header, width - besideHeader)),
  );
  let count = 0;

  return {
    rowCount: () => count,
    start(): string {
      const frozen = sheet.filter
        ? `<pane ySplit="${headerRow}" topLeftCell="A${headerRow + 1}" activePane="bottomLeft" state="frozen"/>`
        : '';
      const columns = sheet.columns.map(
        ({ width }, index) =>
          `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1" style="${styles.numberOf(columnStyles[index])}"/>`,
      );
      return (
        '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
        '<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main">' +
        '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>' +
        `<sheetViews><sheetView workbookViewId="0">${frozen}</sheetView></sheetViews>` +
        `<sheetFormatPr defaultRowHeight="15"/><cols>${columns.join('')}</cols><sheetData>` +
        (sheet.above ?? []).map((cells) => row(cells, [])).join('') +
        row(
          sheet.columns.map(({ header }) => header),
          sheet.columns.map(() => ({ ...sheet.header, wrap: true })),
          ` ht="${Math.max(24, headerLines * lineHeight)}" customHeight="1"`,
        )
      );
    },
    row: (cells: Cell[]) => row(cells, columnStyles),
    end(isLast: boolean): string {
      const last = letters.at(-1) ?? 'A';
      const filter = sheet.filter
        ? `<autoFilter ref="A${headerRow}:${last}${Math.max(count, headerRow)}"/>`
        : '';
      const totals =
        isLast && sheet.totals
          ? row(
              sheet.totals(),
              columnStyles.map((style) => ({ ...style, bold: true })),
            )
          : '';
      const merges = merged.map((range) => `<mergeCell ref="${range}"/>`).join('');
      return (
        `${totals}</sheetData>${filter}` +
        (merges && `<mergeCells count="${merged.length}">${merges}</mergeCells>`) +
        pageSetup(sheet) +
        // Account numbers are text: without this every one of them carries a warning sign.
        `<ignoredErrors><ignoredError sqref="A1:${last}${count}" numberStoredAsText="1"/></ignoredErrors></worksheet>`
      );
    },
  };

  function row(cells: Cell[], defaults: (CellStyle | undefined)[], attributes = heightOf(cells)): string {
    count += 1;
    let xml = `<row r="${count}"${attributes}>`;
    let column = 0;
    for (const [index, cell] of cells.entries()) {
      const { value, across = 1, ...style } = isStyled(cell) ? cell : { value: cell };
      const letter = (letters[column] ??= columnLetters(column));
      const look = isStyled(cell) ? { ...defaults[index], ...style } : defaults[index];
      xml += cellXml(`${letter}${count}`, value, look, styles);
      column += across;
      if (across > 1) merged.push(`${letter}${count}:${columnLetters(column - 1)}${count}`);
    }
    return `${xml}</row>`;
  }

  /** Not every program makes room for text that takes several lines. */
  function heightOf(cells: Cell[]): string {
    let most = 1;
    for (const { width, index } of wrapped) {
      const cell = cells[index];
      if (typeof cell === 'string') most = Math.max(most, linesOf(cell, width));
    }
    return most > 1 ? ` ht="${Math.min(most * lineHeight, highestRow)}"` : '';
  }
}

/** In points; no spreadsheet has higher rows. */
const [lineHeight, highestRow] = [15, 409];

/**
 * On paper a sheet lies across the page, which has all columns as long as they can be read. Below stands the file's
 * name, which tells the company and the period.
 */
function pageSetup(sheet: MeasuredSheet): string {
  return (
    '<pageMargins left="0.4" right="0.4" top="0.5" bottom="0.5" header="0.3" footer="0.3"/>' +
    `<pageSetup paperSize="9" orientation="landscape" fitToWidth="${pagesAcross(sheet)}" fitToHeight="0"/>` +
    '<headerFooter><oddFooter>&amp;L&amp;F&amp;RPagina &amp;P din &amp;N</oddFooter></headerFooter>'
  );
}

function pagesAcross({ columns, repeated = 0 }: MeasuredSheet): number {
  const widthOf = (some: typeof columns) => some.reduce((sum, { width }) => sum + width, 0);
  const again = widthOf(columns.slice(0, repeated));
  const width = widthOf(columns);
  return width <= readableWidth ? 1 : Math.ceil((width - again) / (readableWidth - again));
}

/** In characters: letters are then half as large as on the screen. */
const readableWidth = 270;

function cellXml(
  place: string,
  value: CellValue,
  style: CellStyle | undefined,
  styles: ReturnType<typeof styleBook>,
): string {
  const moment = value instanceof Date || style?.format === 'date' ? dayNumber(value) : null;
  const look = value instanceof Date && !style?.format ? { ...style, format: 'dateTime' } : style;
  const start = `<c r="${place}"${look ? ` s="${styles.numberOf(look)}"` : ''}`;
  const content = moment ?? value;
  if (typeof content === 'number' && Number.isFinite(content)) return `${start}><v>${content || 0}</v></c>`;
  if (typeof content === 'boolean') return `${start} t="b"><v>${content ? 1 : 0}</v></c>`;
  if (typeof content === 'string' && content !== '') {
    return `${start} t="inlineStr"><is><t xml:space="preserve">${textXml(content)}</t></is></c>`;
  }
  return look ? `${start}/>` : '';
}

/** Text as a cell can hold it: not too long, without signs that XML forbids. */
function textXml(text: string): string {
  const kept =
    text.length > TEXT_LIMIT ? `${text.slice(0, TEXT_LIMIT - 1).replace(/[\ud800-\udbff]$/, '')}…` : text;
  return escapeXml(
    kept
      // eslint-disable-next-line no-control-regex
      .replace(/[\u0000-\u0008\u000b\u000c\u000d\u000e-\u001f\ufffe\uffff]/g, '')
      // A spreadsheet reads "_x0041_" as the letter A.
      .replace(/_(?=x[0-9A-Fa-f]{4}_)/g, '_x005F_'),
  );
}

/** Days since the spreadsheets' first one; a moment counts by the Romanian clock, a text by its date. */
function dayNumber(value: CellValue): number | null {
  const text = value instanceof Date ? romanianClock(value) : String(value ?? '');
  if (!/^\d{4}-\d\d-\d\d/.test(text)) return null;
  const time = Date.parse(value instanceof Date ? `${text.replace(' ', 'T')}Z` : text.slice(0, 10));
  const days = (time - firstDay) / 86_400_000;
  // Before March 1900 spreadsheets count a day that never was.
  return days > 60 ? days : null;
}

const firstDay = Date.UTC(1899, 11, 30);

function romanianClock(moment: Date): string {
  return Number.isNaN(moment.getTime()) ? '' : clock.format(moment);
}

const clock = new Intl.DateTimeFormat('sv-SE', {
  timeZone: 'Europe/Bucharest',
  dateStyle: 'short',
  timeStyle: 'medium',
});

function columnLetters(index: number): string {
  const rest = String.fromCharCode(65 + (index % 26));
  return index < 26 ? rest : columnLetters(Math.floor(index / 26) - 1) + rest;
}
