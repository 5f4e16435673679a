import { asShared, callerGone } from '../../base/outside/outsideService.ts';
import { asSharedWork, awayFromPlaces } from '../../base/work/places.ts';
import { romanianDate } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';

/**
 * Keeps what a registry answers of each code until the day ends, for pages that show many firms at every view. What
 * it did not answer is asked again after some minutes.
 *
 *   const standings = answersOfToday(async (codes) => new Map(…)); // a code that is missing there was not answered
 *   const { answers, unanswered } = await standings(codes);
 */
export function answersOfToday<Answer>(ask: (codes: string[]) => Promise<ReadonlyMap<string, Answer>>) {
  const kept = new Map<string, { asked: Promise<ReadonlyMap<string, Answer>>; until: number }>();
  let day = '';

  return async (codes: readonly string[]) => {
    if (day !== romanianDate()) kept.clear();
    day = romanianDate();
    const due = [...new Set(codes)].filter((code) => (kept.get(code)?.until ?? 0) <= Date.now());
    if (due.length > 0) {
      // Others wait for it too: it goes on when the first one to ask has gone. It may take many calls, which are his turns.
      const asked = asShared(noEnd, () => asSharedWork(() => ask(due))).catch((error: unknown) => {
        console.error('[Registre]', messageOf(error));
        return new Map<string, Answer>();
      });
      for (const code of due) kept.set(code, { asked, until: Infinity });
      void asked.then((found) => {
        for (const code of due) if (!found.has(code)) kept.set(code, { asked, until: Date.now() + patience });
      });
    }
    const replies = await awayFromPlaces(() =>
      unlessGone(Promise.all(codes.map(async (code) => [code, await kept.get(code)?.asked] as const))),
    );
    const answers = new Map<string, Answer>();
    for (const [code, found] of replies) {
      if (found?.has(code)) answers.set(code, found.get(code) as Answer);
    }
    return { answers, unanswered: codes.filter((code) => !answers.has(code)) };
  };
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

/** Milliseconds after which a silent registry is asked again. */
const patience = 5 * 60_000;
