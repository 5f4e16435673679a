import { useVirtualizer, useWindowVirtualizer } from '@tanstack/vue-virtual';
import { computed, onScopeDispose, ref, watch, type ShallowRef } from 'vue';
import type { RowKey } from './table.ts';

/** Up to this many rows a table draws them all, which keeps the browser's own search useful. */
export const drawAllUpTo = 200;

interface Place {
  /** The scrolling box, and the body of the table within it. */
  box: Readonly<ShallowRef<HTMLElement | null>>;
  body: Readonly<ShallowRef<HTMLElement | null>>;
  /** The window scrolls, not the box. */
  flow: boolean;
}

export interface DrawnLine {
  index: number;
  /** The height of the lines left out before this one. */
  gap: number;
}

/** Which lines of a long table are drawn; their heights are measured as they come into view. */
export function useVirtualRows(keys: () => RowKey[], rowHeight: () => number, place: Place) {
  /** From the start of what scrolls to the first row. */
  const offset = ref(0);
  const isLong = computed(() => keys().length > drawAllUpTo);

  const options = computed(() => ({
    count: isLong.value ? keys().length : 0,
    estimateSize: rowHeight,
    getItemKey: (index: number) => keys()[index] ?? index,
    overscan: 12,
    scrollMargin: offset.value,
    scrollPaddingStart: place.flow ? 0 : offset.value,
    measureElement: (row: HTMLElement) => row.getBoundingClientRect().height,
  }));
  const virtualizer = place.flow
    ? useWindowVirtualizer<HTMLElement>(options)
    : useVirtualizer<HTMLElement, HTMLElement>(
        computed(() => ({ ...options.value, getScrollElement: () => place.box.value })),
      );

  function measureOffset() {
    const { body, box } = { body: place.body.value, box: place.box.value };
    if (!body || !box) return;
    const top = body.getBoundingClientRect().top;
    offset.value = Math.round(
      place.flow
        ? top + window.scrollY
        : top - box.getBoundingClientRect().top - box.clientTop + box.scrollTop,
    );
  }
  const observer = new ResizeObserver(measureOffset);
  watch(
    [place.box, isLong],
    ([box, long]) => {
      observer.disconnect();
      if (box && long) observer.observe(place.flow ? document.body : box);
    },
    { immediate: true, flush: 'post' },
  );
  onScopeDispose(() => observer.disconnect());

  const lines = computed<DrawnLine[]>(() => {
    if (!isLong.value) return keys().map((_, index) => ({ index, gap: 0 }));
    let end = offset.value;
    return virtualizer.value.getVirtualItems().map((item) => {
      const gap = item.start - end;
      end = item.end;
      return { index: item.index, gap };
    });
  });
  const rest = computed(() => {
    if (!isLong.value) return 0;
    const last = virtualizer.value.getVirtualItems().at(-1);
    return virtualizer.value.getTotalSize() - ((last?.end ?? offset.value) - offset.value);
  });

  return {
    lines,
    /** The height of the lines left out after the last one. */
    rest,
    isLong,
    measure: (row: HTMLElement | null) => {
      if (isLong.value) virtualizer.value.measureElement(row);
    },
    scrollTo: (index: number) => {
      if (isLong.value) virtualizer.value.scrollToIndex(index, { align: 'center' });
    },
  };
}
