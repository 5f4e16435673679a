import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase } from '../../server/config/database.ts';
import { testFolder } from '../setup/environment.ts';
import { lookAt, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

// Runs after the imports but before beforeAll starts the server, and keeps the working files
// inside the test folder.
process.env.WORK_BASE = join(testFolder, 'onrc-work');
const visit = useBrowser();
let register: Awaited<ReturnType<typeof startTradeRegister>>;
let base: string;

beforeAll(async () => {
  register = await startTradeRegister();
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await register.close();
  await closeDatabase();
});

test('a month of the trade register is loaded, also while its page is opened anew', async () => {
  const { page } = await visit((await person(base, { role: 'admin' })).browser);
  await page.goto(`${base}/app/admin/onrc`);
  const month = page.getByLabel('Data export');
  await month.fill('2026-05');
  await page.getByText('Introdu o dată în format YYYY.MM').waitFor();
  await month.fill('2026.05');
  await expect.poll(() => page.getByText('— Lipsește').count()).toBe(9);

  const folder = join(register.folder, '2026.04');
  // The files lie in the folder 2026.04 but are handed over for 2026.05. All nine that were marked
  // missing must arrive.
  await page.locator('input[type=file]').setInputFiles(readdirSync(folder).map((name) => join(folder, name)));
  await page.getByText('9 fișiere încărcate cu succes.').waitFor();
  await lookAt(page, 'admin-onrc');
  await page.getByRole('button', { name: 'Pornește importul' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Pornește' }).click();
  await page.waitForURL(/import=imp_/);
  // The address already carries the id of the import, so the reloaded page can pick up the running
  // one and follow it to its end.
  await page.reload();
  await page.getByText('Import finalizat!').waitFor({ timeout: 60_000 });
  await page.getByText('Import COMPLET').waitFor();

  // An end equal to the start is refused; 05:00 differs from it and is saved without a further
  // click.
  await page.getByLabel('până la ora').selectOption('21:00');
  await page.getByText('Ora de început și de sfârșit nu pot fi egale.').waitFor();
  await page.getByLabel('până la ora').selectOption('05:00');
  await page.getByText('Setări sincronizare salvate.').waitFor();
  // An id that belongs to no import must give a message, not an endless wait.
  await page.goto(`${base}/app/admin/onrc?import=imp_1`);
  await page.getByText('Job inexistent').waitFor();
});
