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
      const started = (async () => work())().finally(() => running.delete(key));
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

/**
 * A queue with a few places. Users take turns with the work beyond them, so that nobody waits for all that
 * somebody else has sent; within a turn, and without a user, it is first come, first served.
 */
export function placesFor(places: number) {
  /** The turn of work that has had its place already. */
  const returning = -1;
  interface Waiting {
    turn: number;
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
  /** The turn whose work went in last, and the last one that each user has taken. */
  let current = 0;
  const turns = new Map<number, number>();

  return {
    /** `onWait` hears the work's position in the queue (1 is next), again whenever that changes. */
    async use<T>(work: () => Promise<T>, onWait?: (position: number) => void, userId?: number): Promise<T> {
      await enter(nextTurnOf(userId), onWait);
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
          await enter(returning);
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

  function nextTurnOf(userId: number | undefined): number {
    if (userId === undefined) return current;
    const turn = Math.max(current, (turns.get(userId) ?? 0) + 1);
    turns.set(userId, turn);
    return turn;
  }

  function enter(turn: number, onWait?: Waiting['onWait']): Promise<void> {
    if (free > 0) {
      free -= 1;
      current = Math.max(current, turn);
      return Promise.resolve();
    }
    return new Promise((resolve) => {
      const behind = queue.findIndex((other) => other.turn > turn);
      queue.splice(behind < 0 ? queue.length : behind, 0, { turn, enter: resolve, onWait });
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
      turns.clear();
      return;
    }
    current = Math.max(current, next.turn);
    next.enter();
    tellPositions();
  }

  function tellPositions(): void {
    queue.forEach((waiting, index) => {
      if (waiting.told !== index + 1) waiting.onWait?.((waiting.told = index + 1));
    });
  }
}
