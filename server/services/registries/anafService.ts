import type { AnafAnswer } from '../../../contract/anaf.ts';
import { acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import { outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { slicesOf } from '../../utils/lists.ts';
import { recordOf } from '../../utils/records.ts';

/** The most codes that the service takes in one call. */
export const BATCH_SIZE = 100;

const vatPayers = outsideService({
  name: 'ANAF',
  address: () => settings.outside.anaf,
  timeout: 15_000,
  // It answers one call a second.
  pace: 1100,
});

/** What the service says now of these codes as of a date ("YYYY-MM-DD"); a failure is never made up for. */
export async function queryAnafRaw(
  cuiList: readonly (string | number)[],
  dataInterogare: string,
): Promise<AnafAnswer> {
  const whole: AnafAnswer = { found: [], notFound: [] };
  for (const slice of slicesOf([...cuiList], BATCH_SIZE)) {
    const answer = await ask(slice.map((cui) => ({ cui: Number(cui), data: dataInterogare })));
    whole.found.push(...answer.found);
    whole.notFound.push(...answer.notFound);
  }
  return whole;
}

async function ask(body: { cui: number; data: string }[]): Promise<AnafAnswer> {
  const reply = await vatPayers.call('/api/PlatitorTvaRest/v9/tva', { method: 'POST', body });
  const { found, notFound } = recordOf(acceptedJson(reply, 'ANAF API'));
  if (!Array.isArray(found) && !Array.isArray(notFound)) {
    // An object that tells of an error comes with status 200 too.
    const told = 'ANAF a trimis altceva decât datele cerute.';
    throw new OutsideError(told, { failure: 'unusable', status: reply.status });
  }
  return { found: found ?? [], notFound: notFound ?? [] } as AnafAnswer;
}
