/*
 * Pins down how the report tables word and colour the change between two declarations, and when a
 * comparison table exists at all.
 */
import { expect, it, test } from 'vitest';
import type { EvolutionMonth } from '../../../../../contract/declarationReports.ts';
import { changeText, evolutionTable, rotationTable, toneOf } from './tables.ts';

// The negative pair shows that a base sinking from -100 to -150 is a fall of half, though the
// plain quotient would be positive.
test.each([
  [100, 112.5, '↑ 12,5%', 'ok'],
  [-100, -150, '↓ 50,0%', 'eroare'],
  [0, 5, '', 'ok'],
])('from %d to %d is "%s"', (before, now, text, tone) => {
  expect(changeText(before, now)).toBe(text);
  expect(toneOf('change', text)).toBe(tone);
});

it('compares partners with the declaration before, and months only when there are two', () => {
  const month = (label: string, total: number, noi: number, recurenti: number, pierduti: number) => ({
    label,
    total,
    noi,
    recurenti,
    pierduti,
  });
  // Retention of the second month is 3 recurring out of the 4 partners before, so 75%.
  const rows = rotationTable([month('01/2025', 4, 4, 0, 0), month('02/2025', 5, 2, 3, 1)])?.rows;
  expect(rows).toEqual([
    { key: 0, label: '01/2025', total: 4, noi: 4, recurenti: '-', pierduti: '-', retention: '-' },
    { key: 1, label: '02/2025', total: 5, noi: '+2', recurenti: 3, pierduti: '-1', retention: '75%' },
  ]);
  expect(rotationTable([month('01/2025', 4, 4, 0, 0)])).toBe(null);
  expect(evolutionTable({ cui: '1', companyName: null, months: [{} as EvolutionMonth] })).toBe(null);
});
