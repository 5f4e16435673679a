import { AsyncLocalStorage } from 'node:async_hooks';
import { constants, PerformanceObserver, type PerformanceMark } from 'node:perf_hooks';
import { getHeapStatistics } from 'node:v8';
import { tooLittleMemory } from './errors.ts';
import { Refusal } from './refusal.ts';

/*
 * A process that has no memory left ends, for everybody. So whoever has been at long work longest ends before, alone.
 */

interface Work {
  /** Since the latest collection: who only waits keeps little, and would not hear that he must end. */
  hasTurned: boolean;
  /** All its parts end then, also those that go on beside the one that heard of it first. */
  isEnded: boolean;
}

/** For work that may keep much of a file in memory, and whose failure leaves nothing half done. */
export async function endingAlone<T>(work: () => Promise<T>): Promise<T> {
  const own = current.getStore();
  if (own === null || (own && atWork.has(own))) return work();
  const begun = { hasTurned: false, isEnded: false };
  atWork.add(begun);
  try {
    return await current.run(begun, work);
  } finally {
    atWork.delete(begun);
    // What it has begun in the background goes on.
    if (asked === begun) asked = undefined;
  }
}

/** For deletions, which free what others need, and what else must come to its end. */
export function neverEnding<T>(work: () => T): T {
  return current.run(null, work);
}

/** Whoever is at work calls this at every turn that he gives to others. */
export function endIfAsked(): void {
  const own = current.getStore();
  if (!own) return;
  if (own === asked) {
    asked = undefined;
    own.isEnded = true;
    console.error('[Memory]', 'Too little is left: the work that has been at it longest was ended.');
  }
  own.hasTurned = !own.isEnded;
  if (own.hasTurned) return;
  // The code says that no file is to blame.
  throw Object.assign(new Refusal(503, tooLittleMemory), { code: 'ENOMEM' });
}

/** In the order in which they began. */
const atWork = new Set<Work>();
const current = new AsyncLocalStorage<Work | null>();
let asked: Work | undefined;

new PerformanceObserver((collections) => {
  const entries = collections.getEntries() as PerformanceMark[];
  if (entries.every(({ detail }) => detail.kind !== constants.NODE_PERFORMANCE_GC_MAJOR)) return;
  const { used_heap_size: used, heap_size_limit: limit } = getHeapStatistics();
  asked = used > 0.75 * limit ? ([...atWork].find(({ hasTurned }) => hasTurned) ?? asked) : undefined;
  for (const work of atWork) work.hasTurned = false;
}).observe({ entryTypes: ['gc'] });
