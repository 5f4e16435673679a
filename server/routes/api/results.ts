/*
 * Lists what the checks found in an import, runs them again, and shows the piece of XML behind a
 * single result. Counts and rows are read apart but with the same filters, and the rows go out as
 * a long list. Running the checks again replaces no reply format: it returns the fresh counts and
 * a warning, and the rows are fetched through the list.
 */
import compression from 'compression';
import type { ResultRoutes } from '../../../contract/importViews.ts';
import { pageWanted } from '../../base/paging.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { resultFragment } from '../../services/corelatii/resultFragment.ts';
import { compact, resultCounts, resultRows } from '../../services/corelatii/resultViews.ts';
import { wholeImport } from '../../services/books/record.ts';
import { addEInvoices } from '../../services/intake/efacturaChecks.ts';
import { checkAgain, countStored } from '../../services/intake/importChecks.ts';
import { textOf } from '../../utils/records.ts';
import { idOf } from '../frame/fields.ts';
import { withLongLists } from '../frame/lists.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** What the checks found in an import. */
export const resultsRoutes = routesOf<ResultRoutes>({
  // Thousands of results repeat the same advice: a thirtieth of the length remains.
  'GET /imports/:id/verificari': [compression({ level: 1 }), ofImport(listResults)],
  'POST /imports/:id/reverify': ofImport(reverify),
  'GET /verificari/:verificareId/xml-snippet': showFragment,
});

async function listResults(importId: number, { query }: RequestTo<'GET /imports/:id/verificari'>) {
  // Comes before any reading, because counts and rows are to describe an import that is whole and
  // checked.
  await wholeImport(importId, { checked: true });
  // A page has 100 results unless the request says otherwise, and 20,000 at most.
  const filters = {
    categorie: textOf(query.categorie),
    status: textOf(query.status),
    ...pageWanted(query.page, query.limit, { usual: 100, least: 1, most: 20_000 }),
  };
  const counts = await resultCounts(importId, filters);
  const rows = resultRows(importId, filters);
  // Only the exact text "true" asks for the compact form; "1" gives full rows.
  return query.compact === 'true'
    ? withLongLists(counts, { data: compact(rows) })
    : withLongLists(counts, { data: rows });
}

/** Runs every check again; the reply comes with the last of them. */
async function reverify(importId: number, request: RequestTo<'POST /imports/:id/reverify'>) {
  const userId = signedInUser(request).id;
  await checkAgain(importId);
  // A desktop installation synchronises by itself, and its results are wanted at once.
  const warning = await addEInvoices(userId, importId, { syncFirst: !settings.desktop });
  // Counted last, so that the numbers include what the e-invoices have added to the results.
  return { ...(await countStored(importId)), warning };
}

/**
 * The path names a result and no import, so ofImport cannot check the owner. The user's id goes to
 * resultFragment instead.
 */
async function showFragment(request: RequestTo<'GET /verificari/:verificareId/xml-snippet'>) {
  const resultId = idOf(request.params.verificareId);
  return { snippet: await resultFragment(resultId, signedInUser(request).id) };
}
