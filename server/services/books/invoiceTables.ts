/** The two kinds of invoices of an audit file: their tables, and the column of the partner's code. */
export const invoiceTables = {
  purchase: { invoices: 'purchase_invoices', lines: 'purchase_invoice_lines', partner: 'supplier_id' },
  sales: { invoices: 'sales_invoices', lines: 'sales_invoice_lines', partner: 'customer_id' },
} as const;

export type InvoiceKind = keyof typeof invoiceTables;
