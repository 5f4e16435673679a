import { messageOf } from '../../utils/errors.ts';

/** Work that a request starts and does not wait for. A failure is logged under the tag, never lost. */
export function runInBackground(tag: string, work: () => Promise<unknown>): void {
  const run = Promise.resolve()
    .then(work)
    .catch((error: unknown) => console.error(`[${tag}]`, messageOf(error)))
    .finally(() => inBackground.delete(run));
  inBackground.add(run);
}

const inBackground = new Set<Promise<unknown>>();

/** For a program that ends with its work: also what was started in the background has come to its end. */
export async function backgroundEnded(): Promise<void> {
  while (inBackground.size > 0) await Promise.all(inBackground);
}
