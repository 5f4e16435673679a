/*
 * Runs `runJob` against a real database and reads `job_runs` to see what each run left behind. A
 * row whose `running` holds the job's name keeps a second run out; ending the run sets it to null.
 * The tests share the table, so each uses job names of its own.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { databaseTime } from '../../utils/clock.ts';
import { runJob, type Job } from './scheduler.ts';

const db = getDatabase();
const jobOf = (name: string, work: Job['work']): Job => ({ name, at: '0 5 * * *', what: '', work });
const runsOf = (job: string) =>
  db.all('SELECT running, outcome, error FROM job_runs WHERE job = ? ORDER BY id', [job]);

beforeAll(migrate);

it('records every run, and one that failed does not hold the next', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const work = vi.fn(async () => {
    // The call under way is already counted, so only the first run fails.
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
  // Without this wait the second run could record itself first, and the one meant to be refused
  // would be the other.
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
  // Started an hour ago but seen just now: the last sign of life decides, not the age of the run.
  await db.run(insert, ['sync', 'sync', old, databaseTime()]);
  expect(await runJob(jobOf('sync', work))).toBe('running');
  // An hour of silence is beyond the two minutes allowed (four signs of 30 seconds), so the next
  // start marks this run as cut off and takes over.
  await db.run("UPDATE job_runs SET seen_at = ? WHERE running = 'sync'", [old]);
  expect(await runJob(jobOf('sync', work))).toBe('done');
  expect((await runsOf('sync')).map(({ outcome }) => outcome)).toEqual(['done', 'done', 'cut off', 'done']);
  // Once for 'other' and twice for 'sync'; the two refused starts never called it.
  expect(work).toHaveBeenCalledTimes(3);
});
