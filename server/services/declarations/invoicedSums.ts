import type { Months } from '../../../contract/declaredMonths.ts';
import { invoiceTables, type Books, type InvoiceKind } from '../books/index.ts';
import { withRates, type CodedSum } from './uncodedVat.ts';

/** What a partner's invoices come to in one part. */
export interface InvoicedSum {
  /** As the import names him; "" for invoices without a partner. */
  partner: string;
  part: string;
  invoices: Set<number>;
  base: number;
  vat: number;
}

/** What an invoice has on an account under a tax code. */
export interface InvoicedLine {
  partner: string;
  account: string;
  code: string;
  /** Of the invoice, "YYYY-MM-DD"; "" where it has none. */
  day: string;
}

const names = ['invoice', 'partner', 'account', 'code', 'day', 'base', 'vat'] as const;

/**
 * Sums the invoices partner by partner, in parts that `partOf` tells apart; what has none stays out. With months only
 * their invoices count.
 */
export async function invoicedSums(
  books: Books,
  kind: InvoiceKind,
  partOf: (line: InvoicedLine) => string | null,
  months?: Months | null,
): Promise<InvoicedSum[]> {
  const sums = new Map<string, InvoicedSum>();
  const rated = await withRates(books, kind);
  // As columns: a large import has hundreds of thousands.
  for await (const rows of books[kind === 'sales' ? 'sales' : 'purchases'].columnSlices<
    InvoicedLine & CodedSum
  >(names, {
    select: `line.invoice_id AS invoice, COALESCE(invoice.${invoiceTables[kind].partner}, '') AS partner,
      line.account_id AS account, line.tax_code AS code, COALESCE(invoice.invoice_date, '') AS day, line.base, line.vat`,
    months,
  })) {
    for (const [row, invoice] of rows.invoice.entries()) {
      const [partner = '', account = '', day = ''] = [rows.partner[row], rows.account[row], rows.day[row]];
      const whole = {
        invoice,
        code: rows.code[row] ?? '',
        base: rows.base[row] ?? 0,
        vat: rows.vat[row] ?? 0,
      };
      for (const { code, base, vat } of rated(whole)) {
        const part = partOf({ partner, account, code, day });
        if (part === null) continue;
        const key = `${part}\0${partner}`;
        let sum = sums.get(key);
        if (!sum) sums.set(key, (sum = { partner, part, invoices: new Set(), base: 0, vat: 0 }));
        sum.invoices.add(invoice);
        sum.base += base;
        sum.vat += vat;
      }
    }
  }
  return [...sums.values()];
}
