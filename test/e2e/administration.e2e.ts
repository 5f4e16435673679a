/*
 * Walks an administrator through the accounts and the statistics, on a wide screen and on a phone.
 * The server and one admin account are set up once and shared by both tests, while the rows behind
 * the figures are written straight into the database. The figures on the pages are therefore known
 * beforehand. The first test counts accounts, so users added before it would change its numbers.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { countAgain } from '../../server/services/corelatii/resultCounts.ts';
import { createUser } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let app: string;
let admin: Awaited<ReturnType<typeof person>>;

beforeAll(async () => {
  ({ base } = await startTestServer());
  app = `${base}/app`;
  admin = await person(base, { role: 'admin' });
});
afterAll(closeDatabase);

test('accounts are found, looked at and switched off', async () => {
  // With the administrator these make the 52 users of the heading.
  for (let i = 1; i <= 51; i += 1) await createUser(getDatabase(), `contabil${i}@exemplu.ro`);
  await getDatabase()
    .run(`UPDATE users SET signup_referrer = 'https://www.google.com/', company_name = 'Pâine SRL'
    WHERE email = 'contabil7@exemplu.ro'`);
  const { page, faults } = await visit(admin.browser);
  await page.goto(`${app}/`);
  // An administrator who opens the start page is taken to the administration instead.
  await page.waitForURL(`${app}/admin`);
  await page.getByRole('heading', { name: '52 de utilizatori' }).waitFor();
  await page.getByText('Pagina 1').waitFor();
  await lookAt(page, 'admin-utilizatori');

  await page.getByRole('searchbox').fill('contabil7@');
  await page.getByRole('heading', { name: '1 utilizator' }).waitFor();
  await page.getByRole('button', { name: 'Detalii despre contabil7@exemplu.ro' }).click();
  await page.getByRole('dialog').getByText('Pâine SRL').waitFor();
  await lookAt(page, 'admin-utilizator');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Dezactivează contul' }).click();
  await page.getByText('Cont dezactivat').waitFor();
  await page.getByText('inactiv', { exact: true }).waitFor();
  // Listening starts before the click, or a quick download could be missed.
  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export XLS' }).click();
  expect((await saved).suggestedFilename()).toMatch(/^utilizatori-\d{4}-\d\d-\d\d\.xlsx$/);
  expect(faults).toEqual([]);

  const { page: phone } = await visit({ ...admin.browser, ...narrow });
  await phone.goto(`${app}/admin`);
  // Still 52: an account that has been switched off is counted like the others.
  await phone.getByRole('heading', { name: '52 de utilizatori' }).waitFor();
  await lookAt(phone, 'admin-telefon');
});

test('statistics tell what is found at many firms, and who comes from where', async () => {
  const db = getDatabase();
  // The firm 33 is there twice on purpose. Four imports make three firms, which is what the ONRC
  // button must say, while Saga has three of the imports.
  for (const [cui, software] of [
    ['12345674', 'Saga'],
    ['33', 'Saga'],
    ['33', 'Saga'],
    ['44', 'Ciel'],
  ] as const) {
    const { lastInsertRowid: id } = await db.run(
      "INSERT INTO imports (user_id, filename, data_import, cui, software) VALUES (?, 'd406.xml', '2025-04-01', ?, ?)",
      [admin.userId, cui, software],
    );
    // Three findings for each import give Saga 3 × 3 = 9 and Ciel 3. The details matter as well:
    // the pages are expected to show a missing partner for the first text and Venituri (7x) for
    // account 707. The third has none, so empty details are covered, too.
    for (const [category, code, status, details] of [
      ['Verificare ONRC', 'ONRC-001', 'avertisment', 'CUI 45 (Pâine SRL, furnizor) nu a fost găsit.'],
      ['TaxCode eronat', 'CNT-017', 'eroare', 'Contul de venituri 707'],
      ['Balanță', 'BAL-001', 'eroare', ''],
    ] as const) {
      await db.run(
        `INSERT INTO verificari (import_id, categorie, regula, cod_regula, status, detalii, referinta_legala)
         VALUES (?, ?, '-', ?, ?, ?, 'Legea 26/1990')`,
        [id, category, code, status, details],
      );
    }
    // Comes after the three inserts, so that the counts have all findings of this import to go by.
    await countAgain(db, id, []);
  }
  // One row for each of the remaining tabs: a visit, an installed widget and an action in the log,
  // which puts the administrator into the usage table.
  await db.run(
    "INSERT INTO site_visits (path, referrer, ip) VALUES ('/', 'https://www.google.com/', '1.1.1.1')",
  );
  await db.run(
    "INSERT INTO widget_installs (domain, last_url) VALUES ('exemplu.ro', 'https://exemplu.ro/x')",
  );
  await db.run("INSERT INTO audit_log (user_id, action) VALUES (?, 'upload_saft')", [admin.userId]);

  const { page, faults } = await visit(admin.browser);
  await page.goto(`${app}/admin`);
  const open = (name: string) => page.getByRole('tab', { name }).click();
  await open('Neconcordanțe');
  await page.getByRole('button', { name: /Verificare ONRC.*3 firme/ }).click();
  await page.getByText('Pâine SRL').waitFor();
  await page.getByText('Partener (client/furnizor) negăsit').waitFor();
  await lookAt(page, 'admin-neconcordante');
  await open('Aplicații SAF-T');
  await page.getByRole('button', { name: /Saga.*9 neconc/ }).click();
  await page.getByRole('button', { name: 'TaxCode eronat' }).click();
  await page.getByText('Venituri (7x)').waitFor();
  await lookAt(page, 'admin-aplicatii');
  await page.getByRole('button', { name: 'Medie / import' }).click();
  // Ciel, with its single import, drops out of the list when it is ordered by the average per
  // import. The list changes some time after the click, hence the polling.
  await expect.poll(() => page.getByRole('button', { name: /Ciel/ }).count()).toBe(0);

  await open('Utilizare');
  await page.getByRole('cell', { name: 'Ana Pop' }).waitFor();
  await lookAt(page, 'admin-utilizare');
  await open('Widget');
  await page.getByRole('link', { name: 'exemplu.ro', exact: true }).waitFor();
  await lookAt(page, 'admin-widget');
  await open('Vizite site');
  await page.getByText('1 vizitator unic').waitFor();
  await lookAt(page, 'admin-vizite');
  expect(faults).toEqual([]);

  const { page: phone } = await visit({ ...admin.browser, ...narrow });
  // The tab is named in the address here, so the page has to open on it without a click.
  await phone.goto(`${app}/admin?tab=neconcordante`);
  await phone.getByRole('button', { name: /Verificare ONRC/ }).click();
  await phone.getByText('Pâine SRL').waitFor();
  await lookAt(phone, 'admin-neconcordante-telefon');
});
