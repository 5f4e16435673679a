import { earliestDates, invoiceKinds, shown } from '../shared.ts';
import type { Run } from './rule.ts';

/** What the rules know of the lines of the journal and of the invoices, and where it is read. */
export interface Source<Line> {
  select: string;
  from: string;
  join?: string;
  /** Lines as a finding names them: with what stands in other tables, and texts as a reader should see them. */
  complete: (run: Run, lines: Line[]) => Promise<Line[]>;
}

/** What names a journal line: enough for rules that may object to nearly all of them. */
export interface Posting {
  transaction_id: string;
  /** The earliest under the transaction's id; known to findings only. */
  date: string;
  supplier_id: string;
  description: string;
}

export const postings: Source<Posting> = {
  select: 'transaction_id, supplier_id, description',
  from: 'transaction_lines',
  async complete({ db, importId, results }, lines) {
    const dates = await earliestDates(db, importId, results);
    return lines.map((line) => ({
      transaction_id: shown(line.transaction_id),
      date: dates.get(line.transaction_id) ?? '',
      supplier_id: shown(line.supplier_id),
      description: shown(line.description),
    }));
  },
};

export interface JournalLine extends Omit<Posting, 'supplier_id'> {
  account_id: string;
  debit_amount: number;
  credit_amount: number;
  currency_code: string;
  currency_amount: number;
  exchange_rate: number;
  tax_type: string;
  tax_code: string;
  tax_amount: number;
}

export const journal: Source<JournalLine> = {
  select: `transaction_id, account_id, description, debit_amount, credit_amount, currency_code,
    currency_amount, exchange_rate, tax_type, tax_code, tax_amount`,
  from: 'transaction_lines',
  async complete({ db, importId, results }, lines) {
    const dates = await earliestDates(db, importId, results);
    return lines.map((line) => ({
      ...line,
      transaction_id: shown(line.transaction_id),
      date: dates.get(line.transaction_id) ?? '',
      account_id: shown(line.account_id),
      description: shown(line.description),
    }));
  },
};

export interface InvoiceLine {
  kind: 'purchase' | 'sales';
  invoice_no: string;
  invoice_date: string;
  partner_id: string;
  /** The name of the supplier or customer, "" where he has none; known to findings only. */
  partner: string;
  line_number: number;
  account_id: string;
  description: string;
  quantity: number;
  unit_price: number;
  amount: number;
  currency_code: string;
  currency_amount: number;
  exchange_rate: number;
  tax_code: string;
}

export const purchases = invoices('purchase');
export const sales = invoices('sales');

function invoices(kind: 'purchase' | 'sales'): Source<InvoiceLine> {
  const { lines: from, ofLine: join, partner, partnerNames } = invoiceKinds[kind];
  return {
    select: `invoice.invoice_no, invoice.invoice_date, invoice.${partner} AS partner_id, line.line_number,
      line.account_id, line.description, line.quantity, line.unit_price, line.amount, line.currency_code,
      line.currency_amount, line.exchange_rate, line.tax_code`,
    from,
    join,
    async complete({ db, importId, results }, lines) {
      const names = await partnerNames(db, importId, results);
      return lines.map((line) => ({
        ...line,
        kind,
        invoice_no: shown(line.invoice_no),
        partner: shown(names.get(line.partner_id) ?? ''),
        account_id: shown(line.account_id),
        description: shown(line.description),
      }));
    },
  };
}

/** The words that speak of an invoice and its partner. */
export const words = {
  purchase: {
    invoice: 'cumpărare',
    partner: 'furnizor',
    Partner: 'Furnizor',
    law: 'D.406 ANAF - Structura PurchaseInvoices',
  },
  sales: {
    invoice: 'vânzare',
    partner: 'client',
    Partner: 'Client',
    law: 'D.406 ANAF - Structura SalesInvoices',
  },
} as const;

export const journalLaw = 'D.406 ANAF - Structura GeneralLedgerEntries';

/** "1001/2025-03-05": how a finding names a journal line. */
export function entryOf({ transaction_id, date }: { transaction_id: string; date: string }): string {
  return `${transaction_id}/${date}`;
}

/** The fields by which a finding names an invoice. */
export const nameOfInvoice = ['invoice_no', 'invoice_date', 'partner'] as const;

/** Some programs number no lines. */
export function numberOf({ line_number }: InvoiceLine): string {
  return line_number === 0 ? '-' : String(line_number);
}
