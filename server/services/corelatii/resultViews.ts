import { isDeepStrictEqual } from 'node:util';
import type { AdvisedResult, ResultsPage } from '../../../contract/importViews.ts';
import type { StoredResult } from '../../../contract/results.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { withSubject, type ResultRow } from './storedSubjects.ts';
import { suggestionStart } from './advice.ts';
import { pageClause, type PageWanted } from '../../base/paging.ts';
import { currentResults } from '../books/views/currentResults.ts';
import { inSlices } from '../books/views/slices.ts';

interface Filters extends PageWanted {
  /** Empty for all. */
  categorie: string;
  status: string;
}

/** What stands beside a page of an import's check results: the counts that the filters show. */
export async function resultCounts(importId: number, filters: Filters): Promise<Omit<ResultsPage, 'data'>> {
  const { categorie, status, page, limit } = filters;
  const groups = await getDatabase().all<{ categorie: string; status: string; results: number }>(
    `SELECT categorie, status, COUNT(*) AS results FROM ${currentResults}
     WHERE import_id = ? GROUP BY categorie, status ORDER BY categorie`,
    [importId],
  );
  const counts: ResultsPage['counts'] = { total: 0, ok: 0, avertisment: 0, eroare: 0 };
  const byStatus = new Map<string, number>();
  const byCategory = new Map<string, number>();
  for (const group of groups) {
    counts.total += group.results;
    byStatus.set(group.status, (byStatus.get(group.status) ?? 0) + group.results);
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
  const { categorie, status } = filters;
  const conditions = ['import_id = ?'];
  const values: Value[] = [importId];
  for (const [column, value] of Object.entries({ categorie, status })) {
    if (value === '') continue;
    conditions.push(`${column} = ?`);
    values.push(value);
  }
  const order =
    "ORDER BY CASE status WHEN 'eroare' THEN 1 WHEN 'avertisment' THEN 2 ELSE 3 END, categorie, id";
  const inOrder = await db.all<{ id: number }>(
    `SELECT id FROM ${currentResults} WHERE ${conditions.join(' AND ')} ${order} ${pageClause(filters)}`,
    values,
  );
  yield* inSlices(inOrder, async (these, ids) => {
    const rows = await db.all<ResultRow>(`SELECT * FROM verificari WHERE id ${these} ${order}`, ids);
    return rows.map(withSubject);
  });
}

/** Leaves out of every result what it has in common with the one before. */
export async function* compact(
  slices: AsyncIterable<StoredResult[]>,
): AsyncGenerator<Partial<AdvisedResult>[]> {
  let before = new Map<string, unknown>();
  for await (const results of slices) {
    yield results.map((result) => {
      const fields = Object.entries(withAdviceApart(result));
      const changes = fields.filter(([name, value]) => !isDeepStrictEqual(before.get(name), value));
      before = new Map(fields);
      return Object.fromEntries(changes);
    });
  }
}

function withAdviceApart(result: StoredResult): AdvisedResult {
  const detalii = result.detalii ?? '';
  // The advice within a folded table belongs to it.
  const end = detalii.startsWith('<details') ? -1 : detalii.indexOf(suggestionStart);
  if (end < 0) return { ...result, sfaturi: '' };
  return { ...result, detalii: detalii.slice(0, end), sfaturi: detalii.slice(end) };
}

function sum(numbers: Iterable<number>): number {
  let total = 0;
  for (const number of numbers) total += number;
  return total;
}
