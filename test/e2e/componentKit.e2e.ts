/*
 * Tries out the component gallery in a browser: its look at two window sizes, a very long table,
 * and the handling of focus in a dialog. A Vite server started for these tests serves the page, so
 * neither the application's server nor a signed-in person is needed. Each test opens the gallery
 * afresh, and the keyboard tests build on where the focus was left by the step before.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createServer, type ViteDevServer } from 'vite';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';

const visit = useBrowser();
let kit: ViteDevServer;
let gallery: string;

/** The developers' gallery of the component kit, as `npm run dev` shows it. */
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so a development server may run alongside. The config
  // path is relative to the working directory, so the tests must be started from the project's
  // root.
  kit = await createServer({
    configFile: 'client/vite.config.ts',
    server: { port: 0, strictPort: false, hmr: false },
    logLevel: 'error',
  });
  await kit.listen();
  // resolvedUrls is null until the server listens, so this has to follow listen().
  gallery = `${kit.resolvedUrls?.local[0]}gallery.html`;
});
afterAll(() => kit.close());

test('every component can be read and reached in both themes and on a phone', async () => {
  for (const [name, window] of [
    ['componente', {}],
    ['componente-telefon', narrow],
  ] as const) {
    const { page, faults } = await visit(window);
    await page.goto(gallery);
    await page.getByRole('img', { name: 'Evoluția verificărilor' }).waitFor();
    await lookAt(page, name);
    expect(faults).toEqual([]);
  }
});

test('a table of 20,000 rows draws what is in view and is walked by keyboard', async () => {
  const { page } = await visit();
  await page.goto(gallery);
  const table = page.getByRole('region', { name: 'Jurnal' });
  const rows = table.locator('tr[data-index]');
  // Measures the header cells, to be compared before and after other rows are drawn.
  const widths = () => table.locator('th').evaluateAll((heads) => heads.map((head) => head.clientWidth));
  await rows.first().focus();
  const before = await widths();

  await page.keyboard.press('End');
  await expectFocus(page, /^20\.000/);
  // Of 20,000 rows fewer than 80 may be in the document, even at the far end.
  expect(await rows.count()).toBeLessThan(80);
  expect(await widths()).toEqual(before);
  await page.keyboard.press('PageUp');
  // PageUp goes ten rows up from 20,000, so Enter must open row 19990.
  await page.keyboard.press('Enter');
  await page.getByText('Rândul 19990').waitFor();

  await page.keyboard.press('Home');
  // textContent joins cells without a space: row number 1 and the date 01.01.2025 read as
  // "101.01.2025".
  await expectFocus(page, /^101\.01\.2025/);
  await rows.first().getByRole('button', { name: '4426' }).click();
  await page.getByText('Detaliile înregistrării 1.').waitFor();

  await table.getByRole('button', { name: 'Credit' }).click();
  await table.getByRole('button', { name: 'Credit' }).click();
  await rows.first().getByText('49.9').waitFor();
});

test('a dialog takes the focus, keeps it, and gives it back', async () => {
  const { page } = await visit();
  await page.goto(gallery);
  await page.getByRole('button', { name: 'Dialog' }).click();
  const dialog = page.getByRole('dialog', { name: 'Salvează raportul' });
  await dialog.locator('input:focus').waitFor();
  // Typed at the keyboard, not into a given field, so the text arrives in the name field only if
  // the dialog put the focus there.
  await page.keyboard.type('Verificări martie');
  expect(await dialog.getByLabel('Nume raport *').inputValue()).toBe('Verificări martie');

  const firm = dialog.getByRole('combobox', { name: 'Firmă' });
  // Written without diacritics and in lower case, it must still find "Țesături".
  await firm.fill('tesaturi');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await firm.inputValue()).toBe('Țesături Iași SA (CUI: 12345683)');
  await firm.fill('');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await firm.inputValue()).toBe('Exemplu SRL (CUI: 12345674)');

  await firm.press('ArrowDown');
  // The first Escape closes the open list and must leave the dialog standing; the second closes
  // the dialog.
  await page.keyboard.press('Escape');
  expect(await dialog.isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
  await expectFocus(page, /^Dialog$/);
});

async function expectFocus(page: Page, text: RegExp): Promise<void> {
  // The focus may move a moment after the key press, so it is polled until the text fits.
  await expect.poll(async () => (await page.locator(':focus').textContent())?.trim()).toMatch(text);
}
