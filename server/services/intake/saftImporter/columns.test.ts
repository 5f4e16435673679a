/*
 * Pins down which number is read from an amount, and whether it passes as one, for the ways
 * programs write it.
 */
import { expect, it } from 'vitest';
import { decimalNumber, isAmount } from './columns.ts';

// In '1,190,550' the second comma keeps the first from becoming a decimal point, so reading ends
// at 1.
it.each([
  ['1190.55', 1190.55],
  ['1 190,55', 1190.55],
  ['-1\u00a0190\u00a0000,5 lei', -1190000.5],
  ['12 500', 12500],
  ['0,19', 0.19],
  // As ever: the number ends at what cannot belong to it.
  ['1,190.55', 1],
  ['1.190,55', 1.19],
  ['1,190,550', 1],
  ['- 5', 0],
  ['', 0],
])('%j is %d', (written, number) => expect(decimalNumber(written)).toBe(number));

it.each([
  ['', true],
  ['-1\u00a0190\u00a0000,5 lei', true],
  ['.5', true],
  ['O2400', false],
  ['24O0', false],
  ['1.190,55', false],
  ['- 5', false],
])('%j is an amount: %s', (written, is) => expect(isAmount(written)).toBe(is));
