import compression from 'compression';
import type { PartnerRoutes } from '../../../contract/importViews.ts';
import type { PartnerReportRoutes } from '../../../contract/partnerReports.ts';
import type { InvoiceKind } from '../../services/books/invoiceTables.ts';
import { paymentDetails } from '../../services/books/views/documents.ts';
import * as reports from '../../services/books/views/partnerReports.ts';
import { customers, suppliers } from '../../services/books/views/partners.ts';
import { withLongList } from '../frame/lists.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The suppliers and customers of an import. */
export const partnersRoutes = routesOf<PartnerRoutes & PartnerReportRoutes>({
  'GET /imports/:id/furnizori': [compression({ level: 1 }), ofImport((importId) => suppliers(importId))],
  'GET /imports/:id/clienti': [compression({ level: 1 }), ofImport((importId) => customers(importId))],
  'GET /imports/:id/payment-details/:supplierId': ofImport(showPayments),
  'GET /imports/:id/furnizori-raport': [
    compression({ level: 1 }),
    ofImport((id) => reports.suppliersReport(id)),
  ],
  'GET /imports/:id/clienti-raport': [
    compression({ level: 1 }),
    ofImport((id) => reports.customersReport(id)),
  ],
  'GET /imports/:id/furnizori/:supplierId/detalii': [compression({ level: 1 }), ofImport(showSupplier)],
  'GET /imports/:id/clienti/:customerId/detalii': [compression({ level: 1 }), ofImport(showCustomer)],
});

function showPayments(
  importId: number,
  { params }: RequestTo<'GET /imports/:id/payment-details/:supplierId'>,
) {
  return paymentDetails(importId, params.supplierId);
}

function showSupplier(
  importId: number,
  { params }: RequestTo<'GET /imports/:id/furnizori/:supplierId/detalii'>,
) {
  return partnerDetails(importId, 'purchase', params.supplierId);
}

function showCustomer(
  importId: number,
  { params }: RequestTo<'GET /imports/:id/clienti/:customerId/detalii'>,
) {
  return partnerDetails(importId, 'sales', params.customerId);
}

async function partnerDetails(importId: number, kind: InvoiceKind, code: string) {
  const facturi = await reports.partnerInvoices(importId, kind, code);
  const plati = await reports.partnerPayments(importId, kind, code);
  return withLongList({ facturi, plati }, 'gle', reports.partnerEntries(importId, kind, code));
}
