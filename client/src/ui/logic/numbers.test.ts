/*
 * Checks that typed numbers are read by the Romanian rules and written back in a form that can be
 * edited.
 */
import { expect, it } from 'vitest';
import { readNumberRo, writeNumberRo } from './numbers.ts';

it.each([
  ['150.000,50', 150_000.5],
  ['1.500', 1500],
  ['-12.345.678,9', -12_345_678.9],
  ['1500,5', 1500.5],
  ['21000.5', 21_000.5],
  ['1 500', 1500],
  ['0.125', 0.125],
  ['1.50', 1.5],
  ['12,', 12],
  ['', null],
  ['-', null],
  ['1.50.000', undefined],
  ['1,500.50', undefined],
  ['1.500.00', undefined],
  ['o mie', undefined],
])('reads "%s"', (text, number) => {
  // `toBe` keeps null, for nothing typed yet, apart from undefined, for no number.
  expect(readNumberRo(text)).toBe(number);
});

it('writes a number as it reads one', () => {
  expect([1500.5, 2025, -0.25, null].map(writeNumberRo)).toEqual(['1500,5', '2025', '-0,25', '']);
});
