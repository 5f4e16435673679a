/*
 * Covers the work on imports, from the list down to single invoice lines and payments. An
 * operation names a route and hands over one options object, from which `request` takes query,
 * body, time limit and signal; whatever is left fills the places in the path. Nothing is cached
 * here: `readImportRecord` does the sharing of simultaneous reads for `getImport`. Work that may
 * outlast the client's usual two minutes lifts the limit with `noTimeout`.
 */
import type { AxiosResponse } from 'axios';
import type { BalanceComparisonRoutes } from '../../../contract/balanceComparison.ts';
import type {
  CompactResultsPage,
  DocumentRoutes,
  ImportRoutes,
  LedgerRoutes,
  PartnerRoutes,
  PaymentKind,
  ResultRoutes,
} from '../../../contract/importViews.ts';
import type { PartnerReportRoutes } from '../../../contract/partnerReports.ts';
import type { ResultStatus } from '../../../contract/results.ts';
import { given, noTimeout, requestsTo, seconds, type Id, type InvoiceKind, type Query } from './requests.ts';

const { request } = requestsTo<
  ImportRoutes &
    ResultRoutes &
    LedgerRoutes &
    DocumentRoutes &
    PartnerRoutes &
    PartnerReportRoutes &
    BalanceComparisonRoutes
>();

/**
 * These go through `given`, which drops empty values and 0, so a page must count from 1. `{ page:
 * 2, status: '' }` is sent as `page=2&compact=true`.
 */
interface ResultFilters {
  page?: number;
  limit?: number;
  categorie?: string;
  status?: ResultStatus | '';
}

/** The imports, and of each its record, results, ledgers, documents and partners. */
export const imports = {
  getImports: () => request('GET /imports'),
  getFirmeSwitcher: () => request('GET /imports/firme-switcher'),
  getImport: (id: Id) => request('GET /imports/:id', { id }),
  // Without `noTimeout` the client would give up after 120 seconds and report a failure, though
  // the server might still be deleting.
  deleteImport: (id: Id) => request('DELETE /imports/:id', { id, ...noTimeout }),
  /** Asked for with `compact`, they come in their short form. */
  getVerificari: (id: Id, filters: ResultFilters = {}) =>
    request('GET /imports/:id/verificari', { id, query: given({ ...filters, compact: true }) }) as Promise<
      AxiosResponse<CompactResultsPage>
    >,
  getXmlSnippet: (verificareId: Id) => request('GET /verificari/:verificareId/xml-snippet', { verificareId }),
  reverify: (id: Id) => request('POST /imports/:id/reverify', { id, ...noTimeout }),
  getSummary: (id: Id) => request('GET /imports/:id/summary', { id }),
  // `withBalance` is sent even when false, because this query does not pass through `given`.
  getConturi: (id: Id, withBalance = false) =>
    request('GET /imports/:id/conturi', { id, query: { withBalance } }),
  // `signal` is split from the paging values because it belongs to the HTTP client and not in the
  // address: `{ page: 2, signal }` leaves the query `{ page: 2 }`, and aborting the signal cancels
  // the request.
  getFisaCont: (
    id: Id,
    accountId: string,
    { signal, ...query }: { page?: number; limit?: number; signal?: AbortSignal } = {},
  ) => request('GET /imports/:id/fisa-cont/:accountId', { id, accountId, query, signal }),
  getJurnal: (id: Id) => request('GET /imports/:id/jurnal', { id }),
  getJurnalLines: (id: Id, query: Query = {}) => request('GET /imports/:id/jurnal-lines', { id, query }),
  // The row id travels as the query parameter `id`, apart from the outer `id` that fills the path.
  // When it is left out, axios omits the undefined parameter.
  getTransactionLines: (id: Id, txnId: string, rowId?: number) =>
    request('GET /imports/:id/jurnal/:txnId/lines', { id, txnId, query: { id: rowId } }),
  getTransactionsByDate: (id: Id, date: string) =>
    request('GET /imports/:id/transactions-by-date/:date', { id, date }),
  // An empty `search` still goes along as `search=`, since axios omits only null and undefined.
  getFacturi: (id: Id, tip: InvoiceKind = 'purchase', page = 1, limit = 50, search = '') =>
    request('GET /imports/:id/facturi', { id, query: { tip, page, limit, search } }),
  /** Every partner numbers his own invoices: there may be several. */
  getFacturiCuNumarul: (id: Id, tip: InvoiceKind, invoice_no: string) =>
    request('GET /imports/:id/facturi', { id, query: { tip, invoice_no, limit: 200 } }),
  getFacturaLines: (id: Id, invoiceNo: string, tip: InvoiceKind = 'purchase', rowId?: number) =>
    request('GET /imports/:id/facturi/:invoiceNo/lines', { id, invoiceNo, query: { tip, id: rowId } }),
  getPlati: (id: Id) => request('GET /imports/:id/plati', { id }),
  getPlatiPage: (id: Id, tip: PaymentKind, page = 1, limit = 50) =>
    request('GET /imports/:id/plati/:tip', { id, tip, query: { page, limit } }),
  /** Where a payment stands in these pages, by its row id or its number. */
  getPlataPlace: (id: Id, payment: string, limit = 50) =>
    request('GET /imports/:id/plata/:payment', { id, payment, query: { limit } }),
  getPaymentDetails: (id: Id, supplierId: string) =>
    request('GET /imports/:id/payment-details/:supplierId', { id, supplierId }),
  getFurnizori: (id: Id) => request('GET /imports/:id/furnizori', { id }),
  getClienti: (id: Id) => request('GET /imports/:id/clienti', { id }),
  getFurnizoriRaport: (id: Id) => request('GET /imports/:id/furnizori-raport', { id }),
  getClientiRaport: (id: Id) => request('GET /imports/:id/clienti-raport', { id }),
  getFurnizorDetalii: (id: Id, supplierId: string) =>
    request('GET /imports/:id/furnizori/:supplierId/detalii', { id, supplierId }),
  getClientDetalii: (id: Id, customerId: string) =>
    request('GET /imports/:id/clienti/:customerId/detalii', { id, customerId }),
  getImportTaxBreakdown: (id: Id) => request('GET /imports/:id/tax-breakdown', { id }),
  // The form goes as it is, as the request's body, and has 60 seconds, half of the client's usual
  // limit.
  compareBalanta: (id: Id, form: FormData) =>
    request('POST /imports/:id/compare-balanta', { id, body: form, ...seconds(60) }),
};
