/*
 * Serves an import's check results page by page, together with the numbers shown beside the
 * filters. One grouped query yields all the counts, and the rows are read only when the total says
 * that there are some.
 */
import type { ResultsPage } from '../../../contract/importViews.ts';
import type { StoredResult } from '../../../contract/results.ts';
import type { Database, Value } from '../../config/database.ts';
import { pageClause, type PageWanted } from './paging.ts';

interface Filters extends PageWanted {
  /** Empty for all. */
  categorie: string;
  /**
   * Empty for all, as above.
   */
  status: string;
}

/** One page of an import's check results, errors first, with the counts that the filters show. */
export async function resultsPage(db: Database, importId: number, filters: Filters): Promise<ResultsPage> {
  const { categorie, status, page, limit } = filters;
  const groups = await db.all<{ categorie: string; status: string; results: number }>(
    `SELECT categorie, status, COUNT(*) AS results FROM verificari
     WHERE import_id = ? GROUP BY categorie, status ORDER BY categorie`,
    [importId],
  );
  // The known states start at zero, so they are present even when no result has them.
  const counts: ResultsPage['counts'] = { total: 0, ok: 0, avertisment: 0, eroare: 0 };
  const byStatus = new Map<string, number>();
  const byCategory = new Map<string, number>();
  for (const group of groups) {
    counts.total += group.results;
    byStatus.set(group.status, (byStatus.get(group.status) ?? 0) + group.results);
    // Counts by status ignore both filters; counts by category follow the status filter alone.
    // With 3 errors and 5 ok in one category and "eroare" chosen, the total stays 8 and the
    // category shows 3.
    if (status !== '' && group.status !== status) continue;
    byCategory.set(group.categorie, (byCategory.get(group.categorie) ?? 0) + group.results);
  }
  // The number of rows that pass both filters, which is what the pages are cut from.
  const total = categorie === '' ? sum(byCategory.values()) : (byCategory.get(categorie) ?? 0);
  return {
    data: total === 0 ? [] : await resultRows(db, importId, filters),
    total,
    page,
    limit,
    counts: Object.assign(counts, Object.fromEntries(byStatus)),
    categoryCounts: Object.fromEntries(byCategory),
  };
}

function resultRows(db: Database, importId: number, filters: Filters) {
  const { categorie, status } = filters;
  const conditions = ['import_id = ?'];
  const values: Value[] = [importId];
  // The keys written here become the column names, and the filters' values are bound.
  for (const [column, value] of Object.entries({ categorie, status })) {
    if (value === '') continue;
    conditions.push(`${column} = ?`);
    values.push(value);
  }
  // The id at the end settles ties; without it a row could turn up on two pages or on none.
  return db.all<StoredResult>(
    `SELECT * FROM verificari WHERE ${conditions.join(' AND ')}
     ORDER BY CASE status WHEN 'eroare' THEN 1 WHEN 'avertisment' THEN 2 ELSE 3 END, categorie, id
     ${pageClause(filters)}`,
    values,
  );
}

function sum(numbers: Iterable<number>): number {
  let total = 0;
  for (const number of numbers) total += number;
  return total;
}
