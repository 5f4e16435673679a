/*
 * Draws the cover of the report from top to bottom: title, company card, pairs of indicators, a
 * row of boxes, then the dividends block and the line that says when it was made. The figures
 * arrive already computed in the report; what is worked out here is the dividend tax and the
 * amount that could be set off. The order of the calls is the order on the page.
 */
import {
  drawCompanyCard,
  drawCoverHead,
  drawIndicators,
  drawStatBoxes,
  fmt,
  moveDown,
  paragraph,
  pdfPalette as colours,
  section,
} from '../../../base/documents/pdf.ts';
import { inForce, legalLimits } from '../../../data/legalLimits.ts';
import { currentYear } from '../../../utils/clock.ts';
import { round2 } from '../../../utils/money.ts';
import { goodAbove, lei, margin, type Report } from './report.ts';
import { isAmount } from './reportFigures.ts';

/** Whom the report is about, and what matters most, on one page. */
export function drawCover(report: Report): void {
  const { pdf, t, figures, period } = report;
  const { imp } = report.data;
  drawCoverHead(pdf, t('title'), t('subtitle'));
  drawCompanyCard(pdf, imp.company_name || 'N/A', [
    `CUI: ${imp.cui || 'N/A'}`,
    `${t('period')}: ${period}   ·   ${t('currency')}: ${imp.currency || 'RON'}`,
  ]);

  const { profit, ebitda, baniDeAdus } = figures;
  // The label tells profit from loss, so the amount is shown without its sign; a result of 0 is
  // labelled as profit.
  drawIndicators(pdf, [
    { label: t('turnover'), value: lei(figures.totalCifraAfaceri), colour: colours.primary },
    {
      label: t(profit >= 0 ? 'netProfit' : 'netLoss'),
      value: lei(Math.abs(profit)),
      colour: goodAbove(profit),
    },
  ]);
  // Both boxes take their colour from ebitda itself, so the amount and its margin cannot disagree.
  drawIndicators(pdf, [
    { label: 'EBITDA', value: lei(ebitda), colour: goodAbove(ebitda) },
    { label: 'MARJA EBITDA', value: margin(figures, figures.marjaEbitda), colour: goodAbove(ebitda) },
  ]);
  drawIndicators(pdf, [
    { label: t('taxesPayable'), value: lei(figures.totalTaxeDePlata), colour: colours.warning },
    { label: t('salariesPayable'), value: lei(figures.totalSalariiDePlata), colour: colours.purple },
  ]);
  // Zero or less means that no money has to be added, and a text then replaces the amount.
  drawIndicators(pdf, [
    { label: t('loansToRepay'), value: lei(figures.totalImprumuturi), colour: colours.teal },
    baniDeAdus > 0
      ? { label: t('financingNeed'), value: lei(baniDeAdus), colour: colours.danger }
      : { label: t('financingNeed'), value: t('noDeficit'), colour: colours.success },
  ]);
  moveDown(pdf, 6);
  drawStatBoxes(pdf, [
    { label: t('cashAvailable'), value: lei(figures.totalCashSF), colour: colours.primary },
    { label: t('clientsReceivable'), value: lei(figures.totalClienti), colour: colours.success },
    { label: t('suppliersPayable'), value: lei(figures.totalFurnizori), colour: colours.warning },
    { label: t('profitMargin'), value: margin(figures, figures.marjaProfit), colour: goodAbove(profit) },
  ]);
  drawDividends(report);

  moveDown(pdf, 6);
  const made = `${t('generatedAt')}: ${momentIn(report.lang)}`;
  paragraph(pdf, `${made}  ·  ${t('source')}: ${imp.filename || 'SAF-T D.406'}`, {
    size: 7.5,
    colour: colours.gray400,
  });
}

/** What associates and debtors owe the company and are owed, when there is any of it. */
function drawDividends({ pdf, t, data, figures }: Report): void {
  const { sold457, sold461, sold542 } = figures;
  // The flags follow the order of the balances in the array; swapping either side would show the
  // wrong boxes.
  const [hasDividends, hasDebtors, hasAdvances] = [sold457, sold461, sold542].map(isOwed);
  if (!hasDividends && !hasDebtors && !hasAdvances) return;

  section(pdf, t('coverDividendeTitle'));
  // A year of 0, which files without a period have, falls through to the next choice like a
  // missing one.
  const rate = dividendTaxIn(data.imp.period_end_year || data.imp.period_start_year || currentYear());
  // The rate is in percent: 1,234.50 at a rate of 10 gives 123.45.
  const tax = round2((sold457 * rate) / 100);
  drawStatBoxes(pdf, [
    ...(hasDividends
      ? [
          { label: t('coverDividende'), value: lei(sold457), colour: colours.warning },
          { label: t('coverImpozitDividende')(String(rate)), value: lei(tax), colour: colours.danger },
        ]
      : []),
    ...(hasDebtors ? [{ label: t('coverDebitoriDiversi'), value: lei(sold461), colour: colours.teal }] : []),
    ...(hasAdvances
      ? [{ label: t('coverAvansuriTrezorerie'), value: lei(sold542), colour: colours.purple }]
      : []),
  ]);
  // The notes below speak of dividends, so debtors or advances alone end with their boxes.
  if (!hasDividends) return;
  const note = { face: 'Italic', size: 7.5, colour: colours.gray600, after: 1 } as const;
  paragraph(pdf, `• ${t('coverDividendeNote')}`, note);
  paragraph(pdf, `• ${t('coverImpozitDividendeNote')}`, note);
  if (!hasDebtors && !hasAdvances) return;
  // No more can be set off than the dividends owed, and a negative balance does not reduce the
  // other: with 1000, 300 and -50 it is 300.
  const most = Math.min(sold457, Math.max(0, sold461) + Math.max(0, sold542));
  paragraph(pdf, `• ${t('coverCompensareNote')(fmt(most))}`, { ...note, colour: colours.primary });
}

/**
 * A negative balance counts as nothing owed, and so does a positive one that isAmount turns down.
 */
const isOwed = (amount: number) => amount > 0 && isAmount(amount);

/** In percent, as the year's last day has it. */
function dividendTaxIn(year: number): number {
  // Where no rate is in force on that day, the first one listed is used, and 0 if the list is
  // empty.
  const { dividendTax } = legalLimits;
  return inForce(dividendTax, `${year}-12-31`) ?? dividendTax.since[0]?.[1] ?? 0;
}

/**
 * The time zone is fixed, so the hour does not depend on where the server runs. English uses the
 * British form, with the day before the month.
 */
function momentIn(lang: Report['lang']): string {
  return new Date().toLocaleString(lang === 'en' ? 'en-GB' : 'ro-RO', {
    timeZone: 'Europe/Bucharest',
    day: '2-digit',
    month: '2-digit',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });
}
