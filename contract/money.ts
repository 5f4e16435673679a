/** Two decimals, halves towards positive infinity; never minus zero. */
export function round2(amount: number): number {
  return Math.round(amount * 100) / 100 + 0;
}
