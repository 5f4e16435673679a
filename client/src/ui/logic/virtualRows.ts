import {
  defaultRangeExtractor,
  measureElement,
  useVirtualizer,
  useWindowVirtualizer,
  type Range,
} from '@tanstack/vue-virtual';
import { computed, onScopeDispose, ref, watch, type ShallowRef } from 'vue';
import type { RowKey } from './table.ts';

/** Up to this many rows a table draws them all, which keeps the browser's own search useful. */
export const drawAllUpTo = 200;

interface Table {
  /** The scrolling box, and the body of the table within it. */
  box: Readonly<ShallowRef<HTMLElement | null>>;
  body: Readonly<ShallowRef<HTMLElement | null>>;
  /** The window scrolls, not the box. */
  flow: boolean;
  keys: () => RowKey[];
  /** What a row is taken for until it is measured. */
  rowHeight: number;
  /** The row that is drawn wherever the table stands, because it has the focus. */
  kept: () => number;
}

/** Which rows of a long table are drawn. Heights may differ: each is measured as it comes into view. */
export function useVirtualRows({ box, body, flow, keys, rowHeight, kept }: Table) {
  /** From the start of what scrolls to the first row. */
  const offset = ref(0);
  const isLong = computed(() => keys().length > drawAllUpTo);

  const options = computed(() => ({
    count: isLong.value ? keys().length : 0,
    estimateSize: () => rowHeight,
    getItemKey: (index: number) => keys()[index] ?? index,
    rangeExtractor: (range: Range) => withKept(defaultRangeExtractor(range), kept()),
    overscan: 12,
    scrollMargin: offset.value,
    // The library rounds what the browser tells; the rows would shift by fractions of a pixel.
    measureElement: (...measured: Parameters<typeof measureElement<HTMLElement>>) =>
      measured[1]?.borderBoxSize[0]?.blockSize ?? measureElement(...measured),
  }));
  const virtualizer = flow
    ? useWindowVirtualizer<HTMLElement>(options)
    : useVirtualizer<HTMLElement, HTMLElement>(
        computed(() => ({ ...options.value, getScrollElement: () => box.value })),
      );

  function measureOffset() {
    if (!body.value || !box.value) return;
    const start = flow ? -window.scrollY : box.value.getBoundingClientRect().top - box.value.scrollTop;
    offset.value = Math.round(body.value.getBoundingClientRect().top - start);
  }
  const observer = new ResizeObserver(measureOffset);
  onScopeDispose(() => observer.disconnect());
  watch(
    [box, isLong],
    () => {
      observer.disconnect();
      if (box.value && isLong.value) observer.observe(flow ? document.body : box.value);
    },
    { immediate: true, flush: 'post' },
  );

  const drawn = computed(() => {
    if (!isLong.value) return keys().map((_, index) => ({ index, gap: 0 }));
    return withGaps(virtualizer.value.getVirtualItems(), offset.value);
  });
  /** The height of the rows left out after the last drawn one. */
  const rest = computed(() => {
    if (!isLong.value) return 0;
    const end = virtualizer.value.getVirtualItems().at(-1)?.end ?? offset.value;
    return offset.value + virtualizer.value.getTotalSize() - end;
  });

  function measure(row: unknown) {
    if (isLong.value) virtualizer.value.measureElement(row instanceof HTMLElement ? row : null);
  }

  /** Scrolls to a row, which is drawn on the way, and gives its element. */
  async function reveal(index: number, position: ScrollIntoViewOptions): Promise<HTMLElement | null> {
    const find = () => body.value?.querySelector<HTMLElement>(`[data-index="${index}"]`) ?? null;
    if (!find()) virtualizer.value.scrollToIndex(index, { align: 'center' });
    for (let frame = 0; !find() && frame < 30; frame++) await new Promise(requestAnimationFrame);
    const row = find();
    row?.scrollIntoView(position);
    return row;
  }

  return { drawn, rest, isLong, measure, reveal };
}

/** The drawn rows, each with the height of the rows left out before it. */
export function withGaps(items: { index: number; start: number; end: number }[], start: number) {
  return items.map((item, position) => ({
    index: item.index,
    gap: item.start - (items[position - 1]?.end ?? start),
  }));
}

export function withKept(indexes: number[], kept: number): number[] {
  if (kept < 0 || indexes.includes(kept)) return indexes;
  return [...indexes, kept].sort((a, b) => a - b);
}
