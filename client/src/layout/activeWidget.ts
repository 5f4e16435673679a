import { readonly, ref } from 'vue';

export type Widget = 'cif' | 'ai';

const activeWidget = ref<Widget | null>(null);

/** The floating widget that is open; each closes itself when the other opens. */
export function useActiveWidget() {
  return {
    activeWidget: readonly(activeWidget),
    setActiveWidget: (widget: Widget | null) => void (activeWidget.value = widget),
  };
}
