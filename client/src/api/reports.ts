import type { ReportSent } from '../../../contract/companyReport.ts';
import type { BilantStatement, CashFlowStatement } from '../../../contract/statements.ts';
import { saveDocument } from './download.ts';
import { get, post, signedUrl, type Id, type InvoiceKind, type Language } from './requests.ts';

/** Reports, statements and downloads of one import. */
export const reports = {
  getSaftPdfUrl: (id: Id, lang: Language = 'ro') =>
    signedUrl(`/imports/${id}/raport/pdf`, lang === 'en' ? { lang } : {}),
  saveSaftPdf: (id: Id, lang: Language = 'ro') => saveDocument(`/imports/${id}/raport/pdf`, { lang }),
  emailSaftReport: (id: Id, lang: Language = 'ro') =>
    post<ReportSent>(`/imports/${id}/raport/email`, { lang }),
  getSaftVerifyPdfUrl: (id: Id) => signedUrl(`/imports/${id}/verificari/pdf`),
  getAuditPdfUrl: (id: Id) => signedUrl(`/imports/${id}/raport-audit/pdf`),
  getBilantContabil: (id: Id) => get<BilantStatement>(`/imports/${id}/bilant`),
  getCashFlow: (id: Id) => get<CashFlowStatement>(`/imports/${id}/cash-flow`),
  getBilantXdpUrl: (id: Id) => signedUrl(`/imports/${id}/bilant/xdp`),
  getBilantZipUrl: (id: Id) => signedUrl(`/imports/${id}/bilant/zip`),
  getBilantTemplateUrl: () => signedUrl('/bilant/template'),
  getManualUrl: () => signedUrl('/manual/pdf'),
  getExcelUrl: (id: Id, type: 'balanta' | 'jurnal' | 'verificari' | 'taxe') =>
    signedUrl(`/imports/${id}/export/${type}`),
  getExcelFacturiUrl: (id: Id, tip: InvoiceKind = 'purchase') =>
    signedUrl(`/imports/${id}/export/facturi`, { tip }),
  getZipUrl: (id: Id) => signedUrl(`/imports/${id}/export/zip`),
};
