import { Cron } from 'croner';
import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { isDuplicateKey, messageOf } from '../../utils/errors.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { asLongRun } from '../outside/outsideService.ts';
import { runInBackground } from './background.ts';

/** Work that the clock starts, or an operator by its name. */
export interface Job {
  name: string;
  /** Minute, hour, day of the month, month and weekday (1 is Monday), in Romanian time. */
  at: string;
  what: string;
  work: () => Promise<unknown>;
}

/** How a run ended; 'running' is none of its own: the job's last run is still under way. */
export type JobOutcome = 'done' | 'failed' | 'running';

/** Runs each job at its times until the process ends, also on the days when the clocks change. */
export function startClock(jobs: Job[]): void {
  for (const job of jobs) {
    new Cron(job.at, { timezone: 'Europe/Bucharest', unref: true }, () =>
      runInBackground('Cron', () => runJob(job)),
    );
  }
}

/** One recorded run. A job never overlaps itself, whichever process started it; a failure is logged, not thrown. */
export async function runJob(job: Job): Promise<JobOutcome> {
  try {
    const run = await begin(job.name);
    if (run === null) {
      console.log(`[Cron] ${job.name}: still running, not started again`);
      return 'running';
    }
    const signs = setInterval(() => runInBackground('Cron', () => giveSign(run)), signEvery);
    const failure = await asLongRun(() => givingWay(job.work)).then(() => null, failed);
    clearInterval(signs);
    await end(run, failure);
    return failure === null ? 'done' : 'failed';
  } catch (error) {
    // The run could not be recorded: the database is away.
    failed(error);
    return 'failed';
  }

  function failed(error: unknown): string {
    console.error(`[Cron] ${job.name}:`, messageOf(error));
    return messageOf(error);
  }
}

/** A run gives a sign of life this often; one that has been silent for four of them was cut off. */
const signEvery = 30_000;
const daysKept = 90;

/** The id of the new run; null while another one is under way. */
async function begin(job: string): Promise<number | null> {
  const db = getDatabase();
  const now = Date.now();
  await db.run(
    `UPDATE job_runs SET running = NULL, ended_at = seen_at, outcome = 'cut off'
     WHERE running = ? AND seen_at < ?`,
    [job, databaseTime(new Date(now - 4 * signEvery))],
  );
  await db.run('DELETE FROM job_runs WHERE job = ? AND running IS NULL AND started_at < ?', [
    job,
    databaseTime(new Date(now - daysKept * 86_400_000)),
  ]);
  try {
    const started = databaseTime(new Date(now));
    const { lastInsertRowid } = await db.run(
      'INSERT INTO job_runs (job, running, started_at, seen_at) VALUES (?, ?, ?, ?)',
      [job, job, started, started],
    );
    return lastInsertRowid;
  } catch (error) {
    if (isDuplicateKey(error)) return null;
    throw error;
  }
}

async function giveSign(run: number): Promise<void> {
  await getDatabase().run('UPDATE job_runs SET seen_at = ? WHERE id = ?', [databaseTime(), run]);
}

async function end(run: number, failure: string | null): Promise<void> {
  const now = databaseTime();
  await getDatabase().run(
    'UPDATE job_runs SET running = NULL, seen_at = ?, ended_at = ?, outcome = ?, error = ? WHERE id = ?',
    [now, now, failure === null ? 'done' : 'failed', failure, run],
  );
}
