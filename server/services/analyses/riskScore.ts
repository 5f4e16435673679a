/*
 * Gives an import's risk score together with counts of its check results, overall and by category.
 * A score not yet stored is worked out from those results and saved on the way, so this read may
 * also write.
 */
import type { RiskScore } from '../../../contract/analyses/findings.ts';
import { getDatabase } from '../../config/database.ts';
import { wholeImport } from '../books/record.ts';
import { countedKinds, resultsAmong, type CountedKind } from '../corelatii/resultCounts.ts';
import { riskOf } from '../corelatii/riskScore.ts';

/** How risky an import looks by its check results. Every run of the checks stores the score; older ones did not. */
export async function calculateRiskScore(importId: number): Promise<RiskScore> {
  const { risk_score, risk_level } = await wholeImport(importId, { checked: true, needs: 'books' });
  const kinds = await countedKinds(importId);
  const { score, level } = risk_score === null ? riskOf(kinds) : { score: risk_score, level: risk_level };
  // A null score from riskOf is not stored, so the next call works it out again; the caller gets 0
  // and necunoscut meanwhile.
  if (risk_score === null && score !== null) {
    await getDatabase().run('UPDATE imports SET risk_score = ?, risk_level = ? WHERE id = ?', [
      score,
      level,
      importId,
    ]);
  }
  const { total, erori, avertismente, ok } = countsOf(kinds);
  return {
    score: score ?? 0,
    level: level ?? 'necunoscut',
    total_verificari: total,
    erori,
    avertismente,
    ok,
    categorii: Object.fromEntries(
      [...new Set(kinds.map(({ categorie }) => categorie))].map((categorie) => {
        const { total, erori, avertismente } = countsOf(kinds.filter((kind) => kind.categorie === categorie));
        // Informational results count as ok here: of 10 with 1 error, 2 warnings and 3
        // informational, ok is 7. The overall ok counts that status alone.
        return [categorie, { erori, avertismente, ok: total - erori - avertismente }];
      }),
    ),
  };
}

/**
 * total takes in all statuses, even one that has no count of its own below.
 */
export function countsOf(kinds: CountedKind[]) {
  const having = (wanted: string) => resultsAmong(kinds, ({ status }) => status === wanted);
  return {
    total: resultsAmong(kinds, () => true),
    erori: having('eroare'),
    avertismente: having('avertisment'),
    informari: having('info'),
    ok: having('ok'),
  };
}
