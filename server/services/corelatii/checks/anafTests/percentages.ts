import { fixedNumber, placeholders, plainNumber } from '../shared.ts';
import { nearestBase, type DeclaredBases } from './declaredBases.ts';
import { journalAmount, type InvoiceLine, type LineTest, type Objection } from './lines.ts';
import { isTaxed, type TaxTable } from './taxTable.ts';
import { oneLeu } from './test.ts';

/**
 * ANAF-002: a tax in the journal is its code's percentage of the line. What another tax than VAT was
 * withheld from is told by the payment alone.
 */
export function journalPercentageTest(taxTable: TaxTable, declaredBases: DeclaredBases): LineTest {
  const codes = [...declaredBases.keys()];
  const declared = codes.length > 0 ? `OR tax_code IN (${placeholders(codes)})` : '';
  return {
    code: 'ANAF-002',
    number: 2,
    title: 'TaxAmount nu corespunde cu procentul de taxă',
    allClear: 'Toate sumele de taxă corespund cu procentele din nomenclatorul fiscal',
    journal: {
      where: `tax_amount <> 0 AND highest_percentage > 0
        AND (tax_type = '300' AND ${taxIsOff(journalAmount)} ${declared})`,
      parameters: codes,
      finding(line) {
        const tax = taxTable.lastOf(line);
        if (!isTaxed(tax)) return null;
        const bases = declaredBases.get(line.tax_code)?.get(line.account_id);
        if (!bases && line.tax_type !== '300') return null;
        const base = nearestBase(bases ?? [], line.tax_amount, tax.tax_percentage) ?? line.amount;
        const expected = (base * tax.tax_percentage) / 100;
        if (Math.abs(line.tax_amount - expected) <= oneLeu) return null;
        return {
          details:
            `bază=${fixedNumber(base, 2)}${bases ? ' (TaxBase declarat)' : ''}, ` +
            `procent=${plainNumber(tax.tax_percentage)}%, ` +
            `TaxAmount așteptat=${fixedNumber(expected, 2)}, TaxAmount găsit=${plainNumber(line.tax_amount)}`,
          expected,
          found: line.tax_amount,
        };
      },
    },
  };
}

/** ANAF-020 and ANAF-021: the VAT of an invoice line is its code's percentage of the line. */
export function invoicePercentageTests(taxTable: TaxTable): LineTest[] {
  const objection: Objection<InvoiceLine> = {
    where: `tax_amount <> 0 AND highest_percentage > 0 AND ${taxIsOff('amount')}`,
    finding: (line) =>
      taxTable
        .allOf(line)
        .filter(isTaxed)
        .map(({ tax_percentage }) => ({ tax_percentage, expected: (line.amount * tax_percentage) / 100 }))
        .filter(({ expected }) => Math.abs(line.tax_amount - expected) > oneLeu)
        .map(({ tax_percentage, expected }) => ({
          details:
            `bază=${plainNumber(line.amount)}, procent=${plainNumber(tax_percentage)}%, ` +
            `TVA așteptat=${fixedNumber(expected, 2)}, TVA găsit=${plainNumber(line.tax_amount)}`,
          expected,
          found: line.tax_amount,
        })),
  };
  return [
    {
      code: 'ANAF-020',
      number: 21,
      title: 'TVA incorect pe linie factură vânzare',
      allClear: 'Toate liniile de facturi vânzare au TVA calculat corect conform procentului din nomenclator',
      sales: objection,
    },
    {
      code: 'ANAF-021',
      number: 22,
      title: 'TVA incorect pe linie factură cumpărare',
      allClear:
        'Toate liniile de facturi cumpărare au TVA calculat corect conform procentului din nomenclator',
      purchases: objection,
    },
  ];
}

/** Tells in the database the lines that miss a percentage of their code; a code may be listed with several. */
function taxIsOff(amount: string): string {
  const misses = (percentage: string) => `ABS(tax_amount - ${amount} * ${percentage} / 100) > ${oneLeu}`;
  return `(${misses('lowest_percentage')} OR ${misses('highest_percentage')})`;
}
