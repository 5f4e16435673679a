/*
 * Draws a one-page notice as a PDF, loads the finished bytes into a second library and attaches an
 * XFA data packet to them, then writes the result into the templates folder. The packet is built
 * as plain text by small helpers that nest elements, so it holds the element names but no figures.
 * The order is fixed: the drawing has to be ended before its bytes can be collected, and the
 * packet registered before the form can refer to it.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib';
import { drawTitleBand, moveDown, openPdf, paragraph } from '../base/documents/pdf.ts';
import { folders } from '../config/folders.ts';

/**
 * Writes the stand-in for the official form of the balance sheet: a page that says so, and the places that
 * the form has for the data.
 *
 *   npx tsx server/scripts/bilantTemplate.ts
 */
const pdf = await openPdf({ title: 'Formular de bilanț', footer: 'Formular provizoriu' });
drawTitleBand(pdf, 'Formular de bilanț', 'Ține locul formularului oficial');
moveDown(pdf, 12);
paragraph(
  pdf,
  'Formularul oficial al situațiilor financiare nu este instalat pe acest server. Cifrele bilanțului sunt scrise în datele fișierului, dar nu se văd pe pagină, iar fișierul nu poate fi depus.',
);
moveDown(pdf, 8);
paragraph(pdf, 'Administratorul serverului numește formularul oficial în setarea BILANT_TEMPLATE.');
pdf.doc.end();

/**
 * Collecting resolves only when the stream ends, so the drawing must be ended first or this waits
 * forever.
 */
const form = await PDFDocument.load(await buffer(pdf.doc));
const packet = form.context.register(form.context.flateStream(Buffer.from(datasets())));
const parts = form.context.obj([PDFString.of('datasets'), packet]);
// An XFA array alternates packet names and streams, here a single pair. Fields is empty because
// the page has no interactive fields of its own.
form.catalog.set(PDFName.of('AcroForm'), form.context.obj({ Fields: [], XFA: parts }));
const path = join(folders.templates, 'bilant_SC_1225_XML_270326.pdf');
// A file already at this path is replaced.
await writeFile(path, await form.save({ useObjectStreams: false, updateFieldAppearances: false }));
console.log(path);

/**
 * A hoisted function declaration, like the helpers below: the code above calls it before this line
 * is reached, which a const would not allow.
 */
function datasets(): string {
  const fields = ['DENI', 'cif', 'per1', 'per2', 'per3', 'an_r', 'anc', 'anp', 'luna_r', 'CAEN'];
  const values = ['C1', 'C2'];
  const signatures = element('SEMNATURI', element('nume'));
  return [
    '<xfa:datasets xmlns:xfa="http://www.xfa.org/schema/xfa-data/1.0/"><xfa:data><form1>',
    element('date_identificare', ...fields.map((field) => element(field))),
    element('F10L', element('Table1', ...rows([...numbers(1, 103), 301], values))),
    element(
      'F20',
      element('titlu', 'CONTUL DE PROFIT ȘI PIERDERE'),
      ...rows([...numbers(1, 70), 304], values),
      signatures,
    ),
    element(
      'F20S',
      element('titlu', 'CONTUL PRESCURTAT DE PROFIT ȘI PIERDERE'),
      ...rows(numbers(1, 9), values),
      signatures,
    ),
    element(
      'F40',
      element('Table6', ...rows(numbers(1, 20), ['C1', 'C2', 'C3', 'C4', 'C5'])),
      element('Table7', ...rows(numbers(21, 35), ['C6', 'C7', 'C8', 'C9'])),
    ),
    '</form1></xfa:data></xfa:datasets>',
  ].join('\n');
}

/**
 * One element per row number, padded to at least two digits: 1 becomes R01, 103 stays R103. Each
 * holds one empty element per column.
 */
function rows(wanted: number[], columns: string[]): string[] {
  return wanted.map((rd) =>
    element(`R${String(rd).padStart(2, '0')}`, ...columns.map((column) => element(column))),
  );
}

/**
 * Both ends are included: 21 to 35 gives 15 numbers.
 */
function numbers(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

/**
 * Content goes in unescaped because it is usually markup from a nested call, so plain text passed
 * here must hold no & or <.
 */
function element(name: string, ...content: string[]): string {
  return content.length === 0 ? `<${name}/>` : `<${name}>${content.join('')}</${name}>`;
}
