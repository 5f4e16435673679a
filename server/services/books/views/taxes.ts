/*
 * Sums the base and tax of an import's invoices per tax type and code, once for purchases and once
 * for sales. The import's own tax table is read first into a map by code, which both breakdowns
 * share to fill in what the lines or the built-in list of codes leave open. The sums themselves
 * come from the invoice lines slice by slice and are added up in memory.
 */
import type { TaxBreakdown, TaxBreakdownRow } from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { taxCodes } from '../../../data/taxCodes.ts';
import { round2 } from '../../../utils/money.ts';
import { leadingWholeNumber } from '../../../utils/numbers.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { invoiceSlices } from '../documents/invoiceSlices.ts';
import type { InvoiceKind } from '../documents/invoiceTables.ts';

/** Base and VAT of the invoices per tax type and code; what is taken back is taken off. */
export async function taxBreakdown(importId: number): Promise<TaxBreakdown> {
  // A code listed more than once gives one row; each MAX picks on its own, so description and
  // percentage may stem from different rows.
  const taxes = await getDatabase().all<FileTax>(
    `SELECT tax_code, MAX(NULLIF(tax_code_description, '')) AS description, MAX(tax_type) AS type,
       MAX(tax_percentage) AS percentage
     FROM tax_table WHERE import_id = ? GROUP BY tax_code`,
    [importId],
  );
  const ofFile = new Map(taxes.map((tax) => [tax.tax_code, tax]));
  return {
    cumparari: await breakdownOf(importId, 'purchase', ofFile),
    vanzari: await breakdownOf(importId, 'sales', ofFile),
  };
}

interface FileTax {
  tax_code: string;
  description: string | null;
  type: string | null;
  percentage: number | null;
}

interface TaxSum {
  tax_type: string;
  tax_code: string;
  base: number;
  tax: number;
}

async function breakdownOf(
  importId: number,
  kind: InvoiceKind,
  ofFile: Map<string, FileTax>,
): Promise<TaxBreakdownRow[]> {
  // Each slice is grouped by itself, so the same type and code can come back in several slices and
  // must be added up here.
  const sums = new Map<string, TaxSum>();
  for await (const rows of invoiceSlices<TaxSum>(importId, kind, {
    select: `line.tax_type, line.tax_code, SUM(line.base) AS base, SUM(line.vat + line.other_tax) AS tax`,
    where: "line.tax_code <> ''",
    groupBy: 'line.tax_type, line.tax_code',
  })) {
    for (const row of rows) {
      // The NUL between the parts keeps code "1" with type "23" apart from code "12" with type
      // "3".
      const key = `${row.tax_code}\0${row.tax_type}`;
      const known = sums.get(key);
      if (known) {
        known.base += row.base;
        known.tax += row.tax;
      } else sums.set(key, row);
    }
  }
  // The first sort orders by code and type as text. The last one orders by the number a code
  // starts with and, being stable, leaves ties in that text order. Amounts are rounded only after
  // adding up; a group goes only if base and tax both round to 0.
  return [...sums]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([, sum]) => sum)
    .filter(({ base, tax }) => round2(base) !== 0 || round2(tax) !== 0)
    .sort((a, b) => (leadingWholeNumber(a.tax_code) ?? 0) - (leadingWholeNumber(b.tax_code) ?? 0))
    .map(({ tax_type, tax_code, base, tax }) => {
      const known = ofFile.get(tax_code);
      const ownDescription = known?.description ? decodeXmlReferences(known.description) : null;
      return {
        taxType: tax_type || known?.type || null,
        taxCode: tax_code,
        descriere: taxCodes.get(tax_code)?.name ?? ownDescription,
        baza: round2(base),
        tva: round2(tax),
        cota: known?.percentage ?? null,
      };
    });
}
