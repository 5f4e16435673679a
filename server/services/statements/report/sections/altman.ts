/*
 * Draws the Altman Z' score twice over: once from the imported books, with the balance behind it,
 * and once from the scores of filed years. Both ways write to the PDF from top to bottom, so the
 * order of the calls is the order on the page. They share the formula, the coefficients, the
 * colours of the zones and the legend, and go by position: the first ratio belongs to the first
 * coefficient and the first description. The scores arrive ready made; what is worked out here is
 * each ratio's contribution, the remainder of the balance and the text of the numbers.
 */
import type { AltmanYear } from '../../../../../contract/bilant.ts';
import {
  drawStatBoxes,
  fmt,
  moveDown,
  paragraph,
  pdfPalette as colours,
  type TableCell,
} from '../../../../base/documents/pdf.ts';
import { round2 } from '../../../../utils/money.ts';
import { altmanCoefficients } from '../../../registries/altmanScore.ts';
import { monthsOf } from '../../../books/index.ts';
import { zoneTexts, type FiledScores, type SaftAltman } from '../altmanScores.ts';
import { caption, goodAbove, lei, openSection, table, type Report } from '../report.ts';
import { isAmount } from '../reportFigures.ts';

export async function drawSaftAltman(report: Report, altman: SaftAltman): Promise<void> {
  const { pdf, t, data, figures } = report;
  const { balantaAltman: balance } = data;
  const { parts, score, zone, totalAssets, totalDebts, equity } = altman;
  // Looked up once, since the box at the top and the last row of the table must name the same
  // zone.
  const zoneText = t(zoneTexts[zone.zona]);
  // With the formula between.
  openSection(report, t('sec81Title'), t('sec81Sub'), 6);
  drawStatBoxes(pdf, [
    { label: "Z' Score", value: `${fmt(score)} — ${zoneText}`, colour: zoneColours[zone.color] },
    { label: t('totalAssets'), value: lei(totalAssets), colour: colours.primary },
    { label: t('equity'), value: lei(equity), colour: goodAbove(equity) },
    { label: t('totalDebts'), value: lei(totalDebts), colour: colours.gray600 },
  ]);
  drawFormula(report);
  // A full year needs no word about scaling, and without months there is no period to name. For
  // other periods the reader is told the factor, cut to two places: 1.7142 is shown as 1.71.
  const months = monthsOf(data.imp).length;
  if (months !== 0 && months !== 12) {
    const factor = String(Math.round(figures.perYear * 100) / 100);
    const text = t('altmanYearly')(String(months), factor);
    paragraph(pdf, text, { size: 7.5, colour: colours.gray600, after: 5 });
  }
  // Stands in the order of `parts`, whose place picks the description. The fallback to the first
  // key satisfies the type of an indexed read and is not reached while there are no more than five
  // parts.
  const ratios = ['x1Desc', 'x2Desc', 'x3Desc', 'x4Desc', 'x5Desc'] as const;
  await table(
    report,
    [
      [t('variable'), 0.06, 'center'],
      [t('descriptionLbl'), undefined],
      [t('numerator'), 0.15, 'right'],
      [t('denominator'), 0.15, 'right'],
      [t('value'), 0.11, 'right'],
      [t('coefficient'), 0.09, 'right'],
      [t('contribution'), 0.13, 'right'],
    ],
    parts.map(({ numerator, denominator, ratio }, place) => [
      `X${place + 1}`,
      t(ratios[place] ?? 'x1Desc'),
      fmt(numerator),
      fmt(denominator),
      ...weighted(place, ratio),
    ]),
    ["Z'", t('altmanFinalScore'), '', '', fmt(score), '', zoneText],
  );

  // The 12 is the number of rows in the table below, the blank one included, so a row added there
  // belongs in this count too.
  caption(report, t('balanceSheetStructure'), 12);
  await table(
    report,
    [
      [t('balanceSheetElement'), 0.7],
      [t('valueRON'), 0.3, 'right'],
    ],
    [
      [t('fixedAssets'), fmt(balance.active_imobilizate)],
      [t('inventories'), fmt(balance.stocuri)],
      [t('receivables'), fmt(balance.creante)],
      [t('treasury'), fmt(balance.trezorerie)],
      [t('totalAssetsEquals'), fmt(totalAssets)],
      [],
      [t('equityNoLT'), fmt(equity)],
      [t('shareCapital'), fmt(balance.capital_social)],
      [t('retainedEarnings'), fmt(balance.rezultat_reportat)],
      [t('longTermDebts'), fmt(balance.datorii_lt)],
      [t('currentDebts'), fmt(balance.datorii_curente)],
      [t('totalLiabilities'), fmt(equity + totalDebts)],
    ],
  );
  // What neither equity nor debts explain: assets of 1000 with equity of 600 and debts of 350
  // leave 50. It may fall on either side, so the note shows it without its sign, and a difference
  // of a cent or less is passed over.
  const others = round2(totalAssets - equity - totalDebts);
  if (isAmount(others)) {
    paragraph(pdf, t('altmanOthers')(fmt(Math.abs(others))), { size: 7, colour: colours.gray600, after: 3 });
  }
  drawLegend(report, 'altmanSourceSaft');
}

export async function drawFiledAltman(report: Report, { years, unanswered }: FiledScores): Promise<void> {
  const { pdf, t } = report;
  // Years that got no answer are worth a heading even when no score came back; with neither, the
  // report shows nothing of this part.
  if (years.length === 0 && unanswered.length === 0) return;
  // With the boxes between.
  caption(report, t('altmanFromAnaf'), years.length + 3);
  if (unanswered.length > 0) {
    const text = t('altmanUnanswered')(unanswered.join(', '));
    paragraph(pdf, `⚠ ${text}`, { size: 7.5, colour: colours.warning, after: 4 });
  }
  // Stops after the warning: boxes, table and legend need at least one year.
  if (years.length === 0) return;

  // A year can be present without a score, and each caller picks what stands in its place.
  const scoreOf = ({ zScore }: AltmanYear, missing: string) => (zScore === null ? missing : fmt(zScore));
  // Boxes go to the first four years of the list at most, while the table below has a row for
  // every year.
  drawStatBoxes(
    pdf,
    years.slice(0, 4).map((year) => ({
      label: `Z' ${year.an}`,
      value: year.zScore === null ? 'N/A' : `${scoreOf(year, '')} — ${t(zoneTexts[year.zona])}`,
      colour: zoneColours[year.color],
    })),
  );
  // A year without a score gets dashes for its ratios as well, whatever numbers they hold, so that
  // they are not read as results.
  await table(
    report,
    [
      [t('year'), 0.09, 'center'],
      ["Z'", 0.1, 'right'],
      [t('zone'), undefined, 'center'],
      ...[1, 2, 3, 4, 5].map((ratio): [string, number, 'right'] => [`X${ratio}`, 0.13, 'right']),
    ],
    years.map((year) => [
      String(year.an),
      scoreOf(year, '-'),
      year.zScore === null ? '-' : t(zoneTexts[year.zona]),
      ...ratiosOf(year).map((ratio) => (year.zScore === null ? '-' : decimals(ratio, 3))),
    ]),
  );

  // The detail explains the last year of the list, and is left out when that one has no score,
  // even if an earlier year has.
  const last = years.at(-1);
  if (last && last.zScore !== null) {
    caption(report, t('altmanCalcDetail')(String(last.an)), 7);
    drawFormula(report);
    const ratios = ['x1Desc', 'x2Desc', 'x3Desc', 'x4DescFull', 'x5Desc'] as const;
    await table(
      report,
      [
        [t('altmanVariable'), 0.1, 'center'],
        [t('altmanDesc'), undefined],
        [t('altmanValue'), 0.15, 'right'],
        [t('altmanCoefficient'), 0.15, 'right'],
        [t('altmanContrib'), 0.15, 'right'],
      ],
      ratiosOf(last).map((ratio, place) => [
        `X${place + 1}`,
        t(ratios[place] ?? 'x1Desc'),
        ...weighted(place, ratio),
      ]),
      ["Z'", t('altmanFinalZ'), scoreOf(last, '-'), '', t(zoneTexts[last.zona])],
    );
  }
  drawLegend(report, 'altmanSourceAnaf');
}

/**
 * The Record type demands an entry for each colour a year can have, so a new one fails to compile
 * until it is mapped.
 */
const zoneColours: Record<AltmanYear['color'], string> = {
  success: colours.success,
  warning: colours.warning,
  danger: colours.danger,
  gray: colours.gray500,
};

/**
 * The order must stay that of altmanCoefficients, because weighted finds the coefficient by place
 * alone.
 */
const ratiosOf = ({ x1, x2, x3, x4, x5 }: AltmanYear) => [x1, x2, x3, x4, x5];

/** A ratio, its coefficient and what the two come to. */
function weighted(place: number, ratio: number): TableCell[] {
  // The contribution comes from the unrounded ratio, so it can differ in the last digit from the
  // product of the two printed numbers. A ratio of 0.25 with a coefficient of 0.8 prints as
  // 0,2500, 0,800 and 0,2000.
  const coefficient = altmanCoefficients[place] ?? 0;
  return [decimals(ratio, 4), decimals(coefficient, 3), decimals(coefficient * ratio, 4)];
}

/**
 * The point that toFixed writes becomes a decimal comma; thousands are not grouped, so 1234.5 with
 * two places reads 1234,50.
 */
const decimals = (value: number, places: number) => value.toFixed(places).replace('.', ',');

function drawFormula({ pdf }: Report): void {
  // Built from the same coefficients as the contributions, so the printed formula cannot drift
  // from the table beneath it.
  const terms = altmanCoefficients.map((weight, place) => `${decimals(weight, 3)} × X${place + 1}`);
  paragraph(pdf, `Formula: Z' = ${terms.join(' + ')}`, { size: 7.5, colour: colours.gray600, after: 5 });
}

/**
 * The two allowed keys are the two origins of a score; the rest of the legend is common to both.
 */
function drawLegend({ pdf, t }: Report, source: 'altmanSourceSaft' | 'altmanSourceAnaf'): void {
  const small = { size: 6.5, colour: colours.gray400, after: 1 };
  paragraph(pdf, t('altmanLegend'), small);
  paragraph(pdf, t(source), small);
  moveDown(pdf, 6);
}
