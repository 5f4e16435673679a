/*
 * Matches what partners paid with what was invoiced, and tells for each posted invoice which share
 * of it is settled. The lines on partner accounts are split into debts, from entries that post an
 * invoice, and payments, from all others. The opening balance and the payments then reduce what is
 * left of each debt in place, and the shares are read from that afterwards.
 */
import type { Months } from '../../../contract/declaredMonths.ts';
import { getDatabase } from '../../config/database.ts';
import { groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { ofMonths, prefixCondition, startsWithAny, type Books, type InvoiceKind } from '../books/index.ts';
import { accountsOf } from './movedVat.ts';

interface Line {
  entry: number;
  partner: string;
  day: string;
  document: string;
  /** Above zero what is owed anew, below what is paid. */
  owed: number;
}

/**
 * Which part of what some partners invoiced, or were invoiced, had been paid when these months ended: by the group of
 * entries that posts it.
 */
export async function paidParts(
  books: Books,
  kind: InvoiceKind,
  partners: ReadonlySet<string>,
  months: Months | null,
): Promise<(entry: number, partner: string) => number> {
  const { partner: accounts, column } = accountsOf[kind];
  const { groupOf, postsInvoice } = await books.postedInvoices();
  const before = await owedBefore(books, kind);
  // From the very beginning and not from the first of these months, since older invoices and
  // payments decide what is still open.
  const until = months && ofMonths('entry', { first: 0, last: months.last });
  const parts = new Map<string, number>();
  for (const some of slicesOf([...partners], 500)) {
    const lines = await getDatabase().all<Line>(
      `SELECT line.tranzactie_id AS entry, line.${column} AS partner, COALESCE(entry.transaction_date, '') AS day,
         COALESCE(line.source_document_id, '') AS document,
         (line.debit_amount - line.credit_amount) * ${kind === 'sales' ? 1 : -1} AS owed
       FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.import_id = ? AND line.${column} IN (${placeholders(some)})
         AND ${prefixCondition('line.account_id', accounts)} ${until ? `AND ${until.where}` : ''}
       ORDER BY entry.transaction_date, line.id`,
      [books.importId, ...some, ...(until?.parameters ?? [])],
    );
    for (const [partner, own] of groupedBy(lines, (line) => line.partner)) {
      const invoices = groupedBy(
        own.filter(({ entry }) => postsInvoice(entry)),
        ({ entry }) => groupOf(entry),
      );
      // The debts keep the date order of the query, on which settling the oldest first relies.
      const debts = Array.from(invoices, ([entry, posted]) => ({
        entry,
        whole: sumOf(posted, 'owed'),
        left: sumOf(posted, 'owed'),
        day: posted[0]?.day,
        documents: new Set(posted.flatMap(({ document }) => document || [])),
      }));
      const payments = own.filter(({ entry }) => !postsInvoice(entry));
      settle(debts, payments, before.get(partner) ?? 0);
      for (const { entry, whole, left } of debts) {
        // Of 200 with 50 left, 0.75 is paid. An invoice that comes to zero counts as paid, which
        // also avoids dividing by it.
        parts.set(`${entry} ${partner}`, whole === 0 ? 1 : 1 - left / whole);
      }
    }
  }
  // What is paid in cash may stand on none of these accounts.
  return (entry, partner) => parts.get(`${entry} ${partner}`) ?? 1;
}

interface Debt {
  whole: number;
  left: number;
  day?: string;
  documents: ReadonlySet<string>;
}

/** Money settles the invoice that it names, or one of that day and amount; else the oldest ones. */
function settle(debts: Debt[], payments: Line[], before: number): void {
  const byNumber = new Map(debts.flatMap((debt) => [...debt.documents].map((number) => [number, debt])));
  // Debts of equal day and amount wait in a queue, and each payment takes the next, so two equal
  // payments do not settle the same one.
  const byAmount = groupedBy(debts, ({ day, whole }) => `${day} ${whole}`);
  // An opening debt uses up money before any invoice gets some; an opening advance is money to
  // begin with.
  let money = -before;
  for (const { owed, day, document } of payments) {
    const debt = byNumber.get(document) ?? byAmount.get(`${day} ${round2(-owed)}`)?.shift();
    const paid = Math.min(-owed, debt?.left ?? 0);
    if (debt && paid > 0) debt.left = round2(debt.left - paid);
    // What exceeds the debt goes to the common money: 120 paid on an invoice with 100 left adds
    // 20. A line that owes anew takes its amount off instead.
    money -= owed + Math.max(0, paid);
  }
  // Credit notes pay for others.
  for (const debt of debts.toSorted((one, other) => Math.sign(one.left) - Math.sign(other.left))) {
    // A credit note with -50 left gives a paid of -50, so it closes and adds 50 to the money.
    // These sort first, and the stable sort leaves the rest in order of date.
    const paid = Math.min(debt.left, Math.max(0, money));
    debt.left = round2(debt.left - paid);
    money -= paid;
  }
}

/** What the file begins with, by partner. */
async function owedBefore(books: Books, kind: InvoiceKind): Promise<ReadonlyMap<string, number>> {
  const balances = await books[kind === 'sales' ? 'customers' : 'suppliers'].balances();
  const owed = new Map<string, number>();
  for (const { partner_id, account_id, sid, sic } of balances.values()) {
    if (!startsWithAny(account_id, accountsOf[kind].partner)) continue;
    // Added up, since a partner may have balances on several accounts; the sign is turned so that
    // above zero is owed, as in the lines.
    owed.set(partner_id, (owed.get(partner_id) ?? 0) + (kind === 'sales' ? sid - sic : sic - sid));
  }
  return owed;
}
