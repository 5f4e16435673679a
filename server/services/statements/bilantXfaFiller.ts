import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { inflate } from 'node:zlib';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { folders } from '../../config/folders.ts';
import { settings } from '../../config/settings.ts';
import { currentYear } from '../../utils/clock.ts';
import { escHtml } from '../../utils/html.ts';
import { lastDayOf } from './period.ts';
import { movementsOf, type SaftReportData } from './report/reportData.ts';
import { type Statement, wholeLei } from './statementRows.ts';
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
  // It takes much memory, and few ask for the form.
  const library = await import('@cantoo/pdf-lib');
  const { PDFArray, PDFDict, PDFDocument, PDFName, PDFRawStream, PDFRef } = library;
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
    cif: cuiCanonic(cui),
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
  return withTotals(grossRows, (prefixes) => {
    const { opening, debit, credit, closing } = movementsOf(data, prefixes, 'debit');
    return { C1: opening, C2: debit, C3: credit, C5: closing };
  });
}

function depreciation(data: SaftReportData): RowValues[] {
  return withTotals(depreciationRows, (prefixes) => {
    const { opening, debit, credit, closing } = movementsOf(data, prefixes, 'credit');
    return { C6: opening, C7: credit, C8: debit, C9: closing };
  });
}

/** The accounts of a row, or the rows before it that a total adds. */
type FormRows = Record<string, { accounts: string[] } | { total: string[] }>;

/** Rows of accounts are rounded, and totals add what stands in them. */
function withTotals(rows: FormRows, valuesOf: (prefixes: string[]) => RowValues['columns']): RowValues[] {
  const done = new Map<string, RowValues['columns']>();
  for (const [row, content] of Object.entries(rows)) {
    const parts = 'total' in content ? content.total.map((part) => done.get(part) ?? {}) : [];
    const columns = 'accounts' in content ? valuesOf(content.accounts) : (parts[0] ?? {});
    const valueIn = (column: string, own: number) =>
      'accounts' in content ? wholeLei(own) : parts.reduce((sum, part) => sum + (part[column] ?? 0), 0);
    done.set(
      row,
      Object.fromEntries(Object.entries(columns).map(([column, own]) => [column, valueIn(column, own)])),
    );
  }
  return [...done].map(([row, columns]) => ({ row, columns }));
}

const accounts = (...prefixes: string[]) => ({ accounts: prefixes });
const totalOf = (first: number, last: number) => ({
  total: Array.from({ length: last - first + 1 }, (_none, place) => rowName(first + place)),
});

const grossRows: FormRows = {
  R01: accounts('201'),
  R02: accounts('203'),
  R03: accounts('205', '206'),
  R04: accounts('2071'),
  R05: accounts('208'),
  R06: accounts('4094'),
  R07: totalOf(1, 6),
  R08: accounts('211'),
  R09: accounts('212'),
  R10: accounts('213'),
  R11: accounts('214'),
  R12: accounts('215'),
  R13: accounts('216'),
  R14: accounts('217'),
  R15: accounts('223', '224'),
  R16: accounts('231', '235'),
  R17: accounts('227'),
  R18: accounts('4093'),
  R19: totalOf(8, 18),
  R20: accounts('261', '262', '263', '265', '267'),
};

const depreciationRows: FormRows = {
  R21: accounts('2801'),
  R22: accounts('2803'),
  R23: accounts('2805', '2806'),
  R24: accounts('2807'),
  R25: accounts('2808'),
  R26: totalOf(21, 25),
  R27: accounts('2811'),
  R28: accounts('2812'),
  R29: accounts('2813'),
  R30: accounts('2814'),
  R31: accounts('2815'),
  R32: accounts('2816'),
  R33: accounts('2817'),
  R34: totalOf(27, 33),
  R35: { total: ['R26', 'R34'] },
};
