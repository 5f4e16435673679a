import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { importPlaces } from '../../base/work/places.ts';
import { askAlone } from './isolatedChecks.ts';
import { Results } from './results.ts';
import type { Run } from './run.ts';
import { runOrder, type Check, type Family } from './runOrder.ts';

/** Asks the check families in the run order, one after another; early ones go on beside the others. */
export async function askFamilies(run: Run): Promise<void> {
  const early = new Map<Check, EarlyWork>();
  for (const entry of runOrder) {
    if ('step' in entry) await tell(run, entry.step, entry.message);
    else if ('awaits' in entry) await end(entry.awaits);
    else if (entry.early) early.set(entry.check, startEarly(entry, run));
    else await ask(entry, run);
  }
  for (const check of early.keys()) await end(check);

  async function end(check: Check): Promise<void> {
    const work = early.get(check);
    if (!work) return;
    early.delete(check);
    work.attend();
    // Here the whole run waits, so its place is free for others; work that is done costs no place.
    await (work.isOver() ? work.ended : importPlaces.away(() => work.ended));
    run.results.append(work.results);
  }
}

/** The event loop turns so that the step reaches the page before the work begins. */
export async function tell(run: Run, step: string, message: string): Promise<void> {
  run.onProgress(step, message);
  await turnOfEventLoop();
}

async function ask({ check, isolated }: Family, run: Run): Promise<void> {
  if (isolated) await askAlone(run, isolated, check);
  else {
    try {
      await check(run);
    } catch (error) {
      // What the user reads of a failed run does not name the family.
      console.error(`[${check.name}]`, messageOf(error));
      throw error;
    }
  }
  await turnOfEventLoop();
}

interface EarlyWork {
  /** Its own, so that those of the run stay in the order of the families. */
  results: Results;
  ended: Promise<void>;
  isOver: () => boolean;
  /** From here on what it tells is passed on, beginning with its latest news. */
  attend: () => void;
}

function startEarly(family: Family, run: Run): EarlyWork {
  const results = new Results();
  let isOver = false;
  let isAttended = false;
  let news: Parameters<Run['onProgress']> | undefined;
  // The page shows one step at a time: until the run waits for this one, others are under way.
  const onProgress: Run['onProgress'] = (...latest) => {
    if (isAttended) run.onProgress(...latest);
    else news = latest;
  };
  const ended = importPlaces
    .beside(() => ask(family, { ...run, results, onProgress }))
    .finally(() => {
      isOver = true;
    });
  // The run hears of a failure where it waits. One that has failed itself by then hears of nothing more.
  ended.catch(() => undefined);
  const attend = () => {
    isAttended = true;
    if (news && !isOver) run.onProgress(...news);
  };
  return { results, ended, isOver: () => isOver, attend };
}
