import { defineAsyncComponent, type Component } from 'vue';
import type { Router } from 'vue-router';
import { keptInWindow } from '../stores/kept.ts';
import { confirm, useToast } from '../ui/index.ts';

/**
 * An open window knows the files of the version that it was loaded with, and an update takes them away: a page whose code
 * cannot be fetched is opened by loading the window anew at its address. Not so the first page of a window, which would
 * load itself for ever.
 */
export function openAfterUpdates(router: Router): void {
  let wanted: unknown;
  let isFirst = true;
  router.beforeEach((to) => void (wanted = to));
  router.afterEach(() => void (isFirst = false));
  router.onError(async (_failure, to) => {
    const canReload = !isFirst && (await isServerThere());
    isFirst = false;
    // Something else was chosen meanwhile.
    if (to !== wanted) return;
    if (!canReload) {
      useToast().error(
        'Pagina nu s-a deschis',
        'Verificați conexiunea și încercați din nou. Dacă nu ajută, reîncărcați fereastra.',
      );
    } else if (await mayReload()) {
      window.location.assign(router.resolve(to.fullPath).href);
    }
  });
}

async function isServerThere(): Promise<boolean> {
  const request = { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(10_000) } as const;
  return fetch(import.meta.env.BASE_URL, request).then(
    ({ ok }) => ok,
    () => false,
  );
}

async function mayReload(): Promise<boolean> {
  const kept = keptInWindow();
  if (kept.length === 0) return true;
  return confirm({
    title: 'Reîncărcați fereastra?',
    text: `Aplicația s-a actualizat, iar pagina se deschide numai într-o fereastră reîncărcată. ${kept.length === 1 ? 'Se pierde' : 'Se pierd'}: ${kept.join('; ')}.`,
    action: 'Reîncarcă',
  });
}

/** A part of the frame whose code is fetched when it is first opened. */
export function openedLater<Part extends Component>(load: () => Promise<{ default: Part }>): Part {
  return defineAsyncComponent<Part>({
    loader: load,
    onError(_failure, _again, fail) {
      useToast().error(
        'Nu s-a putut deschide',
        'Verificați conexiunea și reîncărcați fereastra. După o actualizare a aplicației este nevoie de asta.',
      );
      fail();
    },
  });
}
