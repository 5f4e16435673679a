import { onScopeDispose, ref, watch, watchPostEffect, type Ref, type ShallowRef } from 'vue';

/** The index of the row that runs under the sticky head of a table that flows with the page; null at its start. */
export function useTopRow(
  body: Readonly<ShallowRef<HTMLTableSectionElement | null>>,
  drawn: () => unknown,
  isWanted: () => boolean,
): Ref<number | null> {
  const top = ref<number | null>(null);
  let frame = 0;

  function look() {
    const head = body.value?.parentElement?.querySelector('thead th')?.getBoundingClientRect();
    const edge =
      head && (body.value?.getBoundingClientRect().top ?? 0) < head.bottom - 1 ? head.bottom : null;
    const rows = edge === null ? [] : [...(body.value?.rows ?? [])];
    const row = rows.find((one) => one.dataset.index && one.getBoundingClientRect().bottom > (edge ?? 0) + 1);
    top.value = row ? Number(row.dataset.index) : null;
  }
  const follow = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(look);
  };
  watchPostEffect((onCleanup) => {
    if (!isWanted()) return;
    window.addEventListener('scroll', follow, { passive: true });
    onCleanup(() => window.removeEventListener('scroll', follow));
  });
  // Rows of a long table come after the scrolling.
  watch(drawn, () => isWanted() && follow(), { flush: 'post' });
  onScopeDispose(() => cancelAnimationFrame(frame));
  return top;
}
