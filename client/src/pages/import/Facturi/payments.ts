/*
 * Gives the payments of an import their wording by kind, loads them page by page, and turns a
 * payment method code into a label. The kind handed to `usePayments` picks what the server is
 * asked for and is returned beside the state of the load, so both travel together as `Payments`.
 */
import type { PaymentKind, PaymentRow } from '../../../../../contract/importViews.ts';
import { apiClient } from '../../../api/client.ts';
import { usePagedLoad } from '../../../ui/index.ts';

/** What comes in from customers and what goes out to suppliers. */
export const paymentKinds: Record<
  PaymentKind,
  { one: string; many: string; none: string; partner: (payment: PaymentRow) => string | null }
> = {
  incasari: {
    one: 'încasare',
    many: 'încasări',
    none: 'Nicio încasare',
    // With `||` an empty name gives way to the id as well, not only a null one.
    partner: ({ customer_name, cust_id }) => customer_name || cust_id,
  },
  plati: {
    one: 'plată',
    many: 'plăți',
    none: 'Nicio plată',
    partner: ({ supplier_name, sup_id }) => supplier_name || sup_id,
  },
};

/** The payments of one kind, fifty at a time. */
export function usePayments(importId: string, kind: PaymentKind) {
  return { kind, ...usePagedLoad(async (page) => (await apiClient.getPlatiPage(importId, kind, page)).data) };
}

export type Payments = ReturnType<typeof usePayments>;

const methods: Record<string, string> = {
  '01': 'Numerar',
  '02': 'Compensare',
  '03': 'Fără numerar',
  '04': 'Card',
  '05': 'Altele',
  '98': 'Definit de comun acord',
  '99': 'Instrument nedefinit',
};

/**
 * A code without a label is shown as it came, '06' as '06'; null is looked up as '', finds nothing
 * and ends as ''.
 */
export function methodName({ payment_method: code }: Pick<PaymentRow, 'payment_method'>): string {
  return methods[code ?? ''] ?? code ?? '';
}
