import type { AltmanYear } from '../../../../contract/bilant.ts';
import { digitsOfCode } from '../../../../contract/companyCodes.ts';
import { noteFailure } from '../../../base/outside/outsideService.ts';
import { awayFromPlaces } from '../../../base/work/places.ts';
import { settings } from '../../../config/settings.ts';
import { currentYear } from '../../../utils/clock.ts';
import { round2 } from '../../../utils/money.ts';
import { altmanScore, altmanZone } from '../../registries/altmanScore.ts';
import { calculateAltmanZScore, extractIndicators, getBilantMultiYear } from '../../registries/bilantApi.ts';
import type { SaftReportData } from './reportData.ts';
import type { ReportFigures } from './reportFigures.ts';
import type { Texts } from './texts/index.ts';

/** How far the company is from insolvency, by its own balances. */
export type SaftAltman = NonNullable<ReturnType<typeof saftAltman>>;

/**
 * Null for a company without assets or without sales, which the model was not made for. It judges years: what a month or a quarter earned is scaled to one,
 * or every company would look close to insolvency.
 */
export function saftAltman({ balantaAltman }: Pick<SaftReportData, 'balantaAltman'>, figures: ReportFigures) {
  const { active_imobilizate, stocuri, creante, trezorerie, datorii_lt, datorii_curente } = balantaAltman;
  const { capitaluri_proprii: equity, capital_social } = balantaAltman;
  const currentAssets = stocuri + creante + trezorerie;
  const totalAssets = round2(active_imobilizate + currentAssets);
  if (totalAssets <= 0 || figures.totalCifraAfaceri <= 0) return null;
  const totalDebts = round2(datorii_lt + datorii_curente);
  const workingCapital = round2(currentAssets - datorii_curente);
  const parts = [
    { numerator: workingCapital, denominator: totalAssets },
    { numerator: round2(equity - capital_social), denominator: totalAssets },
    { numerator: round2(figures.ebit * figures.perYear), denominator: totalAssets },
    { numerator: equity, denominator: totalDebts },
    { numerator: round2(figures.totalCifraAfaceri * figures.perYear), denominator: totalAssets },
  ].map((part) => ({ ...part, ratio: part.denominator > 0 ? part.numerator / part.denominator : 10 }));
  const score = altmanScore(parts.map(({ ratio }) => ratio));
  return { parts, score, zone: altmanZone(score), totalAssets, totalDebts, equity, workingCapital };
}

export interface FiledScores {
  years: AltmanYear[];
  /** Years of which nothing is known, because the service did not answer. */
  unanswered: number[];
}

/** The scores of the statements that the company has filed in the last five years. */
export async function filedScores(cui: string | null): Promise<FiledScores> {
  const code = digitsOfCode(cui);
  if (code === '' || settings.outside.anaf === '') return { years: [], unanswered: [] };
  const last = currentYear();
  try {
    const { years, aniFaraRaspuns } = await awayFromPlaces(() => getBilantMultiYear(code, last - 4, last));
    return {
      years: calculateAltmanZScore(years.map(extractIndicators)) ?? [],
      unanswered: aniFaraRaspuns,
    };
  } catch (error) {
    noteFailure('[Raport] Scorul bilanțurilor depuse:', error);
    return { years: [], unanswered: [last - 4, last - 3, last - 2, last - 1, last] };
  }
}

export const zoneTexts = {
  SIGURĂ: 'zoneSafe',
  GRI: 'zoneGrey',
  PERICOL: 'zoneDanger',
  'N/A': 'zoneDanger',
} as const satisfies Record<AltmanYear['zona'], keyof Texts>;
