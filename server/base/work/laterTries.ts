import { messageOf } from '../../utils/errors.ts';

/**
 * For work that must come to its end, though the database may be away for a while: it is tried again every
 * minute until it succeeds. What comes later under the same key takes the place of the earlier.
 */
export function tryLater(key: string, work: () => Promise<unknown>): void {
  const isWaiting = waiting.has(key);
  waiting.set(key, work);
  if (isWaiting) return;
  setTimeout(() => void tryNow(key), 60_000).unref();
}

const waiting = new Map<string, () => Promise<unknown>>();

async function tryNow(key: string): Promise<void> {
  const work = waiting.get(key);
  waiting.delete(key);
  try {
    await work?.();
  } catch (error) {
    console.error('[Retry]', `${key}:`, messageOf(error));
    if (work && !waiting.has(key)) tryLater(key, work);
  }
}
