/*
 * Covers the work on declarations: comparing a file with an import, generating D390 and D394 from
 * a form, and reading uploaded D394 imports with their checks and reports. Data comes through
 * `request`, while generated documents are saved or shown at once. Reports of stored imports are
 * only addresses, built by `signedUrl` for a link. Longer work carries its own time limit in the
 * options.
 */
import type { ComparisonRoutes, CorrelationRoutes } from '../../../contract/comparisons.ts';
import type { DeclarationReportRoutes } from '../../../contract/declarationReports.ts';
import type { DeclarationRoutes } from '../../../contract/declarations.ts';
import type {
  D390FormData,
  D394FormData,
  GeneratedDeclarationRoutes,
} from '../../../contract/generatedDeclarations.ts';
import { noTimeout, requestsTo, seconds, type Id, type OnUploadProgress } from './requests.ts';

const { request, signedUrl, saveDocument, showDocument } = requestsTo<
  DeclarationRoutes &
    DeclarationReportRoutes &
    ComparisonRoutes &
    CorrelationRoutes &
    GeneratedDeclarationRoutes
>();

/** D300, D390 and D394: read, compared with an import, generated. */
export const declarations = {
  compareDeclaration: (importId: Id, file: File, declarationType = '') => {
    const form = new FormData();
    form.append('importId', String(importId));
    // An empty type is left out of the form altogether, so the route sees no such field.
    if (declarationType) form.append('declarationType', declarationType);
    form.append('declarationFile', file);
    return request('POST /declaratii/compare', { body: form, ...seconds(60) });
  },
  getDeclarationComparisons: (importId: Id) => request('GET /declaratii/comparisons/:importId', { importId }),
  getDeclarationComparison: (id: Id) => request('GET /declaratii/comparison/:id', { id }),
  compareDeclarationAgain: (id: Id) =>
    request('POST /declaratii/comparison/:id/again', { id, ...seconds(60) }),
  deleteDeclarationComparison: (id: Id) => request('DELETE /declaratii/comparison/:id', { id }),
  getDeclarationComparisonPartners: (id: Id, rowIndex: number) =>
    request('GET /declaratii/comparison/:id/partners', { id, query: { rowIndex } }),
  // The flag travels as 1 or 0, not as `true` or `false`.
  getDeclarationAIMismatch: (id: Id, mismatchOnly = false) =>
    request('GET /declaratii/comparison/:id/ai-mismatch', {
      id,
      query: { mismatchOnly: mismatchOnly ? 1 : 0 },
    }),
  // Aborting through `signal` rejects the promise, and a caller has to tell that from a real
  // failure.
  getD390Preview: (id: Id, signal: AbortSignal) => request('GET /imports/:id/d390/preview', { id, signal }),
  // Same path as the preview above, but POST: this one computes from the form that is sent along.
  makeD390: (id: Id, form: D390FormData, signal: AbortSignal) =>
    request('POST /imports/:id/d390/preview', { id, body: form, signal }),
  getD394GenPreview: (id: Id, signal: AbortSignal) =>
    request('GET /imports/:id/d394/preview', { id, signal }),
  saveD390Xml: (id: Id, form: D390FormData) => saveDocument('POST /imports/:id/d390/xml', { id, body: form }),
  // Call it straight from the user's press. The window is opened before the document is fetched,
  // and waiting for something else first may make the browser block it.
  showD390Pdf: (id: Id, form: D390FormData) => showDocument('POST /imports/:id/d390/pdf', { id, body: form }),
  makeD394: (id: Id, form: D394FormData, signal: AbortSignal) =>
    request('POST /imports/:id/d394/preview', { id, body: form, signal }),
  // The documents stand under `d394gen`, though the preview stands under `d394`.
  saveD394Xml: (id: Id, form: D394FormData) =>
    saveDocument('POST /imports/:id/d394gen/xml', { id, body: form }),
  showD394Pdf: (id: Id, form: D394FormData) =>
    showDocument('POST /imports/:id/d394gen/pdf', { id, body: form }),
  // The caller builds the form here, unlike in `compareDeclaration`, and may follow the upload's
  // progress.
  uploadD394: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    request('POST /d394/upload', { body: form, ...noTimeout, onUploadProgress }),
  getD394Imports: () => request('GET /d394/imports'),
  getD394Import: (id: Id) => request('GET /d394/imports/:id', { id }),
  deleteD394Import: (id: Id) => request('DELETE /d394/imports/:id', { id }),
  getD394Operatiuni: (id: Id) => request('GET /d394/imports/:id/operatiuni', { id }),
  getD394Verificari: (id: Id) => request('GET /d394/imports/:id/verificari', { id }),
  // The route lies under `/d394/imports`, so `id` is that of an import there, also for D390.
  getD390ViesIstoric: (id: Id) => request('GET /d394/imports/:id/vies-istoric', { id }),
  reverifyD390ViesErrors: (id: Id) =>
    request('POST /d394/imports/:id/vies-istoric/reverify-errors', { id, ...noTimeout }),
  reverifyD394: (id: Id) => request('POST /d394/imports/:id/reverify', { id, ...noTimeout }),
  getD394Rapoarte: (id: Id) => request('GET /d394/imports/:id/rapoarte', { id }),
  // POST only because the list travels in the body, for example `{"ids":[3,5]}`.
  getD394RapoarteMulti: (ids: number[]) => request('POST /d394/rapoarte/multi', { body: { ids } }),
  getD394Evolutie: (id: Id) => request('GET /d394/imports/:id/rapoarte/evolutie', { id }),
  // Returns an address at once, without a request. It carries the token of the moment, so build it
  // when the link is needed and do not keep it.
  getD394PdfUrl: (id: Id) => signedUrl('GET /d394/imports/:id/rapoarte/pdf', { id }),
  getVerifyPdfUrl: (id: Id) => signedUrl('GET /d394/imports/:id/verificari/pdf', { id }),
  getExcelD394Url: (id: Id) => signedUrl('GET /d394/imports/:id/export', { id }),
  getMatchingImports: () => request('GET /correlatie/matching'),
  // Both ids have the same type, so swapping them compiles; the D394 import comes first.
  getCorrelatie: (d394Id: Id, saftId: Id) => request('GET /correlatie/:d394Id/:saftId', { d394Id, saftId }),
};
