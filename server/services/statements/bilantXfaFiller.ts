/*
 * Fills the datasets packet of an XFA form with a company's identification, statements and fixed
 * assets, and returns it either as an XDP document or inside the whole PDF. Both ways read the
 * template again on every call, take its packet out as text and put it through the same
 * replacements. They differ only in what is wrapped around the result.
 */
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
import { formRows } from './formRows.ts';
import { lastDayOf } from './period.ts';
import type { StatementData } from './statementData.ts';
import { fillRegion, fillTable, setSimpleField } from './xmlPacket.ts';

/** The official form, or what stands in for it: a PDF whose figures lie in an XML packet of its own. */
export const TEMPLATE_PATH =
  settings.bilantTemplate ?? join(folders.templates, 'bilant_SC_1225_XML_270326.pdf');
export const TEMPLATE_FILENAME = basename(TEMPLATE_PATH);

/** The filled packet alone. A viewer finds the form to it by name, in the same folder. */
export async function generateBilantXdp(data: StatementData, imp: ImportRow): Promise<Buffer> {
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
export async function generateBilantPdfCompletat(data: StatementData, imp: ImportRow): Promise<Uint8Array> {
  const { pdf, place, packet } = await openTemplate();
  // The new stream takes over the reference of the old one, so the XFA array, which points to it
  // by that reference, needs no change.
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
  // Names and streams alternate in the array, so a stream follows its name: in [template, 5 0 R,
  // datasets, 8 0 R] the name is at 2 and the reference at 3. References are turned into text
  // above as well, which keeps both lists at the same indexes.
  const place = names.includes('datasets') ? parts.get(names.indexOf('datasets') + 1) : undefined;
  const stream = place instanceof PDFRef ? pdf.context.lookup(place) : undefined;
  if (!(place instanceof PDFRef && stream instanceof PDFRawStream)) {
    throw new Error('XFA datasets stream not found');
  }
  const bytes = stream.getContents();
  // Bytes that don't inflate are taken for plain text and used as they are.
  const text = (await promisify(inflate)(bytes).catch(() => Buffer.from(bytes)))
    .toString()
    .replaceAll('\n', '');
  // An end that is not found is -1 and so lies before any start that is: the one test below covers
  // both.
  const [start, end] = [text.indexOf('<xfa:datasets'), text.lastIndexOf(lastTag)];
  if (start < 0 || end < start) throw new Error('Pachetul datasets lipseste din XDP');
  return { pdf, place, packet: text.slice(start, end + lastTag.length) };
}

const lastTag = '</xfa:datasets>';

/** The packet of the form with the company, its statements and its fixed assets. */
export function filled(packet: string, data: StatementData, imp: ImportRow): string {
  // The sign after the name matters: without it a longer name, such as R1030, would pass for R103.
  const rows = formRows(data, /<R103[\s/>]/.test(packet));
  let xml = packet;
  for (const [field, value] of Object.entries(identification(imp))) {
    xml = setSimpleField(xml, 'date_identificare', field, value);
  }
  // Sought only now, because the replacements above may have shifted the text. A packet without
  // this element skips the balance sheet but still gets the rest.
  const f10Place = xml.search(/<F10L[\s>]/);
  if (f10Place >= 0) xml = fillTable(xml, '<Table1', '</Table1>', f10Place, rows.balanceSheet);
  xml = fillRegion(xml, 'CONTUL DE PROFIT', '</SEMNATURI>', rows.result);
  xml = fillRegion(xml, 'CONTUL PRESCURTAT DE PROFIT', '</SEMNATURI>', rows.shortResult);
  const f40Place = xml.search(/<F40[\s>]/);
  if (f40Place < 0) return xml;
  xml = fillTable(xml, '<Table6', '</Table6>', f40Place, rows.grossValues);
  return fillTable(xml, '<Table7', '</Table7>', f40Place, rows.depreciation);
}

/**
 * A missing or zero month counts as December, a missing year as the current one, and lastDayOf
 * gets both after that choice so that per2 agrees with luna_r. For June 2025, per1 is 01.01.2025,
 * per2 the last day of June, per3 31.12.2024 and anp 2024.
 */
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
