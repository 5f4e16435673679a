import { randomUUID } from 'node:crypto';
import type { BatchFile, BatchStarted, CompanyResult, JobStatus } from '../../../../contract/externalApi.ts';
import { removeUploads } from '../../../base/files/heldUploads.ts';
import { runInBackground } from '../../../base/work/background.ts';
import { tryLater } from '../../../base/work/laterTries.ts';
import { getDatabase } from '../../../config/database.ts';
import { databaseTime } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { checkBatch } from './checking.ts';
import { apiBase, companyResults, failedResult, type FileResult } from './results.ts';
import { selectBatch, type AcceptedFile, type SentFile } from './selection.ts';

/*
 * Files that a program sends together. They are checked after the reply, one after the other, and what each came to
 * is stored at once: a stop of the server takes no result along.
 */

export interface Job {
  id: string;
  user_id: number;
  status: JobStatus;
  fisiere: BatchFile[];
  /** Per company once it has ended. */
  rezultate: CompanyResult[];
}

interface JobRow {
  id: string;
  user_id: number;
  status: JobStatus;
  fisiere: string;
  /** While the job is at work, the results of its files; then those of its companies. */
  rezultat: string | null;
}

export async function startBatch(userId: number, files: SentFile[]): Promise<BatchStarted> {
  const { fisiere, accepted } = await selectBatch(userId, files);
  const job_id = randomUUID();
  const status = accepted.length > 0 ? 'in_lucru' : 'finalizat';
  // The account may have been deleted while its files were read.
  const { changes } = await getDatabase().run(
    `INSERT INTO api_jobs (id, user_id, status, fisiere, rezultat, created_at)
     SELECT ?, id, ?, ?, '[]', ? FROM users WHERE id = ? AND is_active = 1`,
    [job_id, status, JSON.stringify(fisiere), databaseTime(), userId],
  );
  if (changes === 0) throw new Refusal(403, 'Contul este dezactivat.');
  await forgetOldJobs(userId);
  await removeUploads(files.filter(({ path }) => !accepted.some((file) => file.path === path)));
  if (accepted.length > 0) runInBackground('API job', () => runJob(job_id, userId, fisiere, accepted));
  return {
    job_id,
    status,
    fisiere,
    rezultat_la: `${apiBase()}/job/${job_id}`,
    mesaj:
      accepted.length > 0
        ? 'Fișierele acceptate se procesează în fundal. Reveniți cu GET pe rezultat_la (cu același header X-Api-Key) pentru rezultatul verificărilor.'
        : 'Niciun fișier acceptat — nimic de procesat.',
  };
}

/** The user's own, or null. */
export async function findJob(id: string, userId: number): Promise<Job | null> {
  const row = await getDatabase().get<JobRow>(
    'SELECT id, user_id, status, fisiere, rezultat FROM api_jobs WHERE id = ? AND user_id = ?',
    [id, userId],
  );
  if (!row) return null;
  const { fisiere, rezultat, ...job } = row;
  return {
    ...job,
    fisiere: JSON.parse(fisiere) as BatchFile[],
    rezultate: job.status === 'finalizat' ? (JSON.parse(rezultat || '[]') as CompanyResult[]) : [],
  };
}

/** Runs at every start: nobody works any more on what a stop has cut off. */
export async function endInterruptedJobs(): Promise<void> {
  const rows = await getDatabase().all<JobRow>(
    "SELECT id, user_id, status, fisiere, rezultat FROM api_jobs WHERE status = 'in_lucru'",
  );
  for (const { id, fisiere, rezultat } of rows) {
    const files = JSON.parse(fisiere) as BatchFile[];
    const results = JSON.parse(rezultat || '[]') as FileResult[];
    for (const [place, file] of files.entries()) {
      if (file.status !== 'acceptat' || !file.tip || results.some((result) => result.place === place))
        continue;
      results.push(failedResult({ ...file, tip: file.tip, place }, cutOff));
    }
    await endJob(id, results);
  }
}

const cutOff = 'Serverul s-a oprit înainte ca fișierul să fie verificat până la capăt. Trimiteți-l din nou.';

async function runJob(id: string, userId: number, sent: BatchFile[], files: AcceptedFile[]): Promise<void> {
  const results: FileResult[] = [];
  for await (const result of checkBatch(userId, sent, files)) {
    results.push(result);
    try {
      await getDatabase().run('UPDATE api_jobs SET rezultat = ? WHERE id = ?', [JSON.stringify(results), id]);
    } catch (error) {
      // The next one, or the end, stores it as well.
      console.error('[API job save]', messageOf(error));
    }
  }
  await endJob(id, results).catch((error: unknown) => {
    console.error('[API job save]', messageOf(error));
    tryLater(`job ${id}`, () => endJob(id, results));
  });
}

async function endJob(id: string, results: FileResult[]): Promise<void> {
  await getDatabase().run(
    "UPDATE api_jobs SET status = 'finalizat', rezultat = ?, finished_at = ? WHERE id = ?",
    [JSON.stringify(companyResults(id, results)), databaseTime(), id],
  );
}

async function forgetOldJobs(userId: number): Promise<void> {
  const weekAgo = databaseTime(new Date(Date.now() - 7 * 86_400_000));
  try {
    await getDatabase().run('DELETE FROM api_jobs WHERE user_id = ? AND created_at < ?', [userId, weekAgo]);
  } catch (error) {
    console.error('[API job]', messageOf(error));
  }
}
