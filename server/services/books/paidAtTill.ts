import { groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import type { CashBook, CashWithPartner } from './cashBook.ts';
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
  const payments = groupedBy(
    await paymentsOf(importId, receipts),
    ({ customer, day }) => customer + (day ?? '').slice(0, 10),
  );
  const hasLeft = depositsOf(days);
  const inOrder = receipts.toSorted((one, other) => (one.day < other.day ? -1 : 1));
  return inOrder.map((one) => {
    const { partner, day, entries, leavesBy } = one;
    const known = payments.get(partner + day) ?? [];
    let byCard = round2([...days.values()].reduce((sum, sums) => sum + (sums.get(day)?.toCards ?? 0), 0));
    const counted = withoutReversed(entries).flatMap((entry) => {
      const methods = methodsOf(entry, known);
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
    return {
      ...one,
      amount: sumOf(counted, 'amount'),
      unsure: sumOf(counted, 'unsure'),
      mayBeCard: sumOf(counted, 'mayBeCard'),
      stayed: sumOf(counted, 'stayed'),
      methods: [...new Set(counted.flatMap(({ methods }) => methods))],
    };
  });
}

/** Whether as much went from the desks to the bank within some days: each sum answers for one payment. */
function depositsOf(days: CashBook['days']): (amount: number, from: string, to: string) => boolean {
  const left = new Map<string, number>();
  for (const sums of days.values()) {
    for (const [day, { deposited }] of sums) left.set(day, (left.get(day) ?? 0) + deposited);
  }
  return (amount, from, to) => {
    const inTime = [...left].filter(([day]) => day >= from && day <= to).sort();
    if (round2(inTime.reduce((sum, [, deposited]) => sum + deposited, 0)) < round2(amount)) return false;
    for (const [day, deposited] of inTime) {
      const taken = Math.min(deposited, amount);
      left.set(day, deposited - taken);
      amount -= taken;
    }
    return true;
  };
}

/** How an entry was paid by the file's payments: those with its id or its amount, and both where there are such. */
function methodsOf({ id, amount }: CashWithPartner['entries'][number], payments: Payment[]): string[] {
  const narrowed = (list: Payment[], test: (payment: Payment) => boolean) =>
    list.some(test) ? list.filter(test) : list;
  const hasId = (payment: Payment) => payment.id === id;
  const hasAmount = (payment: Payment) => round2(payment.amount) === round2(amount);
  const found = payments.filter((payment) => hasId(payment) || hasAmount(payment));
  return narrowed(narrowed(found, hasId), hasAmount).map(({ method }) => method?.trim() ?? '');
}

/** An entry in red and the one that it takes back tell nothing. */
function withoutReversed(entries: CashWithPartner['entries']): CashWithPartner['entries'] {
  const left: typeof entries = [];
  for (const entry of entries) {
    const other = left.findIndex(({ amount }) => round2(amount + entry.amount) === 0);
    if (other < 0) left.push(entry);
    else left.splice(other, 1);
  }
  return left;
}

async function paymentsOf(importId: number, receipts: CashWithPartner[]): Promise<Payment[]> {
  const found: Payment[] = [];
  for (const customers of slicesOf([...new Set(receipts.map(({ partner }) => partner))], 500)) {
    for await (const payments of paymentSlices<Payment>(importId, {
      select: `line.customer_id AS customer, payment.transaction_date AS day, payment.transaction_id AS id,
        payment.payment_method AS method, line.amount AS amount`,
      join: 'JOIN payments AS payment ON payment.id = line.payment_id',
      where: `line.counts = 1 AND line.customer_id IN (${placeholders(customers)})`,
      parameters: customers,
    })) {
      found.push(...payments);
    }
  }
  return found;
}
