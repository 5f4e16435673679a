/*
 * Puts a supplier's payment lines beside his journal lines, under a head with his name and the sum
 * paid. paidLines comes first, because the accounts it collects decide which journal lines
 * bookedLines keeps. Both hold only ordered ids in the end; the full rows are read slice by slice
 * while the caller goes through the lists.
 */
import type { PaymentDetails } from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { compareTexts, sortedInTurns } from '../../../utils/longLists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { ensureDocumentSums } from '../documents/documentSums.ts';
import { ensureJournalTotals } from '../journal/journalTotals.ts';
import { placed, type PlacedLine } from './journalOrder.ts';
import { partnerNames } from './partnerNames.ts';
import { inSlices, rowsNaming } from './slices.ts';

type Payment = PaymentDetails['payments'][number];
type Booked = PaymentDetails['gleLines'][number];

/** A supplier's payment lines beside his journal lines on the same accounts, in slices: he may have a hundred thousand. */
export async function paymentDetails(importId: number, supplierId: string) {
  // Both are awaited before the queries below, which read payment_sums and the places of journal
  // lines.
  await ensureDocumentSums(importId);
  await ensureJournalTotals(importId);
  const [name] = await partnerNames(importId, 'supplier_id')([supplierId]);
  const sum = await getDatabase().get<{ amount: number | null }>(
    'SELECT SUM(amount) AS amount FROM payment_sums WHERE import_id = ? AND supplier_id = ? AND counts = 1',
    [importId, supplierId],
  );
  const { lines, accounts } = await paidLines(importId, supplierId);
  // Payments to a supplier are stored below zero, so -250 becomes 250. Subtracting from 0 also
  // keeps a sum of nothing, which is NULL, at 0 instead of -0. Without a known name the code
  // stands in.
  return {
    head: { supplierId, supplierName: name ?? supplierId, paid: 0 - (sum?.amount ?? 0) },
    lists: {
      payments: inSlices(lines, readPayments),
      gleLines: inSlices(await bookedLines(importId, supplierId, accounts), readBooked),
    },
  };
}

/**
 * Sorts the rows within a slice, as IN promises no order. It has to match the sort in paidLines,
 * which decides what each slice holds.
 */
const paymentOrder = 'payment.transaction_date, payment.payment_ref_no, line.id';

/** In the order above, and the accounts on which they stand. */
async function paidLines(importId: number, supplierId: string) {
  interface PaidLine extends Pick<Payment, 'account_id' | 'transaction_date' | 'payment_ref_no'> {
    id: number;
  }
  const accounts = new Set<string>();
  const lines: (Pick<PaidLine, 'id'> & { day: string; number: string })[] = [];
  for await (const rows of rowsNaming<PaidLine>(importId, 'supplier_id', supplierId, {
    select: 'line.id, line.account_id, payment.transaction_date, payment.payment_ref_no',
    from: 'payment_lines',
    join: 'JOIN payments payment ON payment.id = line.payment_id',
  })) {
    for (const { id, account_id, transaction_date, payment_ref_no } of rows) {
      if (account_id) accounts.add(account_id);
      lines.push({ id, day: transaction_date ?? '', number: payment_ref_no ?? '' });
    }
  }
  const inOrder = await sortedInTurns(
    lines,
    (one, other) => compareTexts(one.day, other.day) || compareTexts(one.number, other.number),
  );
  // Ids alone are kept, four bytes each, so the sorted objects can be let go. They must fit in 32
  // bits with a sign.
  return { lines: Int32Array.from(inOrder, ({ id }) => id), accounts };
}

async function readPayments(these: string, ids: number[]): Promise<Payment[]> {
  const rows = await getDatabase().all<Payment>(
    `SELECT payment.payment_ref_no, line.account_id, line.description, line.debit_credit_indicator,
       line.amount, line.currency_code, payment.transaction_date, payment.description AS payment_description
     FROM payment_lines line JOIN payments payment ON payment.id = line.payment_id
     WHERE line.id ${these} ORDER BY ${paymentOrder}`,
    ids,
  );
  return withShownTexts(rows, 'payment_ref_no', 'description', 'payment_description');
}

/** The supplier's journal lines on these accounts: one account after the other, each by date. */
async function bookedLines(importId: number, supplierId: string, accounts: Set<string>): Promise<Int32Array> {
  // Some programs write payments on the account of the bank alone.
  const isOnBank = [...accounts].every((account) => account.startsWith('5'));
  const lines: (PlacedLine & { account: string })[] = [];
  for await (const rows of rowsNaming<PlacedLine & { account: string }>(importId, 'supplier_id', supplierId, {
    ...placed,
    select: `${placed.select}, line.account_id AS account`,
  })) {
    for (const line of rows) {
      // With payments on 5121 alone, lines on 401 are taken; with payments on 401 and 5121, just
      // lines on those two. No accounts at all counts as the first case, since every is true of an
      // empty list.
      if (isOnBank ? line.account.startsWith('40') : accounts.has(line.account)) lines.push(line);
    }
  }
  // Sorted by account first, then by place in the journal; a line without a place counts as 0 and
  // so comes before those with a higher one.
  const inOrder = await sortedInTurns(
    lines,
    (one, other) => compareTexts(one.account, other.account) || (one.place ?? 0) - (other.place ?? 0),
  );
  return Int32Array.from(inOrder, ({ id }) => id);
}

/**
 * The ORDER BY repeats the order of bookedLines in columns: account, then the entry's date, number
 * and id. A change to one needs the same change to the other.
 */
async function readBooked(these: string, ids: number[]): Promise<Booked[]> {
  const rows = await getDatabase().all<Booked>(
    `SELECT line.transaction_id, entry.transaction_date, line.account_id, line.description,
       line.debit_amount, line.credit_amount
     FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.id ${these} ORDER BY line.account_id, entry.transaction_date, entry.transaction_id, entry.id, line.id`,
    ids,
  );
  return withShownTexts(rows, 'transaction_id', 'description');
}
