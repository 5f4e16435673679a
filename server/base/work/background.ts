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

/**
 * A queue with a few places. Work beyond them waits for its turn: whoever has the fewest places and works
 * waiting before it comes first, so that nobody waits for all that one user has sent.
 */
export function placesFor(places: number) {
  interface Holder {
    /** Whose work it is; without a name it stands for itself. */
    user: unknown;
    inside: boolean;
    finished: boolean;
  }
  interface Waiting {
    user: unknown;
    /** Has had its place already, and stands first in the queue. */
    returns?: boolean;
    onWait?: (position: number) => void;
    told?: number;
    enter: () => void;
  }
  const queue: Waiting[] = [];
  const holders = new AsyncLocalStorage<Holder | undefined>();
  const taken: unknown[] = [];

  return {
    /** `onWait` hears the work's position in the queue (1 is next), again whenever it changes. */
    async use<T>(
      work: () => Promise<T>,
      onWait?: (position: number) => void,
      user: unknown = Symbol(),
    ): Promise<T> {
      await enter({ user, onWait });
      const holder = { user, inside: true, finished: false };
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
          await enter({ user: holder.user, returns: true });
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

  function enter(work: Omit<Waiting, 'enter'>): Promise<void> {
    if (taken.length < places) {
      taken.push(work.user);
      return Promise.resolve();
    }
    return new Promise((resolve) => {
      queue.push({ ...work, enter: resolve });
      tellPositions();
    });
  }

  /** The place goes straight to the next in line, so nobody can slip in between. */
  function leave(holder: Holder): void {
    if (!holder.inside) return;
    holder.inside = false;
    taken.splice(taken.indexOf(holder.user), 1);
    const [next] = inTurn();
    if (!next) return;
    queue.splice(queue.indexOf(next), 1);
    taken.push(next.user);
    next.enter();
    tellPositions();
  }

  function inTurn(): Waiting[] {
    const before = new Map<unknown, number>();
    const count = (user: unknown) => before.set(user, (before.get(user) ?? 0) + 1);
    taken.forEach(count);
    const turns = new Map<Waiting, number>();
    for (const work of queue) {
      turns.set(work, work.returns ? -1 : (before.get(work.user) ?? 0));
      if (!work.returns) count(work.user);
    }
    // Sorting keeps the order of arrival within a turn.
    return [...queue].sort((one, other) => (turns.get(one) ?? 0) - (turns.get(other) ?? 0));
  }

  function tellPositions(): void {
    inTurn().forEach((waiting, index) => {
      if (waiting.told !== index + 1) waiting.onWait?.((waiting.told = index + 1));
    });
  }
}
