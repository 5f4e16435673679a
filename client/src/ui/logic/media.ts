import { onScopeDispose, ref, watch, type Ref } from 'vue';
import { usePrinting } from './printing.ts';

/** An upright sheet of A4 within its margins, in rem. */
const paperWidth = 45;

/**
 * Whether the window fits the query, now and from now on. While the page is printed the sheet answers: the browser
 * itself tells its width only when the sheets are counted, and a page that changes then has empty ones at its end.
 */
export function useMedia(query: `(${'min' | 'max'}-width: ${number}rem)`): Ref<boolean> {
  const media = window.matchMedia(query);
  const printing = usePrinting();
  const matches = ref(media.matches);
  const follow = () => (matches.value = printing.value ? paperFits(query) : media.matches);
  watch(printing, follow, { flush: 'sync' });
  media.addEventListener('change', follow);
  onScopeDispose(() => media.removeEventListener('change', follow));
  return matches;
}

function paperFits(query: string): boolean {
  const width = Number.parseFloat(query.slice('(min-width: '.length));
  return query.startsWith('(min') ? paperWidth >= width : paperWidth <= width;
}
