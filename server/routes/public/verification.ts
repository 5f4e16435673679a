/*
 * Verifies an uploaded SAF-T file for the owner of an API key and serves PDF reports through
 * tokens in links. An upload is streamed to disk, imported while the caller waits, and answered
 * with a summary and two links, one of which leads to the audit report route here. Both report
 * routes check the token, then the account and the import behind it, before a PDF is prepared. The
 * upload route answers its refusals itself through refuse, while the report routes throw them to
 * failingAs.
 */
import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Request, Response } from 'express';
import type { PublicVerificationRoutes, VerifiedFile } from '../../../contract/externalApi.ts';
import { formatPeriod, safeName } from '../../base/documents/fileNames.ts';
import { readLink, verifyPdfToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { takeAnyTime } from '../../middleware/arrival.ts';
import { readingItself } from '../../middleware/jsonBodies.ts';
import { shareAuditReport, stillCounts } from '../../services/accounts/activeAccounts.ts';
import { findAccountByApiKey } from '../../services/accounts/apiKeys.ts';
import { findImport, isKept, wholeImport } from '../../services/books/record.ts';
import { generateAuditReportPdf } from '../../services/exports/auditReportPdf.ts';
import { generateSaftVerifyPdf } from '../../services/exports/saftVerifyPdfGenerator.ts';
import { importUploaded } from '../../services/intake/startedImports.ts';
import { createImport } from '../../services/intake/uploadPipeline.ts';
import { generateSaftPdf } from '../../services/statements/saftPdfGenerator.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { idOf } from '../frame/fields.ts';
import { placeOfDocument } from '../frame/longDocuments.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';
import { externalVerifyLimiter } from './limits.ts';

/** One audit file verified in one call, and reports behind signed links. */
export const verificationRoutes = routesOf<PublicVerificationRoutes>({
  'POST /verify-saft': [externalVerifyLimiter, readingItself(verifyAuditFile)],
  'GET /verify-saft/:id/pdf': failingAs('Public Audit PDF Error', sendAuditReport),
  'GET /vreport/:token': failingAs('vreport Error', sendReport),
});

/** Unlike all others, this route tells what went wrong by a word in `status` and a `message`. */
async function verifyAuditFile(
  request: RequestTo<'POST /verify-saft'>,
): Promise<VerifiedFile | ReplyWriter<VerifiedFile>> {
  const key = request.get('X-Api-Key')?.trim();
  if (!key) {
    // Callers that still send only an email header get 401 with directions for switching to a key;
    // those that send neither get 400.
    return request.get('X-Email')?.trim()
      ? refuse(401, 'eroare', mailAddressesGone())
      : refuse(
          400,
          'eroare',
          'Headerul X-Api-Key este obligatoriu (cheia o găsiți în aplicație, la API & Integrare).',
        );
  }
  try {
    const account = await findAccountByApiKey(key);
    if (!account?.is_active) return refuse(404, 'cont_inexistent', 'Cheie API invalidă.');
    // Checked before the body is read, so a busy account is answered without storing a file. The
    // 202 carries the id of the running import, and the file sent now is not queued.
    const running = await runningImport(account.id);
    if (running !== null) return refuse(202, 'in_lucru', busy, { importId: running });
    const type = request.get('Content-Type');
    // Null without a body, false for another type.
    if (request.is(bodyTypes) === false) return refuse(400, 'eroare', otherType(type));
    // A request without a body passes the type check above and ends here, as a null path.
    const path = await receiveBody(request);
    if (!path) return refuse(400, 'eroare', 'Body-ul XML este gol.');
    return await verify(account.id, path);
  } catch (error) {
    // Refusals thrown while reading or importing keep their own status but take this route's
    // answer shape. Other errors are logged and become a 500.
    if (error instanceof Refusal) {
      // What is too large is refused as everywhere.
      if (error.status === 413) throw error;
      return refuse(error.status, 'eroare', error.message);
    }
    console.error('[Public Verify SAF-T Error]', messageOf(error));
    return refuse(500, 'eroare', toldMessage(error) || 'Eroare internă');
  }
}

const bodyTypes = ['application/xml', 'text/xml', 'application/octet-stream'];
/**
 * The default fills in when the request has no Content-Type header, as get then gives undefined.
 */
const otherType = (sent = 'fără Content-Type') =>
  `Fișierul se trimite ca atare în corpul cererii, cu headerul Content-Type: application/xml (s-a primit: ${sent}).`;

const busy =
  'Fișierul nu a fost preluat: un alt import al contului este în lucru. Trimiteți-l din nou după ce acela se încheie.';

function mailAddressesGone(): string {
  return (
    'Autentificarea prin headerul X-Email a fost eliminată. API-ul folosește acum o cheie API: trimiteți headerul ' +
    '"X-Api-Key: cheia_dvs_api" în locul lui X-Email (restul cererii rămâne neschimbat — Content-Type: ' +
    'application/xml și fișierul SAF-T în body). Cheia o găsiți sau o generați în contul Corvanta, la API & ' +
    `Integrare. Documentație: ${settings.publicBaseUrl || settings.webServiceUrl}/documentatie-api.html#autentificare`
  );
}

/**
 * Builds the answer but sends nothing: the returned function writes it later, so callers must
 * return it. Fields in more are added last, as importId is for a running import.
 */
function refuse(code: number, status: string, message: string, more: object = {}): ReplyWriter<VerifiedFile> {
  return (response) => (response as Response).status(code).json({ status, message, ...more });
}

/**
 * Gives the newest import of the user still in processing, or null. isKept is a piece of SQL set
 * into the query text, while the user id is bound as a parameter.
 */
async function runningImport(userId: number): Promise<number | null> {
  const row = await getDatabase().get<{ id: number }>(
    `SELECT id FROM imports WHERE user_id = ? AND status = 'processing' AND ${isKept} ORDER BY id DESC LIMIT 1`,
    [userId],
  );
  return row?.id ?? null;
}

/** Writes the body to disk as it comes; null when there is none. */
async function receiveBody(request: Request): Promise<string | null> {
  takeAnyTime(request);
  // A random name keeps uploads that arrive together from writing to the same file.
  const path = join(settings.uploadsDir, `${randomUUID()}.xml`);
  let size = 0;
  // Checks each piece on its way to disk, so the whole body is never held in memory and a bad one
  // stops the pipeline early.
  const counted = new Transform({
    transform(piece: Buffer, _encoding, done) {
      // The bytes 1f 8b open a gzip stream. They are looked for only while size is 0, since later
      // in the body they would mean nothing.
      if (size === 0 && piece[0] === 0x1f && piece[1] === 0x8b) return done(new Refusal(400, compressed));
      size += piece.length;
      // The limit is inclusive: 104857600 bytes pass, and one more fails with 413.
      done(size > largestBody ? new Refusal(413, 'Cererea este prea mare') : null, piece);
    },
  });
  try {
    // A refusal must not end the connection on which it is told.
    await pipeline(request.iterator({ destroyOnReturn: false }), counted, createWriteStream(path));
  } catch (error) {
    // Removes the partly written file before the error goes on; force keeps a file that was never
    // created from raising a second error.
    await rm(path, { force: true });
    throw error;
  }
  if (size > 0) return path;
  // An empty body has still created an empty file, which must go as well.
  await rm(path, { force: true });
  return null;
}

/**
 * 100 MiB, counted on the bytes that arrive.
 */
const largestBody = 100 * 1024 ** 2;
const compressed = 'Fișierul a sosit comprimat (gzip). Trimiteți XML-ul necomprimat.';

async function verify(userId: number, path: string): Promise<VerifiedFile> {
  const job = await createImport(userId, 'api-upload.xml', path);
  // The import is awaited to its end, because the summary and the links need its row and check
  // results.
  const { import: row, verificari } = await importUploaded(job, { withEInvoices: false });
  const base = settings.appUrl || settings.webServiceUrl;
  // The token is encoded because it goes into a query string, where some characters would change
  // its meaning.
  const token = encodeURIComponent(await shareAuditReport(userId, row.id));
  return {
    status: 'ok',
    importId: row.id,
    links: {
      rezultat: `${base}/app/import/${row.id}/verificari`,
      raportAudit: `${base}/api/public/verify-saft/${row.id}/pdf?token=${token}`,
    },
    sumar: { companie: row.company_name, cui: row.cui, perioada: row.perioada, ...verificari },
  };
}

async function sendAuditReport({ params, query }: RequestTo<'GET /verify-saft/:id/pdf'>) {
  // The token is checked against the id in the path, so a link made for one import does not open
  // another.
  const link = verifyPdfToken(textOf(query.token), params.id);
  if (!link) throw new Refusal(403, 'Token invalid sau expirat.');
  const row = await findImport(idOf(params.id) ?? 0);
  if (!row) throw new Refusal(404, 'Import negăsit.');
  // The account is checked as well as the token, and failing either gives the same answer, so the
  // caller cannot tell which one it was.
  if (!(await stillCounts({ id: row.user_id, ...link })))
    throw new Refusal(403, 'Token invalid sau expirat.');
  // Empty parts are dropped before joining, so a missing period leaves no trailing dash. Without a
  // usable company code the middle part is saft.
  const name = ['raport-audit', safeName(row.cui) || 'saft', formatPeriod(row)].filter(Boolean).join('-');
  const first = await placeOfDocument(row.id, 'findings');
  const options = { readsImport: true, first, owner: row.user_id };
  return download(`${name}.pdf`, () => generateAuditReportPdf(row.id), options);
}

/**
 * Maps the kind in a report token to its file name prefix, its generator, the part of the import
 * it needs and the lists used to find its place. A new kind needs all four.
 */
const reports = {
  raport: { prefix: 'Raport_SAF-T', make: (id: number) => generateSaftPdf(id), needs: 'ledger', lists: [] },
  verificari: {
    prefix: 'Verificari_SAF-T',
    make: generateSaftVerifyPdf,
    needs: 'header',
    lists: ['findings'],
  },
  audit: { prefix: 'RaportAudit', make: generateAuditReportPdf, needs: 'books', lists: ['findings'] },
} as const;

async function sendReport({ params }: RequestTo<'GET /vreport/:token'>) {
  const claims = claimsOf(params.token);
  const [importId, userId] = [idOf(claims?.importId), idOf(claims?.uid)];
  // Both ids must be readable. A token of another kind gives null claims and ends here with 400,
  // not with the 401 of an expired link.
  if (!importId || !userId) throw new Refusal(400, 'Token invalid');
  if (!(await stillCounts({ id: userId, iat: Number(claims?.iat) }))) throw closed();
  const row = await findImport(importId);
  // A missing import and one of another user get the same 404. Past this check row is known to
  // exist.
  if (row?.user_id !== userId) {
    throw new Refusal(404, 'Import negăsit (posibil șters sau înlocuit de o versiune mai nouă)');
  }
  // A kind that is absent from the table falls back to the verification report.
  const { prefix, make, needs, lists } =
    reports[textOf(claims?.kind) as keyof typeof reports] ?? reports.verificari;
  // Awaited before the download is set up, so an import that cannot meet the report's needs fails
  // here and not during generation.
  await wholeImport(importId, { checked: true, needs });
  const first = await placeOfDocument(importId, ...lists);
  const options = { inline: true, readsImport: true, first, owner: userId };
  return download(`${prefix}_${row.cui || importId}.pdf`, () => make(importId), options);
}

/** Null for a good token of another kind. */
function claimsOf(token: string) {
  try {
    // readLink throws for a token it rejects, and the catch turns that into the 401 for closed
    // links.
    return readLink('report', token);
  } catch {
    throw closed();
  }
}

/**
 * Shared by a rejected token and an account that no longer counts. It is a function so that each
 * throw gets its own error, with its own stack.
 */
const closed = () => new Refusal(401, 'Link expirat sau invalid. Generați un link nou prin API.');
