/*
 * Holds the helpers for long lists against their plain counterparts, and counts with `turnsDuring`
 * how often others got a turn meanwhile. Sorting must equal `toSorted`, and slices put together
 * again must give the ids in their order.
 */
import { expect, test } from 'vitest';
import { turnsDuring } from '../../test/setup/turns.ts';
import { compareTexts, slicesInTurns, sortedInTurns } from './longLists.ts';

test.each([0, 1, 5000, 5001, 23_456])(
  'sorts %i items as others do, with turns in between',
  async (length) => {
    // Names repeat once there are more than 5003 items: places 0 and 5003 are both named "0".
    // Their `place` then shows whether equal items kept their order.
    const items = Array.from({ length }, (_item, place) => ({ name: String((place * 7919) % 5003), place }));
    const byName = (one: { name: string }, other: { name: string }) => compareTexts(one.name, other.name);
    let sorted: typeof items = [];
    const turns = await turnsDuring(async () => (sorted = await sortedInTurns(items, byName)));
    expect(sorted).toEqual(items.toSorted(byName));
    // One turn for each full part of 5000, so at least 4 for 23,456 items; merging may add more.
    expect(turns).toBeGreaterThanOrEqual(Math.floor(length / 5000));
  },
);

// Both long cases make 41 slices of 3 ms. A turn is due after 20 ms, thus after 7 slices at the
// latest, which gives at least 5 turns. With 41 lists this works only because the time held is
// counted across calls.
test.each([
  { title: 'long work with one list', lists: 1, length: 20_500, milliseconds: 3, least: 5 },
  { title: 'long work with many short lists', lists: 41, length: 3, milliseconds: 3, least: 5 },
  { title: 'what is done at once', lists: 1, length: 20_500, milliseconds: 0, least: 0, most: 40 },
])('gives others turns as they are due: $title', async ({ lists, length, milliseconds, least, most }) => {
  const ids = new Set(Array.from({ length }, (_item, id) => id));
  const found: number[] = [];
  const turns = await turnsDuring(async () => {
    for (let list = 0; list < lists; list += 1) {
      for await (const some of slicesInTurns(ids)) {
        found.push(...some);
        // Waits without letting go of the thread; a timer would itself give others their turn.
        for (const since = performance.now(); performance.now() - since < milliseconds;);
      }
    }
  });
  expect(found).toEqual(Array.from({ length: lists }, () => [...ids]).flat());
  expect(turns).toBeGreaterThanOrEqual(least);
  // Fewer than there are slices, even where a busy machine takes its time.
  expect(turns).toBeLessThanOrEqual(most ?? Infinity);
});
