/*
 * Takes the API pages through a browser: the life of a key from making to revoking, a key that
 * fails to load, and the public documentation. The tests share one server, but those that need an
 * account create their own, so a key made in one is not seen in another.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person, signIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

test('a key is made, shown, copied and taken back, and the examples follow it', async () => {
  const { userId, browser } = await person(base);
  const { page, context, faults } = await visit(browser);
  // Without these permissions the page's copy could not be read back from the clipboard below.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.goto(`${base}/app/api-integrare`);
  await page.getByText('Nu aveți o cheie API configurată.').waitFor();
  const example = page.locator('pre').first();
  expect(await example.innerText()).toContain('X-Api-Key: cv_xxxx..."');

  await page.getByRole('button', { name: 'Generează cheie API' }).click();
  await page.getByText('Cheie API generată cu succes').waitFor();
  const box = page.locator('code.code-block');
  const key = await box.innerText();
  expect(key).toMatch(/^cv_[\da-f]{60}$/);
  await page.getByRole('button', { name: 'Ascunde' }).click();
  // Hidden, the 63 characters shrink to 30: the first six, twenty dots and the last four. The
  // example beneath keeps the full key, as the next check shows.
  expect(await box.innerText()).toBe(`${key.slice(0, 6)}${'•'.repeat(20)}${key.slice(-4)}`);
  expect(await example.innerText()).toContain(key);
  await page.getByRole('button', { name: 'Copiază' }).first().click();
  await page.getByText('Cheie copiată în clipboard').waitFor();
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe(key);
  await lookAt(page, 'api-integrare');
  const { page: phone } = await visit({ ...narrow, ...(await signIn(base, userId)).browser });
  await phone.goto(`${base}/app/api-integrare`);
  await phone.getByText('Revocare').waitFor();
  await lookAt(phone, 'api-integrare-telefon');

  const mails = page.getByRole('switch');
  // The test starts from whatever the switch shows and expects the opposite, so it does not depend
  // on the default.
  const isOn = await mails.isChecked();
  await mails.click();
  await expect
    .poll(() => getDatabase().get('SELECT email_notifications FROM users WHERE id = ?', [userId]))
    .toEqual({ email_notifications: isOn ? 0 : 1 });
  // After a reload the switch can no longer rely on what the page remembered, so it has to show
  // the saved value.
  await page.reload();
  await mails.waitFor();
  expect(await mails.isChecked()).toBe(!isOn);

  await page.getByRole('button', { name: 'Revocare' }).click();
  // The button in the page and the one in the dialog have the same name; looking inside the dialog
  // picks the one that confirms.
  await page.getByRole('dialog').getByRole('button', { name: 'Revocare' }).click();
  await page.getByText('Cheia API a fost revocată').waitFor();
  await page.getByText('Nu aveți o cheie API configurată.').waitFor();
  expect(faults).toEqual([]);
});

test('a key that could not be read is not replaced unasked', async () => {
  const { browser } = await person(base);
  const { page } = await visit(browser);
  // Fails a single request, so that trying again reaches the server.
  await page.route('**/api/auth/api-key', (route) => route.fulfill({ status: 500 }), { times: 1 });
  await page.goto(`${base}/app/api-integrare`);
  await page.getByRole('button', { name: 'Încearcă din nou' }).waitFor();
  // A failed load must not look like having no key, or a click could replace one that exists.
  expect(await page.getByRole('button', { name: 'Generează cheie API' }).count()).toBe(0);
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await page.getByRole('button', { name: 'Generează cheie API' }).waitFor();
});

test('the documentation reads well on every screen', async () => {
  for (const [name, options] of Object.entries({ '': {}, '-telefon': narrow })) {
    const { page, faults } = await visit(options);
    await page.goto(`${base}/documentatie-api#lot`);
    expect(await page.locator('pre').first().innerText()).toContain(`${base}/api/v1/imports`);
    await lookAt(page, `documentatie-api${name}`);
    await page.getByText('Răspuns', { exact: true }).first().click();
    await page.getByText('POST /api/v1/upload/declaratii').scrollIntoViewIfNeeded();
    await lookAt(page, `documentatie-api-rute${name}`);
    // Above zero the page scrolls sideways: content 420 wide in a window of 390 gives 30 and
    // fails.
    expect(await page.evaluate('document.documentElement.scrollWidth - innerWidth')).toBeLessThanOrEqual(0);
    expect(faults).toEqual([]);
  }
});
