import { expect, it } from 'vitest';
import { changePct, formatChangePct } from './changes.ts';

it.each([
  [1000, 1125, '+12,5%'],
  [1000, 970, '-3,0%'],
  [1000, 999.7, '0,0%'],
  [-100, 50, '+150,0%'],
  [0, 500, '-'],
  [undefined, 500, '-'],
])('a change from %s to %s reads %s', (before, now, text) => {
  expect(formatChangePct(changePct(before, now))).toBe(text);
});
