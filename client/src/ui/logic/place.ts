import { onMounted, onScopeDispose, watch, type ShallowRef } from 'vue';

/**
 * The browser keeps a state with every entry of its history. What a visitor had open or scrolled to is
 * written there, and read when "back" or a reload returns, until the visitor does something else.
 */
let returning = true;
if (typeof window !== 'undefined') {
  window.addEventListener('popstate', () => (returning = true), true);
  for (const act of ['pointerdown', 'keydown', 'wheel', 'touchstart']) {
    window.addEventListener(act, () => (returning = false), { capture: true, passive: true });
  }
}

const nameHere = (name: string) => `${window.location.pathname} ${name}`;

export function keepPlace(name: string, value: unknown): void {
  const { state } = window.history;
  window.history.replaceState({ ...state, kept: { ...state?.kept, [nameHere(name)]: value } }, '');
}

/** What was kept under the name; nothing on a new visit. */
export function keptPlace<Value>(name: string): Value | undefined {
  return returning ? window.history.state?.kept?.[nameHere(name)] : undefined;
}

/** A box that scrolls by itself is found where it was left, once it `isFilled`. */
export function useKeptScroll(
  box: Readonly<ShallowRef<HTMLElement | null>>,
  name: string,
  isFilled: () => boolean,
): void {
  const kept = keptPlace<[left: number, top: number]>(name);
  if (kept) {
    const stop = watch(
      () => box.value !== null && isFilled(),
      (filled) => {
        if (!filled) return;
        if (returning) box.value?.scrollTo(...kept);
        queueMicrotask(() => stop());
      },
      { immediate: true, flush: 'post' },
    );
  }

  let timer: ReturnType<typeof setTimeout> | undefined;
  const { pathname } = window.location;
  const keep = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      const { value } = box;
      if (value && window.location.pathname === pathname)
        keepPlace(name, [value.scrollLeft, value.scrollTop]);
    }, 100);
  };
  onMounted(() => box.value?.addEventListener('scroll', keep, { passive: true }));
  onScopeDispose(() => clearTimeout(timer));
}

/** Waits for the data that make the page as long as it was; false when it stays shorter, or the visitor does something else. */
export function whenLongEnough(top: number): Promise<boolean> {
  const isLong = () => document.documentElement.scrollHeight - window.innerHeight >= top;
  return new Promise((resolve) => {
    const end = performance.now() + 10_000;
    const look = () => {
      if (returning && isLong()) resolve(true);
      else if (!returning || performance.now() > end) resolve(false);
      else requestAnimationFrame(look);
    };
    look();
  });
}
