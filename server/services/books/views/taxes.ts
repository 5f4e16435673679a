import type { TaxBreakdown, TaxBreakdownRow } from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { taxCodes } from '../../../data/taxCodes.ts';
import { round2 } from '../../../utils/money.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';

/** Base and VAT of the invoice lines per tax type and code; reversals add to the sums. */
export async function taxBreakdown(importId: number): Promise<TaxBreakdown> {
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

async function breakdownOf(
  importId: number,
  kind: InvoiceKind,
  ofFile: Map<string, FileTax>,
): Promise<TaxBreakdownRow[]> {
  const sums = await getDatabase().all<{
    tax_type: string | null;
    tax_code: string;
    base: number;
    tax: number;
  }>(
    `SELECT tax_type, tax_code, SUM(ABS(amount)) AS base, SUM(ABS(tax_amount)) AS tax
     FROM ${invoiceTables[kind].lines} WHERE import_id = ? AND tax_code <> '' GROUP BY tax_type, tax_code
     ORDER BY tax_code, tax_type`,
    [importId],
  );
  return sums
    .filter(({ base, tax }) => base !== 0 || tax !== 0)
    .sort((a, b) => (Number(a.tax_code) || 0) - (Number(b.tax_code) || 0))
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
