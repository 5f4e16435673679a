import { Readable } from 'node:stream';
import { inflateSync } from 'node:zlib';
import { PDFArray, PDFDict, PDFDocument, PDFName, PDFRawStream } from '@cantoo/pdf-lib';
import { beforeAll, expect, test } from 'vitest';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { ledgerFile } from '../../../test/fixtures/ledgerFile.ts';
import { soundFigures, soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { parseXmlTree, type XmlElement } from '../../base/files/xmlTree.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { importRecord } from '../books/views/record.ts';
import { bilantPdfCompletat, bilantXdp, bilantZip } from './bilantForm.ts';
import { generateBilantXdp } from './bilantXfaFiller.ts';
import { gatherReportData } from './report/reportData.ts';

beforeAll(migrate);

const db = getDatabase();

/** The text of an element below the root, by the names on the way. */
function textAt(root: XmlElement, ...path: string[]): string | undefined {
  let element: XmlElement | undefined = root;
  for (const name of path) element = element?.children.find((child) => child.name === name);
  return element?.text;
}

async function filledForm() {
  const file = soundFile('services', '2025-09');
  file.header.company_name = 'Someș & "Fiii" <Proiect> $& SRL';
  const { importId } = await importFixture(db, file);
  return importId;
}

test.each([
  [null, /^DATELE BILANTULUI.*formularul oficial ANAF nu este instalat.*nu poate fi depus/s],
  ['formular.pdf', /^BILANT COMPLETAT.*Dezarhiveaza TOATE(?!.*nu poate fi depus)/s],
])('with %s as the official form, the read-me says what the archive is good for', async (form, expected) => {
  const importId = await filledForm();
  const named = settings.bilantTemplate;
  settings.bilantTemplate = form;
  const contents = [];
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
  expect(identification.map((field) => at('date_identificare', field))).toEqual([
    'Someș & "Fiii" <Proiect> $& SRL',
    ...['57618731', '01.01.2025', '30.09.2025', '31.12.2024', '2025', '2024', '9', ''],
  ]);
  expect(xdp.children.at(-1)?.attributes.href).toBe('bilant_SC_1225_XML_270326.pdf');

  const { accounts, result } = soundFigures('services', '2025-09');
  const row = (form: string[], name: string, ...columns: string[]) =>
    columns.map((column) => at(...form, name, column));
  expect(row(['F10L', 'Table1'], 'R09', 'C1', 'C2')).toEqual(['', '79560']);
  expect(row(['F10L', 'Table1'], 'R301', 'C1', 'C2')).toEqual(['', '']);
  expect(row(['F20'], 'R62', 'C2')).toEqual([String(Math.round(-result))]);
  expect(row(['F20S'], 'R09', 'C2')).toEqual([String(Math.round(-result))]);
  const car = accounts['2133'];
  expect(row(['F40', 'Table6'], 'R10', 'C1', 'C2', 'C3', 'C4', 'C5')).toEqual([
    '',
    String(car?.debit),
    '',
    '',
    String(car?.closing),
  ]);
  const worn = accounts['2814'];
  expect(row(['F40', 'Table7'], 'R30', 'C6', 'C7', 'C8', 'C9')).toEqual(
    [-(worn?.opening ?? 0), worn?.credit ?? 0, 0, -(worn?.closing ?? 0)].map((amount) =>
      String(Math.round(amount) || ''),
    ),
  );
});

test('an advance for a machine comes and stays: its row adds up', async () => {
  const file = ledgerFile({ closing: { 4093: 900, 5121: -900 }, entries: [['4093', '5121', 900]] });
  const { importId } = await importFixture(db, file);
  const xdp = parseXmlTree((await bilantXdp(importId)).toString());
  const at = (column: string) =>
    textAt(xdp, 'xfa:datasets', 'xfa:data', 'form1', 'F40', 'Table6', 'R18', column);
  expect(['C1', 'C2', 'C3', 'C5'].map(at)).toEqual(['', '900', '', '900']);
});

test('the completed form is the blank one with other data', async () => {
  const importId = await filledForm();
  const pdf = await PDFDocument.load(await bilantPdfCompletat(importId));
  const parts = pdf.catalog.lookup(PDFName.of('AcroForm'), PDFDict).lookup(PDFName.of('XFA'), PDFArray);
  const packet = inflateSync(parts.lookup(1, PDFRawStream).getContents()).toString();
  expect((await bilantXdp(importId)).toString()).toContain(packet);
  expect(pdf.getPageCount()).toBe(1);
});

test.each([
  [{ period_end: 2, period_end_year: 2024, cui: 'ro12345678' }, ['29.02.2024', '2', '12345678']],
  [{ period_end: 12, period_end_year: 2025, cui: 'RO12345678' }, ['31.12.2025', '12', '12345678']],
])('%o', async (changes, expected) => {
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
  expect(closing).toEqual(['11', '11', '22']);
});
