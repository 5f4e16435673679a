/** Two decimals, halves towards positive infinity; never minus zero. */
export function round2(amount: number): number {
  return Math.round(amount * 100) / 100 + 0;
}

/** One amount of many rows, added up and rounded. */
export function sumOf<Key extends string>(rows: readonly Record<Key, number>[], key: Key): number {
  return round2(rows.reduce((sum, row) => sum + row[key], 0));
}
