import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { exceeds, placeholders, prefixCondition, startsWithAny, type Run } from './shared.ts';

/** What a supplier was paid by the payments section, and by the journal on the same accounts. */
export interface SupplierPayments {
  accounts: Set<string>;
  paid: number;
  posted: number;
  /** The debits alone: an entry may hold the invoice too. */
  debited: number;
  /** Those of the same amount as a line of money: the entry may also hold the tax that was withheld from him. */
  matched: number;
  /** What the rate has lost since the invoices, and what it has gained, with taxes withheld and discounts. */
  loss: number;
  gain: number;
}

/** Banks, cash desk, advances to staff. */
const money = ['51', '53', '54'];
/** A debt is settled by more than its payment where the rate has moved, a tax is withheld or a discount is granted. */
const gains = ['765', '446', '609', '767'];

/**
 * The payments of every supplier that has some. Only entries that move money count, or that a payment
 * names: discounts and compensations settle a debt without one.
 */
export async function supplierPayments(run: Run): Promise<Map<string, SupplierPayments>> {
  const payments = await paymentsSection(run);
  if (payments.size === 0) return payments;
  const withoutMoney = new Map<string, Entry[]>();
  for await (const entry of entriesOf(run, payments)) {
    if (entry.movesMoney) {
      add(payments, entry);
      continue;
    }
    // An invoice credits the supplier, and no payment names it.
    if (entry.lines.every(({ debit }) => debit === 0)) continue;
    const others = withoutMoney.get(entry.id);
    if (others) others.push(entry);
    else withoutMoney.set(entry.id, [entry]);
  }
  for (const id of await namedByPayments(run, withoutMoney)) {
    for (const entry of withoutMoney.get(id) ?? []) add(payments, entry);
  }
  return payments;
}

/** The ids that a payment names. Where an entry under the id moves money, that is the payment's. */
async function namedByPayments(
  { db, importId, books }: Run,
  ids: Map<string, unknown>,
): Promise<Set<string>> {
  const named = new Set<string>();
  if (ids.size === 0) return named;
  for await (const rows of books.slices<{ id: string }>({
    select: 'transaction_id AS id',
    from: 'payments',
    where: "transaction_id <> ''",
  })) {
    for (const { id } of rows) if (ids.has(id)) named.add(id);
  }
  for await (const part of slicesInTurns(named)) {
    const paid = await db.all<{ id: string }>(
      `SELECT DISTINCT transaction_id AS id FROM transaction_lines
       WHERE import_id = ? AND transaction_id IN (${placeholders(part)}) AND ${prefixCondition('account_id', money)}`,
      [importId, ...part],
    );
    for (const { id } of paid) named.delete(id);
  }
  return named;
}

/** Rounding, and what explains a difference, are none. */
export function agree(
  { paid, posted, debited, matched, loss, gain }: SupplierPayments,
  tolerance: number,
): boolean {
  return [posted, debited, matched].some((booked) => {
    const difference = Math.abs(paid) - Math.abs(booked);
    const moved = Math.max(difference > 0 ? loss : gain, 0);
    return !exceeds(Math.max(Math.abs(difference) - moved, 0), tolerance);
  });
}

async function paymentsSection({ books }: Run): Promise<Map<string, SupplierPayments>> {
  const payments = new Map<string, SupplierPayments>();
  const ofSuppliers = (await books.payments()).filter(({ supplier }) => supplier !== '');
  const isOnMoney = ofSuppliers.some(({ account }) => startsWithAny(account, money));
  const accountsOf = accountsInJournal(isOnMoney ? await books.suppliers.turnovers() : new Map());
  for (const { supplier, account, amount } of ofSuppliers) {
    const accounts = startsWithAny(account, money)
      ? accountsOf(supplier)
      : [account].filter(isSupplierAccount);
    if (accounts.length === 0) continue;
    const payment = payments.get(supplier) ?? {
      accounts: new Set(),
      paid: 0,
      posted: 0,
      debited: 0,
      matched: 0,
      loss: 0,
      gain: 0,
    };
    for (const one of accounts) payment.accounts.add(one);
    payment.paid -= amount;
    payments.set(supplier, payment);
  }
  return payments;
}

/**
 * Some programs write payments on the account of the bank alone: then the journal tells on which the supplier is paid. None
 * where it may as well be an advance or another debt. Whoever asks again for a supplier, who may have thousands, gets the
 * first alone.
 */
function accountsInJournal(turnovers: Awaited<ReturnType<Run['books']['suppliers']['turnovers']>>) {
  const told = new Map<string, string[]>();
  return (supplier: string): string[] => {
    const known = told.get(supplier);
    if (known) return known;
    const all = [...(turnovers.get(supplier)?.keys() ?? [])];
    const isUnsure = all.some((account) => startsWithAny(account, ['409', '46']));
    const accounts = isUnsure ? [] : all.filter(isSupplierAccount);
    told.set(supplier, accounts.slice(0, 1));
    return accounts;
  };
}

/** Invoices that have not arrived (408) and advances (409) are settled otherwise. */
function isSupplierAccount(account: string): boolean {
  return startsWithAny(account, ['40']) && !startsWithAny(account, ['408', '409']);
}

interface Entry {
  row: number | null;
  id: string;
  movesMoney: boolean;
  /** What it takes from the accounts of money, line by line. */
  spent: Set<number>;
  loss: number;
  gain: number;
  /** On the accounts from which their suppliers are paid. */
  lines: Line[];
}

interface Line {
  tranzactie_id: number | null;
  id: string;
  supplier_id: string;
  account_id: string;
  debit: number;
  credit: number;
}

/** The journal's entries with suppliers that have payments; the lines of an entry follow one another. */
async function* entriesOf({ books }: Run, payments: Map<string, SupplierPayments>): AsyncGenerator<Entry> {
  let entry: Entry | undefined;
  for await (const lines of books.slices<Line>({
    select: `tranzactie_id, transaction_id AS id, supplier_id, account_id,
      debit_amount AS debit, credit_amount AS credit`,
    from: 'transaction_lines',
    where: prefixCondition('account_id', ['40', ...money, '665', ...gains]),
  })) {
    for (const line of lines) {
      if (entry?.row !== line.tranzactie_id || entry.id !== line.id) {
        if (entry && entry.lines.length > 0) yield entry;
        const { tranzactie_id: row, id } = line;
        entry = { row, id, movesMoney: false, spent: new Set(), loss: 0, gain: 0, lines: [] };
      }
      const { account_id, debit, credit } = line;
      if (startsWithAny(account_id, money)) {
        entry.movesMoney = true;
        entry.spent.add(round2(credit - debit));
      } else if (account_id.startsWith('665')) entry.loss += debit - credit;
      else if (startsWithAny(account_id, gains)) entry.gain += credit;
      else if (payments.get(line.supplier_id)?.accounts.has(account_id)) entry.lines.push(line);
    }
  }
  if (entry && entry.lines.length > 0) yield entry;
}

function add(payments: Map<string, SupplierPayments>, { lines, spent, loss, gain }: Entry): void {
  for (const { supplier_id, debit, credit } of lines) {
    const payment = payments.get(supplier_id);
    if (!payment) continue;
    payment.posted += debit - credit;
    payment.debited += debit;
    if (spent.has(round2(debit))) payment.matched += debit;
  }
  for (const supplier of new Set(lines.map(({ supplier_id }) => supplier_id))) {
    const payment = payments.get(supplier);
    if (!payment) continue;
    payment.loss += loss;
    payment.gain += gain;
  }
}
