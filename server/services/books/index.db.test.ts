import { beforeAll, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { openBooks, prefixCondition, transactionKey } from './index.ts';

beforeAll(migrate);

const db = getDatabase();

test('figures of an import', async () => {
  const file = emptyBooks();
  file.closesMonths = false;
  const supplier_id = file.supplier('Papetărie & Fiii SRL', { name: '' }).supplier_id;
  file.suppliers.push({
    ...file.supplier('x'),
    supplier_id,
    name: 'Papetărie & Fiii SRL',
    account_id: '408',
  });
  file.suppliers.push({ ...file.supplier('x'), supplier_id, name: 'Alt nume', account_id: '409' });
  const post = (journal_id: string, transaction_date: string, amount: number, partner = supplier_id) =>
    file.post([debit('604', amount), credit('401', amount)], {
      transaction_id: '7',
      journal_id,
      transaction_date,
      supplier_id: partner,
    });
  post('CUMP', '2025-03-09', 100);
  post('CUMP', '2025-03-08', 10);
  post('NOTE', '2025-03-02', 1);
  post('NOTE', '2025-03-03', 5000, '0');
  const { importId } = await importFixture(db, file);
  // The lines now lie in two slices.
  await db.run('UPDATE transaction_lines SET id = id + 25000 WHERE import_id = ? AND debit_amount < 50', [
    importId,
  ]);

  const books = openBooks(importId);
  expect([...(await books.suppliers.turnovers())]).toEqual([
    [
      supplier_id,
      new Map([
        ['401', { debit: 0, credit: 111 }],
        ['604', { debit: 111, credit: 0 }],
      ]),
    ],
  ]);
  expect(await books.customers.turnovers()).toEqual(new Map());
  expect((await books.suppliers.names()).get(supplier_id)).toBe('Papetărie &amp; Fiii SRL');
  expect((await books.earliestDates()).get('7')).toBe('2025-03-02');
  const dates = await books.datesByTransaction();
  expect(dates.get(transactionKey({ journal_id: 'CUMP', transaction_id: '7' }))).toBe('2025-03-08');
});

test('figures are read once for as long as the books are open, those of each import apart', async () => {
  const { importId } = await importFixture(db, auditFile());
  const other = await importFixture(db, emptyBooks());
  const books = openBooks(importId);
  const accounts = await books.chartOfAccounts();
  await db.run('DELETE FROM conturi WHERE import_id = ?', [importId]);
  expect(await books.chartOfAccounts()).toBe(accounts);
  expect(await openBooks(importId).chartOfAccounts()).toEqual([]);
  expect(await openBooks(other.importId).chartOfAccounts()).not.toEqual(accounts);
});

test('prefixes are ranges of the account code', async () => {
  const file = emptyBooks();
  for (const account of ['400', '401', '401.10', '4019', '402', '409', '41', '419']) file.account(account);
  const { importId } = await importFixture(db, file);
  const found: string[] = [];
  for await (const rows of openBooks(importId).slices<{ account_id: string }>({
    select: 'account_id',
    from: 'conturi',
    where: prefixCondition('account_id', ['401', '409']),
  })) {
    found.push(...rows.map(({ account_id }) => account_id));
  }
  expect(found).toEqual(['401', '401.10', '4019', '409']);
});
