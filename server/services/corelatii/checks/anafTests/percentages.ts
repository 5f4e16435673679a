import { adjustedVatCodes, correctionCodes, otherHalf } from '../../../../data/taxCodes.ts';
import type { InvoiceLine, JournalLine, LineRule, Objection } from '../lineRules.ts';
import {
  exceeds,
  exceedsCondition,
  markup,
  percent,
  placeholders,
  prefixCondition,
  rulesOf,
  type Run,
} from '../shared.ts';
import { nearestBase, type DeclaredBases } from './declaredBases.ts';
import type { TaxTable } from './taxTable.ts';
import { amountOf, entryOf, itemOf, journalAmount, testNumber } from './naming.ts';

export const percentageTestRules = rulesOf({
  'ANAF-002': {
    finds: 'Test de consistență ANAF: suma taxei nu corespunde cu procentul ei.',
    ...testNumber(2),
    title: 'TaxAmount nu corespunde cu procentul de taxă',
    tips: [
      'Comparați cota codului de taxă al liniei cu cota de pe factură: o linie cu o cotă redusă poartă, de pildă, codul cotei standard.',
      'Verificați dacă TVA întregii facturi a fost pus pe o singură linie: <code>TaxAmount</code> trebuie împărțit pe liniile de bază.',
      'La impozitele reținute la sursă, verificați <code>TaxBase</code> de pe linia plății: taxa se calculează din baza declarată acolo.',
    ],
  },
  'ANAF-020': {
    finds: 'Test de consistență ANAF: TVA greșită pe o linie de factură de vânzare.',
    needs: 'documents',
    ...testNumber(21),
    title: 'TVA incorect pe linie factură vânzare',
    tips: [
      'Recalculați TVA pe linia facturii de vânzare: baza înmulțită cu cota codului de taxă, cu o abatere de cel mult 1 leu.',
      'Verificați codul de taxă al liniei: cota lui trebuie să fie cea de pe factură, la data facturii.',
      'Dacă linia are reducere, verificați ca baza și TVA să fie ambele după reducere.',
    ],
  },
  'ANAF-021': {
    finds: 'Test de consistență ANAF: TVA greșită pe o linie de factură de cumpărare.',
    needs: 'documents',
    ...testNumber(22),
    title: 'TVA incorect pe linie factură cumpărare',
    tips: [
      'Comparați linia cu <strong>factura furnizorului</strong>: baza înmulțită cu cota codului de taxă trebuie să dea TVA de pe linie.',
      'Verificați codul de taxă ales la înregistrare: cota lui trebuie să fie cea de pe factură.',
      'Dacă factura însăși are TVA greșit, cereți furnizorului o factură de corecție înainte de a deduce suma.',
    ],
  },
});

/** Many programs write only what is deducted of a company car's VAT. */
const halfWillDo = 'la deducerea de 50% poate fi și jumătate';

/**
 * ANAF-002: a tax in the journal is its code's percentage of the line. What another tax than VAT was
 * withheld from is told by the payment alone.
 */
export function journalPercentageTest(taxTable: TaxTable, declaredBases: DeclaredBases): LineRule {
  // There are some dozens; of a file with more than a statement can name every tax is looked at.
  const isNamed = declaredBases.size <= 1000;
  const codes = isNamed ? [...declaredBases.keys()] : [];
  const declared = isNamed ? `tax_code IN (${placeholders(codes)})` : '1 = 1';
  return {
    rule: percentageTestRules['ANAF-002'],
    journal: {
      // VAT that the company charges to itself, or may not deduct of a car, is an expense of its own, without a base.
      where: `tax_amount <> 0 AND highest_percentage > 0 AND NOT ${prefixCondition('tax_code', ['3800', otherHalf])}
        AND (tax_type = '300' AND ${taxIsOff('ABS(tax_amount)', `ABS(${journalAmount})`)} OR ${declared})`,
      parameters: codes,
      finding(line) {
        if (isVatItself(line)) return null;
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
            markup`${entryOf(line)}: bază=${base}${bases ? ' (TaxBase declarat)' : ''}, ` +
            markup`procent=${percent(percentage)}, TaxAmount așteptat=${expected}, ` +
            markup`TaxAmount găsit=${line.tax_amount}`,
          expected,
          found: line.tax_amount,
        };
      },
    },
    allClear: {
      details:
        'TVA de pe liniile de jurnal și impozitele cu baza declarată la plată corespund cu procentele din nomenclatorul ' +
        `fiscal (cu o abatere de cel mult 1 leu; ${halfWillDo})`,
    },
  };
}

/** What is adjusted of the VAT that was deducted, and a correction of VAT alone, have no base either. */
function isVatItself(line: JournalLine): boolean {
  const isWhole = Math.abs(line.tax_amount) === Math.abs(amountOf(line));
  return adjustedVatCodes.includes(line.tax_code) || (isWhole && correctionCodes.includes(line.tax_code));
}

/** ANAF-020 and ANAF-021: the VAT of an invoice line is its code's percentage of the line. */
export async function invoicePercentageTests({ books }: Run, taxTable: TaxTable): Promise<LineRule[]> {
  const isOff: Objection<InvoiceLine> = {
    // A line that is VAT itself is no base.
    where: `tax_amount <> 0 AND highest_percentage > 0 AND ${taxIsOff('tax_amount', 'amount')}
      AND NOT ${prefixCondition("COALESCE(line.account_id, '')", ['4426', '4427', '4428'])}
      AND NOT ${prefixCondition('tax_code', [otherHalf])}`,
    finding(line) {
      const nearest = nearestTax(taxTable.ratesOf(line), line.tax_amount, () => line.amount);
      if (!nearest || !exceeds(nearest.difference, 1)) return null;
      const { percentage, expected } = nearest;
      return {
        details:
          markup`${itemOf(line)}: bază=${line.amount}, procent=${percent(percentage)}, ` +
          markup`TVA așteptat=${expected}, TVA găsit=${line.tax_amount}`,
        expected,
        found: line.tax_amount,
      };
    },
  };
  const outcome = (kind: string, lackVat: boolean) => ({
    findings: lackVat && {
      title: `Facturile de ${kind} nu arată TVA`,
      details:
        `<code>TaxAmount</code> este 0 pe toate liniile facturilor de ${kind}, și pe cele cu cotă de TVA, deci nu se ` +
        'poate spune dacă TVA-ul lor este corect. Exportați fișierul din nou, cu valoarea taxei pe fiecare linie.',
      status: 'avertisment' as const,
    },
    allClear: {
      details:
        `Liniile de facturi ${kind} care au TVA îl au conform procentului din nomenclator ` +
        `(cu o abatere de cel mult 1 leu${kind === 'cumpărare' ? `; ${halfWillDo}` : ''})`,
    },
  });
  return [
    {
      rule: percentageTestRules['ANAF-020'],
      sales: isOff,
      ...outcome('vânzare', await books.sales.lackVat()),
    },
    {
      rule: percentageTestRules['ANAF-021'],
      purchases: isOff,
      ...outcome('cumpărare', await books.purchases.lackVat()),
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
