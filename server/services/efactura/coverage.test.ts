/*
 * Tries the span arithmetic of the coverage module on small numbers: joining, covering, finding
 * the first gap, and reading spans from the database columns.
 */
import { expect, it } from 'vitest';
import { day, firstGap, isCovered, spansOf, withSpan, type Span } from './coverage.ts';

it('joins spans that meet and keeps the gaps between the others', () => {
  const spans: Span[] = [
    [100, 200],
    [400, 500],
  ];
  expect(withSpan(spans, [190, 300])).toEqual([
    [100, 300],
    [400, 500],
  ]);
  expect(withSpan(spans, [200, 400])).toEqual([[100, 500]]);
  expect(withSpan(spans, [10, 20])).toEqual([[10, 20], ...spans]);
  // The first message of the window already failed.
  expect(withSpan(spans, [600, 590])).toEqual(spans);
  // 150 to 450 fails although both ends lie in a span, because a single span has to hold it all.
  expect([isCovered(spans, 100, 200), isCovered(spans, 150, 450)]).toEqual([true, false]);
  expect([firstGap(spans, 150, 900), firstGap(spans, 400, 450), firstGap(spans, 50, 900)]).toEqual([
    200, 450, 50,
  ]);
});

it('takes what older versions kept for one span from 60 days before the first synchronisation', () => {
  const firm = { covered: null, first_sync_ms: 100 * day, last_sync_ms: 130 * day };
  expect(spansOf(firm)).toEqual([[40 * day, 130 * day]]);
  // A first synchronisation of 0 falls back to the last one: 130 - 60 = 70.
  expect(spansOf({ ...firm, first_sync_ms: 0 })).toEqual([[70 * day, 130 * day]]);
  expect(spansOf({ covered: null, first_sync_ms: 0, last_sync_ms: 0 })).toEqual([]);
});
