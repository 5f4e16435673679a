import { expect, test } from 'vitest';
import { exceeds, fixedNumber, plainAmount } from './shared.ts';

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

test('numbers in texts', () => {
  expect([190, 19.5, -1234.56, -0, null].map(plainAmount)).toEqual(['190', '19.5', '-1234.56', '0', '0']);
  expect([1.005, -0.001, 2, null].map((amount) => fixedNumber(amount, 2))).toEqual([
    '1.00',
    '0.00',
    '2.00',
    '0.00',
  ]);
});
