import { slices, type SliceQuery } from '../slices.ts';
import { ensureDocumentSums } from './documentSums.ts';

/**
 * Parts of a statement over what the payments come to: a `line` for each account and partner of a payment (`payment_id`),
 * whose `amount` is above zero where money came in. Those that `counts` marks with 1 make up the payment.
 */
export type PaymentQuery = Omit<SliceQuery, 'from' | 'key'>;

export async function* paymentSlices<T>(importId: number, query: PaymentQuery): AsyncGenerator<T[]> {
  await ensureDocumentSums(importId);
  yield* slices<T>(importId, { ...query, from: 'payment_sums', key: 'payment_id' });
}

/**
 * What came in with a payment and what went out, as sums over its `part`s that count. Some programs write a bank's whole
 * statement as one payment: then it names customers who paid beside suppliers who were paid. Any other comes to its balance.
 */
export function movedByPayment(part: string): Record<'received' | 'paid' | 'isPaid', string> {
  const has = (condition: string) => `MAX(CASE WHEN ${condition} THEN 1 ELSE 0 END) = 1`;
  const isStatement =
    `(${has(`${part}.customer_id <> '' AND ${part}.amount > 0`)}` +
    ` AND ${has(`${part}.supplier_id <> '' AND ${part}.amount < 0`)})`;
  const sumOf = (amount: string) => `(CASE WHEN ${isStatement}
    THEN SUM(CASE WHEN ${amount} > 0 THEN ${amount} ELSE 0 END)
    WHEN SUM(${amount}) > 0 THEN SUM(${amount}) WHEN SUM(${amount}) <= 0 THEN 0 END)`;
  return {
    received: sumOf(`${part}.amount`),
    paid: sumOf(`-${part}.amount`),
    /** Whether it stands among the payments: one that comes to nothing does too. */
    isPaid: `(CASE WHEN SUM(${part}.amount) <= 0 OR ${isStatement} THEN 1 ELSE 0 END)`,
  };
}
