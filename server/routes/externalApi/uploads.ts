/*
 * Takes in files from outside programs. A single audit file or declaration is processed while the
 * caller waits, and the reply carries its checks; a batch only starts a job, which the caller then
 * follows by its id. Upload handlers work inside withUploads and refuse a request without files
 * before anything is stored. The job routes share a wrapper that finds the job for the signed-in
 * account.
 */
import type { Request } from 'express';
import type { ExternalUploadRoutes } from '../../../contract/externalApi.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { classifyDeclaration } from '../../services/declarations/uploaded/declarationClassifier.ts';
import { addDeclaration } from '../../services/declarations/uploaded/uploadedDeclarations.ts';
import { findJob, startBatch, type Job } from '../../services/intake/apiBatches/index.ts';
import { reportsOf, resultsNow } from '../../services/intake/apiBatches/report.ts';
import { importUploaded } from '../../services/intake/startedImports.ts';
import { createImport } from '../../services/intake/uploadPipeline.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { writtenText } from '../frame/fields.ts';
import { withLongRecords } from '../frame/lists.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { removeUploads, uploadDeclarations, withUploads } from '../frame/uploads.ts';

/**
 * Shared by the three routes that take a single file, under the form field 'file'.
 */
const oneFile = uploadDeclarations('file', 1);

/** Files that programs send: one, whose checks the reply brings, or a batch that is followed as a job. */
export const uploadRoutes = routesOf<ExternalUploadRoutes>({
  'POST /upload/saft': [oneFile, failingAs('API Upload SAF-T Error', uploadAuditFile)],
  'POST /upload/d394': [oneFile, failingAs('API Upload D394 Error', uploadDeclaration)],
  'POST /upload/d390': [oneFile, failingAs('API Upload D394 Error', uploadDeclaration)],
  'POST /upload/declaratii': [
    uploadDeclarations('files', 10),
    failingAs('API Upload declaratii', uploadBatch),
  ],
  'GET /job/:id/raport': ofJob(showReport),
  'GET /job/:id': ofJob(showJob),
});

function uploadAuditFile(request: RequestTo<'POST /upload/saft'>) {
  return withUploads(request, async ([file]) => {
    if (!file) {
      throw new Refusal(400, 'Niciun fișier încărcat. Trimiteți un fișier XML în câmpul "file".');
    }
    const { path, originalname } = file;
    // Classifying only adds what is known beforehand. If it fails, null is passed on and the
    // import itself decides about the file.
    const head = await classifyDeclaration(path, originalname).catch(() => null);
    const job = await createImport(signedInUser(request).id, originalname, path, [], head);
    // The e-invoice checks are asked for here so that the totals in the reply agree with the
    // counts stored on the import.
    const { import: row, stats, verificari } = await importUploaded(job, { withEInvoices: true });
    return { success: true as const, import: row, stats, verificari };
  });
}

function uploadDeclaration(request: RequestTo<'POST /upload/d394' | 'POST /upload/d390'>) {
  return withUploads(request, async ([file]) => {
    if (!file) {
      throw new Refusal(400, 'Niciun fișier încărcat. Trimiteți un fișier XML sau PDF în câmpul "file".');
    }
    const userId = signedInUser(request).id;
    // Both single addresses end here, and neither tells addDeclaration which type to expect.
    const added = await addDeclaration({ userId, path: file.path, name: file.originalname });
    // The uploaded file is no longer needed once the declaration has been added. An audit file is
    // different: its path was handed to the import.
    await removeUploads([file]);
    return { success: true as const, ...added };
  });
}

function uploadBatch(request: RequestTo<'POST /upload/declaratii'>) {
  return withUploads(request, (files) => {
    if (files.length === 0) {
      throw new Refusal(
        400,
        'Niciun fișier încărcat. Trimiteți până la 10 fișiere XML/PDF în câmpul "files".',
      );
    }
    const sent = files.map(({ path, originalname }) => ({ path, originalName: originalname }));
    // The reply describes the started job; the results are fetched later through the job routes.
    return startBatch(signedInUser(request).id, sent);
  });
}

/** The handler of a route over one job, which must be the account's own. */
function ofJob<Asked extends Request<{ id: string }>, Reply>(
  answer: (job: Job, request: Asked) => Reply | Promise<Reply>,
) {
  return async (request: Asked): Promise<Reply> => {
    // The search includes the user's id, so a job of another account gets the same 404 as one that
    // no longer exists.
    const job = await findJob(request.params.id, signedInUser(request).id);
    if (!job) throw new Refusal(404, 'Job negăsit (joburile se păstrează 7 zile).');
    return answer(job, request);
  };
}

const mesaj = 'Jobul este în lucru — reveniți în câteva secunde.';

async function showJob(job: Job) {
  const { id, status, fisiere } = job;
  // While the job runs, the reply shows its files but has no rezultate key, so callers should go
  // by status.
  if (status === 'in_lucru') return { job_id: id, status, mesaj, fisiere };
  return { job_id: id, status, fisiere, rezultate: await resultsNow(job) };
}

async function showReport(job: Job, { query }: RequestTo<'GET /job/:id/raport'>) {
  const { id, status } = job;
  if (status === 'in_lucru') return { job_id: id, status, mesaj };
  const cui = writtenText(query.cui);
  const reports = await reportsOf(job, cui);
  // Without a cui an empty list of reports is a valid answer; only a company asked for by code and
  // not found in the job is refused.
  if (cui && reports.length === 0) throw new Refusal(404, `Nicio firmă cu CUI ${cui} în acest job.`);
  return withLongRecords({ job_id: id, status }, 'rapoarte', reports);
}
