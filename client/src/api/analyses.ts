import type { PeriodRoutes } from '../../../contract/analyses/periods.ts';
import { requestsTo } from './requests.ts';

const { request } = requestsTo<PeriodRoutes & ComingRoutes>();

interface ComingRoutes {
  'GET /comparatie/:cui/evolutie': unknown;
  'GET /istoric-verificari/:cui': unknown;
}

/** Views over several periods or firms. */
export const analyses = {
  getComparatieFirme: () => request('GET /comparatie/firme'),
  getComparatieEvolutie: (cui: string) => request('GET /comparatie/:cui/evolutie', { cui }),
  getIstoricVerificari: (cui: string) => request('GET /istoric-verificari/:cui', { cui }),
};
