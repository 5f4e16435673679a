/*
 * Runs `startClock` on fake timers around the two nights of 2026 on which Romanian clocks change,
 * and compares the moments at which the job ran, noted in UTC, with the expected ones.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { migrate } from '../../migrate/index.ts';
import { startClock } from './scheduler.ts';

beforeAll(migrate);
afterEach(() => void vi.useRealTimers());

// Its clock is a made-up one, with which MariaDB's driver would wait for ever.
describe('the clock keeps Romanian time', () => {
  // 04:15 in Romania is 02:15 UTC in winter and 01:15 in summer. On 29 March there is no 03:30,
  // and the job runs at 01:00 UTC, the moment of the change.
  it.each([
    ['a day when it goes forward', '15 4 * * *', '2026-03-28T00:00Z', 72, '28T02:15 29T01:15 30T01:15'],
    ['a day when it goes back', '15 4 * * *', '2026-10-24T00:00Z', 72, '24T01:15 25T02:15 26T02:15'],
    ['a time that one day lacks', '30 3 * * *', '2026-03-28T00:00Z', 72, '28T01:30 29T01:00 30T00:30'],
    ['a time that one day has twice', '30 3 * * *', '2026-10-24T12:00Z', 48, '25T00:30 26T01:30'],
    [
      'the halves of an hour that comes twice',
      '*/30 3 * * *',
      '2026-10-24T12:00Z',
      24,
      '25T00:00 25T00:30 25T01:00 25T01:30',
    ],
    ['Mondays', '0 8 * * 1', '2026-10-24T12:00Z', 72, '26T06:00'],
  ])('on %s', async (_case, at, from, hours, expected) => {
    vi.useFakeTimers({ now: new Date(from) });
    const moments: string[] = [];
    const note = async () => void moments.push(new Date().toISOString().slice(8, 16));
    startClock([{ name: 'clock', at, what: '', work: note }]);
    await vi.advanceTimersByTimeAsync(hours * 3_600_000);
    expect(moments.join(' ')).toBe(expected);
  });
});
