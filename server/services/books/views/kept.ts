import { singleRuns } from '../../../base/work/singleRuns.ts';
import { getDatabase } from '../../../config/database.ts';
import { keptAnswers } from '../../../utils/keptAnswers.ts';
import { isStored } from '../record.ts';

/**
 * What takes a whole import to work out and is asked for with every page of a list. A stored import stays as it
 * is, so the latest answers are kept; one under way is read anew. Whoever asks meanwhile gets the same answer.
 *
 *   const paymentIds = keptOfImports(50, (importId, kind: PaymentKind) => …);
 *   await paymentIds(importId, 'plati');
 */
export function keptOfImports<Asked extends string[], Answer>(
  most: number,
  workOut: (importId: number, ...asked: Asked) => Promise<Answer>,
): (importId: number, ...asked: Asked) => Promise<Answer> {
  const answers = keptAnswers<Answer>({ minutes: 30, most });
  const runs = singleRuns<Answer>();
  return async (importId, ...asked) => {
    const key = JSON.stringify([importId, ...asked]);
    const ask = () => runs.run(key, () => workOut(importId, ...asked));
    const stored = await getDatabase().get(`SELECT id FROM imports WHERE id = ? AND ${isStored}`, [importId]);
    return stored ? answers.get(key, ask) : ask();
  };
}
