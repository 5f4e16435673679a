import { computed, ref, watch, type WritableComputedRef } from 'vue';
import { useLoad, type Load } from './load.ts';

export interface PagedLoad<Page> extends Load<[page: number], Page> {
  /** The page in view, or the one on its way. Setting it asks for it: `<Pagination v-model:page="page" …>`. */
  page: WritableComputedRef<number>;
}

/**
 * A list that the server hands out page by page; otherwise like `useLoad`. What is sought in it is the `question`, told
 * anew with each page that is asked for: what was found for another one goes at once.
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
  // The page is no parameter: the one in view stays while another is on its way.
  let wanted = 1;
  const state = useLoad((asked: unknown) => request(wanted, asked));
  const load = (page: number) => {
    wanted = page;
    return state.load(question?.());
  };
  const current = ref(1);
  // The reply tells which page it is; when none came, the reader still has the one before.
  watch(state.loading, (loading) => !loading && (current.value = state.data.value?.page ?? 1));

  const page = computed({
    get: () => current.value,
    set(page) {
      current.value = page;
      void load(page);
    },
  });
  return { ...state, load, page };
}
