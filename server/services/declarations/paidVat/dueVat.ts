/** VAT that fell due because an invoice was paid. */
export interface DueVat {
  /** Who charged it, or was charged, as the import names him; "" where nothing tells. */
  partner: string;
  rate: number;
  vat: number;
}

export const accountsOf = {
  purchase: { due: '4426', partner: ['401', '403', '404', '405'], column: 'supplier_id' },
  sales: { due: '4427', partner: ['411', '413'], column: 'customer_id' },
} as const;
