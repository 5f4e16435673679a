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

/**
 * What customers paid at the till, without what the file's own payments call no cash. Where they don't tell, what went
 * from the desk to 5125 on the same day may have been paid by card.
 */
export async function paidAtTill<One extends CashWithPartner>(
  importId: number,
  { days }: CashBook,
  receipts: One[],
): Promise<One[]> {
  const payments = groupedBy(
    await paymentsOf(importId, receipts),
    ({ customer, day }) => customer + (day ?? '').slice(0, 10),
  );
  return receipts.map((one) => {
    const { partner, day, entries } = one;
    const known = payments.get(partner + day) ?? [];
    let byCard = round2([...days.values()].reduce((sum, sums) => sum + (sums.get(day)?.toCards ?? 0), 0));
    const counted = withoutReversed(entries).flatMap((entry) => {
      const methods = methodsOf(entry, known);
      const are = (codes: string[]) => (method: string) => codes.includes(method);
      if (methods.some(are(inCash))) return { ...entry, unsure: 0, mayBeCard: 0 };
      if (methods.length > 0 && methods.every(are(otherwise))) return [];
      if (entry.amount <= 0 || byCard < entry.amount) return { ...entry, mayBeCard: 0 };
      byCard = round2(byCard - entry.amount);
      return { ...entry, unsure: 0, mayBeCard: entry.amount };
    });
    return {
      ...one,
      amount: sumOf(counted, 'amount'),
      unsure: sumOf(counted, 'unsure'),
      mayBeCard: sumOf(counted, 'mayBeCard'),
    };
  });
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
