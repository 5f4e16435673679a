/*
 * Turns counted results into a score and a level. Errors and warnings weigh by their share of all
 * results, so a larger file doesn't score worse for its size alone, while grave errors add points
 * by their number.
 */
import type { RiskLevel } from '../../../contract/results.ts';
import { resultsAmong, type CountedKind } from './resultCounts.ts';
import { isHighRisk } from './rules/categories.ts';

/** 60 points for the share of errors, 25 for that of warnings, up to 15 for errors of the gravest kinds. */
export function riskOf(kinds: CountedKind[]): { score: number | null; level: RiskLevel | null } {
  const total = resultsAmong(kinds, () => true);
  // No results means no verdict: null keeps that apart from a score of 0, and avoids a division by
  // zero below.
  if (total === 0) return { score: null, level: null };
  const errors = resultsAmong(kinds, ({ status }) => status === 'eroare');
  const warnings = resultsAmong(kinds, ({ status }) => status === 'avertisment');
  const grave = resultsAmong(kinds, ({ status, categorie }) => status === 'eroare' && isHighRisk(categorie));
  // With 10 results, of which 2 are errors and 4 warnings, this gives (120 + 100) / 10 = 22.
  const shares = (60 * errors + 25 * warnings) / total;
  // Grave errors count twice: in the share above and here with 3 points each, up to 15 from the
  // fifth on. One grave error lifts a share of 22 to 25.
  const score = Math.min(Math.round(shares + Math.min(3 * grave, 15)), 100);
  return { score, level: riskLevel(score) };
}

export function riskLevel(score: number): RiskLevel {
  // Both bounds belong to the higher level: 70 is already 'ridicat' and 40 is 'mediu', while 39 is
  // 'scăzut'.
  return score >= 70 ? 'ridicat' : score >= 40 ? 'mediu' : 'scăzut';
}
