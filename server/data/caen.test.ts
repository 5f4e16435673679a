/*
 * Counts the distinct prefixes of the CAEN Rev. 2 codes and checks which older class, if any,
 * `classInRev2` gives for a code.
 */
import { expect, test } from 'vitest';
import { caenRev2, classInRev2 } from './caen.ts';

test('CAEN Rev. 2 has 88 divisions, 272 groups and 615 classes', () => {
  // Cuts each code to its first digits; the Set keeps a prefix once, so 4711 and 4719 would count
  // as one group, 471.
  const of = (digits: number) => new Set([...caenRev2].map((code) => code.slice(0, digits))).size;
  expect([of(2), of(3), of(4)]).toEqual([88, 272, 615]);
});

test.each([
  ['4711', '4711'],
  ['6210', '6201'],
  ['6220', undefined],
  // Electricity from renewable sources, which its transport was.
  ['3512', undefined],
  ['2562', undefined],
  ['4781', undefined],
])('of %s the older class is %s', (code, older) => expect(classInRev2(code)).toBe(older));
