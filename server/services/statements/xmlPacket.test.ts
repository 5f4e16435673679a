/*
 * Compares whole strings, so that a change outside the named element shows as well as a wrong
 * value inside it.
 */
import { expect, test } from 'vitest';
import { fillRegion, fillTable, replaceField, setSimpleField, type RowValues } from './xmlPacket.ts';

// C10 must not be taken for C1, 12.5 rounds up to 13, and 0 empties a filled element but leaves a
// self-closed one as it is.
test.each([
  ['<C1/><C10/>', 12.5, '<C1>13</C1><C10/>'],
  ['<C10/><C1 a="1"/>', -200, '<C10/><C1 a="1">-200</C1>'],
  ['<C1/>', 0, '<C1/>'],
  ['<C1>7</C1><C1>8</C1>', 0, '<C1></C1><C1>8</C1>'],
  ['<C2/>', 5, '<C2/>'],
])('%s with %d', (fragment, value, expected) => {
  expect(replaceField(fragment, 'C1', value)).toBe(expected);
});

test('a text goes into its field of the first such parent', () => {
  const xml = '<x><f/></x><p a="1"><f/><f>1</f></p><p><f/></p>';
  expect(setSimpleField(xml, 'p', 'f', 'A & $1')).toBe(
    '<x><f/></x><p a="1"><f>A &amp; $1</f><f>1</f></p><p><f/></p>',
  );
  expect(setSimpleField(xml, 'p', 'f', '')).toContain('<p a="1"><f></f>');
  expect(setSimpleField(xml, 'q', 'f', '1')).toBe(xml);
});

test('rows are written between their markers only', () => {
  const row = '<R01><C1/></R01>';
  const rows: RowValues[] = [
    { row: 'R09', columns: { C1: 1 } },
    { row: 'R01', columns: { C1: 5, C2: 6 } },
  ];
  const filled = '<R01><C1>5</C1></R01>';
  const table = `<T>${row}</T>`;
  // Position 3 lies past the first opening marker, so the second of three equal tables is filled.
  // R09 and C2 have no element there and change nothing.
  expect(fillTable(table + table + table, '<T', '</T>', 3, rows)).toBe(`${table}<T>${filled}</T>${table}`);
  expect(fillRegion(`${row}TITLU${row}</S>${row}`, 'TITLU', '</S>', rows)).toBe(
    `${row}TITLU${filled}</S>${row}`,
  );
  expect(fillRegion(row, 'TITLU', '</S>', rows)).toBe(row);
});
