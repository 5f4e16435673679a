/*
 * Connects the analysis routes to their services and leaves access to the wrappers around them.
 * Routes by company go through ofCompany, which adds the signed-in user's id to the cui from the
 * path; routes by import receive their id from ofImport. Three of them also carry a label of their
 * own for failures.
 */
import type { Request } from 'express';
import type { MoneyFlowRoutes } from '../../../contract/analyses/moneyFlow.ts';
import type { PeriodRoutes } from '../../../contract/analyses/periods.ts';
import type { SuspectInvoiceRoutes } from '../../../contract/analyses/suspectInvoices.ts';
import { againIfReplaced } from '../../base/documents/source.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { moneyFlow } from '../../services/analyses/moneyFlow.ts';
import { periodDashboard } from '../../services/analyses/periodDashboard.ts';
import { checkHistoryOf, comparedCompanies, evolutionOf } from '../../services/analyses/periods.ts';
import { suspectInvoices } from '../../services/analyses/suspectInvoices.ts';
import { failingAs } from '../frame/failures.ts';
import { ofImport } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { routesOf } from '../frame/routes.ts';

/** What the figures and findings of one import, or of a company's periods, lead to. */
export const analysesRoutes = routesOf<PeriodRoutes & MoneyFlowRoutes & SuspectInvoiceRoutes>({
  'GET /comparatie/firme': (request) => comparedCompanies(signedInUser(request).id),
  'GET /comparatie/:cui/evolutie': ofCompany(evolutionOf),
  'GET /comparatie/:cui/dashboard': failingAs('Dashboard multi-period error', ofCompany(periodDashboard)),
  'GET /istoric-verificari/:cui': ofCompany(checkHistoryOf),
  'GET /imports/:id/sankey': failingAs(
    'Sankey error',
    ofImport((importId) => analysis(() => moneyFlow(importId))),
  ),
  'GET /imports/:id/facturi-fictive': failingAs(
    'Facturi fictive error',
    ofImport((importId) => analysis(() => suspectInvoices(importId))),
  ),
});

/**
 * Makes a route handler of a service that needs a user and a cui. The user's id is taken from the
 * request, so a cui from the path is never passed on without its caller. againIfReplaced gets a
 * function, not a promise, so that it can start the work anew, and it does so inside the one
 * analysis call.
 */
function ofCompany<Reply>(answer: (userId: number, cui: string) => Promise<Reply>) {
  return (request: Request<{ cui: string }>) =>
    analysis(() => againIfReplaced(() => answer(signedInUser(request).id, request.params.cui)));
}
