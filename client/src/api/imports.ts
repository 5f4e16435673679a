import type { BalanceComparison } from '../../../contract/balanceComparison.ts';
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
  SupplierRow,
  SwitcherCompany,
  TaxBreakdown,
  TransactionLine,
  TrialBalanceAccount,
} from '../../../contract/importViews.ts';
import type {
  CustomerReportRow,
  PartnerDetails,
  SupplierReportRow,
} from '../../../contract/partnerReports.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { ResultCounts, ResultStatus } from '../../../contract/results.ts';
import {
  encoded,
  get,
  given,
  noTimeout,
  post,
  remove,
  seconds,
  type Done,
  type Id,
  type InvoiceKind,
  type Query,
} from './requests.ts';

interface ResultFilters {
  page?: number;
  limit?: number;
  categorie?: string;
  status?: ResultStatus | '';
}

/** The imports, and of each its record, results, ledgers, documents and partners. */
export const imports = {
  getImports: () => get<ImportRow[]>('/imports'),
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
  getTransactionLines: (id: Id, transactionId: string, rowId?: number) =>
    get<TransactionLine[]>(`/imports/${id}/jurnal/${encoded(transactionId)}/lines`, {
      params: { id: rowId },
    }),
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
  getFurnizoriRaport: (id: Id) => get<SupplierReportRow[]>(`/imports/${id}/furnizori-raport`),
  getClientiRaport: (id: Id) => get<CustomerReportRow[]>(`/imports/${id}/clienti-raport`),
  getFurnizorDetalii: (id: Id, supplierId: string) =>
    get<PartnerDetails>(`/imports/${id}/furnizori/${encoded(supplierId)}/detalii`),
  getClientDetalii: (id: Id, customerId: string) =>
    get<PartnerDetails>(`/imports/${id}/clienti/${encoded(customerId)}/detalii`),
  getImportTaxBreakdown: (id: Id) => get<TaxBreakdown>(`/imports/${id}/tax-breakdown`),
  compareBalanta: (id: Id, form: FormData) =>
    post<BalanceComparison>(`/imports/${id}/compare-balanta`, form, seconds(60)),
};
