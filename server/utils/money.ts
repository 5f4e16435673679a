/*
 * Writes amounts as Romanian readers expect them, with two decimals or with none, and passes on
 * the contract's rounding.
 */
import { round2, sumOf } from '../../contract/money.ts';

export { round2, sumOf };

const amounts = new Intl.NumberFormat('ro-RO', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  useGrouping: 'always',
});

/** "1.234,50"; anything that is no number counts as 0. */
export function fmtNum(amount: number | null | undefined): string {
  // The first `|| 0` catches null, undefined and NaN, the second a -0 left by rounding, which
  // would be shown as "-0,00".
  return amounts.format(round2(amount || 0) || 0);
}

const wholeAmounts = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' });

/** "1.234", the nearest whole number. */
export function fmtWhole(amount: number): string {
  // `Math.round(-0.4)` is -0; adding 0 makes it 0, without a sign.
  return wholeAmounts.format(Math.round(amount) + 0);
}
