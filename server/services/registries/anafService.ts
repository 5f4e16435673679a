import type { AnafAnswer, AnafEntry } from '../../../contract/anaf.ts';
import { isValidRoCui } from '../../../contract/companyCodes.ts';
import { acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import {
  asShared,
  callerGone,
  isSingle,
  outsideService,
  type ServiceRequest,
} from '../../base/outside/outsideService.ts';
import { asCaller, currentCaller } from '../../base/work/caller.ts';
import { settings } from '../../config/settings.ts';
import { romanianDate } from '../../utils/clock.ts';
import { slicesOf } from '../../utils/lists.ts';
import { asRecord, recordOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/** The most codes that the service takes in one call. */
export const BATCH_SIZE = 100;
/** No company has a greater number as its code. */
const largestCode = 2 ** 31 - 1;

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
  if (cuiList.length === 1 && isSingle() && canBeCode(cui)) return askTogether(Number(cui), dataInterogare);
  const answer = await askInSlices(cuiList, dataInterogare);
  if (cuiList.length === 1 && answer._missing) throw leftOut();
  return answer;
}

/** For a walk over many codes: also a single one that the service leaves out is only `_missing`. */
export async function askInSlices(
  cuiList: readonly (string | number)[],
  dataInterogare: string,
): Promise<AnafAnswer> {
  const whole: AnafAnswer = { found: [], notFound: [] };
  const missing: string[] = [];
  for (const slice of slicesOf([...cuiList], BATCH_SIZE)) {
    const answer = await ask(() => slice.map(Number), dataInterogare);
    whole.found.push(...answer.found);
    whole.notFound.push(...answer.notFound);
    missing.push(...(answer._missing ?? []));
  }
  return missing.length > 0 ? { ...whole, _missing: missing } : whole;
}

/** A code that is none, or too large a number, could make the service refuse the others in its call. */
export function canBeCode(cui: string | number | undefined): boolean {
  return isValidRoCui(String(cui)) && Number(cui) <= largestCode;
}

interface SharedCall {
  codes: Set<number>;
  answer: Promise<AnafAnswer>;
  /** Those who wait for it. The last one to go takes it along. */
  callers: number;
  leave: () => void;
}

/** By date, the call that waits for its turn. */
const sharedCalls = new Map<string, SharedCall>();

/** Whoever looks up one company joins those who wait already: at a call a second, thirty would else wait half a minute. */
async function askTogether(cui: number, date: string): Promise<AnafAnswer> {
  const gone = callerGone();
  gone?.throwIfAborted();
  let call = sharedCalls.get(date);
  if (!call || call.codes.size >= BATCH_SIZE) {
    call = sharedCall(date);
    sharedCalls.set(date, call);
  }
  call.codes.add(cui);
  call.callers += 1;
  gone?.addEventListener('abort', call.leave, { once: true });
  try {
    const { found, notFound, _missing: missing } = await call.answer;
    if (missing?.includes(String(cui))) throw leftOut();
    return {
      found: found.filter((entry) => Number(entry.date_generale?.cui) === cui),
      notFound: notFound.filter((code) => Number(code) === cui),
    };
  } finally {
    gone?.removeEventListener('abort', call.leave);
  }
}

function sharedCall(date: string): SharedCall {
  const end = new AbortController();
  const codes = new Set<number>();
  const close = () => {
    if (sharedCalls.get(date)?.codes === codes) sharedCalls.delete(date);
  };
  const ownCodes = () => {
    close();
    return [...codes];
  };
  // Today's is nobody's turn: whoever comes while it waits is asked about, too. Another day is the turn of who wants it.
  const caller = date === romanianDate() ? undefined : currentCaller();
  const askFirst = () => ask(ownCodes, date, { goesFirst: true });
  const call: SharedCall = {
    codes,
    callers: 0,
    answer: asCaller(caller, () => asShared(end.signal, askFirst)).finally(close),
    leave() {
      call.callers -= 1;
      if (call.callers > 0) return;
      close();
      end.abort(new Refusal(400, 'Nimeni nu mai așteaptă răspunsul.'));
    },
  };
  return call;
}

/** An answer that speaks of others only is none. */
function leftOut(): OutsideError {
  return new OutsideError('ANAF nu a răspuns despre acest cod. Încercați din nou.', { failure: 'unusable' });
}

/** The codes are read when the turn has come. */
async function ask(codes: () => number[], data: string, turn: ServiceRequest = {}): Promise<AnafAnswer> {
  let asked: number[] = [];
  const body = () => (asked = codes()).map((cui) => ({ cui, data }));
  const reply = await vatPayers.call('/api/PlatitorTvaRest/v9/tva', { method: 'POST', body, ...turn });
  const lists = recordOf(acceptedJson(reply, vatPayers.name));
  // An object that tells of an error comes with status 200 too.
  const isAnswer = Array.isArray(lists.found) || Array.isArray(lists.notFound);
  const { found = [], notFound = [] } = lists as { found?: unknown; notFound?: unknown };
  if (!isAnswer || !isListOf(found ?? [], asRecord) || !isListOf(notFound ?? [], Number)) {
    const told = 'ANAF a trimis altceva decât datele cerute.';
    throw new OutsideError(told, { failure: 'unusable', status: reply.status });
  }
  const answer = { found: found ?? [], notFound: notFound ?? [] } as AnafAnswer;
  const answered = new Set([...answer.found.map(codeOf), ...answer.notFound].map(Number));
  const missing = asked.filter((cui) => !answered.has(cui)).map(String);
  return missing.length > 0 ? { ...answer, _missing: missing } : answer;
}

const codeOf = ({ date_generale }: AnafEntry) => date_generale?.cui;

function isListOf(list: unknown, kind: (value: unknown) => unknown): boolean {
  return Array.isArray(list) && list.every(kind);
}
