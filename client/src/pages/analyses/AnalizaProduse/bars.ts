/*
 * Turns figures into bars with finished text and a length between them: a month is measured
 * against the largest month, a single share against the whole.
 */
import type { Monthly } from '../../../../../contract/analyses/products.ts';
import { shortMonthText } from '../../../../../contract/months.ts';
import type { Bar } from './Bars.vue';
import { amount, percent } from './texts.ts';

export function monthlyBars(monthly: Monthly): Bar[] {
  const months = Object.entries(monthly).sort(([a], [b]) => (a < b ? -1 : 1));
  // The 1 prevents division by zero; amounts -200 and 100 give parts 1 and 0.5.
  const largest = Math.max(1, ...months.map(([, month]) => Math.abs(month.amount)));
  return months.map(([month, { amount: value }]) => ({
    label: shortMonthText(month),
    text: amount(value),
    part: Math.abs(value) / largest,
    bad: value < 0,
  }));
}

export function shareBar(one: { name: string; amount: number; share: number }): Bar {
  return {
    label: one.name || '—',
    text: `${amount(one.amount)} (${percent(one.share * 100, 0)})`,
    part: one.share,
  };
}
