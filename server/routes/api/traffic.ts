import { usagePeriods, type TrafficRoutes } from '../../../contract/traffic.ts';
import { siteVisits, usageRanking, widgetInstalls } from '../../services/support/traffic.ts';
import { oneOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf } from '../frame/routes.ts';

/** How the system is reached and used, for administrators. */
export const trafficRoutes = routesOf<TrafficRoutes>({
  'GET /admin/vizite': ({ query }) => siteVisits(Math.min(365, Math.max(1, wholeNumberOf(query.zile) || 30))),
  'GET /admin/widget-installs': () => widgetInstalls(),
  'GET /admin/usage': ({ query }) => usageRanking(oneOf(query.period, usagePeriods) ?? 'month'),
});
