/*
 * Checks the home page for a new user, a returning one, one whose list of imports fails to load
 * and one with an interrupted import. The tests share one server and database, and each signs in a
 * person of its own, so that imports of one test do not show up in another. State is prepared by
 * upload, by fixture or by direct writes to the database, always before the page that must show it
 * is opened.
 */
import type { Request } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { createImport } from '../../server/services/intake/uploadPipeline.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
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
afterAll(closeDatabase);

test('a new user is told what to do first, and did not wait for more than 150 KB', async () => {
  const { page, faults } = await visit((await person(base)).browser);
  const loaded: Request[] = [];
  // Only finished requests under the app's own address are counted, which leaves calls to the API
  // out of the sum.
  page.on('requestfinished', (request) => request.url().startsWith(`${app}/`) && loaded.push(request));
  await page.goto(`${app}/`);
  const upload = page.getByRole('link', { name: 'Încarcă fișierul' });
  await upload.waitFor();
  // Files that load after the link has appeared belong to the total as well, so the network must
  // be quiet before sizes are added up.
  await page.waitForLoadState('networkidle');
  await lookAt(page, 'acasa-nou');
  const sizes = await Promise.all(loaded.map(async (request) => (await request.sizes()).responseBodySize));
  // Guards the sum below: with nothing or next to nothing recorded, the limit would hold without
  // proving anything.
  expect(sizes.length).toBeGreaterThan(3);
  expect(sizes.reduce((sum, size) => sum + size)).toBeLessThan(150_000);

  await upload.click();
  await page.waitForURL(`${app}/upload`);
  expect(faults).toEqual([]);
});

test('a returning user sees where they stand, in the theme that they chose', async () => {
  const { userId, token, browser } = await person(base);
  const march = auditFile({ company_name: 'Alfa & Fiii SRL' });
  const april = march.next();
  // The changed closing balance no longer follows from the postings, which gives the newer month
  // an error to report.
  april.account('5121').closing_debit_balance = 7;
  const { run } = uploadsTo(base, token);
  // The files go up one after the other, April last, so that April is the newest import and heads
  // the list read below.
  for (const file of [march, april])
    await run('/api/upload-multi', 'files', { name: 'd406.xml', content: file.xml() });
  const [newest] = (await ask('GET', '/api/imports', { token })).body as {
    id: number;
    errors_count: number;
  }[];

  // One without problems, one with an alert, and one of whom the tax authority has said nothing.
  const checked = '2026-01-02 03:04:05';
  // The rows differ in `status_tva` and `alerta`: 1 without an alert, 0 with one, and null for no
  // answer. The card must therefore count three in total and one of each kind.
  await getDatabase().bulkInsert(
    'monitorizare_parteneri',
    ['user_id', 'cui', 'last_check', 'status_tva', 'alerta'],
    [
      [userId, '11', checked, 1, null],
      [userId, '22', checked, 0, 'NU este plătitor de TVA'],
      [userId, '33', checked, null, null],
    ],
  );

  const { page, faults } = await visit(browser);
  await page.goto(`${app}/`);
  await page.getByRole('heading', { name: 'Ultima verificare: Alfa & Fiii SRL' }).waitFor();
  const partners = page.locator('.card', { hasText: 'Monitorizare parteneri' }).locator('dl');
  await partners.waitFor();
  // Line breaks and the space around them become single spaces, so the whole card can be compared
  // as one sentence.
  expect((await partners.innerText()).split(/\s*\n\s*/).join(' ')).toBe(
    'Total 3 Cu alerte 1 Fără probleme 1 Neverificați 1',
  );
  await page.getByText(`Erori: ${newest?.errors_count}`).waitFor();
  await page.getByRole('img', { name: 'Rezultatele ultimelor verificări SAF-T' }).waitFor();
  await page.locator('.card', { hasText: 'Evoluția' }).getByText('Alfa & Fiii SRL').waitFor();
  await lookAt(page, 'acasa');

  // The wait is set up before the click and finished before the reload. Otherwise the page could
  // be loaded again before the choice was saved, and come back in the old theme.
  const themeKept = page.waitForResponse('**/api/auth/theme');
  await page.getByRole('button', { name: 'Mod întunecat' }).click();
  await themeKept;
  await page.reload();
  await page.getByRole('img', { name: 'Rezultatele ultimelor verificări SAF-T' }).waitFor();
  expect(await page.evaluate('document.documentElement.dataset.theme')).toBe('dark');
  await page.getByRole('link', { name: 'Vezi rezultatele' }).click();
  await page.waitForURL(`${app}/import/${newest?.id}/verificari`);
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${app}/`);
  await phone.page.getByRole('img', { name: 'Rezultatele ultimelor verificări SAF-T' }).waitFor();
  await lookAt(phone.page, 'acasa-telefon');
  expect(await phone.page.evaluate('document.documentElement.scrollWidth')).toBe(390);
  // Turned, and back again.
  for (const [width, height] of [
    [844, 390],
    [390, 844],
  ] as const) {
    // After each turn the width is polled, since charts and tables may need a moment to follow the
    // window.
    await phone.page.setViewportSize({ width, height });
    await expect.poll(() => phone.page.evaluate('document.documentElement.scrollWidth')).toBe(width);
  }
  expect(phone.faults).toEqual([]);
});

test('imports that did not load are not taken for none', async () => {
  const { page } = await visit((await person(base)).browser);
  // The failure is served once only, so that the second try reaches the server and finds that this
  // user really has no imports.
  await page.route(
    '**/api/imports',
    (route) => route.fulfill({ status: 500, json: { error: 'Baza de date nu răspunde' } }),
    { times: 1 },
  );
  await page.goto(`${app}/`);
  await page.getByText('Baza de date nu răspunde').waitFor();
  // Counted after the error is on the page: an invitation to begin would tell the user that their
  // imports are gone.
  expect(await page.getByText('Începeți cu un fișier SAF-T').count()).toBe(0);
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await page.getByText('Începeți cu un fișier SAF-T').waitFor();
});

test('an import that a stopped server never finished does not take the place of a company', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  await importFixture(db, auditFile({ company_name: 'Alfa Materiale SRL' }), { userId });
  const { importId } = await createImport(userId, 'oprit.xml', 'oprit.xml');
  // Puts the new import into the state of one that was broken off: marked as an error and without
  // a stored file. It never got a company name, so the page can only call it by its file name.
  await db.run("UPDATE imports SET status = 'error', file_path = NULL WHERE id = ?", [importId]);

  const { page } = await visit(browser);
  await page.goto(`${app}/dashboard-saft`);
  await page.getByRole('row', { name: 'oprit.xml' }).waitFor();
  await page.getByRole('link', { name: 'Dashboard principal' }).click();
  await page.getByRole('heading', { name: 'Ultima verificare: oprit.xml' }).waitFor();
  await page.getByText('Procesarea s-a întrerupt.').waitFor();
  // The company that was imported earlier must still be offered beside the interrupted import.
  await page.getByRole('button', { name: 'Alfa Materiale SRL' }).waitFor();
});
