import { Cron } from 'croner';
import { getDatabase, type Answer } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { isDuplicateKey, isLogged, messageOf } from '../../utils/errors.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { asLongRun } from '../outside/outsideService.ts';
import { runInBackground } from './background.ts';
import { tryLater } from './laterTries.ts';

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
    return await runBegun(job, run);
  } catch (error) {
    // The run could not be recorded: the database is away.
    console.error(`[Cron] ${job.name}:`, messageOf(error));
    return 'failed';
  }
}

/** A run that an operator asks for: whoever has the database to himself takes it. Null while the job is running. */
export const askForRun = (job: string) => begin(job, 'asked');

/** The runs that somebody still waits for. */
export function askedRuns(): Answer<{ id: number; job: string }[]> {
  return getDatabase().all(
    "SELECT id, job FROM job_runs WHERE running IS NOT NULL AND outcome = 'asked' AND seen_at >= ? ORDER BY id",
    [oldestSign()],
  );
}

/** Answers null when somebody else has taken the run. A server that starts waits for one `withoutServer`. */
export async function runAsked(job: Job, run: number, { withoutServer = false } = {}) {
  const { changes } = await getDatabase().run(
    "UPDATE job_runs SET outcome = ?, seen_at = ? WHERE id = ? AND outcome = 'asked'",
    [withoutServer ? 'alone' : null, databaseTime(), run],
  );
  return changes === 1 ? runBegun(job, run) : null;
}

/** The job that has the database to itself. */
export async function jobWithoutServer(): Promise<string | null> {
  const run = await getDatabase().get<{ job: string }>(
    "SELECT job FROM job_runs WHERE running IS NOT NULL AND outcome = 'alone' AND seen_at >= ?",
    [oldestSign()],
  );
  return run?.job ?? null;
}

/** For whoever has just got the database to himself: whatever ran before him runs no more. */
export async function endInterruptedRuns(): Promise<void> {
  await getDatabase().run(
    `UPDATE job_runs SET running = NULL, ended_at = seen_at, outcome = 'cut off'
     WHERE running IS NOT NULL AND (outcome IS NULL OR outcome = 'alone')`,
  );
}

async function runBegun(job: Job, run: number): Promise<JobOutcome> {
  const signs = setInterval(() => runInBackground('Cron', () => giveSign(run)), signEvery);
  const failure = await asLongRun(() => givingWay(job.work)).then(
    () => null,
    (error: unknown) => {
      if (!isLogged(error)) console.error(`[Cron] ${job.name}:`, messageOf(error));
      return messageOf(error);
    },
  );
  clearInterval(signs);
  try {
    await end(run, failure);
  } catch (error) {
    // An operator may be waiting for the outcome.
    tryLater(`run ${run}`, () => end(run, failure));
    throw error;
  }
  return failure === null ? 'done' : 'failed';
}

/** A run gives a sign of life this often; one that has been silent for four of them was cut off. */
const signEvery = 30_000;
const daysKept = 90;
const oldestSign = () => databaseTime(new Date(Date.now() - 4 * signEvery));

/** The id of the new run; null while another one is under way. */
async function begin(job: string, outcome: 'asked' | null = null): Promise<number | null> {
  const db = getDatabase();
  const now = Date.now();
  await db.run(
    `UPDATE job_runs SET running = NULL, ended_at = seen_at, outcome = 'cut off'
     WHERE running = ? AND seen_at < ?`,
    [job, oldestSign()],
  );
  await db.run('DELETE FROM job_runs WHERE job = ? AND running IS NULL AND started_at < ?', [
    job,
    databaseTime(new Date(now - daysKept * 86_400_000)),
  ]);
  try {
    const started = databaseTime(new Date(now));
    const { lastInsertRowid } = await db.run(
      'INSERT INTO job_runs (job, running, started_at, seen_at, outcome) VALUES (?, ?, ?, ?, ?)',
      [job, job, started, started, outcome],
    );
    return lastInsertRowid;
  } catch (error) {
    if (isDuplicateKey(error)) return null;
    throw error;
  }
}

export async function giveSign(run: number): Promise<void> {
  await getDatabase().run('UPDATE job_runs SET seen_at = ? WHERE id = ?', [databaseTime(), run]);
}

async function end(run: number, failure: string | null): Promise<void> {
  const now = databaseTime();
  await getDatabase().run(
    'UPDATE job_runs SET running = NULL, seen_at = ?, ended_at = ?, outcome = ?, error = ? WHERE id = ?',
    [now, now, failure === null ? 'done' : 'failed', failure, run],
  );
}
