import type { AltmanYear, BilantIndicators } from '../../../contract/bilant.ts';

/** Z' for private companies, per year; null without statements. */
export function calculateAltmanZScore(indicators: BilantIndicators[]): AltmanYear[] | null {
  return indicators.length > 0 ? indicators.map(scoreOf) : null;
}

function scoreOf(year: BilantIndicators): AltmanYear {
  const { an, activeImobilizate, activeCirculante, datorii, capitaluri } = year;
  const assets = activeImobilizate + activeCirculante;
  if (assets === 0) return { an, zScore: null, ...zones.none, x1: 0, x2: 0, x3: 0, x4: 0, x5: 0 };
  const x1 = (activeCirculante - datorii) / assets;
  // Retained earnings and operating profit, as near as these figures come to them.
  const x2 = (capitaluri - year.capitalSubscris) / assets;
  const x3 = (year.profitBrut - year.pierdereBruta) / assets;
  const x4 = datorii > 0 ? capitaluri / datorii : 10;
  const x5 = (year.cifraAfaceri ?? 0) / assets;
  const score = altmanScore([x1, x2, x3, x4, x5]);
  return {
    an,
    zScore: rounded(score, 2),
    ...altmanZone(score),
    x1: rounded(x1, 3),
    x2: rounded(x2, 3),
    x3: rounded(x3, 3),
    x4: rounded(x4, 3),
    x5: rounded(x5, 3),
  };
}

/** What each of the five ratios weighs in the score of a private company. */
export const altmanCoefficients = [0.717, 0.847, 3.107, 0.42, 0.998] as const;

export function altmanScore(ratios: readonly number[]): number {
  return altmanCoefficients.reduce((sum, weight, place) => sum + weight * (ratios[place] ?? 0), 0);
}

const zones = {
  safe: { zona: 'SIGURĂ', color: 'success' },
  grey: { zona: 'GRI', color: 'warning' },
  distress: { zona: 'PERICOL', color: 'danger' },
  none: { zona: 'N/A', color: 'gray' },
} as const;

/** Judged on the unrounded score. */
export function altmanZone(score: number) {
  // What binary fractions add to 2.9 is no better standing.
  const exact = rounded(score, 9);
  if (exact > 2.9) return zones.safe;
  return exact >= 1.23 ? zones.grey : zones.distress;
}

function rounded(value: number, decimals: number): number {
  return Math.round(value * 10 ** decimals) / 10 ** decimals + 0;
}
