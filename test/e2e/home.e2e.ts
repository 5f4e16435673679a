import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SignedIn } from '../../contract/account.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { startTestServer } from '../setup/server.ts';
import { uploadsTo } from '../setup/uploads.ts';

const visit = useBrowser();
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let base: string;
let app: string;

beforeAll(async () => {
  ({ ask, base } = await startTestServer());
  app = `${base}/app`;
});

afterAll(async () => {
  const { closeDatabase } = await import('../../server/config/database.ts');
  await closeDatabase();
});

/** A user who knows the application, and browsers in which they are signed in. */
async function user(email: string) {
  const { getDatabase } = await import('../../server/config/database.ts');
  const credentials = { email, password: 'o parolă bună' };
  await ask('POST', '/api/auth/register', { body: credentials });
  await getDatabase().run('UPDATE users SET email_verified = 1, onboarding_completed = 1 WHERE email = ?', [
    email,
  ]);
  const signedIn = (await ask('POST', '/api/auth/login', { body: credentials })).body as SignedIn;
  const localStorage = [
    { name: 'token', value: signedIn.token },
    { name: 'user', value: JSON.stringify(signedIn.user) },
  ];
  const storageState = { cookies: [], origins: [{ origin: base, localStorage }] };
  return {
    token: signedIn.token,
    browser: (options?: BrowserContextOptions) => visit({ ...options, storageState }),
  };
}

test('a new user is told what to do first, and did not wait for more than 150 KB', async () => {
  const { page, faults } = await (await user('nou@exemplu.ro')).browser();
  const loaded = new Set<string>();
  page.on('response', (response) => {
    const [, file] = response.url().split('/app/assets/');
    if (file) loaded.add(file);
  });
  await page.goto(`${app}/`);
  const upload = page.getByRole('link', { name: 'Încarcă fișierul' });
  await upload.waitFor();
  await page.waitForLoadState('networkidle');
  await lookAt(page, 'acasa-nou');
  const built = (file: string) => readFileSync(join('client/dist/assets', file));
  const compressed = [...loaded].reduce((sum, file) => sum + gzipSync(built(file)).length, 0);
  expect(loaded.size).toBeGreaterThan(2);
  expect(compressed).toBeLessThan(150_000);

  await upload.click();
  await page.waitForURL(`${app}/upload`);
  expect(faults).toEqual([]);
});

test('a returning user sees where they stand, in the theme that they chose', async () => {
  const { token, browser } = await user('ana@exemplu.ro');
  const march = auditFile({ company_name: 'Alfa & Fiii SRL' });
  const april = march.next();
  april.account('5121').closing_debit_balance = 7;
  const { run } = uploadsTo(base, token);
  for (const file of [march, april])
    await run('/api/upload-multi', 'files', { name: 'd406.xml', content: file.xml() });
  const [newest] = (await ask('GET', '/api/imports', { token })).body as {
    id: number;
    errors_count: number;
  }[];

  const { page, faults } = await browser();
  await page.goto(`${app}/`);
  await page.getByRole('heading', { name: 'Ultima verificare: Alfa & Fiii SRL' }).waitFor();
  await page.getByText(`Erori: ${newest?.errors_count}`).waitFor();
  await page.getByRole('img', { name: 'Rezultatele ultimelor verificări SAF-T' }).waitFor();
  await lookAt(page, 'acasa');

  const themeKept = page.waitForResponse('**/api/auth/theme');
  await page.getByRole('button', { name: 'Mod întunecat' }).click();
  await themeKept;
  await page.reload();
  await page.getByRole('img', { name: 'Rezultatele ultimelor verificări SAF-T' }).waitFor();
  expect(await page.evaluate('document.documentElement.dataset.theme')).toBe('dark');
  await lookAt(page, 'acasa-intunecat');
  await page.getByRole('link', { name: 'Vezi rezultatele' }).click();
  await page.waitForURL(`${app}/import/${newest?.id}/verificari`);
  expect(faults).toEqual([]);

  const phone = await browser(narrow);
  await phone.page.goto(`${app}/`);
  await phone.page.getByRole('img', { name: 'Rezultatele ultimelor verificări SAF-T' }).waitFor();
  await lookAt(phone.page, 'acasa-telefon');
  expect(await phone.page.evaluate('document.documentElement.scrollWidth')).toBe(390);
  expect(phone.faults).toEqual([]);
});

test('imports that did not load are not taken for none', async () => {
  const { page } = await (await user('dan@exemplu.ro')).browser();
  await page.route(
    '**/api/imports',
    (route) => route.fulfill({ status: 500, json: { error: 'Baza de date nu răspunde' } }),
    { times: 1 },
  );
  await page.goto(`${app}/`);
  await page.getByText('Baza de date nu răspunde').waitFor();
  expect(await page.getByText('Începeți cu un fișier SAF-T').count()).toBe(0);
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await page.getByText('Începeți cu un fișier SAF-T').waitFor();
});
