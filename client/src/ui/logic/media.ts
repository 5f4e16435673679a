import { onScopeDispose, ref, type Ref } from 'vue';

/** Whether the window fits the query, for example "(max-width: 40rem)", now and from now on. */
export function useMedia(query: string): Ref<boolean> {
  const media = window.matchMedia(query);
  const matches = ref(media.matches);
  const follow = () => (matches.value = media.matches);
  media.addEventListener('change', follow);
  onScopeDispose(() => media.removeEventListener('change', follow));
  return matches;
}
