import { computed, onScopeDispose, watch, type ComputedRef } from 'vue';
import { useLoad, type Load } from '../../../ui/index.ts';

export interface FormDeclaration<Declaration> extends Pick<
  Load<[], unknown>,
  'loading' | 'waiting' | 'error' | 'reload'
> {
  /** Of whichever period: what it says of the import holds for all. */
  latest: ComputedRef<Declaration | undefined>;
  /** Of the period that the form names: none while that is worked out, nor when it cannot be. */
  current: ComputedRef<Declaration | undefined>;
}

/**
 * The declaration that a form makes. The first one fills the form; from then on the form says what is declared, and a
 * change makes it anew under the declarant's hands, unless `again` has nothing to ask for. A question that nobody waits
 * for any more is given up, since its answer may cost the server a whole import.
 */
export function useDeclaration<Declaration>({
  first,
  period,
  dependsOn,
  again,
}: {
  first: (signal: AbortSignal) => Promise<Declaration>;
  /** What the form says of the period. */
  period: () => unknown;
  /** What else of the form changes the declaration. */
  dependsOn: () => unknown;
  again: (known: Declaration, signal: AbortSignal) => Promise<Declaration> | null;
}): FormDeclaration<Declaration> {
  let asking = new AbortController();
  const giveUp = () => asking.abort();
  const newQuestion = () => {
    giveUp();
    asking = new AbortController();
    return asking.signal;
  };
  onScopeDispose(giveUp);

  const chosen = computed(() => JSON.stringify(period()));
  const state: Load<[], { made: Declaration; of: string }> = useLoad(async () => {
    const signal = newQuestion();
    const known = state.data.value;
    if (!known) return { made: await first(signal), of: chosen.value };
    const of = chosen.value;
    const made = await again(known.made, signal);
    return made ? { made, of } : known;
  });
  void state.load();

  const latest = computed(() => state.data.value?.made);
  watch(
    () => latest.value && chosen.value + JSON.stringify(dependsOn()),
    (_now, before) => before !== undefined && state.load(),
  );

  const { loading, waiting, error, reload } = state;
  const current = computed(() => (state.data.value?.of === chosen.value ? latest.value : undefined));
  return { loading, waiting, error, reload, latest, current };
}
