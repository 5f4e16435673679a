import { isOwedByBuyer, taxCodes } from '../../../data/taxCodes.ts';
import { invoiceSlices } from './invoiceSlices.ts';
import type { PostedInvoices } from './postedInvoices.ts';

/**
 * The VAT of purchases that the buyer owes himself, and so collects (4427) while he deducts it: by the group of the entries
 * that post them, where sales of the same day may stand too. Null where a purchase does not tell, for it has no tax code.
 */
export async function vatOwedByBuyer(
  importId: number,
  { groups }: PostedInvoices,
): Promise<ReadonlyMap<number, number | null>> {
  const found = new Map<number, number | null>();
  for await (const rows of invoiceSlices<{ invoice: number; vat: number; code: string }>(
    importId,
    'purchase',
    {
      select: 'line.invoice_id AS invoice, line.vat, line.tax_code AS code',
      where: `line.tax_code IN ('', ${owedByBuyer})`,
    },
  )) {
    for (const { invoice, vat, code } of rows) {
      const group = groups.purchase.get(invoice);
      if (group === undefined) continue;
      const known = found.get(group);
      found.set(group, code === '' || known === null ? null : (known ?? 0) + vat);
    }
  }
  return found;
}

const owedByBuyer = [...taxCodes.keys()]
  .filter(isOwedByBuyer)
  .map((code) => `'${code}'`)
  .join(', ');
