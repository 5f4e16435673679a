import { expect, it } from 'vitest';
import { delayOf } from './firms.ts';

it.each([
  // December's file may come until the end of January, a Saturday, and so until Monday.
  [202511, 1, '2026-02-02', null],
  [202511, 1, '2026-01-02', null],
  [202510, 1, '2026-01-02', 'SAF-T în urmă cu 2 luni'],
  [202511, 1, '2026-02-03', 'SAF-T în urmă cu 2 luni'],
  [202405, 1, '2026-02-03', 'SAF-T în urmă cu 20 de luni'],
  // The fourth quarter's too; the first one's until the end of April.
  [202509, 3, '2026-02-02', null],
  [202509, 3, '2026-02-03', 'SAF-T în urmă cu 1 trimestru'],
  [202512, 3, '2026-04-30', null],
  [202512, 3, '2026-05-01', 'SAF-T în urmă cu 1 trimestru'],
  [202506, 3, '2026-01-31', 'SAF-T în urmă cu 2 trimestre'],
])(
  'a file that ends in %i and covers %i months is late on %s: %s',
  (ultima_luna_num, luni_perioada, day, text) => {
    expect(delayOf({ ultima_luna_num, luni_perioada }, day)?.text ?? null).toBe(text);
  },
);
