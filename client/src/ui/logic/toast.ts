import { shallowReactive } from 'vue';
import type { ResultStatus } from '../../../../contract/results.ts';

export interface Toast {
  id: number;
  status: ResultStatus;
  title: string;
  text?: string;
  /** Until it is closed: its reader may be away, or needs what it says. */
  stays?: boolean;
}

/** The messages in view, oldest first; `Overlays` draws them. */
export const toasts = shallowReactive<Toast[]>([]);
let lastId = 0;

/** The result of an action, said in passing: `toast.ok('Raport salvat', 'Îl găsiți în Contul Meu.')`. */
export function useToast() {
  return {
    ok: (title: string, text?: string, { stays = false } = {}) => show('ok', title, text, stays),
    error: (title: string, text?: string) => show('eroare', title, text),
    warning: (title: string, text?: string) => show('avertisment', title, text),
    info: (title: string, text?: string) => show('info', title, text),
  };
}

export function dismissToast(id: number): void {
  const index = toasts.findIndex((toast) => toast.id === id);
  if (index >= 0) toasts.splice(index, 1);
}

/** Good news has been read by whoever opens something: it must not lie upon that. */
export function clearGoodNews(): void {
  for (const { id, status, stays } of [...toasts]) {
    if (!stays && (status === 'ok' || status === 'info')) dismissToast(id);
  }
}

function show(status: ResultStatus, title: string, text?: string, stays = false): void {
  toasts.push({ id: ++lastId, status, title, text, stays });
}
