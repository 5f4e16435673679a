import { asShared, callerGone, noteFailure } from '../../base/outside/outsideService.ts';
import { asSharedWork, awayFromPlaces } from '../../base/work/places.ts';
import { romanianDate } from '../../utils/clock.ts';
import { inTurns } from '../../utils/longLists.ts';

/**
 * Keeps what a registry answers of each code until the day ends, for pages that show many firms at every view. What
 * it did not answer is asked again after some minutes.
 *
 *   const standings = answersOfToday(async (codes) => new Map(…)); // a code that is missing there was not answered
 *   const { answers, unanswered } = await standings(codes);
 */
export function answersOfToday<Answer>(ask: (codes: string[]) => Promise<ReadonlyMap<string, Answer>>) {
  /** One for all that were asked together: a shop has a hundred thousand customers. */
  interface Call {
    ended: Promise<void>;
    answers: ReadonlyMap<string, Answer>;
    until: number;
    /** How many codes somebody still waits to hear of. */
    open: number;
  }
  const kept = new Map<string, Call>();
  let day = '';
  let letters = 0;

  return async (codes: readonly string[]) => {
    if (day !== romanianDate() || letters > mostLetters) {
      kept.clear();
      letters = 0;
    }
    day = romanianDate();
    const due: string[] = [];
    let begin = () => {};
    const allNamed = new Promise<void>((resolve) => (begin = resolve));
    const ended = allNamed.then(() => answer(call, due));
    const call: Call = { ended, answers: new Map(), until: Infinity, open: codes.length };
    // Every firm has the suppliers of power and telephones among its own: a few are asked anew rather than with thousands.
    const most = Math.max(codesOfOneCall, 2 * codes.length);
    const calls: Call[] = [];
    await inTurns(codes, (code) => {
      let own = kept.get(code);
      if (!own || own.until <= Date.now() || own.open > most) {
        due.push(code);
        letters += code.length;
        kept.set(code, (own = call));
      }
      calls.push(own);
    });
    begin();
    const ends = Array.from(new Set(calls), ({ ended }) => ended);
    await awayFromPlaces(() => unlessGone(Promise.all(ends)));

    const answers = new Map<string, Answer>();
    const unanswered: string[] = [];
    await inTurns(calls.entries(), ([place, { answers: found }]) => {
      const code = codes[place] ?? '';
      if (found.has(code)) answers.set(code, found.get(code) as Answer);
      else unanswered.push(code);
    });
    return { answers, unanswered };
  };

  async function answer(call: Call, due: string[]): Promise<void> {
    if (due.length === 0) return;
    try {
      // Others wait for it too: it goes on when the first one to ask has gone. Its calls, maybe many, are his turns.
      call.answers = await asShared(noEnd, () => asSharedWork(() => ask(due)));
    } catch (error) {
      noteFailure('[Registre]', error);
    }
    call.open = 0;
    const silent = { ...call, until: Date.now() + patience };
    await inTurns(due, (code) => {
      if (!call.answers.has(code) && kept.get(code) === call) kept.set(code, silent);
    });
  }
}

/** Thousands of codes take many minutes: whoever leaves meanwhile holds nobody up. */
function unlessGone<T>(answer: Promise<T>): Promise<T> {
  const gone = callerGone();
  return new Promise((resolve, reject) => {
    const leave = () => reject(gone?.reason as Error);
    if (gone?.aborted) leave();
    gone?.addEventListener('abort', leave);
    answer.then(resolve, reject).finally(() => gone?.removeEventListener('abort', leave));
  });
}

const noEnd = new AbortController().signal;

const codesOfOneCall = 100;

/** Of all codes that are kept: a question about a group's firms names thousands of others. */
const mostLetters = 50_000_000;

/** Milliseconds after which a silent registry is asked again. */
const patience = 5 * 60_000;
