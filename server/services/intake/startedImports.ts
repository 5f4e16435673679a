/*
 * Runs an import and turns its course into progress events, which go through an emitter registered
 * under the import's id. A run can be started in the background, with the id answered at once, or
 * awaited by a caller who gets the outcome or the error itself. Both ways register the emitter
 * before the run starts, and both send the closing event, done or error, only after the clearing
 * up. The texts of the events depend on the road.
 */
import type { ProgressEvent, UploadStarted } from '../../../contract/uploads.ts';
import { removeUploads } from '../../base/files/heldUploads.ts';
import { runInBackground } from '../../base/work/background.ts';
import { getDatabase } from '../../config/database.ts';
import { isOwn, messageOf, toldMessage } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { createProgressEmitter, progressEmitters } from './progress.ts';
import { runImport, type ImportJob, type ImportOutcome } from './uploadPipeline.ts';

/** How the roads differ in what they tell the user and the log. */
const roads = {
  upload: {
    tag: 'Upload Error',
    uploaded: 'Fișier încărcat cu succes',
    imported: 'Import date finalizat',
    verifying: 'Pornire verificări...',
  },
  local: {
    tag: 'Import Local Error',
    uploaded: 'Fișier selectat cu succes',
    imported: 'Import date finalizat',
    verifying: 'Pornire verificări...',
  },
  multi: {
    tag: 'Upload-multi Error',
    uploaded: 'Fișiere încărcate',
    imported: 'Import SAF-T finalizat',
    verifying: 'Pornire verificări SAF-T...',
  },
};
type Road = keyof typeof roads;

/** Answers with the import's id; the page follows the run on its progress stream. */
export function startImport(road: Road, job: ImportJob): UploadStarted {
  const { send, end } = followed(job);
  const companions = job.companions.map(({ tip, originalName }) => ({ tip, file: originalName }));
  runInBackground(roads[road].tag, async () => {
    // Both outcomes become an event here, so a failed run also reaches the clearing up and the
    // closing event below.
    const last = await run(road, job, { send, withEInvoices: road !== 'local' }).then(
      (outcome) => done(road, outcome),
      (error: unknown) => {
        // What is wrong with his file, or that he has deleted it, the user knows.
        if (!(error instanceof Refusal)) console.error(`[${roads[road].tag}]`, messageOf(error));
        return failed(error);
      },
    );
    // On the local road the file, its companions and the stored path are left as they are.
    if (road !== 'local') await forgetUploads(job);
    end(last);
  });
  return { importId: job.importId, ...(road === 'multi' && { declaratii: companions }) };
}

/**
 * For callers that wait for the end of the run; pages of its account can follow it all the same. The uploaded file
 * goes, whatever the outcome.
 */
export async function importUploaded(
  job: ImportJob,
  { withEInvoices }: { withEInvoices: boolean },
): Promise<ImportOutcome> {
  const { send, end } = followed(job);
  const running = run('upload', job, { send, withEInvoices });
  // Gives an event for failure too, so awaiting it in the finally block does not throw; the caller
  // gets the error from `running`.
  const last = running.then((outcome) => done('upload', outcome), failed);
  try {
    const outcome = await running;
    // The row was read during the run, before forgetUploads clears the path, so the answer is
    // adjusted by hand.
    return { ...outcome, import: { ...outcome.import, file_path: null } };
  } finally {
    await forgetUploads(job);
    end(await last);
  }
}

function followed(job: ImportJob) {
  const emitter = createProgressEmitter(job.userId);
  progressEmitters.set(job.importId, emitter);
  return {
    send: emitter.send,
    end(last: ProgressEvent): void {
      emitter.send(last);
      // The emitter can still be found for five seconds after the last event; unref keeps this
      // timer from holding the process open.
      setTimeout(() => progressEmitters.delete(job.importId), 5000).unref();
    },
  };
}

interface Following {
  send: (event: ProgressEvent) => void;
  withEInvoices: boolean;
}

function run(road: Road, job: ImportJob, { send, withEInvoices }: Following): Promise<ImportOutcome> {
  const { uploaded, imported, verifying } = roads[road];
  send({ step: 'upload_done', message: uploaded });
  return runImport(job, {
    onProgress: (step, message, news) => send({ step, message, news }),
    imported,
    verifying,
    withEInvoices,
    // Waiting repeats the step upload_done with the place in the queue, so no further stage
    // appears.
    onWait: (place) =>
      send({
        step: 'upload_done',
        message: `${uploaded}. În așteptare, locul ${place} la rând.`,
        news: { place },
      }),
  });
}

function done(road: Road, { declaratii, ...outcome }: ImportOutcome): ProgressEvent {
  const result = { success: true as const, ...outcome, ...(road === 'multi' && { declaratii }) };
  const message = outcome.warning ? `Procesare completă. ${outcome.warning}` : 'Procesare completă!';
  return { step: 'done', message, result };
}

function failed(error: unknown): ProgressEvent {
  return { step: 'error', message: toldMessage(error) || 'Eroare internă', refused: isOwn(error) };
}

async function forgetUploads(job: ImportJob): Promise<void> {
  await removeUploads([{ path: job.filePath }, ...job.companions]);
  try {
    await getDatabase().run('UPDATE imports SET file_path = NULL WHERE id = ?', [job.importId]);
  } catch (error) {
    // Only logged: a path that could not be cleared does not change the outcome of the import.
    console.error('[Uploads]', messageOf(error));
  }
}
