import { messageOf } from '../utils/errors.ts';

/** Work that a request starts and does not wait for. A failure is logged under the tag, never lost. */
export function runInBackground(tag: string, work: () => Promise<unknown>): void {
  Promise.resolve()
    .then(work)
    .catch((error: unknown) => console.error(`[${tag}]`, messageOf(error)));
}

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
    run(key: number | string, work: () => Promise<T>): Promise<T> {
      const existing = running.get(key);
      if (existing) return existing;
      const started = Promise.resolve()
        .then(work)
        .finally(() => running.delete(key));
      running.set(key, started);
      return started;
    },
  };
}

/** A queue with a few places: work beyond them waits for its turn, first come, first served. */
export function placesFor(places: number) {
  const waiting: (() => void)[] = [];
  let taken = 0;
  return {
    /** `onWait` hears the work's place in the queue (1 is next), again whenever it moves up. */
    async use<T>(work: (leave: () => void) => Promise<T>, onWait?: (place: number) => void): Promise<T> {
      await enter(onWait);
      let left = false;
      const leave = () => {
        if (left) return;
        left = true;
        taken -= 1;
        waiting.shift()?.();
      };
      try {
        return await work(leave);
      } finally {
        leave();
      }
    },
  };

  function enter(onWait?: (place: number) => void): Promise<void> {
    if (taken < places && waiting.length === 0) {
      taken += 1;
      return Promise.resolve();
    }
    return new Promise((resolve) => {
      const go = () => {
        taken += 1;
        clearInterval(watch);
        resolve();
      };
      let told = 0;
      const tell = () => {
        const place = waiting.indexOf(go) + 1;
        if (place > 0 && place !== told) onWait?.((told = place));
      };
      waiting.push(go);
      const watch = setInterval(tell, 1000);
      tell();
    });
  }
}
