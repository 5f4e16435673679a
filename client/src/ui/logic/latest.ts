import { onScopeDispose } from 'vue';

/**
 * Keeps a slow reply from overtaking a newer one. Each area of a page has its own:
 *
 *     const isLatest = latest();
 *     const reply = await apiClient.getConturi(id);
 *     if (isLatest()) conturi.value = reply;
 *
 * A reply that arrives after the page was left is never the latest.
 */
export function useLatest(): () => () => boolean {
  let newest = 0;
  onScopeDispose(() => newest++, true);
  return () => {
    const turn = ++newest;
    return () => turn === newest;
  };
}
