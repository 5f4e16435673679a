/*
 * Checks what surrounds the pages: the company picker, menu, theme, notifications, sign-out, the
 * guided tour and the notices of the desktop application. Each test makes a person of its own in
 * the shared database and opens a browser with that sign-in, so one test's theme or tour does not
 * reach another. Where timing matters, a test holds back a script or waits for a response before
 * it goes on. Faults gathered by the browser are compared with an empty list wherever no refusal
 * is expected.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person, signIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
/**
 * Set together with the base once the server runs, so it can be used inside the tests but not
 * while the file loads.
 */
let app: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
  app = `${base}/app`;
});
afterAll(closeDatabase);

test('a user changes company and theme, reads a notification, and signs out', async () => {
  const { browser, userId } = await person(base);
  const db = getDatabase();
  const alfa = auditFile({ cui: '20518845', company_name: 'Alfa Materiale SRL' });
  // Two companies are needed, so that the picker has one to leave out and one to choose.
  const { importId } = await importFixture(db, alfa, { userId });
  await importFixture(db, auditFile({ company_name: 'Exemplu SRL' }), { userId });
  await db.run(
    "INSERT INTO notifications (user_id, type, title, message, link) VALUES (?, 'anaf_alert', 'Partener inactiv', 'Delta SRL', '/upload')",
    [userId],
  );

  const { page, faults } = await visit(browser);
  await page.goto(`${app}/upload`);
  await page.getByRole('button', { name: 'Selectează un import SAF-T pentru a începe' }).click();
  await page.getByRole('option', { name: 'Exemplu SRL' }).waitFor();
  await lookAt(page, 'cadru-firme');
  // Blanks belong to the name.
  await page.keyboard.type('alfa mat');
  // Enter may only follow when the list has been narrowed; before that it could pick the other
  // company.
  await page.getByRole('option', { name: 'Exemplu SRL' }).waitFor({ state: 'detached' });
  await page.keyboard.press('Enter');
  await page.waitForURL(`${app}/import/${importId}`);
  await page.getByRole('button', { name: 'Alfa Materiale SRL CUI: 20518845' }).waitFor();

  await page
    .getByRole('navigation', { name: 'Importul curent' })
    .getByRole('link', { name: 'Balanță' })
    .click();
  await page.getByRole('navigation', { name: 'Breadcrumb' }).getByText('Balanță').waitFor();
  // The heading has to hold the focus after the change of page, so that keyboard and screen reader
  // go on from there.
  await page.locator('h1:focus', { hasText: 'Balanță de Verificare' }).waitFor();
  expect(await page.title()).toMatch(/^Balanță · Alfa Materiale SRL · \d+\/\d{4}$/);
  // The new title must also be told in a status region. There may be several, so the texts are
  // taken as a list, and one of them has to equal the title in full.
  expect(await page.getByRole('status').allInnerTexts()).toContain(await page.title());
  await lookAt(page, 'cadru');

  // The choice has to reach the server before the reload, which could otherwise cut the request
  // short.
  const themeKept = page.waitForResponse('**/api/auth/theme');
  await page.getByRole('button', { name: 'Mod întunecat' }).click();
  await themeKept;
  await page.reload();
  // The button names the mode it leads to, so the light one on offer means that the dark one was
  // kept.
  await page.getByRole('button', { name: 'Mod luminos' }).waitFor();

  await page.getByRole('button', { name: '1 notificare necitită' }).click();
  await page.getByRole('button', { name: 'Partener inactiv' }).waitFor();
  await lookAt(page, 'cadru-notificari');
  await page.getByRole('button', { name: 'Partener inactiv' }).click();
  // The link of the notification, /upload, is taken as a path inside the application.
  await page.waitForURL(`${app}/upload`);
  await page.getByRole('button', { name: '0 notificări necitite' }).waitFor();

  await page.goto(`${app}/import-vechi/7`);
  await page.getByRole('heading', { name: 'Pagina nu există' }).waitFor();
  await lookAt(page, 'cadru-negasita');
  // Limited to the main part, because the menu has a link of the same name.
  await page.getByRole('main').getByRole('link', { name: 'Dashboard principal' }).click();
  await page.waitForURL(`${app}/`);

  const manual = page.getByRole('link', { name: 'Manual Utilizare' });
  expect(await manual.getAttribute('target')).toBe('_blank');
  // Fetched directly instead of following the new tab. The header must say inline, so that a
  // browser shows the manual rather than saving it.
  const pdf = await page.request.get(base + (await manual.getAttribute('href')));
  expect(pdf.headers()['content-disposition']).toContain('inline; filename="Manual_Corvanta.pdf"');

  await page.getByRole('button', { name: 'Deconectare' }).click();
  await page.waitForURL(`${app}/login`);
  // After signing out, the direct address of an import must lead to the sign-in page too.
  await page.goto(`${app}/import/${importId}/balanta`);
  await page.waitForURL(`${app}/login`);
  expect(faults).toEqual([]);
});

test('a page that takes its time says so', async () => {
  const { page } = await visit((await person(base)).browser);
  // The start page settles first, so that only the script asked for by the click below is held
  // back.
  await page.goto(`${app}/`, { waitUntil: 'networkidle' });
  // A placeholder until the promise is made: its function runs at once and puts the real resolve
  // here. Calling arrive later lets the held script through.
  let arrive = () => {};
  const held = new Promise<void>((resolve) => (arrive = resolve));
  await page.route('**/assets/Upload*.js', async (route) => held.then(() => route.continue()));
  await page.getByRole('link', { name: 'Verifică o declarație SAF-T' }).click();
  const bar = page.getByRole('progressbar', { name: 'Se încarcă...' });
  await bar.waitFor();
  arrive();
  await page.waitForURL(`${app}/upload`);
  await bar.waitFor({ state: 'detached' });
});

test('a sign-in that the server no longer accepts ends at the sign-in page', async () => {
  const { browser, userId } = await person(base);
  // Done after the sign-in, so the browser still holds one that was good when it was given.
  await getDatabase().run('UPDATE users SET is_active = 0 WHERE id = ?', [userId]);
  const { page } = await visit(browser);
  await page.goto(`${app}/upload`);
  await page.waitForURL(`${app}/login`);
  // Both entries have to be gone from the browser, not merely passed over.
  expect(await page.evaluate("['token', 'user'].map((key) => localStorage.getItem(key))")).toEqual([
    null,
    null,
  ]);
});

test('an administrator has a menu of their own and nothing of a company', async () => {
  const { browser } = await person(base, { role: 'admin' });
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/`);
  await page.waitForURL(`${app}/admin`);
  // Counting does not wait, so the frame has to be there before the absence of a link means
  // anything.
  await page.getByRole('button', { name: 'Deconectare' }).waitFor();
  expect(await page.getByRole('link', { name: 'Verifică o declarație SAF-T' }).count()).toBe(0);
  // Covers the company picker, both names of the theme button, the tour and the notifications.
  expect(await page.getByRole('button', { name: /Selectează|Mod |Tur|notific/ }).count()).toBe(0);
  await lookAt(page, 'cadru-administrator');
  expect(faults).toEqual([]);

  // Where a server without a watched folder refuses to tell of one.
  await page.getByRole('link', { name: 'Setări' }).click();
  await page.getByRole('heading', { name: 'Setări' }).waitFor();
});

test('the tour starts by itself once, and again when it is asked for', async () => {
  const { browser, userId } = await person(base, { onboarding_completed: 0 });
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/`);
  const card = page.getByRole('dialog');
  await card.getByText(/^Pas 1 \/ /).waitFor();
  await lookAt(page, 'tur-1');
  // Enter alone moves the tour on, from step 1 to 2 and then to 3.
  await page.keyboard.press('Enter');
  await card.getByRole('heading', { name: 'Meniul principal' }).waitFor();
  await page.keyboard.press('Enter');
  await card.getByRole('heading', { name: 'Butonul de verificare SAF-T' }).waitFor();
  await lookAt(page, 'tur-3');
  // Skipping has to be stored before the next sign-in asks whether the tour was seen.
  const told = page.waitForResponse('**/api/auth/onboarding-complete');
  await card.getByRole('button', { name: 'Sari peste' }).click();
  await told;
  expect(faults).toEqual([]);

  // The same person in a fresh browser: that the tour was seen must come from the server, not from
  // what the first browser kept.
  const { page: elsewhere } = await visit((await signIn(base, userId)).browser);
  // Waits until the network is quiet, so a tour that wrongly starts would have had its chance to
  // show.
  await elsewhere.goto(`${app}/upload`, { waitUntil: 'networkidle' });
  expect(await elsewhere.getByRole('dialog').count()).toBe(0);
  await elsewhere.goto(`${app}/upload?tour=1`);
  await elsewhere
    .getByRole('dialog')
    .getByText(/^Pas 1 \/ /)
    .waitFor();
  // The tour begins on the start page, whichever page it was asked for from.
  expect(elsewhere.url()).toBe(`${app}/`);
});

test('the desktop application tells of a new version, and of a failed search without one', async () => {
  const { page, faults } = await visit((await person(base)).browser);
  // The shell's bridge, whose events the test raises by their names.
  await page.addInitScript(`isDesktopShell = true;
    desktopBridge = new Proxy({ getVersion: async () => '1.9.0' }, {
      get: (own, name) => own[name] ?? ((listener) => void (globalThis[name] = listener)),
    });`);
  // On a busy machine its turn comes while the test still runs, and this server watches no folder.
  await page.route('**/api/watch/run*', (route) => route.fulfill({ json: { skipped: true } }));
  await page.goto(`${app}/upload`);
  await page.getByText('v1.9.0').waitFor();

  // Any name the bridge does not own gives back a function that stores its listener as a global of
  // that name. Once the page has called desktopBridge.onUpdateError(listener), the test can call
  // onUpdateError itself; until then there is nothing to call.
  await page.waitForFunction("'onUpdateError' in globalThis");
  await page.evaluate("onUpdateError('offline')");
  const failed = page.getByRole('dialog', { name: 'Eroare la actualizare. Încercați mai târziu.' });
  await failed.waitFor();
  // A failed search must not look like the offer of a new version.
  expect(await failed.getByText('Versiune nouă').count()).toBe(0);
  await failed.getByRole('button', { name: 'Închide' }).last().click();
  // The first dialog has to be gone before the next event, so that the two are not mixed up.
  await failed.waitFor({ state: 'hidden' });

  await page.evaluate("onUpdateAvailable({ version: '2.0.0', releaseNotes: '- Balanță mai rapidă' })");
  await page.getByRole('dialog', { name: 'Versiune nouă disponibilă' }).getByText('v2.0.0').waitFor();
  await lookAt(page, 'cadru-versiune-noua');
  expect(faults).toEqual([]);
});

test('in a narrow window the menu folds away and works from the keyboard', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit({ ...narrow, ...browser });
  // Holds the script of the page back, as in the test of the slow page, so that the menu can be
  // opened before the page arrives.
  let arrive = () => {};
  const slow = new Promise<void>((resolve) => (arrive = resolve));
  await page.route(/\/Upload-.*js$/, async (route) => slow.then(() => route.continue()));
  await page.goto(`${app}/upload`);
  const menu = page.getByRole('navigation', { name: 'Meniu principal' });
  expect(await menu.isVisible()).toBe(false);

  await page.getByRole('button', { name: 'Meniu' }).press('Enter');
  await menu.getByRole('link', { name: 'Dashboard principal' }).waitFor();
  // The page that arrives only now does not close it.
  arrive();
  await page.getByText('Import SAF-T & Declarații').waitFor();
  await lookAt(page, 'cadru-ingust-meniu');
  await page.keyboard.press('Escape');
  await menu.waitFor({ state: 'hidden' });
  // Nothing is focused by the test here: Enter opens the menu again only if Escape gave the focus
  // back to its button.
  await page.keyboard.press('Enter');
  await menu.getByRole('link', { name: 'Dashboard SAF-T' }).click();
  await page.waitForURL(`${app}/dashboard-saft`);
  await menu.waitFor({ state: 'hidden' });
  // This link leads to the page already shown, so the address does not change, and the menu must
  // close all the same.
  await page.getByRole('button', { name: 'Meniu' }).click();
  await menu.getByRole('link', { name: 'Dashboard SAF-T' }).click();
  await menu.waitFor({ state: 'hidden' });
  await lookAt(page, 'cadru-ingust');
  // As wide as the narrow window, so nothing sticks out.
  expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(390);
  expect(faults).toEqual([]);
});
