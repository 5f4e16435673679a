import type { ProgressEvent } from '../../../contract/uploads.ts';

/** The running uploads by import id; an entry goes a few seconds after its run has ended. */
export const progressEmitters = new Map<number, ProgressEmitter>();

export type ProgressEmitter = ReturnType<typeof createProgressEmitter>;

/** Keeps every event of one run, so that a page that comes late misses none. */
export function createProgressEmitter(owner: number) {
  const events: ProgressEvent[] = [];
  const listeners = new Set<(event: ProgressEvent) => void>();
  return {
    /** The user who started the run; nobody else may follow it. */
    owner,
    events: events as readonly ProgressEvent[],
    send(event: ProgressEvent): void {
      events.push(event);
      for (const listener of [...listeners]) listener(event);
    },
    /** Answers how to stop listening. */
    subscribe(listener: (event: ProgressEvent) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

export function endsStream(event: ProgressEvent): boolean {
  return event.step === 'done' || event.step === 'error';
}
