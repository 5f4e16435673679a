/*
 * Checks the supplier and customer reports of an import, and the comparison of an accountant's own
 * balance list with the imported one. Both tests import the same sound file for a fresh person and
 * take their expected names, codes and accounts from it or from the stored rows. The first goes
 * from the table to one partner's documents and back, watching the requests on the way. The second
 * spoils two stored suppliers, runs the verifications and uploads the balances as they were
 * before.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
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
  // Rows whose first cell is empty carry no name and are left out, so the length also serves as
  // the number of suppliers further down.
  const names = async () => (await table.locator('tbody tr td:first-child').allInnerTexts()).filter(Boolean);
  await table
    .getByText(supplier?.name ?? '')
    .first()
    .waitFor();
  await lookAt(page, 'raport-furnizori');

  const byName = await names();
  await table.getByRole('button', { name: 'Nume' }).click();
  // One click on the heading has to turn the first order round exactly. The names are copied
  // because `reverse` works in place, and polled because the table is redrawn after the click.
  await expect.poll(names).toEqual([...byName].reverse());
  // No supplier has been chosen yet, so there are no details to show.
  expect(await page.getByRole('tab', { name: 'Detalii' }).isDisabled()).toBe(true);

  // Gathers the detail requests from here on. The listener has to be there before the first
  // supplier is clicked.
  const asked: string[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/detalii')) asked.push(request.url());
  });
  await page.getByPlaceholder('Caută furnizor (nume, CIF, ID, cont)...').fill(supplier?.supplier_id ?? '');
  await page.getByText(`1 / ${byName.length}`).waitFor();
  await table.getByText(supplier?.name ?? '').click();
  await page.getByRole('heading', { name: /^Registrul jurnal \(\d+\)/ }).waitFor();
  const entries = page.getByRole('region', { name: 'Registrul jurnal' }).locator('tbody tr');
  // Dropping three cells leaves the accounts and the amount. In the filter below, `credit` is thus
  // the fifth cell of a row and `amount` the seventh, where a dash means no amount.
  const sides = await entries.evaluateAll((rows) =>
    rows.map((row) => [...row.querySelectorAll('td')].slice(3).map((cell) => cell.innerText.trim())),
  );
  // Whoever is owed stands on the credit side of his invoice.
  const owed = sides.filter(([, credit, , amount]) => credit === supplier?.account_id && amount !== '-');
  expect(owed.length).toBeGreaterThan(0);
  await lookAt(page, 'raport-furnizor');
  await page.getByRole('tab', { name: 'Centralizare' }).click();
  await table.getByText(supplier?.name ?? '').click();
  await page.getByRole('heading', { name: /^Facturi \([1-9]/ }).waitFor();
  // The same supplier was opened twice, from the search and again from the table, but his details
  // were requested once: the second visit must reuse them.
  expect(asked).toHaveLength(1);
  await page.waitForURL(/tab=detalii/);
  // The choice is kept in the address, so a reload returns to the same supplier's invoices, and
  // going back leads to the table.
  await page.reload();
  await page.getByRole('heading', { name: /^Facturi \([1-9]/ }).waitFor();
  await page.goBack();
  await table.getByText(supplier?.name ?? '').waitFor();

  await page.goto(`${base}/app/import/${importId}/raport-clienti`);
  await page.getByText('Total încasări').waitFor();
  await lookAt(page, 'raport-clienti');
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/import/${importId}/raport-clienti`);
  const first = phone.page.getByRole('region', { name: 'Clienți' }).locator('tbody tr').first();
  await first.waitFor();
  // What is owed stands beside the name.
  expect(await phone.page.getByRole('columnheader').nth(1).innerText()).toContain('SF Debit');
  await lookAt(phone.page, 'raport-clienti-telefon');
  await first.click();
  await phone.page.getByRole('heading', { name: /^Facturi emise \(/ }).waitFor();
  await lookAt(phone.page, 'raport-client-telefon');
  expect(phone.faults).toEqual([]);
});

test("a result about unequal balances takes the accountant's own list and tells who differs", async () => {
  const { userId, browser } = await person(base);
  const file = soundFile('trading', '2025-08');
  const owed = file.suppliers.filter(({ account_id }) => account_id === '401');
  const { importId } = await importFixture(getDatabase(), file, { userId });
  // The balances are read before anything is changed. These rows later become the accountant's
  // list, so they must hold the original values.
  const rows = await getDatabase().all<{ id: number; code: string; name: string; closing: number }>(
    `SELECT id, supplier_id AS code, name, closing_credit_balance AS closing FROM suppliers
     WHERE import_id = ? AND account_id = '401' ORDER BY id`,
    [importId],
  );
  // The import has to have kept the suppliers on this account one for one, or the differences
  // found later could have another cause than the two made here.
  expect(rows).toHaveLength(owed.length);
  const [first, second] = rows;
  // The first supplier is now 150 higher in the database than in the list, and the second will be
  // in the list alone, which the page calls "Doar Excel".
  await getDatabase().run(
    'UPDATE suppliers SET closing_credit_balance = closing_credit_balance + 150 WHERE id = ?',
    [first?.id ?? 0],
  );
  await getDatabase().run('DELETE FROM suppliers WHERE id = ?', [second?.id ?? 0]);
  // The verifications must run after both changes, as the upload button belongs to the result that
  // they produce.
  await runAllVerifications(importId);
  const list = [
    'CUI;Denumire;Sold final',
    ...rows.map(({ code, name, closing }) => [code, name, closing].join(';')),
  ];

  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/verificari`);
  const upload = page.getByRole('button', { name: 'Încarcă balanță analitică' });
  await upload.waitFor();
  await page.getByRole('button', { name: 'Structura fișierului Excel' }).click();
  await page.getByText('RO12345678').waitFor();
  await lookAt(page, 'comparatie-structura');
  await page.keyboard.press('Escape');

  // The wait for the file chooser begins before the click. Begun afterwards, it could miss the
  // event.
  const send = async (name: string, text: string) => {
    const chooser = page.waitForEvent('filechooser');
    await upload.click();
    await (await chooser).setFiles({ name, mimeType: 'text/csv', buffer: Buffer.from(text) });
  };
  // Two unknown headings and no rows: the file has to be refused with a message, and the same
  // button has to accept the next one.
  await send('balanta.csv', 'a;b');
  await page.getByText('Nu am detectat coloanele.').waitFor();
  await send('balanta.csv', list.join('\n'));
  const found = page.getByRole('region', { name: 'Diferențe' });
  await found.getByText('Doar Excel').waitFor();
  // The list has a column for closing balances but none for opening ones, and the result has to
  // say so.
  await page.getByText('Fișierul nu are solduri inițiale').waitFor();
  await found.scrollIntoViewIfNeeded();
  await lookAt(page, 'comparatie-balanta');
  // The window is narrowed in place, so the comparison just made stays on screen and need not be
  // uploaded again.
  await page.setViewportSize({ width: 390, height: 1400 });
  await found.scrollIntoViewIfNeeded();
  await lookAt(page, 'comparatie-balanta-telefon');
  await page.getByRole('button', { name: 'Închide' }).first().click();
  await upload.waitFor();
  // Faults that mention 400 are set aside, since the file without known columns was refused on
  // purpose.
  expect(faults.filter((fault) => !fault.includes('400'))).toEqual([]);
});
