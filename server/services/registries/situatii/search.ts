import type {
  StatementHistory,
  StatementOrder,
  StatementSearch,
  StatementYear,
} from '../../../../contract/publicRegistries.ts';
import { placesFor } from '../../../base/work/background.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { addDenumireCond } from '../sfDenumire.ts';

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
  const { an, order, dir, limit } = filter;
  const conditions = ['an = ?'];
  const values: Value[] = [an];
  const asked: [condition: string, value: Value | undefined][] = [
    ['caen = ?', filter.caen],
    ['judet = ?', filter.judet || null],
    ['tip = ?', filter.tip || null],
    ['cifra_afaceri >= ?', filter.minTurnover],
    ['nr_salariati >= ?', filter.minStaff],
    ['profit_net >= ?', filter.minProfit],
    ['cifra_afaceri <= ?', filter.maxTurnover],
    ['profit_net <= ?', filter.maxProfit],
  ];
  for (const [condition, value] of asked) {
    if (value === null || value === undefined) continue;
    conditions.push(condition);
    values.push(value);
  }
  addDenumireCond(filter.q, conditions, values);
  // Downwards both back ends put rows without the figure last by themselves, and an index serves the order.
  const ranking = dir === 'DESC' ? `${order} DESC` : `${order} IS NULL, ${order}`;
  const rezultate = await searches.use(async () =>
    getDatabase().all<StatementSearch['rezultate'][number]>(
      `${inTime} cui, denumire, judet, caen, tip, cifra_afaceri, venituri_totale, profit_net, nr_salariati, capitaluri
     FROM sf_situatii WHERE ${conditions.join(' AND ')} ORDER BY ${ranking} LIMIT ${limit}`,
      values,
    ),
  );
  return { an, order, dir, rezultate };
}

/** Anybody may search: those who work with their own books keep most of the database's connections. */
const searches = placesFor(3);

/** Five seconds at most: the first comment is read by MariaDB alone, the second by MySQL; SQLite reads neither. */
const inTime = '/*M! SET STATEMENT max_statement_time=5 FOR */ SELECT /*+ MAX_EXECUTION_TIME(5000) */';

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
