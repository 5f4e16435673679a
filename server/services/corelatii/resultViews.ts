/*
 * Serves an import's check results page by page. The numbers beside a page come from
 * `result_counts`; the rows come from `verificari`, where the ids of the page are picked first and
 * the full rows are then read in slices. Picking ids also relies on the stored counts to skip what
 * earlier pages showed, so these must agree with the results that are current. `compact` can then
 * shrink the stream by sending only what changes from one result to the next.
 */
import { isDeepStrictEqual } from 'node:util';
import type { AdvisedResult, ResultsPage } from '../../../contract/importViews.ts';
import type { ResultStatus, StoredResult } from '../../../contract/results.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';
import { withSubject, type ResultRow } from './storedSubjects.ts';
import { suggestionStart } from './advice.ts';
import type { PageWanted } from '../../base/paging.ts';
import { allInSlices } from '../books/views/slices.ts';

interface Filters extends PageWanted {
  /** Empty for all. */
  categorie: string;
  status: string;
}

/** What stands beside a page of an import's check results: the counts that the filters show. */
export async function resultCounts(importId: number, filters: Filters): Promise<Omit<ResultsPage, 'data'>> {
  const { categorie, status, page, limit } = filters;
  const groups = await getDatabase().all<{ categorie: string; status: string; results: number }>(
    `SELECT categorie, status, SUM(results) AS results FROM result_counts
     WHERE import_id = ? GROUP BY categorie, status ORDER BY categorie`,
    [importId],
  );
  // The zeros stay for statuses that have no results.
  const counts: ResultsPage['counts'] = { total: 0, ok: 0, avertisment: 0, eroare: 0 };
  const byStatus = new Map<string, number>();
  const byCategory = new Map<string, number>();
  for (const group of groups) {
    counts.total += group.results;
    byStatus.set(group.status, (byStatus.get(group.status) ?? 0) + group.results);
    // Totals by status ignore the filters, while categories follow the chosen status. With 3
    // errors and 5 warnings, a filter on errors leaves `counts.total` at 8 but the categories add
    // up to 3.
    if (status !== '' && group.status !== status) continue;
    byCategory.set(group.categorie, (byCategory.get(group.categorie) ?? 0) + group.results);
  }
  const total = categorie === '' ? sum(byCategory.values()) : (byCategory.get(categorie) ?? 0);
  return {
    total,
    page,
    limit,
    counts: Object.assign(counts, Object.fromEntries(byStatus)),
    categoryCounts: Object.fromEntries(byCategory),
  };
}

/** The results of the page, errors first. Some imports have tens of thousands: they come in slices. */
export async function* resultRows(importId: number, filters: Filters): AsyncGenerator<StoredResult[]> {
  const db = getDatabase();
  yield* allInSlices(await idsOfPage(importId, filters), async (these, ids) => {
    // Sorted again, since a search by id promises no order of its own.
    const rows = await db.all<ResultRow>(`SELECT * FROM verificari WHERE id ${these} ${order}`, ids);
    return rows.map(withSubject);
  });
}

/**
 * These ranks must match the CASE in `order`, or the ids picked for a page would not follow the
 * order in which its rows are shown.
 */
const ranks: ResultStatus[][] = [['eroare'], ['avertisment'], ['ok', 'info']];
const order = "ORDER BY CASE status WHEN 'eroare' THEN 1 WHEN 'avertisment' THEN 2 ELSE 3 END, categorie, id";

/** Read rank by rank: within one, an index has them in their order, and nothing beyond the page is looked at. */
async function idsOfPage(importId: number, filters: Filters): Promise<{ id: number }[]> {
  const db = getDatabase();
  const { categorie, status, page, limit } = filters;
  const current = await currentIds(importId);
  const ids: { id: number }[] = [];
  // How many results still have to be skipped: 100 for page 3 with a limit of 50.
  let before = (page - 1) * limit;
  for (const rank of ranks) {
    const wanted = rank.filter((one) => status === '' || status === one);
    if (wanted.length === 0 || ids.length === limit) continue;
    // Used on both `result_counts` and `verificari`, so it may only name columns that the two
    // share.
    const condition = `import_id = ? AND status IN (${placeholders(wanted)})${categorie === '' ? '' : ' AND categorie = ?'}`;
    const values = [importId, ...wanted, ...(categorie === '' ? [] : [categorie])];
    const counted = await db.get<{ results: number }>(
      `SELECT COALESCE(SUM(results), 0) AS results FROM result_counts WHERE ${condition}`,
      values,
    );
    const results = counted?.results ?? 0;
    // With 120 errors, 40 warnings and 100 to skip, the errors give their last 20; nothing is left
    // to skip, and the warnings fill the page with 30.
    if (before < results) {
      const part = await db.all<{ id: number }>(
        `SELECT id FROM verificari WHERE ${condition} AND ${current.condition} ORDER BY categorie, id
         LIMIT ${limit - ids.length} OFFSET ${before}`,
        [...values, ...current.values],
      );
      ids.push(...part);
    }
    before = Math.max(0, before - results);
  }
  return ids;
}

/** What `currentResults` says, for one import: joined to its owner the results would be sorted, not found in order. */
export async function currentIds(importId: number): Promise<{ condition: string; values: Value[] }> {
  // An open upper end becomes the largest 32-bit integer, and an import that does not exist gets
  // the bounds 0 to 0.
  const { from, to, replaced, category } = (await getDatabase().get<{
    from: number;
    to: number;
    replaced: number;
    category: string | null;
  }>(
    `SELECT COALESCE(results_from, 0) AS \`from\`, COALESCE(results_to, ${2 ** 31 - 1}) AS \`to\`,
       COALESCE(replaced_to, 0) AS replaced, replaced_category AS category FROM imports WHERE id = ?`,
    [importId],
  )) ?? { from: 0, to: 0, replaced: 0, category: null };
  const bounds = `id >= ${from} AND id <= ${to}`;
  if (category === null) return { condition: bounds, values: [] };
  // Of the replaced category only ids above `replaced` count; other categories keep their older
  // ones. If `replaced` is 700, id 650 is left out in that category but stays in another.
  return { condition: `${bounds} AND NOT (id <= ${replaced} AND categorie = ?)`, values: [category] };
}

/** Leaves out of every result what it has in common with the one before. */
export async function* compact(
  slices: AsyncIterable<StoredResult[]>,
): AsyncGenerator<Partial<AdvisedResult>[]> {
  // Kept across slices, so the first result of a slice is also compared with the last one of the
  // slice before. A reader has to take the results in order and carry earlier values forward.
  let before = new Map<string, unknown>();
  for await (const results of slices) {
    yield results.map((result) => {
      const fields = Object.entries(withAdviceApart(result));
      const changes = fields.filter(([name, value]) => !isDeepStrictEqual(before.get(name), value));
      // All fields are remembered, not just the changes; otherwise a value that stays the same
      // would be sent again at every second result.
      before = new Map(fields);
      return Object.fromEntries(changes);
    });
  }
}

function withAdviceApart(result: StoredResult): AdvisedResult {
  const detalii = result.detalii ?? '';
  // The advice within a folded table belongs to it.
  const end = detalii.startsWith('<details') ? -1 : detalii.indexOf(suggestionStart);
  // The empty text is needed: without it, `compact` could not tell a reader that the previous
  // result's advice has ended.
  if (end < 0) return { ...result, sfaturi: '' };
  // The advice keeps its opening marker, so both parts joined give the stored details again.
  return { ...result, detalii: detalii.slice(0, end), sfaturi: detalii.slice(end) };
}

function sum(numbers: Iterable<number>): number {
  let total = 0;
  for (const number of numbers) total += number;
  return total;
}
