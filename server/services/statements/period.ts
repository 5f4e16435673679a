import type { ImportRow } from '../../../contract/imports.ts';
import { monthsOf } from '../books/index.ts';

/* What the statements of an import cover: its own months, whatever else the company has imported. */

type Period = Pick<ImportRow, 'period_start' | 'period_start_year' | 'period_end' | 'period_end_year'>;

export const isWholeYear = (period: Period) => monthsOf(period).length === 12 && period.period_start === 1;

/** "09.2025"; files without a period have 0 for both. */
export const monthOf = (month: number | null, year: number | null) =>
  month && year ? `${String(month).padStart(2, '0')}.${year}` : '-';

/** The day of the opening balances. */
export function firstDayOf({ period_start, period_start_year, period_end_year }: Period): string {
  const year = period_start_year || period_end_year;
  return year ? `01.${monthOf(period_start || 1, year)}` : '-';
}

/** The day of the closing balances. */
export function lastDayOf({ period_end: month, period_end_year: year }: Period): string {
  return month && year ? `${new Date(Date.UTC(year, month, 0)).getUTCDate()}.${monthOf(month, year)}` : '-';
}

/** What stands above the columns of the profit-and-loss account: what its accounts open with, and its months. */
export function resultHeadings(period: Period): { c1: string; c2: string } {
  const { period_start, period_start_year, period_end, period_end_year: year } = period;
  if (!year) return { c1: '-', c2: '-' };
  // Accounts that nobody closed at New Year open with the turnover of the year before.
  const c1 = !period_start || period_start === 1 ? String((period_start_year || year) - 1) : 'Sold inițial';
  const months = monthsOf(period).length;
  if (months === 0 || isWholeYear(period)) return { c1, c2: String(year) };
  const end = monthOf(period_end, year);
  if (months === 1) return { c1, c2: end };
  const start = monthOf(period_start, period_start_year);
  return { c1, c2: `${period_start_year === year ? start.slice(0, 2) : start}-${end}` };
}
