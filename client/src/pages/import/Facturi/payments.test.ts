import { expect, it } from 'vitest';
import { methodName } from './payments.ts';

it.each([
  ['01', 'Numerar'],
  ['06', '06'],
  [null, ''],
])('shows payment method %s as "%s"', (payment_method, shown) => {
  expect(methodName({ payment_method })).toBe(shown);
});
