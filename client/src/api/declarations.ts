import type {
  AiMismatchResult,
  ComparisonDetail,
  ComparisonPartners,
  ComparisonSummary,
  D394CorrelationResult,
  DeclarationComparisonResult,
  MatchingImports,
} from '../../../contract/comparisons.ts';
import type { DeclarationReportRoutes } from '../../../contract/declarationReports.ts';
import type { DeclarationRoutes } from '../../../contract/declarations.ts';
import type {
  D390FormData,
  D394FormData,
  DerivedD390,
  DerivedD394,
} from '../../../contract/generatedDeclarations.ts';
import { saveDocument, showDocument } from './download.ts';
import {
  get,
  noTimeout,
  post,
  remove,
  seconds,
  signedUrl,
  type Done,
  type Id,
  type OnUploadProgress,
} from './requests.ts';

type Routes = DeclarationRoutes & DeclarationReportRoutes;
type Reply<Endpoint extends keyof Routes> = Routes[Endpoint];

/** D300, D390 and D394: read, compared with an import, generated. */
export const declarations = {
  compareDeclaration: (importId: Id, file: File, declarationType = '') => {
    const form = new FormData();
    form.append('importId', String(importId));
    if (declarationType) form.append('declarationType', declarationType);
    form.append('declarationFile', file);
    return post<DeclarationComparisonResult>('/declaratii/compare', form, seconds(60));
  },
  getDeclarationComparisons: (importId: Id) =>
    get<ComparisonSummary[]>(`/declaratii/comparisons/${importId}`),
  getDeclarationComparison: (id: Id) => get<ComparisonDetail>(`/declaratii/comparison/${id}`),
  deleteDeclarationComparison: (id: Id) => remove<Done>(`/declaratii/comparison/${id}`),
  getDeclarationComparisonPartners: (id: Id, rowIndex: number) =>
    get<ComparisonPartners>(`/declaratii/comparison/${id}/partners`, { params: { rowIndex } }),
  getDeclarationAIMismatch: (id: Id, mismatchOnly = false) =>
    get<AiMismatchResult>(`/declaratii/comparison/${id}/ai-mismatch`, {
      params: { mismatchOnly: mismatchOnly ? 1 : 0 },
    }),
  getD390Preview: (importId: Id) => get<DerivedD390>(`/imports/${importId}/d390/preview`),
  getD394GenPreview: (importId: Id) => get<DerivedD394>(`/imports/${importId}/d394/preview`),
  saveD390Xml: (importId: Id, form: D390FormData) => saveDocument(`/imports/${importId}/d390/xml`, {}, form),
  showD390Pdf: (importId: Id, form: D390FormData) => showDocument(`/imports/${importId}/d390/pdf`, form),
  saveD394Xml: (importId: Id, form: D394FormData) =>
    saveDocument(`/imports/${importId}/d394gen/xml`, {}, form),
  showD394Pdf: (importId: Id, form: D394FormData) => showDocument(`/imports/${importId}/d394gen/pdf`, form),
  uploadD394: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    post<Reply<'POST /d394/upload'>>('/d394/upload', form, { ...noTimeout, onUploadProgress }),
  getD394Imports: () => get<Reply<'GET /d394/imports'>>('/d394/imports'),
  getD394Import: (id: Id) => get<Reply<'GET /d394/imports/:id'>>(`/d394/imports/${id}`),
  deleteD394Import: (id: Id) => remove<Done>(`/d394/imports/${id}`),
  getD394Operatiuni: (id: Id) =>
    get<Reply<'GET /d394/imports/:id/operatiuni'>>(`/d394/imports/${id}/operatiuni`),
  getD394Verificari: (id: Id) =>
    get<Reply<'GET /d394/imports/:id/verificari'>>(`/d394/imports/${id}/verificari`),
  getD390ViesIstoric: (id: Id) =>
    get<Reply<'GET /d394/imports/:id/vies-istoric'>>(`/d394/imports/${id}/vies-istoric`),
  reverifyD390ViesErrors: (id: Id) =>
    post<Reply<'POST /d394/imports/:id/vies-istoric/reverify-errors'>>(
      `/d394/imports/${id}/vies-istoric/reverify-errors`,
      {},
      noTimeout,
    ),
  reverifyD394: (id: Id) =>
    post<Reply<'POST /d394/imports/:id/reverify'>>(`/d394/imports/${id}/reverify`, {}, noTimeout),
  getD394Rapoarte: (id: Id) => get<Reply<'GET /d394/imports/:id/rapoarte'>>(`/d394/imports/${id}/rapoarte`),
  getD394RapoarteMulti: (ids: number[]) =>
    post<Reply<'POST /d394/rapoarte/multi'>>('/d394/rapoarte/multi', { ids }),
  getD394Evolutie: (id: Id) =>
    get<Reply<'GET /d394/imports/:id/rapoarte/evolutie'>>(`/d394/imports/${id}/rapoarte/evolutie`),
  getD394PdfUrl: (id: Id) => signedUrl(`/d394/imports/${id}/rapoarte/pdf`),
  getVerifyPdfUrl: (id: Id) => signedUrl(`/d394/imports/${id}/verificari/pdf`),
  getExcelD394Url: (id: Id) => signedUrl(`/d394/imports/${id}/export`),
  getMatchingImports: () => get<MatchingImports>('/correlatie/matching'),
  getCorrelatie: (d394Id: Id, saftId: Id) => get<D394CorrelationResult>(`/correlatie/${d394Id}/${saftId}`),
};
