import { computed, shallowRef } from 'vue';
import type { RowKey } from './table.ts';

interface Rows {
  /** The rows that take the focus, in their order. */
  keys: () => RowKey[];
  focus: (key: RowKey) => Promise<void>;
}

const page = 10;
const moves: Record<string, (index: number, last: number) => number> = {
  ArrowDown: (index) => index + 1,
  ArrowUp: (index) => index - 1,
  PageDown: (index) => index + page,
  PageUp: (index) => index - page,
  Home: () => 0,
  End: (_, last) => last,
};

/** Tab reaches one row of a table; from there the arrows lead on. */
export function useRowFocus({ keys, focus }: Rows) {
  const chosen = shallowRef<RowKey>();
  const focusKey = computed(() => (keys().some((key) => key === chosen.value) ? chosen.value : keys()[0]));

  /** Whether the key was one that moves. */
  function move(from: RowKey, pressed: string): boolean {
    const all = keys();
    const last = all.length - 1;
    const target = moves[pressed]?.(all.indexOf(from), last);
    if (target === undefined) return false;
    chosen.value = all[Math.min(Math.max(target, 0), last)];
    if (chosen.value !== undefined) void focus(chosen.value);
    return true;
  }

  return { focusKey, move, take: (key: RowKey) => (chosen.value = key) };
}
