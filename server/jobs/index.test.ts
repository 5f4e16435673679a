/*
 * Runs the job clock on fake timers through six days around the spring change of the clocks, and
 * compares the UTC times at which the jobs begin. The work of every job is replaced by a note of
 * the time, so nothing is sent or fetched.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { settings } from '../config/settings.ts';
import { migrate } from '../migrate/index.ts';
import { initCronJobs, jobs } from './index.ts';

afterEach(() => void vi.useRealTimers());

// Six days pass by the second.
it('keeps Romanian hours, also over a change of the clocks', { timeout: 300_000 }, async () => {
  await migrate();
  settings.anafSync.scheduled = false;
  vi.useFakeTimers({ now: new Date('2026-03-27T12:00Z') });
  const begun = Object.fromEntries(jobs.map(({ name }) => [name, [] as string[]]));
  for (const job of jobs) {
    // Cuts `2026-03-28T02:15:00.000Z` down to `28T02:15`. The objects in `jobs` are changed in
    // place, and the clock gets these same objects.
    job.work = async () => void begun[job.name]?.push(new Date().toISOString().slice(8, 16));
  }
  initCronJobs();
  await vi.advanceTimersByTimeAsync(6 * 86_400_000);

  // Romania is 2 hours ahead of UTC until the night to 29 March and 3 hours after it, so 4:15 is
  // 02:15 on the 28th and 01:15 from the 29th on. Jobs that are not listed here go unchecked.
  expect(begun).toMatchObject({
    'site-visits': ['28T02:15', '29T01:15', '30T01:15', '31T01:15', '01T01:15', '02T01:15'],
    'court-cases': ['28T05:00', '29T04:00', '30T04:00', '31T04:00', '01T04:00', '02T04:00'],
    'partner-digests': ['28T06:00', '29T05:00', '30T05:00', '31T05:00', '01T05:00', '02T05:00'],
    'follow-ups': ['28T07:30', '29T06:30', '30T06:30', '31T06:30', '01T06:30', '02T06:30'],
    partners: ['28T08:00', '29T07:00', '30T07:00', '31T07:00', '01T07:00', '02T07:00'],
    gazette: ['28T09:00', '29T08:00', '30T08:00', '31T08:00', '01T08:00', '02T08:00'],
    // Switched off by its setting.
    'anaf-mirror': [],
  });
});
