import { afterAll, beforeAll, expect, test } from 'vitest';
import { auditFile } from '../fixtures/auditFile.ts';
import { createUser, importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let app: string;

beforeAll(async () => {
  app = `${(await startTestServer()).base}/app`;
});

afterAll(async () => {
  const { closeDatabase } = await import('../../server/config/database.ts');
  await closeDatabase();
});

/** Somebody with an account, and the browser of theirs in which they signed in. */
async function person(account: { role?: 'user' | 'admin'; onboarding_completed?: number } = {}) {
  const { getDatabase } = await import('../../server/config/database.ts');
  const { generateToken } = await import('../../server/services/tokens.ts');
  const { readSafeUser } = await import('../../server/services/accounts.ts');
  const db = getDatabase();
  const userId = await createUser(db);
  await db.run('UPDATE users SET role = ?, onboarding_completed = ? WHERE id = ?', [
    account.role ?? 'user',
    account.onboarding_completed ?? 1,
    userId,
  ]);

  const signedIn = async () => {
    const user = await readSafeUser(userId);
    const localStorage = [
      { name: 'token', value: user ? generateToken(user) : '' },
      { name: 'user', value: JSON.stringify(user) },
    ];
    return { storageState: { cookies: [], origins: [{ origin: new URL(app).origin, localStorage }] } };
  };
  return { db, userId, signedIn };
}

test('a user changes company and theme, reads a notification, and signs out', async () => {
  const { db, userId, signedIn } = await person();
  const alfa = auditFile({ cui: '20518845', company_name: 'Alfa Materiale SRL' });
  const { importId } = await importFixture(db, alfa, { userId });
  await importFixture(db, auditFile({ company_name: 'Exemplu SRL' }), { userId });
  await db.run(
    "INSERT INTO notifications (user_id, type, title, message, link) VALUES (?, 'anaf_alert', 'Partener inactiv', 'Delta SRL', '/upload')",
    [userId],
  );

  const { page, faults } = await visit(await signedIn());
  await page.goto(`${app}/dashboard-saft`);
  await page.getByRole('button', { name: 'Selectează un import SAF-T pentru a începe' }).click();
  await page.getByRole('menuitem', { name: 'Exemplu SRL' }).waitFor();
  await lookAt(page, 'cadru-firme');
  await page.getByRole('menuitem', { name: 'Alfa Materiale SRL' }).click();
  await page.waitForURL(`${app}/import/${importId}`);
  await page.getByRole('button', { name: 'Alfa Materiale SRL CUI: 20518845' }).waitFor();

  await page
    .getByRole('navigation', { name: 'Importul curent' })
    .getByRole('link', { name: 'Balanță' })
    .click();
  await page.getByRole('navigation', { name: 'Breadcrumb' }).getByText('Balanță').waitFor();
  await lookAt(page, 'cadru-luminos');

  const themeKept = page.waitForResponse('**/api/auth/theme');
  await page.getByRole('button', { name: 'Mod întunecat' }).click();
  await themeKept;
  await page.reload();
  await page.getByRole('button', { name: 'Mod luminos' }).waitFor();
  await lookAt(page, 'cadru-intunecat');

  await page.getByRole('button', { name: '1 notificări necitite' }).click();
  await page.getByRole('button', { name: 'Partener inactiv' }).waitFor();
  await lookAt(page, 'cadru-notificari');
  await page.getByRole('button', { name: 'Partener inactiv' }).click();
  await page.waitForURL(`${app}/upload`);
  await page.getByRole('button', { name: '0 notificări necitite' }).waitFor();

  await page.getByRole('button', { name: 'Deconectare' }).click();
  await page.waitForURL(`${app}/login`);
  await page.goto(`${app}/import/${importId}/balanta`);
  await page.waitForURL(`${app}/login`);
  expect(faults).toEqual([]);
});

test('a sign-in that the server no longer accepts ends at the sign-in page', async () => {
  const { db, userId, signedIn } = await person();
  const browser = await signedIn();
  await db.run('UPDATE users SET is_active = 0 WHERE id = ?', [userId]);
  const { page } = await visit(browser);
  await page.goto(`${app}/upload`);
  await page.waitForURL(`${app}/login`);
  expect(await page.evaluate('localStorage.length')).toBe(0);
});

test('an administrator has a menu of their own and nothing of a company', async () => {
  const { signedIn } = await person({ role: 'admin' });
  const { page, faults } = await visit(await signedIn());
  await page.goto(`${app}/`);
  await page.waitForURL(`${app}/admin`);
  await page.getByRole('button', { name: 'Deconectare' }).waitFor();
  expect(await page.getByRole('link', { name: 'Verifică o declarație SAF-T' }).count()).toBe(0);
  expect(await page.getByRole('button', { name: /Selectează|Mod |Tur|notific/ }).count()).toBe(0);
  await lookAt(page, 'cadru-administrator');
  expect(faults).toEqual([]);
});

test('the tour starts by itself once, and again when it is asked for', async () => {
  const { signedIn } = await person({ onboarding_completed: 0 });
  const { page, faults } = await visit(await signedIn());
  await page.goto(`${app}/`);
  const card = page.getByRole('dialog');
  await card.getByText('Pas 1 / 5').waitFor();
  await lookAt(page, 'tur-1');
  await page.keyboard.press('Enter');
  await card.getByRole('heading', { name: 'Meniul principal' }).waitFor();
  await page.keyboard.press('Enter');
  await card.getByRole('heading', { name: 'Butonul de verificare SAF-T' }).waitFor();
  await lookAt(page, 'tur-3');
  const told = page.waitForResponse('**/api/auth/onboarding-complete');
  await card.getByRole('button', { name: 'Sari peste' }).click();
  await told;
  expect(faults).toEqual([]);

  const { page: elsewhere } = await visit(await signedIn());
  await elsewhere.goto(`${app}/upload`, { waitUntil: 'networkidle' });
  expect(await elsewhere.getByRole('dialog').count()).toBe(0);
  await elsewhere.goto(`${app}/upload?tour=1`);
  await elsewhere.getByRole('dialog').getByText('Pas 1 / 5').waitFor();
  expect(elsewhere.url()).toBe(`${app}/`);
});

test('in a narrow window the menu folds away and works from the keyboard', async () => {
  const { signedIn } = await person();
  const { page, faults } = await visit({ ...narrow, ...(await signedIn()) });
  await page.goto(`${app}/upload`);
  const menu = page.getByRole('navigation', { name: 'Meniu principal' });
  expect(await menu.isVisible()).toBe(false);

  await page.getByRole('button', { name: 'Meniu' }).press('Enter');
  await menu.getByRole('link', { name: 'Dashboard principal' }).waitFor();
  await lookAt(page, 'cadru-ingust-meniu');
  await page.keyboard.press('Escape');
  await menu.waitFor({ state: 'hidden' });
  await page.keyboard.press('Enter');
  await menu.getByRole('link', { name: 'Dashboard SAF-T' }).click();
  await page.waitForURL(`${app}/dashboard-saft`);
  await menu.waitFor({ state: 'hidden' });
  await lookAt(page, 'cadru-ingust');
  expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(390);
  expect(faults).toEqual([]);
});
