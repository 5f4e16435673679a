/*
 * Offers the documents of an import in two forms: `signedUrl` returns an address at once, without
 * a request, for links and new windows, while `saveDocument` fetches the document and saves it. An
 * address holds the token of the moment it was built, so it should be made when needed and not
 * kept across sign-ins. Figures shown on a page come through `request`.
 */
import type { CompanyReportRoutes } from '../../../contract/companyReport.ts';
import type { ExportRoutes } from '../../../contract/importViews.ts';
import type { StatementRoutes } from '../../../contract/statements.ts';
import { requestsTo, type Id, type InvoiceKind, type Language } from './requests.ts';

const { request, signedUrl, saveDocument } = requestsTo<
  CompanyReportRoutes & ExportRoutes & StatementRoutes
>();

/** Reports, statements and downloads of one import. */
export const reports = {
  // Only English is named in the address; with 'ro' the query holds nothing but the token.
  getSaftPdfUrl: (id: Id, lang: Language = 'ro') =>
    signedUrl('GET /imports/:id/raport/pdf', { id, query: lang === 'en' ? { lang } : {} }),
  saveSaftPdf: (id: Id, lang: Language = 'ro') =>
    saveDocument('GET /imports/:id/raport/pdf', { id, query: { lang } }),
  getReportAddress: (id: Id) => request('GET /imports/:id/raport/email', { id }),
  emailSaftReport: (id: Id, lang: Language = 'ro') =>
    request('POST /imports/:id/raport/email', { id, body: { lang } }),
  getSaftVerifyPdfUrl: (id: Id) => signedUrl('GET /imports/:id/verificari/pdf', { id }),
  getAuditPdfUrl: (id: Id) => signedUrl('GET /imports/:id/raport-audit/pdf', { id }),
  saveEvaluarePdf: (id: Id) => saveDocument('GET /imports/:id/evaluare/pdf', { id }),
  getBilantContabil: (id: Id) => request('GET /imports/:id/bilant', { id }),
  getCashFlow: (id: Id) => request('GET /imports/:id/cash-flow', { id }),
  getBilantXdpUrl: (id: Id) => signedUrl('GET /imports/:id/bilant/xdp', { id }),
  getBilantZipUrl: (id: Id) => signedUrl('GET /imports/:id/bilant/zip', { id }),
  getBilantTemplateUrl: () => signedUrl('GET /bilant/template'),
  /** Everybody may read it: no token has to stand in the browser's history for it. */
  getManualUrl: () => '/api/public/manual/pdf',
  // `type` becomes part of the route itself, so each of its four values must be a route of the
  // contract, or this does not compile.
  getExcelUrl: (id: Id, type: 'balanta' | 'jurnal' | 'verificari' | 'taxe') =>
    signedUrl(`GET /imports/:id/export/${type}`, { id }),
  getExcelFacturiUrl: (id: Id, tip: InvoiceKind = 'purchase') =>
    signedUrl('GET /imports/:id/export/facturi', { id, query: { tip } }),
  getZipUrl: (id: Id) => signedUrl('GET /imports/:id/export/zip', { id }),
};
