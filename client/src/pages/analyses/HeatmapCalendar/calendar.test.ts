/*
 * Checks that cellsOf pads the first week and keeps gaps between days.
 */
import { expect, it } from 'vitest';
import type { HeatmapDay } from '../../../../../contract/analyses/figures.ts';
import { cellsOf } from './calendar.ts';

const day = (date: string): HeatmapDay => ({
  date,
  total: 1,
  count: 1,
  is_weekend: false,
  risk_level: 1,
  z_score: 0,
});

it('keeps every day under its weekday, though some have no entries', () => {
  // A Sunday, then the Tuesday after it.
  const days = [day('2025-03-02'), day('2025-03-04')];
  // Six blanks push Sunday the 2nd to the end of its row; Monday the 3rd is the gap.
  expect(cellsOf(days).map((cell) => cell?.date.slice(8) ?? '')).toEqual([
    ...['', '', '', '', '', '', '02'],
    ...['', '04'],
  ]);
});
