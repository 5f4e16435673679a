import type PDFDocument from 'pdfkit';
import { closingNote, openPdf, paragraph, type Pdf, pdfPalette, write } from '../../base/documents/pdf.ts';
import { logoPdf } from '../../base/documents/pdfBrand.ts';
import { awayFromPlaces } from '../../base/work/places.ts';
import { romanianDate, withShownDays } from '../../utils/clock.ts';
import { companyReport } from './cifPdf/companyReport.ts';
import { drawAltman, drawCharts, drawFigures, drawRisk } from './cifPdf/figures.ts';
import { drawConnections, drawDetails, drawRegister, drawStatus } from './cifPdf/standing.ts';

/** The report of one company from all that the registries know of it. */
export async function generateCifPdf(cui: string): Promise<InstanceType<typeof PDFDocument>> {
  const report = await awayFromPlaces(() => companyReport(cui));
  const { name, code } = report.company;
  const pdf = await openPdf({
    title: `Raport Firmă - ${name} (CUI ${code})`,
    author: 'Delmaro',
    margins: { top: 50, bottom: 60, side: 50 },
    end: 761,
    footer: {
      rule: 801.89,
      gap: 8,
      style: { face: 'Italic', size: 8, colour: pdfPalette.gray400 },
      cells: (page) => [
        { text: 'Generat de Corvanta.ro', share: 1 / 2 },
        { text: `Pagina ${page}`, align: 'right' },
      ],
    },
  });
  drawHead(pdf, name, code);
  drawStatus(pdf, report.company);
  drawDetails(pdf, report.company);
  if (report.register) drawRegister(pdf, report.register);
  if (report.connections) await drawConnections(pdf, report.connections);
  drawRisk(pdf, report.risk);
  await drawFigures(pdf, report.years);
  drawCharts(pdf, report.years);
  drawAltman(pdf, report.altman);
  drawClosing(pdf, report.unanswered);
  return pdf.doc;
}

function drawHead(pdf: Pdf, name: string, code: string): void {
  const { doc, left, width } = pdf;
  doc.rect(0, 0, doc.page.width, 90).fill('#4f46e5');
  logoPdf(doc, 'white', left + width - 110, 28, 110);
  write(pdf, 'RAPORT FIRMĂ', left, 25, { face: 'Bold', size: 22, colour: '#ffffff' });
  write(pdf, `Generat ${withShownDays(romanianDate())}`, left, 55, { size: 11, colour: '#c7d2fe' });
  doc.y = 105;
  paragraph(pdf, name, { face: 'Bold', size: 18, after: 2 });
  paragraph(pdf, `CUI: ${code}`, { size: 11, colour: pdfPalette.gray500, after: 10 });
}

const closing =
  'Datele sunt furnizate de ANAF și MFP. Acest raport are caracter informativ și nu constituie consultanță ' +
  'fiscală sau juridică. Datele financiare provin din bilanțurile publicate pe portalul Ministerului Finanțelor.';

/** What could not be asked is named: its sections would else seem to have nothing to say. */
function drawClosing(pdf: Pdf, unanswered: string[]): void {
  pdf.doc.y += 4;
  const style = { face: 'Italic', size: 7, colour: pdfPalette.warning, after: 2 } as const;
  for (const told of unanswered) paragraph(pdf, told, style);
  closingNote(pdf, closing, { colour: pdfPalette.gray500, align: 'left' });
}
