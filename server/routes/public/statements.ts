/*
 * Answers two public reads of company statements, a filtered search and the history of one
 * company. Both pass the same limiter first, and failingAs wraps the work with a label and a
 * Romanian message.
 */
import type { PublicStatementRoutes } from '../../../contract/publicRegistries.ts';
import { searchStatements, statementsOf } from '../../services/registries/situatii/search.ts';
import { failingAs } from '../frame/failures.ts';
import { companyCodeOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { statementFilterOf } from '../frame/statementFilter.ts';
import { sfLimiter } from './limits.ts';

export const statementRoutes = routesOf<PublicStatementRoutes>({
  'GET /sf/cauta': [
    sfLimiter,
    failingAs(
      'SF public cauta',
      (request) => searchStatements(statementFilterOf(request, 200)),
      'Eroare la căutare.',
    ),
  ],
  'GET /sf/istoric/:cui': [sfLimiter, failingAs('SF public istoric', history, 'Eroare.')],
});

function history({ params }: RequestTo<'GET /sf/istoric/:cui'>) {
  // statementsOf gets the result of companyCodeOf, not the raw text from the path.
  const cui = companyCodeOf(params.cui, 'CUI invalid.');
  return statementsOf(cui);
}
