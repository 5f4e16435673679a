import { expect, test } from 'vitest';
import { exceeds } from './shared.ts';

test('a difference of one ban is none, whatever the amount; noise is none either', () => {
  const off = (more: number, less: number, tolerance = 0.01) => exceeds(more - less, tolerance);
  expect([off(0.02, 0.01), off(21_190.02, 21_190.01), off(1_234_567.81, 1_234_567.8)]).toEqual([
    false,
    false,
    false,
  ]);
  expect([off(0.03, 0.01), off(1_234_567.8, 1_234_567.82)]).toEqual([true, true]);
  expect([off(0.1 + 0.2, 0.3, 0), off(0.31, 0.3, 0)]).toEqual([false, true]);
});
