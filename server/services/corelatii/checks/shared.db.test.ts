/*
 * Pins the shared helpers of the checks, mostly against a migrated database. The longest test
 * imports a small set of books, moves some of its lines to far higher ids, and expects totals,
 * names and dates to be gathered correctly across slices and remembered for one run. The others
 * cover account prefixes as a query condition, the tolerance for rounding, and how numbers are
 * written in texts.
 */
import { beforeAll, expect, test } from 'vitest';
import { credit, debit, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import {
  customerTurnovers,
  datesByTransaction,
  earliestDates,
  exceeds,
  fixedNumber,
  plainNumber,
  prefixCondition,
  slices,
  supplierNames,
  supplierTurnovers,
  transactionKey,
} from './shared.ts';

beforeAll(migrate);

const db = getDatabase();

test('figures of a run', async () => {
  const file = emptyBooks();
  file.closesMonths = false;
  const supplier_id = file.supplier('Papetărie & Fiii SRL', { name: '' }).supplier_id;
  // This row and the next share one supplier id under different names; the name expected below is
  // the one pushed first.
  file.suppliers.push({
    ...file.supplier('x'),
    supplier_id,
    name: 'Papetărie & Fiii SRL',
    account_id: '408',
  });
  file.suppliers.push({ ...file.supplier('x'), supplier_id, name: 'Alt nume', account_id: '409' });
  // Every entry has the transaction id 7, so only journal and date tell them apart.
  const post = (journal_id: string, transaction_date: string, amount: number, partner = supplier_id) =>
    file.post([debit('604', amount), credit('401', amount)], {
      transaction_id: '7',
      journal_id,
      transaction_date,
      supplier_id: partner,
    });
  post('CUMP', '2025-03-09', 100);
  // Posted after the entry of 9 March but dated before it, so taking the first date met would give
  // the wrong answer.
  post('CUMP', '2025-03-08', 10);
  post('NOTE', '2025-03-02', 1);
  // Partner "0" must not show up among the turnovers: the 5,000 appears nowhere in the expected
  // result.
  post('NOTE', '2025-03-03', 5000, '0');
  const { importId } = await importFixture(db, file);
  // The lines now lie in two slices.
  await db.run('UPDATE transaction_lines SET id = id + 25000 WHERE import_id = ? AND debit_amount < 50', [
    importId,
  ]);

  // The results array identifies the run: calls that pass this same array share what was read, and
  // a fresh array starts over.
  const results: never[] = [];
  const turnovers = await supplierTurnovers(db, importId, results);
  // 111 is 100 + 10 + 1. On 604 the 100 kept its id while the 11 moved, so the sum must be carried
  // from one slice to the next.
  expect([...turnovers]).toEqual([
    [
      supplier_id,
      new Map([
        ['401', expect.objectContaining({ debit: 0, credit: 111 })],
        ['604', expect.objectContaining({ debit: 111, credit: 0 })],
      ]),
    ],
  ]);
  expect(await customerTurnovers(db, importId, results)).toEqual(new Map());
  expect((await supplierNames(db, importId, results)).get(supplier_id)).toBe('Papetărie &amp; Fiii SRL');
  // By id alone the earliest date comes from the NOTE journal; keyed by journal and id, as below,
  // CUMP has its own.
  expect((await earliestDates(db, importId, results)).get('7')).toBe('2025-03-02');
  const dates = await datesByTransaction(db, importId, results);
  expect(dates.get(transactionKey('CUMP', '7'))).toBe('2025-03-08');

  // Once per run: another run asks again.
  await db.run('DELETE FROM suppliers WHERE import_id = ?', [importId]);
  // The suppliers are already deleted, so these names can only come from what the run remembered.
  expect((await supplierNames(db, importId, results)).size).toBeGreaterThan(0);
  expect((await supplierNames(db, importId, [])).size).toBe(0);
});

test('prefixes are ranges of the account code', async () => {
  const file = emptyBooks();
  for (const account of ['400', '401', '401.10', '4019', '402', '409', '41', '419']) file.account(account);
  const { importId } = await importFixture(db, file);
  const found: string[] = [];
  for await (const rows of slices<{ account_id: string }>(db, importId, {
    select: 'account_id',
    from: 'conturi',
    where: prefixCondition('account_id', ['401', '409']),
  })) {
    found.push(...rows.map(({ account_id }) => account_id));
  }
  // A prefix is plain text: 4019 belongs to 401 just as 401.10 does, while 400, 402, 41 and 419
  // stay out.
  expect(found).toEqual(['401', '401.10', '4019', '409']);
});

test('a difference of one ban is none, whatever the amount; noise is none either', () => {
  const off = (more: number, less: number, tolerance = 0.01) => exceeds(more - less, tolerance);
  expect([off(0.02, 0.01), off(21_190.02, 21_190.01), off(1_234_567.81, 1_234_567.8)]).toEqual([
    false,
    false,
    false,
  ]);
  // The limit in effect is 0.01 + 0.001, so two bani exceed it, whichever side is larger.
  expect([off(0.03, 0.01), off(1_234_567.8, 1_234_567.82)]).toEqual([true, true]);
  expect([off(0.1 + 0.2, 0.3, 0), off(0.31, 0.3, 0)]).toEqual([false, true]);
});

test('numbers in texts', () => {
  expect([190, 19.5, -1234.56, -0, null].map(plainNumber)).toEqual(['190', '19.5', '-1234.56', '0', '0']);
  // 1.005 is stored as a double slightly below that value, hence 1.00; a tiny negative must not
  // become "-0.00".
  expect([1.005, -0.001, 2, null].map((amount) => fixedNumber(amount, 2))).toEqual([
    '1.00',
    '0.00',
    '2.00',
    '0.00',
  ]);
});
