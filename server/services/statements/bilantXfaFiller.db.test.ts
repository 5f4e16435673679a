/*
 * Imports made-up books, produces the official form from them as XDP, PDF or archive, and reads
 * single cells back out of the parsed XML. Cells are reached by the names of form, table, row and
 * column. The rows here carry the numbers of the official form, which differ from the system's own
 * further down the balance sheet. A cell with nothing to show is expected to be empty, not 0.
 */
import { Readable } from 'node:stream';
import { inflateSync } from 'node:zlib';
import { PDFArray, PDFDict, PDFDocument, PDFName, PDFRawStream } from '@cantoo/pdf-lib';
import { beforeAll, describe, expect, test } from 'vitest';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { ledgerFile, type Ledger } from '../../../test/fixtures/ledgerFile.ts';
import { soundFigures, soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { parseXmlTree, type XmlElement } from '../../base/files/xmlTree.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { importRecord } from '../books/record.ts';
import { bilantPdfCompletat, bilantXdp, bilantZip } from './bilantForm.ts';
import { filled, generateBilantXdp } from './bilantXfaFiller.ts';
import { gatherReportData } from './report/reportData.ts';
import { formData } from './statementData.ts';

// The form is filled from imported books, so the tables have to be there first.
beforeAll(migrate);

const db = getDatabase();

/** The text of an element below the root, by the names on the way. */
function textAt(root: XmlElement, ...path: string[]): string | undefined {
  // Takes the first child of each name. A path that leads nowhere gives undefined, which a test
  // can tell from the empty text of an existing cell.
  let element: XmlElement | undefined = root;
  for (const name of path) element = element?.children.find((child) => child.name === name);
  return element?.text;
}

async function filledForm() {
  // The name holds characters that XML must escape, and $&, which a string replacement would read
  // as the matched text. It has to arrive letter by letter.
  const file = soundFile('services', '2025-09');
  file.header.company_name = 'Someș & "Fiii" <Proiect> $& SRL';
  const { importId } = await importFixture(db, file);
  return importId;
}

// The s flag lets the dots run across lines, so each pattern also checks the order of the
// statements. The lookahead makes sure that an archive with the form does not say it cannot be
// filed.
test.each([
  [
    null,
    /^DATELE BILANTULUI.*formularul oficial ANAF nu este instalat.*nu poate fi depus.*numai perioada 09\.2025/s,
  ],
  [
    'formular.pdf',
    /^BILANT COMPLETAT.*Dezarhiveaza TOATE(?!.*nu poate fi depus).*sunt cele din 01\.09\.2025/s,
  ],
])('with %s as the official form, the read-me says what the archive is good for', async (form, expected) => {
  const importId = await filledForm();
  // The settings are shared by the whole process, so the former value is kept and put back after
  // the archive is read.
  const named = settings.bilantTemplate;
  settings.bilantTemplate = form;
  const contents = [];
  // The read-me is the last entry, so the ones before it must be gone through. The blank form
  // comes as an open stream and is destroyed unread to let go of its file.
  for await (const { name, content } of bilantZip(importId, await importRecord(importId))) {
    if (name === 'CITESTE-MA.txt') contents.push(content);
    else if (content instanceof Readable) content.destroy();
  }
  settings.bilantTemplate = named;
  expect(contents).toEqual([expect.stringMatching(expected)]);
});

test('the official form gets the company, its statements and its fixed assets', async () => {
  const xdp = parseXmlTree((await bilantXdp(await filledForm())).toString());
  const at = (...path: string[]) => textAt(xdp, 'xfa:datasets', 'xfa:data', 'form1', ...path);
  const identification = ['DENI', 'cif', 'per1', 'per2', 'per3', 'an_r', 'anp', 'luna_r', 'CAEN'];
  // The books cover September alone, yet the form counts from 01.01.2025 and compares with the end
  // of 2024. The tax number stands without letters, and the CAEN field stays empty.
  expect(identification.map((field) => at('date_identificare', field))).toEqual([
    'Someș & "Fiii" <Proiect> $& SRL',
    ...['57618731', '01.01.2025', '30.09.2025', '31.12.2024', '2025', '2024', '9', ''],
  ]);
  // The link to the blank form is a bare file name, so both files must lie in the same folder.
  expect(xdp.children.at(-1)?.attributes.href).toBe('bilant_SC_1225_XML_270326.pdf');

  const { accounts, result } = soundFigures('services', '2025-09');
  const row = (form: string[], name: string, ...columns: string[]) =>
    columns.map((column) => at(...form, name, column));
  // The opening column is blank because zeros are not written.
  expect(row(['F10L', 'Table1'], 'R09', 'C1', 'C2')).toEqual(['', '79560']);
  expect(row(['F10L', 'Table1'], 'R301', 'C1', 'C2')).toEqual(['', '']);
  // The result is a loss, so its sign is turned for the loss row; the short account must show the
  // same amount.
  expect(row(['F20'], 'R70', 'C2')).toEqual([String(Math.round(-result))]);
  expect(row(['F20S'], 'R09', 'C2')).toEqual([String(Math.round(-result))]);
  // The car was bought in the period: its debit is the increase, there is no opening, and the
  // closing balance ends the row.
  const car = accounts['2133'];
  expect(row(['F40', 'Table6'], 'R10', 'C1', 'C2', 'C3', 'C4', 'C5')).toEqual([
    '',
    String(car?.debit),
    '',
    '',
    String(car?.closing),
  ]);
  // Depreciation stands on the credit side, so its balances are negative in the books and positive
  // in the form. The credit of the period is what was added, and a rounded zero becomes an empty
  // cell.
  const worn = accounts['2814'];
  expect(row(['F40', 'Table7'], 'R30', 'C6', 'C7', 'C8', 'C9')).toEqual(
    [-(worn?.opening ?? 0), worn?.credit ?? 0, 0, -(worn?.closing ?? 0)].map((amount) =>
      String(Math.round(amount) || ''),
    ),
  );
});

describe('rows of the official form', () => {
  // Given a packet, the data go into that one instead of the usual form, which lets a test choose
  // the layout.
  const cells = async (ledger: Ledger, packet?: string) => {
    const { importId } = await importFixture(db, ledgerFile(ledger));
    const data = await formData(importId);
    const xml = packet ? filled(packet, data, data.imp) : (await bilantXdp(importId)).toString();
    /** Of a table, the rows that hold something in the second column. */
    return (table: string) => {
      // The table is cut out of the text up to its first closing tag, so that its rows are the
      // direct children of the parsed root.
      const rows = parseXmlTree(new RegExp(`<${table}>.*?</${table}>`, 's').exec(xml)?.[0] ?? '').children;
      // The key is the row's name without its R, so R09 becomes "09" and keeps its zero. Rows with
      // an empty or missing second column are left out.
      return Object.fromEntries(
        rows.flatMap((one) => {
          const value = one.children.find(({ name }) => name === 'C2')?.text;
          return value ? [[one.name.slice(1), Number(value)]] : [];
        }),
      );
    };
  };

  // Sorted by number, because an object lists keys like "100" ahead of "09". parseInt stops at the
  // space, so the amount plays no part.
  const written = (rows: Record<string, number>) =>
    Object.entries(rows)
      .map(([row, value]) => `${row.padStart(2, '0')} ${value}`)
      .sort((a, b) => parseInt(a) - parseInt(b))
      .join(', ');

  test('the balance sheet, and the sums that it is checked by', async () => {
    // The balances add up to zero, with 25.200 on either side, so the form has to balance as well.
    const at = await cells({
      closing: {
        2133: 5000,
        371: 100,
        463: 40,
        5121: 20_000,
        471: 60,
        401: -700,
        1621: -900,
        1516: -11,
        1517: -12,
        1518: -13,
        475: -300,
        472: -50,
        1012: -1000,
        1061: -200,
        1068: -30,
        1171: -1984,
        121: -20_000,
      },
    });
    const rows = at('Table1');
    // Row 41 is 100 + 40 + 20.000, and row 53 is 900 + 700. Equity in row 103 is 1000 + 230 + 1984
    // + 20.000 = 23.214.
    expect(written(rows)).toBe(
      '09 5000, 17 5000, 25 5000, 28 100, 30 100, 36 40, 40 20000, 41 20140, 42 60, 43 60, 46 900, 48 700, 53 1600, ' +
        '54 18550, 55 23550, 65 12, 66 11, 67 13, 68 36, 69 300, 71 300, 72 50, 73 50, 79 350, 80 1000, 85 1000, ' +
        '88 200, 90 30, 91 230, 95 1984, 97 20000, 100 23214, 103 23214, 301 40',
    );
    // Only for rows from 10 on, since smaller ones have a leading zero in their key. A row that is
    // not written counts as 0.
    const value = (row: number) => rows[row] ?? 0;
    // With the numbers: 20.140 + 60 - 1600 - 50 = 18.550, as rows 70 and 76 are empty.
    expect(value(54)).toBe(value(41) + value(43) - value(53) - value(70) - value(73) - value(76));
    // 5000 + 18.550 = 23.550, with row 44 empty.
    expect(value(55)).toBe(value(25) + value(44) + value(54));
  });

  test('the profit-and-loss account, whole and short', async () => {
    // The amounts rise by 1000 from account to account, 704 with 1000 up to 766 with 7000, so a
    // row that takes in the wrong account shows by its sum.
    const at = await cells({
      entries: [
        ...(['704', '725', '7412', '7588', '7615', '765', '766'] as const).map(
          (account, index): [string, string, number] => ['5121', account, 1000 * (index + 1)],
        ),
        ['601', '5121', 300],
        ['628', '5121', 200],
        ['641', '5121', 100],
        ['6811', '5121', 50],
        ['698', '5121', 30],
      ],
    });
    // Operating income is 1000 + 2000 + 3000 + 4000 = 10.000 and its expenses are 650. Together
    // with 18.000 of financial income the total is 28.000, which leaves 27.350 before and 27.320
    // after the tax of 30.
    expect(written(at('F20'))).toBe(
      '01 1000, 02 1000, 11 2000, 12 3000, 13 4000, 16 10000, 17 300, 22 100, 23 100, 25 50, 26 50, 31 200, 32 200, ' +
        '42 650, 43 9350, 47 7000, 50 11000, 52 18000, 60 18000, 62 28000, 63 650, 64 27350, 68 30, 69 27320',
    );
    // The short form puts all income but the turnover into one row, 28.000 - 1000 = 27.000, and
    // ends with the same profit.
    expect(written(at('F20S'))).toBe('01 1000, 02 27000, 03 300, 04 100, 05 50, 06 200, 07 30, 08 27320');
  });

  test('a packet that ends before row 103 keeps the numbers of the system', async () => {
    const rows = (...names: string[]) => names.map((name) => `<${name}><C1/><C2/></${name}>`).join('');
    // The rows present in the packet decide the numbering. Share capital goes to row 69 and total
    // equity to 86 here, where the full form has them in rows 80 and 103.
    const packet = `<F10L><Table1>${rows('R50', 'R51', 'R69', 'R86')}</Table1></F10L>`;
    const at = await cells({ closing: { 421: -70, 1012: -30, 5121: 100 } }, packet);
    expect(written(at('Table1'))).toBe('50 70, 51 70, 69 30, 86 30');
  });
});

test('an advance for a machine comes and stays: its row adds up', async () => {
  // The advance is paid within the period, so the row must read nothing at first, 900 added,
  // nothing taken off and 900 at the end.
  const file = ledgerFile({ closing: { 4093: 900, 5121: -900 }, entries: [['4093', '5121', 900]] });
  const { importId } = await importFixture(db, file);
  const xdp = parseXmlTree((await bilantXdp(importId)).toString());
  const at = (column: string) =>
    textAt(xdp, 'xfa:datasets', 'xfa:data', 'form1', 'F40', 'Table6', 'R17', column);
  expect(['C1', 'C2', 'C3', 'C5'].map(at)).toEqual(['', '900', '', '900']);
});

test('the completed form is the blank one with other data', async () => {
  const importId = await filledForm();
  const pdf = await PDFDocument.load(await bilantPdfCompletat(importId));
  // An XFA array alternates names and streams, so index 1 is the content of the first packet.
  const parts = pdf.catalog.lookup(PDFName.of('AcroForm'), PDFDict).lookup(PDFName.of('XFA'), PDFArray);
  const packet = inflateSync(parts.lookup(1, PDFRawStream).getContents()).toString();
  // Both outputs must carry the same filled packet, or the PDF and the XDP of one import could
  // tell different figures.
  expect((await bilantXdp(importId)).toString()).toContain(packet);
  expect(pdf.getPageCount()).toBe(1);
});

// February of a leap year must end on the 29th, and the prefix RO goes away in small letters as in
// capitals.
test.each([
  [{ period_end: 2, period_end_year: 2024, cui: 'ro12345678' }, ['29.02.2024', '2', '12345678']],
  [{ period_end: 12, period_end_year: 2025, cui: 'RO12345678' }, ['31.12.2025', '12', '12345678']],
])('%o', async (changes, expected) => {
  // Only the record handed over separately is changed, so the dates and the tax number must come
  // from it and not from the figures' own period.
  const data = await gatherReportData(await filledForm());
  const xdp = parseXmlTree((await generateBilantXdp(data, { ...data.imp, ...changes })).toString());
  const at = (field: string) => textAt(xdp, 'xfa:datasets', 'xfa:data', 'form1', 'date_identificare', field);
  expect(['per2', 'luna_r', 'cif'].map(at)).toEqual(expected);
});

test('the totals of the fixed assets add the rows above them', async () => {
  const { importId } = await importFixture(db, ledgerFile({ closing: { 201: 10.5, 203: 10.5, 1012: -21 } }));
  const xdp = parseXmlTree((await bilantXdp(importId)).toString());
  const closing = ['R01', 'R02', 'R07'].map((row) =>
    textAt(xdp, 'xfa:datasets', 'xfa:data', 'form1', 'F40', 'Table6', row, 'C5'),
  );
  // Each 10,50 is rounded to 11, and the total adds the rounded rows to 22. Rounding the exact sum
  // would give 21, and the column would not add up.
  expect(closing).toEqual(['11', '11', '22']);
});
