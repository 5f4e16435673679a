/*
 * Serves the suppliers and customers of an import, their report tables and the details behind one
 * partner. Each route compresses its reply and runs its handler through ofImport, which passes on
 * the id of the import. Rows travel from the services to the reply as lists in slices and are not
 * gathered here. Details of suppliers and customers take the same path, told apart by the kind of
 * invoice.
 */
import compression from 'compression';
import type { Need } from '../../../contract/fileContents.ts';
import type { PartnerRoutes } from '../../../contract/importViews.ts';
import type { PartnerReportRoutes } from '../../../contract/partnerReports.ts';
import type { InvoiceKind } from '../../services/books/documents/invoiceTables.ts';
import * as reports from '../../services/books/views/partnerReports.ts';
import { customers, suppliers } from '../../services/books/views/partners.ts';
import { paymentDetails } from '../../services/books/views/paymentDetails.ts';
import { longList, withLongLists } from '../frame/lists.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The suppliers and customers of an import. */
export const partnersRoutes = routesOf<PartnerRoutes & PartnerReportRoutes>({
  'GET /imports/:id/furnizori': listed(suppliers),
  'GET /imports/:id/clienti': listed(customers),
  'GET /imports/:id/payment-details/:supplierId': [compression({ level: 1 }), ofImport(showPayments)],
  'GET /imports/:id/furnizori-raport': listed(reports.suppliersReport, 'documents'),
  'GET /imports/:id/clienti-raport': listed(reports.customersReport, 'documents'),
  'GET /imports/:id/furnizori/:supplierId/detalii': [compression({ level: 1 }), ofImport(showSupplier)],
  'GET /imports/:id/clienti/:customerId/detalii': [compression({ level: 1 }), ofImport(showCustomer)],
});

/**
 * This has to stay a function declaration: the route table above calls it while the module loads,
 * when a const would not be set yet. Level 1 is the quickest compression.
 */
function listed<Row>(slicesOf: (importId: number) => AsyncIterable<Row[]>, needs: Need = 'books') {
  return [compression({ level: 1 }), ofImport((importId) => longList(slicesOf(importId)), needs)] as const;
}

async function showPayments(
  importId: number,
  { params }: RequestTo<'GET /imports/:id/payment-details/:supplierId'>,
) {
  // The head is awaited before the reply is put together, as it comes from the same call as the
  // lists.
  const { head, lists } = await paymentDetails(importId, params.supplierId);
  return withLongLists(head, lists);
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

/**
 * All three lists get the same kind and code, so they speak of the same partner: 'purchase' goes
 * with a supplier's code, 'sales' with a customer's. The head is empty because the reply has
 * nothing beside the lists.
 */
function partnerDetails(importId: number, kind: InvoiceKind, code: string) {
  return withLongLists(
    {},
    {
      facturi: reports.partnerInvoices(importId, kind, code),
      plati: reports.partnerPayments(importId, kind, code),
      gle: reports.partnerEntries(importId, kind, code),
    },
  );
}
