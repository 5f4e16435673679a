import { watch } from 'vue';
import { apiErrorText, useLatest, useLoad, type Load } from '../../../ui/index.ts';

/**
 * The declaration that a form makes. What it depends on is watched: a change makes it anew under the declarant's hands,
 * unless `again` has nothing to ask for.
 */
export function useDeclaration<Declaration>(
  first: () => Promise<Declaration>,
  dependsOn: () => unknown,
  again: (shown: Declaration) => Promise<Declaration> | null,
): Load<never[], Declaration> {
  const declaration = useLoad(first);
  void declaration.load();
  const latest = useLatest();
  watch(
    () => declaration.data.value && JSON.stringify(dependsOn()),
    async (_now, before) => {
      const shown = declaration.data.value;
      // The first reply fills the form itself.
      const asked = before === undefined || !shown ? null : again(shown);
      const isLatest = latest();
      if (!asked) return;
      try {
        const made = await asked;
        if (!isLatest()) return;
        declaration.data.value = made;
        declaration.error.value = null;
      } catch (failure) {
        if (isLatest()) declaration.error.value = apiErrorText(failure);
      }
    },
  );
  return declaration;
}
