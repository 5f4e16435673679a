/*
 * Pastes lists of fiscal codes into the bulk check and follows them to the results table, the
 * Excel export, the filter and the phone layout. Peers for ANAF and the trade register are started
 * before the server, so lookups have somewhere to go from the first request. The first test takes
 * the whole path with real answers from the server; the second lets one request through and
 * refuses the next, to see that partial results are kept.
 */
import { readFile } from 'node:fs/promises';
import { read, utils } from '@e965/xlsx';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { firms } from '../fixtures/firms.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

const visit = useBrowser();
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

beforeAll(async () => {
  register = await startTradeRegister();
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await anaf.close();
  await register.close();
  await closeDatabase();
});

test('a pasted list becomes a table and a workbook', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/verificare-bulk`);
  // Two codes that belong to no fixture firm come first, without the RO prefix that the others
  // have. They count as entries too: the page must detect `firms.length + 2`, and the workbook
  // must have as many rows.
  const list = ['12', '11111111', ...firms.map(({ code }) => `RO${code}`)].join('\n');
  await page.getByLabel('Lista de CUI-uri').fill(list);
  await page.getByText(`${firms.length + 2} CUI-uri detectate`).waitFor();
  await page.getByLabel('Cifra de afaceri (ultimul an disponibil)').check();
  await page.getByLabel('Profit / Pierdere').check();
  await page.getByLabel('Scor Z Altman').check();
  await lookAt(page, 'verificare-bulk');
  await page.getByRole('button', { name: 'Verifică la ANAF' }).click();

  const table = page.getByRole('region', { name: 'Rezultate verificare' });
  // Three years of statements are asked for, firm after firm.
  await table.getByText('BISTRO PIATA MICA SRL').waitFor({ timeout: 60_000 });
  await table.scrollIntoViewIfNeeded();
  await lookAt(page, 'verificare-bulk-rezultate');

  // The wait begins before the click; a download that starts at once would otherwise be missed.
  const saving = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export Excel' }).click();
  const { Sheets } = read(await readFile(await (await saving).path()));
  // The header row gives the keys, hence `Denumire` and `Status` below. If the sheet has another
  // name, the empty object yields no rows and the length check fails.
  const rows = utils.sheet_to_json<Record<string, unknown>>(Sheets['Rezultate verificare'] ?? {});
  expect(rows).toHaveLength(firms.length + 2);
  expect(rows.find(({ Denumire }) => Denumire === 'BISTRO PIATA MICA SRL')).toMatchObject({
    Status: 'OK',
    'Stare ONRC': expect.stringMatching(/func/i),
  });

  await table.getByRole('link', { name: 'Vezi date complete' }).first().click();
  await page.waitForURL(/onrc\/firma/);
  // Going back must bring the results back without a new check being started.
  await page.goBack();
  await table.getByText('BISTRO PIATA MICA SRL').waitFor();

  await page.getByLabel('Stare', { exact: true }).selectOption('Inactiv fiscal');
  await table.getByText('BISTRO PIATA MICA SRL').waitFor({ state: 'detached' });
  await lookAt(page, 'verificare-bulk-filtrat');
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/verificare-bulk`);
  await phone.page.getByLabel('Lista de CUI-uri').fill(`${firms[0]?.code}\n${firms[1]?.code}`);
  await lookAt(phone.page, 'verificare-bulk-telefon');
  await phone.page.getByRole('button', { name: 'Verifică la ANAF' }).click();
  const results = phone.page.getByRole('region', { name: 'Rezultate verificare' });
  await results.scrollIntoViewIfNeeded();
  await lookAt(phone.page, 'verificare-bulk-telefon-rezultate');
  await results.getByRole('link', { name: 'BACANIA DEALUL VERDE SRL' }).click();
  await phone.page.getByRole('heading', { name: 'BACANIA DEALUL VERDE SRL' }).waitFor();
});

test('what has been answered stays when a later part of the list fails', async () => {
  const { browser } = await person(base);
  const { page } = await visit(browser);
  let calls = 0;
  // Lets the first request reach the server and answers each later one with 502. The counter also
  // shows at the end that the failed part was not sent again.
  await page.route('**/api/verificare-bulk', (route) => {
    calls += 1;
    if (calls > 1) return route.fulfill({ status: 502, json: { error: 'Serverul se repornește.' } });
    return route.continue();
  });
  await page.goto(`${base}/app/verificare-bulk`);
  const [first, last] = firms.map(({ code }) => code);
  // This makes 1 + 99 + 1 = 101 codes, sent in two requests. The first code is in the part that
  // gets answered and must stay in the table; the last is in the part that fails and must be named
  // beside the error, so that the reader knows what is still to be checked.
  const list = [first, ...Array.from({ length: 99 }, () => '11111111'), last].join('\n');
  await page.getByLabel('Lista de CUI-uri').fill(list);
  await page.getByLabel('Cifra de afaceri (ultimul an disponibil)').check();
  await page.getByRole('button', { name: 'Verifică la ANAF' }).click();
  await page.getByText(`Serverul se repornește. ${last}`).waitFor();
  const table = page.getByRole('region', { name: 'Rezultate verificare' });
  await table.getByText(String(first), { exact: true }).first().waitFor();
  expect(calls).toBe(2);
});
