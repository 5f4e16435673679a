import { anafTestRules } from '../../rules/anafTests.ts';
import type { JournalLine, LineRule, Objection } from '../lineRules.ts';
import { escaped, prefixCondition, type Rule } from '../shared.ts';
import type { DeclaredBases } from './declaredBases.ts';
import { journalPercentageTest } from './percentages.ts';
import { isTaxed, type TaxTable } from './taxTable.ts';
import { entryOf } from './naming.ts';

/** ANAF-001 to ANAF-011: the tax fields of a journal line fit each other, its account and the tax table. */
export function journalTaxTests(taxTable: TaxTable, declaredBases: DeclaredBases): LineRule[] {
  return [
    taxHasCode(anafTestRules['ANAF-001'], '300', ' (ar trebui completat cu un cod de taxă valid)'),
    journalPercentageTest(taxTable, declaredBases),
    taxHasCode(anafTestRules['ANAF-003'], '000'),
    taxStatedOnce(anafTestRules['ANAF-004'], '4426', 'deductibilă'),
    taxStatedOnce(anafTestRules['ANAF-005'], '4427', 'colectată'),
    taxStatedOnce(anafTestRules['ANAF-006'], '4428', 'neexigibilă'),
    codeIsListed,
    {
      rule: anafTestRules['ANAF-008'],
      journal: noTaxAtZero(taxTable, ['301', '302', '303', '305', '307'], 'scutit/neimpozabil'),
      allClear: { details: 'Nicio operațiune scutită/neimpozabilă nu are TaxAmount≠0' },
    },
    reverseChargeHasTax(taxTable),
    {
      rule: anafTestRules['ANAF-010'],
      journal: noTaxAtZero(taxTable, ['304', '305'], 'achiziție scutită'),
      allClear: { details: 'Nicio achiziție scutită/neimpozabilă nu are TaxAmount≠0' },
    },
    selfChargeHasTax,
  ];
}

const withTax = 'tax_amount <> 0';
const withoutTax = 'COALESCE(tax_amount, 0) = 0';

function taxHasCode(rule: Rule, type: string, advice = ''): LineRule {
  return {
    rule,
    journal: {
      where: `${withTax} AND tax_type = '${type}' AND tax_code = '000000'`,
      finding: (line) => ({
        details: escaped`${entryOf(line)}: TaxType=${type}, TaxAmount=${line.tax_amount} dar TaxCode=000000${advice}`,
        found: line.tax_amount,
      }),
    },
    allClear: { details: `Nu s-au găsit înregistrări cu TaxType=${type}, TaxAmount≠0 și TaxCode=000000` },
  };
}

/** A tax is stated on the line that it is owed for, and not again on the account of VAT. */
function taxStatedOnce(rule: Rule, account: string, kind: string): LineRule {
  return {
    rule,
    journal: {
      where: `${withTax} AND ${prefixCondition('account_id', [account])}`,
      finding: (line) => ({
        details:
          escaped`${entryOf(line)}: TaxAmount=${line.tax_amount} pe linia contului de TVA ${kind} — ` +
          'taxa se declară pe linia de bază, aici se dublează',
        expected: 0,
        found: line.tax_amount,
      }),
    },
    allClear: {
      details:
        `Nicio linie pe cont ${account} nu are TaxAmount în TaxInformation ` +
        '(corect — taxa se declară pe liniile de bază)',
    },
  };
}

const codeIsListed: LineRule = {
  rule: anafTestRules['ANAF-007'],
  journal: {
    where: `tax_type IN ('301', '302', '303', '304', '305', '307', '344', '390')
      AND tax_code NOT IN ('', '000000') AND listed_code IS NULL`,
    finding: (line) => ({
      details:
        escaped`${entryOf(line)}: TaxType=${line.tax_type}, TaxCode=${line.tax_code} ` +
        'nu există în nomenclatorul fiscal (tax_table)',
    }),
  },
  allClear: { details: 'Toate codurile de taxă (TaxCode) sunt conforme cu nomenclatorul SAF-T' },
};

function noTaxAtZero(taxTable: TaxTable, types: string[], kind: string): Objection<JournalLine> {
  return {
    where: `${withTax} AND tax_type IN ('${types.join("', '")}') AND lowest_percentage = 0`,
    finding(line) {
      const tax = taxTable.lastOf(line);
      if (tax?.tax_percentage !== 0) return null;
      return {
        details:
          escaped`${entryOf(line)}: TaxCode=${line.tax_code} (${tax.tax_code_description || kind}), ` +
          escaped`procent=0% dar TaxAmount=${line.tax_amount} (ar trebui 0)`,
        expected: 0,
        found: line.tax_amount,
      };
    },
  };
}

/** Whoever buys under reverse charge works out the VAT himself. */
function reverseChargeHasTax(taxTable: TaxTable): LineRule {
  return {
    rule: anafTestRules['ANAF-009'],
    journal: {
      where: `${withoutTax} AND tax_type IN ('304', '305') AND highest_percentage > 0
        AND NOT ${prefixCondition('account_id', ['4426', '4427'])}`,
      finding(line) {
        const tax = taxTable.lastOf(line);
        if (!isTaxed(tax)) return null;
        return {
          details:
            escaped`${entryOf(line)}: TaxCode=${line.tax_code} (${tax.tax_code_description || 'taxare inversă'}), ` +
            escaped`procent=${tax.tax_percentage}% dar TaxAmount=0 (trebuie completat)`,
          found: 0,
        };
      },
    },
    allClear: { details: 'Toate achizițiile cu taxare inversă au TaxAmount completat pe contul de bază' },
  };
}

/** Goods that are missing or used otherwise are charged to the company itself. */
const selfChargeHasTax: LineRule = {
  rule: anafTestRules['ANAF-011'],
  journal: {
    where: `${withoutTax} AND tax_code IN ('380001', '380002', '380003', '380004', '380005')
      AND NOT ${prefixCondition('account_id', ['4426', '4427', '4428'])}`,
    finding: (line) => ({
      details: escaped`${entryOf(line)}: TaxCode=${line.tax_code} (autocolectare) dar TaxAmount=0 (trebuie completat)`,
      found: 0,
    }),
  },
  allClear: { details: 'Toate notele contabile de autocolectare au TaxAmount completat' },
};
