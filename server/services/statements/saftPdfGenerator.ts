/*
 * Builds two PDF documents from the data of one import: a full report, and the statement forms
 * alone. Both gather the same data first, then pass one open PDF from one drawing function to the
 * next, so the order of the calls is the order of the content. The drawing calls that return
 * promises are awaited one at a time, because they all write to that shared document. An import
 * without accounts still gets the full report, only without the forms, while the other document is
 * refused.
 */
import type PDFDocument from 'pdfkit';
import { buildFilename, type NamedRow } from '../../base/documents/fileNames.ts';
import { closingNote, newPage, openPdf, pdfPalette } from '../../base/documents/pdf.ts';
import { Refusal } from '../../utils/refusal.ts';
import { filedScores, saftAltman } from './report/altmanScores.ts';
import { drawCover } from './report/coverPage.ts';
import { drawF10, drawF20, drawF30, drawForms } from './report/forms/index.ts';
import { openReport, periodLabel } from './report/report.ts';
import { gatherReportData } from './report/reportData.ts';
import { drawFiledAltman, drawSaftAltman } from './report/sections/altman.ts';
import {
  drawFinancingNeed,
  drawLoans,
  drawSalaries,
  drawTaxes,
  drawTreasury,
} from './report/sections/obligations.ts';
import { drawRecommendations } from './report/sections/recommendations.ts';
import { drawEbitda, drawProfitAndLoss, drawTurnover } from './report/sections/result.ts';
import { languageOf as reportLanguage, type Language } from './report/texts/index.ts';

export { gatherReportData, periodLabel, reportLanguage, type Language };

/**
 * The import above is for types only and loads nothing at run time, so the instance type is
 * derived from the constructor's type.
 */
type PdfDocument = InstanceType<typeof PDFDocument>;

/** The company's report of one import, for its management, a bank or an investor. */
export async function generateSaftPdf(importId: number, lang: Language = 'ro'): Promise<PdfDocument> {
  const data = await gatherReportData(importId);
  // The service may take its time: the pages are drawn meanwhile.
  const filed = filedScores(data.imp.cui);
  // The scores below are worked out once from the report's figures and used twice. Where there are
  // none, their section is left out, but the recommendations are still drawn and must cope with
  // the missing value.
  const report = await openReport(data, lang);
  const { pdf } = report;
  const altman = saftAltman(data, report.figures);

  drawCover(report);
  newPage(pdf);
  await drawTurnover(report);
  await drawProfitAndLoss(report);
  await drawTaxes(report);
  await drawLoans(report);
  await drawFinancingNeed(report);
  await drawSalaries(report);
  await drawTreasury(report);
  await drawEbitda(report);
  if (altman) await drawSaftAltman(report, altman);
  await drawFiledAltman(report, await filed);
  drawRecommendations(report, altman);
  if (data.allAccounts.length > 0) await drawForms(pdf, data);
  closingNote(pdf, report.t('disclaimer'));
  return pdf.doc;
}

/**
 * Any language but 'en' gets the Romanian name.
 */
export function reportFilename(record: NamedRow, lang: Language): string {
  return buildFilename(lang === 'en' ? 'Report_SAF-T' : 'Raport_SAF-T', record, 'pdf');
}

/** The balance sheet, the profit-and-loss account and the distribution of the profit alone. */
export async function generateBilantPdf(importId: number): Promise<PdfDocument> {
  const data = await gatherReportData(importId);
  const { imp, allAccounts } = data;
  if (allAccounts.length === 0) {
    // Refusing before the PDF is opened means that no half-made document is left behind.
    throw new Refusal(400, 'Nu există date contabile pentru generarea bilanțului');
  }
  const pdf = await openPdf({
    title: `Bilanț contabil — ${imp.company_name || 'N/A'}`,
    author: 'Delmaro',
    margins: { bottom: 60 },
    footer: {
      rule: 780,
      gap: 5,
      style: { size: 6.5, colour: pdfPalette.gray400 },
      // The two shares add up to the whole width. An empty company name or CUI shows as N/A too,
      // since || also replaces empty strings.
      cells: (page) => [
        { text: `${imp.company_name || 'N/A'} · CUI ${imp.cui || 'N/A'}`, share: 1 / 2 },
        { text: `Pagina ${page}`, align: 'right', share: 1 / 2 },
      ],
    },
  });
  // A page break stands between the forms, not before the first, so each of the later two starts
  // on a new page.
  await drawF10(pdf, data);
  newPage(pdf);
  await drawF20(pdf, data);
  newPage(pdf);
  await drawF30(pdf, data);
  return pdf.doc;
}
