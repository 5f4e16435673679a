import { expect, test } from 'vitest';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { ensureDocumentSums, openBooks } from './index.ts';

test('one payment may name any number of accounts', async () => {
  await migrate();
  const db = getDatabase();
  const { importId } = await importFixture(db, emptyBooks());
  await ensureDocumentSums(importId);
  const sum = {
    import_id: importId,
    payment_id: 1,
    supplier_id: '',
    customer_id: 'C1',
    amount: 1,
    counts: 1,
  };
  const rows = Array.from({ length: 150_000 }, (_, nr) => [...Object.values(sum), nr, `4111${nr}`]);
  await db.bulkInsert('payment_sums', [...Object.keys(sum), 'nr', 'account_id'], rows);
  expect(await openBooks(importId).payments()).toHaveLength(rows.length);
});
