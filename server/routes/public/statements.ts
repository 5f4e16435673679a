import type { PublicStatementRoutes } from '../../../contract/publicRegistries.ts';
import { SF_ORDER_PUB, searchStatements, statementsOf } from '../../services/registries/situatii/search.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { oneOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { sfLimiter } from './limits.ts';

export const statementRoutes = routesOf<PublicStatementRoutes>({
  'GET /sf/cauta': [sfLimiter, failingAs('SF public cauta', search, 'Eroare la căutare.')],
  'GET /sf/istoric/:cui': [sfLimiter, failingAs('SF public istoric', history, 'Eroare.')],
});

function search({ query }: RequestTo<'GET /sf/cauta'>) {
  const an = wholeNumberOf(query.an);
  if (!an) throw new Refusal(400, 'Anul (an) este obligatoriu.');
  return searchStatements({
    an,
    q: textOf(query.q),
    caen: wholeNumberOf(textOf(query.caen).replace(/\D/g, '')),
    judet: textOf(query.judet),
    tip: textOf(query.tip),
    minTurnover: wholeNumberOf(query.min_ca),
    minStaff: wholeNumberOf(query.min_sal),
    minProfit: wholeNumberOf(query.min_profit),
    order: oneOf(query.order, SF_ORDER_PUB) ?? 'cifra_afaceri',
    dir: textOf(query.dir).toUpperCase() === 'ASC' ? 'ASC' : 'DESC',
    limit: Math.min(200, Math.max(1, wholeNumberOf(query.limita) || 50)),
  });
}

function history({ params }: RequestTo<'GET /sf/istoric/:cui'>) {
  const cui = params.cui.replace(/\D/g, '');
  if (!cui) throw new Refusal(400, 'CUI invalid.');
  return statementsOf(cui);
}
