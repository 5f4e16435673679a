/*
 * Turns the shared figures, and the Altman score if there is one, into pieces of advice and draws
 * them. The generators decide and draw nothing, so they can be run without a PDF; each piece is a
 * look, the key of a title and a finished body. The order of the yields is the order on the page.
 * Figures that cover a period are scaled by perYear where they are set against balances.
 */
import {
  drawAdvice,
  ensureSpace,
  fmt,
  fmtPct,
  heightOfAdvice,
  moveDown,
  pdfPalette as colours,
  section,
  subtitle,
} from '../../../../base/documents/pdf.ts';
import type { SaftAltman } from '../altmanScores.ts';
import type { Report } from '../report.ts';
import { percent, type ReportFigures } from '../reportFigures.ts';
import type { Texts } from '../texts/index.ts';

/** What the figures advise to do: on one page, be it the current one. */
export function drawRecommendations(report: Report, altman: SaftAltman | null): void {
  const { pdf, t, figures } = report;
  // Gathered in full before anything is drawn, because the height of all pieces must be known
  // first. Titles are translated here, whereas the bodies already hold their numbers.
  const advice = [...recommendations(t, figures, altman)].map(([look, title, body]) => ({
    ...looks[look],
    title: t(title),
    body,
  }));
  // Has to precede the heading, or the title could stay behind on a page that its advice no longer
  // fits.
  ensureSpace(pdf, 46 + heightOfAdvice(pdf, advice));
  section(pdf, t('sec9Title'));
  subtitle(pdf, t('sec9Sub'));
  moveDown(pdf, 4);
  for (const one of advice) drawAdvice(pdf, one);
}

/**
 * The keys are the looks that a Recommendation may name. The two in the warning colour differ by
 * their icon alone.
 */
const looks = {
  danger: { icon: '⚠', colour: colours.danger },
  low: { icon: '⚠', colour: colours.warning },
  attention: { icon: '!', colour: colours.warning },
  good: { icon: '✓', colour: colours.success },
  note: { icon: 'ℹ', colour: colours.primary },
};

/**
 * Keeps just the keys whose text is a plain string. Texts that are functions awaiting numbers are
 * ruled out, since a title is drawn with no arguments.
 */
type Title = { [Key in keyof Texts]: Texts[Key] extends string ? Key : never }[keyof Texts];
type Recommendation = [look: keyof typeof looks, title: Title, body: string];

/** Each question to the figures answers with one piece of advice at most. */
export function* recommendations(
  t: Report['t'],
  figures: ReportFigures,
  altman: SaftAltman | null,
): Generator<Recommendation> {
  const { perYear, ebit, ebitda, dobanzi } = figures;
  const { totalCashSI, totalCashSF, totalClienti, totalFurnizori, totalImprumuturi } = figures;
  const { totalVenituri, totalCifraAfaceri, totalCheltuieliSalarii, totalTaxeDePlata } = figures;
  const { obligatiiPeTL, disponibil, baniDeAdus, totalCreanteStat, totalAsociati } = figures;
  const { earnsForNobody } = figures;

  // Margins and losses say little of a company that is not there to earn; the questions on
  // salaries and falling cash are held back for the same reason.
  if (!earnsForNobody) yield* aboutEarnings(t, figures);

  // One of the three answers is given in every case. The middle one is for debts that are covered,
  // but mostly by what others still have to pay: 299 in cash against 1000 owed. With no debts and
  // no cash the answer is the good one.
  if (baniDeAdus > 0) {
    const body = t('recLiquidityDeficitText')(fmt(obligatiiPeTL), fmt(disponibil), fmt(baniDeAdus));
    yield ['danger', 'recLiquidityDeficit', body];
  } else if (totalCashSF < 0.3 * obligatiiPeTL) {
    yield ['attention', 'recLowCashReserve', t('recLowCashReserveText')(fmt(totalCashSF))];
  } else yield ['good', 'recGoodLiquidity', t('recGoodLiquidityText')];

  // The invoices of the month before would count as late beside the sales of a single one.
  const collection =
    totalCifraAfaceri > 0 && perYear <= 4 ? (totalClienti / (totalCifraAfaceri * perYear)) * 365 : 0;
  // Days of sales that customers have yet to pay. Owing 60 000 on 100 000 in a quarter is 60 000 /
  // 400 000 × 365, or 54.75, told as 55. Without turnover, or for periods shorter than a quarter,
  // it is 0 and no advice follows.
  const days = String(Math.round(collection));
  // Judged before rounding, so 90.3 days is over the limit though the text says 90.
  if (collection > 90) yield ['danger', 'recHighDSO', t('recHighDSOText')(days)];
  else if (collection > 45) yield ['attention', 'recMediumDSO', t('recMediumDSOText')(days)];

  // Both must hold: a debt more than twice what customers owe is no matter while cash can settle
  // it.
  if (totalFurnizori > 2 * totalClienti && totalFurnizori > totalCashSF) {
    const body = t('recHighSupplierDebtText')(fmt(totalFurnizori), fmt(totalClienti));
    yield ['attention', 'recHighSupplierDebt', body];
  }

  if (totalImprumuturi > 0 && totalVenituri > 0) {
    // Loans are a balance and revenue belongs to the period, so the latter is brought to a year
    // first: 101 against 100 in a quarter is 25.25 percent and not 101.
    const share = percent(totalImprumuturi, totalVenituri * perYear);
    if (share > 100) yield ['danger', 'recVeryHighDebt', t('recVeryHighDebtText')(fmt(totalImprumuturi))];
    else if (share > 50) yield ['attention', 'recHighDebt', t('recHighDebtText')(fmtPct(share))];
    // Without interest this divides by zero; the result goes unused, because the next condition
    // asks for interest above zero. An ebitda of 20 against interest of 11 gives 1.8, below the
    // limit of 2.
    const coverage = ebitda / dobanzi;
    if (dobanzi > 0 && ebitda > 0 && coverage < 2) {
      const body = t('recWeakInterestCoverageText')(coverage.toFixed(1).replace('.', ','));
      yield ['danger', 'recWeakInterestCoverage', body];
    }
  }

  // Not scaled, as expenses and revenue cover the same period.
  const salaries = totalVenituri > 0 ? percent(totalCheltuieliSalarii, totalVenituri) : 0;
  if (salaries > 50 && !earnsForNobody) {
    yield ['attention', 'recHighSalaryWeight', t('recHighSalaryWeightText')(fmtPct(salaries))];
  }
  // The first condition matters when cash is overdrawn: taxes of 0 would otherwise exceed it.
  if (totalTaxeDePlata > 0 && totalTaxeDePlata > totalCashSF) {
    const body = t('recUncoveredTaxesText')(fmt(totalTaxeDePlata), fmt(totalCashSF));
    yield ['danger', 'recUncoveredTaxes', body];
  }
  if (totalCreanteStat > 10_000) {
    yield ['note', 'recStateReceivablesHigh', t('recStateReceivablesHighText')(fmt(totalCreanteStat))];
  }

  if (altman?.zone.zona === 'PERICOL') {
    const score = fmt(altman.score);
    // Each phrase brings its own comma and space, which is why they are joined with nothing
    // between and the absent ones leave no trace.
    const factors = [
      altman.workingCapital < 0 ? t('negativeWorkingCapital') : '',
      altman.equity < 0 ? t('negativeEquity') : '',
      // One bad month is no risk of insolvency.
      ebit < 0 && perYear <= 4 ? t('operatingLoss') : '',
    ].join('');
    if (factors === '') yield ['note', 'recLowScore', t('recLowScoreText')(score)];
    // The last one ends the sentence.
    else {
      // "capital de lucru negativ, " becomes "capital de lucru negativ. ", so that the next
      // sentence can follow directly.
      const told = factors.replace(/, $/, '. ');
      yield ['danger', 'recInsolvencyRisk', t('recInsolvencyRiskText')(score, told)];
    }
  } else if (altman && altman.score < 2.9) {
    // Reached when the zone is not the dangerous one, so the limit of 2.9 is the upper edge of the
    // grey one. Without a score neither branch speaks.
    yield ['attention', 'recGreyZone', t('recGreyZoneText')(fmt(altman.score))];
  }

  // totalAsociati is positive when the company owes its associates; turned round, it is what they
  // owe the company. It must exceed both half the cash and 10 000, so small sums pass unmentioned.
  const withdrawn = -totalAsociati;
  if (withdrawn > 0.5 * totalCashSF && withdrawn > 10_000) {
    yield ['note', 'recAssociateBalances', t('recAssociateBalancesText')(fmt(withdrawn))];
  }
  // The opening cash must be above zero for a fall to have a percentage. From 2001 to 1000 is just
  // over half and is told; from 2000 to 1000 is not.
  if (totalCashSI > 0 && totalCashSF < 0.5 * totalCashSI && !earnsForNobody) {
    const fall = fmtPct(percent(totalCashSI - totalCashSF, totalCashSI));
    yield [
      'attention',
      'recTreasuryDrop',
      t('recTreasuryDropText')(fmt(totalCashSI), fmt(totalCashSF), fall),
    ];
  }
}

function* aboutEarnings(t: Report['t'], figures: ReportFigures): Generator<Recommendation> {
  const { totalVenituri, ebitda, marjaEbitda, perYear, profit, impozitProfit, impozitMicro } = figures;
  // A month may bear the tax of a quarter: a loss that comes of it says nothing of the firm.
  const isOfTax = perYear > 4 && profit < 0 && profit + impozitProfit + impozitMicro >= 0;
  // Silences the words about profit alone. The ebitda below has the tax added back, so it is
  // judged in any month.
  if (!isOfTax) yield* aboutProfit(t, figures);

  // A negative ebitda without revenue gets no advice here, since aboutProfit tells of the missing
  // revenue. An ebitda of exactly 0 gets none either.
  if (ebitda < 0 && totalVenituri > 0)
    yield ['danger', 'recNegativeEbitda', t('recNegativeEbitdaText')(fmt(ebitda))];
  else if (ebitda > 0 && marjaEbitda < 10) {
    yield ['attention', 'recLowEbitdaMargin', t('recLowEbitdaMarginText')(fmtPct(marjaEbitda))];
  }
}

function* aboutProfit(
  t: Report['t'],
  { profit, marjaProfit, totalVenituri }: ReportFigures,
): Generator<Recommendation> {
  const margin = fmtPct(marjaProfit);
  // Losses are dealt with first, so the margins below belong to a profit or to zero. The sign is
  // turned because the text speaks of a loss: -10 is told as 10.
  if (profit < 0 && totalVenituri <= 0) yield ['note', 'recNoRevenue', t('recNoRevenueText')(fmt(-profit))];
  else if (profit < 0) yield ['danger', 'recNetLoss', t('recNetLossText')(fmt(-profit))];
  else if (marjaProfit > 20) yield ['good', 'recExcellentProfit', t('recExcellentProfitText')(margin)];
  else if (marjaProfit >= 3) yield ['good', 'recAdequateProfit', t('recAdequateProfitText')(margin)];
  // A company that rests has no margin.
  else if (totalVenituri > 0) yield ['low', 'recLowMargin', t('recLowMarginText')(margin)];
}
