/*
 * Takes audit files and declarations in over HTTP, turns them into imports and relays their
 * progress. The three import routes follow one path: settle which file is meant, classify it,
 * build a job with createImport, log the action, and answer with what startImport returns. The
 * progress route then finds the emitter by import id and passes its events on to the owner.
 * Classifying a file alone creates no import. Input that cannot be used ends in a Refusal with an
 * HTTP status and a message for the user.
 */
import { stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { Request } from 'express';
import type { ProgressEvent, RefusedFiles, UploadRoutes } from '../../../contract/uploads.ts';
import { settings } from '../../config/settings.ts';
import { MAX_UPLOAD_LABEL, MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { classifyDeclaration } from '../../services/declarations/uploaded/declarationClassifier.ts';
import { endsStream, progressEmitters, type ProgressEmitter } from '../../services/intake/progress.ts';
import { startImport } from '../../services/intake/startedImports.ts';
import { createImport } from '../../services/intake/uploadPipeline.ts';
import { checkSelection, type ClassifiedUpload } from '../../services/intake/uploadSelection.ts';
import { toldMessage } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { eventStream } from '../frame/eventStream.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, idOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { removeUploads, uploadArray, uploadSingle, withUploads } from '../frame/uploads.ts';

/** The ways in for audit files and declarations. */
export const uploadsRoutes = routesOf<UploadRoutes>({
  'POST /upload': [uploadSingle('saftFile'), failingAs('Upload Error', uploadAuditFile)],
  'POST /import-local': failingAs('Import Local Error', importLocalFile),
  'GET /upload/progress/:importId': streamProgress,
  'POST /classify-file': [uploadArray('file', 1), failingAs('Classify Error', classifyFile)],
  'POST /upload-multi': [uploadArray('files', 6), failingAs('Upload-multi pre-error', uploadFiles)],
});

/** One audit file; the importer says whether it is one. */
function uploadAuditFile(request: RequestTo<'POST /upload'>) {
  return withUploads(request, async ([file]) => {
    if (!file) throw new Refusal(400, 'Niciun fișier încărcat');
    const job = await createImport(
      signedInUser(request).id,
      file.originalname,
      file.path,
      [],
      await headOf(file),
    );
    note(request, 'upload_saft', 'import', job.importId, file.originalname);
    return startImport('upload', job);
  });
}

/** An audit file with the declarations of the same company and period. */
function uploadFiles(request: RequestTo<'POST /upload-multi'>) {
  return withUploads(request, async (files) => {
    if (files.length === 0) throw new Refusal(400, 'Niciun fișier încărcat');
    const classified: ClassifiedUpload[] = [];
    // One file after another, so the first that fails ends the loop and its index goes into the
    // refusal: if the second of three fails, refused is [1] and the third is not classified.
    for (const [i, file] of files.entries()) classified.push(await classifyUpload(file, { refused: [i] }));
    const { audit, companions } = checkSelection(classified);
    const { originalName, path } = audit;
    // The classified audit file itself goes in last, where the other import routes pass the result
    // of headOf, so it is not classified twice here.
    const job = await createImport(signedInUser(request).id, originalName, path, companions, audit);
    note(request, 'upload_saft_multi', 'import', job.importId, audit.originalName);
    // Set before startImport, so that the callback is in place when the import begins.
    job.onStored = (id, fileName) => note(request, 'upload_d394_multi', 'd394_import', id, fileName);
    return startImport('multi', job);
  });
}

/** The desktop's server reads the user's own file where it lies, and never deletes it. */
async function importLocalFile(request: RequestTo<'POST /import-local'>) {
  if (!settings.desktop) throw new Refusal(403, 'Disponibil doar în versiunea desktop');
  const filePath = textOf(fieldsOf(request).filePath);
  // An empty path and a failing stat both become null, and a folder fails isFile, so all three get
  // the same 400 below.
  const file = filePath === '' ? null : await stat(filePath).catch(() => null);
  if (!file?.isFile()) throw new Refusal(400, 'Fișierul nu a fost găsit');
  // Case does not matter: "D406 martie.XML" passes. A missing .pdf has already been refused as not
  // found.
  if (extname(filePath).toLowerCase() !== '.xml') throw new Refusal(400, 'Doar fișiere XML sunt acceptate');
  // No upload handler stands before this route, so the limit is applied here; a file of exactly
  // MAX_UPLOAD_SIZE passes.
  if (file.size > MAX_UPLOAD_SIZE) {
    throw new Refusal(413, `Fișierul depășește limita maximă de ${MAX_UPLOAD_LABEL}.`);
  }
  const name = basename(filePath);
  const head = await headOf({ path: filePath, originalname: name });
  const job = await createImport(signedInUser(request).id, name, filePath, [], head);
  note(request, 'upload_saft', 'import', job.importId, name);
  return startImport('local', job);
}

function classifyFile(request: RequestTo<'POST /classify-file'>) {
  return withUploads(request, async ([file]) => {
    if (!file) throw new Refusal(400, 'Niciun fișier');
    const { tip, cui, luna, an, denumire } = await classifyUpload(file);
    await removeUploads([file]);
    // Picks the fields by name, which keeps the server's path, added by classifyUpload, out of the
    // reply.
    return { tip, cui, luna, an, denumire };
  });
}

/** What the page has missed, then what happens, up to "done" or "error". */
function streamProgress(request: RequestTo<'GET /upload/progress/:importId'>) {
  return eventStream<ProgressEvent>((send, left) => {
    const emitter = progressEmitters.get(idOf(request.params.importId) ?? 0);
    if (emitter?.owner === signedInUser(request).id) return follow(emitter, send, left);
    // An import without an emitter and one of another user get this same answer, so the page stops
    // waiting and cannot tell them apart.
    send({ step: 'done', message: 'Deja finalizat' });
  });
}

async function follow(
  emitter: ProgressEmitter,
  send: (event: ProgressEvent) => void,
  left: AbortSignal,
): Promise<void> {
  // Nothing is awaited between this replay and the subscription below, so no event can slip in
  // between and be lost.
  for (const event of emitter.events) send(event);
  // With the end already replayed, subscribing would leave the stream open until the page goes
  // away.
  if (emitter.events.some(endsStream)) return;
  await new Promise<void>((end) => {
    const unsubscribe = emitter.subscribe((event) => {
      send(event);
      if (endsStream(event)) end();
    });
    // Comes after the end too.
    left.addEventListener('abort', () => {
      unsubscribe();
      // Lets follow return when the page leaves midway; after a final event the promise is already
      // settled and this changes nothing.
      end();
    });
  });
}

async function classifyUpload(
  { path, originalname }: Express.Multer.File,
  position?: RefusedFiles,
): Promise<ClassifiedUpload> {
  try {
    return Object.assign(await classifyDeclaration(path, originalname), { path });
  } catch (error) {
    // An empty message also falls back to the general text. Only uploadFiles passes a position.
    throw new Refusal(400, toldMessage(error) || 'Eroare la analiza fișierului', position);
  }
}

/** Whether it is an audit file at all, the importer says. */
function headOf({ path, originalname }: Pick<Express.Multer.File, 'path' | 'originalname'>) {
  // A failure becomes null instead of a refusal, so the import still goes ahead; classifyUpload
  // answers the same failure with a 400.
  return classifyDeclaration(path, originalname).catch(() => null);
}

function note(request: Request, action: string, entity: string, id: number, details: string): void {
  // Not awaited, so the reply does not wait for the log entry.
  void logAction(signedInUser(request).id, action, entity, id, details, request.ip);
}
