import { computed, ref, watch, type WritableComputedRef } from 'vue';
import { useLoad, type Load } from './load.ts';

export interface PagedLoad<Page> extends Load<[page: number], Page> {
  /** The page in view, or the one on its way. Setting it asks for it: `<Pagination v-model:page="page" …>`. */
  page: WritableComputedRef<number>;
}

/**
 * A list that the server hands out page by page; otherwise like `useLoad`. What is sought in it is the `question`, told
 * anew with each page that is asked for: what was found for another one stays until this one is answered, or fails.
 *
 *     usePagedLoad(async (page, search) => (await …).data, () => shown.cauta)
 */
export function usePagedLoad<Page extends { page: number }>(
  request: (page: number) => Promise<Page>,
): PagedLoad<Page>;
export function usePagedLoad<Page extends { page: number }, Question>(
  request: (page: number, question: Question) => Promise<Page>,
  question: () => Question,
): PagedLoad<Page>;
export function usePagedLoad<Page extends { page: number }>(
  request: (page: number, question?: unknown) => Promise<Page>,
  question?: () => unknown,
): PagedLoad<Page> {
  // These are no parameters: the page in view stays while another is on its way, or who types would see the list blink.
  let wanted = 1;
  let asked: unknown;
  let isOther = false;
  const state = useLoad(() => request(wanted, asked));
  const load = (page: number) => {
    const next = question?.();
    isOther ||= JSON.stringify(next) !== JSON.stringify(asked);
    wanted = page;
    asked = next;
    return state.load();
  };
  const current = ref(1);
  watch(state.loading, (loading) => {
    if (loading) return;
    if (isOther && state.error.value) state.data.value = undefined;
    isOther = false;
    // The reply tells which page it is; when none came, the reader still has the one before.
    current.value = state.data.value?.page ?? 1;
  });

  const page = computed({
    get: () => current.value,
    set(page) {
      current.value = page;
      void load(page);
    },
  });
  return { ...state, load, page };
}
