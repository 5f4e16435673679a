import type { ResultStatus, RiskLevel } from '../../../../contract/results.ts';

/** How a risk score is named and coloured wherever it stands; nothing for none. */
export function riskBand(
  score: number | null | undefined,
): { level: RiskLevel; status: ResultStatus } | null {
  if (score === null || score === undefined) return null;
  if (score >= 70) return { level: 'ridicat', status: 'eroare' };
  return score >= 40 ? { level: 'mediu', status: 'avertisment' } : { level: 'scăzut', status: 'ok' };
}
