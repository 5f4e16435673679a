/*
 * Gathers what an import booked on one date: the entries, their lines, and the purchase and sales
 * invoices that name them. The entries are read first into one array, which the four lists then
 * share without changing it. Each list is an async generator, so rows are drawn slice by slice as
 * the caller asks. Lines are reached by the row ids of the entries, invoices by their codes,
 * narrowed first to those that lead to this day.
 */
import type {
  DayDetails,
  DayInvoice,
  DayInvoiceLine,
  DayLine,
  DayTransaction,
} from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { groupedBy, placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { invoiceTables, type InvoiceKind } from '../documents/invoiceTables.ts';
import { transactionsByDate, type Place } from '../journal/journalTotals.ts';
import { partnerNames } from './partnerNames.ts';
import { inSlices } from './slices.ts';

/**
 * Everything booked on one date, year-month-day; some files write a time behind the date. In slices: some
 * programs book a whole year on its last day.
 */
export async function dayDetails(importId: number, date: string) {
  // Held as an array because several lists walk the entries, while a generator can be walked only
  // once.
  const entries: Place[] = [];
  for await (const some of transactionsByDate(importId, 'id, transaction_date, transaction_id', date)) {
    for (const entry of some) entries.push(entry);
  }
  // The type argument and `kind` are not tied to each other by the compiler: whoever calls this
  // must pair 'purchaseInvoices' with 'purchase'.
  const invoices = <Kind extends 'purchaseInvoices' | 'salesInvoices'>(kind: InvoiceKind) =>
    dayInvoices<DayDetails[Kind][number]>(importId, entries, kind);
  return {
    transactions: dayTransactions(entries),
    lines: dayLines(entries),
    purchaseInvoices: invoices<'purchaseInvoices'>('purchase'),
    salesInvoices: invoices<'salesInvoices'>('sales'),
  };
}

function dayTransactions(entries: Place[]): AsyncGenerator<DayTransaction[]> {
  return inSlices(entries, async (these, ids) => {
    const rows = await getDatabase().all<DayTransaction>(
      `SELECT id, transaction_id, transaction_date, description, transaction_type
       FROM tranzactii WHERE id ${these} ORDER BY transaction_date, transaction_id, id`,
      ids,
    );
    return withShownTexts(rows, 'description');
  });
}

async function* dayLines(entries: Place[]): AsyncGenerator<DayLine[]> {
  for await (const some of slicesInTurns(entries)) {
    // Ids alone come first, since a few entries may have very many lines; the full rows follow in
    // slices of these ids. The order by code holds within one turn of entries, and the turns
    // follow the order of `entries`.
    const inOrder = await getDatabase().all<{ id: number }>(
      `SELECT id FROM transaction_lines WHERE tranzactie_id IN (${placeholders(some)})
       ORDER BY transaction_id, id`,
      some.map(({ id }) => id),
    );
    // The sorting is repeated inside because a condition on ids promises no order of rows.
    yield* inSlices(inOrder, async (these, ids) => {
      const lines = await getDatabase().all<DayLine>(
        `SELECT tranzactie_id, transaction_id, account_id, description, debit_amount, credit_amount,
           supplier_id, customer_id
         FROM transaction_lines WHERE id ${these} ORDER BY transaction_id, id`,
        ids,
      );
      return withShownTexts(lines, 'description');
    });
  }
}

/** An invoice names its transaction by id alone. Joined, each would be compared with all entries of the day. */
async function* dayInvoices<Invoice extends DayInvoice>(
  importId: number,
  entries: Place[],
  kind: InvoiceKind,
): AsyncGenerator<Invoice[]> {
  const { invoices, partner } = invoiceTables[kind];
  // A column "supplier_id" gives the field "supplier_name".
  const name = partner.replace('_id', '_name');
  const found: { id: number }[] = [];
  for await (const some of slicesInTurns(entries)) {
    const codes = await codesMeaning(importId, some);
    if (codes.length === 0) continue;
    const named = await getDatabase().all<{ id: number }>(
      `SELECT id FROM ${invoices} WHERE import_id = ? AND transaction_id IN (${placeholders(codes)})`,
      [importId, ...codes],
    );
    // A program may give all its invoices one code: too many for one call.
    for (const invoice of named) found.push(invoice);
  }
  // Codes were looked up turn by turn, so the ids come in the order of the entries; sorted here,
  // the invoices run by id across all slices.
  const inOrder = found.sort((one, other) => one.id - other.id);
  const namesOf = partnerNames(importId, partner);
  yield* inSlices(inOrder, async (these, ids) => {
    const rows = await getDatabase().all<Invoice & { id: number } & Record<typeof partner, string | null>>(
      `SELECT id, invoice_no, ${partner}, invoice_date, transaction_id
       FROM ${invoices} WHERE id ${these} ORDER BY id`,
      ids,
    );
    // One name for each row, in the same order: `place` pairs them below.
    const names = await namesOf(rows.map((row) => row[partner]));
    const lines = await linesOf(kind, these, ids);
    return rows.map((row, place) => ({
      ...row,
      [name]: names[place] ?? null,
      lines: lines.get(row.id) ?? [],
    }));
  });
}

/** Those of the entries whose codes lead to them: where a code recurs, its first entry is meant. */
async function codesMeaning(importId: number, entries: Place[]): Promise<string[]> {
  // Earlier entries are sought in the whole import, not just in this day. If entries 5 and 9 share
  // a code and 5 lies on another date, 9 yields nothing here and the invoice belongs to the day of
  // 5.
  const meant = await getDatabase().all<{ transaction_id: string }>(
    `SELECT transaction_id FROM tranzactii entry
     WHERE id IN (${placeholders(entries)}) AND transaction_id <> '' AND NOT EXISTS (
       SELECT 1 FROM tranzactii earlier WHERE earlier.import_id = ?
         AND earlier.transaction_id = entry.transaction_id AND earlier.id < entry.id)`,
    [...entries.map(({ id }) => id), importId],
  );
  return meant.map(({ transaction_id }) => transaction_id);
}

/**
 * Takes the condition and ids that chose the invoices, set against `invoice_id` instead, so one
 * query serves a whole slice. An invoice without lines has no group, and the caller puts an empty
 * list.
 */
async function linesOf(kind: InvoiceKind, these: string, ids: number[]) {
  const lines = await getDatabase().all<DayInvoiceLine & { invoice_id: number }>(
    `SELECT invoice_id, invoice_no, description, quantity, unit_price, amount, debit_credit_indicator, tax_amount
     FROM ${invoiceTables[kind].lines} WHERE invoice_id ${these} ORDER BY id`,
    ids,
  );
  return groupedBy(withShownTexts(lines, 'description'), ({ invoice_id }) => invoice_id);
}
