/*
 * Checks how a printed partner balance becomes amounts and partners. The amount cases hand over a
 * whole column at once, because the reading of one cell may depend on its neighbours. The balance
 * cases go through one helper that fixes the account at 401 on the owed side, so two-sided
 * balances are expected as credit minus debit. A last case counts how often a long list lets other
 * work in.
 */
import { describe, expect, it } from 'vitest';
import { turnsDuring } from '../../../../test/setup/turns.ts';
import type { TableCell } from '../../../base/files/tableFile.ts';
import { amountsOf } from './amounts.ts';
import { readAnalyticBalance } from './analyticBalance.ts';

// In the third case "12,50" settles the comma for the column, so the point in "1.234" groups and
// the result is 1234. In the fourth "12.50" settles the point and the same text gives 1.234.
it.each<[string, TableCell[], number[]]>([
  [
    'the last sign is the decimal one',
    ['1.234,56', '1,234.56', '-7,5', '+7.5'],
    [1234.56, 1234.56, -7.5, 7.5],
  ],
  [
    'a sign that occurs twice groups thousands',
    ['1.234.567', '1,234,567', '1.234.567,8'],
    [1234567, 1234567, 1234567.8],
  ],
  ['"1.234" is read as its column: with a decimal comma', ['1.234', '12,50'], [1234, 12.5]],
  ['or with a decimal point', ['1.234', '12.50', '0,000'], [1.234, 12.5, 0]],
  [
    'blanks drop out, the rest of the text too',
    ['1 234,50', '1\u00A0234,50 lei', '−3,00'],
    [1234.5, 1234.5, -3],
  ],
  ['numbers stay as they are, all else is nothing', [1.234, null, 'lei 5', ''], [1.234, 0, 0, 0]],
])('amounts: %s', async (_rule, cells, amounts) => {
  expect(await amountsOf(cells)).toEqual(amounts);
});

describe('an analytic balance', () => {
  // Picks the fields one by one, since the partners also carry the account they were listed under,
  // which a strict comparison of whole objects would trip over.
  const read = async (...table: TableCell[][]) =>
    (await readAnalyticBalance(table, '401', true)).map(({ cif, denumire, cod, si, sf }) => [
      cif,
      denumire,
      cod,
      si,
      sf,
    ]);

  // With two pairs the row 1, 5, 9, 2 opens at -(1 - 5) = 4 and closes at -(9 - 2) = -7. In the
  // contractor case 4111 must not be taken for an account, or the row would be left out as
  // belonging to another one.
  it.each<[string, TableCell[], TableCell[], TableCell[]]>([
    ['one balance closes', ['CUI', 'Nume', 'Sold'], ['1', 'X', 5], ['1', 'X', '', 0, 5]],
    ['of two the first opens', ['CUI', 'Sold mai', 'Sold iunie'], ['1', 4, 5], ['1', '', '', 4, 5]],
    ['unless they are two sides', ['CUI', 'Sold debitor', 'Sold creditor'], ['1', 2, 5], ['1', '', '', 0, 3]],
    [
      'so with two pairs',
      ['C.U.I.', 'Sold vechi D', 'Sold vechi C', 'Sold nou D', 'Sold nou C'],
      ['1', 1, 5, 9, 2],
      ['1', '', '', 4, -7],
    ],
    ['headers may be short', ['Nume', 'SID', 'SIC', 'Sold fin. C'], ['X', 1, 3, 4], ['', 'X', '', 2, 4]],
    ['the side may come first', ['CIF', 'Sold\nCreditor Inițial'], ['1', 3], ['1', '', '', 3, 0]],
    ['the side of one column alone says nothing', ['CUI', 'Sold final C'], ['1', 5], ['1', '', '', 0, 5]],
    ['a partner code is no name', ['Cod partener', 'Denumire', 'SF'], ['P1', 'X', 1], ['', 'X', 'P1', 0, 1]],
    ['a contractor is no account', ['CUI', 'Contractor'], ['1', '4111'], ['1', '', '', 0, 0]],
  ])('%s', async (_rule, header, row, partner) => {
    expect(await read(header, row)).toEqual([partner]);
  });

  it('keeps the first partner apart from a second row of headers', async () => {
    const header = ['CUI', 'Denumire', 'Sold final'];
    // A digit in the column of the company code is enough to make the row data, even with no
    // amount in it.
    expect(await read(header, ['RO12', 'Fără sold', null])).toHaveLength(1);
    expect(await read(header, [null, 'Fără cod', '0,00'])).toHaveLength(1);
    expect(await read(header, [null, 'Fără cod', '1.200,00 lei'])).toHaveLength(1);
    // "lei" holds neither an amount nor a digit, so that row joins the header and the data begins
    // one row later.
    expect(await read(header, [null, null, 'lei'], ['RO12', 'Cu sold', '7'])).toEqual([
      ['RO12', 'Cu sold', '', 0, 7],
    ]);
  });

  it('leaves out other accounts and totals, but no firm called Total', async () => {
    // The first row is kept because a code stands beside its name; only a row with a single filled
    // text can be a total. "Total Energie SRL" stands alone but goes on with words that no total
    // has.
    const partners = await read(
      ['Cont', 'CUI', 'Denumire', 'SF'],
      [401, '1', 'Total Distribuție SRL', 1],
      ['4111', '2', 'Client', 2],
      [null, null, 'Total Energie SRL', 3],
      [null, null, 'Total general', 6],
      ['401', null, 'TOTAL 401', 6],
      [null, 'Total pagină', null, 6],
      ['Cont', 'CUI', 'Denumire', 'SF'],
      [null, null, 'Report', 6],
    );
    expect(partners.map(([, denumire]) => denumire)).toEqual(['Total Distribuție SRL', 'Total Energie SRL']);
  });

  it('takes the accounts of single partners, not the one that sums them', async () => {
    // No row has a company code or a partner code, which is what makes the reader look for
    // accounts that begin with "401.".
    const partners = await read(
      ['Cont', 'Denumire', 'SF'],
      ['401', 'Furnizori', 5],
      ['401.1', 'X', 2],
      ['401.2', 'Y', 3],
    );
    expect(partners.map(([, denumire]) => denumire)).toEqual(['X', 'Y']);
  });

  it('of many partners lets others have their turn', async () => {
    // The amounts are texts, so that the column goes through the parsing that numbers skip.
    const rows = Array.from({ length: 25_000 }, (_, i) => [i, `Partener ${i}`, '1.234,56']);
    const turns = await turnsDuring(() => read(['CUI', 'Nume', 'Sold final'], ...rows));
    // Rows are looked through four times, 5,000 in one go.
    expect(turns).toBeGreaterThanOrEqual(20);
  });
});
