import type { InvoiceLine, JournalLine } from '../lineRules.ts';

/** How findings name a journal line: "1001/2025-03-05". */
export function entryOf({ transaction_id, date }: JournalLine): string {
  return `${transaction_id}/${date}`;
}

/** How they name an invoice: "F-12/2025-03-05". */
export function invoiceOf({ invoice_no, invoice_date }: InvoiceLine): string {
  return `${invoice_no}/${invoice_date}`;
}

/** The fields that tell one invoice from another. */
export const nameOfInvoice = ['invoice_no', 'invoice_date', 'partner'] as const;

/** Some programs number no lines. */
export function numberOf({ line_number }: InvoiceLine): string {
  return line_number === 0 ? '-' : String(line_number);
}
