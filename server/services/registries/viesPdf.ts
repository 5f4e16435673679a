/*
 * Checks one VAT code and lays the answer out as a PDF. Heading, code and verdict stand at fixed
 * heights; below them the rows and the closing note follow doc.y, which each row moves down to its
 * own lower edge. The document is handed back without being ended here.
 */
import type PDFDocument from 'pdfkit';
import {
  heightOf,
  linesOf,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  write,
} from '../../base/documents/pdf.ts';
import { logoPdf } from '../../base/documents/pdfBrand.ts';
import { awayFromPlaces } from '../../base/work/places.ts';
import { shownTime } from '../../utils/clock.ts';
import { checkVatSingle } from './viesApi.ts';

/**
 * The check's `valid` picks the entry; fill and border are for the verdict's box, colour for its
 * text.
 */
const look = {
  valid: {
    text: 'VALID — cod TVA activ, înregistrat în scopuri de TVA în UE',
    colour: pdfPalette.success,
    fill: '#f0fdf4',
    border: '#86efac',
  },
  invalid: {
    text: 'INVALID — cod TVA negăsit / neînregistrat în scopuri de TVA în UE',
    colour: pdfPalette.danger,
    fill: '#fef2f2',
    border: '#fca5a5',
  },
};
const darkBlue = '#1e3a8a';
const publicPage = 'https://ec.europa.eu/taxation_customs/vies/';

/** Checks a code and draws what the service said; nothing is drawn when it says nothing. */
export async function generateViesPdf(codTva: string): Promise<InstanceType<typeof PDFDocument>> {
  // A malformed code or a failed query throws here, before openPdf, so the caller gets the error
  // and no half-drawn document.
  const check = await awayFromPlaces(() => checkVatSingle(codTva));
  const pdf = await openPdf({
    title: `Verificare VIES ${check.fullVat}`,
    margins: { top: 50, bottom: 50, side: 50 },
    end: 770,
    footer: {
      rule: false,
      gap: 4,
      style: { size: 8, colour: pdfPalette.gray500 },
      cells: () => [
        { text: `Document generat de Corvanta.ro la ${shownTime(new Date())}`, align: 'center', share: 1 },
      ],
    },
  });
  const { doc, left, width } = pdf;
  const grey = pdfPalette.gray500;

  logoPdf(doc, 'light', left + width - 100, 44, 100);
  write(pdf, 'Verificare cod TVA — VIES', left, 50, { face: 'Bold', size: 20, colour: darkBlue });
  const system = 'VAT Information Exchange System — Comisia Europeană';
  write(pdf, system, left, 76, { size: 10, colour: grey });
  line(pdf, left, 96, left + width, 96, 1);
  write(pdf, 'COD TVA VERIFICAT', left, 116, { size: 10, colour: grey });
  write(pdf, check.fullVat, left, 130, { face: 'Bold', size: 24 });

  const { text, colour, fill, border } = check.valid ? look.valid : look.invalid;
  doc.lineWidth(1).roundedRect(left, 168, width, 46, 6).fillAndStroke(fill, border);
  write(pdf, text, left + 14, 183, { face: 'Bold', size: 13, colour, width: width - 28 });

  // The verdict's box ends at 168 + 46 = 214, so the table begins 18 lower. drawRow reads doc.y,
  // which must therefore be set before the first row.
  doc.y = 232;
  // Without a name or address, a valid number gets the explanation that the member state withholds
  // it, an invalid one just a dash.
  const rows = [
    ['Țară', `${check.countryName} (${check.countryCode})`],
    ['Număr TVA', check.vatNumber],
    ['Plătitor TVA (VIES)', check.valid ? 'DA' : 'NU'],
    ['Denumire', check.name ?? (check.valid ? '— (statul membru nu divulgă denumirea)' : '—')],
    ['Adresă', check.address ?? (check.valid ? '— (statul membru nu divulgă adresa)' : '—')],
    ['Data verificării', shownTime(check.requestDate)],
  ] as const;
  for (const [label, value] of rows) drawRow(pdf, label, value);

  doc.y += 24;
  const note =
    'Rezultatul reflectă starea înregistrării în scopuri de TVA conform bazei VIES la data și ora verificării de mai sus. ' +
    (check.valid ? 'Unele state membre nu divulgă denumirea și adresa firmei prin VIES. ' : '') +
    `Verificarea a fost efectuată prin serviciul oficial al Comisiei Europene (${publicPage}).`;
  paragraph(pdf, note, { face: 'Italic', size: 9, colour: grey });
  return doc;
}

function drawRow(pdf: Pdf, label: string, value: string): void {
  const { doc, left, width } = pdf;
  // The value starts 160 from the left edge and keeps 10 free on the right. Measuring, line
  // breaking and writing must share this style, or the frame would not fit the text.
  const style = { size: 11, width: width - 170 };
  // Leaves 6 above and 6 below the text: a value 40 high gets a row of 52, one 10 high the least
  // of 24.
  const height = Math.max(24, heightOf(pdf, value, style) + 12);
  const top = doc.y;
  doc.lineWidth(0.5).rect(left, top, width, height).stroke(pdfPalette.gray200);
  line(pdf, left + 150, top, left + 150, top + height, 0.5);
  write(pdf, label, left + 10, top + 7, { face: 'Bold', size: 10, colour: pdfPalette.gray500, width: 135 });
  const lines = linesOf(pdf, value, style);
  const step = heightOf(pdf, 'A', style);
  for (const [index, text] of lines.entries()) write(pdf, text, left + 160, top + 6 + index * step, style);
  doc.y = top + height;
}

/**
 * Sets the thickness at each call because lineWidth stays in force in the document until it is
 * changed.
 */
function line({ doc }: Pdf, x: number, y: number, toX: number, toY: number, thickness: number): void {
  doc.lineWidth(thickness).moveTo(x, y).lineTo(toX, toY).stroke(pdfPalette.gray200);
}
