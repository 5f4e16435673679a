/*
 * Pins the standing of an invoice date against one unbroken archive, and the date up to which
 * invoices must have been sent.
 */
import { expect, it } from 'vitest';
import { allowanceDate, standingOf, type Archive } from './archiveKnowledge.ts';

/** Whole up to this moment. */
const archive = (listed: string): Archive => ({
  spans: [[Date.parse('2025-06-01'), Date.parse(listed)]],
  listed: Date.parse(listed),
  firstSync: 0,
});

// Friday 5 September has its fifth working day on the 12th, so its time ends at 13 September 00:00
// UTC. The weekend after it shares that end, hence 2025-09-07.
it.each([
  // Christmas, New Year and Epiphany leave 24, 29, 30, 31 December and 5 January.
  ['2025-12-23', '2026-01-05T20:00Z', 'recent', '2025-12-22'],
  ['2025-12-23', '2026-01-06T06:00Z', 'certain', '2025-12-23'],
  ['2025-09-05', '2025-09-12T20:00Z', 'recent', '2025-09-04'],
  ['2025-09-05', '2025-09-13T06:00Z', 'certain', '2025-09-07'],
])(
  'leaves who issues an invoice on %s five working days: at %s it is %s',
  (date, listed, standing, allowed) => {
    expect([standingOf(archive(listed), date), allowanceDate(archive(listed))]).toEqual([standing, allowed]);
  },
);

it('knows the working days of whatever year a file writes', () => {
  expect(standingOf(archive('2026-01-06'), '0013-05-06')).toBe('before');
});
