/*
 * Typed reading calls about one company's periods or about one import. Those that take a `cui`
 * concern a company, those that take an `id` concern an import. Each resolves with the whole HTTP
 * response, whose content is in `data`, and changes nothing on the server side of the contract's
 * GET routes.
 */
import type { MoneyFlowRoutes } from '../../../contract/analyses/moneyFlow.ts';
import type { PeriodRoutes } from '../../../contract/analyses/periods.ts';
import type { SuspectInvoiceRoutes } from '../../../contract/analyses/suspectInvoices.ts';
import { requestsTo, type Id } from './requests.ts';

const { request } = requestsTo<PeriodRoutes & MoneyFlowRoutes & SuspectInvoiceRoutes>();

/** What the figures and findings of one import, or of a company's periods, lead to. */
export const analyses = {
  getComparatieFirme: () => request('GET /comparatie/firme'),
  getComparatieEvolutie: (cui: string) => request('GET /comparatie/:cui/evolutie', { cui }),
  getComparatieDashboard: (cui: string) => request('GET /comparatie/:cui/dashboard', { cui }),
  getIstoricVerificari: (cui: string) => request('GET /istoric-verificari/:cui', { cui }),
  getSankey: (id: Id) => request('GET /imports/:id/sankey', { id }),
  getFacturiFictive: (id: Id) => request('GET /imports/:id/facturi-fictive', { id }),
};
