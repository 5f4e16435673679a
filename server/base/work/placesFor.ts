import { AsyncLocalStorage } from 'node:async_hooks';
import { Refusal } from '../../utils/refusal.ts';
import { currentCaller, type Caller } from './caller.ts';
import { fairLine, type Rank } from './fairLine.ts';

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

export type Places = ReturnType<typeof placesFor>;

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
