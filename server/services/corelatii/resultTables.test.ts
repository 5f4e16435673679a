/*
 * Checks that a table cut at its row limit still counts and advises on every row.
 */
import { expect, test } from 'vitest';
import { buildBalanceEquationTable } from './resultTables.ts';

test('of a file with countless accounts the first are listed; the title and the advice are of all', () => {
  const amounts = { netOpening: 0, rulajDebit: 0, rulajCredit: 0, expected: 0, actual: 1, diff: -1 };
  // Account 4426 comes last, beyond the 10,000 rows listed, so its advice can only appear if the
  // suggestions are built from the full list.
  const rows = Array.from({ length: 10_500 }, (_, i) => ({
    account_id: i === 10_499 ? '4426' : '5121',
    description: 'x',
    ...amounts,
  }));
  const tips = [{ accounts: ['4426'], tip: 'Închideți TVA' }];
  const table = buildBalanceEquationTable(rows, { code: 'R', category: 'Balanță', finds: 'x', tips });
  expect(table.match(/<td class="mono">/g)).toHaveLength(10_000);
  expect(table).toContain('Există 10.500 de conturi');
  expect(table).toContain('<tr><td>… și încă 500</td></tr></tbody>');
  expect(table).toContain('Închideți TVA');
});
