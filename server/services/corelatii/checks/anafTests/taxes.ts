import { plainNumber, prefixCondition, shownInHtml } from '../shared.ts';
import type { DeclaredBases } from './declaredBases.ts';
import type { LineTest } from './lines.ts';
import { journalPercentageTest } from './percentages.ts';
import { isTaxed, type TaxTable } from './taxTable.ts';
import type { Test } from './test.ts';

/** ANAF-001 to ANAF-011: the tax fields of a journal line fit each other, its account and the tax table. */
export function journalTaxTests(taxTable: TaxTable, declaredBases: DeclaredBases): LineTest[] {
  return [
    taxHasCode({
      code: 'ANAF-001',
      number: 1,
      type: '300',
      advice: ' (ar trebui completat cu un cod de taxă valid)',
    }),
    journalPercentageTest(taxTable, declaredBases),
    taxHasCode({ code: 'ANAF-003', number: 3, type: '000', advice: '' }),
    taxStatedOnce({ code: 'ANAF-004', number: 4, account: '4426', kind: 'deductibilă' }),
    taxStatedOnce({ code: 'ANAF-005', number: 5, account: '4427', kind: 'colectată' }),
    taxStatedOnce({ code: 'ANAF-006', number: 6, account: '4428', kind: 'neexigibilă' }),
    codeIsListed,
    noTaxAtZero(taxTable, {
      code: 'ANAF-008',
      number: 8,
      title: 'Operațiune scutită/neimpozabilă cu TaxAmount≠0',
      allClear: 'Nicio operațiune scutită/neimpozabilă nu are TaxAmount≠0',
      types: ['301', '302', '303', '305', '307'],
      kind: 'scutit/neimpozabil',
    }),
    reverseChargeHasTax(taxTable),
    noTaxAtZero(taxTable, {
      code: 'ANAF-010',
      number: 10,
      title: 'Achiziție scutită/neimpozabilă cu TaxAmount≠0',
      allClear: 'Nicio achiziție scutită/neimpozabilă nu are TaxAmount≠0',
      types: ['304', '305'],
      kind: 'achiziție scutită',
    }),
    selfChargeHasTax,
  ];
}

type Numbered<T> = Pick<Test, 'code' | 'number'> & T;

const withTax = 'tax_amount <> 0';
const withoutTax = 'COALESCE(tax_amount, 0) = 0';

function taxHasCode({ code, number, type, advice }: Numbered<{ type: string; advice: string }>): LineTest {
  return {
    code,
    number,
    title: `TaxType ${type} cu TaxAmount≠0 dar TaxCode=000000`,
    allClear: `Nu s-au găsit înregistrări cu TaxType=${type}, TaxAmount≠0 și TaxCode=000000`,
    journal: {
      where: `${withTax} AND tax_type = '${type}' AND tax_code = '000000'`,
      finding: ({ tax_amount }) => ({
        details: `TaxType=${type}, TaxAmount=${plainNumber(tax_amount)} dar TaxCode=000000${advice}`,
        found: tax_amount,
      }),
    },
  };
}

/** A tax is stated on the line that it is owed for, and not again on the account of VAT. */
function taxStatedOnce(test: Numbered<{ account: string; kind: string }>): LineTest {
  const { code, number, account, kind } = test;
  return {
    code,
    number,
    title: `Cont ${account} (TVA ${kind}) cu TaxAmount completat`,
    allClear:
      `Nicio linie pe cont ${account} nu are TaxAmount în TaxInformation ` +
      '(corect — taxa se declară pe liniile de bază)',
    journal: {
      where: `${withTax} AND ${prefixCondition('account_id', [account])}`,
      finding: ({ tax_amount }) => ({
        details:
          `TaxAmount=${plainNumber(tax_amount)} pe linia contului de TVA ${kind} — ` +
          'taxa se declară pe linia de bază, aici se dublează',
        expected: 0,
        found: tax_amount,
      }),
    },
  };
}

const codeIsListed: LineTest = {
  code: 'ANAF-007',
  number: 7,
  title: 'TaxCode invalid pentru TaxType din nomenclatorul SAF-T',
  allClear: 'Toate codurile de taxă (TaxCode) sunt conforme cu nomenclatorul SAF-T',
  journal: {
    where: `tax_type IN ('301', '302', '303', '304', '305', '307', '344', '390')
      AND tax_code NOT IN ('', '000000') AND listed_code IS NULL`,
    finding: ({ tax_type, tax_code }) => ({
      details:
        `TaxType=${tax_type}, TaxCode=${shownInHtml(tax_code)} ` +
        'nu există în nomenclatorul fiscal (tax_table)',
    }),
  },
};

function noTaxAtZero(taxTable: TaxTable, rule: Test & { types: string[]; kind: string }): LineTest {
  const { types, kind, ...test } = rule;
  return {
    ...test,
    journal: {
      where: `${withTax} AND tax_type IN ('${types.join("', '")}') AND lowest_percentage = 0`,
      finding(line) {
        const tax = taxTable.lastOf(line);
        if (tax?.tax_percentage !== 0) return null;
        return {
          details:
            `TaxCode=${shownInHtml(line.tax_code)} (${shownInHtml(tax.tax_code_description) || kind}), ` +
            `procent=0% dar TaxAmount=${plainNumber(line.tax_amount)} (ar trebui 0)`,
          expected: 0,
          found: line.tax_amount,
        };
      },
    },
  };
}

/** Whoever buys under reverse charge works out the VAT himself. */
function reverseChargeHasTax(taxTable: TaxTable): LineTest {
  return {
    code: 'ANAF-009',
    number: 9,
    title: 'Achiziție taxare inversă fără TaxAmount pe cont bază',
    allClear: 'Toate achizițiile cu taxare inversă au TaxAmount completat pe contul de bază',
    journal: {
      where: `${withoutTax} AND tax_type IN ('304', '305') AND highest_percentage > 0
        AND NOT ${prefixCondition('account_id', ['4426', '4427'])}`,
      finding(line) {
        const tax = taxTable.lastOf(line);
        if (!isTaxed(tax)) return null;
        return {
          details:
            `TaxCode=${shownInHtml(line.tax_code)} ` +
            `(${shownInHtml(tax.tax_code_description) || 'taxare inversă'}), ` +
            `procent=${plainNumber(tax.tax_percentage)}% dar TaxAmount=0 (trebuie completat)`,
          found: 0,
        };
      },
    },
  };
}

/** Goods that are missing or used otherwise are charged to the company itself. */
const selfChargeHasTax: LineTest = {
  code: 'ANAF-011',
  number: 11,
  title: 'Notă contabilă autocolectare fără TaxAmount',
  allClear: 'Toate notele contabile de autocolectare au TaxAmount completat',
  journal: {
    where: `${withoutTax} AND tax_code IN ('380001', '380002', '380003', '380004', '380005')
      AND NOT ${prefixCondition('account_id', ['4426', '4427', '4428'])}`,
    finding: ({ tax_code }) => ({
      details: `TaxCode=${tax_code} (autocolectare) dar TaxAmount=0 (trebuie completat)`,
      found: 0,
    }),
  },
};
