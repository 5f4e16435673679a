import { dated } from '../shared.ts';
import type { InvoiceLine, JournalLine } from '../lineRules.ts';

/** The parts of the file that its rules speak of. */
export const sections = {
  journal: 'D.406 ANAF - Structura GeneralLedgerEntries',
  purchase: 'D.406 ANAF - Structura PurchaseInvoices',
  sales: 'D.406 ANAF - Structura SalesInvoices',
};

/** How findings name a journal line: "1001/05.03.2025". */
export function entryOf({ transaction_id, date }: JournalLine): string {
  return dated(transaction_id, date);
}

/** How they name an invoice: "F-12/05.03.2025". */
export function invoiceOf({ invoice_no, invoice_date }: InvoiceLine): string {
  return dated(invoice_no, invoice_date);
}

/** The fields that tell one invoice from another. */
export const nameOfInvoice = ['invoice_no', 'invoice_date', 'partner'] as const;

/** Some programs number no lines. */
export function numberOf({ line_number }: InvoiceLine): string {
  return line_number === 0 ? '-' : String(line_number);
}
