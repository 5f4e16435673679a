import {
  addTurnover,
  invoiceTables,
  noTurnover,
  prefixCondition,
  settlesVat,
  startsWithAny,
  type Books,
  type InvoiceKind,
  type Turnover,
} from '../../books/index.ts';

/** What the journal has on the accounts of VAT for the invoices that it posts. */

interface BookedVat {
  partner: string;
  /** Lines of the journal. */
  count: number;
  vat: number;
}

/**
 * The VAT that the journal collects (4427) or deducts (4426) in the entries of invoices, or of some of them. What a
 * buyer owes for his supplier is both at once and counts as neither.
 */
export async function vatOfInvoices(
  books: Books,
  kind: InvoiceKind,
  wantedInvoices?: ReadonlySet<number>,
): Promise<BookedVat[]> {
  const { invoices, partner } = invoiceTables[kind];
  const { groups } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  const found = new Map<number, BookedVat>();
  for await (const rows of books.slices<{ id: number; partner: string }>({
    select: `id, COALESCE(${partner}, '') AS partner`,
    from: invoices,
  })) {
    for (const { id, partner } of rows) {
      const group = groups[kind].get(id);
      if (group === undefined || found.has(group) || wantedInvoices?.has(id) === false) continue;
      const vat = booked.get(group);
      if (vat) found.set(group, { partner, ...vat[kind] });
    }
  }
  return [...found.values()];
}

export interface VatOfGroup extends Record<InvoiceKind, Omit<BookedVat, 'partner'>> {
  /** What is collected as it is deducted: the buyer owes it. */
  reversed: number;
  /** Whether some waits for its payment, on 4428. */
  isWaiting: boolean;
}

/**
 * By the group of the entries that post the same invoices. Sales and purchases ask for the same journal: it is read once
 * for as long as the books are open.
 */
export function vatOfEntries(books: Books): Promise<ReadonlyMap<number, VatOfGroup>> {
  let entries = readEntries.get(books);
  if (!entries) readEntries.set(books, (entries = readVatOfEntries(books)));
  return entries;
}

const readEntries = new WeakMap<Books, Promise<ReadonlyMap<number, VatOfGroup>>>();

type VatLines = Turnover & { count: number };

async function readVatOfEntries(books: Books): Promise<ReadonlyMap<number, VatOfGroup>> {
  const entries = new Map<number, Partial<Record<'4426' | '4427', VatLines>>>();
  const [settling, waiting] = [new Set<number>(), new Set<number>()];
  // Most entries have one such line: adding them up here is quicker than sorting them there.
  for await (const lines of books.slices<Turnover & { entry: number; account: string }>({
    select: 'tranzactie_id AS entry, account_id AS account, debit_amount AS debit, credit_amount AS credit',
    from: 'transaction_lines',
    where: `${prefixCondition('line.account_id', ['4426', '4427', '4428'])} OR ${settlesVat}`,
  })) {
    for (const { entry, account, debit, credit } of lines) {
      if (!startsWithAny(account, ['4426', '4427'])) {
        (account.startsWith('4428') ? waiting : settling).add(entry);
        continue;
      }
      let known = entries.get(entry);
      if (!known) entries.set(entry, (known = {}));
      const vat = (known[account.startsWith('4426') ? '4426' : '4427'] ??= { count: 0, ...noTurnover });
      vat.count += 1;
      addTurnover(vat, { debit, credit });
    }
  }
  const { groupOf } = await books.postedInvoices();
  const owedByBuyer = await books.vatOwedByBuyer();
  const groups = new Map<number, VatOfGroup>();
  const groupWith = (entry: number) => {
    const group = groupOf(entry);
    let sum = groups.get(group);
    if (!sum) {
      const none = { count: 0, vat: 0 };
      sum = { purchase: { ...none }, sales: { ...none }, reversed: 0, isWaiting: false };
      groups.set(group, sum);
    }
    return sum;
  };
  for (const entry of waiting) groupWith(entry).isWaiting = true;
  for (const [entry, { 4426: deducted, 4427: collected }] of entries) {
    const sum = groupWith(entry);
    // A credit note may stand on the opposite side, and so does what is settled.
    const opposite = settling.has(entry) ? 0 : -1;
    const due = collected ? collected.credit || opposite * collected.debit : 0;
    if (deducted) {
      sum.purchase.count += deducted.count;
      sum.purchase.vat += deducted.debit || opposite * deducted.credit;
    }
    sum.sales.count += collected?.count ?? 0;
    sum.sales.vat += due;
  }
  for (const sum of groups.values()) {
    const isReversed = sum.sales.count > 0 && Math.abs(sum.purchase.vat - sum.sales.vat) < 0.02;
    if (isReversed) sum.reversed = sum.purchase.vat;
  }
  // A program may write sales of the same day into the entry: only what these purchases owe is taken off.
  for (const [group, vat] of owedByBuyer) {
    const sum = groups.get(group);
    if (!sum || sum.purchase.count === 0) continue;
    const both =
      vat === null ? sum.sales.vat : Math.sign(vat) * Math.min(Math.abs(vat), Math.abs(sum.sales.vat));
    sum.purchase.vat -= both;
    sum.sales.vat -= both;
  }
  return groups;
}
