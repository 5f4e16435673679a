import type { InvoiceKind } from '../../books/index.ts';

/** VAT that fell due because an invoice was paid. */
export interface DueVat {
  /** Purchases or sales. */
  kind: InvoiceKind;
  /** As the import names him; "" where nothing does. */
  partner: string;
  rate: number;
  vat: number;
  /** That of the invoice, or of the journal; "" where there is none. */
  code: string;
}

export const accountsOf = {
  purchase: { due: '4426', partner: ['401', '404'], column: 'supplier_id' },
  sales: { due: '4427', partner: ['411'], column: 'customer_id' },
} as const;
