/** A whole office may wait behind one address, whose requests are limited. */
const pause = 10_000;

let next: Promise<void> | undefined;

/**
 * When whoever waits for work of the server looks again: all of a window at the same moment, and none while nobody sees
 * it.
 */
export function nextLook(): Promise<void> {
  return (next ??= pauseInView().finally(() => (next = undefined)));
}

async function pauseInView(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, pause));
  while (document.visibilityState !== 'visible') {
    await new Promise((resolve) => document.addEventListener('visibilitychange', resolve, { once: true }));
  }
}
