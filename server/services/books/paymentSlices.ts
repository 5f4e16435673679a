import { ensureDocumentSums } from './documentSums.ts';
import { slices, type SliceQuery } from './slices.ts';

/**
 * Parts of a statement over what the payments come to: a `line` for each account and partner of a payment (`payment_id`),
 * whose `amount` is above zero where money came in. Those that `counts` marks with 1 make up the payment.
 */
export type PaymentQuery = Omit<SliceQuery, 'from' | 'key'>;

export async function* paymentSlices<T>(importId: number, query: PaymentQuery): AsyncGenerator<T[]> {
  await ensureDocumentSums(importId);
  yield* slices<T>(importId, { ...query, from: 'payment_sums', key: 'payment_id' });
}
