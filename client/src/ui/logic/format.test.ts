/*
 * Checks the Romanian wording of amounts, counts, dates and moments, and how a date-time text is
 * read. A table covers the numbers; two tests cover the zones, where a date-time without one is
 * UTC and is shown in Bucharest time.
 */
import { expect, it } from 'vitest';
import {
  countRo,
  formatAmountRo,
  formatDateRo,
  formatDateTimeRo,
  formatNumberRo,
  readDateTime,
} from './format.ts';

// The texts are made while the table is built, so the test names show what was really written.
// Rounding comes before the check for zero: 0.004 becomes 0 and counts as absent, and -0.04 with
// one decimal loses its minus sign.
it.each([
  [formatAmountRo(1234.5), '1.234,50'],
  [formatAmountRo(0), '0,00'],
  [formatAmountRo(-0.001), '0,00'],
  [formatAmountRo(-122399.02), '-122.399,02'],
  [formatAmountRo(null), '-'],
  [formatAmountRo(0, { zeroAbsent: true }), '-'],
  [formatAmountRo(0.004, { zeroAbsent: true, absent: '—' }), '—'],
  [formatAmountRo(12499.6, { decimals: 0 }), '12.500'],
  [formatAmountRo(12.25, { decimals: 1 }), '12,3'],
  [formatAmountRo(-0.04, { decimals: 1 }), '0,0'],
  [formatNumberRo(20000), '20.000'],
  [formatNumberRo(2.5), '2,5'],
  [formatNumberRo(undefined), '-'],
  [countRo(1, 'partener', 'parteneri'), '1 partener'],
  [countRo(0, 'partener', 'parteneri'), '0 parteneri'],
  [countRo(119, 'partener', 'parteneri'), '119 parteneri'],
  [countRo(20, 'partener', 'parteneri'), '20 de parteneri'],
  [countRo(1100, 'partener', 'parteneri'), '1.100 de parteneri'],
])('writes %s', (text, expected) => {
  expect(text).toBe(expected);
});

it('reads a date-time without a zone as UTC and shows it in Romanian time', () => {
  for (const text of ['2025-04-22 11:05:00', '2025-04-22T11:05:00', '2025-04-22T11:05:00.000Z']) {
    expect(readDateTime(text)?.toISOString(), text).toBe('2025-04-22T11:05:00.000Z');
    expect(formatDateTimeRo(text)).toBe('22 apr. 2025, 14:05');
  }
  expect(readDateTime('2025-04-22T11:05:00+03:00')?.toISOString()).toBe('2025-04-22T08:05:00.000Z');
  expect(readDateTime('')).toBeNull();
  expect(readDateTime('ieri')).toBeNull();
});

it('keeps the day of a date, and takes the Romanian day of a moment', () => {
  expect(formatDateRo('2025-03-31')).toBe('31.03.2025');
  // In Romania 22:30 UTC is already 01:30 of the next day, while the bare date above is both read
  // and written in UTC.
  expect(formatDateRo('2025-03-31 22:30:00')).toBe('01.04.2025');
  expect(formatDateRo('2026-07-11', { day: 'numeric', month: 'long', year: 'numeric' })).toBe(
    '11 iulie 2026',
  );
  expect(formatDateRo(null)).toBe('-');
  expect(formatDateTimeRo('necunoscut')).toBe('necunoscut');
});
