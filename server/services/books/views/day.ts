import type {
  DayDetails,
  DayInvoice,
  DayInvoiceLine,
  DayLine,
  DayTransaction,
} from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';
import { partnerName } from './documents.ts';

/** Everything booked on one date, year-month-day; some files write a time behind the date. */
export async function dayDetails(importId: number, date: string): Promise<DayDetails> {
  const db = getDatabase();
  const transactions = await db.all<DayTransaction>(
    `SELECT id, transaction_id, transaction_date, description, transaction_type
     FROM tranzactii entry WHERE ${onThatDay} ORDER BY transaction_id, id`,
    dayValues(importId, date),
  );
  const lines = await db.all<DayLine>(
    `SELECT line.tranzactie_id, line.transaction_id, line.account_id, line.description,
       line.debit_amount, line.credit_amount, line.supplier_id, line.customer_id
     FROM tranzactii entry JOIN transaction_lines line ON line.tranzactie_id = entry.id
     WHERE ${onThatDay} ORDER BY line.transaction_id, line.id`,
    dayValues(importId, date),
  );
  const transactionIds = await transactionsOfDay(importId, date);
  return {
    date,
    transactions: withShownTexts(transactions, 'description'),
    lines: withShownTexts(lines, 'description'),
    purchaseInvoices: withShownTexts(
      await dayInvoices<DayDetails['purchaseInvoices'][number]>(importId, transactionIds, 'purchase'),
      'supplier_name',
    ),
    salesInvoices: withShownTexts(
      await dayInvoices<DayDetails['salesInvoices'][number]>(importId, transactionIds, 'sales'),
      'customer_name',
    ),
  };
}

// The bare comparisons let the index find the day.
const onThatDay = `entry.import_id = ? AND entry.transaction_date >= ? AND entry.transaction_date < ?
  AND SUBSTR(entry.transaction_date, 1, 10) = ?`;

function dayValues(importId: number, date: string) {
  return [importId, date, `${date}~`, date];
}

/** The ids that count for the invoices of the day: where one recurs, its first entry is meant. */
async function transactionsOfDay(importId: number, date: string): Promise<string[]> {
  const entries = await getDatabase().all<{ transaction_id: string }>(
    `SELECT transaction_id FROM tranzactii entry
     WHERE ${onThatDay} AND transaction_id <> '' AND NOT EXISTS (
       SELECT 1 FROM tranzactii earlier WHERE earlier.import_id = entry.import_id
         AND earlier.transaction_id = entry.transaction_id AND earlier.id < entry.id)`,
    dayValues(importId, date),
  );
  return entries.map((entry) => entry.transaction_id);
}

/** An invoice names its transaction by id alone. Joined, each would be compared with all entries of the day. */
async function dayInvoices<T extends DayInvoice>(
  importId: number,
  transactionIds: string[],
  kind: InvoiceKind,
): Promise<T[]> {
  const db = getDatabase();
  const { invoices, lines, partner } = invoiceTables[kind];
  const found: (T & { id: number })[] = [];
  for (const ids of slicesOf(transactionIds, 500)) {
    const some = await db.all<T & { id: number }>(
      `SELECT id, invoice_no, ${partner}, invoice_date, transaction_id,
         ${partnerName(partner, 'invoice.import_id', `invoice.${partner}`)} AS ${partner.replace('_id', '_name')}
       FROM ${invoices} invoice WHERE import_id = ? AND transaction_id IN (${placeholders(ids)})`,
      [importId, ...ids],
    );
    // A program may give all its invoices one id: too many for one call.
    for (const invoice of some) found.push(invoice);
  }
  found.sort((one, other) => one.id - other.id);

  const byId = new Map(found.map((invoice) => [invoice.id, { ...invoice, lines: [] as DayInvoiceLine[] }]));
  for (const ids of slicesOf([...byId.keys()], 500)) {
    const theirLines = await db.all<DayInvoiceLine & { invoice_id: number }>(
      `SELECT invoice_id, invoice_no, description, quantity, unit_price, amount, debit_credit_indicator, tax_amount
       FROM ${lines} WHERE invoice_id IN (${placeholders(ids)}) ORDER BY id`,
      ids,
    );
    for (const line of withShownTexts(theirLines, 'description')) {
      byId.get(line.invoice_id)?.lines.push(line);
    }
  }
  return [...byId.values()];
}
