interface VatCode {
  code: string;
  kind: 'purchase' | 'sales';
  rate: number;
}

/** The tax codes of ordinary taxable purchases and sales in the audit file. */
export const ordinaryVatCodes: readonly VatCode[] = [
  { code: '301104', kind: 'purchase', rate: 21 },
  { code: '301105', kind: 'purchase', rate: 11 },
  { code: '301101', kind: 'purchase', rate: 19 },
  { code: '301102', kind: 'purchase', rate: 9 },
  { code: '301103', kind: 'purchase', rate: 5 },
  { code: '310344', kind: 'sales', rate: 21 },
  { code: '310351', kind: 'sales', rate: 11 },
  { code: '310309', kind: 'sales', rate: 19 },
  { code: '310310', kind: 'sales', rate: 9 },
  { code: '310311', kind: 'sales', rate: 5 },
];
