/*
 * Checks the balance sheet and the cash flow as a user sees them, with figures that follow from
 * prepared books. Each test goes through open, which makes a new person, imports one audit file
 * for them and lands on the wanted page of that import. Rows are read as text and cut into cells
 * by figures, so amounts are compared in their Romanian form, with a point for thousands and a
 * comma for decimals.
 */
import { readFile } from 'node:fs/promises';
import type { BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { zipEntries } from '../../server/base/documents/zip.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import type { AuditFile } from '../fixtures/auditFile.ts';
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

/**
 * The person must exist before the import, which is stored under their id. In the options for the
 * window the sign-in is spread last, so the caller's options cannot replace it.
 */
async function open(path: string, file: AuditFile, options: BrowserContextOptions = {}) {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const { page, faults } = await visit({ ...options, ...browser });
  await page.goto(`${base}/app/import/${importId}/${path}`);
  return { page, faults, importId };
}

/**
 * The browser puts a tab between the cells of a row. Blanks around it are dropped with it, so
 * 'Total numerar', a tab and '158.695,83' become two clean strings.
 */
const figures = (text: string) => text.trim().split(/\s*\t\s*/);

test('the balance sheet opens its rows, and tries out another figure', async () => {
  const { page, faults } = await open('bilant-contabil', soundFile('services', '2025-09'));
  await page.getByText('An parțial (luna 9)').waitFor();
  await lookAt(page, 'bilant');
  const row = (name: string) => page.getByRole('row').filter({ hasText: name });
  expect(figures(await row('Instalații tehnice').innerText()).at(-1)).toBe('79.560');
  await page.getByRole('button', { name: 'Conturile rândului 52' }).click();
  expect(figures(await row('4418 Impozitul').innerText()).at(-1)).toBe('5.409');
  await lookAt(page, 'bilant-conturi');

  // Listening starts together with the click. Were the click awaited first, a quick download could
  // be over before anyone waited for it.
  const [archive] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('link', { name: 'Bilanț completat' }).click(),
  ]);
  expect(archive.suggestedFilename()).toBe('Bilant_Someș_Proiect_SRL_2025.zip');
  const names: string[] = [];
  for await (const { name } of zipEntries(await readFile(await archive.path()), 1e7)) names.push(name);
  // The order of the entries in the archive counts as well, since the arrays are compared item by
  // item.
  expect(names).toEqual([
    'Bilant_Someș_Proiect_SRL_2025.xdp',
    'bilant_SC_1225_XML_270326.pdf',
    'CITESTE-MA.txt',
  ]);

  await page.getByRole('tab', { name: 'F20' }).click();
  // Outside the what-if mode a click on a row must open nothing. Once the mode is on, a total such
  // as VENITURI TOTALE still opens nothing, while the row for wages does.
  await row('Cheltuieli cu salariile').click();
  expect(await page.getByRole('dialog').count()).toBe(0);
  await page.getByRole('button', { name: 'Analiză What-if' }).click();
  await page.getByText('Mod What-if activ').waitFor();
  await row('VENITURI TOTALE').click();
  expect(await page.getByRole('dialog').count()).toBe(0);
  await row('Cheltuieli cu salariile').click();
  await page.getByText('Modifică valoarea de mai sus').waitFor();
  // The drop of 10.000 means the row stood at 46.800. Costs lower by 10.000 more than cover the
  // loss of 1.607, so the loss goes to 0, a change of -1.607, and the firm is told it would turn
  // to profit.
  await page.getByLabel('Noua valoare simulată').fill('36800');
  await page.getByText('▼ 10.000').waitFor();
  const affected = page.getByRole('region', { name: 'Indicatori afectați' });
  expect(figures(await affected.getByRole('row', { name: 'Pierdere Netă' }).innerText())).toEqual([
    'Pierdere Netă',
    '1.607',
    '0',
    '-1.607',
  ]);
  await page.getByText('Firma ar trece de la pierdere (1.607 lei) la profit').waitFor();
  await lookAt(page, 'bilant-simulare');
  expect(faults).toEqual([]);
});

test('the flows of money end at the balances of the treasury accounts', async () => {
  const { page, faults } = await open('cash-flow', soundFile('services', '2025-09'));
  const total = page.getByRole('row').filter({ hasText: 'Total numerar' });
  await total.waitFor();
  // Opening, closing and change: 91.199,13 less 158.695,83 gives -67.496,70.
  expect(figures(await total.innerText())).toEqual([
    'Total numerar',
    '158.695,83',
    '91.199,13',
    '-67.496,70',
  ]);
  await page.getByText('Nu s-au identificat fluxuri de finanțare').waitFor();
  await lookAt(page, 'cash-flow');
  await total.scrollIntoViewIfNeeded();
  await lookAt(page, 'cash-flow-conturi');
  expect(faults).toEqual([]);
});

test('on a phone, and why there is nothing to see', async () => {
  const file = soundFile('trading', '2025-09');
  // Only the closing balance is overwritten. It no longer follows from the opening balance and the
  // turnovers, and the cash flow must say so.
  file.account('5121').closing_debit_balance = 70_000;
  const { page } = await open('bilant-contabil', file, narrow);
  await page.getByText('An parțial').waitFor();
  await lookAt(page, 'bilant-telefon');
  await page.getByRole('link', { name: 'Cash-Flow' }).click();
  await page.getByText('Total numerar').waitFor();
  await page.getByText('contul al cărui sold final nu vine din soldul inițial și din rulaje').waitFor();
  await lookAt(page, 'cash-flow-telefon');
  const failure = { status: 500, json: { error: 'Baza de date nu răspunde' } };
  // The page and its data have addresses with the same ending. Just the request under /api/ fails;
  // the page itself has to load, or there would be nothing to show the message.
  await page.route(/cash-flow$/, (route) =>
    route.request().url().includes('/api/') ? route.fulfill(failure) : route.continue(),
  );
  await page.reload();
  await page.getByText('Baza de date nu răspunde').waitFor();
});
