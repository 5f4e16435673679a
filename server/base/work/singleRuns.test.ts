/*
 * Checks that callers with the same key share one run while another key runs on its own, and that
 * a key is free again after success and failure alike.
 */
import { expect, it } from 'vitest';
import { singleRuns } from './singleRuns.ts';

it('runs one work per key at a time and shares its result', async () => {
  const runs = singleRuns<number>();
  let open = () => {};
  const opened = new Promise<void>((resolve) => (open = resolve));
  let count = 0;
  const work = async () => {
    await opened;
    return (count += 1);
  };
  const both = [runs.run(7, work), runs.run(7, work)];
  const other = runs.run(8, async () => 100);
  expect(runs.isRunning(7)).toBe(true);
  open();
  expect(await Promise.all([...both, other])).toEqual([1, 1, 100]);
  expect(runs.isRunning(7)).toBe(false);

  const failing = runs.run(7, () => Promise.reject(new Error('no')));
  await Promise.all([runs.ended(7), expect(failing).rejects.toThrow('no')]);
  // The counter goes from 1 to 2: the shared run counted once, and the failed one left nothing
  // behind.
  expect(await runs.run(7, work)).toBe(2);
});
