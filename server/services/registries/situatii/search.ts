import type {
  StatementHistory,
  StatementOrder,
  StatementSearch,
  StatementYear,
} from '../../../../contract/publicRegistries.ts';
import { callerGone } from '../../../base/outside/outsideService.ts';
import { placesFor } from '../../../base/work/placesFor.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { rankedStatements, type Filter } from './ranking.ts';

/** The figures by which companies can be ranked. */
export const SF_ORDER_PUB: readonly StatementOrder[] = [
  'cifra_afaceri',
  'profit_net',
  'nr_salariati',
  'venituri_totale',
  'capitaluri',
  'active_total',
  'datorii',
];

export interface StatementFilter {
  an: number;
  order: StatementOrder;
  dir: StatementSearch['dir'];
  limit: number;
  q?: string;
  /** The activity, 111 for 0111. */
  caen?: number | null;
  judet?: string;
  tip?: string;
  minTurnover?: number | null;
  minStaff?: number | null;
  minProfit?: number | null;
  maxTurnover?: number | null;
  maxProfit?: number | null;
}

/** The companies of a year, ranked by one of their figures. */
export async function searchStatements(filter: StatementFilter): Promise<StatementSearch> {
  const { an, order, dir, limit, q } = filter;
  const asked: [column: Filter[0], comparison: Filter[1], value: Value | undefined][] = [
    ['caen', '=', filter.caen],
    ['judet', '=', filter.judet || null],
    ['tip', '=', filter.tip || null],
    ['cifra_afaceri', '>=', filter.minTurnover],
    ['nr_salariati', '>=', filter.minStaff],
    ['profit_net', '>=', filter.minProfit],
    ['cifra_afaceri', '<=', filter.maxTurnover],
    ['profit_net', '<=', filter.maxProfit],
  ];
  const filters = asked.filter((one): one is Filter => one[2] !== null && one[2] !== undefined);
  const search = () => rankedStatements({ an, order, dir, limit, q, filters });
  const rezultate = await searches.use(search, { gone: callerGone() });
  return { an, order, dir, rezultate };
}

/** Anybody may search: those who work with their own books keep most of the database's connections. */
const searches = placesFor(3, { each: 2 });

/** The last year of which there are statements. */
export async function lastYear(): Promise<number | null> {
  return (
    (await getDatabase().get<{ an: number | null }>('SELECT MAX(an) AS an FROM sf_situatii'))?.an ?? null
  );
}

/** Every year that a company filed, newest first. */
export async function statementsOf(cui: string): Promise<StatementHistory> {
  const ani = await getDatabase().all<StatementYear>(
    `SELECT an, tip, caen, denumire, judet, cifra_afaceri, venituri_totale, cheltuieli_totale, profit_net,
       active_total, datorii, capitaluri, nr_salariati
     FROM sf_situatii WHERE cui = ? ORDER BY an DESC`,
    [Number(cui)],
  );
  return { cui, denumire: ani[0]?.denumire ?? null, ani };
}
