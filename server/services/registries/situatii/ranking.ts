import type { StatementSearch } from '../../../../contract/publicRegistries.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { addDenumireCond } from '../sfDenumire.ts';

type Statement = StatementSearch['rezultate'][number];

export interface Ranking extends Pick<StatementSearch, 'an' | 'order' | 'dir'> {
  limit: number;
  /** Parts of a name. */
  q?: string;
  filters: Filter[];
}

/** On a column of which an index holds the values of each year. */
export type Filter = [column: string, comparison: '=' | '>=' | '<=', value: Value];

/** The first statements of a year by one of their figures; those without it come last. */
export async function rankedStatements(ranking: Ranking): Promise<Statement[]> {
  const { an, order, dir, limit, q, filters } = ranking;
  const { conditions, values } = fulfilling(an, filters);
  addDenumireCond(q, conditions, values);
  // Upwards those without the figure are read apart: an order that puts them last is in no index.
  const parts = dir === 'DESC' ? [[]] : [[`${order} IS NOT NULL`], [`${order} IS NULL`]];
  const found: Statement[] = [];
  for (const part of parts) {
    for await (const source of getDatabase()._type === 'sqlite' ? slices(ranking, part) : [wholeTable]) {
      const rows = await getDatabase().all<Statement>(
        `${inTime} cui, denumire, judet, caen, tip, cifra_afaceri, venituri_totale, profit_net, nr_salariati, capitaluri
         FROM ${source.from} WHERE ${[...conditions, ...part].join(' AND ')}
         ORDER BY ${order} ${dir} LIMIT ${limit - found.length}`,
        [...source.values, ...values],
      );
      found.push(...rows);
      if (found.length === limit) return found;
    }
  }
  return found;
}

/** Five seconds at most: the first comment is read by MariaDB alone, the second by MySQL; SQLite reads neither. */
const inTime = '/*M! SET STATEMENT max_statement_time=5 FOR */ SELECT /*+ MAX_EXECUTION_TIME(5000) */';

interface Source {
  from: string;
  values: Value[];
}
const wholeTable: Source = { from: 'sf_situatii', values: [] };

/**
 * On SQLite everybody waits while a statement runs, and one that looks for part of a name or for what few have would
 * read the whole year. So each reads a slice of it, in the wanted order. Mostly the first has enough, or one of the
 * filters leaves no more than that by itself.
 */
async function* slices({ an, order, dir, filters }: Ranking, part: string[]): AsyncGenerator<Source> {
  const few = await narrowOnes(an, filters);
  if (few) {
    const { conditions, values } = fulfilling(an, few);
    yield { from: `(SELECT * FROM sf_situatii WHERE ${conditions.join(' AND ')} LIMIT ${length})`, values };
    return;
  }
  const ranked = filters.filter(([column]) => column === order);
  const { conditions, values } = fulfilling(an, ranked);
  const all = `sf_situatii WHERE ${[...conditions, ...part].join(' AND ')}`;
  let total: number | undefined;
  for (let first = 0; first < (total ?? 1); first += length) {
    const slice = `ORDER BY ${order} ${dir} LIMIT ${length} OFFSET ${first}`;
    yield { from: `(SELECT * FROM ${all} ${slice})`, values };
    total ??= await countOf(all, values);
    await turnOfEventLoop();
  }
}

const length = 20_000;

/** Those of a column that leave no more than a slice. */
async function narrowOnes(an: number, filters: Filter[]): Promise<Filter[] | undefined> {
  for (const those of groupedBy(filters, ([column]) => column).values()) {
    const { conditions, values } = fulfilling(an, those);
    const some = `(SELECT 1 FROM sf_situatii WHERE ${conditions.join(' AND ')} LIMIT ${length + 1})`;
    if ((await countOf(some, values)) <= length) return those;
  }
  return undefined;
}

function fulfilling(an: number, filters: Filter[]): { conditions: string[]; values: Value[] } {
  return {
    conditions: ['an = ?', ...filters.map(([column, comparison]) => `${column} ${comparison} ?`)],
    values: [an, ...filters.map(([, , value]) => value)],
  };
}

async function countOf(source: string, values: Value[]): Promise<number> {
  const row = await getDatabase().get<{ total: number }>(`SELECT COUNT(*) AS total FROM ${source}`, values);
  return Number(row?.total);
}
