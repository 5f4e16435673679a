/*
 * Compares uploaded tax declarations with an imported audit file, keeps the results, and explains
 * their differences by partner and by tax class. A request first has to show that the import,
 * declaration or comparison is the user's own; what is not found is answered with 404. The heavy
 * work then runs through the analysis helpers, with an extra place for large input that limits how
 * many are in memory together. An upload is classified, compared and stored in one go, and the
 * later routes start from the stored comparison.
 */
import { extname } from 'node:path';
import compression from 'compression';
import type { ComparisonRoutes, CorrelationRoutes } from '../../../contract/comparisons.ts';
import { placesOfLarge } from '../../base/work/places.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { wholeImport } from '../../services/books/record.ts';
import { aiMismatchReport } from '../../services/declarations/compared/aiMismatch.ts';
import { correlateD394Saft, matchingImports } from '../../services/declarations/compared/d394Correlation.ts';
import { lackBeside } from '../../services/declarations/compared/auditFiles.ts';
import { classifyDeclaration } from '../../services/declarations/uploaded/declarationClassifier.ts';
import {
  compareDeclarationWithSaft,
  otherType,
  unknownType,
} from '../../services/declarations/compared/declarationComparison.ts';
import { hasManyOperations } from '../../services/declarations/compared/declaredOperations.ts';
import { partnerBreakdownForRow } from '../../services/declarations/compared/partnerBreakdown.ts';
import {
  comparisonDetail,
  compareReplacement,
  comparisonsOf,
  deleteComparison,
  findComparison,
  headerOf,
  isImportOnCashVat,
  operationsOf,
  replacementOf,
  shownChecks,
  storeComparison,
  type ComparisonRow,
} from '../../services/declarations/compared/storedComparisons.ts';
import {
  findDeclaration,
  hasManyPartners,
} from '../../services/declarations/uploaded/uploadedDeclarations.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { readingFile, Refusal } from '../../utils/refusal.ts';
import { textOf } from '../../utils/records.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, idOf, wholeNumberOf } from '../frame/fields.ts';
import { inParts, withLongLists } from '../frame/lists.ts';
import { verifyImportOwnership } from '../frame/ownership.ts';
import { analysis, inAnalysisPlace } from '../frame/places.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';
import { removeUploads, uploadSingle, withUploads } from '../frame/uploads.ts';
import type { Request } from 'express';

/** Declarations beside an import, and the comparisons kept of them. */
export const comparisonsRoutes = routesOf<ComparisonRoutes>({
  'POST /declaratii/compare': [
    uploadSingle('declarationFile'),
    failingAs('Declaration comparison', compareUpload),
  ],
  'GET /declaratii/comparisons/:importId': listComparisons,
  'GET /declaratii/comparison/:id': [compression({ level: 1 }), ofComparison(comparisonDetail)],
  'DELETE /declaratii/comparison/:id': ofComparison(removeComparison),
  'POST /declaratii/comparison/:id/again': failingAs('Declaration comparison', ofComparison(compareAgain)),
  'GET /declaratii/comparison/:id/partners': ofComparison(showPartners),
  'GET /declaratii/comparison/:id/ai-mismatch': ofComparison(showAiMismatch),
});

/** A declaration and an import of the user's choice side by side. */
export const correlationRoutes = routesOf<CorrelationRoutes>({
  'GET /correlatie/matching': (request) => matchingImports(signedInUser(request).id),
  'GET /correlatie/:d394Id/:saftId': correlate,
});

async function correlate(request: RequestTo<'GET /correlatie/:d394Id/:saftId'>) {
  const d394Id = idOf(request.params.d394Id);
  // An id that cannot be read skips the query and ends in the same 404 as somebody else's
  // declaration.
  const declaration = d394Id && (await findDeclaration(d394Id, signedInUser(request).id));
  if (!declaration) throw new Refusal(404, 'Import D394 negăsit');
  const saftId = await ownImport(request, request.params.saftId);
  return analysis(() => correlateD394Saft(d394Id, saftId), placeIf(hasManyPartners(declaration)));
}

/** All partners of a declaration are in memory beside those of the import: of very large ones, one is read at a time. */
const placeIf = (isLarge: boolean) => (isLarge ? placesOfLarge.comparisons : undefined);

/** The handler of a route over one comparison, which must be the user's own. */
function ofComparison<Asked extends Request<{ id: string }>, Reply>(
  answer: (comparison: ComparisonRow, request: Asked) => Reply | Promise<Reply>,
) {
  return async (request: Asked): Promise<Reply> => {
    // An unreadable id is looked up as 0. Handlers wrapped here can rely on a comparison that
    // exists and was looked up for this user.
    const comparison = await findComparison(idOf(request.params.id) ?? 0, signedInUser(request).id);
    if (!comparison) throw new Refusal(404, 'Comparație negăsită');
    return answer(comparison, request);
  };
}

/**
 * Gives the id back only after the ownership check, so callers should use the returned number and
 * not the raw value.
 */
async function ownImport(request: Request, value: unknown): Promise<number> {
  const id = idOf(value);
  if (id && (await verifyImportOwnership(getDatabase(), id, signedInUser(request).id))) return id;
  throw new Refusal(404, 'Import SAF-T negăsit');
}

/**
 * The first check that fails decides the reply: import id, owner, whole import, file, type, then
 * whether the import has what this type needs. A missing file is therefore reported only once the
 * import has been accepted.
 */
function compareUpload(request: RequestTo<'POST /declaratii/compare'>) {
  return withUploads(request, async ([file]) => {
    const fields = fieldsOf(request);
    if (!idOf(fields.importId)) throw new Refusal(400, 'importId este obligatoriu');
    const importId = await ownImport(request, fields.importId);
    const audit = await wholeImport(importId);
    if (!file) throw new Refusal(400, 'Fișierul declarației este obligatoriu');
    const { tip, xmlContent } = await readingFile(() => classify(file));
    // A type chosen by the user goes before the detected one. A file detected as SAF-T is no
    // declaration, so without a choice it counts as unknown.
    const type = textOf(fields.declarationType) || (tip === 'SAF-T' ? null : tip);
    if (!type) throw new Refusal(400, unknownType);
    // Compares the choice with what was detected: a D394 sent as D300 is refused here instead of
    // being read by the wrong rules.
    const other = otherType(type, tip);
    if (other) throw new Refusal(400, `${other} Alegeți tipul potrivit sau „Auto-detect”.`);
    const lack = lackBeside(type, audit);
    if (lack) throw new Refusal(409, lack);
    const userId = signedInUser(request).id;
    // Comparing and storing are one task, so the place is held until the operations have been
    // written.
    const compare = async () => {
      const result = await givingWay(() => compareDeclarationWithSaft(xmlContent, importId, type));
      const compared = { userId, importId, type, filename: file.originalname };
      // All that was declared is in memory until then.
      await storeComparison(compared, result);
      // The operations are stored but not sent; like isUnanswered, they are taken out of the
      // reply.
      const { operations: _, isUnanswered: __, ...shown } = result;
      return shown;
    };
    const shown = await inAnalysisPlace(compare, { first: placeIf(isLargeFile(file)) });
    await removeUploads([file]);
    return shown;
  });
}

/** Whatever is no PDF is read as XML. */
function classify(file: Express.Multer.File) {
  return classifyDeclaration(file.path, isPdf(file) ? file.originalname : 'declaratie.xml');
}

const isPdf = ({ originalname }: Express.Multer.File) => extname(originalname).toLowerCase() === '.pdf';

/** A PDF has its declaration packed, to a tenth or so. */
const isLargeFile = (file: Express.Multer.File) => file.size > (isPdf(file) ? 2_000_000 : 20_000_000);

async function listComparisons(request: RequestTo<'GET /declaratii/comparisons/:importId'>) {
  const importId = await ownImport(request, request.params.importId);
  await wholeImport(importId);
  return comparisonsOf(importId);
}

async function removeComparison(comparison: ComparisonRow) {
  await deleteComparison(comparison);
  return done;
}

async function compareAgain(comparison: ComparisonRow) {
  // The import is checked only when the comparison still names one.
  if (comparison.import_id !== null) await wholeImport(comparison.import_id);
  // The size that counts is that of the replacing declaration, since its partners are the ones to
  // be read.
  const first = placeIf(hasManyPartners(await replacementOf(comparison)));
  const id = await inAnalysisPlace(() => compareReplacement(comparison), { first });
  // Null means that no later declaration says anything different.
  if (id === null) throw new Refusal(409, 'Declarația nu a fost înlocuită: comparația este la zi.');
  return { id };
}

const replaced = 'Declarația a fost înlocuită după această comparație. Comparați din nou.';

async function showPartners(
  comparison: ComparisonRow,
  { query }: RequestTo<'GET /declaratii/comparison/:id/partners'>,
) {
  const rowIndex = wholeNumberOf(query.rowIndex);
  if (rowIndex === null) throw new Refusal(400, 'rowIndex lipsă');
  const { declaration_type: declType, import_id: importId } = comparison;
  // The rows are worked out again as they are shown, with A and AI joined for a company on cash
  // VAT, so rowIndex means the row the user sees and not its place in the stored results.
  const rows = shownChecks(comparison, await isImportOnCashVat(importId));
  const row = rows.find((one) => one.rowIndex === rowIndex);
  // Without an import there are no books to take partners from, so that too is answered as a
  // missing row.
  if (!row || !importId) throw new Refusal(404, 'Rând inexistent');
  const [header, operations] = [headerOf(comparison), await operationsOf(comparison)];
  const read = async () => {
    const compared = { declType, row, importId, header, operations };
    const { partners, ...breakdown } = await partnerBreakdownForRow(compared);
    // For a comparison of an earlier file no replacement is looked for. Otherwise the remark about
    // a replacement goes before the breakdown's own note.
    const isReplaced = !comparison.of_earlier_file && (await replacementOf(comparison)) !== null;
    const note = isReplaced ? replaced : breakdown.note;
    return withLongLists({ ...breakdown, note, row }, { partners: inParts(partners) });
  };
  return analysis(read, placeIf(await hasManyOperations(comparison.id)));
}

async function showAiMismatch(
  comparison: ComparisonRow,
  { query }: RequestTo<'GET /declaratii/comparison/:id/ai-mismatch'>,
) {
  const { declaration_type, import_id } = comparison;
  // The A and AI classes belong to the D394, so other types are refused before their operations
  // are read.
  if (declaration_type !== 'D394') throw new Refusal(400, 'Raport disponibil doar pentru D394.');
  const mismatchOnly = query.mismatchOnly === '1' || query.mismatchOnly === 'true';
  const declared = { header: headerOf(comparison), operations: await operationsOf(comparison) };
  const first = placeIf(await hasManyOperations(comparison.id));
  return analysis(() => aiMismatchReport(import_id ?? 0, declared, { mismatchOnly }), first);
}
