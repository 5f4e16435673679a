/*
 * Asks the public web service about lists of firm codes and puts its partial answers together.
 * Both exported functions cut their list into parts of 500 and send these one after another
 * through `resultsOf`. Below it, `remoteHttpJson` turns a reply into data, null or an error, and
 * `askPatiently` repeats a request that was turned down for being too frequent. An error in one
 * part rejects the whole call, so a caller doesn't get half a list.
 */
import type { OnrcAdminMatch, OnrcBatchEntry } from '../../../../contract/tradeRegister.ts';
import { OutsideError, type OutsideReply } from '../../../base/outside/httpClient.ts';
import { outsidePause, outsideService } from '../../../base/outside/outsideService.ts';
import { settings } from '../../../config/settings.ts';
import { slicesOf } from '../../../utils/lists.ts';
import { recordOf } from '../../../utils/records.ts';

/** The public web service, which looks lists of firms up in its register for those that have none. */
const remoteRegister = outsideService({
  name: 'Registrul comerțului',
  // A function, so the setting can still change after this module is loaded.
  address: () => settings.onrc.remoteUrl ?? '',
  timeout: 30_000,
});

export async function verifyCuiBatchRemote(cuiList: (string | number)[]): Promise<OnrcBatchEntry[]> {
  const entries: OnrcBatchEntry[] = [];
  for (const cuis of slicesOf(cuiList, 500)) {
    entries.push(...(await resultsOf<OnrcBatchEntry>('/api/public/onrc/verify-cui-batch', { cuis })));
  }
  return entries;
}

export async function getPartnersSharingAdministratorRemote(
  selfCui: string | number,
  partnerCuis: (string | number)[],
): Promise<OnrcAdminMatch[]> {
  // Keyed by the match's JSON text, because the same match can come back for several slices. Two
  // matches are one only if all their fields agree, in the same order.
  const matches = new Map<string, OnrcAdminMatch>();
  for (const slice of slicesOf(partnerCuis, 500)) {
    const body = { selfCui, partnerCuis: slice };
    for (const match of await resultsOf<OnrcAdminMatch>('/api/public/onrc/related-parties-admin', body)) {
      matches.set(JSON.stringify(match), match);
    }
  }
  return [...matches.values()];
}

async function resultsOf<T>(path: string, body: object): Promise<T[]> {
  const answer = await remoteHttpJson(path, { method: 'POST', body });
  if (answer === null) return [];
  const { results } = recordOf(answer);
  // A page in its place would else read as "no partner is related".
  if (!Array.isArray(results))
    throw new Error(`${remoteRegister.name} a trimis altceva decât datele cerute.`);
  // Only the array itself is checked; its elements are taken to be of type T.
  return results as T[];
}

/** Null is an empty answer. */
async function remoteHttpJson(
  path: string,
  request: { method: 'GET' | 'POST'; body?: object },
): Promise<unknown> {
  const reply = await askPatiently(path, request);
  if (reply.status === 404) return null;
  // Read before the status is judged, since a refusal may carry its reason in `error`.
  const answer = readJson(reply);
  if (reply.ok) return answer;
  const told = recordOf(answer).error;
  throw new Error(typeof told === 'string' && told ? told : `HTTP ${reply.status}`);
}

/** The service takes so many requests a minute; who asks for more goes on in the next one. */
async function askPatiently(
  path: string,
  request: { method: 'GET' | 'POST'; body?: object },
): Promise<OutsideReply> {
  // At most five attempts with four pauses between them. The fifth reply is returned even if it is
  // 429, and `remoteHttpJson` then throws. An error thrown by the call ends the loop at once.
  for (let attempt = 1; ; attempt += 1) {
    try {
      const reply = await remoteRegister.call(path, { ...request, headers: { Accept: 'application/json' } });
      if (reply.status !== 429 || attempt === 5) return reply;
    } catch (error) {
      const isLate = error instanceof OutsideError && error.failure === 'late';
      throw isLate ? new Error('Timeout la interogarea ONRC', { cause: error }) : error;
    }
    await outsidePause(60_000);
  }
}

function readJson(reply: OutsideReply): unknown {
  try {
    return reply.json();
  } catch {
    // A body that isn't JSON counts as an object without fields: a failed reply is then reported
    // by its status, and a successful one is refused by `resultsOf`.
    return {};
  }
}
