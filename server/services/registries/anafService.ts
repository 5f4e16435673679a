import type { AnafAnswer } from '../../../contract/anaf.ts';
import { isValidRoCui } from '../../../contract/companyCodes.ts';
import { acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import { isSingle, outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { slicesOf } from '../../utils/lists.ts';
import { recordOf } from '../../utils/records.ts';

/** The most codes that the service takes in one call. */
export const BATCH_SIZE = 100;
/** A greater number in a call, which no company has as its code, could make it refuse the call. */
export const LARGEST_CODE = 2 ** 31 - 1;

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
  const [cui] = cuiList;
  if (cuiList.length === 1 && isSingle() && canShare(cui)) return askTogether(Number(cui), dataInterogare);
  const whole: AnafAnswer = { found: [], notFound: [] };
  for (const slice of slicesOf([...cuiList], BATCH_SIZE)) {
    const answer = await ask(() => slice.map(Number), dataInterogare);
    whole.found.push(...answer.found);
    whole.notFound.push(...answer.notFound);
  }
  return whole;
}

/** A code that is none, or too large a number, could make the service refuse everybody's call. */
function canShare(cui: string | number | undefined): boolean {
  return isValidRoCui(String(cui)) && Number(cui) <= LARGEST_CODE;
}

interface SharedCall {
  codes: Set<number>;
  answer: Promise<AnafAnswer>;
}

/** By date, the call that waits for its turn. */
const sharedCalls = new Map<string, SharedCall>();

/** Whoever looks up one company joins those who wait already: at a call a second, thirty would else wait half a minute. */
async function askTogether(cui: number, date: string): Promise<AnafAnswer> {
  let call = sharedCalls.get(date);
  if (!call || call.codes.size >= BATCH_SIZE) {
    const codes = new Set<number>();
    const close = () => {
      if (sharedCalls.get(date)?.codes === codes) sharedCalls.delete(date);
    };
    const answer = ask(() => {
      close();
      return [...codes];
    }, date).finally(close);
    call = { codes, answer };
    sharedCalls.set(date, call);
  }
  call.codes.add(cui);
  const { found, notFound } = await call.answer;
  return {
    found: found.filter((entry) => Number(entry.date_generale?.cui) === cui),
    notFound: notFound.filter((code) => Number(code) === cui),
  };
}

/** The codes are read when the turn has come. */
async function ask(codes: () => number[], data: string): Promise<AnafAnswer> {
  const body = () => codes().map((cui) => ({ cui, data }));
  const reply = await vatPayers.call('/api/PlatitorTvaRest/v9/tva', { method: 'POST', body });
  const { found, notFound } = recordOf(acceptedJson(reply, 'ANAF API'));
  if (!Array.isArray(found) && !Array.isArray(notFound)) {
    // An object that tells of an error comes with status 200 too.
    const told = 'ANAF a trimis altceva decât datele cerute.';
    throw new OutsideError(told, { failure: 'unusable', status: reply.status });
  }
  return { found: found ?? [], notFound: notFound ?? [] } as AnafAnswer;
}
