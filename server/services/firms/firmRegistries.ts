import type { AnafEntry } from '../../../contract/anaf.ts';
import { cuiCanonic, isValidRoCui } from '../../../contract/companyCodes.ts';
import type { OnrcBatchEntry } from '../../../contract/tradeRegister.ts';
import { romanianDate } from '../../utils/clock.ts';
import { standingsOf } from '../monitoring/standing.ts';
import { answersOfToday } from '../registries/answersOfToday.ts';
import { verifyCuiBatch } from '../registries/onrcDb.ts';

/** What a registry says today of a user's firms. */
export interface Registry<Entry> {
  /** Null for a firm that it doesn't know, nothing for one of which it has not answered. */
  entryOf: (cui: string) => Entry | null | undefined;
  /** Its name, if it was silent about some of them. */
  silent: string[];
}

export function taxAuthorityOn(codes: string[]): Promise<Registry<AnafEntry>> {
  return registryOn('ANAF', askTaxAuthority, codes);
}

export function tradeRegisterOn(codes: string[]): Promise<Registry<OnrcBatchEntry>> {
  return registryOn('Registrul comerțului', askTradeRegister, codes);
}

const askTaxAuthority = answersOfToday<AnafEntry | null>(async (codes) => {
  const { entryOf } = await standingsOf(codes, 'Firme ANAF', { forPage: true });
  const last_check = romanianDate();
  const answers = new Map<string, AnafEntry | null>();
  for (const cui of codes) {
    // Nothing of an earlier day stands for today.
    const entry = entryOf({ cui, last_check });
    if (entry !== undefined) answers.set(cui, entry);
  }
  return answers;
});

const askTradeRegister = answersOfToday<OnrcBatchEntry | null>(async (codes) => {
  const entries = await verifyCuiBatch(codes);
  return new Map(entries.map((entry) => [entry.cui, entry.found ? entry : null]));
});

async function registryOn<Entry>(
  name: string,
  ask: ReturnType<typeof answersOfToday<Entry | null>>,
  codes: string[],
): Promise<Registry<Entry>> {
  // One that is no company's code could make a registry refuse the others too.
  const { answers, unanswered } = await ask(codes.map(cuiCanonic).filter(isValidRoCui));
  return {
    entryOf: (written) => {
      const cui = cuiCanonic(written);
      return isValidRoCui(cui) ? answers.get(cui) : null;
    },
    silent: unanswered.length > 0 ? [name] : [],
  };
}
