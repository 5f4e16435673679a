import { onScopeDispose, reactive, watch } from 'vue';
import { isNavigationFailure, NavigationFailureType, useRoute, useRouter, type Router } from 'vue-router';

/**
 * What a page shows, as its address tells it: "back", a reload and a copied link find it again. What is as
 * usual stays out of the address; `follow` hears of a link that leads elsewhere on the same page. What is
 * named in `opens` opens something: that is a step of its own, which "back" takes back.
 *
 *     const shown = useAddress({ cauta: '', pagina: 1 });
 */
export function useAddress<Shown extends Record<string, string | number>>(
  usual: Shown,
  follow?: () => void,
  opens: (keyof Shown & string)[] = [],
): Shown {
  const route = useRoute();
  const router = useRouter();
  const { path } = route;

  const read = () =>
    Object.fromEntries(
      Object.entries(usual).map(([name, value]) => {
        const told = route.query[name] ?? value;
        return [name, typeof value === 'number' ? Number(told) || value : String(told)];
      }),
    );
  const shown = reactive(read());
  /** The next page is on its way, and this one still in view. */
  let isLeaving = false;

  watch(shown, () => {
    for (const [name, value] of Object.entries(shown)) {
      changes[name] = value === usual[name] ? undefined : String(value);
      if (opens.includes(name) && changes[name] && changes[name] !== route.query[name]) opening = true;
    }
    if (isLeaving) return writeWhileLeaving(router);
    clearTimeout(timer);
    const writeAll = () => void write(router, path);
    if (written < atOnce) queueMicrotask(writeAll);
    else timer = setTimeout(writeAll, 150);
  });
  const unwatch = watch(
    () => route.query,
    () => {
      const isOwn = writing || Object.keys(changes).length > 0 || route.path !== path;
      const told = read();
      if (isOwn || Object.keys(told).every((name) => told[name] === shown[name])) return;
      Object.assign(shown, told);
      follow?.();
    },
    { flush: 'sync' },
  );
  const stays = () => (isLeaving = false);
  const stops = [
    unwatch,
    router.beforeEach((to) => {
      isLeaving = to.path !== path;
      if (isLeaving) writeWhileLeaving(router);
    }),
    router.afterEach((_to, _from, failure) => {
      if (!isNavigationFailure(failure, NavigationFailureType.cancelled)) stays();
    }),
    router.onError(stays),
  ];
  onScopeDispose(() => stops.forEach((stop) => stop()));
  return shown as Shown;
}

/** Changes of all lists of a page, written together. */
let changes: Record<string, string | undefined> = {};
let opening = false;
let timer: ReturnType<typeof setTimeout> | undefined;
let writing = false;

/**
 * A reload finds what was chosen right before it. Browsers refuse more than a hundred addresses in ten seconds, though:
 * what a long typing changes is written when it rests.
 */
const atOnce = 30;
/** How many were written in the last ten seconds. */
let written = 0;

async function write(router: Router, path: string): Promise<void> {
  if (Object.keys(changes).length === 0) return;
  const { path: here, query } = router.currentRoute.value;
  const wanted = { ...query, ...changes };
  const isStep = opening;
  forgetChanges();
  if (here !== path) return;
  written += 1;
  setTimeout(() => (written -= 1), 10_000);
  writing = true;
  await router[isStep ? 'push' : 'replace']({ query: wanted });
  writing = false;
}

/** A replacement by the router would call off the way to the next page; "back" still finds the changes. */
function writeWhileLeaving(router: Router): void {
  clearTimeout(timer);
  const { path, query } = router.currentRoute.value;
  const wanted = router.resolve({ path, query: { ...query, ...changes } });
  const isChanged = Object.keys(changes).length > 0;
  forgetChanges();
  // "Back" has already gone to another entry of the history.
  const isHere = window.location.pathname === router.resolve(path).href;
  if (!isHere || !isChanged) return;
  window.history.replaceState({ ...window.history.state, current: wanted.fullPath }, '', wanted.href);
}

function forgetChanges(): void {
  changes = {};
  opening = false;
}
