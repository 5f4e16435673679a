import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { hashPassword } from '../../server/services/accounts/passwords.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person, signIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
const password = 'parola Anei';
let base: string;
let app: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
  app = `${base}/app`;
});
afterAll(closeDatabase);

test('a new password keeps this window signed in and ends the sign-in elsewhere', async () => {
  const { userId, browser } = await personWithPassword();
  const { page, faults } = await visit(browser);
  const { page: elsewhere } = await visit({ ...narrow, ...(await signIn(base, userId)).browser });
  await page.goto(`${app}/setari`);
  await elsewhere.goto(`${app}/setari`);
  await lookAt(page, 'setari');
  await lookAt(elsewhere, 'setari-telefon');

  await changePassword(page, password, 'nouă');
  await page.getByText('Parola nouă trebuie să aibă minim 6 caractere.').waitFor();
  await changePassword(page, password, 'parola nouă', 'Parola nouă');
  await page.getByText('Parolele noi nu coincid.').waitFor();
  expect(faults).toEqual([]);
  await changePassword(page, 'alta', 'parola nouă');
  await page.getByText('Parola curentă este incorectă').waitFor();
  await lookAt(page, 'setari-parola-gresita');

  await changePassword(page, password, 'parola nouă');
  await page.getByText('Parola a fost schimbată cu succes!').waitFor();
  expect(await page.getByLabel('Parola curentă').inputValue()).toBe('');
  await page.reload();
  await page.getByRole('heading', { name: 'Schimbare parolă' }).waitFor();

  await elsewhere.reload();
  await elsewhere.waitForURL(`${app}/login`);
});

async function changePassword(page: Page, current: string, wanted: string, repeated = wanted): Promise<void> {
  await page.getByLabel('Parola curentă').fill(current);
  await page.getByLabel('Parola nouă', { exact: true }).fill(wanted);
  await page.getByLabel('Confirmă parola nouă').fill(repeated);
  await page.getByRole('button', { name: 'Schimbă parola' }).click();
}

async function personWithPassword() {
  const somebody = await person(base);
  await getDatabase().run('UPDATE users SET password_hash = ? WHERE id = ?', [
    await hashPassword(password),
    somebody.userId,
  ]);
  return somebody;
}
