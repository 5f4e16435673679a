import { shallowReactive } from 'vue';
import type { BalanceComparison } from '../../../../../contract/balanceComparison.ts';
import { apiClient } from '../../../api/client.ts';
import { apiErrorText, useToast } from '../../../ui/index.ts';
import type { CheckRow } from './details.ts';

/** The lists that the user sets beside the partners of an account, by the result that asks for one. */
export function useComparisons(importId: string) {
  const toast = useToast();
  const results = shallowReactive(new Map<number, BalanceComparison>());
  /** Those whose list is being read. */
  const busy = shallowReactive(new Set<number>());

  async function compare({ id, _compare }: CheckRow, file: File): Promise<void> {
    if (!_compare) return;
    const form = new FormData();
    for (const [field, value] of Object.entries(_compare)) form.append(field, value);
    form.append('file', file);
    busy.add(id);
    try {
      results.set(id, (await apiClient.compareBalanta(importId, form)).data);
    } catch (failure) {
      toast.error('Eroare la comparație', apiErrorText(failure));
    }
    busy.delete(id);
  }

  /** Opens the file chooser; the same file can be chosen again. */
  function choose(result: CheckRow): void {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept: '.xlsx,.xls,.csv' });
    input.addEventListener('change', () => {
      const [file] = input.files ?? [];
      if (file) void compare(result, file);
    });
    input.click();
  }

  return { results, busy, choose };
}
