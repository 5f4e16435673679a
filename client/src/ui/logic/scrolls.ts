import { onScopeDispose, ref, watchPostEffect, type Ref, type ShallowRef } from 'vue';

/** Whether a box has more than it shows: only then must the keyboard reach it. */
export function useScrolls(box: Readonly<ShallowRef<HTMLElement | null>>): Ref<boolean> {
  const scrolls = ref(false);
  const sizes = new ResizeObserver(() => {
    const { value } = box;
    if (value)
      scrolls.value = value.scrollWidth > value.clientWidth || value.scrollHeight > value.clientHeight;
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
