const romanian = new Intl.Collator('ro');

/** Alphabetical order as Romanian readers expect it, the same on both back ends; no name comes first. */
export function byName<T>(nameOf: (row: T) => string | null) {
  return (a: T, b: T) => romanian.compare(nameOf(a) ?? '', nameOf(b) ?? '');
}
