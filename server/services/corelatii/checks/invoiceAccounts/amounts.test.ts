/*
 * Pins down the rounding step read from a price's decimals and the tolerance built on it, with
 * negative values and the floor of 10 lei.
 */
import { expect, test } from 'vitest';
import { pasPret, tolerantaLinie } from './amounts.ts';

// 0.1 + 0.2 is written with seventeen decimals and shows the cap at four.
test.each([
  [8.61, 0.01],
  [8.615, 0.001],
  [-8.6, 0.1],
  [9, 1],
  [0, 1],
  [0.12345, 0.0001],
  [0.1 + 0.2, 0.0001],
  [1e-7, 0.01],
  [1e21, 0.01],
])('the last decimal of %d is a step of %d', (price, step) => {
  expect(pasPret(price)).toBe(step);
});

test('the tolerance of a line follows its quantity, from 10 lei', () => {
  expect(tolerantaLinie(5705, 8.61)).toBeCloseTo(57.055, 9);
  expect(tolerantaLinie(-5705, 8.61)).toBeCloseTo(57.055, 9);
  expect(tolerantaLinie(3, 9)).toBe(10);
});
