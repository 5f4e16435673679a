import { setTimeout as delay } from 'node:timers/promises';
import { backgroundEnded, runInBackground } from '../base/work/background.ts';
import {
  askedRuns,
  askForRun,
  endInterruptedRuns,
  giveSign,
  jobWithoutServer,
  runAsked,
  type Job,
} from '../base/work/scheduler.ts';
import { getDatabase, holdsDatabase, lockDatabase, otherServer, unlockDatabase } from '../config/database.ts';
import { jobs } from './index.ts';

type Lost = (error: Error) => void;

/**
 * Runs a job for an operator: in the server that works on the database, since turns and locks live in one process,
 * or here where there is none. Fails with the reason.
 */
export async function runByHand(job: Job, onLost: Lost): Promise<void> {
  let isAlone = await lockDatabase(onLost, 0);
  if (isAlone) await endInterruptedRuns();
  const run = await askForRun(job.name);
  if (run === null) throw new Error(`Lucrarea ${job.name} rulează deja.`);
  if (!isAlone) {
    const before = await jobWithoutServer();
    console.log(
      before
        ? `Lucrarea ${job.name} începe după ce se încheie lucrarea ${before}.`
        : `Lucrarea ${job.name} a fost predată serverului. Se așteaptă rezultatul.`,
    );
  }
  for (; ; await delay(500)) {
    if (isAlone) {
      await endInterruptedRuns();
      // What the work leaves to the background belongs to it: the lock goes with this program.
      const work = () => job.work().then(backgroundEnded);
      await runAsked({ ...job, work }, run, { withoutServer: true });
    }
    const state = await stateOf(run);
    if (state?.outcome === 'done') return;
    if (state?.outcome === 'failed') throw new Error(`Lucrarea ${job.name} a eșuat: ${state.error}`);
    if (!state?.running) throw new Error(`Lucrarea ${job.name} a eșuat: serverul s-a oprit în timpul ei.`);
    if (state.outcome === 'asked') await giveSign(run);
    isAlone = await hasServerEnded(onLost);
  }
}

const stateOf = (run: number) =>
  getDatabase().get<{ running: string | null; outcome: string | null; error: string | null }>(
    'SELECT running, outcome, error FROM job_runs WHERE id = ?',
    [run],
  );

/** One whose connection broke takes its lock again at once, and must find it free. */
async function hasServerEnded(onLost: Lost): Promise<boolean> {
  if (!(await lockDatabase(onLost, 0))) return false;
  unlockDatabase();
  await delay(2000);
  return lockDatabase(onLost, 0);
}

/** Runs what operators ask for, for as long as the server has its database. */
export function answerOperators(): void {
  if (!holdsDatabase()) return;
  runInBackground('Cron', async () => {
    let pause = 30_000;
    try {
      await startAsked();
      pause = 1000;
    } finally {
      setTimeout(answerOperators, pause).unref();
    }
  });
}

async function startAsked(): Promise<void> {
  for (const { id, job: name } of await askedRuns()) {
    const job = jobs.find((line) => line.name === name);
    if (job) runInBackground('Cron', () => runAsked(job, id));
  }
}

/** A server waits for a job that runs without one, and ends beside another server. */
export async function lockForServer(onLost: Lost): Promise<void> {
  let job: string | null = null;
  for (let patience = 0; !(await lockDatabase(onLost, patience)); patience = 5000) {
    const before: string | null = job;
    // Where the table is still missing, no job can run.
    job = await jobWithoutServer().catch(() => null);
    if (job && job !== before) console.log(`Serverul pornește după ce se încheie lucrarea ${job}.`);
    if (!job && !before && patience > 0) throw new Error(otherServer);
  }
}
