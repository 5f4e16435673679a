import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { extname } from 'node:path';
import type { Request, RequestHandler } from 'express';
import multer from 'multer';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import type { Database } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { MAX_UPLOAD_LABEL, MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { messageOf } from '../../utils/errors.ts';
import { round2 as roundAmount } from '../../utils/money.ts';
import { uploadStorage } from './uploadStorage.ts';

/** What the routes of the signed-in application share: ownership, file names, uploads. */

/** The legal limit of a day's cash-desk balance, in lei. */
export const SOLD_CASA_LEGAL = 50_000;

/** Otherwise the route answers 404 "Import negăsit". */
export function verifyImportOwnership(
  db: Database,
  importId: number | string,
  userId: number,
): Promise<boolean> {
  return isOwner(db, 'imports', importId, userId);
}

export function verifyD394ImportOwnership(
  db: Database,
  importId: number | string,
  userId: number,
): Promise<boolean> {
  return isOwner(db, 'd394_imports', importId, userId);
}

/** A text fit for a file name. */
export function safeName(text: string | null | undefined): string {
  return decodeXmlReferences(text ?? '')
    .replace(/[^A-Za-z0-9ăâîșțĂÂÎȘȚ _-]/g, '')
    .replace(/ +/g, '_')
    .slice(0, 60);
}

/** What names a download: an import's or a declaration's row. */
export interface NamedRow {
  company_name?: string | null;
  cui?: string | null;
  period_start?: number | null;
  period_start_year?: number | null;
  period_end?: number | null;
  period_end_year?: number | null;
  luna?: number | null;
  an?: number | null;
}

/** "04_2025", "01_2025-03_2025", or nothing. */
export function formatPeriod(row: NamedRow): string {
  const { period_start, period_start_year, period_end, period_end_year, luna, an } = row;
  if (period_start && period_start_year && period_end && period_end_year) {
    const start = monthOfYear(period_start, period_start_year);
    const end = monthOfYear(period_end, period_end_year);
    return start === end ? start : `${start}-${end}`;
  }
  return luna && an ? monthOfYear(luna, an) : '';
}

/** The name of a download: prefix, company and period, without the parts that are missing. */
export function buildFilename(prefix: string, row: NamedRow, extension: string): string {
  const parts = [prefix, safeName(row.company_name || row.cui), formatPeriod(row)];
  return `${parts.filter((part) => part !== '').join('_')}.${extension}`;
}

/** The trimmed address, or null when it cannot be one. */
export function safeEmail(text: string | null | undefined): string | null {
  const address = (text ?? '').trim();
  // A long run of points would keep the pattern busy for hours.
  return address.length <= 254 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address) ? address : null;
}

/** Two decimals for any value; whatever is no number counts as 0. */
export function round2(value: unknown): number {
  return roundAmount(Number(value) || 0);
}

/** Stores one file of a form field as `request.file`, or answers why not. */
export function uploadSingle(field: string): RequestHandler {
  return uploadStage(upload.single(field), field, 1, {
    tooLarge: `Fișierul depășește limita maximă de ${MAX_UPLOAD_LABEL}.`,
    failed: 'Eroare la încărcarea fișierului.',
  });
}

/** Stores up to `maxCount` files of a form field as `request.files`, or answers why not. */
export function uploadArray(field: string, maxCount: number): RequestHandler {
  return uploadStage(upload.array(field, maxCount), field, maxCount, {
    tooLarge: `Un fișier depășește limita maximă de ${MAX_UPLOAD_LABEL}.`,
    failed: 'Eroare la încărcarea fișierelor.',
  });
}

/** The files that an upload stage has stored, in the order of the request. */
export function uploadedFiles(request: Request): Express.Multer.File[] {
  if (request.file) return [request.file];
  return Array.isArray(request.files) ? request.files : [];
}

/** Every route does this once the work on its uploads is done or refused. */
export async function removeUploads(files: { path: string }[]): Promise<void> {
  for (const { path } of files) {
    await rm(path, { force: true }).catch((error: unknown) => console.error('[Uploads]', messageOf(error)));
  }
}

/** A slow line must not cut a large file off. */
export const withoutTimeout: RequestHandler = (request, _response, next) => {
  request.setTimeout(0);
  next();
};

mkdirSync(settings.uploadsDir, { recursive: true });

class RefusedFile extends Error {}

const acceptedFiles = ['.xml', '.pdf', '.xlsx', '.xls', '.csv'];

const upload = multer({
  storage: uploadStorage(settings.uploadsDir),
  // Text fields are kept in memory, and no upload has any.
  limits: { fileSize: MAX_UPLOAD_SIZE, fields: 10 },
  // Browsers send file names as UTF-8 without saying so.
  defParamCharset: 'utf8',
  fileFilter: (_request, file, done) => {
    if (acceptedFiles.includes(extname(file.originalname).toLowerCase())) done(null, true);
    else done(new RefusedFile('Fișier neacceptat. Formate permise: XML, PDF, XLSX, XLS, CSV.'));
  },
});

function uploadStage(
  receive: RequestHandler,
  field: string,
  maxCount: number,
  texts: { tooLarge: string; failed: string },
): RequestHandler {
  return (request, response, next) => {
    void receive(request, response, (error?: unknown) => {
      if (!error) return next();
      if (error instanceof RefusedFile) return response.status(400).json({ error: error.message });
      if (error instanceof multer.MulterError) {
        if (error.code === 'LIMIT_FILE_SIZE') return response.status(413).json({ error: texts.tooLarge });
        if (error.code === 'LIMIT_UNEXPECTED_FILE') {
          const tooMany = maxCount === 1 ? 'un singur fișier' : `cel mult ${maxCount} fișiere`;
          const refusal = error.field === field ? tooMany : `doar fișiere în câmpul „${field}”`;
          return response.status(400).json({ error: `Se acceptă ${refusal}.` });
        }
      }
      console.error('[Upload Error]', messageOf(error));
      return response.status(400).json({ error: texts.failed });
    });
  };
}

async function isOwner(
  db: Database,
  table: 'imports' | 'd394_imports',
  id: number | string,
  userId: number,
): Promise<boolean> {
  // MySQL would read "12abc" as 12.
  if (!/^\d+$/.test(String(id))) return false;
  return (
    (await db.get(`SELECT id FROM ${table} WHERE id = ? AND user_id = ?`, [Number(id), userId])) !== null
  );
}

function monthOfYear(month: number, year: number): string {
  return `${String(month).padStart(2, '0')}_${year}`;
}
