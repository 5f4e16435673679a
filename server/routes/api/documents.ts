/*
 * Serves the invoices and payments of one import: in pages, as long lists, and as the place of a
 * single payment. `ofImport` hands each handler the import id. The handlers turn loose query text
 * into bounded pages and one of two known kinds before the document services see it.
 */
import compression from 'compression';
import type { DocumentRoutes } from '../../../contract/importViews.ts';
import { pageWanted } from '../../base/paging.ts';
import type { InvoiceKind } from '../../services/books/documents/invoiceTables.ts';
import * as documents from '../../services/books/views/documents.ts';
import { textOf } from '../../utils/records.ts';
import { wholeNumberOf } from '../frame/fields.ts';
import { longList } from '../frame/lists.ts';
import { ofImport } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The invoices and payments of an import. */
export const documentsRoutes = routesOf<DocumentRoutes>({
  'GET /imports/:id/facturi': ofImport(showInvoicesPage, 'documents'),
  'GET /imports/:id/facturi/:invoiceNo/lines': ofImport(listInvoiceLines),
  'GET /imports/:id/plati': [
    compression({ level: 1 }),
    ofImport((importId) => longList(documents.payments(importId)), 'documents'),
  ],
  'GET /imports/:id/plati/:tip': ofImport(showPaymentsPage, 'documents'),
  'GET /imports/:id/plata/:payment': ofImport(findPayment),
});

/**
 * Shared with `findPayment`, which must bound the limit exactly as the page of payments does, or
 * the place it gives would not fit that page.
 */
const pageOfDocuments = { usual: 50, least: 1, most: 200 };

async function showInvoicesPage(importId: number, { query }: RequestTo<'GET /imports/:id/facturi'>) {
  const wanted = pageWanted(query.page, query.limit, pageOfDocuments);
  // A search of blanks is trimmed to nothing, and so counts as no search below.
  const search = textOf(query.search).trim();
  const invoiceNo = textOf(query.invoice_no);
  const find = () => documents.invoicesPage(importId, kindOf(query.tip), wanted, { search, invoiceNo });
  // A plain page is read directly; a real search goes through `analysis`.
  return search === '' ? find() : analysis(find);
}

function listInvoiceLines(
  importId: number,
  { params, query }: RequestTo<'GET /imports/:id/facturi/:invoiceNo/lines'>,
) {
  const [kind, invoiceId] = [kindOf(query.tip), wholeNumberOf(query.id)];
  return longList(documents.invoiceLines(importId, kind, params.invoiceNo, invoiceId));
}

function showPaymentsPage(importId: number, { params, query }: RequestTo<'GET /imports/:id/plati/:tip'>) {
  const wanted = pageWanted(query.page, query.limit, pageOfDocuments);
  // Any other `tip` in the path shows the `plati` instead of being refused.
  return documents.paymentsPage(importId, params.tip === 'incasari' ? 'incasari' : 'plati', wanted);
}

function findPayment(importId: number, { params, query }: RequestTo<'GET /imports/:id/plata/:payment'>) {
  // The page number is a dummy: the limit is all that is used.
  const { limit } = pageWanted(1, query.limit, pageOfDocuments);
  return documents.paymentPlace(importId, params.payment, limit);
}

/**
 * An absent or unknown value counts as purchase, so the services get one of two kinds.
 */
function kindOf(tip: unknown): InvoiceKind {
  return tip === 'sales' ? 'sales' : 'purchase';
}
