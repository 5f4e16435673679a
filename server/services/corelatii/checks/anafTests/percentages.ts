import { anafTestRules } from '../../rules/anafTests.ts';
import type { InvoiceLine, LineRule, Objection } from '../lineRules.ts';
import { escaped, exceeds, exceedsCondition, fixedNumber, placeholders } from '../shared.ts';
import { nearestBase, type DeclaredBases } from './declaredBases.ts';
import type { TaxTable } from './taxTable.ts';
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
        AND (tax_type = '300' AND ${taxIsOff('ABS(tax_amount)', `ABS(${journalAmount})`)} ${declared})`,
      parameters: codes,
      finding(line) {
        const bases = declaredBases.get(line.tax_code)?.get(line.account_id);
        if (!bases && line.tax_type !== '300') return null;
        // A credit note may stand on the other side, with the minus on its tax alone.
        const tax = Math.abs(line.tax_amount);
        const nearest = nearestTax(taxTable.ratesOf(line), tax, (percentage) =>
          Math.abs(nearestBase(bases ?? [], tax, percentage) ?? amountOf(line)),
        );
        if (!nearest || !exceeds(nearest.difference, 1)) return null;
        const { base, percentage, expected } = nearest;
        return {
          details:
            escaped`${entryOf(line)}: bază=${fixedNumber(base, 2)}${bases ? ' (TaxBase declarat)' : ''}, ` +
            escaped`procent=${percentage}%, TaxAmount așteptat=${fixedNumber(expected, 2)}, ` +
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
    where: `tax_amount <> 0 AND highest_percentage > 0 AND ${taxIsOff('tax_amount', 'amount')}`,
    finding(line) {
      const nearest = nearestTax(taxTable.ratesOf(line), line.tax_amount, () => line.amount);
      if (!nearest || !exceeds(nearest.difference, 1)) return null;
      const { percentage, expected } = nearest;
      return {
        details:
          escaped`${itemOf(line)}: bază=${line.amount}, procent=${percentage}%, ` +
          escaped`TVA așteptat=${fixedNumber(expected, 2)}, TVA găsit=${line.tax_amount}`,
        expected,
        found: line.tax_amount,
      };
    },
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

/** Since a rate changed, many files list a code with the old and the new one: what fits either is right. */
function nearestTax(rates: number[], tax: number, baseAt: (percentage: number) => number) {
  const taxes = rates.map((percentage) => {
    const base = baseAt(percentage);
    const expected = (base * percentage) / 100;
    return { percentage, base, expected, difference: Math.abs(tax - expected) };
  });
  return taxes.sort((a, b) => a.difference - b.difference)[0];
}

/** Tells in the database the lines that miss one of the percentages of their code. */
function taxIsOff(tax: string, amount: string): string {
  const misses = (percentage: string) => exceedsCondition(`${tax} - ${amount} * ${percentage} / 100`, 1);
  return `(${misses('lowest_percentage')} OR ${misses('highest_percentage')})`;
}
