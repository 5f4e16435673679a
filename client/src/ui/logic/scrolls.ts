import { onScopeDispose, ref, watchPostEffect, type Ref, type ShallowRef } from 'vue';

/** Whether a box has more than it shows: only then must the keyboard reach it. */
export function useScrolls(box: Readonly<ShallowRef<HTMLElement | null>>): Ref<boolean> {
  const scrolls = ref(false);
  const observer = new ResizeObserver(() => {
    const { value } = box;
    if (value)
      scrolls.value = value.scrollWidth > value.clientWidth || value.scrollHeight > value.clientHeight;
  });
  watchPostEffect(() => {
    observer.disconnect();
    for (const part of box.value ? [box.value, ...box.value.children] : []) observer.observe(part);
  });
  onScopeDispose(() => observer.disconnect());
  return scrolls;
}
