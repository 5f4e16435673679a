/*
 * Pins which rate of the form a percentage lands on.
 */
import { expect, test } from 'vitest';
import { normCota } from './domesticTrade.ts';

// 7 is as near to 5 as to 9: the one listed first wins.
test.each([
  [-3, 0],
  [2, 0],
  [7, 5],
  [10, 9],
  [14, 11],
  [15, 19],
  [20.5, 21],
  [22, 21],
  [25, 24],
])('a rate of %s%% is declared at %i%%', (percentage, rate) => {
  expect(normCota(percentage)).toBe(rate);
});
