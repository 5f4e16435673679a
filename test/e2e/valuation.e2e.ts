import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
import { importYears } from '../../server/services/registries/situatii/importYears.ts';
import { currentYear } from '../../server/utils/clock.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { startOpenData } from '../peers/openData.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
/**
 * Renamed to fit the fields of auditFile, to which both are passed on by name.
 */
const { name: company_name, code: cui } = firmNamed('Tâmplăria Făget SRL');
let base: string;
let portal: Awaited<ReturnType<typeof startOpenData>>;

beforeAll(async () => {
  // Keeps the log output of the preparation out of the test report.
  vi.spyOn(console, 'log').mockReturnValue();
  [portal, { base }] = await Promise.all([startOpenData(), startTestServer()]);
  // Comes before importYears, which has to find the address of the local portal already set.
  settings.outside.openData = portal.url;
  // Counted back from the current year, as is the year expected in the search result, so the test
  // does not age.
  await importYears([currentYear() - 2, currentYear() - 1]);
  // Gives the statements of this code the name that the tests look for, in capitals. The code is
  // text in the fixture and is turned into a number for the query.
  await getDatabase().run("UPDATE sf_situatii SET denumire = ?, judet = 'Cluj' WHERE cui = ?", [
    company_name.toUpperCase(),
    Number(cui),
  ]);
});
afterAll(() => Promise.all([portal.close(), closeDatabase()]));

test('an accountant takes along what a company may be worth', async () => {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), auditFile({ cui, company_name }), { userId });
  // Run directly, because importFixture stands in for an upload and the checks are wanted before
  // the page opens.
  await runAllVerifications(importId);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}`);
  const button = page.getByRole('button', { name: 'Evaluare companie' });
  await button.waitFor();
  await lookAt(page, 'sumar-evaluare');
  // The download may begin before click returns, so both are awaited together.
  const [file] = await Promise.all([page.waitForEvent('download'), button.click()]);
  // Blanks become underscores, letters with diacritics stay, and the period closes the name.
  expect(file.suggestedFilename()).toBe('Evaluare_Orientativa_Tâmplăria_Făget_SRL_03_2025.pdf');
  expect(faults).toEqual([]);
});

test('an administrator looks a company up, and those of its activity', async () => {
  const { browser } = await person(base, { role: 'admin' });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/admin/situatii-financiare`);
  // The code is accepted with its country prefix and a blank.
  await page.getByLabel('CUI', { exact: true }).fill(`RO ${cui}`);
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: company_name.toUpperCase() }).waitFor();
  await lookAt(page, 'situatii-istoric');

  await page.getByRole('tab', { name: 'Căutare / Top firme' }).click();
  await page.getByLabel('Cod CAEN').fill('3109');
  await page.getByLabel('Tip entitate').selectOption({ label: 'ONG-uri' });
  // Read while the other kind of entity is chosen: total income is the order there too, and it
  // still holds after the change back.
  expect(await page.getByLabel('Ordonează după').inputValue()).toBe('venituri_totale');
  await page.getByLabel('Tip entitate').selectOption({ label: 'Toate' });
  // More than one button answers to this name, and the last is the one of the search form.
  await page.getByRole('button', { name: 'Caută' }).last().click();
  const told = `41 de rezultate · an ${currentYear() - 1} · ordonate după venituri totale`;
  await page.getByText(told).waitFor();
  await lookAt(page, 'situatii-cautare');
  // "Back" and a copied link find the search again.
  await page.reload();
  await page.getByText(told).waitFor();
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  // The address alone carries the search into another window, with the same login and a narrow
  // screen.
  await phone.page.goto(page.url());
  await phone.page.getByText(told).waitFor();
  await lookAt(phone.page, 'situatii-telefon');
  await phone.page.getByRole('tab', { name: 'Istoric pe CUI' }).click();
  await phone.page.getByText('Valori în lei.').waitFor();
  await lookAt(phone.page, 'situatii-telefon-istoric');
});
