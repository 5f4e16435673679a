import {
  defaultRangeExtractor,
  measureElement,
  useVirtualizer,
  useWindowVirtualizer,
  type Range,
} from '@tanstack/vue-virtual';
import { computed, nextTick, onScopeDispose, ref, watch, type Ref, type ShallowRef } from 'vue';
import type { RowKey } from './table.ts';

/** Up to this many rows a table draws them all, which keeps the browser's own search useful. */
const drawAllUpTo = 200;
/** But not at once: the first rows stand after the time that a long table takes, the others follow. */
const drawAtOnce = 40;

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
  /** Paper has every row. */
  printing: Readonly<Ref<boolean>>;
}

/** Which rows of a long table are drawn. Heights may differ: each is measured as it comes into view. */
export function useVirtualRows({ box, body, flow, keys, rowHeight, kept, printing }: Table) {
  /** From the start of what scrolls to the first row. */
  const offset = ref(0);
  const isLong = computed(() => keys().length > drawAllUpTo);

  const ready = ref(drawAtOnce);
  let timer: ReturnType<typeof setTimeout> | undefined;
  watch(
    () => !isLong.value && ready.value < keys().length && ready.value,
    (isPartial) => {
      clearTimeout(timer);
      if (isPartial) timer = setTimeout(() => (ready.value += drawAtOnce), 30);
    },
    { immediate: true, flush: 'post' },
  );
  onScopeDispose(() => clearTimeout(timer));

  /** A table that grows long keeps the heights of its rows, and with them the place of its reader. */
  const heights = new Map<RowKey, number>();
  watch(keys, (_, before) => {
    if (!isLong.value || before.length > drawAllUpTo || !body.value) return;
    measureOffset();
    for (const row of body.value.children) {
      const key = row instanceof HTMLElement ? before[Number(row.dataset.index)] : undefined;
      if (key !== undefined) heights.set(key, row.getBoundingClientRect().height);
    }
  });

  const options = computed(() => ({
    count: isLong.value ? keys().length : 0,
    estimateSize: (index: number) => heights.get(keys()[index] ?? '') ?? rowHeight,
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
    if (!isLong.value || printing.value) {
      const count = printing.value ? keys().length : Math.min(ready.value, keys().length);
      return Array.from({ length: count }, (_, index) => ({ index, gap: 0 }));
    }
    return withGaps(virtualizer.value.getVirtualItems(), offset.value);
  });
  /** The height of the rows left out after the last drawn one. */
  const rest = computed(() => {
    if (printing.value) return 0;
    if (!isLong.value) return Math.max(0, keys().length - ready.value) * rowHeight;
    const end = virtualizer.value.getVirtualItems().at(-1)?.end ?? offset.value;
    return offset.value + virtualizer.value.getTotalSize() - end;
  });

  const arrived: HTMLElement[] = [];
  /** New rows are measured together: each on its own, the browser would lay out the table for every one. */
  function measure(row: unknown) {
    if (!isLong.value || printing.value) return;
    if (!(row instanceof HTMLElement)) virtualizer.value.measureElement(null);
    else if (arrived.push(row) === 1) void nextTick(measureArrived);
  }
  function measureArrived() {
    for (const row of arrived.splice(0)) virtualizer.value.measureElement(row);
  }

  /** Scrolls to a row, which is drawn on the way, and gives its element. */
  async function reveal(index: number, position: ScrollIntoViewOptions): Promise<HTMLElement | null> {
    const find = () => body.value?.querySelector<HTMLElement>(`[data-index="${index}"]`) ?? null;
    if (!isLong.value) ready.value = Math.max(ready.value, index + 1);
    else if (!find()) virtualizer.value.scrollToIndex(index, { align: 'center' });
    for (let frame = 0; !find() && frame < 30; frame++) await new Promise(requestAnimationFrame);
    const row = find();
    if (row && box.value && !flow && position.block === 'center') centre(row, box.value);
    else row?.scrollIntoView(position);
    return row;
  }

  /** Rows come and go, or still follow: the columns must not move with them. */
  const isPartial = computed(() => keys().length > drawAtOnce);
  return { drawn, rest, isLong, isPartial, measure, reveal };
}

/** The page moves only until the whole box shows: it stays under a reader who steps from match to match. */
function centre(row: HTMLElement, box: HTMLElement) {
  const [inner, outer] = [row.getBoundingClientRect(), box.getBoundingClientRect()];
  const top = inner.top + inner.height / 2 - (outer.top + outer.height / 2);
  box.scrollBy({ top, behavior: 'smooth' });
  box.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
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
