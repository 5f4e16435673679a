/*
 * Serves statistics of findings by type and by application, each with a detail view. Query values
 * are reduced to trimmed text or a known period before they reach the services, and a detail view
 * without its subject is refused with 400.
 */
import { findingPeriods, type FindingStatisticsRoutes } from '../../../contract/findingStatistics.ts';
import {
  codesOfApplication,
  findingDetail,
  findingsByApplication,
  findingTypes,
} from '../../services/support/findingStatistics.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { oneOf } from '../frame/fields.ts';
import { routesOf } from '../frame/routes.ts';

/** What the checks find at all firms, for administrators. */
export const findingStatisticsRoutes = routesOf<FindingStatisticsRoutes>({
  'GET /admin/neconcordante': ({ query }) => findingTypes(periodOf(query.period)),
  'GET /admin/neconcordante-detaliu': ({ query }) => {
    const [tip, code, categorie, software] = [query.tip, query.cod, query.categorie, query.software].map(
      (value) => textOf(value).trim(),
    ) as [string, string, string, string];
    if (!tip && !code) throw new Refusal(400, 'Lipsește tipul');
    // A given category wins. Without one, tip serves as the category, but only if there is no
    // code: tip 'A' alone gives category 'A', while tip 'A' with code 'B' gives an empty category.
    return findingDetail({ code, category: categorie || (code ? '' : tip), software });
  },
  'GET /admin/erori-aplicatii': ({ query }) => findingsByApplication(periodOf(query.period)),
  'GET /admin/erori-aplicatii-detaliu': ({ query }) => {
    const software = textOf(query.software).trim();
    if (!software) throw new Refusal(400, 'Lipsește aplicația');
    return codesOfApplication(software, periodOf(query.period));
  },
});

/**
 * An absent or unknown period falls back to the year instead of being refused.
 */
const periodOf = (value: unknown) => oneOf(value, findingPeriods) ?? 'year';
