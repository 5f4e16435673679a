import { expect, it } from 'vitest';
import type { PaymentRow } from '../../../../../contract/importViews.ts';
import { methodName, paymentsByKind } from './payments.ts';

const payment = (fields: Partial<PaymentRow>): PaymentRow => ({
  id: 1,
  import_id: 1,
  payment_ref_no: null,
  period: null,
  period_year: null,
  transaction_id: null,
  transaction_date: null,
  payment_method: null,
  description: null,
  total_amount: 0,
  dc_indicator: null,
  supplier_name: null,
  sup_id: null,
  customer_name: null,
  cust_id: null,
  ...fields,
});

it('parts receipts from payments; one without lines is neither', () => {
  const [received, paid, empty] = [
    payment({ dc_indicator: 'D' }),
    payment({ dc_indicator: 'C' }),
    payment({}),
  ];
  expect(paymentsByKind([received, empty, paid])).toEqual({ incasari: [received], plati: [paid] });
});

it.each([
  ['01', 'Numerar'],
  ['06', '06'],
  [null, ''],
])('shows payment method %s as "%s"', (payment_method, shown) => {
  expect(methodName(payment({ payment_method }))).toBe(shown);
});
