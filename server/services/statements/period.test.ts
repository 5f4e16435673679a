/*
 * Runs the period functions over sample periods and compares the first day, last day and both
 * column headings.
 */
import { expect, test } from 'vitest';
import { firstDayOf, lastDayOf, resultHeadings } from './period.ts';

// Four inputs come first, then four expected texts. February 2024 ends on the 29th, and a missing
// start counts as January.
test.each([
  [9, 2025, 9, 2025, '01.09.2025', '30.09.2025', 'Sold inițial', '09.2025'],
  [1, 2024, 2, 2024, '01.01.2024', '29.02.2024', '2023', '01-02.2024'],
  [1, 2025, 12, 2025, '01.01.2025', '31.12.2025', '2024', '2025'],
  [11, 2024, 1, 2025, '01.11.2024', '31.01.2025', 'Sold inițial', '11.2024-01.2025'],
  [null, null, 6, 2025, '01.01.2025', '30.06.2025', '2024', '2025'],
  [0, 0, 0, 0, '-', '-', '-', '-'],
])('%s/%s to %s/%s', (period_start, period_start_year, period_end, period_end_year, ...expected) => {
  const period = { period_start, period_start_year, period_end, period_end_year };
  const { c1, c2 } = resultHeadings(period);
  expect([firstDayOf(period), lastDayOf(period), c1, c2]).toEqual(expected);
});
