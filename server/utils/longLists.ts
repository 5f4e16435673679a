import { turnOfEventLoop } from './eventLoop.ts';
import { slicesOf } from './lists.ts';

/*
 * A file may hold hundreds of thousands of accounts or partners, and whoever goes through them all in one go holds
 * everybody else up.
 */

/** Takes one item after the other, and lets others have their turn in between. */
export async function inTurns<Item>(items: Iterable<Item>, take: (item: Item) => void): Promise<void> {
  let [count, since] = [0, performance.now()];
  for (const item of items) {
    take(item);
    count += 1;
    // Some items take long, and the clock takes longer than others.
    if (count % itemsInOneGo > 0 && (count % 100 > 0 || performance.now() - since < 20)) continue;
    await turnOfEventLoop();
    since = performance.now();
  }
}

/**
 * The ids of an IN condition, or what has them, in parts of 500. Others have their turn in between as soon as it is due;
 * never inside a transaction, for whose end they wait.
 */
export async function* slicesInTurns<Item>(items: Iterable<Item>): AsyncGenerator<Item[]> {
  for (const some of slicesOf([...items], 500)) {
    const since = performance.now();
    yield some;
    held += performance.now() - since;
    if (held < 20) continue;
    held = 0;
    await turnOfEventLoop();
  }
}
/** In milliseconds, by all of them together: some are asked a thousand times for a few ids. */
let held = 0;

/** As `flatMap`. */
export async function flatMapInTurns<Item, Found>(
  items: Iterable<Item>,
  find: (item: Item) => Found[],
): Promise<Found[]> {
  const all: Found[] = [];
  await inTurns(items, (item) => void all.push(...find(item)));
  return all;
}

/** As `toSorted`: what compares alike stays in its order. */
export async function sortedInTurns<Item>(
  items: readonly Item[],
  compare: (one: Item, other: Item) => number,
): Promise<Item[]> {
  let sorted: Item[][] = [];
  for (const part of slicesOf(items, itemsInOneGo)) {
    sorted.push(part.sort(compare));
    if (part.length === itemsInOneGo) await turnOfEventLoop();
  }
  while (sorted.length > 1) {
    const merged: Item[][] = [];
    for (const [one = [], other = []] of slicesOf(sorted, 2)) merged.push(await merge(one, other));
    sorted = merged;
  }
  return sorted[0] ?? [];

  async function merge(one: Item[], other: Item[]): Promise<Item[]> {
    const both: Item[] = [];
    let next = 0;
    await inTurns(one, (item) => {
      for (; next < other.length && compare(other[next] as Item, item) < 0; next += 1) {
        both.push(other[next] as Item);
      }
      both.push(item);
    });
    return both.concat(other.slice(next));
  }
}

/** Sign by sign: a collator takes seconds for the customers of a large shop. */
export function compareTexts(one: string, other: string): number {
  return one < other ? -1 : one > other ? 1 : 0;
}

const itemsInOneGo = 5000;
