import { invoiceKinds } from '../shared.ts';
import type { InvoiceLine, JournalLine } from '../lineRules.ts';

/** What the authority calls a test; its own number is not always that of the code. */
export function testNumber(number: number) {
  return { category: 'Teste ANAF' as const, law: `SAF-T D406 – Test consistență ANAF nr. ${number}` };
}

/** How findings name a line of the journal, and one of an invoice. */
export function entryOf({ transaction_id, account_id }: JournalLine): string {
  return `Tranzacția ${transaction_id}, cont ${account_id}`;
}
export function itemOf({ kind, invoice_no, line_number }: InvoiceLine): string {
  return `Factură ${invoiceKinds[kind].words.invoice} ${invoice_no} linia ${line_number}`;
}

/** The amount of a journal line, which its findings tell and conditions compute. */
export function amountOf({ debit_amount, credit_amount }: JournalLine): number {
  return debit_amount + credit_amount;
}
export const journalAmount = '(COALESCE(debit_amount, 0) + COALESCE(credit_amount, 0))';
