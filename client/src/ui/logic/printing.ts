import { onScopeDispose, ref, type Ref } from 'vue';

/** Whether the page is being printed: paper neither scrolls nor narrows, so whatever is drawn in part is drawn whole. */
export function usePrinting(): Ref<boolean> {
  const printing = ref(false);
  const begin = () => (printing.value = true);
  const end = () => (printing.value = false);
  window.addEventListener('beforeprint', begin);
  window.addEventListener('afterprint', end);
  onScopeDispose(() => {
    window.removeEventListener('beforeprint', begin);
    window.removeEventListener('afterprint', end);
  });
  return printing;
}
