import { getDatabase } from '../../../config/database.ts';
import { addTo, placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { movedByPayment, openBooks, prefixCondition, type FirmPeriod } from '../../books/index.ts';
import { keptOfImports } from '../../books/views/kept.ts';

export interface Moved {
  in: number;
  out: number;
}

/** A line on an account of class 5: above zero what came in. */
interface MoneyLine {
  account: string;
  amount: number;
}

interface Payment {
  id: number;
  /** The number of its transaction. */
  code: string;
  day: string;
}

/** What the payments of a period brought and took, over all segments of its file; null where it has none. */
export async function movedIn({ imports: [first, ...others] }: FirmPeriod): Promise<MoneyMoved | null> {
  return moneyMoved(first.id, ...others.map(({ id }) => String(id)));
}

/** All money that came and went by the journal, with what no payment names. */
export async function bookedIn({ imports }: FirmPeriod): Promise<Moved> {
  const flows = await Promise.all(imports.map(({ id }) => openBooks(id).treasury()));
  return sumOfMoved(flows.flat().map(({ incasari, plati }) => ({ in: incasari, out: plati })));
}

export function sumOfMoved(all: readonly Moved[]): Moved {
  const sum = { in: 0, out: 0 };
  for (const moved of all) {
    sum.in += moved.in;
    sum.out += moved.out;
  }
  return sum;
}

interface MoneyMoved {
  months: Map<string, Moved>;
  accounts: Map<string, Moved>;
  customers: Map<string, number>;
  suppliers: Map<string, number>;
  /** Payments that name no money account, nor does the journal tell one: accounts lack them. */
  unbooked: number;
}

const noMoney = (): MoneyMoved => ({
  months: new Map(),
  accounts: new Map(),
  customers: new Map(),
  suppliers: new Map(),
  unbooked: 0,
});

/**
 * What the payments of an import and its other segments brought and took, by month and account, and by partner. Ordinary
 * files write a payment on the partner's account alone: then the journal, which may stand in another segment, tells
 * where the money went. Null without payments.
 */
const moneyMoved = keptOfImports(20, async (importId, ...others: string[]) => {
  const importIds = [importId, ...others.map(Number)];
  const payments: Payment[] = [];
  const sums = noMoney();
  const lines = new Map<number, MoneyLine[]>();
  const totals = new Map<number, { received: number; paid: number }>();
  for (const books of importIds.map(openBooks)) {
    for await (const rows of books.slices<Payment>({
      select: `line.id, COALESCE(line.transaction_id, '') AS code,
        SUBSTR(COALESCE(line.transaction_date, ''), 1, 10) AS day`,
      from: 'payments',
    })) {
      payments.push(...rows);
    }
    for await (const rows of books.paymentSlices<PaymentPart>({
      select: `line.payment_id AS payment, line.account_id AS account, line.amount, line.counts,
        line.customer_id AS customer, line.supplier_id AS supplier`,
    })) {
      for (const { payment, account, amount, counts, customer, supplier } of rows) {
        if (account.startsWith('5')) addTo(lines, payment, { account, amount });
        if (!counts) continue;
        // What was given back is taken off.
        addSum(sums.customers, customer, amount);
        addSum(sums.suppliers, supplier, -amount);
      }
    }
    const { received, paid } = movedByPayment('line');
    for await (const rows of books.paymentSlices<{ payment: number; received: number; paid: number }>({
      select: `line.payment_id AS payment, ${received} AS received, ${paid} AS paid`,
      where: 'line.counts = 1',
      groupBy: 'line.payment_id',
    })) {
      for (const { payment, ...moved } of rows) totals.set(payment, moved);
    }
  }
  if (payments.length === 0) return null;

  const count = (day: string, money: MoneyLine[]) => {
    // Money that only went from one purse into another came from nobody.
    const isTransfer = round2(money.reduce((sum, { amount }) => sum + amount, 0)) === 0;
    for (const { account, amount } of money) {
      if (isOnItsWay(account)) continue;
      addMoved(sums.accounts, account, amount);
      if (!isTransfer && day !== '') addMoved(sums.months, day.slice(0, 7), amount);
    }
  };
  const silent = payments.filter(({ id }) => !lines.has(id));
  const booked = new Map<string, ReturnType<typeof purseIn>>();
  for (const [entry, money] of await bookedMoney(importIds, silent)) booked.set(entry, purseIn(money));
  const isUntold = silent.some((payment) => !booked.has(keyOf(payment)));
  const ofDays = isUntold ? await moneyOfDays(importIds) : undefined;
  for (const payment of payments) {
    const { received: income = 0, paid: spent = 0 } = totals.get(payment.id) ?? {};
    const own = alike(lines.get(payment.id), income - spent);
    if (own) {
      count(payment.day, own);
      continue;
    }
    const purse = booked.get(keyOf(payment));
    const amounts = income > 0 && spent > 0 ? [income, -spent] : [income - spent];
    const accounts = amounts.map(
      (amount) => purse?.(amount) ?? ofDays?.get(onDay(payment.day, amount))?.pop(),
    );
    if (accounts.includes(undefined)) sums.unbooked += 1;
    for (const [place, amount] of amounts.entries()) {
      const account = accounts[place];
      if (account !== undefined) count(payment.day, [{ account, amount }]);
      else if (payment.day !== '') addMoved(sums.months, payment.day.slice(0, 7), amount);
    }
  }
  return sums;
});

/** Some programs mark the bank's line from the other side: it moved what the payment's other lines say. */
function alike(money: MoneyLine[] | undefined, total: number): MoneyLine[] | undefined {
  const sum = round2(money?.reduce((all, { amount }) => all + amount, 0) ?? 0);
  if (sum === 0 || sum !== -round2(total)) return money;
  return money?.map(({ account, amount }) => ({ account, amount: -amount }));
}

const isOnItsWay = (account: string) => /^(581|5125)/.test(account);

/**
 * The account on which an amount stands in an entry. This may hold the notes of a whole day: the line of the same amount
 * tells, or else the largest.
 */
function purseIn(money: MoneyLine[]): (amount: number) => string | undefined {
  const byAmount = new Map<number, string>();
  for (const { account, amount } of money) {
    if (!byAmount.has(round2(amount))) byAmount.set(round2(amount), account);
  }
  const larger = (one: MoneyLine | undefined, other: MoneyLine) =>
    one && Math.abs(one.amount) >= Math.abs(other.amount) ? one : other;
  const largest = new Map(
    [-1, 0, 1].map((side) => [
      side,
      money.filter((line) => line.amount * side >= 0).reduce(larger, undefined) ?? money[0],
    ]),
  );
  return (amount) => byAmount.get(round2(amount)) ?? largest.get(Math.sign(amount))?.account;
}

/** Some programs write no number of the entry: then its day and amount tell. */
async function moneyOfDays(importIds: number[]): Promise<Map<string, string[]>> {
  const accounts = new Map<string, string[]>();
  for (const books of importIds.map(openBooks)) {
    const names = ['account', 'amount', 'day'] as const;
    for await (const lines of books.columnSlices<MoneyLine & { day: string }>(names, {
      select: `line.account_id AS account, line.debit_amount - line.credit_amount AS amount,
        SUBSTR(COALESCE(entry.transaction_date, ''), 1, 10) AS day`,
      from: 'transaction_lines',
      join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
      where: prefixCondition('line.account_id', ['5']),
    })) {
      for (const [row, account] of lines.account.entries()) {
        addTo(accounts, onDay(lines.day[row] ?? '', lines.amount[row] ?? 0), account);
      }
    }
  }
  return accounts;
}

const onDay = (day: string, amount: number) => `${day}\0${round2(amount)}`;

interface PaymentPart extends MoneyLine {
  payment: number;
  counts: number;
  customer: string;
  supplier: string;
}

const keyOf = ({ code, day }: Payment) => `${code}\0${day}`;

/** The lines on accounts of money in the entries of these payments. */
async function bookedMoney(importIds: number[], payments: Payment[]): Promise<Map<string, MoneyLine[]>> {
  const found = new Map<string, MoneyLine[]>();
  const db = getDatabase();
  const wanted = new Set(payments.map(keyOf));
  const named = new Set(payments.map(({ code }) => code).filter(Boolean));
  for await (const codes of slicesInTurns(named)) {
    const entries = await db.all<Payment>(
      `SELECT id, transaction_id AS code, SUBSTR(COALESCE(transaction_date, ''), 1, 10) AS day
       FROM tranzactii WHERE import_id IN (${placeholders(importIds)})
         AND transaction_id IN (${placeholders(codes)})`,
      [...importIds, ...codes],
    );
    // Some programs begin their numbers anew every day.
    const own = new Map(
      entries.filter((entry) => wanted.has(keyOf(entry))).map((entry) => [entry.id, entry]),
    );
    for await (const ids of slicesInTurns(own.keys())) {
      const lines = await db.all<MoneyLine & { entry: number }>(
        `SELECT tranzactie_id AS entry, account_id AS account, debit_amount - credit_amount AS amount
         FROM transaction_lines WHERE tranzactie_id IN (${placeholders(ids)})
           AND account_id >= '5' AND account_id < '6' ORDER BY id`,
        ids,
      );
      for (const { entry: id, ...line } of lines) {
        const entry = own.get(id);
        if (entry) addTo(found, keyOf(entry), line);
      }
    }
  }
  return found;
}

function addMoved(sums: Map<string, Moved>, key: string, amount: number): void {
  const sum = sums.get(key) ?? { in: 0, out: 0 };
  if (amount > 0) sum.in += amount;
  else sum.out -= amount;
  sums.set(key, sum);
}

function addSum(sums: Map<string, number>, partner: string, amount: number): void {
  if (partner !== '') sums.set(partner, (sums.get(partner) ?? 0) + amount);
}
