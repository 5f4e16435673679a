/*
 * Answers the read requests for the books of one import: its accounts, a single ledger, the
 * journal, one day and the taxes. The routes hand their work to ofImport, which calls it with the
 * number of the import, and the handlers turn the path and the query into arguments for the book
 * views. What the views find goes out as a long list, alone or beside a few plain fields. Only a
 * journal search takes a further step, through analysis.
 */
import compression from 'compression';
import type { LedgerRoutes } from '../../../contract/importViews.ts';
import { pageWanted } from '../../base/paging.ts';
import { dayDetails } from '../../services/books/views/day.ts';
import * as ledgers from '../../services/books/views/ledgers.ts';
import { taxBreakdown } from '../../services/books/views/taxes.ts';
import { textOf } from '../../utils/records.ts';
import { wholeNumberOf } from '../frame/fields.ts';
import { longList, withLongLists } from '../frame/lists.ts';
import { ofImport } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The accounts and the journal of an import. */
export const ledgersRoutes = routesOf<LedgerRoutes>({
  'GET /imports/:id/conturi': [compression({ level: 1 }), ofImport(showTrialBalance, 'list of accounts')],
  'GET /imports/:id/fisa-cont/:accountId': [compression({ level: 1 }), ofImport(showLedger)],
  'GET /imports/:id/jurnal': ofImport(listTransactions, 'journal'),
  'GET /imports/:id/jurnal/:txnId/lines': [compression({ level: 1 }), ofImport(listTransactionLines)],
  'GET /imports/:id/jurnal-lines': ofImport(showJournalPage, 'journal'),
  'GET /imports/:id/transactions-by-date/:date': [compression({ level: 1 }), ofImport(showDay)],
  'GET /imports/:id/tax-breakdown': ofImport((importId) => taxBreakdown(importId), 'documents'),
});

function showTrialBalance(importId: number, { query }: RequestTo<'GET /imports/:id/conturi'>) {
  // Only the exact text 'true' sets this; '1', 'TRUE' or nothing at all counts as false.
  return longList(ledgers.trialBalance(importId, query.withBalance === 'true'));
}

async function showLedger(
  importId: number,
  { params, query }: RequestTo<'GET /imports/:id/fisa-cont/:accountId'>,
) {
  // The usual size and the largest are the same, so a request without a limit asks for the whole
  // ledger as one page, while a given limit still divides it.
  const all = 1_000_000_000;
  const wanted = pageWanted(query.page, query.limit, { usual: all, least: 1, most: all });
  const account = await ledgers.ledgerAccount(importId, params.accountId);
  // The totals and the lines take the same page, so they must go on sharing one value.
  const totals = await ledgers.ledgerTotals(importId, params.accountId, wanted);
  // Not awaited here: withLongLists takes the lines as they come. They are asked for last, so a
  // failure in either step above means that they are never begun.
  const lines = ledgers.ledgerLines(importId, params.accountId, wanted);
  return withLongLists({ account, ...totals }, { lines });
}

function listTransactions(importId: number) {
  return longList(ledgers.journalTransactions(importId));
}

function listTransactionLines(
  importId: number,
  { params, query }: RequestTo<'GET /imports/:id/jurnal/:txnId/lines'>,
) {
  return longList(ledgers.transactionLines(importId, params.txnId, wholeNumberOf(query.id)));
}

async function showJournalPage(importId: number, { query }: RequestTo<'GET /imports/:id/jurnal-lines'>) {
  const wanted = pageWanted(query.page, query.limit, { usual: 100, least: 50, most: 500 });
  const search = textOf(query.search);
  // Wrapped in a function so that nothing is read until somebody calls it; analysis can then
  // decide when the search begins.
  const find = () => ledgers.journalPage(importId, wanted, search);
  // Plain paging runs at once, and only a request with search text goes through analysis.
  return search === '' ? find() : analysis(find);
}

async function showDay(
  importId: number,
  { params: { date } }: RequestTo<'GET /imports/:id/transactions-by-date/:date'>,
) {
  return withLongLists({ date }, await dayDetails(importId, date));
}
