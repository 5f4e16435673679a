/*
 * Answers the routes for uploaded D394 and D390 declarations: storing, listing, deleting, looking
 * partners up again, reports and downloads. Routes wrapped in `ofDeclaration` get a numeric id
 * whose owner has been checked, so their handlers pass it on to services that take no user.
 * Showing and deleting look the row up by id and user themselves, and the list and the report over
 * several start from the user's own rows. Reports and papers pass through `analysis` or `download`
 * with a place chosen by `placeOf`, which keeps large declarations apart from ordinary work.
 */
import compression from 'compression';
import type { Request } from 'express';
import type { DeclarationReportRoutes } from '../../../contract/declarationReports.ts';
import type {
  DeclarationImport,
  DeclarationRoutes,
  UploadedDeclaration,
} from '../../../contract/declarations.ts';
import { buildFilename } from '../../base/documents/fileNames.ts';
import { placesOfLarge } from '../../base/work/places.ts';
import type { Places } from '../../base/work/placesFor.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { declaredOperations, declaredResults, viesHistory } from '../../services/books/views/declaredRows.ts';
import { reverifyD390ViesErrors } from '../../services/declarations/uploaded/d390Verify.ts';
import { generateD394Pdf } from '../../services/declarations/uploaded/d394PdfGenerator.ts';
import {
  getEvolutieData,
  getParteneriNouRecurenti,
  getReportData,
  getReportDataMulti,
} from '../../services/declarations/uploaded/d394Reports.ts';
import { deleteDeclaration } from '../../services/declarations/uploaded/declarationParser.ts';
import { isAtWork } from '../../services/declarations/uploaded/declarationsAtWork.ts';
import { foundResults } from '../../services/declarations/uploaded/storedChecks.ts';
import * as declarations from '../../services/declarations/uploaded/uploadedDeclarations.ts';
import { generateVerifyPdf } from '../../services/declarations/uploaded/verifyPdfGenerator.ts';
import { exportD394 } from '../../services/exports/excelExporter.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, idOf } from '../frame/fields.ts';
import { longList, withLongLists } from '../frame/lists.ts';
import { placeOfDocument } from '../frame/longDocuments.ts';
import { verifyD394ImportOwnership } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';
import { removeUploads, uploadSingle, withoutTimeout, withUploads } from '../frame/uploads.ts';

/** D394 and D390 declarations that are uploaded by themselves, and what the registries say of their partners. */
export const declarationsRoutes = routesOf<DeclarationRoutes & DeclarationReportRoutes>({
  'POST /d394/upload': [uploadSingle('saftFile'), failingAs('D394 Upload Error', uploadDeclaration)],
  'GET /d394/imports': listDeclarations,
  'GET /d394/imports/:id': showDeclaration,
  'DELETE /d394/imports/:id': removeDeclaration,
  'GET /d394/imports/:id/operatiuni': [
    compression({ level: 1 }),
    ofDeclaration((id) => longList(declaredOperations(id))),
  ],
  'GET /d394/imports/:id/verificari': ofDeclaration((id) => longList(declaredResults(id))),
  'GET /d394/imports/:id/vies-istoric': ofDeclaration((id) => longList(viesHistory(id))),
  'POST /d394/imports/:id/vies-istoric/reverify-errors': [
    withoutTimeout,
    failingAs('D390 VIES', ofDeclaration(askViesAgain)),
  ],
  'POST /d394/imports/:id/reverify': [withoutTimeout, failingAs('D394 Reverify', ofDeclaration(reverify))],
  'GET /d394/imports/:id/export': ofDeclaration(sendWorkbook),
  'GET /d394/imports/:id/verificari/pdf': failingAs('VerifyPDF Error', ofDeclaration(sendChecks)),
  'POST /d394/rapoarte/multi': reportSeveral,
  'GET /d394/imports/:id/rapoarte': ofDeclaration(showReport),
  'GET /d394/imports/:id/rapoarte/evolutie': ofDeclaration(showEvolution),
  'GET /d394/imports/:id/rapoarte/pdf': failingAs('PDF Error', ofDeclaration(sendReport)),
});

/** The caller waits until the partners have been looked up: the page opens their results at once. */
function uploadDeclaration(request: RequestTo<'POST /d394/upload'>): Promise<UploadedDeclaration> {
  // The callback receives the uploaded files as a list; just the first is used, and an empty list
  // ends in the 400 below.
  return withUploads(request, async ([file]) => {
    if (!file) throw new Refusal(400, 'Niciun fișier încărcat');
    const user = signedInUser(request);
    const uploaded = await declarations.uploadDeclaration(
      { userId: user.id, path: file.path, name: file.originalname },
      {
        // The log entry is started but not awaited (`void`), so the upload goes on without waiting
        // for it to be written.
        onStored: (id) =>
          void logAction(user.id, 'upload_d394', 'd394_import', id, file.originalname, request.ip),
        // The uploaded file is given up from this callback and not at the end of the handler,
        // which may come much later because the partner lookups are awaited too.
        onRead: () => removeUploads([file]),
      },
    );
    return { success: true, ...uploaded };
  });
}

/**
 * A row at rest has no `at_work` field at all, not a false one. Rows at work are copied before the
 * mark is added, so the objects from the service stay unchanged.
 */
async function listDeclarations(request: Request): Promise<DeclarationImport[]> {
  const own = await declarations.declarationsOf(signedInUser(request).id);
  return own.map((row) => (isAtWork(row) ? { ...row, at_work: true } : row));
}

async function showDeclaration(request: RequestTo<'GET /d394/imports/:id'>) {
  const id = idOf(request.params.id);
  // An id that `idOf` cannot use skips the query and falls into the same 404. The lookup takes the
  // user's id too, so a declaration of somebody else gets the answer of one that does not exist.
  const row = id && (await declarations.findDeclaration(id, signedInUser(request).id));
  if (!row) throw new Refusal(404, 'Import D394 negăsit');
  return row;
}

/** One that does not exist, or is another user's, is as good as deleted. */
async function removeDeclaration(request: RequestTo<'DELETE /d394/imports/:id'>) {
  const id = idOf(request.params.id);
  // `deleteDeclaration` is given no user, so this lookup is what keeps one user from deleting the
  // declaration of another; it has to stay in front.
  if (id && (await declarations.findDeclaration(id, signedInUser(request).id))) await deleteDeclaration(id);
  return done;
}

/**
 * The results are asked for after the verification has been awaited, so the list under
 * `verificari` is that of the new run. Swapping the two lines would send the former results.
 */
async function reverify(id: number) {
  const counts = await declarations.verifyDeclaration(id);
  return withLongLists(counts, { verificari: foundResults(id) });
}

/**
 * Arguments are evaluated from left to right: the history is asked for once the awaited lookups
 * have ended, and so includes what they stored.
 */
async function askViesAgain(id: number) {
  return withLongLists(await reverifyD390ViesErrors(id), { history: viesHistory(id) });
}

/**
 * The workbook is made before `download` is called, because its file name comes from the same
 * result. The log entry hangs on the `sent` callback instead of being written here, so an export
 * that fails in `exportD394` leaves none.
 */
async function sendWorkbook(id: number, request: Request<{ id: string }>) {
  const { wb, filename } = await exportD394(id);
  const sent = () =>
    void logAction(signedInUser(request).id, 'export_excel', 'd394_import', id, 'operatiuni', request.ip);
  // The size is judged by the operations and the results together, where `sendChecks` asks about
  // the results alone.
  const first = await placeOfDocument(id, 'operations', 'results');
  return download(filename, () => wb, { sent, readsImport: true, first });
}

async function sendChecks(id: number, request: Request<{ id: string }>) {
  // The owner has already been checked, but the row is read again for its partner count and for
  // the file name. It can be null if the declaration was deleted in between; `placeOf` and
  // `paperName` both accept that.
  const row = await declarations.findDeclaration(id, signedInUser(request).id);
  // Few partners may have many faults.
  const first = placeOf([row]) ?? (await placeOfDocument(id, 'results'));
  return download(paperName('Verificare', row), () => generateVerifyPdf(id), { readsImport: true, first });
}

/** Those that are not the user's own are left out. */
async function reportSeveral(request: RequestTo<'POST /d394/rapoarte/multi'>) {
  const { ids } = fieldsOf(request);
  if (!Array.isArray(ids) || ids.length === 0) throw new Refusal(400, 'Selectează cel puțin un import');
  // The user's own rows are filtered by the wanted ids, not the other way round. With ids 7, 7 and
  // 9, where 9 is another user's, declaration 7 is kept once, and the order is that of
  // `declarationsOf`, not of the request.
  const wanted = new Set(ids.map(idOf));
  const own = await declarations.declarationsOf(signedInUser(request).id);
  const kept = own.filter(({ id }) => wanted.has(id));
  if (kept.length === 0) throw new Refusal(404, 'Import negăsit');
  return analysis(() => getReportDataMulti(kept.map(({ id }) => id)), placeOf(kept));
}

/**
 * The row serves just to choose the place; the report itself is built from the id.
 */
async function showReport(id: number, request: Request<{ id: string }>) {
  const row = await declarations.findDeclaration(id, signedInUser(request).id);
  return analysis(() => getReportData(id), placeOf([row]));
}

/**
 * The evolution covers a series: the user's declarations with the same `cui` and `tip_declaratie`
 * as the one asked for. The place is therefore chosen from all rows of that series, since one
 * small declaration may belong to large ones.
 */
async function showEvolution(id: number, request: Request<{ id: string }>) {
  const userId = signedInUser(request).id;
  const row = await declarations.findDeclaration(id, userId);
  const series = { cui: row?.cui ?? null, userId, type: row?.tip_declaratie ?? null };
  const own = await declarations.declarationsOf(userId);
  return analysis(
    async () => ({
      evolutie: await getEvolutieData(series),
      parteneriNouRecurenti: await getParteneriNouRecurenti(series),
    }),
    placeOf(own.filter(({ cui, tip_declaratie }) => cui === series.cui && tip_declaratie === series.type)),
  );
}

/**
 * The number of partners alone decides the place here; `sendChecks` also counts results, because
 * its paper grows with them.
 */
async function sendReport(id: number, request: Request<{ id: string }>) {
  const row = await declarations.findDeclaration(id, signedInUser(request).id);
  return download(paperName('Raport', row), () => generateD394Pdf(id), {
    readsImport: true,
    first: placeOf([row]),
  });
}

/** A report has all partners in memory, and the paper of the checks all its pages: of so many, one is made at a time. */
function placeOf(rows: (DeclarationImport | null)[]): Places | undefined {
  // Undefined means that no special place is needed. `sendChecks` relies on it: its `??` then goes
  // on to ask about the length of the document.
  return declarations.hasManyPartners(...rows) ? placesOfLarge.declarations : undefined;
}

/** "Raport_D390_Alfa_SRL_03_2025.pdf": a paper is called by what it is about. */
function paperName(kind: string, row: DeclarationImport | null): string {
  // A null row and an empty type both give "D394", so kind "Raport" begins the name with
  // "Raport_D394". Without a row `buildFilename` gets an empty object and has just that beginning
  // to work with.
  return buildFilename(`${kind}_${row?.tip_declaratie || 'D394'}`, row ?? {}, 'pdf');
}

/** The handler of a route over one declaration, which must be the user's own. */
function ofDeclaration<Asked extends Request<{ id: string }>, Reply>(
  answer: (declarationId: number, request: Asked) => Reply | Promise<Reply>,
) {
  // The check runs on each request, before `answer` is called. A handler used without this wrapper
  // must check the owner itself.
  return async (request: Asked): Promise<Reply> => {
    // An id that comes back as null becomes 0 and takes the same ownership check, so bad ids need
    // no branch of their own.
    const id = idOf(request.params.id) ?? 0;
    if (!(await verifyD394ImportOwnership(getDatabase(), id, signedInUser(request).id))) {
      throw new Refusal(404, 'Import negăsit');
    }
    return answer(id, request);
  };
}
