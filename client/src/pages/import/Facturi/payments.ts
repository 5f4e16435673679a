import type { PaymentRow } from '../../../../../contract/importViews.ts';

export type PaymentKind = 'incasari' | 'plati';

/** What comes in from customers and what goes out to suppliers, by the side on which their lines stand. */
export const paymentKinds: Record<
  PaymentKind,
  { side: string; none: string; partner: (payment: PaymentRow) => string | null }
> = {
  incasari: {
    side: 'D',
    none: 'Nicio încasare',
    partner: ({ customer_name, cust_id }) => customer_name || cust_id,
  },
  plati: {
    side: 'C',
    none: 'Nicio plată',
    partner: ({ supplier_name, sup_id }) => supplier_name || sup_id,
  },
};

/** A payment without lines has no side and is neither. */
export function paymentsByKind(payments: PaymentRow[]): Record<PaymentKind, PaymentRow[]> {
  const of = (kind: PaymentKind) =>
    payments.filter(({ dc_indicator }) => dc_indicator === paymentKinds[kind].side);
  return { incasari: of('incasari'), plati: of('plati') };
}

const methods: Record<string, string> = {
  '01': 'Numerar',
  '02': 'Cec',
  '03': 'Transfer bancar',
  '04': 'Card',
  '05': 'Altele',
};

export function methodName({ payment_method: code }: PaymentRow): string {
  return methods[code ?? ''] ?? code ?? '';
}
