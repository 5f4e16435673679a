import { beforeAll, expect, test } from 'vitest';
import { credit, debit, emptyBooks } from '../../../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../../config/database.ts';
import { migrate } from '../../../../migrate/index.ts';
import { openBooks } from '../../../books/index.ts';
import { movedVat } from './movedVat.ts';

beforeAll(migrate);

test('what moves from 4428 because customers paid, and what for other reasons', async () => {
  const file = emptyBooks();
  const [one, other] = ['Unu SRL', 'Doi SRL'].map((name) => ({
    customer_id: file.customer(name).customer_id,
  }));
  const moved = (vat: number) => [debit('4428', vat), credit('4427', vat)];
  // A bank's statement.
  file.post([
    ...[debit('5121', 357), credit('4111', 119, one), credit('4111', 238, other)],
    ...[...moved(38), ...moved(19)],
  ]);
  // He is named by some of his payments alone.
  file.post([
    ...[debit('5121', 357), credit('4111', 119, one), credit('4111', 100), credit('4111', 138)],
    ...[debit('4428', 57), credit('4427', 50, one), credit('4427', 7, one)],
  ]);
  // An invoice that comes after its goods.
  file.post([debit('4111', 595, one), credit('418', 595), ...moved(95)]);
  // A shop that keeps its stock at retail prices sells at its till.
  file.post([
    ...[debit('5311', 238), credit('707', 200), credit('4427', 38)],
    ...[debit('607', 150), debit('378', 50), debit('4428', 38), credit('371', 238)],
  ]);
  const { importId } = await importFixture(getDatabase(), file);
  const found = await movedVat(openBooks(importId), 'sales', null);
  expect(found.map(({ vat, payments }) => [vat, payments.map(({ amount }) => amount)])).toEqual([
    [38, [119, 238]],
    [19, [119, 238]],
    [50, [119, 238]],
    [7, [119, 238]],
  ]);
  // Thousands of lines may stand beside as many payments: those of an entry share one list.
  expect(new Set(found.map(({ payments }) => payments)).size).toBe(2);
});
