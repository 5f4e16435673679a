import { getCurrentInstance, onScopeDispose, ref, type Ref } from 'vue';

/**
 * Whether the page is being printed: paper neither scrolls nor narrows, so whatever is drawn in part is drawn whole. The
 * component that asks is drawn anew at once: Firefox copies the page for its sheets before Vue's next turn comes.
 */
export function usePrinting(): Ref<boolean> {
  const printing = ref(false);
  const component = getCurrentInstance();
  const begin = () => {
    printing.value = true;
    if (component?.isMounted) component.update();
  };
  const end = () => (printing.value = false);
  window.addEventListener('beforeprint', begin);
  window.addEventListener('afterprint', end);
  onScopeDispose(() => {
    window.removeEventListener('beforeprint', begin);
    window.removeEventListener('afterprint', end);
  });
  return printing;
}
