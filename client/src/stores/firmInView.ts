import { onScopeDispose, readonly, shallowRef, watch } from 'vue';

export interface FirmInView {
  company_name: string | null;
  cui: string;
}

const firm = shallowRef<FirmInView | null>();

/** The firm whose figures a page shows by its own choice, null before one is made; undefined on every other page. */
export const firmInView = readonly(firm);

/** A page with a choice of its own tells the top bar, which would name another firm above its figures. */
export function tellFirmInView(chosen: () => FirmInView | null | undefined): void {
  watch(chosen, (now) => (firm.value = now ?? null), { immediate: true });
  onScopeDispose(() => (firm.value = undefined));
}
