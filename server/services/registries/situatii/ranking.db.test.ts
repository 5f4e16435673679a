/*
 * Checks the ranked search against a year of 45,000 statements, loaded once and then only read.
 * The expected order is worked out from the same rows in plain JavaScript, so a mistake in the SQL
 * or in the reading by slices shows up as a difference. The other tests check that a long search
 * gives way to the event loop, that indexes provide the order, and how many searches run at once.
 */
import { beforeAll, expect, it, test, vi } from 'vitest';
import { whileWanted } from '../../../base/outside/outsideService.ts';
import { asCaller } from '../../../base/work/caller.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { SF_ORDER_PUB, searchStatements, type StatementFilter } from './search.ts';

const db = getDatabase();
const columns = [
  'cui',
  'an',
  'tip',
  'denumire',
  'cifra_afaceri',
  'profit_net',
  'nr_salariati',
  'datorii',
] as const;
type Row = Record<(typeof columns)[number], number | string | null>;

/** More than two slices, with figures that differ from each other. */
const year: Row[] = Array.from({ length: 45_000 }, (_, place) => {
  // Neither 7, 11 nor 13 shares a divisor with 45,007, so no two places get the same figure and
  // the ranking has no ties. Place 1 with factor 7 gives 7 - 20,000 = -19,993. Every ninth place
  // lacks all three figures.
  const figure = (factor: number) => (place % 9 === 0 ? null : ((place * factor) % 45_007) - 20_000);
  return {
    cui: place + 1,
    an: 2025,
    tip: place % 9000 === 7 ? 'banca' : 'comercial',
    denumire: place % 15_000 === 1 ? `LEMN RAR ${place} SRL` : `ALFA ${place} SRL`,
    cifra_afaceri: figure(7),
    profit_net: figure(11),
    nr_salariati: place % 3,
    datorii: figure(13),
  };
});

beforeAll(async () => {
  await migrate();
  await db.bulkInsert(
    'sf_situatii',
    [...columns],
    year.map((row) => columns.map((column) => row[column])),
  );
});

const found = async (filter: Partial<StatementFilter>) => {
  const whole = { an: 2025, order: 'cifra_afaceri', dir: 'DESC', limit: 5, ...filter } as const;
  return (await searchStatements(whole)).rezultate.map(({ cui }) => cui);
};

/**
 * Number(null) is 0, so rows without a figure must be dropped before they are compared.
 */
const num = (value: Row['cui']) => Number(value);
test.each<[Partial<StatementFilter>, (row: Row) => boolean]>([
  [{}, () => true],
  [{ order: 'datorii' }, () => true],
  [{ order: 'datorii', minStaff: 1, limit: 28_000 }, (row) => num(row.nr_salariati) >= 1],
  // Few enough to be shown whole, with those that lack the figure.
  [{ order: 'profit_net', q: 'lemn' }, ({ denumire }) => String(denumire).startsWith('LEMN')],
  [{ order: 'profit_net', tip: 'banca', limit: 9 }, ({ tip }) => tip === 'banca'],
  [
    { minProfit: 100, maxProfit: 400 },
    (row) => row.profit_net !== null && num(row.profit_net) >= 100 && num(row.profit_net) <= 400,
  ],
  [{ maxTurnover: -19_000 }, (row) => row.cifra_afaceri !== null && num(row.cifra_afaceri) <= -19_000],
])('%j has the first of the year, in both directions', async (filter, fulfils) => {
  const { order = 'cifra_afaceri', limit = 5 } = filter;
  const figureOf = (row: Row) => row[order as 'datorii'];
  const those = year.filter(fulfils);
  // These come last, in no set order among themselves, so only their number can be checked.
  const without = those.filter((row) => figureOf(row) === null).length;
  const upwards = those
    .filter((row) => figureOf(row) !== null)
    .sort((one, other) => num(figureOf(one)) - num(figureOf(other)));
  for (const [dir, ranked] of [
    ['ASC', upwards],
    ['DESC', upwards.toReversed()],
  ] as const) {
    const shown = await found({ ...filter, dir });
    const first = ranked.slice(0, limit).map(({ cui }) => cui);
    expect(shown.slice(0, first.length)).toEqual(first);
    expect(shown).toHaveLength(Math.min(limit, first.length + without));
  }
});

it('lets others have their turns while it looks for what few have', async () => {
  let turns = 0;
  // The callback queues itself again, so the newest handle must be kept for clearImmediate to stop
  // the chain.
  let counting = setImmediate(function count() {
    turns += 1;
    counting = setImmediate(count);
  });
  await found({ q: 'lemn rar', order: 'datorii' });
  clearImmediate(counting);
  // MariaDB answers in one statement, and holds nobody up.
  expect(turns).toBeGreaterThan(db._type === 'sqlite' ? 12 : 0);
});

it.each(SF_ORDER_PUB)('an index has the year by %s', async (order) => {
  const explain = db._type === 'sqlite' ? 'EXPLAIN QUERY PLAN' : 'EXPLAIN';
  const plan = await db.all(
    `${explain} SELECT cui FROM sf_situatii WHERE an = 2025 ORDER BY ${order} DESC LIMIT 5`,
  );
  // SQLite reports a sort of its own as TEMP B-TREE, MySQL and MariaDB as filesort; either means
  // that no index gave the order.
  expect(JSON.stringify(plan)).not.toMatch(/TEMP B-TREE|filesort/);
});

it('searches three at a time, two for each caller, and no more for whoever has left', async () => {
  const asked: (() => void)[] = [];
  // A query stays open until its entry in asked is called. A search without name or filters begins
  // with db.all, so the length of asked tells how many searches hold a place.
  const all = vi.spyOn(db, 'all').mockImplementation(() => new Promise((end) => asked.push(() => end([]))));
  const search = (caller: string, gone = new AbortController().signal) =>
    asCaller(caller, () => whileWanted(gone, () => found({})));
  const visitor = new AbortController();
  const searches = [search('a'), search('a'), search('a')];
  const left = search('a', visitor.signal);
  await expect.poll(() => asked.length).toBe(2);
  searches.push(search('b'), search('c'));
  await expect.poll(() => asked.length).toBe(3);
  visitor.abort();
  await expect(left).rejects.toThrow();
  // The real method must be back before places are freed, or the searches still waiting would get
  // promises that nobody ends.
  all.mockRestore();
  for (const end of asked) end();
  await Promise.all(searches);
});
