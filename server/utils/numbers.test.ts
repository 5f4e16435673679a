/*
 * Lists how written numbers are read: a lone comma or point marks decimals, while one that repeats
 * or precedes the other groups thousands.
 */
import { expect, it } from 'vitest';
import { writtenNumber } from './numbers.ts';

it.each([
  ['1234.5', 1234.5],
  ['-0.125', -0.125],
  ['1.234', 1.234],
  ['1e3', 1000],
  ['', 0],
  ['lei', 0],
  ['12 buc, 3 cutii', 12],
  ['1234,5', 1234.5],
  ['1,234', 1.234],
  ['1 234', 1234],
  ['-1\u00a0234\u00a0567,89', -1234567.89],
  ['1.234,50', 1234.5],
  ['1,234.50', 1234.5],
  ['1,234,567', 1234567],
])('%s is %d', (text, number) => {
  expect(writtenNumber(text)).toBe(number);
});
