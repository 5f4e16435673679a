import { withSources } from '../documents/source.ts';
import { asSharedWork, importPlaces } from './places.ts';

/**
 * One run per key at a time: a second caller waits for the running one and gets its result.
 * `isRunning` tells others to keep their hands off.
 */
export function singleRuns<T>() {
  const running = new Map<number | string, Promise<T>>();
  return {
    isRunning: (key: number | string) => running.has(key),
    /** Settles when the key's current run has ended, however it ended. */
    async ended(key: number | string): Promise<void> {
      await running.get(key)?.catch(() => undefined);
    },
    /** The same for all keys, and for runs that begin meanwhile. */
    async allEnded(): Promise<void> {
      while (running.size > 0) await Promise.allSettled(running.values());
    },
    run(key: number | string, work: () => Promise<T>): Promise<T> {
      const existing = running.get(key);
      if (existing) return existing;
      // Its first asker would be told that what the run itself has replaced is gone.
      const started = withSources(() => asSharedWork(async () => work())).finally(() => running.delete(key));
      running.set(key, started);
      return started;
    },
  };
}

/**
 * Work on one thing, in the order in which it was asked for, each with a run of its own. Who waits for others
 * leaves the place among the imports to them.
 */
export function turnsOfEach() {
  const latest = new Map<number | string, Promise<unknown>>();
  return <T>(key: number | string, work: () => Promise<T>): Promise<T> => {
    const before = latest.get(key);
    const own = before ? importPlaces.away(() => before).then(work) : Promise.resolve().then(work);
    const ended = own.then(nothing, nothing).then(() => {
      if (latest.get(key) === ended) latest.delete(key);
    });
    latest.set(key, ended);
    return own;
  };
}

const nothing = () => undefined;
