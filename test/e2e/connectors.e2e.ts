/*
 * Follows an API key from the accountant's page to the client who uses it. The accountant copies a
 * connector address, issues a client key for one firm and passes on a link; a browser without a
 * session opens the link, and the key found there is tried against the MCP server before it is
 * revoked. It is one long test because each step needs what the step before left on the page, in
 * the database or in the clipboard.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { makeApiKey } from '../../server/services/accounts/apiKeys.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { callTool, connectClients } from '../setup/mcpClients.ts';
import { person, signIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

test('an accountant connects the own AI service, and gives a client a connector to one firm', async () => {
  const { userId, browser } = await person(base);
  await importFixture(getDatabase(), soundFile('trading', '2025-08'), { userId });
  // The fixture is written straight into the database, so its status is set by hand instead of
  // running the verification.
  await getDatabase().run("UPDATE imports SET status = 'verified' WHERE user_id = ?", [userId]);
  const { page, context, faults } = await visit(browser);
  // Reading the clipboard from a page needs this permission, and copied() depends on it.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const copied = () => page.evaluate<string>('navigator.clipboard.readText()');
  await page.goto(`${base}/app/api-integrare`);
  await page.getByText('Întâi generează cheia API din secțiunea de mai sus').waitFor();

  const key = await makeApiKey(userId);
  // The key was made behind the page's back, so the page learns of it by loading again.
  await page.reload();
  await page.getByRole('button', { name: 'Copiază adresa', exact: true }).click();
  await page.getByText('Adresa conectorului a fost copiată în clipboard').waitFor();
  expect(await copied()).toBe(`${base}/api/mcp?api_key=${key}`);
  // The copied address carries the whole key, while the one on the screen must not show it.
  expect(await page.getByText('/api/mcp?api_key=').innerText()).not.toContain(key);

  await page.getByText('Nicio cheie de client emisă încă.').waitFor();
  const issue = page.getByRole('button', { name: 'Emite cheie' });
  // A key belongs to a firm, so none can be issued until one is chosen.
  expect(await issue.isDisabled()).toBe(true);
  await page.getByLabel('Firma', { exact: true }).click();
  await page.getByRole('option').last().click();
  await page.getByLabel('Etichetă').fill('Maria');
  await issue.click();
  await page.getByText('Cheie de client emisă').waitFor();
  await page.getByRole('button', { name: 'Revocă' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'conectori');
  // The same user signs in a second time, so the label "Maria" can reach the phone only by way of
  // the server.
  const { page: phone } = await visit({ ...narrow, ...(await signIn(base, userId)).browser });
  await phone.goto(`${base}/app/api-integrare`);
  await phone.getByText('Maria').waitFor();
  await phone.getByRole('button', { name: 'Revocă' }).scrollIntoViewIfNeeded();
  await lookAt(phone, 'conectori-telefon');

  await page.getByRole('button', { name: 'Copiază linkul pentru client' }).click();
  await page.getByText('Linkul a fost copiat').waitFor();
  const link = await copied();
  // Opened without the accountant's session, as the client has no account to sign in with.
  const { page: client } = await visit({});
  await client.goto(link);
  const address = await client.locator('#adresa').innerText();
  await lookAt(client, 'conector-ai');
  const { current } = await connectClients(base, new URL(address).searchParams.get('api_key') ?? '');
  // Shows that the issued key works, and must therefore run before the key is revoked below.
  expect((await callTool(current, 'lista_firme')).value).toHaveLength(1);
  // An address on another host, in base64 without its = padding. The page must refuse it and keep
  // the address field hidden.
  const foreign = btoa('https://exemplu.ro/api/mcp?api_key=cvc_00').replace(/=+$/, '');
  await client.goto(`${base}/conector-ai.html?c=${foreign}`);
  await client.getByText('Linkul nu conține o adresă valabilă.').waitFor();
  expect(await client.locator('#adresa').isVisible()).toBe(false);

  await page.getByRole('button', { name: 'Revocă' }).click();
  // Once the dialog is open, two buttons bear this name; the one inside it confirms.
  await page.getByRole('dialog').getByRole('button', { name: 'Revocă' }).click();
  await page.getByText('Nicio cheie de client emisă încă.').waitFor();
  expect(faults).toEqual([]);
});
