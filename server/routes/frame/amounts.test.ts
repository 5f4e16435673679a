/*
 * Checks cents, with numeric text read and non-numbers as 0.
 */
import { expect, it } from 'vitest';
import { round2 } from './amounts.ts';

it('rounds any value', () => {
  expect([2.675, 1.005, '12.345', 'x', null, -0.001].map(round2)).toEqual([2.68, 1, 12.35, 0, 0, 0]);
});
