import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { inflate } from 'node:zlib';
import { PDFArray, PDFDict, PDFDocument, PDFName, PDFRawStream, PDFRef } from '@cantoo/pdf-lib';
import type { ImportRow } from '../../../contract/imports.ts';
import { folders } from '../../config/folders.ts';
import { settings } from '../../config/settings.ts';
import { currentYear } from '../../utils/clock.ts';
import { escHtml } from '../../utils/html.ts';
import { lastDayOf } from './period.ts';
import { movementsOf, type SaftReportData } from './report/reportData.ts';
import type { Statement } from './statementRows.ts';
import { fillRegion, fillTable, setSimpleField, type RowValues } from './xmlPacket.ts';

/** The official form, or what stands in for it: a PDF whose figures lie in an XML packet of its own. */
export const TEMPLATE_PATH =
  settings.bilantTemplate ?? join(folders.templates, 'bilant_SC_1225_XML_270326.pdf');
export const TEMPLATE_FILENAME = basename(TEMPLATE_PATH);

/** The filled packet alone. A viewer finds the form to it by name, in the same folder. */
export async function generateBilantXdp(data: SaftReportData, imp: ImportRow): Promise<Buffer> {
  const { packet } = await openTemplate();
  return Buffer.from(
    [
      '<?xml version="1.0" encoding="UTF-8"?>',
      '<xdp:xdp xmlns:xdp="http://ns.adobe.com/xdp/">',
      filled(packet, data, imp),
      `<pdf href="${escHtml(TEMPLATE_FILENAME)}" xmlns="http://ns.adobe.com/xdp/pdf/"/>`,
      '</xdp:xdp>',
    ].join('\n'),
  );
}

/** The form itself with the filled packet in place of its own. */
export async function generateBilantPdfCompletat(data: SaftReportData, imp: ImportRow): Promise<Uint8Array> {
  const { pdf, place, packet } = await openTemplate();
  pdf.context.assign(place, pdf.context.flateStream(Buffer.from(filled(packet, data, imp))));
  return pdf.save({ useObjectStreams: false, updateFieldAppearances: false, addDefaultPage: false });
}

async function openTemplate() {
  const pdf = await PDFDocument.load(await readFile(TEMPLATE_PATH), {
    ignoreEncryption: true,
    throwOnInvalidObject: false,
    updateMetadata: false,
  });
  const parts = pdf.catalog.lookup(PDFName.of('AcroForm'), PDFDict).lookup(PDFName.of('XFA'), PDFArray);
  const names = parts.asArray().map((part) => part.toString().replace(/[()]/g, ''));
  const place = names.includes('datasets') ? parts.get(names.indexOf('datasets') + 1) : undefined;
  const stream = place instanceof PDFRef ? pdf.context.lookup(place) : undefined;
  if (!(place instanceof PDFRef && stream instanceof PDFRawStream)) {
    throw new Error('XFA datasets stream not found');
  }
  const bytes = stream.getContents();
  const text = (await promisify(inflate)(bytes).catch(() => Buffer.from(bytes)))
    .toString()
    .replaceAll('\n', '');
  const [start, end] = [text.indexOf('<xfa:datasets'), text.lastIndexOf(lastTag)];
  if (start < 0 || end < start) throw new Error('Pachetul datasets lipseste din XDP');
  return { pdf, place, packet: text.slice(start, end + lastTag.length) };
}

const lastTag = '</xfa:datasets>';

function filled(packet: string, data: SaftReportData, imp: ImportRow): string {
  const { f10, f20 } = data.forms;
  let xml = packet;
  for (const [field, value] of Object.entries(identification(imp))) {
    xml = setSimpleField(xml, 'date_identificare', field, value);
  }
  const f10Place = xml.search(/<F10L[\s>]/);
  if (f10Place >= 0) xml = fillTable(xml, '<Table1', '</Table1>', f10Place, rowsOf(f10));
  xml = fillRegion(xml, 'CONTUL DE PROFIT', '</SEMNATURI>', rowsOf(f20));
  xml = fillRegion(xml, 'CONTUL PRESCURTAT DE PROFIT', '</SEMNATURI>', shortResult(f20));
  const f40Place = xml.search(/<F40[\s>]/);
  if (f40Place < 0) return xml;
  xml = fillTable(xml, '<Table6', '</Table6>', f40Place, grossValues(data));
  return fillTable(xml, '<Table7', '</Table7>', f40Place, depreciation(data));
}

function identification({ company_name, cui, ...imp }: ImportRow) {
  const year = imp.period_end_year || currentYear();
  const month = imp.period_end || 12;
  return {
    DENI: company_name ?? '',
    cif: (cui ?? '').replace(/^RO/i, ''),
    per1: `01.01.${year}`,
    per2: lastDayOf({ ...imp, period_end: month, period_end_year: year }),
    per3: `31.12.${year - 1}`,
    an_r: String(year),
    anc: String(year),
    anp: String(year - 1),
    luna_r: String(month),
    // The audit file does not tell it.
    CAEN: '',
  };
}

const rowName = (number: number) => `R${String(number).padStart(2, '0')}`;

function rowsOf(statement: Statement): RowValues[] {
  return [...statement].map(([rd, { opening, closing }]) => ({
    row: rowName(rd),
    columns: { C1: opening, C2: closing },
  }));
}

/** The rows of the profit-and-loss account that make the short one. */
function shortResult(f20: Statement): RowValues[] {
  const all = new Map(rowsOf(f20).map((row) => [row.row, row.columns]));
  return [1, 11, 34, 35, 36, 44, 51, 61, 62].map((rd, index) => ({
    row: rowName(index + 1),
    columns: all.get(rowName(rd)) ?? {},
  }));
}

/** Fixed assets: what the year opens with, what comes and goes, what is left. */
function grossValues(data: SaftReportData): RowValues[] {
  return Object.entries(grossRows).map(([row, prefixes]) => {
    const { opening, debit, credit, closing } = movementsOf(data, prefixes, 'debit');
    return { row, columns: { C1: opening, C2: debit, C3: credit, C5: closing } };
  });
}

function depreciation(data: SaftReportData): RowValues[] {
  return Object.entries(depreciationRows).map(([row, prefixes]) => {
    const { opening, debit, credit, closing } = movementsOf(data, prefixes, 'credit');
    return { row, columns: { C6: opening, C7: credit, C8: debit, C9: closing } };
  });
}

const intangible = ['201', '203', '205', '206', '2071', '208', '4094'];
const tangible = ['211', '212', '213', '214', '215', '216', '217', '223', '224', '227', '231', '235', '4093'];

const grossRows: Record<string, string[]> = {
  R01: ['201'],
  R02: ['203'],
  R03: ['205', '206'],
  R04: ['2071'],
  R05: ['208'],
  R06: ['4094'],
  R07: intangible,
  R08: ['211'],
  R09: ['212'],
  R10: ['213'],
  R11: ['214'],
  R12: ['215'],
  R13: ['216'],
  R14: ['217'],
  R15: ['223', '224'],
  R16: ['231', '235'],
  R17: ['227'],
  R18: ['4093'],
  R19: tangible,
  R20: ['261', '262', '263', '265', '267'],
};

const ofIntangible = ['2801', '2803', '2805', '2806', '2807', '2808'];
const ofTangible = ['2811', '2812', '2813', '2814', '2815', '2816', '2817'];

const depreciationRows: Record<string, string[]> = {
  R21: ['2801'],
  R22: ['2803'],
  R23: ['2805', '2806'],
  R24: ['2807'],
  R25: ['2808'],
  R26: ofIntangible,
  R27: ['2811'],
  R28: ['2812'],
  R29: ['2813'],
  R30: ['2814'],
  R31: ['2815'],
  R32: ['2816'],
  R33: ['2817'],
  R34: ofTangible,
  R35: [...ofTangible, ...ofIntangible],
};
