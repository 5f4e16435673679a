/*
 * Drives the D394 form in a browser against a test server, from the values it fills in by itself
 * to the XML that it hands over or refuses. One peer for the tax authority and one server are
 * shared by the tests, while each call of `open` brings a user and an import of its own. The tests
 * then change fields, wait for the page to answer, and keep pictures of it along the way.
 */
import { readFile } from 'node:fs/promises';
import type { BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { D394FormData } from '../../contract/generatedDeclarations.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { firmNamed, firms } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { smallFiles, smallFirms, smallFirmsAtAnaf } from '../fixtures/soundBooks/small/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  anaf = await startAnaf([...firms, ...smallFirmsAtAnaf()]);
  // The peer's address must be in the shared settings before the server starts, or a lookup could
  // go to the address that stood there before.
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await Promise.all([anaf.close(), closeDatabase()]);
});

/**
 * Makes a user, stores the file as that user's import, and opens the given page of it. The default
 * file is built anew at each call, so a test may change its file without touching another's. The
 * signed-in browser options are spread last and win over `options` where both set the same key.
 */
async function open(
  path: string,
  options: BrowserContextOptions = {},
  file = soundFile('services', '2025-08'),
) {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const visitor = await visit({ ...options, ...browser });
  await visitor.page.goto(`${base}/app/import/${importId}/${path}`);
  return { ...visitor, importId };
}

test('the D394 carries the activity that the tax authority knows of the firm, whoever empties the field', async () => {
  const { page, faults } = await open('generare-d394');
  const activity = page.getByLabel('CAEN principal');
  const { caen } = firmNamed('Someș Proiect SRL');
  // The field is filled after the page has opened, so its value is polled instead of read once.
  await expect.poll(() => activity.inputValue()).toBe(caen?.[0]);
  await page.getByText('Cumpărări taxare inversă', { exact: true }).waitFor();
  await page.getByText('Dedusă, de la furnizori cu TVA la încasare').waitFor();
  await lookAt(page, 'generare-d394');

  // The declaration is made anew for a whole code, not for each key, and nobody goes on with an earlier question.
  const asked: unknown[] = [];
  // The first question is recorded but neither continued nor answered, so it hangs until the page
  // drops it. From the second on they reach the server.
  await page.route('**/d394/preview', async (route) => {
    asked.push((route.request().postDataJSON() as D394FormData).caen);
    if (asked.length > 1) await route.continue();
  });
  // Listening begins before the field is emptied, so the failure cannot slip by unseen.
  const givenUp = page.waitForEvent('requestfailed');
  await activity.fill('');
  // Nothing tells of a question that is given up before it has left.
  await expect.poll(() => asked).toEqual(['']);
  // Four keys are pressed, yet the list may grow by '5610' alone: '5', '56' or '561' in it would
  // fail the comparison below.
  await activity.pressSequentially('5610');
  await givenUp;
  await expect.poll(() => asked).toEqual(['', '5610']);
  await activity.fill('');
  await expect.poll(() => asked).toEqual(['', '5610', '']);

  await page.getByLabel('Telefon').fill('0264 123 456');
  await page.getByLabel('Denumire reprezentant').fill('Ana Popescu');
  await lookAt(page, 'generare-d394-formular');
  const downloading = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  // The field was left empty, so the code in the XML must come from what the authority knows.
  expect(await readFile(await (await downloading).path(), 'utf8')).toContain(`caen="${caen?.[0]}"`);
  expect(faults).toEqual([]);
});

test('what only the declarant knows of a D394 is chosen beside its operations, and can be taken back', async () => {
  // The default is evaluated only when the list is empty, which makes a missing fixture fail here
  // and not further down.
  const [file = expect.fail()] = smallFiles('carrier');
  // Without a tax number and a region, this customer makes the page ask for the country and county
  // used below.
  const nobody = { registration_number: '0400000017', tax_registration_number: '', address_region: '' };
  file.customer('Rusu Dan', nobody);
  file.sale({ customer: 'Rusu Dan', lines: [{ account_id: '704', amount: 100, tax_code: '310344' }] });
  const { page, faults } = await open('generare-d394', {}, file);
  const operations = page.getByRole('region', { name: 'Operațiuni', exact: true });
  const insurer = operations.getByText('Asigurări Timiș SA');
  const choice = page.getByLabel('Se declară Asigurări Timiș SA');
  // Choosing 'AS' brings the insurer into the operations, and the empty choice takes it out again.
  // Both waits look inside that region only.
  await choice.selectOption('AS');
  await insurer.waitFor();
  await choice.scrollIntoViewIfNeeded();
  await lookAt(page, 'generare-d394-alegeri');
  await choice.selectOption('');
  await insurer.waitFor({ state: 'detached' });

  // His address names the country alone: the county is asked for, wherever the others live.
  await page.getByLabel('Țara partenerilor fără adresă').fill('DE');
  await page.getByLabel('Județul partenerilor fără adresă').selectOption('Cluj');
  await page.getByLabel('Întocmită de').selectOption('Persoană');
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  // The download is refused with a message that names the field still to be filled. The browser
  // reports that 409 as a fault too, so it is left out of the comparison below.
  await page.getByText(/Completați la „Date declarant”: .*„Codul celui care întocmește”/).waitFor();
  await lookAt(page, 'generare-d394-refuzat');
  expect(faults.filter((fault) => !fault.includes('409'))).toEqual([]);
});

test('a firm that joined VAT within the month sees which days are declared, and leaves imported goods out', async () => {
  const [file = expect.fail()] = smallFiles('importer');
  const supplier = 'Formosa Cycle Works Co';
  const lines = [{ account_id: '371', amount: 900, tax_code: '301104' }];
  file.purchase({ supplier, invoice_date: '2025-10-20', lines });
  // The peer's own record is changed in place, before `open` imports the file and loads the page.
  // With a start on 6 October, the page must declare the 6th to the 31st; the purchase of the 20th
  // falls inside.
  const own = anaf.firms.find(({ code }) => code === smallFirms.importer.code) ?? expect.fail();
  own.vat = { from: '2025-10-06' };
  const { page, faults } = await open('generare-d394', {}, file);
  await page.getByText('în zilele 06.10.2025 – 31.10.2025').waitFor();
  await page.getByText('Din zile fără înregistrare în scopuri de TVA').first().waitFor();
  const operations = page.getByRole('region', { name: 'Operațiuni', exact: true });
  await operations.getByText(supplier).waitFor();
  const choice = page.getByLabel(`Se declară bunurile de la ${supplier}`);
  await lookAt(page, 'generare-d394-zile');
  await choice.scrollIntoViewIfNeeded();
  await choice.selectOption('Nu, sunt importate');
  await operations.getByText(supplier).waitFor({ state: 'detached' });
  await lookAt(page, 'generare-d394-importuri');
  expect(faults).toEqual([]);
});

test('the page fits a phone', async () => {
  const { page } = await open('generare-d394', narrow);
  await page.getByText('Clinica Aurora SRL').waitFor();
  await lookAt(page, 'generare-d394-390');
  await page
    .getByRole('region', { name: /^Bunuri/ })
    .first()
    .scrollIntoViewIfNeeded();
  await lookAt(page, 'generare-d394-390-alegeri');
  await page.getByText('Rezumat pe tipuri').scrollIntoViewIfNeeded();
  await lookAt(page, 'generare-d394-390-jos');
  // `scrollWidth` grows beyond the window when anything sticks out sideways, so exactly 390 means
  // that nothing does.
  expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(390);
});
