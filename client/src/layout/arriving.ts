import { ref, type Ref } from 'vue';
import { isNavigationFailure, NavigationFailureType, type Router } from 'vue-router';

/** Whether a page keeps its visitor waiting: its code is fetched at the first visit. */
export function usePageArrival(router: Router): Ref<boolean> {
  const arriving = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function end() {
    clearTimeout(timer);
    arriving.value = false;
  }
  router.beforeEach(() => {
    clearTimeout(timer);
    timer = setTimeout(() => (arriving.value = true), 200);
  });
  // One that gave way to another says nothing about that one.
  router.afterEach((_to, _from, failure) => {
    if (!isNavigationFailure(failure, NavigationFailureType.cancelled)) end();
  });
  router.onError(end);
  return arriving;
}
