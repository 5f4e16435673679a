import { onScopeDispose, watch } from 'vue';
import { apiErrorText, useLoad, type Load } from '../../../ui/index.ts';

/**
 * The declaration that a form makes. What it depends on is watched: a change makes it anew under the declarant's hands,
 * unless `again` has nothing to ask for. A question that nobody waits for any more is given up, since its answer may
 * cost the server a whole import.
 */
export function useDeclaration<Declaration>(
  first: (signal: AbortSignal) => Promise<Declaration>,
  dependsOn: () => unknown,
  again: (shown: Declaration, signal: AbortSignal) => Promise<Declaration> | null,
): Load<never[], Declaration> {
  let asking = new AbortController();
  const giveUp = () => asking.abort();
  const newQuestion = () => {
    giveUp();
    asking = new AbortController();
    return asking.signal;
  };
  onScopeDispose(giveUp);

  const declaration = useLoad(() => first(newQuestion()));
  void declaration.load();
  watch(
    () => declaration.data.value && JSON.stringify(dependsOn()),
    async (_now, before) => {
      const shown = declaration.data.value;
      // The first reply fills the form itself.
      if (before === undefined || !shown) return;
      const signal = newQuestion();
      try {
        const made = await again(shown, signal);
        if (!made || signal.aborted) return;
        declaration.data.value = made;
        declaration.error.value = null;
      } catch (failure) {
        if (!signal.aborted) declaration.error.value = apiErrorText(failure);
      }
    },
  );
  return declaration;
}
