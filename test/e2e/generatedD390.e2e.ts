/*
 * Checks the page that turns an import into a D390 declaration, from the operations it lists to
 * the downloaded XML and the preview. A local peer answers for the tax authority, and its address
 * is put into the settings before the server starts. Each test hands a file of books to a helper
 * that creates a person, imports the file and opens the page, so no test sees another's import.
 * The cases cover a month with trade in the Union, a quarter and an import without such trade.
 */
import { readFile } from 'node:fs/promises';
import type { BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { auditFile, type AuditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await Promise.all([anaf.close(), closeDatabase()]);
});

async function open(file: AuditFile, options: BrowserContextOptions = {}) {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  // The sign-in comes last, so that options such as the narrow window cannot replace it.
  const visitor = await visit({ ...options, ...browser });
  await visitor.page.goto(`${base}/app/import/${importId}/generare-d390`);
  return { ...visitor, importId };
}

test('an import becomes a D390: its operations, the file to be filed and its preview', async () => {
  const { page, context, faults, importId } = await open(soundFile('services', '2025-08'));
  const operations = page.getByRole('region', { name: 'Operațiuni intracomunitare' });
  await operations.getByText('Baustudio Linz GmbH').waitFor();
  await page.getByPlaceholder('Caută partener...').fill('ie');
  // Polled, since the filter may take effect a moment after the typing. The last of the three rows
  // holds the total of what is left.
  await expect.poll(() => operations.getByRole('row').count()).toBe(3);
  expect(await operations.getByRole('row').last().innerText()).toMatch(/Total filtrat\s+1\.572/);

  expect(await page.getByLabel('Luna').inputValue()).toBe('8');
  // No address is typed by the test; it waits until the page has one.
  await expect.poll(() => page.getByLabel('Adresa').inputValue()).not.toBe('');
  // Exact, because 'Prenume declarant' contains this label and would match as well.
  await page.getByLabel('Nume declarant', { exact: true }).fill('Pop & Fiii');
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  await page.getByText('Completați la „Date declarant”: „Prenume declarant”, „Funcție”.').waitFor();
  await lookAt(page, 'generare-d390');
  // The refusal for the missing fields is expected with status 409, and any other fault fails
  // here. splice(0) also empties the list, so the check further down sees only what came later.
  expect(faults.splice(0).filter((fault) => !fault.includes('409'))).toEqual([]);

  await page.getByLabel('Prenume declarant').fill('Ana');
  await page.getByLabel('Funcție').fill('Administrator');
  const downloading = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  const file = await downloading;
  expect(await page.getByText('Completați la').count()).toBe(0);
  // The name ends with the year and the month, the month without a leading zero.
  expect(file.suggestedFilename()).toBe('D390_57618731_2025_8.xml');
  const xml = await readFile(await file.path(), 'utf8');
  // The ampersand typed into the name has to arrive escaped, or the file would not be valid XML.
  expect(xml).toContain('luna="8" an="2025" d_rec="0" nume_declar="Pop &amp; Fiii"');

  // The preview opens in a new tab, which the context reports and the page does not. Its address
  // is polled, as a new tab may not have the final one at once.
  const opening = context.waitForEvent('page');
  await page.getByRole('button', { name: 'Previzualizare PDF' }).click();
  await expect.poll(async () => (await opening).url()).toMatch(/^blob:/);
  expect(faults).toEqual([]);

  // The page stays open while its import disappears, so the next download must fail and show both
  // the general message and the server's reason.
  await getDatabase().run('DELETE FROM imports WHERE id = ?', [importId]);
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  await page.getByText('Eroare la generare XML').waitFor();
  await page.getByText('Import negăsit').waitFor();
});

/** A quarter whose trade with the Union is in its first month. */
function quarter(): AuditFile {
  const file = auditFile({ start_date: '2025-01-01' });
  const sold = [
    ['Dreieck GmbH', '01DE294410871', 12_400, '310304'],
    ['Alföld Kerékpár Kft', '01HU24718835', 5300, '310304'],
    ['Möbelhaus Kessler GmbH', '01DE811204573', 7650, '310301'],
  ] as const;
  for (const [customer, code, amount, tax_code] of sold) {
    // The country is read from the code after its first two characters: '01DE294410871' gives
    // 'DE'.
    file.customer(customer, { registration_number: code, address_country: code.slice(2, 4) });
    file.sale({
      customer,
      invoice_date: '2025-01-10',
      lines: [{ account_id: '707', amount, tax_code }],
    });
  }
  return file;
}

test.each([
  ['generare-d390-trimestru', {}],
  ['generare-d390-390', narrow],
])(
  'the page has the month that is declared, and what is chosen or wrong in it: %s',
  async (name, options) => {
    const { page, faults } = await open(quarter(), options);
    await page.getByText('Importul cuprinde 3 luni').waitFor();
    // The month chosen at first has no trade, since all the sales are dated 10 January; choosing
    // '01' brings them up.
    await page.getByText('Nicio operațiune găsită').waitFor();
    await page.getByLabel('Luna').selectOption('01');
    await page
      .getByText('Codul de TVA DE 811204573 al partenerului „Möbelhaus Kessler GmbH” este greșit.')
      .waitFor();
    const operations = page.getByRole('region', { name: 'Operațiuni intracomunitare' });
    // This sale is not among the operations until the person chooses how to declare it; 'T' then
    // puts it there.
    expect(await operations.getByText('Dreieck GmbH').count()).toBe(0);
    await page.getByLabel('Se declară Dreieck GmbH').selectOption('T');
    await operations.getByText('Dreieck GmbH').waitFor();
    await lookAt(page, name);
    await page.getByText('Posibile operațiuni triunghiulare').first().scrollIntoViewIfNeeded();
    await lookAt(page, `${name}-jos`);
    // Zero means that the page is no wider than the window. It is compared together with the
    // faults, so a failure shows both.
    const width = await page.evaluate<number>('document.documentElement.scrollWidth - innerWidth');
    expect([width, faults]).toEqual([0, []]);
  },
);

test('an import without trade in the Union makes no D390', async () => {
  const { page, faults } = await open(auditFile());
  await page.getByText('Nu au fost identificați parteneri din UE').waitFor();
  // Read after the message is shown, because counting does not wait for the page.
  expect(await page.getByRole('button', { name: 'Descarcă XML' }).count()).toBe(0);
  await lookAt(page, 'generare-d390-gol');
  expect(faults).toEqual([]);
});
