import { computed, nextTick, ref, watch, type Ref } from 'vue';

/**
 * A search that hides no row: it leads through a table from match to match, and the ends meet.
 *
 *     const search = useMatches((text) => idsOfRowsWith(text), (id) => table.value?.scrollTo(id));
 */
export function useMatches(
  find: (text: string) => number[],
  reveal: (row: number) => unknown,
  text: Ref<string> = ref(''),
) {
  const wanted = ref(0);
  const ids = computed(() => find(text.value));
  const matches = computed(() => new Set(ids.value));
  // Other rows may hold fewer matches.
  const position = computed(() => Math.min(wanted.value, ids.value.length - 1));
  const current = computed(() => ids.value[position.value]);

  async function visit(match: number) {
    wanted.value = match;
    await nextTick();
    if (current.value !== undefined) void reveal(current.value);
  }

  /** The next match, or with -1 the one before. */
  function step(by: 1 | -1) {
    const count = ids.value.length;
    if (count > 0) void visit((position.value + by + count) % count);
  }

  const restart = () => visit(0);
  watch(text, restart);

  return { text, matches, position, current, step, restart };
}
