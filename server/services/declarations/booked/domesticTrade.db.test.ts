/*
 * Tests the domestic trade sums and the two declaration generators on a real database. Each test
 * builds an audit file in memory, imports it and asks by the import's id, so a change to the file
 * counts only if it comes before the import.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { openBooks } from '../../books/index.ts';
import { generateD390FromSaft } from '../filed/d390Generator.ts';
import { generateD394FromSaft } from '../filed/d394Generator.ts';
import { domesticTrade } from './domesticTrade.ts';

beforeAll(migrate);

/**
 * With `partners` null everyone counts as named, so a sale that stays out does so for its type,
 * its VAT or the partner's country.
 */
const scope = { partners: null, hasNameless: false, tellsReverseCharge: false, months: null };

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
  // Without the customer list, only `billing_country` on the invoice still places C17 in Germany.
  file.customers = [];
  const { importId } = await importFixture(getDatabase(), file);

  const { operations } = await generateD390FromSaft(importId);
  // The single row also shows that the customer without a country is not declared here.
  expect(operations.map(({ tip, tara, baza }) => [tip, tara, baza])).toEqual([['L', 'DE', 500]]);
  expect(await domesticTrade(openBooks(importId), 'sales', scope)).toEqual([]);
});

test('a table of taxes that states 0% leaves a known code its rate', async () => {
  const file = emptyBooks();
  // `ratesOfCodes` takes a stated 0 for no rate and falls back on the list of known codes, hence
  // 19 below.
  for (const tax of file.taxes) tax.tax_percentage = 0;
  file.sale({ customer: 'Atelier Nord SRL', lines: [{ account_id: '704', amount: 100, tax_amount: 19 }] });
  const { importId } = await importFixture(getDatabase(), file);
  const [sum] = await domesticTrade(openBooks(importId), 'sales', scope);
  expect(sum).toMatchObject({ tip: 'L', cota: 19, vat: 19 });
});

test('a D394 without sales tells that the file has left out their invoices', async () => {
  const file = auditFile();
  const { importId: whole } = await importFixture(getDatabase(), file);
  // The same object is imported twice, so the whole file has to go in before its sales are
  // emptied.
  file.sales = [];
  const { importId } = await importFixture(getDatabase(), file);
  const isTold = async (id: number) => (await generateD394FromSaft(id)).faraFacturiEmise;
  expect([await isTold(whole), await isTold(importId)]).toEqual([false, true]);
});
