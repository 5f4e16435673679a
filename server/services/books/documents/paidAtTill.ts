import { addTo, placeholders } from '../../../utils/lists.ts';
import { flatMapInTurns, slicesInTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import type { CashBook, CashWithPartner } from '../journal/cashBook.ts';
import { withoutTakenBack } from '../journal/takenBack.ts';
import { paymentSlices } from './paymentSlices.ts';

interface Payment {
  customer: string;
  day: string | null;
  id: string | null;
  method: string | null;
  amount: number;
}

/** Files say how something was paid; any other code says nothing. */
const inCash = ['01', '10'];
const otherwise = ['02', '03', '20', '42', '48', '68', '97'];

/** What a bank may keep of a card payment. */
const mostFee = 0.03;

/** What a customer brought on a day. */
export interface CashReceipts extends CashWithPartner {
  /** The day by which a card payment has left the desk; unknown where the file ends before. */
  leavesBy?: string;
}

/**
 * What customers paid at the till, without what the file's own payments call no cash and what went on to the bank as such.
 * Where they don't tell, what went from the desk to 5125 on the same day may have been paid by card.
 */
export async function paidAtTill<One extends CashReceipts>(
  importId: number,
  { days }: CashBook,
  receipts: One[],
): Promise<One[]> {
  const payments = await paymentsOf(importId, receipts);
  const toCards = sumsByDay(days, 'toCards');
  const hasLeft = depositsOf(days);
  const inOrder = receipts.toSorted((one, other) => (one.day < other.day ? -1 : 1));
  return flatMapInTurns(inOrder, (one) => {
    const { partner, day, entries, leavesBy } = one;
    const methodsOf = methodsAmong(payments.get(partner + day) ?? []);
    let byCard = round2(toCards.get(day) ?? 0);
    // An entry in red and the one that it takes back tell nothing.
    const counted = withoutTakenBack(entries, ({ amount }) => amount).flatMap((entry) => {
      const methods = methodsOf(entry);
      const are = (codes: string[]) => (method: string) => codes.includes(method);
      const sure = { ...entry, unsure: 0, mayBeCard: 0, stayed: 0, methods: [] };
      if (methods.some(are(inCash))) return sure;
      if (methods.length > 0 && methods.every(are(otherwise))) {
        const amount = round2(entry.amount - entry.unsure);
        if (amount <= 0 || !leavesBy || hasLeft(amount * (1 - mostFee), day, leavesBy)) return [];
        return { ...sure, amount, stayed: amount, methods };
      }
      if (entry.amount <= 0 || byCard < entry.amount) return { ...sure, unsure: entry.unsure };
      byCard = round2(byCard - entry.amount);
      return { ...sure, mayBeCard: entry.amount };
    });
    const sums = {
      amount: sumOf(counted, 'amount'),
      unsure: sumOf(counted, 'unsure'),
      mayBeCard: sumOf(counted, 'mayBeCard'),
      stayed: sumOf(counted, 'stayed'),
      methods: [...new Set(counted.flatMap(({ methods }) => methods))],
    };
    return [{ ...one, ...sums }];
  });
}

/** Over all desks. */
function sumsByDay(days: CashBook['days'], what: 'deposited' | 'toCards'): Map<string, number> {
  const byDay = new Map<string, number>();
  for (const sums of days.values()) {
    for (const [day, { [what]: sum }] of sums) byDay.set(day, (byDay.get(day) ?? 0) + sum);
  }
  return byDay;
}

/** Whether as much went from the desks to the bank within some days, asked day by day: each sum answers for one payment. */
function depositsOf(days: CashBook['days']): (amount: number, from: string, to: string) => boolean {
  const left = [...sumsByDay(days, 'deposited')]
    .map(([day, deposited]) => ({ day, deposited }))
    // Files hold "2025-02-31" too; of other texts any number may stand between two days.
    .filter(({ day }) => /^\d{4}-[01]\d-[0-3]\d$/.test(day))
    .sort((one, other) => (one.day < other.day ? -1 : 1));
  let first = 0;
  return (amount, from, to) => {
    while ((left[first]?.day ?? from) < from) first += 1;
    const inTime: typeof left = [];
    for (let one = left[first]; one && one.day <= to; one = left[first + inTime.length]) inTime.push(one);
    if (sumOf(inTime, 'deposited') < round2(amount)) return false;
    for (const one of inTime) {
      const taken = Math.min(one.deposited, amount);
      one.deposited -= taken;
      amount -= taken;
    }
    return true;
  };
}

/** How an entry was paid by payments of its day: those with its id or its amount, and both where there are such. */
function methodsAmong(payments: Payment[]): (entry: Pick<Payment, 'id' | 'amount'>) => string[] {
  const known = new Map<string, Set<string>>();
  for (const payment of payments) {
    const written = payment.method?.trim() ?? '';
    const method = [...inCash, ...otherwise].includes(written) ? written : '';
    for (const key of keysOf(payment)) known.set(key, (known.get(key) ?? new Set()).add(method));
  }
  return (entry) => {
    const surest = keysOf(entry).find((key) => known.has(key)) ?? '';
    return [...(known.get(surest) ?? [])];
  };
}

/** The surest first. */
function keysOf({ id, amount }: Pick<Payment, 'id' | 'amount'>): string[] {
  const lei = round2(amount);
  return [`both ${lei} ${id}`, `id ${id}`, `amount ${lei}`];
}

/** Under the customer and the day. */
async function paymentsOf(importId: number, receipts: CashWithPartner[]): Promise<Map<string, Payment[]>> {
  const found = new Map<string, Payment[]>();
  for await (const customers of slicesInTurns(new Set(receipts.map(({ partner }) => partner)))) {
    for await (const payments of paymentSlices<Payment>(importId, {
      select: `line.customer_id AS customer, payment.transaction_date AS day, payment.transaction_id AS id,
        payment.payment_method AS method, line.amount AS amount`,
      join: 'JOIN payments AS payment ON payment.id = line.payment_id',
      where: `line.counts = 1 AND line.customer_id IN (${placeholders(customers)})`,
      parameters: customers,
    })) {
      for (const one of payments) addTo(found, one.customer + (one.day ?? '').slice(0, 10), one);
    }
  }
  return found;
}
