import { isDatabaseFailure, messageOf, toldMessage } from '../../utils/errors.ts';
import { report } from './report.ts';
import { rulesOf } from './rules/rule.ts';
import type { Run } from './run.ts';
import { markup } from './texts.ts';

export const isolatedCheckRules = rulesOf({
  'VRF-ERR': {
    finds: 'Verificări care nu s-au putut face din cauza unei erori.',
    ofRegistry: true,
    needs: 'header',
    category: 'Verificări neefectuate',
    status: 'avertisment',
  },
});

/** A check whose failure costs only its own results. */
export interface Isolated {
  /** What its failure stands behind in the log. */
  tag: string;
  /** What it looks at, for those who read that nobody did. */
  about: string;
}

/**
 * A failure takes nothing from the other checks, but nobody may take silence for an all-clear. Without the database no
 * other check can be trusted either, and the run ends.
 */
export async function askAlone<T>(
  run: Run,
  { tag, about }: Isolated,
  check: (run: Run) => Promise<T>,
): Promise<T | undefined> {
  try {
    return await check(run);
  } catch (error) {
    console.error(tag, messageOf(error));
    if (isDatabaseFailure(error)) throw error;
    report(run, isolatedCheckRules['VRF-ERR'], {
      findings: {
        title: `Verificare neefectuată: ${about}`,
        details:
          'Verificarea nu s-a putut face până la capăt, iar lipsa rezultatelor ei nu înseamnă că totul este în regulă. ' +
          markup`Apăsați „Re-verificare” pentru a o relua. Cauza: ${toldMessage(error)}`,
      },
    });
    return undefined;
  }
}
