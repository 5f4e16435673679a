import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

test('suppliers and customers in one table each, and behind every figure its documents', async () => {
  const { userId, browser } = await person(base);
  const file = soundFile('trading', '2025-08');
  const [supplier] = file.suppliers;
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/raport-furnizori`);
  const table = page.getByRole('region', { name: 'Furnizori' });
  const names = async () => (await table.locator('tbody tr td:first-child').allInnerTexts()).filter(Boolean);
  await table
    .getByText(supplier?.name ?? '')
    .first()
    .waitFor();
  await lookAt(page, 'raport-furnizori');

  const byName = await names();
  await table.getByRole('button', { name: 'Nume' }).click();
  await expect.poll(names).toEqual([...byName].reverse());
  expect(await page.getByRole('tab', { name: 'Detalii' }).isDisabled()).toBe(true);

  const asked: string[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/detalii')) asked.push(request.url());
  });
  await page.getByPlaceholder('Caută furnizor (nume, CIF, ID, cont)...').fill(supplier?.supplier_id ?? '');
  await page.getByText(`1 / ${byName.length}`).waitFor();
  await table.getByText(supplier?.name ?? '').click();
  await page.getByRole('heading', { name: /^Registrul jurnal \(\d+\)/ }).waitFor();
  await lookAt(page, 'raport-furnizor');
  await page.getByRole('tab', { name: 'Centralizare' }).click();
  await table.getByText(supplier?.name ?? '').click();
  await page.getByRole('heading', { name: /^Facturi \([1-9]/ }).waitFor();
  expect(asked).toHaveLength(1);
  await page.waitForURL(/tab=detalii/);
  await page.reload();
  await page.getByRole('heading', { name: /^Facturi \([1-9]/ }).waitFor();

  await page.goto(`${base}/app/import/${importId}/raport-clienti`);
  await page.getByText('Total încasări').waitFor();
  await lookAt(page, 'raport-clienti');
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/import/${importId}/raport-clienti`);
  const first = phone.page.getByRole('region', { name: 'Clienți' }).locator('tbody tr').first();
  await first.waitFor();
  await lookAt(phone.page, 'raport-clienti-telefon');
  await first.click();
  await phone.page.getByRole('heading', { name: /^Facturi emise \(/ }).waitFor();
  await lookAt(phone.page, 'raport-client-telefon');
  expect(phone.faults).toEqual([]);
});
