const amounts = new Intl.NumberFormat('ro-RO', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  useGrouping: 'always',
});

/** Two decimals, halves towards positive infinity; never minus zero. */
export function round2(amount: number): number {
  return Math.round(amount * 100) / 100 + 0;
}

/** "1.234,50"; anything that is no number counts as 0. */
export function fmtNum(amount: number | null | undefined): string {
  return amounts.format(round2(amount || 0) || 0);
}
