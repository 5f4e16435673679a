import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { databaseTime } from '../../utils/clock.ts';
import { runJob, startClock, type Job } from './scheduler.ts';

const db = getDatabase();
const jobOf = (name: string, work: Job['work']): Job => ({ name, at: '0 5 * * *', what: '', work });
const runsOf = (job: string) =>
  db.all('SELECT running, outcome, error FROM job_runs WHERE job = ? ORDER BY id', [job]);

beforeAll(migrate);
afterEach(() => void vi.useRealTimers());

it('records every run, and one that failed does not hold the next', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const work = vi.fn(async () => {
    if (work.mock.calls.length === 1) throw new Error('serviciul a tăcut');
  });
  expect(await runJob(jobOf('watch', work))).toBe('failed');
  expect(log).toHaveBeenCalledWith('[Cron] watch:', 'serviciul a tăcut');
  expect(await runJob(jobOf('watch', work))).toBe('done');
  expect(await runsOf('watch')).toEqual([
    { running: null, outcome: 'failed', error: 'serviciul a tăcut' },
    { running: null, outcome: 'done', error: null },
  ]);
});

it('never overlaps itself, whoever starts it, until the other run is over or was cut off', async () => {
  let finish = () => {};
  const first = runJob(jobOf('sync', () => new Promise<void>((resolve) => (finish = resolve))));
  await expect.poll(() => runsOf('sync')).toHaveLength(1);
  const work = vi.fn(async () => undefined);
  expect(await runJob(jobOf('sync', work))).toBe('running');
  expect(await runJob(jobOf('other', work))).toBe('done');
  finish();
  expect(await first).toBe('done');
  expect(await runJob(jobOf('sync', work))).toBe('done');

  // A run of another process: it lives as long as it gives signs.
  const old = databaseTime(new Date(Date.now() - 3_600_000));
  const insert = 'INSERT INTO job_runs (job, running, started_at, seen_at) VALUES (?, ?, ?, ?)';
  await db.run(insert, ['sync', 'sync', old, databaseTime()]);
  expect(await runJob(jobOf('sync', work))).toBe('running');
  await db.run("UPDATE job_runs SET seen_at = ? WHERE running = 'sync'", [old]);
  expect(await runJob(jobOf('sync', work))).toBe('done');
  expect((await runsOf('sync')).map(({ outcome }) => outcome)).toEqual(['done', 'done', 'cut off', 'done']);
  expect(work).toHaveBeenCalledTimes(3);
});

// MariaDB's driver needs the real clock.
describe.runIf(db._type === 'sqlite')('the clock keeps Romanian time', () => {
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
    startClock([{ ...jobOf('clock', note), at }]);
    await vi.advanceTimersByTimeAsync(hours * 3_600_000);
    expect(moments.join(' ')).toBe(expected);
  });
});
