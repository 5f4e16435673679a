import compression from 'compression';
import type { PartnerRoutes } from '../../../contract/importViews.ts';
import { paymentDetails } from '../../services/books/views/documents.ts';
import { customers, suppliers } from '../../services/books/views/partners.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The suppliers and customers of an import. */
export const partnersRoutes = routesOf<PartnerRoutes>({
  'GET /imports/:id/furnizori': [compression({ level: 1 }), ofImport((importId) => suppliers(importId))],
  'GET /imports/:id/clienti': [compression({ level: 1 }), ofImport((importId) => customers(importId))],
  'GET /imports/:id/payment-details/:supplierId': ofImport(showPayments),
});

function showPayments(
  importId: number,
  { params }: RequestTo<'GET /imports/:id/payment-details/:supplierId'>,
) {
  return paymentDetails(importId, params.supplierId);
}
