import { mkdirSync } from 'node:fs';
import { extname } from 'node:path';
import type { Request, RequestHandler } from 'express';
import multer from 'multer';
import { expectUpload, holdUploads, removeUploads } from '../../base/files/heldUploads.ts';
import { settings } from '../../config/settings.ts';
import { MAX_UPLOAD_LABEL, MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { takeAnyTime } from '../../middleware/arrival.ts';
import { knownCause, messageOf } from '../../utils/errors.ts';
import { uploadStorage } from './uploadStorage.ts';

export { removeUploads };

/** Stores one file of a form field as `request.file`, or answers why not. */
export function uploadSingle(field: string): RequestHandler {
  return uploadStage(withinAllowance(upload.single(field), 1), field, 1, {
    tooLarge: `Fișierul depășește limita maximă de ${MAX_UPLOAD_LABEL}.`,
    failed: 'Eroare la încărcarea fișierului.',
  });
}

/** Stores up to `maxCount` files of a form field as `request.files`, or answers why not. */
export function uploadArray(field: string, maxCount: number): RequestHandler {
  return uploadStage(withinAllowance(upload.array(field, maxCount), maxCount), field, maxCount, {
    tooLarge: `Un fișier depășește limita maximă de ${MAX_UPLOAD_LABEL}.`,
    failed: 'Eroare la încărcarea fișierelor.',
  });
}

/** As `uploadArray`, for programs: audit files and declarations alone. PHP writes "files[]" or "files[0]" for the field. */
export function uploadDeclarations(field: string, maxCount: number): RequestHandler {
  const receiver = receiverOf(
    ['.xml', '.pdf'],
    settings.maxFileSize,
    'Doar fișiere XML sau PDF sunt acceptate',
    { files: maxCount, isOwn: (name) => name.replace(/\[\d*\]$/, '') === field },
  );
  return uploadStage(withinAllowance(receiver.any(), maxCount, settings.maxFileSize), field, maxCount, {
    tooLarge: 'Fișierul este prea mare',
    failed: 'Eroare la încărcarea fișierelor.',
  });
}

/** Works on the stored files, in the order of the request; whatever goes wrong takes them away. */
export async function withUploads<Reply>(
  request: Request,
  work: (files: Express.Multer.File[]) => Promise<Reply>,
): Promise<Reply> {
  const files = filesOf(request);
  try {
    return await work(files);
  } catch (error) {
    await removeUploads(files);
    throw error;
  }
}

function filesOf(request: Request): Express.Multer.File[] {
  if (request.file) return [request.file];
  return Array.isArray(request.files) ? request.files : [];
}

/** For replies that take long. Uploads have it by themselves: a slow line must not cut a large file off. */
export const withoutTimeout: RequestHandler = (request, _response, next) => {
  takeAnyTime(request);
  next();
};

mkdirSync(settings.uploadsDir, { recursive: true });

/** Thrown by a filter of files: its message is for the user. */
export class RefusedFile extends Error {}

/** Text fields are kept in memory, and an upload has few and short ones. */
export const textFields = { fields: 10, fieldSize: 10_000 };

const upload = receiverOf(
  ['.xml', '.pdf', '.xlsx', '.xls', '.csv'],
  MAX_UPLOAD_SIZE,
  'Fișier neacceptat. Formate permise: XML, PDF, XLSX, XLS, CSV.',
);

/** Without `only`, whoever uses the receiver names the field. */
function receiverOf(
  extensions: string[],
  fileSize: number,
  refusal: string,
  only?: { files: number; isOwn: (field: string) => boolean },
) {
  return multer({
    storage: uploadStorage(settings.uploadsDir),
    limits: { ...textFields, fileSize, ...(only && { files: only.files }) },
    // Browsers send file names as UTF-8 without saying so.
    defParamCharset: 'utf8',
    fileFilter: (_request, file, done) => {
      if (only && !only.isOwn(file.fieldname)) {
        done(new multer.MulterError('LIMIT_UNEXPECTED_FILE', file.fieldname));
      } else if (extensions.includes(extname(file.originalname).toLowerCase())) done(null, true);
      else done(new RefusedFile(refusal));
    },
  });
}

/** Receives what fits into the user's allowance; the files count until `removeUploads`. */
function withinAllowance(
  receive: RequestHandler,
  maxCount: number,
  fileSize = MAX_UPLOAD_SIZE,
): RequestHandler {
  return (request, response, next) => {
    // Without a length it may be as much as the stage takes.
    const length = Number(request.get('Content-Length')) || maxCount * fileSize;
    expectUpload(request, request.user?.id ?? request.ip, length);
    void receive(request, response, (error?: unknown) => {
      holdUploads(request, error ? [] : filesOf(request));
      next(error);
    });
  };
}

/** Any receiver of uploads, with its refusals answered. */
export function uploadStage(
  receive: RequestHandler,
  field: string,
  maxCount: number,
  texts: { tooLarge: string; failed: string },
): RequestHandler {
  return (request, response, next) => {
    takeAnyTime(request);
    void receive(request, response, (error?: unknown) => {
      if (!error) return next();
      // Whoever leaves amid an upload hears no answer, and it is no failure.
      if (request.socket.destroyed) return;
      if (error instanceof RefusedFile) return response.status(400).json({ error: error.message });
      if (error instanceof multer.MulterError) {
        if (error.code === 'LIMIT_FILE_SIZE') return response.status(413).json({ error: texts.tooLarge });
        if (error.code === 'LIMIT_FIELD_VALUE') {
          return response.status(413).json({ error: `Câmpul „${error.field}” este prea lung.` });
        }
        if (error.code === 'LIMIT_UNEXPECTED_FILE' || error.code === 'LIMIT_FILE_COUNT') {
          const tooMany = maxCount === 1 ? 'un singur fișier' : `cel mult ${maxCount} fișiere`;
          const isTooMany = error.code === 'LIMIT_FILE_COUNT' || error.field === field;
          const refusal = isTooMany ? tooMany : `doar fișiere în câmpul „${field}”`;
          return response.status(400).json({ error: `Se acceptă ${refusal}.` });
        }
      }
      console.error('[Upload Error]', messageOf(error));
      const cause = knownCause(error);
      return response.status(cause ? 500 : 400).json({ error: cause ?? texts.failed });
    });
  };
}
