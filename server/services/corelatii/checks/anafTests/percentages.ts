import { anafTestRules } from '../../rules/anafTests.ts';
import type { InvoiceLine, LineRule, Objection } from '../lineRules.ts';
import { escaped, exceeds, exceedsCondition, fixedNumber, placeholders } from '../shared.ts';
import { nearestBase, type DeclaredBases } from './declaredBases.ts';
import { isTaxed, type TaxTable } from './taxTable.ts';
import { amountOf, entryOf, itemOf, journalAmount } from './naming.ts';

/**
 * ANAF-002: a tax in the journal is its code's percentage of the line. What another tax than VAT was
 * withheld from is told by the payment alone.
 */
export function journalPercentageTest(taxTable: TaxTable, declaredBases: DeclaredBases): LineRule {
  const codes = [...declaredBases.keys()];
  const declared = codes.length > 0 ? `OR tax_code IN (${placeholders(codes)})` : '';
  return {
    rule: anafTestRules['ANAF-002'],
    journal: {
      where: `tax_amount <> 0 AND highest_percentage > 0
        AND (tax_type = '300' AND ${taxIsOff(journalAmount)} ${declared})`,
      parameters: codes,
      finding(line) {
        const tax = taxTable.lastOf(line);
        if (!isTaxed(tax)) return null;
        const bases = declaredBases.get(line.tax_code)?.get(line.account_id);
        if (!bases && line.tax_type !== '300') return null;
        const base = nearestBase(bases ?? [], line.tax_amount, tax.tax_percentage) ?? amountOf(line);
        const expected = (base * tax.tax_percentage) / 100;
        if (!exceeds(line.tax_amount - expected, 1)) return null;
        return {
          details:
            escaped`${entryOf(line)}: bază=${fixedNumber(base, 2)}${bases ? ' (TaxBase declarat)' : ''}, ` +
            escaped`procent=${tax.tax_percentage}%, TaxAmount așteptat=${fixedNumber(expected, 2)}, ` +
            escaped`TaxAmount găsit=${line.tax_amount}`,
          expected,
          found: line.tax_amount,
        };
      },
    },
    allClear: { details: 'Toate sumele de taxă corespund cu procentele din nomenclatorul fiscal' },
  };
}

/** ANAF-020 and ANAF-021: the VAT of an invoice line is its code's percentage of the line. */
export function invoicePercentageTests(taxTable: TaxTable): LineRule[] {
  const isOff: Objection<InvoiceLine> = {
    where: `tax_amount <> 0 AND highest_percentage > 0 AND ${taxIsOff('amount')}`,
    finding: (line) =>
      taxTable
        .allOf(line)
        .filter(isTaxed)
        .map(({ tax_percentage }) => ({ tax_percentage, expected: (line.amount * tax_percentage) / 100 }))
        .filter(({ expected }) => exceeds(line.tax_amount - expected, 1))
        .map(({ tax_percentage, expected }) => ({
          details:
            escaped`${itemOf(line)}: bază=${line.amount}, procent=${tax_percentage}%, ` +
            escaped`TVA așteptat=${fixedNumber(expected, 2)}, TVA găsit=${line.tax_amount}`,
          expected,
          found: line.tax_amount,
        })),
  };
  const allClear = (kind: string) => ({
    details: `Toate liniile de facturi ${kind} au TVA calculat corect conform procentului din nomenclator`,
  });
  return [
    {
      rule: anafTestRules['ANAF-020'],
      sales: isOff,
      allClear: allClear('vânzare'),
    },
    {
      rule: anafTestRules['ANAF-021'],
      purchases: isOff,
      allClear: allClear('cumpărare'),
    },
  ];
}

/** Tells in the database the lines that miss a percentage of their code; a code may be listed with several. */
function taxIsOff(amount: string): string {
  const misses = (percentage: string) => exceedsCondition(`tax_amount - ${amount} * ${percentage} / 100`, 1);
  return `(${misses('lowest_percentage')} OR ${misses('highest_percentage')})`;
}
