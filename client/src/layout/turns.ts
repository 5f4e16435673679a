import { computed, onScopeDispose, reactive, toRef } from 'vue';

/** What covers the page by itself, most urgent first. Only one is shown; the others wait. */
const turns = ['tour', 'invitation', 'news'] as const;
const wanted = reactive({ tour: false, invitation: false, news: false });

/** `wanted` says that this one has something to show, `shown` that its turn has come. */
export function useTurn(name: (typeof turns)[number]) {
  onScopeDispose(() => (wanted[name] = false));
  return {
    wanted: toRef(wanted, name),
    shown: computed(() => turns.find((turn) => wanted[turn]) === name),
  };
}
