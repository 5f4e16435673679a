/*
 * Tries the books on documents with very many rows: payments that name thousands of accounts and
 * invoices of thousands of lines. Payment rows go straight into `payment_sums`, while invoices
 * pass through the import. The tests then check that reading and summing proceed in portions that
 * never split a document.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { ensureDocumentSums, openBooks } from './index.ts';

beforeAll(migrate);

/** An import whose payments name as many accounts each. */
async function booksWith(payments: number, accounts: number) {
  const db = getDatabase();
  const { importId } = await importFixture(db, emptyBooks());
  await ensureDocumentSums(importId);
  // `counts` is 1 because `payments` leaves out other rows. Keys and values of this object are
  // spread in the same order below, which keeps columns and values aligned.
  const sum = { import_id: importId, supplier_id: '', customer_id: 'C1', amount: 1, counts: 1 };
  const rows = Array.from({ length: payments * accounts }, (_, row) => {
    // With 8000 accounts, row 8001 becomes payment 2, `nr` 1, account 41111.
    const nr = row % accounts;
    return [...Object.values(sum), Math.floor(row / accounts) + 1, nr, `4111${nr}`];
  });
  await db.bulkInsert('payment_sums', [...Object.keys(sum), 'payment_id', 'nr', 'account_id'], rows);
  return openBooks(importId);
}

test('one payment may name any number of accounts', async () => {
  const books = await booksWith(1, 150_000);
  // A single payment cannot be divided, so all its rows arrive together; passing that many as
  // arguments of one `push` could overflow the stack.
  expect(await books.payments()).toHaveLength(150_000);
});

test('payments of many accounts are read a few at a time, each of them whole', async () => {
  const books = await booksWith(9, 8000);
  const slices: string[] = [];
  for await (const rows of books.paymentSlices<{ id: number; accounts: number }>({
    select: 'line.payment_id AS id, COUNT(*) AS accounts',
    groupBy: 'line.payment_id',
  })) {
    slices.push(rows.map(({ id, accounts }) => `${id}: ${accounts}`).join(', '));
  }
  expect(slices).toEqual([
    '1: 8000, 2: 8000, 3: 8000',
    '4: 8000, 5: 8000, 6: 8000',
    '7: 8000, 8: 8000, 9: 8000',
  ]);
});

test('invoices of many lines are summed a few at a time, each of them whole', async () => {
  const file = emptyBooks();
  const lines = Array.from({ length: 8000 }, () => ({ account_id: '707', amount: 1 }));
  for (let invoice = 0; invoice < 4; invoice += 1) file.sale({ customer: 'C1', lines });
  // Set before the import, the spy counts the statements whether sums are stored then or on first
  // reading. The real `run` is still called.
  const run = vi.spyOn(getDatabase(), 'run');
  const { importId } = await importFixture(getDatabase(), file);
  const totals = await openBooks(importId).sales.totals();
  expect(Array.from(totals.values(), ({ base }) => base)).toEqual([8000, 8000, 8000, 8000]);
  expect(run.mock.calls.filter(([sql]) => sql.includes('INTO sales_invoice_sums'))).toHaveLength(2);
});
