/*
 * Runs against a database: a fixture with two sales is imported, then read both as a D390 and as
 * the domestic trade of the same import. The sale whose invoice says DE has to come out of the
 * D390 as a single L of 500, and the domestic trade has to come out empty.
 */
import { beforeAll, expect, test } from 'vitest';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { openBooks } from '../books/index.ts';
import { generateD390FromSaft } from './d390Generator.ts';
import { domesticTrade } from './domesticTrade.ts';

beforeAll(migrate);

test('a customer in the Union of whom only his invoice tells is no domestic trade', async () => {
  const file = emptyBooks();
  const line = { account_id: '707', amount: 500, tax_code: '310301', tax_amount: 0 };
  const sold = (customer: string, billing_country?: string) =>
    file.sale({ customer, lines: [line], billing_country });
  Object.assign(file.customer('Müller GmbH'), { customer_id: 'C17' });
  sold('Müller GmbH', 'DE');
  // He may have forgotten his country altogether.
  Object.assign(file.customer('Necunoscut'), { customer_id: 'C18' });
  sold('Necunoscut');
  // Emptied before the import, so the database gets the invoices without customer records and DE
  // can come only from the invoice.
  file.customers = [];
  const { importId } = await importFixture(getDatabase(), file);

  const { operations } = await generateD390FromSaft(importId);
  expect(operations.map(({ tip, tara, baza }) => [tip, tara, baza])).toEqual([['L', 'DE', 500]]);
  const scope = { partners: null, hasNameless: false, tellsReverseCharge: false, months: null };
  expect(await domesticTrade(openBooks(importId), 'sales', scope)).toEqual([]);
});
