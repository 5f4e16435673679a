/*
 * Pins what a payment method is shown as: listed codes, an unlisted one, and null.
 */
import { expect, it } from 'vitest';
import { methodName } from './payments.ts';

it.each([
  ['01', 'Numerar'],
  ['02', 'Compensare'],
  ['99', 'Instrument nedefinit'],
  ['06', '06'],
  [null, ''],
])('shows payment method %s as "%s"', (payment_method, shown) => {
  expect(methodName({ payment_method })).toBe(shown);
});
