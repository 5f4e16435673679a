import { counted } from '../../../contract/counts.ts';
import type { MoDayCheck } from '../../../contract/gazette.ts';
import { runInBackground } from '../../base/work/background.ts';
import { toldMessage } from '../../utils/errors.ts';
import { runMoCheck, type MoRun } from './moMonitor.ts';

/** The check of a day that each user has started last. */
const checks = new Map<number, MoDayCheck>();

/**
 * Goes on for minutes after the answer; `dayCheckOf` tells how far it is. The day is read again, so that firms which are
 * watched only since are found in it too.
 */
export function startDayCheck(userId: number, date: string, limit: number): void {
  const check: MoDayCheck = { running: true, outcome: null };
  checks.set(userId, check);
  runInBackground('MO run', async () => {
    try {
      const run = await runMoCheck(date, { limit, force: true });
      console.log('[MO run]', JSON.stringify(run));
      check.outcome = outcomeOf(run);
    } catch (error) {
      check.outcome = `Ziua nu a putut fi verificată. ${toldMessage(error)}`;
      throw error;
    } finally {
      check.running = false;
    }
  });
}

/** Null for whom this server has started none. */
export function dayCheckOf(userId: number): MoDayCheck | null {
  return checks.get(userId) ?? null;
}

function outcomeOf({ numere, numere_fara_raspuns: unread = [] }: MoRun): string {
  if (unread.length > 0) {
    const verb = unread.length === 1 ? 'Nu a putut fi citit numărul' : 'Nu au putut fi citite numerele';
    return `Ziua nu a fost verificată întreagă. ${verb} ${unread.join(', ')}. Încearcă din nou mai târziu.`;
  }
  if (numere === 0) return 'În această zi nu s-a găsit niciun număr al Părții a IV-a.';
  return `Verificare finalizată: ${counted(numere, 'număr citit', 'numere citite')}.`;
}
