/*
 * Lets administrators look up the filed statements of one company, search those of a year, and ask
 * for the last year there is. requireAdmin stands before each handler, so a request without that
 * role does not reach the search. The handlers turn query texts into typed values and leave the
 * reading to the services.
 */
import type { FiledStatementRoutes } from '../../../contract/filedStatements.ts';
import { requireAdmin } from '../../middleware/adminCheck.ts';
import { indicatorsOf } from '../../services/registries/situatii/indicators.ts';
import { lastYear, searchStatements } from '../../services/registries/situatii/search.ts';
import { textOf } from '../../utils/records.ts';
import { failingAs } from '../frame/failures.ts';
import { companyCodeOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { statementFilterOf } from '../frame/statementFilter.ts';

/** The published statements of every company, for administrators. */
export const filedStatementsRoutes = routesOf<FiledStatementRoutes>({
  'GET /admin/sf/istoric': [requireAdmin, failingAs('SF istoric', history)],
  'GET /admin/sf/cauta': [requireAdmin, failingAs('SF cauta', search)],
  'GET /admin/sf/ultimul-an': [
    requireAdmin,
    failingAs('SF ultimul an', async () => ({ an: await lastYear() })),
  ],
});

/**
 * A code without digits, such as 'RO', is refused with status 400 before anything is looked up.
 */
function history({ query }: RequestTo<'GET /admin/sf/istoric'>) {
  const cui = companyCodeOf(textOf(query.cui), 'CUI invalid.');
  return indicatorsOf(cui);
}

function search(request: RequestTo<'GET /admin/sf/cauta'>) {
  const { max_ca, max_profit } = request.query;
  // The two upper limits are added after the common filter, so they would win over fields of the
  // same name in it.
  return searchStatements({
    ...statementFilterOf(request, 500),
    maxTurnover: wholeNumberOf(max_ca),
    maxProfit: wholeNumberOf(max_profit),
  });
}
