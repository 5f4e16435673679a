import type { Months } from '../../../contract/declaredMonths.ts';
import { prefixCondition } from './accountCodes.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';
import { slices } from './slices.ts';

/** What a partner's invoice lines of one part come to. */
export interface InvoicedSum {
  /** As the import names him; "" for invoices without a partner. */
  partner: string;
  part: string;
  invoices: Set<number>;
  base: number;
  vat: number;
}

const isOn = (...accounts: string[]) => prefixCondition("COALESCE(line.account_id, '')", accounts);

/**
 * Some programs write the VAT as a line of its own, whose amount is no base. What stands on stocks, assets,
 * expenses or revenues is sold, although its text may speak of VAT.
 */
export const isVatLine = `(${isOn('4426', '4427', '4428')}
  OR (NOT ${isOn('2', '3', '6', '7')} AND UPPER(COALESCE(line.description, '')) LIKE '%TVA%'))`;

/**
 * Credit notes of sales count against sales, whether their lines are marked "D" or stand below zero; on
 * purchases the mark says nothing.
 */
export function signedAmount(kind: InvoiceKind, column: 'amount' | 'tax_amount'): string {
  if (kind === 'purchase') return `line.${column}`;
  return `CASE WHEN line.debit_credit_indicator = 'D' THEN -ABS(line.${column}) ELSE line.${column} END`;
}

/**
 * Sums the lines partner by partner; `partOf` tells parts by the tax code and leaves out what has none. With months
 * only their invoices count.
 */
export async function invoicedByPartner(
  importId: number,
  kind: InvoiceKind,
  partOf: (taxCode: string) => string | null,
  months?: Months | null,
): Promise<InvoicedSum[]> {
  const { invoices, lines, partner } = invoiceTables[kind];
  const sums = new Map<string, InvoicedSum>();
  const parts = new Map<string, string | null>();
  for await (const rows of slices<InvoiceSum>(importId, {
    select: `line.invoice_id AS invoice, COALESCE(invoice.${partner}, '') AS partner,
      COALESCE(line.tax_code, '') AS code,
      SUM(CASE WHEN ${isVatLine} THEN 0 ELSE ${signedAmount(kind, 'amount')} END) AS base,
      SUM(${signedAmount(kind, 'tax_amount')}) AS vat`,
    from: lines,
    join: `LEFT JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    ...(months && ofMonths('invoice', months)),
    groupBy: `line.invoice_id, invoice.${partner}, line.tax_code`,
  })) {
    for (const { invoice, partner, code, base, vat } of rows) {
      let part = parts.get(code);
      if (part === undefined) parts.set(code, (part = partOf(code)));
      if (part === null) continue;
      const key = `${part}\0${partner}`;
      let sum = sums.get(key);
      if (!sum) sums.set(key, (sum = { partner, part, invoices: new Set(), base: 0, vat: 0 }));
      sum.invoices.add(invoice);
      sum.base += base;
      sum.vat += vat;
    }
  }
  return [...sums.values()];
}

/**
 * For statements that join the invoices of their lines, or the transactions: what was booked in these months. The date
 * tells where the file names no period.
 */
export function ofMonths(joined: 'invoice' | 'entry', { first, last }: Months) {
  const date = `${joined}.${joined === 'invoice' ? 'invoice_date' : 'transaction_date'}`;
  const month = `CASE WHEN ${joined}.period BETWEEN 1 AND 12 AND ${joined}.period_year > 0
    THEN ${joined}.period_year * 12 + ${joined}.period
    ELSE SUBSTR(${date}, 1, 4) * 12 + SUBSTR(${date}, 6, 2) END`;
  return { where: `${month} BETWEEN ? AND ?`, parameters: [first, last] };
}

interface InvoiceSum {
  invoice: number;
  partner: string;
  code: string;
  base: number;
  vat: number;
}
