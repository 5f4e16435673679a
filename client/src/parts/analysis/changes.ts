import { formatPercentRo } from '../../ui/index.ts';

/** In percent of the amount before; null for the first of a row, and where there was nothing before. */
export function changePct(before: number | null | undefined, now: number): number | null {
  return before ? ((now - before) / Math.abs(before)) * 100 : null;
}

/** "+12,5%", "-3,0%", "0,0%"; "-" for no change to speak of. */
export function formatChangePct(change: number | null): string {
  if (change === null) return '-';
  const rounded = roundedPct(change);
  return `${rounded > 0 ? '+' : ''}${formatPercentRo(rounded)}`;
}

/** What is shown as 0,0% neither rose nor fell. */
export function roundedPct(change: number): number {
  return Math.round(change * 10) / 10 + 0;
}

/** What the period before would have come to in as many months: a quarter may follow a month. */
export function amountBefore<Amount extends string, Period extends Record<Amount | 'luni', number>>(
  periods: readonly Period[],
  period: Period,
  amount: Amount,
): number | undefined {
  const previous = periods[periods.indexOf(period) - 1];
  return previous && (previous[amount] / previous.luni) * period.luni;
}
