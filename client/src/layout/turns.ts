import { computed, onScopeDispose, reactive } from 'vue';

/** What covers the page by itself, most urgent first. Only one is shown; the others wait. */
const turns = ['tour', 'invitation', 'firstSync', 'news'] as const;
type Turn = (typeof turns)[number];
const wanted = reactive({ tour: false, invitation: false, firstSync: false, news: false });

/** These ask something: whoever is about to answer must not press a button of another. */
const questions: Turn[] = ['invitation', 'firstSync'];
const current = computed<Turn | undefined>((before) =>
  before && questions.includes(before) && wanted[before] ? before : turns.find((turn) => wanted[turn]),
);

/** `wanted` says that this one has something to show, `shown` that its turn has come. */
export function useTurn(name: Turn) {
  let isGone = false;
  onScopeDispose(() => {
    isGone = true;
    wanted[name] = false;
  });
  return {
    wanted: computed({
      get: () => wanted[name],
      // A page may hear only after it was left that it has something to ask.
      set: (value) => (wanted[name] = value && !isGone),
    }),
    shown: computed(() => current.value === name),
  };
}
