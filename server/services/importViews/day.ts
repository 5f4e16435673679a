/*
 * Collects what an import booked on one day: the transactions, their lines, and the purchase and
 * sales invoices with lines of their own. The queries share one condition and one list of values,
 * so the placeholders of the first and the order of the second must change together. That
 * condition also expects the transactions table under the alias "entry".
 */
import type {
  DayDetails,
  DayInvoice,
  DayInvoiceLine,
  DayLine,
  DayTransaction,
} from '../../../contract/importViews.ts';
import type { Database } from '../../config/database.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';
import { partnerName } from './documents.ts';

/** Everything booked on one date, year-month-day; some files write a time behind the date. */
export async function dayDetails(db: Database, importId: number, date: string): Promise<DayDetails> {
  const transactions = await db.all<DayTransaction>(
    `SELECT id, transaction_id, transaction_date, description, transaction_type
     FROM tranzactii entry WHERE ${onThatDay} ORDER BY transaction_id, id`,
    dayValues(importId, date),
  );
  // Joined by the row's own id and not by transaction_id, which may recur within an import, so
  // lines stay with the row they belong to.
  const lines = await db.all<DayLine>(
    `SELECT line.tranzactie_id, line.transaction_id, line.account_id, line.description,
       line.debit_amount, line.credit_amount, line.supplier_id, line.customer_id
     FROM tranzactii entry JOIN transaction_lines line ON line.tranzactie_id = entry.id
     WHERE ${onThatDay} ORDER BY line.transaction_id, line.id`,
    dayValues(importId, date),
  );
  return {
    date,
    transactions: withShownTexts(transactions, 'description'),
    lines: withShownTexts(lines, 'description'),
    purchaseInvoices: withShownTexts(
      await dayInvoices<DayDetails['purchaseInvoices'][number]>(db, importId, date, 'purchase'),
      'supplier_name',
    ),
    salesInvoices: withShownTexts(
      await dayInvoices<DayDetails['salesInvoices'][number]>(db, importId, date, 'sales'),
      'customer_name',
    ),
  };
}

// The bare comparisons let the index find the day.
const onThatDay = `entry.import_id = ? AND entry.transaction_date >= ? AND entry.transaction_date < ?
  AND SUBSTR(entry.transaction_date, 1, 10) = ?`;

function dayValues(importId: number, date: string) {
  // One value for each placeholder of onThatDay, in its order. For 2025-03-01 the bounds are
  // "2025-03-01" and "2025-03-01~", and "2025-03-01T08:00" falls between them, since "~" follows
  // digits and letters in ASCII.
  return [importId, date, `${date}~`, date];
}

/** An invoice names its transaction by id alone: where ids recur, the first one is meant. */
async function dayInvoices<T extends DayInvoice>(
  db: Database,
  importId: number,
  date: string,
  kind: InvoiceKind,
): Promise<T[]> {
  // Names of tables and columns cannot be bound as values, so they are looked up by kind and
  // written into the SQL.
  const { invoices, lines, partner } = invoiceTables[kind];
  // Of entries that share a transaction_id, the one with the lowest id counts: with row 5 on 1
  // March and row 9 on 4 March, the invoice shows on 1 March only.
  const ofThatDay = `FROM tranzactii entry JOIN ${invoices} invoice
      ON invoice.import_id = entry.import_id AND invoice.transaction_id = entry.transaction_id
    WHERE ${onThatDay} AND entry.transaction_id <> '' AND NOT EXISTS (
      SELECT 1 FROM tranzactii earlier WHERE earlier.import_id = entry.import_id
        AND earlier.transaction_id = entry.transaction_id AND earlier.id < entry.id)`;
  // The name's column follows from the partner's: supplier_id gives supplier_name, the field that
  // dayDetails hands to withShownTexts.
  const found = await db.all<T & { id: number }>(
    `SELECT invoice.id, invoice.invoice_no, invoice.${partner}, invoice.invoice_date, invoice.transaction_id,
       ${partnerName(partner, 'invoice.import_id', `invoice.${partner}`)} AS ${partner.replace('_id', '_name')}
     ${ofThatDay} ORDER BY invoice.id`,
    dayValues(importId, date),
  );
  // Repeats the same condition as a subquery, so it takes the same values and fetches the lines of
  // just the invoices found above.
  const theirLines = await db.all<DayInvoiceLine & { invoice_id: number }>(
    `SELECT invoice_id, invoice_no, description, quantity, unit_price, amount, debit_credit_indicator, tax_amount
     FROM ${lines} WHERE invoice_id IN (SELECT invoice.id ${ofThatDay}) ORDER BY id`,
    dayValues(importId, date),
  );
  // A Map keeps the order of insertion, so the invoices stay sorted by id while the lines are
  // handed out.
  const byId = new Map(found.map((invoice) => [invoice.id, { ...invoice, lines: [] as DayInvoiceLine[] }]));
  for (const line of withShownTexts(theirLines, 'description')) byId.get(line.invoice_id)?.lines.push(line);
  return [...byId.values()];
}
