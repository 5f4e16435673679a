/*
 * Checks that numbers get the narrowest array that keeps them, and that a value cut into pieces is
 * read back unchanged.
 */
import { expect, test } from 'vitest';
import { columnOf, packed, unpacked, valueAt } from './columns.ts';

test.each([
  ['whole numbers', [1, -127, 0], Int8Array],
  ['amounts in lei and bani', [0.1 + 0.2, -12.34, 5], Int16Array],
  ['large amounts', [21_474_836.47, 0.01], Int32Array],
  ['what has no room', [21_474_836.48, 0.01], Float64Array],
  ['what would lose something', [1 / 3, Infinity], Float64Array],
])('%s keep their values', (_, numbers, type) => {
  // 21,474,836.47 times 100 is 2,147,483,647, the most an `Int32Array` holds; one ban more needs
  // `Float64Array`.
  const column = columnOf(Float64Array.from(numbers));
  expect(column.values).toBeInstanceOf(type);
  for (const [row, number] of numbers.entries()) expect(valueAt(column, row)).toBeCloseTo(number, 9);
});

test('a value in pieces becomes the same value', () => {
  const value = {
    text: 'Șurub',
    columns: [[1, 2, 3], [], [0.5], [1 / 3, 7]].map((numbers) => columnOf(Float64Array.from(numbers))),
    bytes: new Uint8Array([9, 8, 7, 6, 5]),
  };
  // Seven bytes a piece cut through the eight-byte numbers, so joining has to restore them.
  const pieces = packed(value, 7).map((piece) => piece());
  expect(pieces.length).toBeGreaterThan(10);
  expect(pieces.slice(0, -1).every(({ length }) => length === 7)).toBe(true);
  expect(unpacked(new Uint8Array(Buffer.concat(pieces)))).toEqual(value);
});
