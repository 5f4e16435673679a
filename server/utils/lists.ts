/** Parts of a list; ids of an IN condition go in parts of 500. */
export function* slicesOf<T>(list: T[], length: number): Generator<T[]> {
  for (let start = 0; start < list.length; start += length) yield list.slice(start, start + length);
}

/** "?, ?, ?" for such a condition. */
export function placeholders(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ');
}
