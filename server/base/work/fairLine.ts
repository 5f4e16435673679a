import type { Caller } from './caller.ts';

/** First who has had a turn already and only comes back; last what nobody is waiting for. */
const ranks = ['back', 'early', 'usual', 'late'] as const;
export type Rank = (typeof ranks)[number];

interface Waiting<Entry> {
  entry: Entry;
  caller?: Caller;
  rank: number;
  turn: number;
}

/**
 * Who waits, in the order in which they are served: by rank, and in each callers take turns, so that nobody waits for
 * all that somebody else has sent. Within a turn it is first come, first served. `ahead` says how many in a row may go
 * before a rank: else whoever keeps an earlier one busy would hold it up for ever.
 */
export function fairLine<Entry>(ahead: Partial<Record<Rank, number>> = {}) {
  const waiting: Waiting<Entry>[] = [];
  /**
   * Of each rank the turn that was served last, the last one that each caller has taken, and how many of earlier ranks
   * have been served since.
   */
  const turns = ranks.map((rank) => ({
    current: 0,
    taken: new Map<Caller | undefined, number>(),
    passed: 0,
    mostPassed: ahead[rank] ?? Infinity,
  }));

  return {
    get length() {
      return waiting.length;
    },
    entries: (): Entry[] => waiting.map(({ entry }) => entry),

    join(entry: Entry, caller?: Caller, rank: Rank = 'usual'): void {
      const own = { entry, caller, rank: ranks.indexOf(rank), turn: 0 };
      own.turn = nextTurnOf(own);
      const behind = waiting.findIndex((other) => (other.rank - own.rank || other.turn - own.turn) > 0);
      waiting.splice(behind < 0 ? waiting.length : behind, 0, own);
    },

    /** False when the entry has been served meanwhile. */
    leave(entry: Entry): boolean {
      const place = waiting.findIndex((other) => other.entry === entry);
      if (place >= 0) waiting.splice(place, 1);
      return place >= 0;
    },

    /** The first whom `mayEnter` lets in. */
    next(mayEnter: (entry: Entry) => boolean = () => true): Entry | undefined {
      const due = waiting.findLast(({ entry, rank }) => isDue(rank) && mayEnter(entry))?.rank;
      const place = waiting.findIndex(({ entry, rank }) => rank === (due ?? rank) && mayEnter(entry));
      const [next] = place < 0 ? [] : waiting.splice(place, 1);
      const ofRank = next && turns[next.rank];
      if (!ofRank) return undefined;
      ofRank.current = Math.max(ofRank.current, next.turn);
      ofRank.taken.set(next.caller, next.turn);
      ofRank.passed = 0;
      for (const later of turns.slice(next.rank + 1)) later.passed += 1;
      return next.entry;
    },

    /** For when nobody waits any more: everybody begins anew. */
    forgetTurns(): void {
      for (const { taken } of turns) taken.clear();
    },

    /**
     * When more than `most` wait for a first turn: takes out the latest of whoever has the most in the last rank;
     * among equals it is the newcomer's.
     */
    crowdOut(most: number, newcomer?: Caller): Entry | undefined {
      const last = waiting.at(-1);
      if (!last || waiting.filter(({ rank }) => rank !== ranks.indexOf('back')).length <= most)
        return undefined;
      const counts = new Map<Caller | undefined, number>();
      for (const { caller, rank } of waiting) {
        if (rank === last.rank) counts.set(caller, (counts.get(caller) ?? 0) + 1);
      }
      let busiest = counts.has(newcomer) ? newcomer : last.caller;
      for (const [caller, count] of counts) if (count > (counts.get(busiest) ?? 0)) busiest = caller;
      const place = waiting.findLastIndex(({ caller, rank }) => rank === last.rank && caller === busiest);
      return waiting.splice(place, 1)[0]?.entry;
    },
  };

  function isDue(rank: number): boolean {
    const { passed = 0, mostPassed = Infinity } = turns[rank] ?? {};
    return passed >= mostPassed;
  }

  function nextTurnOf({ caller, rank }: Waiting<Entry>): number {
    const { current = 0, taken } = turns[rank] ?? {};
    const latest = waiting.findLast((other) => other.caller === caller && other.rank === rank);
    return Math.max(current, (latest?.turn ?? taken?.get(caller) ?? 0) + 1);
  }
}
