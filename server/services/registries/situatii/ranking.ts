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
  const sources = await sourcesOf(ranking);
  // Upwards those without the figure are read apart: an order that puts them last is in no index.
  const parts = dir === 'DESC' ? [[]] : [[`${order} IS NOT NULL`], [`${order} IS NULL`]];
  const found: Statement[] = [];
  for (const part of parts) {
    for await (const source of sources(part)) {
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

/** What stands behind FROM. */
interface Source {
  from: string;
  values: Value[];
}

/**
 * On SQLite everybody waits while a statement runs, and one that looks for part of a name or for what few have would
 * read the whole year. So it reads those few, where an index tells them, or a slice after the other in the wanted order,
 * of which mostly the first has enough.
 */
async function sourcesOf(
  ranking: Ranking,
): Promise<(part: string[]) => Iterable<Source> | AsyncIterable<Source>> {
  if (getDatabase()._type === 'mysql') return () => [{ from: 'sf_situatii', values: [] }];
  const few = (await fewByFilter(ranking)) ?? (await fewByName(ranking));
  return few ? () => [few] : (part) => slices(ranking, part);
}

/** Of a slice, and of what counts as few. The limit also keeps SQLite from making one statement of two. */
const length = 20_000;

/** Of the filters of one column. */
async function fewByFilter({ an, filters }: Ranking): Promise<Source | undefined> {
  for (const those of groupedBy(filters, ([column]) => column).values()) {
    const { conditions, values } = fulfilling(an, those);
    const where = `sf_situatii WHERE ${conditions.join(' AND ')}`;
    if ((await countOf(`(SELECT 1 FROM ${where} LIMIT ${length + 1})`, values)) > length) continue;
    return { from: `(SELECT * FROM ${where} LIMIT ${length})`, values };
  }
  return undefined;
}

/** The names stand in an index, which is read much faster than the table. */
async function fewByName({ an, q }: Ranking): Promise<Source | undefined> {
  const conditions: string[] = [];
  const values: Value[] = [];
  addDenumireCond(q, conditions, values);
  if (conditions.length === 0) return undefined;
  const total = await countOf('sf_situatii WHERE an = ?', [an]);
  const places: number[] = [];
  for (let first = 0; first < total && places.length <= length; first += 2 * length) {
    const slice = `SELECT rowid AS place, denumire FROM sf_situatii WHERE an = ?
      ORDER BY denumire LIMIT ${2 * length} OFFSET ${first}`;
    const rows = await getDatabase().all<{ place: number }>(
      `SELECT place FROM (${slice}) WHERE ${conditions.join(' AND ')}`,
      [an, ...values],
    );
    places.push(...rows.map(({ place }) => place));
    await turnOfEventLoop();
  }
  if (places.length > length) return undefined;
  const those = `rowid IN (SELECT value FROM json_each(?)) LIMIT ${length}`;
  return { from: `(SELECT * FROM sf_situatii WHERE ${those})`, values: [JSON.stringify(places)] };
}

async function* slices({ an, order, dir, filters }: Ranking, part: string[]): AsyncGenerator<Source> {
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
