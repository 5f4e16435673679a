/*
 * Checks the workbook writer from outside, in two ways. Values, formats and sheet names are read
 * back with a separate spreadsheet library, while layout and print settings are looked up in the
 * XML parts unpacked from the file. Most tests build their sheets through one shared helper with
 * three columns (text, date, amount), so cell addresses such as C4 depend on its column order and
 * on one header row above the data.
 */
import { buffer } from 'node:stream/consumers';
import { read, type WorkBook } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { type Sheet, sheetOf, type Workbook, workbookStream } from './workbook.ts';
import { zipEntries } from './zip.ts';

interface Line {
  cont: string;
  data: string;
  suma: number | null;
}

/**
 * Each row carries awkward values: digits that must stay text, a formula lookalike, a date column
 * holding words, a control character, XML signs, a line break and a negative zero. Expected
 * addresses follow this order, with the first entry in row 2.
 */
const lines: Line[] = [
  { cont: '401.10', data: '2025-01-31', suma: 1234.5 },
  { cont: '=1+1', data: 'fără dată', suma: null },
  { cont: 'Țesături & "fire" <SRL>\u0007 _x0041_\nrândul 2', data: '1899-05-01', suma: -0 },
];

test('another program reads back what was written', async () => {
  const book = await written({ sheets: [sheet('Jurnal', lines)] });
  const cells = book.Sheets.Jurnal ?? {};

  expect(['A1', 'B1', 'C1'].map((at) => cells[at]?.v)).toEqual(['Cont', 'Data', 'Sumă']);
  expect(cells.A2).toMatchObject({ t: 's', v: '401.10' });
  // Dates are stored as day numbers: 1 January 2025 is 45658, so 30 days later gives 45688. The
  // format is what makes it show as a date.
  expect(cells.B2).toMatchObject({ t: 'n', v: 45688, z: 'dd.mm.yyyy' });
  expect(cells.C2).toMatchObject({ t: 'n', v: 1234.5, w: '1,234.50' });
  // Text stays text: what a supplier is called can neither calculate nor break the file.
  expect(cells.A3).toMatchObject({ t: 's', v: '=1+1' });
  expect(cells.A3?.f).toBeUndefined();
  expect(cells.B3?.v).toBe('fără dată');
  expect(cells.C3?.v).toBeUndefined();
  // The control character is gone, but the space after it remains. The literal _x0041_ must
  // survive too, since the file format reads that pattern as an escape for "A".
  expect(cells.A4?.v).toBe('Țesături & "fire" <SRL> _x0041_\nrândul 2');
  // Day numbers start with 1900, so an earlier date stays as its text.
  expect(cells.B4?.v).toBe('1899-05-01');
  // Object.is tells 0 from -0, which an ordinary === would not.
  expect(Object.is(cells.C4?.v, 0)).toBe(true);
  expect(cells['!autofilter']).toEqual({ ref: 'A1:C4' });
  expect(cells['!cols']?.map((column) => Math.round(column.width ?? 0))).toEqual([12, 14, 15]);
});

test('titles over several columns, totals, styles and a sheet without a filter', async () => {
  const summed = () =>
    sheet('Taxe', lines, {
      above: [[{ value: 'Ianuarie 2025', bold: true, across: 3 }]],
      totals: () => ['TOTAL', null, lines.reduce((sum, { suma }) => sum + (suma ?? 0), 0)],
    });
  const plain = () =>
    sheetOf<Line>(
      'Stare',
      [{ header: 'Stare', width: 10, value: ({ cont }) => ({ value: cont, bold: true, colour: '#dc2626' }) }],
      lines,
      { filter: false },
    );
  const book = await written({ sheets: [summed(), plain()] });
  const taxe = book.Sheets.Taxe ?? {};

  // Positions here count from zero: row 0, columns 0 to 2, is A1:C1, the title with across: 3.
  expect(taxe['!merges']).toEqual([{ s: { r: 0, c: 0 }, e: { r: 0, c: 2 } }]);
  expect(taxe.A2?.v).toBe('Cont');
  expect([taxe.A6?.v, taxe.C6?.v]).toEqual(['TOTAL', 1234.5]);
  // The title takes row 1, the header row 2, the three lines rows 3 to 5 and the totals row 6. The
  // filter leaves out title and totals, so sorting cannot move them.
  expect(taxe['!autofilter']).toEqual({ ref: 'A2:C5' });
  expect(book.Sheets.Stare?.['!autofilter']).toBeUndefined();

  const parts = await partsOf({ sheets: [summed(), plain()] });
  expect(parts['xl/worksheets/sheet1.xml']).toContain('<pane ySplit="2" topLeftCell="A3"');
  expect(parts['xl/worksheets/sheet2.xml']).not.toContain('<pane');
  // Printed, every page has the names of its columns and of the file.
  expect(parts['xl/workbook.xml']).toMatch(/'Taxe'!\$2:\$2<.*'Stare'!\$1:\$1</);
  expect(parts['xl/worksheets/sheet1.xml']).toMatch(
    /fitToPage="1"[^]*orientation="landscape" fitToWidth="1"[^]*<oddFooter>&amp;L&amp;F&amp;R/,
  );
  // The colour gains a leading FF, its opacity, before the six digits of #dc2626.
  expect(parts['xl/styles.xml']).toContain('<b/><sz val="11"/><color rgb="FFDC2626"/>');
});

test('a long text has its lines in its own cell, and a row as high as they are', async () => {
  const column = { header: 'Detalii', value: 'cont', width: 20, wrap: true } as const;
  const cont = `${'cuvânt '.repeat(8)}\nși încă un rând`;
  const rows = [{ cont: 'scurt' }, { cont }, { cont: cont.repeat(50) }];
  const parts = await partsOf({ sheets: [sheetOf('Verificări', [column], rows)] });
  const heights = [...(parts['xl/worksheets/sheet1.xml'] ?? '').matchAll(/<row r="\d+"(?: ht="(\d+)")?/g)];
  // Eight words of seven signs each make 56, three lines at width 20; the line after the break is
  // the fourth, and 4 × 15 is 60. The last row, with at least 50 breaks, stops at 409, about the
  // tallest row Excel allows. A row without a height yields undefined.
  expect(heights.map(([, height]) => height)).toEqual(['24', undefined, '60', '409']);
  expect(parts['xl/styles.xml']).toContain('wrapText="1"');
});

test('figures have room, headings have lines, and a sheet too wide for a page names its rows on the next', async () => {
  const rows = [
    { firma: 'Alfa SRL', suma: 5000, zi: '2025-09-01', sold: 1234.5 },
    { firma: 'Beta SRL', suma: -12_345_678, zi: '', sold: null },
  ];
  const shown = (more: number) =>
    sheetOf<(typeof rows)[number]>(
      `Firme ${more}`,
      [
        { header: 'Firma', value: 'firma', width: 40, names: true },
        { header: 'Sumă', value: 'suma', format: 'amount' },
        { header: 'Zi', value: 'zi', width: 3, format: 'date' },
        { header: 'Sold împrumut asociați (455)', value: 'sold', width: 16, format: 'amount' },
        ...Array.from({ length: more }, () => ({ header: 'Firma', value: 'firma', width: 60 }) as const),
      ],
      rows,
      { totals: () => ['TOTAL', 1_000_000_000] },
    );
  const parts = await partsOf({ sheets: [shown(0), shown(5)] });
  const sheet = parts['xl/worksheets/sheet1.xml'] ?? '';
  const widths = [...sheet.matchAll(/<col [^>]* width="(\d+)"/g)].map(([, width]) => Number(width));
  // The amount column has no width of its own and takes it from the total, the longest figure: 16
  // signs plus 2. The date column asks for 3 but gets 10 plus 2. The other two keep what they ask
  // for.
  expect(widths).toEqual([40, '1,000,000,000.00'.length + 2, '01.09.2025'.length + 2, 16]);
  expect(sheet).toContain('<row r="1" ht="45" customHeight="1">');
  expect(parts['xl/workbook.xml']).toMatch(/>'Firme 0'!\$1:\$1<.*>'Firme 5'!\$A:\$A,'Firme 5'!\$1:\$1</);
  expect(parts['xl/worksheets/sheet2.xml']).toContain('fitToWidth="2"');
});

test('a full sheet goes on in a further one, with its header; totals stand once, at the end', async () => {
  const many = Array.from({ length: 7 }, (_none, index) => ({ cont: `c${index}`, data: '', suma: index }));
  const book = await written(
    { sheets: [sheet('Jurnal', many, { totals: () => ['TOTAL'] }), sheet('jurnal 2', []), sheet('A/B', [])] },
    4,
  );

  // With four rows to a sheet, one is the header, so seven lines split into 3, 3 and 1. Sheet
  // names must differ by more than case, so "jurnal 2" gives way to the continuation "Jurnal 2"; a
  // slash is not allowed in them.
  expect(book.SheetNames).toEqual(['Jurnal', 'Jurnal 2', 'Jurnal 3', 'jurnal 2 2', 'A B']);
  expect(firstColumn(book, 'Jurnal')).toEqual(['Cont', 'c0', 'c1', 'c2']);
  expect(firstColumn(book, 'Jurnal 2')).toEqual(['Cont', 'c3', 'c4', 'c5']);
  expect(firstColumn(book, 'Jurnal 3')).toEqual(['Cont', 'c6', 'TOTAL']);
  expect(firstColumn(book, 'jurnal 2 2')).toEqual(['Cont']);

  // As many rows as fit exactly: the totals find no room and take a sheet of their own.
  const exact = await written(
    { sheets: [sheet('Jurnal', many.slice(0, 3), { totals: () => ['TOTAL'] })] },
    4,
  );
  expect(exact.SheetNames.map((name) => firstColumn(exact, name))).toEqual([
    ['Cont', 'c0', 'c1', 'c2'],
    ['Cont', 'TOTAL'],
  ]);
});

test('a text longer than a cell can hold is cut where it shows', async () => {
  const cont = `${'a'.repeat(32_765)}😀 și încă`;
  const book = await written({ sheets: [sheet('Lung', [{ cont, data: '', suma: 0 }])] });
  // The emoji takes two UTF-16 units, and a cell holds 32,767. Keeping 32,766 and adding the
  // ellipsis would split it in half, so it is dropped whole.
  expect(book.Sheets.Lung?.A2?.v).toBe(`${'a'.repeat(32_765)}…`);
});

test('whoever stops reading stops the source; what the source fails with, the reader hears', async () => {
  let closed = 0;
  // Hides the imported reader of the same name inside this test only; the helper below still uses
  // the import.
  let read = 0;
  async function* endless() {
    try {
      for (;;) {
        read += 1;
        yield { cont: 'x'.repeat(500), data: '', suma: read };
      }
    } finally {
      closed += 1;
    }
  }
  const stream = workbookStream({ sheets: [sheet('Fără sfârșit', endless())] });
  for await (const chunk of stream) if (chunk && read > 2000) break;
  // The generator's finally block may run only after the loop has been left, hence the polling.
  await expect.poll(() => closed).toBe(1);

  async function* failing() {
    yield { cont: 'a', data: '', suma: 1 };
    throw new Error('Baza de date a căzut');
  }
  await expect(written({ sheets: [sheet('Jurnal', failing())] })).rejects.toThrow('Baza de date a căzut');
});

function sheet(
  name: string,
  rows: Iterable<Line> | AsyncIterable<Line>,
  options: Partial<Sheet> = {},
): Sheet {
  return sheetOf<Line>(
    name,
    [
      { header: 'Cont', value: 'cont', width: 12 },
      { header: 'Data', value: 'data', width: 14, format: 'date' },
      { header: 'Sumă', value: 'suma', width: 15, format: 'amount' },
    ],
    rows,
    options,
  );
}

async function written(workbook: Workbook, rowLimit?: number): Promise<WorkBook> {
  // Without cellStyles the reader leaves out column widths, and without cellNF the number format
  // in z; the first test needs both.
  return read(await buffer(workbookStream(workbook, rowLimit)), { cellStyles: true, cellNF: true });
}

async function partsOf(workbook: Workbook): Promise<Record<string, string>> {
  const parts: Record<string, string> = {};
  for await (const { name, content } of zipEntries(await buffer(workbookStream(workbook)), 1e6)) {
    parts[name] = content.toString();
  }
  return parts;
}

/**
 * Relies on the reader adding cells from top to bottom, as keys keep their insertion order. The
 * pattern drops other columns and entries such as !cols; an unknown sheet gives an empty list.
 */
function firstColumn(book: WorkBook, name: string): unknown[] {
  const cells = book.Sheets[name] ?? {};
  return Object.keys(cells)
    .filter((at) => /^A\d+$/.test(at))
    .map((at) => cells[at]?.v);
}
