/** Parts of a list; ids of an IN condition go in parts of 500, outside a transaction with `slicesInTurns`. */
export function* slicesOf<T>(list: readonly T[], length: number): Generator<T[]> {
  for (let start = 0; start < list.length; start += length) yield list.slice(start, start + length);
}

/** "?, ?, ?" for such a condition. An empty list, which MariaDB takes for a mistake, holds NULL, which equals nothing. */
export function placeholders(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ') || 'NULL';
}

/** The items under what they have in common, in their order. */
export function groupedBy<T, Key>(list: readonly T[], keyOf: (item: T) => Key): Map<Key, T[]> {
  const groups = new Map<Key, T[]>();
  for (const item of list) addTo(groups, keyOf(item), item);
  return groups;
}

export function addTo<T, Key>(groups: Map<Key, T[]>, key: Key, item: T): void {
  const group = groups.get(key);
  if (group) group.push(item);
  else groups.set(key, [item]);
}

/** The place of the first of rising amounts that is no smaller. */
export function placeAmong(rising: ArrayLike<number>, amount: number): number {
  let [low, high] = [0, rising.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((rising[middle] ?? 0) < amount) low = middle + 1;
    else high = middle;
  }
  return low;
}
