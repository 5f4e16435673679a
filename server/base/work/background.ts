import { AsyncLocalStorage } from 'node:async_hooks';
import { messageOf } from '../../utils/errors.ts';
import { givingWay, lettingOthersCome } from '../../utils/eventLoop.ts';
import { Refusal } from '../../utils/refusal.ts';
import { currentCaller, type Caller } from './caller.ts';
import { fairLine, type Rank } from './fairLine.ts';

/** Work that a request starts and does not wait for. A failure is logged under the tag, never lost. */
export function runInBackground(tag: string, work: () => Promise<unknown>): void {
  const run = Promise.resolve()
    .then(work)
    .catch((error: unknown) => console.error(`[${tag}]`, messageOf(error)))
    .finally(() => inBackground.delete(run));
  inBackground.add(run);
}

const inBackground = new Set<Promise<unknown>>();

/** For a program that ends with its work: also what was started in the background has come to its end. */
export async function backgroundEnded(): Promise<void> {
  while (inBackground.size > 0) await Promise.all(inBackground);
}

/** The places in which audit files are imported and checked, whatever road they came by. */
export const importPlaces = inPlacesOf(placesFor(2), givingWay);

/**
 * Whoever reads a whole import takes one of these, and a document then one of its own. Both are taken where a request is
 * answered, never by what it calls: work that holds a place and waits for a second one could wait for ever.
 */
export const analysisPlaces = inPlacesOf(placesFor(4, { each: 3, waiting: 1000 }), lettingOthersCome);
/** For what may take minutes, such as a journal as a workbook: who looks at an analysis doesn't wait for these. */
export const longAnalysisPlaces = placesFor(6, { each: 3, waiting: 500 });
export const documentPlaces = {
  // One at least is left for those that read no import.
  ofAccounts: placesFor(8, { waiting: 500 }),
  ofStrangers: placesFor(4, { waiting: 100 }),
};

/**
 * For what takes much more than others of its kind: one of these is taken before any other place, and kept whatever the
 * work waits for.
 */
export const placesOfLarge = {
  exports: placesFor(4, { each: 2, waiting: 500 }),
  declarations: placesFor(1, { waiting: 100 }),
};
export type Places = ReturnType<typeof placesFor>;

const inOrder = [analysisPlaces, longAnalysisPlaces, documentPlaces.ofAccounts, documentPlaces.ofStrangers];

/** For an analysis or a document that waits for a service outside: others have its places meanwhile. */
export function awayFromPlaces<T>(wait: () => Promise<T>): Promise<T> {
  return inOrder.reduce<() => Promise<T>>((inner, places) => () => places.away(inner), wait)();
}

/** What several wait for, each in a place of his own, must never wait until one of these is free. */
export function asSharedWork<T>(work: () => Promise<T>): Promise<T> {
  return inOrder.reduce<() => Promise<T>>((inner, places) => () => places.beside(inner), work)();
}

function inPlacesOf(places: Places, way: <T>(work: () => T) => T): typeof places {
  return { ...places, use: (work, ...rest) => places.use(() => way(work), ...rest) };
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
    /** The same for all keys, and for runs that begin meanwhile. */
    async allEnded(): Promise<void> {
      while (running.size > 0) await Promise.allSettled(running.values());
    },
    run(key: number | string, work: () => Promise<T>): Promise<T> {
      const existing = running.get(key);
      if (existing) return existing;
      const started = asSharedWork(async () => work()).finally(() => running.delete(key));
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

export interface Turn {
  /** Whether it goes before others' work. */
  rank?: Rank;
  /** Hears the work's position in the queue (1 is next), again whenever that changes. */
  onWait?: (position: number) => void;
  /** Aborted when nobody waits for the work any more: it gives up its place in the queue. */
  gone?: AbortSignal;
}

interface Limits {
  /** How many places one caller may hold. */
  each?: number;
  /** How many those of one rank may hold while others wait. */
  eachRank?: number;
  /** How much work may wait: when there is more, the caller who has the most waiting is refused. */
  waiting?: number;
}

/** A queue with a few places, in which callers take turns (see `fairLine`). */
export function placesFor(
  places: number,
  { each = Infinity, eachRank = Infinity, waiting = Infinity }: Limits = {},
) {
  interface Waiting extends Turn {
    caller?: Caller;
    rank: Rank;
    enter: () => void;
    refuse: (reason: unknown) => void;
    told?: number;
  }
  interface Holder {
    caller?: Caller;
    rank: Rank;
    inside: boolean;
    finished: boolean;
  }
  const line = fairLine<Waiting>();
  const holders = new AsyncLocalStorage<Holder | undefined>();
  const held = countsOf<Caller | undefined>();
  const heldByRank = countsOf<Rank>();
  let free = places;

  return {
    async use<T>(work: () => Promise<T>, turn: Turn = {}): Promise<T> {
      const holder = { caller: currentCaller(), rank: turn.rank ?? 'usual', inside: true, finished: false };
      await enter(holder, turn);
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
          holder.rank = 'back';
          await enter(holder);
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

  async function enter({ caller, rank }: Holder, { gone, onWait }: Turn = {}): Promise<void> {
    gone?.throwIfAborted();
    let giveUp = () => {};
    try {
      await new Promise<void>((enter, refuse) => {
        const entry = { caller, rank, onWait, enter, refuse };
        giveUp = () => {
          // Its turn may have come in this very moment.
          if (!line.leave(entry)) return;
          refuse(gone?.reason);
          tellPositions();
        };
        gone?.addEventListener('abort', giveUp);
        line.join(entry, caller, rank);
        letIn();
        line.crowdOut(waiting, caller)?.refuse(new Refusal(503, tooMany));
      });
    } finally {
      gone?.removeEventListener('abort', giveUp);
    }
  }

  function leave(holder: Holder): void {
    if (!holder.inside) return;
    holder.inside = false;
    count(holder, -1);
    if (line.length === 0) line.forgetTurns();
    letIn();
  }

  /** A place goes straight to the next in line, so nobody can slip in between. */
  function letIn(): void {
    for (let next = line.next(mayEnter); next; next = line.next(mayEnter)) {
      count(next, 1);
      next.enter();
    }
    tellPositions();
  }

  /** Who only comes back has had a place of his own already. */
  function mayEnter({ caller, rank }: Waiting): boolean {
    if (free === 0 || rank === 'back') return free > 0;
    if (caller !== undefined && held.of(caller) >= each) return false;
    return heldByRank.of(rank) < eachRank || line.entries().every((other) => other.rank === rank);
  }

  function count({ caller, rank }: Holder | Waiting, change: 1 | -1): void {
    free -= change;
    held.add(caller, change);
    heldByRank.add(rank, change);
  }

  function tellPositions(): void {
    line.entries().forEach((waiting, index) => {
      if (waiting.told !== index + 1) waiting.onWait?.((waiting.told = index + 1));
    });
  }
}

function countsOf<Key>() {
  const counts = new Map<Key, number>();
  return {
    of: (key: Key) => counts.get(key) ?? 0,
    add(key: Key, change: number): void {
      const now = this.of(key) + change;
      if (now > 0) counts.set(key, now);
      else counts.delete(key);
    },
  };
}

const tooMany = 'Serverul are prea multe cereri deodată. Încercați din nou în câteva secunde.';
