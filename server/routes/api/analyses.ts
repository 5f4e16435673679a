import type { PeriodRoutes } from '../../../contract/analyses/periods.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { comparedCompanies } from '../../services/analyses/periods.ts';
import { routesOf } from '../frame/routes.ts';

/** What the figures and findings of one import, or of a company's periods, lead to. */
export const analysesRoutes = routesOf<PeriodRoutes>({
  'GET /comparatie/firme': (request) => comparedCompanies(signedInUser(request).id),
});
