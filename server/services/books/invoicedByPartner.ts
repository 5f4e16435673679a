import type { Months } from '../../../contract/declaredMonths.ts';
import { invoiceColumns } from './invoiceSlices.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';

/** What a partner's invoices come to in one part. */
export interface InvoicedSum {
  /** As the import names him; "" for invoices without a partner. */
  partner: string;
  part: string;
  invoices: Set<number>;
  base: number;
  vat: number;
}

interface InvoiceSum extends Omit<InvoicedSum, 'part' | 'invoices'> {
  invoice: number;
  code: string;
}

const names = ['invoice', 'partner', 'code', 'base', 'vat'] as const;

/**
 * Sums the invoices partner by partner; `partOf` tells parts by the tax code and leaves out what has none. With months
 * only their invoices count.
 */
export async function invoicedByPartner(
  importId: number,
  kind: InvoiceKind,
  partOf: (taxCode: string) => string | null,
  months?: Months | null,
): Promise<InvoicedSum[]> {
  const sums = new Map<string, InvoicedSum>();
  const parts = new Map<string, string | null>();
  // As columns: a large import has hundreds of thousands.
  for await (const rows of invoiceColumns<InvoiceSum>(importId, kind, names, {
    select: `line.invoice_id AS invoice, COALESCE(invoice.${invoiceTables[kind].partner}, '') AS partner,
      line.tax_code AS code, line.base, line.vat`,
    months,
  })) {
    for (const [row, code] of rows.code.entries()) {
      let part = parts.get(code);
      if (part === undefined) parts.set(code, (part = partOf(code)));
      if (part === null) continue;
      const partner = rows.partner[row] ?? '';
      const key = `${part}\0${partner}`;
      let sum = sums.get(key);
      if (!sum) sums.set(key, (sum = { partner, part, invoices: new Set(), base: 0, vat: 0 }));
      sum.invoices.add(rows.invoice[row] ?? 0);
      sum.base += rows.base[row] ?? 0;
      sum.vat += rows.vat[row] ?? 0;
    }
  }
  return [...sums.values()];
}
