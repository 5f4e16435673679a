import { expect, test } from 'vitest';
import { d394VersionOf } from '../../contract/d394Form.ts';
import { getRowsForTaxCode } from '../services/declarations/compared/d300SaftMapping.ts';
import { d300Rows } from './d300Rows.ts';
import { vatRates, type VatRate } from './legalLimits.ts';
import { taxCodes, type TaxCode } from './taxCodes.ts';

/**
 * A new rate is a line of `vatRates`; its codes and rows are the tax authority's, and nobody can work them out. These are
 * the places that wait for them, found by what the rate before has there.
 */
function lacking({ rate, isStandard, from = '' }: VatRate, before: number): string[] {
  const codesOf = (wanted: number) => [...taxCodes.values()].filter((code) => code.rate === wanted);
  const own = new Map(codesOf(rate).map((code) => [operationOf(code), code]));
  const expected = codesOf(before).filter(({ name }) => !onlyOnce.test(name));
  const [year = 0, month = 0] = from.split('-').map(Number);
  return [
    ...expected
      .filter((code) => !own.has(operationOf(code)))
      .map(({ code, name }) => `taxCodes.ts: ${rate}% for ${code}, ${name}`),
    ...expected.flatMap((code) => {
      const successor = own.get(operationOf(code));
      const rows = getRowsForTaxCode(code.code);
      return successor && rows.length > 0 && getRowsForTaxCode(successor.code).length === 0
        ? `d300Rows.ts: ${successor.code} beside ${code.code}`
        : [];
    }),
    ...(d300Rows.some(({ label }) => label.includes(`${rate}%`))
      ? []
      : [`d300Rows.ts: ${rate}% in the captions of the ${isStandard ? 'standard' : 'reduced'} rate`]),
    ...(d394VersionOf(year, month)?.rates.includes(rate) ? [] : [`d394Form.ts: ${rate}% since ${from}`]),
  ];
}

/** The same for every rate; a purchase has it once in each series. */
const operationOf = ({ code, kind, name, rate }: TaxCode) =>
  [kind, kind === 'purchase' ? code[1] : '', name.replace(`, ${rate}%`, '')].join(' ');

/** Homes that were promised before the rate changed. */
const onlyOnce = /perioada de tranziție/;

const rateBefore = (rate: VatRate) =>
  vatRates.slice(0, vatRates.indexOf(rate)).findLast((one) => one.isStandard === rate.isStandard)?.rate ?? 0;

test.each(vatRates.filter(({ from }) => from))('$rate% has its codes, its rows and its form', (rate) => {
  expect(lacking(rate, rateBefore(rate))).toEqual([]);
});

test('what a new rate still lacks is named', () => {
  const lacks = lacking({ rate: 23, isStandard: true, from: '2027-01-01' }, 21);
  expect(lacks).toEqual(
    expect.arrayContaining([
      'taxCodes.ts: 23% for 310344, Livrări de bunuri și servicii taxabile, 21%',
      'taxCodes.ts: 23% for 301305, Achiziții cu TVA la încasare, 21%',
      'd300Rows.ts: 23% in the captions of the standard rate',
      'd394Form.ts: 23% since 2027-01-01',
    ]),
  );
});
