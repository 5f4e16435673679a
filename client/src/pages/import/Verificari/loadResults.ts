import { computed, ref, watch } from 'vue';
import { apiClient } from '../../../api/client.ts';
import { keepLastImport } from '../../../stores/lastImport.ts';
import { useLoad } from '../../../ui/index.ts';
import { filterResults, groupVerificationRows, readResults, type ResultFilters } from './results.ts';

/** The most results that one reply holds. */
const rowLimit = 20_000;

/** The results of an import. They come all at once, so that filtering and grouping wait for nobody. */
export function useCheckResults(importId: string, filters: ResultFilters) {
  /** More than come at once: then the server filters. */
  const tooMany = ref(false);

  const ask = async (wanted?: Partial<ResultFilters>) => {
    const { data } = await apiClient.getVerificari(importId, { page: 1, limit: rowLimit, ...wanted });
    return readResults(data);
  };
  const wanted = () => ({ status: filters.status, categorie: filters.categorie });
  const isFiltered = () => filters.status !== '' || filters.categorie !== '';
  const state = useLoad(async () => {
    if (tooMany.value && isFiltered()) return ask(wanted());
    const all = await ask();
    tooMany.value = all.total > all.rows.length;
    return tooMany.value && isFiltered() ? ask(wanted()) : all;
  });
  watch(
    () => [filters.status, filters.categorie],
    () => tooMany.value && state.load(),
  );
  // Not with the reply: it may come when another import is open already.
  watch(state.data, () => keepLastImport(importId));

  const results = computed(() => {
    const { value } = state.data;
    return value && !tooMany.value ? filterResults(value, filters) : value;
  });
  const groups = computed(() => groupVerificationRows(results.value?.rows ?? []));
  return { state, results, groups };
}
