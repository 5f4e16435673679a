import type { Caller } from '../base/work/caller.ts';

export type HeldBody = ReturnType<ReturnType<typeof bodyRoom>['hold']>;

/**
 * The bodies that are on their way, wait for their turn or are being answered may take so many bytes together. When they
 * take more, the caller who holds the most loses his oldest.
 */
export function bodyRoom(most: number) {
  interface Held {
    bytes: number;
    coming: Set<() => void>;
    /** They go last: of the others the caller can still be told why. */
    answered: Set<() => void>;
  }
  const callers = new Map<Caller | undefined, Held>();
  let taken = 0;

  return {
    get taken() {
      return taken;
    },

    /** Room for one body, of no more than `limit` bytes. `lose` is called when it is taken away. */
    hold(caller: Caller | undefined, limit: number, lose: () => void) {
      const own = callers.get(caller) ?? { bytes: 0, coming: new Set(), answered: new Set() };
      callers.set(caller, own);
      own.coming.add(giveUp);
      // It grows with what has arrived: the pieces themselves could take many times as much.
      let buffer = Buffer.alloc(0);
      let size = 0;
      return {
        get size() {
          return size;
        },
        add(piece: Buffer): void {
          const needed = size + piece.length;
          if (needed > buffer.length) {
            const larger = Buffer.allocUnsafeSlow(Math.max(needed, Math.min(limit, 4 * size)));
            buffer.copy(larger, 0, 0, size);
            count(larger.length - buffer.length);
            buffer = larger;
          }
          size += piece.copy(buffer, size);
          makeRoom();
        },
        content: () => buffer.subarray(0, size),
        /** It is being answered from here on. */
        answer(): void {
          if (own.coming.delete(giveUp)) own.answered.add(giveUp);
        },
        release,
      };

      function giveUp(): void {
        release();
        lose();
      }

      function release(): void {
        if (!own.coming.delete(giveUp) && !own.answered.delete(giveUp)) return;
        if (own.coming.size + own.answered.size === 0) callers.delete(caller);
        count(-buffer.length);
        buffer = Buffer.alloc(0);
      }

      function count(bytes: number): void {
        own.bytes += bytes;
        taken += bytes;
      }
    },
  };

  function makeRoom(): void {
    while (taken > most) {
      const greatest = [...callers.values()].reduce((one, other) => (other.bytes > one.bytes ? other : one));
      const [giveUpOldest] = [...greatest.coming, ...greatest.answered];
      giveUpOldest?.();
    }
  }
}
