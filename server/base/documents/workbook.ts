import type { Readable } from 'node:stream';
import { printTitlesOf, sheetWriter } from './workbookSheet.ts';
import { type CellStyle, escapeXml, styleBook } from './workbookStyles.ts';
import { measured } from './workbookWidths.ts';
import { zipArchive, type ZipEntry } from './zip.ts';

/** A workbook is described first and written when it is sent: its rows are read one by one on the way. */
export interface Workbook {
  /** A generator works them out on the way too. */
  sheets: Iterable<Sheet> | AsyncIterable<Sheet>;
}

export interface Sheet {
  name: string;
  columns: { header: string; width?: number; style?: CellStyle }[];
  rows: AsyncIterable<Cell[]> | Iterable<Cell[]>;
  /** Lines above the header, such as a title over several columns. */
  above?: Cell[][];
  /** The first columns that stand again on every page of a sheet too wide for one. */
  repeated?: number;
  /** The last row, in bold, asked for when all others are read. */
  totals?: () => Cell[];
  header: CellStyle;
  /** The header stays in sight and filters the rows. */
  filter: boolean;
}

export type Cell = CellValue | StyledCell;
export type CellValue = string | number | boolean | Date | null | undefined;
export interface StyledCell extends CellStyle {
  value: CellValue;
  /** How many columns the cell takes. */
  across?: number;
}

export interface Column<T> {
  header: string;
  /** In characters; figures get more where they need it. Without a width it is as wide as what stands in it. */
  width?: number;
  /** A field of the row, or what makes a value or a styled cell of it. */
  value: (keyof T & string) | ((row: T) => Cell);
  format?: CellStyle['format'];
  wrap?: boolean;
  /** Says whom the row is about: a sheet too wide for a page repeats the columns up to here on the next. */
  names?: boolean;
}

/** A sheet of records: one column for each of their fields that is shown. */
export function sheetOf<T extends object>(
  name: string,
  columns: Column<T>[],
  rows: AsyncIterable<T> | Iterable<T>,
  options: Partial<Pick<Sheet, 'above' | 'totals' | 'header' | 'filter'>> = {},
): Sheet {
  return {
    name,
    columns: columns.map(({ header, width, format, wrap }) => ({
      header,
      width,
      ...(format || wrap ? { style: { ...(format && { format }), ...(wrap && { wrap }) } } : {}),
    })),
    rows: cellsOf(columns, rows),
    repeated: columns.findLastIndex(({ names }) => names) + 1,
    header: houseHeader,
    filter: true,
    ...options,
  };
}

/** Rows beyond what a sheet can hold go on in a further one: "Jurnal", "Jurnal 2". */
const ROW_LIMIT = 1_048_576;

/** The bytes of the file. Memory does not grow with the rows; whoever stops reading stops their source too. */
export function workbookStream(workbook: Workbook, rowLimit = ROW_LIMIT): Readable {
  return zipArchive(partsOf(workbook, rowLimit));
}

const houseHeader: CellStyle = { bold: true, colour: '#ffffff', fill: '#2563eb', align: 'center' };

async function* cellsOf<T extends object>(
  columns: Column<T>[],
  rows: AsyncIterable<T> | Iterable<T>,
): AsyncGenerator<Cell[]> {
  for await (const row of rows) {
    yield columns.map(({ value }) => (typeof value === 'function' ? value(row) : cellOf(row[value])));
  }
}

function cellOf(value: unknown): CellValue {
  if (value === null || value === undefined || value instanceof Date) return value;
  return typeof value === 'number' || typeof value === 'boolean' ? value : String(value);
}

async function* partsOf({ sheets }: Workbook, rowLimit: number): AsyncGenerator<ZipEntry> {
  const styles = styleBook();
  const names: string[] = [];
  const printTitles: string[][] = [];

  for await (const described of sheets) {
    const rows = iteratorOf(described.rows);
    try {
      const first: Cell[][] = [];
      let read = await rows.next();
      for (; !read.done; read = await rows.next()) if (first.push(read.value) === measuredRows) break;
      const totals = read.done && described.totals ? [described.totals()] : [];
      const sheet = measured(described, [...first, ...totals]);

      let place = 0;
      const nextRow = () => (place < first.length ? { value: first[place++]!, done: false } : rows.next());
      let next = await nextRow();
      let isWhole = false;
      for (let part = 1; !isWhole; part += 1) {
        names.push(sheetName(sheet.name, part, names));
        printTitles.push(printTitlesOf(sheet));
        yield { name: `xl/worksheets/sheet${names.length}.xml`, content: sheetXml() };
      }

      async function* sheetXml(): AsyncGenerator<Buffer> {
        const writer = sheetWriter(sheet, styles);
        // Joined from a list, a text becomes bytes five times as fast as one grown piece by piece.
        let xml = [writer.start()];
        for (; !next.done && writer.rowCount() < rowLimit; next = await nextRow()) {
          if (xml.push(writer.row(next.value)) < rowsAtOnce) continue;
          yield Buffer.from(xml.join(''));
          xml = [];
        }
        // A full sheet leaves the totals to the next.
        isWhole = next.done === true && (!sheet.totals || writer.rowCount() < rowLimit);
        xml.push(writer.end(isWhole));
        yield Buffer.from(xml.join(''));
      }
    } finally {
      await rows.return?.();
    }
  }

  yield { name: 'xl/styles.xml', content: styles.xml() };
  yield* packageParts(names, printTitles);
}

/** As many are held back until it is known how wide their columns must be. */
const measuredRows = 1000;

/** Large enough for the compression, small enough for requests that wait meanwhile. */
const rowsAtOnce = 200;

function iteratorOf<T>(rows: AsyncIterable<T> | Iterable<T>): AsyncIterator<T> | Iterator<T> {
  return Symbol.asyncIterator in rows ? rows[Symbol.asyncIterator]() : rows[Symbol.iterator]();
}

/** Spreadsheets refuse longer names, some signs, and the same name twice. */
function sheetName(name: string, part: number, taken: string[]): string {
  const plain =
    name
      .replace(/[[\]:*?/\\]/g, ' ')
      .replace(/^'|'$/g, ' ')
      .trim() || 'Foaie';
  for (let number = part; ; number += 1) {
    const ending = number === 1 ? '' : ` ${number}`;
    const full = plain.slice(0, 31 - ending.length) + ending;
    if (!taken.some((other) => other.toLowerCase() === full.toLowerCase())) return full;
  }
}

/** What ties the parts of the package together; the sheets are known only now. */
function packageParts(names: string[], printTitles: string[][]): ZipEntry[] {
  const declaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const types = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
  const sheets = names.map((name, index) => ({ name: escapeXml(name), number: index + 1 }));
  const titles = printTitles.map((ranges, index) => {
    const sheet = `'${(names[index] ?? '').replaceAll("'", "''")}'!`;
    const places = escapeXml(ranges.map((range) => sheet + range).join(','));
    return `<definedName name="_xlnm.Print_Titles" localSheetId="${index}">${places}</definedName>`;
  });
  const relations = (list: [string, string, string][]) =>
    `${declaration}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">` +
    list
      .map(([id, type, target]) => `<Relationship Id="${id}" Type="${type}" Target="${target}"/>`)
      .join('') +
    '</Relationships>';

  return [
    {
      name: 'xl/workbook.xml',
      content:
        `${declaration}<workbook xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="${office}">` +
        `<bookViews><workbookView/></bookViews><sheets>${sheets
          .map(({ name, number }) => `<sheet name="${name}" sheetId="${number}" r:id="rId${number}"/>`)
          .join('')}</sheets><definedNames>${titles.join('')}</definedNames></workbook>`,
    },
    {
      name: 'xl/_rels/workbook.xml.rels',
      content: relations([
        ...sheets.map(({ number }): [string, string, string] => [
          `rId${number}`,
          `${office}/worksheet`,
          `worksheets/sheet${number}.xml`,
        ]),
        [`rId${sheets.length + 1}`, `${office}/styles`, 'styles.xml'],
      ]),
    },
    {
      name: 'docProps/core.xml',
      content:
        `${declaration}<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties"` +
        ' xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:creator>Corvanta</dc:creator></cp:coreProperties>',
    },
    {
      name: '_rels/.rels',
      content: relations([
        ['rId1', `${office}/officeDocument`, 'xl/workbook.xml'],
        [
          'rId2',
          'http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties',
          'docProps/core.xml',
        ],
      ]),
    },
    {
      name: '[Content_Types].xml',
      content:
        `${declaration}<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">` +
        '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
        '<Default Extension="xml" ContentType="application/xml"/>' +
        `<Override PartName="/xl/workbook.xml" ContentType="${types}.sheet.main+xml"/>` +
        `<Override PartName="/xl/styles.xml" ContentType="${types}.styles+xml"/>` +
        '<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>' +
        sheets
          .map(
            ({ number }) =>
              `<Override PartName="/xl/worksheets/sheet${number}.xml" ContentType="${types}.worksheet+xml"/>`,
          )
          .join('') +
        '</Types>',
    },
  ];
}
