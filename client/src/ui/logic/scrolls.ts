import { onScopeDispose, ref, watchPostEffect, type Ref, type ShallowRef } from 'vue';

/** Whether a box has more than it shows. */
export const hasMore = (box: HTMLElement) =>
  box.scrollWidth > box.clientWidth || box.scrollHeight > box.clientHeight;

/** The same at any time: only then must the keyboard reach it. */
export function useScrolls(box: Readonly<ShallowRef<HTMLElement | null>>): Ref<boolean> {
  const scrolls = ref(false);
  const sizes = new ResizeObserver(() => {
    if (box.value) scrolls.value = hasMore(box.value);
  });
  const observeParts = () => {
    sizes.disconnect();
    for (const part of box.value ? [box.value, ...box.value.children] : []) sizes.observe(part);
  };
  const parts = new MutationObserver(observeParts);
  watchPostEffect(() => {
    parts.disconnect();
    if (box.value) parts.observe(box.value, { childList: true });
    observeParts();
  });
  onScopeDispose(() => {
    sizes.disconnect();
    parts.disconnect();
  });
  return scrolls;
}
