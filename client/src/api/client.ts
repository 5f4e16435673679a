import type { AxiosProgressEvent, AxiosRequestConfig } from 'axios';
import type { SmtpSettingsReply, SmtpTestReply } from '../../../contract/account.ts';
import type { ActivityPage } from '../../../contract/activity.ts';
import type { DeclarationImport } from '../../../contract/declarations.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type {
  AccountLedger,
  CompactResultsPage,
  CustomerRow,
  ImportSummary,
  InvoiceLine,
  InvoicesPage,
  JournalPage,
  JournalTransaction,
  PaymentRow,
  Setting,
  SupplierRow,
  SwitcherCompany,
  TaxBreakdown,
  TransactionLine,
  TrialBalanceAccount,
} from '../../../contract/importViews.ts';
import type { CompanySearchPage, MonitoredPartner } from '../../../contract/partners.ts';
import type { ResultCounts, ResultStatus } from '../../../contract/results.ts';
import type { ClassifiedFile, ProgressEvent } from '../../../contract/uploads.ts';
import { storedToken } from '../stores/session.ts';
import { apiHttp, noTimeout } from './http.ts';

type Id = number | string;
type Query = Record<string, string | number | undefined>;
type Language = 'ro' | 'en';
type InvoiceKind = 'purchase' | 'sales';
interface Done {
  success: true;
}

export interface ResultFilters {
  page?: number;
  limit?: number;
  categorie?: string;
  status?: ResultStatus | '';
}

type OnUploadProgress = (event: AxiosProgressEvent) => void;

const { get, post, put, patch, delete: remove } = apiHttp;
const encoded = encodeURIComponent;
const seconds = (count: number): AxiosRequestConfig => ({ timeout: count * 1000 });

/**
 * The way of every page and widget to the signed-in server routes. A request gives the HTTP client's
 * response (its body is `data`); a `…Url` builds an address that carries the sign-in token, for a link
 * or a new window. Replies without a type in `contract/` are `unknown` until their page is built.
 */
export const apiClient = {
  get,
  post,
  put,
  patch,
  delete: remove,

  // Uploads
  upload: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    post<{ importId: number }>('/upload', form, { ...noTimeout, onUploadProgress }),
  uploadMulti: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    post<{ importId: number; declaratii: { tip: string; file: string }[] }>('/upload-multi', form, {
      ...noTimeout,
      onUploadProgress,
    }),
  classifyFile: (file: File) => post<ClassifiedFile>('/classify-file', formWith({ file }), seconds(60)),
  importLocal: (filePath: string) => post<{ importId: number }>('/import-local', { filePath }, seconds(600)),
  subscribeProgress,
  getImports: () => get<ImportRow[]>('/imports'),

  // One import: its record, results, ledgers, documents and partners
  getFirmeSwitcher: () => get<SwitcherCompany[]>('/imports/firme-switcher'),
  getImport: (id: Id) => get<ImportRow>(`/imports/${id}`),
  deleteImport: (id: Id) => remove<Done>(`/imports/${id}`, noTimeout),
  getVerificari: (id: Id, filters: ResultFilters = {}) =>
    get<CompactResultsPage>(`/imports/${id}/verificari`, { params: given({ ...filters, compact: true }) }),
  reverify: (id: Id) => post<ResultCounts>(`/imports/${id}/reverify`, undefined, noTimeout),
  getSummary: (id: Id) => get<ImportSummary>(`/imports/${id}/summary`),
  getConturi: (id: Id, withBalance = false) =>
    get<TrialBalanceAccount[]>(`/imports/${id}/conturi`, { params: { withBalance } }),
  getFisaCont: (
    id: Id,
    accountId: string,
    { limit, signal }: { limit?: number; signal?: AbortSignal } = {},
  ) => get<AccountLedger>(`/imports/${id}/fisa-cont/${encoded(accountId)}`, { params: { limit }, signal }),
  getJurnal: (id: Id) => get<JournalTransaction[]>(`/imports/${id}/jurnal`),
  getJurnalLines: (id: Id, query: Query = {}) =>
    get<JournalPage>(`/imports/${id}/jurnal-lines`, { params: query }),
  getTransactionLines: (id: Id, transactionId: string) =>
    get<TransactionLine[]>(`/imports/${id}/jurnal/${encoded(transactionId)}/lines`),
  getFacturi: (id: Id, tip: InvoiceKind = 'purchase', page = 1, limit = 50, search = '') =>
    get<InvoicesPage>(`/imports/${id}/facturi`, { params: { tip, page, limit, search } }),
  /** Every partner numbers his own invoices: there may be several. */
  getFacturiCuNumarul: (id: Id, tip: InvoiceKind, invoice_no: string) =>
    get<InvoicesPage>(`/imports/${id}/facturi`, { params: { tip, invoice_no, limit: 200 } }),
  getFacturaLines: (id: Id, invoiceNo: string, tip: InvoiceKind = 'purchase', rowId?: number) =>
    get<InvoiceLine[]>(`/imports/${id}/facturi/${encoded(invoiceNo)}/lines`, { params: { tip, id: rowId } }),
  getPlati: (id: Id) => get<PaymentRow[]>(`/imports/${id}/plati`),
  getFurnizori: (id: Id) => get<SupplierRow[]>(`/imports/${id}/furnizori`),
  getClienti: (id: Id) => get<CustomerRow[]>(`/imports/${id}/clienti`),
  getFurnizoriRaport: (id: Id) => get<unknown>(`/imports/${id}/furnizori-raport`),
  getClientiRaport: (id: Id) => get<unknown>(`/imports/${id}/clienti-raport`),
  getFurnizorDetalii: (id: Id, supplierId: string) =>
    get<unknown>(`/imports/${id}/furnizori/${encoded(supplierId)}/detalii`),
  getClientDetalii: (id: Id, customerId: string) =>
    get<unknown>(`/imports/${id}/clienti/${encoded(customerId)}/detalii`),
  getImportTaxBreakdown: (id: Id) => get<TaxBreakdown>(`/imports/${id}/tax-breakdown`),
  compareBalanta: (id: Id, form: FormData) =>
    post<unknown>(`/imports/${id}/compare-balanta`, form, seconds(60)),
  getSetari: () => get<Setting[]>('/setari'),
  updateSetare: (key: string, value: string) => put<Done>(`/setari/${key}`, { value }),

  // Reports, statements and downloads of one import
  getSaftPdfUrl: (id: Id, lang: Language = 'ro') =>
    signedUrl(`/imports/${id}/raport/pdf`, lang === 'en' ? { lang } : {}),
  emailSaftReport: (id: Id, lang: Language = 'ro') => post<unknown>(`/imports/${id}/raport/email`, { lang }),
  getSaftVerifyPdfUrl: (id: Id) => signedUrl(`/imports/${id}/verificari/pdf`),
  getAuditPdfUrl: (id: Id) => signedUrl(`/imports/${id}/raport-audit/pdf`),
  getBilantContabil: (id: Id) => get<unknown>(`/imports/${id}/bilant`),
  getCashFlow: (id: Id) => get<unknown>(`/imports/${id}/cash-flow`),
  getBilantXdpUrl: (id: Id) => signedUrl(`/imports/${id}/bilant/xdp`),
  getBilantZipUrl: (id: Id) => signedUrl(`/imports/${id}/bilant/zip`),
  getBilantTemplateUrl: () => signedUrl('/bilant/template'),
  getManualUrl: () => signedUrl('/manual/pdf'),
  getExcelUrl: (id: Id, type: 'balanta' | 'jurnal' | 'verificari' | 'taxe') =>
    signedUrl(`/imports/${id}/export/${type}`),
  getExcelFacturiUrl: (id: Id, tip: InvoiceKind = 'purchase') =>
    signedUrl(`/imports/${id}/export/facturi`, { tip }),
  getZipUrl: (id: Id) => signedUrl(`/imports/${id}/export/zip`),

  // Declarations
  getDeclarationComparisons: (importId: Id) => get<unknown>(`/declaratii/comparisons/${importId}`),
  getDeclarationComparison: (id: Id) => get<unknown>(`/declaratii/comparison/${id}`),
  getDeclarationComparisonPartners: (id: Id, rowIndex: number) =>
    get<unknown>(`/declaratii/comparison/${id}/partners`, { params: { rowIndex } }),
  getDeclarationAIMismatch: (id: Id, mismatchOnly = false) =>
    get<unknown>(`/declaratii/comparison/${id}/ai-mismatch`, {
      params: { mismatchOnly: mismatchOnly ? 1 : 0 },
    }),
  getD390Preview: (importId: Id) => get<unknown>(`/imports/${importId}/d390/preview`),
  getD394GenPreview: (importId: Id) => get<unknown>(`/imports/${importId}/d394/preview`),
  uploadD394: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    post<unknown>('/d394/upload', form, { ...noTimeout, onUploadProgress }),
  getD394Imports: () => get<DeclarationImport[]>('/d394/imports'),
  getD394Import: (id: Id) => get<unknown>(`/d394/imports/${id}`),
  deleteD394Import: (id: Id) => remove<Done>(`/d394/imports/${id}`),
  getD394Operatiuni: (id: Id) => get<unknown>(`/d394/imports/${id}/operatiuni`),
  getD394Verificari: (id: Id) => get<unknown>(`/d394/imports/${id}/verificari`),
  getD390ViesIstoric: (id: Id) => get<unknown>(`/d394/imports/${id}/vies-istoric`),
  reverifyD390ViesErrors: (id: Id) => post<unknown>(`/d394/imports/${id}/vies-istoric/reverify-errors`),
  reverifyD394: (id: Id) => post<unknown>(`/d394/imports/${id}/reverify`, {}, noTimeout),
  getD394Rapoarte: (id: Id) => get<unknown>(`/d394/imports/${id}/rapoarte`),
  getD394RapoarteMulti: (ids: number[]) => post<unknown>('/d394/rapoarte/multi', { ids }),
  getD394Evolutie: (id: Id) => get<unknown>(`/d394/imports/${id}/rapoarte/evolutie`),
  getD394PdfUrl: (id: Id) => signedUrl(`/d394/imports/${id}/rapoarte/pdf`),
  getVerifyPdfUrl: (id: Id) => signedUrl(`/d394/imports/${id}/verificari/pdf`),
  getExcelD394Url: (id: Id) => signedUrl(`/d394/imports/${id}/export`),
  getMatchingImports: () => get<unknown>('/correlatie/matching'),
  getCorrelatie: (d394Id: Id, saftId: Id) => get<unknown>(`/correlatie/${d394Id}/${saftId}`),

  // Registries, monitoring and company search
  lookupAnaf: (cui: string, data?: string) =>
    get<unknown>(`/anaf/lookup/${cui}`, { params: given({ data }) }),
  lookupVies: (countryCode: string, vatNumber: string) =>
    get<unknown>(`/vies/lookup/${countryCode}/${vatNumber}`),
  getBilant: (cui: string, startYear?: number, endYear?: number) =>
    get<unknown>(`/anaf/bilant/${cui}`, { ...seconds(60), params: given({ startYear, endYear }) }),
  getMonitorizare: () => get<MonitoredPartner[]>('/monitorizare'),
  addMonitorizare: (cui: string, nota: string) => post<unknown>('/monitorizare', { cui, nota }),
  checkMonitorizare: () => post<unknown>('/monitorizare/check'),
  updateMonitorizare: (id: Id, nota: string) => put<unknown>(`/monitorizare/${id}`, { nota }),
  deleteMonitorizare: (id: Id) => remove<Done>(`/monitorizare/${id}`),
  saveCifHistory: (cui: string, denumire: string) => post<unknown>('/cif-history', { cui, denumire }),
  getCifHistory: (page = 1, limit = 20) =>
    get<CompanySearchPage>('/cif-history', { params: { page, limit } }),
  deleteCifHistory: (id: Id) => remove<unknown>(`/cif-history/${id}`),
  clearCifHistory: () => remove<unknown>('/cif-history'),
  getMoPublicatii: () => get<unknown>('/mo/publicatii'),
  runMoCheck: (date: string, limit = 0) => post<unknown>('/mo/run', { date, limit }),
  markMoSeen: (id: Id) => post<unknown>(`/mo/publicatii/${id}/seen`),
  verificareBulk: (entries: { cui: string; data: string }[], fields: string[]) =>
    post<unknown>('/verificare-bulk', { entries, fields }, seconds(600)),
  verificareBulkExport: (results: unknown[], fields: string[]) =>
    post<Blob>('/verificare-bulk/export', { results, fields }, { ...seconds(60), responseType: 'blob' }),

  // Managed firms and views over several periods
  getComparatieFirme: () => get<unknown>('/comparatie/firme'),
  getComparatieEvolutie: (cui: string) => get<unknown>(`/comparatie/${encoded(cui)}/evolutie`),
  getIstoricVerificari: (cui: string) => get<unknown>(`/istoric-verificari/${encoded(cui)}`),
  getFirme: () => get<unknown>('/firme'),
  addFirma: (cui: string, denumire: string) => post<unknown>('/firme', { cui, denumire }),
  updateFirma: (id: Id, fields: object) => put<unknown>(`/firme/${id}`, fields),
  setFirmaDefault: (id: Id) => put<Done>(`/firme/${id}/default`),
  deleteFirma: (id: Id) => remove<Done>(`/firme/${id}`),
  autoPopulateFirme: () => post<unknown>('/firme/auto-populate'),
  refreshFirmaAnaf: (id: Id) => post<unknown>(`/firme/${id}/refresh-anaf`),
  getFirmaStats: (id: Id) => get<unknown>(`/firme/${id}/stats`),

  // Account, activity journal and administration. The mail settings resolve with the reply's body.
  getSmtpConfig: () => body(get<SmtpSettingsReply>('/auth/smtp-config')),
  saveSmtpConfig: (config: object) => body(put<Done>('/auth/smtp-config', config)),
  deleteSmtpConfig: () => body(remove<Done>('/auth/smtp-config')),
  testSmtpConfig: (config: object) => body(post<SmtpTestReply>('/auth/smtp-config/test', config)),
  getApiKey: () => get<{ api_key: string | null }>('/auth/api-key'),
  generateApiKey: () => post<{ api_key: string }>('/auth/generate-api-key'),
  revokeApiKey: () => remove<Done>('/auth/api-key'),
  toggleEmailNotifications: (enabled: boolean) => put<unknown>('/auth/email-notifications', { enabled }),
  getAuditLog: (query: Query = {}) => get<ActivityPage>('/audit-log', { params: query }),
  getAdminStats: () => get<unknown>('/admin/stats'),
  getAdminUsers: (query: Query = {}) => get<unknown>('/admin/users', { params: query }),
  getAdminUser: (id: Id) => get<unknown>(`/admin/users/${id}`),
  updateAdminUser: (id: Id, fields: object) => put<Done>(`/admin/users/${id}`, fields),
};

/**
 * Follows the run of an import until it is done or has failed. The browser opens a broken stream again
 * by itself; close the returned stream to stop earlier.
 */
function subscribeProgress(importId: Id, onEvent: (event: ProgressEvent) => void): EventSource {
  const stream = new EventSource(signedUrl(`/upload/progress/${importId}`));
  stream.onmessage = (message: MessageEvent<string>) => {
    const event = JSON.parse(message.data) as ProgressEvent;
    onEvent(event);
    if (event.step === 'done' || event.step === 'error') stream.close();
  };
  return stream;
}

/** For links, new windows and streams, which send no header: the token travels in the address. */
function signedUrl(path: string, query: Record<string, string> = {}): string {
  return `/api${path}?${new URLSearchParams({ ...query, token: storedToken() ?? '' })}`;
}

/** Only the parameters that say something: neither empty nor 0. */
function given(query: object): object {
  return Object.fromEntries(Object.entries(query).filter(([, value]) => value));
}

async function body<T>(response: Promise<{ data: T }>): Promise<T> {
  return (await response).data;
}

function formWith(fields: Record<string, Blob>): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  return form;
}
