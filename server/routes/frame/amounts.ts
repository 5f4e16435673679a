import { round2 as roundAmount } from '../../utils/money.ts';

/** Two decimals for any value; whatever is no number counts as 0. */
export function round2(value: unknown): number {
  return roundAmount(Number(value) || 0);
}
