/**
 * How much may happen for each key within some time. `take` notes one more and answers how to take that back,
 * or null where there is no room.
 */
export function quota(limit: number, milliseconds: number) {
  const taken = new Map<string | number, number>();
  return {
    take(key: string | number): (() => void) | null {
      const count = taken.get(key) ?? 0;
      if (count >= limit) return null;
      taken.set(key, count + 1);
      let isOver = false;
      const giveBack = () => {
        if (isOver) return;
        isOver = true;
        clearTimeout(end);
        const left = (taken.get(key) ?? 0) - 1;
        if (left > 0) taken.set(key, left);
        else taken.delete(key);
      };
      const end = setTimeout(giveBack, milliseconds).unref();
      return giveBack;
    },
  };
}
