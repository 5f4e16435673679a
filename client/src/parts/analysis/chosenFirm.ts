import { watch, type ComputedRef } from 'vue';
import { useLoad, type Load } from '../../ui/index.ts';
import { useAddress } from '../address.ts';
import { useFirmWork, type FirmWork } from '../import/underWay.ts';

/**
 * The company that a page's address names, and what the server says of it, asked for with every choice and as the
 * `work` on its files goes on.
 *
 *     const { shown, state, work } = useChosenFirm(async (cui) => (await apiClient.getIstoricVerificari(cui)).data);
 *     <ComparisonFirmPicker v-model="shown.firma" :work="work" />
 *     <LoadArea v-if="shown.firma" :state="state" …>
 */
export function useChosenFirm<Data>(request: (cui: string) => Promise<Data>): {
  shown: { firma: string };
  state: Load<[string], Data>;
  work: ComputedRef<FirmWork>;
} {
  const shown = useAddress({ firma: '' });
  const state = useLoad(request);
  watch(
    () => shown.firma,
    (cui) => cui && state.load(cui),
    { immediate: true },
  );
  return { shown, state, work: useFirmWork(() => shown.firma, state) };
}
