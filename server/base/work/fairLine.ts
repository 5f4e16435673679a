/**
 * Who waits, in the order in which they are served. Accounts take turns, so that nobody waits for all that
 * somebody else has sent; within a turn, and without an account, it is first come, first served.
 */
export function fairLine<Entry>() {
  const waiting: { turn: number; entry: Entry }[] = [];
  /** The turn that was served last, and the last one that each account has taken. */
  let current = 0;
  const turns = new Map<number, number>();

  return {
    get length() {
      return waiting.length;
    },
    entries: (): Entry[] => waiting.map(({ entry }) => entry),

    /** `first` is for who has had a turn already and only comes back. */
    join(entry: Entry, account?: number, { first = false } = {}): void {
      const turn = first ? -1 : nextTurnOf(account);
      const behind = waiting.findIndex((other) => other.turn > turn);
      waiting.splice(behind < 0 ? waiting.length : behind, 0, { turn, entry });
    },

    /** False when the entry has been served meanwhile. */
    leave(entry: Entry): boolean {
      const place = waiting.findIndex((other) => other.entry === entry);
      if (place >= 0) waiting.splice(place, 1);
      return place >= 0;
    },

    /** Nobody waits any more: everybody begins anew. */
    next(): Entry | undefined {
      const next = waiting.shift();
      if (next) current = Math.max(current, next.turn);
      else turns.clear();
      return next?.entry;
    },
  };

  function nextTurnOf(account: number | undefined): number {
    if (account === undefined) return current;
    const turn = Math.max(current, (turns.get(account) ?? 0) + 1);
    turns.set(account, turn);
    return turn;
  }
}
