import { computed, nextTick, ref, watch } from 'vue';
import type { TrialBalanceAccount } from '../../../../contract/importViews.ts';

/** The accounts whose code or name holds the text; without a text there are none. */
export function matchingAccounts(
  accounts: readonly TrialBalanceAccount[],
  search: string,
): TrialBalanceAccount[] {
  const text = search.toLowerCase();
  if (text === '') return [];
  return accounts.filter(({ account_id, account_description }) =>
    [account_id, account_description ?? ''].some((value) => value.toLowerCase().includes(text)),
  );
}

/** Leads from match to match; `reveal` brings an account into view. */
export function useAccountSearch(
  accounts: () => readonly TrialBalanceAccount[],
  reveal: (accountRow: number) => unknown,
) {
  const text = ref('');
  const position = ref(0);
  const ids = computed(() => matchingAccounts(accounts(), text.value).map(({ id }) => id));
  const matches = computed(() => new Set(ids.value));
  // Another tab may have fewer matches.
  const current = computed(() => Math.min(position.value, ids.value.length - 1));
  const currentId = computed(() => ids.value[current.value]);

  watch(text, async () => {
    position.value = 0;
    await nextTick();
    show();
  });

  /** The next match, or with -1 the one before; the ends meet. */
  function step(by: 1 | -1) {
    const count = ids.value.length;
    if (count === 0) return;
    position.value = (current.value + by + count) % count;
    show();
  }

  function show() {
    if (currentId.value !== undefined) reveal(currentId.value);
  }

  return { text, matches, current, currentId, step };
}
