import { onScopeDispose, ref, type Ref } from 'vue';

/** An upright sheet of A4 within its margins, in rem. */
const paperWidth = 45;

/**
 * Whether the window fits the query, now and from now on. While the page is printed the sheet answers: the browser
 * itself tells its width only when the sheets are counted, and a page that changes then has empty ones at its end.
 */
export function useMedia(query: `(${'min' | 'max'}-width: ${number}rem)`): Ref<boolean> {
  const media = window.matchMedia(query);
  const matches = ref(media.matches);
  let printing = false;
  const follow = () => {
    if (!printing) matches.value = media.matches;
  };
  const begin = () => {
    printing = true;
    const width = Number.parseFloat(query.slice('(min-width: '.length));
    matches.value = query.startsWith('(min') ? paperWidth >= width : paperWidth <= width;
  };
  const end = () => {
    printing = false;
    follow();
  };
  media.addEventListener('change', follow);
  window.addEventListener('beforeprint', begin);
  window.addEventListener('afterprint', end);
  onScopeDispose(() => {
    media.removeEventListener('change', follow);
    window.removeEventListener('beforeprint', begin);
    window.removeEventListener('afterprint', end);
  });
  return matches;
}
