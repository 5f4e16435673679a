/*
 * Checks the wording of a renewal's end against a fixed moment, so the results do not depend on
 * the day of the run.
 */
import { expect, test } from 'vitest';
import { renewalOf } from './signatures.ts';

// Counted from 10:00 on 1 March, the first case has 31 days and an hour left, the second 30 days
// and an hour.
test.each([
  ['2026-04-01T11:00:00Z', { until: '01.04.2026', isNear: false, left: '' }],
  ['2026-03-31T11:00:00Z', { until: '31.03.2026', isNear: true, left: ' (30 de zile)' }],
  ['2026-03-02T11:00:00Z', { until: '02.03.2026', isNear: true, left: ' (1 zi)' }],
  ['2026-03-02T09:00:00Z', { until: '02.03.2026', isNear: true, left: ' (mai puțin de o zi)' }],
  ['2026-03-01T09:00:00Z', { until: '01.03.2026', isNear: true, left: ' — expirată' }],
  [null, { until: '—', isNear: false, left: '' }],
])('a renewal that ends %s', (refresh_expires_at, expected) => {
  expect(renewalOf({ refresh_expires_at }, Date.parse('2026-03-01T10:00:00Z'))).toEqual(expected);
});
