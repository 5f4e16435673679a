/**
 * The two kinds of invoices of an audit file: their tables, and the column of the partner's code. `sums` holds what the
 * lines come to, and `entries` where they are posted; both are complete after `ensureDocumentSums`.
 */
export const invoiceTables = {
  purchase: {
    invoices: 'purchase_invoices',
    lines: 'purchase_invoice_lines',
    sums: 'purchase_invoice_sums',
    entries: 'purchase_invoice_entries',
    partner: 'supplier_id',
  },
  sales: {
    invoices: 'sales_invoices',
    lines: 'sales_invoice_lines',
    sums: 'sales_invoice_sums',
    entries: 'sales_invoice_entries',
    partner: 'customer_id',
  },
} as const;

export type InvoiceKind = keyof typeof invoiceTables;
