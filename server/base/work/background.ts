import { AsyncLocalStorage } from 'node:async_hooks';
import { messageOf } from '../../utils/errors.ts';

/** Work that a request starts and does not wait for. A failure is logged under the tag, never lost. */
export function runInBackground(tag: string, work: () => Promise<unknown>): void {
  Promise.resolve()
    .then(work)
    .catch((error: unknown) => console.error(`[${tag}]`, messageOf(error)));
}

/** The places in which audit files are imported and checked, whatever road they came by. */
export const importPlaces = placesFor(2);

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
  interface Waiting {
    enter: () => void;
    onWait?: (position: number) => void;
    told?: number;
  }
  interface Holder {
    inside: boolean;
    finished: boolean;
  }
  const queue: Waiting[] = [];
  const holders = new AsyncLocalStorage<Holder | undefined>();
  let free = places;

  return {
    /** `onWait` hears the work's position in the queue (1 is next), again whenever it moves up. */
    async use<T>(work: () => Promise<T>, onWait?: (position: number) => void): Promise<T> {
      await enter((waiting) => queue.push(waiting), onWait);
      const holder = { inside: true, finished: false };
      try {
        return await holders.run(holder, work);
      } finally {
        holder.finished = true;
        leave(holder);
      }
    },

    /**
     * For work inside `use` that only waits, for an outside service or for somebody else's run:
     * its place goes to others meanwhile, and it stands first in the queue when it comes back.
     */
    async away<T>(wait: () => Promise<T>): Promise<T> {
      const holder = holders.getStore();
      if (!holder?.inside) return wait();
      leave(holder);
      try {
        return await wait();
      } finally {
        if (!holder.finished) {
          await enter((waiting) => queue.unshift(waiting));
          holder.inside = true;
          // The work may have ended without waiting for this.
          if (holder.finished) leave(holder);
        }
      }
    },

    /** For work that goes on beside other work of the same place: `away` in it gives nothing back. */
    beside<T>(work: () => Promise<T>): Promise<T> {
      return holders.run(undefined, work);
    },
  };

  function enter(line: (waiting: Waiting) => void, onWait?: Waiting['onWait']): Promise<void> {
    if (free > 0) {
      free -= 1;
      return Promise.resolve();
    }
    return new Promise((resolve) => {
      line({ enter: resolve, onWait });
      tellPositions();
    });
  }

  /** The place goes straight to the next in line, so nobody can slip in between. */
  function leave(holder: Holder): void {
    if (!holder.inside) return;
    holder.inside = false;
    const next = queue.shift();
    if (!next) {
      free += 1;
      return;
    }
    next.enter();
    tellPositions();
  }

  function tellPositions(): void {
    queue.forEach((waiting, index) => {
      if (waiting.told !== index + 1) waiting.onWait?.((waiting.told = index + 1));
    });
  }
}
