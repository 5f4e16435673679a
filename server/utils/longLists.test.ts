import { expect, test } from 'vitest';
import { turnsDuring } from '../../test/setup/turns.ts';
import { compareTexts, sortedInTurns } from './longLists.ts';

test.each([0, 1, 5000, 5001, 23_456])(
  'sorts %i items as others do, with turns in between',
  async (length) => {
    const items = Array.from({ length }, (_item, place) => ({ name: String((place * 7919) % 5003), place }));
    const byName = (one: { name: string }, other: { name: string }) => compareTexts(one.name, other.name);
    let sorted: typeof items = [];
    const turns = await turnsDuring(async () => (sorted = await sortedInTurns(items, byName)));
    expect(sorted).toEqual(items.toSorted(byName));
    expect(turns).toBeGreaterThanOrEqual(Math.floor(length / 5000));
  },
);
