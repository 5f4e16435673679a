/*
 * Draws three chapters of the report: revenue, expenses with the result, and EBITDA. Totals come
 * ready from report.figures and the rows from report.data; little is computed here beyond
 * discounts, other revenue and shares. Each chapter opens its section, draws stat boxes, then
 * awaits its tables before it draws what follows, because all of it goes onto the one pdf in the
 * report. Where a table shows just its largest rows, tellRest adds the sum of the others, so that
 * a reader can still reach the total.
 */
import {
  drawBars,
  drawStatBoxes,
  fmt,
  fmtPct,
  paragraph,
  pdfPalette as colours,
} from '../../../../base/documents/pdf.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import {
  accountTable,
  caption,
  drawAccountBars,
  goodAbove,
  lei,
  margin,
  openSection,
  table,
  type Report,
} from '../report.ts';
import { isAmount, percent } from '../reportFigures.ts';
import { getExpenseLabel } from '../texts/index.ts';

/* What the period brought in and what it cost. */

export async function drawTurnover(report: Report): Promise<void> {
  const { pdf, t, data, figures } = report;
  const { totalCifraAfaceri, totalVenituri } = figures;
  // Discounts keep their ledger sign, so a granted discount of 2,066.59 is -2066.59 here. The sum
  // is rounded because adding decimals leaves tiny remainders.
  const reduceri709 = round2(
    data.venituri.reduce((sum, one) => sum + (one.account_id.startsWith('709') ? one.sold : 0), 0),
  );
  const hasDiscounts = isAmount(reduceri709);
  // Subtracting the negative discounts adds them back. With revenues of 97,943.41, turnover of
  // 100,000 and discounts of -2,066.59, other revenues come to 10.
  const alteVenituriTotal = round2(totalVenituri - totalCifraAfaceri - reduceri709);

  openSection(report, t('sec1Title'), t('sec1Sub'), data.cifraAfaceri.length);
  drawStatBoxes(pdf, [
    { label: t('turnover'), value: lei(totalCifraAfaceri), colour: colours.primary },
    ...(hasDiscounts
      ? [{ label: t('discountsGranted'), value: lei(reduceri709), colour: colours.danger }]
      : []),
    { label: t('otherRevenues'), value: lei(alteVenituriTotal), colour: colours.primarySoft },
    { label: t('totalRevenues'), value: lei(totalVenituri), colour: colours.success },
  ]);

  if (data.cifraAfaceri.length > 0) {
    caption(report, t('revenueAccountsDetail'), data.cifraAfaceri.length);
    await accountTable(report, 'valueRON', data.cifraAfaceri, [t('totalTurnover'), totalCifraAfaceri]);
    drawAccountBars(
      report,
      t('revenueAccountsDetail'),
      data.cifraAfaceri.filter(({ sold }) => isAmount(sold)),
    );
  }
  // The three rows lead from turnover to the total: 100,000 - 2,066.59 + 10 = 97,943.41. Without
  // discounts the boxes above already show that sum. The 3 given to caption is the number of rows
  // and changes with them.
  if (hasDiscounts) {
    caption(report, t('revenueReconciliation'), 3);
    await table(
      report,
      [
        [t('element'), 0.7],
        [t('valueRON'), 0.3, 'right'],
      ],
      [
        [t('turnoverAccounts'), fmt(totalCifraAfaceri)],
        [t('discountsGrantedFull'), fmt(reduceri709)],
        [t('otherRevenues'), fmt(alteVenituriTotal)],
      ],
      [t('totalRevenuesClass7Full'), fmt(totalVenituri)],
    );
  }
  // The prefix 70 leaves out turnover and the 709 discounts alike, as both are told above.
  // Accounts without an amount go before the cut, so they take none of the fifteen places. Nothing
  // is sorted here: the first fifteen are the largest only if data.venituri comes in that order.
  const others = data.venituri.filter(
    ({ account_id, sold }) => !account_id.startsWith('70') && isAmount(sold),
  );
  if (others.length > 0) {
    caption(report, t('otherRevenuesDetail'), Math.min(15, others.length));
    await accountTable(report, 'valueRON', others.slice(0, 15));
    tellRest(report, others.slice(15));
  }
}

/** What a table of the largest amounts has no row for. */
function tellRest({ pdf, t }: Report, rest: { sold: number }[]): void {
  if (rest.length === 0) return;
  const text = t('othersLeftOut')(fmt(sumOf(rest, 'sold')));
  paragraph(pdf, text, { size: 7, colour: colours.gray600, after: 3 });
}

export async function drawProfitAndLoss(report: Report): Promise<void> {
  const { pdf, t, lang, data, figures } = report;
  const { profit, totalCheltuieli, totalCifraAfaceri } = figures;
  const { cheltuieliGrupate } = data;
  openSection(report, t('sec2Title'), t('sec2Sub'), cheltuieliGrupate.length);
  drawStatBoxes(pdf, [
    { label: t('totalRevenuesClass7'), value: lei(figures.totalVenituri), colour: colours.success },
    { label: t('totalExpensesClass6'), value: lei(totalCheltuieli), colour: colours.danger },
    {
      label: t(profit >= 0 ? 'netProfit' : 'netLoss'),
      value: lei(Math.abs(profit)),
      colour: goodAbove(profit),
    },
    { label: t('profitMargin'), value: margin(figures, figures.marjaProfit), colour: goodAbove(profit) },
  ]);
  // Without expenses the boxes still stand, but there is nothing to divide into groups.
  if (cheltuieliGrupate.length === 0) return;

  caption(report, t('expenseStructure'), cheltuieliGrupate.length);
  // Discounts received lower the total: without them the rows would not lead to it.
  const isShown = ({ grupa }: { grupa: string }, place: number) => place < 20 || grupa === '609';
  const shown = cheltuieliGrupate.filter(isShown);
  // A share needs a positive whole; otherwise null goes to fmtPct in place of a division by zero.
  // An expense of 95,000 is about 95.2% of expenses of 99,800, and 95% of a turnover of 100,000.
  const shareOf = (sold: number, whole: number) => fmtPct(whole > 0 ? percent(sold, whole) : null);
  await table(
    report,
    [
      [t('group'), 0.08],
      [t('expenseCategory'), 0.39],
      [t('valueRON'), 0.22, 'right'],
      [t('pctOfTotal'), 0.15, 'right'],
      [t('pctOfRevenue'), 0.16, 'right'],
    ],
    shown.map(({ grupa, sold }) => [
      `${grupa}x`,
      getExpenseLabel(lang, grupa),
      fmt(sold),
      shareOf(sold, totalCheltuieli),
      shareOf(sold, totalCifraAfaceri),
    ]),
    ['', t('totalExpenses'), fmt(totalCheltuieli), '100%', shareOf(totalCheltuieli, totalCifraAfaceri)],
  );
  // The same test, turned round over the same full list, puts each group either in the table or in
  // this sum. Filtering a shortened list would shift the places and count groups twice or not at
  // all.
  tellRest(
    report,
    cheltuieliGrupate.filter((group, place) => !isShown(group, place)),
  );
  // A group without a name of its own comes back as "Cont 629x" and is cut to "629x" for the bar.
  // Lengths take the absolute value, while the text keeps the sign: -500 draws a bar of 500 marked
  // -500,00.
  const bars = cheltuieliGrupate.slice(0, 8).map(({ grupa, sold }) => {
    const label = getExpenseLabel(lang, grupa);
    return {
      label: label.endsWith(`${grupa}x`) ? `${grupa}x` : label,
      value: Math.abs(sold),
      text: fmt(sold),
    };
  });
  drawBars(pdf, bars, colours.danger, 160, t('expenseStructure'));
}

export async function drawEbitda(report: Report): Promise<void> {
  const { pdf, t, figures } = report;
  const { profit, ebitda, ebit, totalVenituri, totalCheltuieli } = figures;
  const { amortizare, provizioane, dobanzi, impozitProfit, impozitMicro } = figures;
  openSection(report, t('sec8Title'), t('sec8Sub'), 10);
  // The capitals of the shared label are lowered after the first letter: PROFIT NET becomes Profit
  // net. This box keeps that label for a loss too, so its value carries the minus.
  const netProfit = t('netProfit');
  drawStatBoxes(pdf, [
    { label: 'EBITDA', value: lei(ebitda), colour: goodAbove(ebitda) },
    { label: 'EBIT', value: lei(ebit), colour: goodAbove(ebit) },
    {
      label: netProfit.slice(0, 1) + netProfit.slice(1).toLowerCase(),
      value: lei(profit),
      colour: goodAbove(profit),
    },
    { label: 'Marja EBITDA', value: margin(figures, figures.marjaEbitda), colour: goodAbove(ebitda) },
  ]);
  caption(report, t('ebitdaDecomposition'), 10);
  // The rows are a sum read downwards: -1,856.59 + 4,000 depreciation + 700 interest gives an
  // EBITDA of 2,843.41. The blank row counts among the 10 given to openSection and caption.
  await table(
    report,
    [
      [t('element'), 0.55],
      [t('valueRON'), 0.3, 'right'],
      [t('obs'), 0.15],
    ],
    [
      [t('totalRevenuesClass7Full'), fmt(totalVenituri)],
      [t('totalExpensesClass6Full'), fmt(totalCheltuieli)],
      [t('profitLossResult'), fmt(profit), t(profit >= 0 ? 'profitLbl' : 'lossLbl')],
      [],
      [t('depreciationProvisions'), fmt(amortizare)],
      [t('financialProvisions'), fmt(provizioane)],
      [t('interestExpenses'), fmt(dobanzi)],
      [t('incomeTax'), fmt(impozitProfit)],
      [t('microTax'), fmt(impozitMicro)],
      [t('ebitdaResult'), fmt(ebitda), t(ebitda >= 0 ? 'positive' : 'negative')],
    ],
    [t('ebitdaFinal'), fmt(ebitda)],
  );
  // EBITDA joins after the filter, so a negative one still gets a bar and a zero one does not.
  const bars = [
    { label: t('totalRevenuesLbl'), value: totalVenituri },
    { label: t('totalExpensesLbl'), value: totalCheltuieli },
    { label: t('depreciationLbl'), value: amortizare },
    { label: t('interestLbl'), value: dobanzi },
    { label: t('incomeTaxLbl'), value: impozitProfit },
    { label: t('microTaxLbl'), value: impozitMicro },
  ]
    .filter(({ value }) => value > 0)
    .concat(ebitda === 0 ? [] : [{ label: 'EBITDA', value: ebitda }]);
  drawBars(
    pdf,
    bars.map(({ label, value }) => ({ label, value: Math.abs(value), text: fmt(value) })),
    colours.primary,
    160,
    t('ebitdaDecomposition'),
  );
}
