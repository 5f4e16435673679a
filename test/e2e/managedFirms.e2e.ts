/*
 * Walks through the list of firms, the sheet of one firm and the fiscal calendar as an accountant
 * would, on a wide and a narrow screen. The first test is one long chain: a firm is added, edited,
 * looked up, suspended and deleted, and each step builds on what the earlier ones left. Between
 * steps the database is written directly to set up what the pages must then show. The server and
 * the tax authority's test peer are started once for both tests.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
const bistro = firmNamed('Bistro Piața Mică SRL');
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  anaf = await startAnaf();
  // The address of the peer is set before the server starts and before a firm is looked up, so
  // lookups go to it.
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await anaf.close();
  await closeDatabase();
});

test('an accountant keeps the list of the firms whose books he has', async () => {
  const { userId, browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/firme`);
  await page.getByText('Nu există firme adăugate.').waitFor();
  await lookAt(page, 'firme-goala');

  // The import is stored before the button is pressed, so there is a firm to consider, and the
  // answer must still be that none is new.
  await importFixture(getDatabase(), soundFile('trading', '2025-08'), { userId });
  await page.getByRole('button', { name: 'Auto-populare din importuri' }).click();
  await page.getByText('Nu s-au găsit firme noi').waitFor();

  // The code is typed with its prefix and a space, while the card is sought by the bare code, so
  // both ways of writing must lead to the same firm.
  await page.getByLabel('CUI', { exact: true }).fill(`RO ${bistro.code}`);
  await page.keyboard.press('Enter');
  await page.getByText('Firmă adăugată cu succes').waitFor();
  // A locator is resolved anew at each use, so this one still works after the reload and the trips
  // to other pages.
  const card = page.locator('.firm', { hasText: bistro.code });
  await card.getByText('Plătitor TVA').waitFor();

  await card.getByRole('button', { name: 'Editează' }).click();
  await page.getByLabel('Email').fill('contact@bistro.ro');
  await lookAt(page, 'firme-editare');
  await page.keyboard.press('Enter');
  await card.getByText('contact@bistro.ro').waitFor();

  await card.getByRole('button', { name: 'Implicită' }).click();
  // The button is offered only while the firm is not the default, so its disappearance shows that
  // the choice was taken.
  await card.getByRole('button', { name: 'Implicită' }).waitFor({ state: 'detached' });
  await card.getByRole('button', { name: 'ANAF' }).click();
  await page.getByText(/^Date ANAF actualizate pentru BISTRO/).waitFor();
  await lookAt(page, 'firme');

  // What the tax authority calls a firm that has stopped for a while is not "active".
  await getDatabase().run(
    "UPDATE firme SET stare_activa = 0, stare_inregistrare = 'SUSPENDARE ACTIVITATE din data 2026-05-12' WHERE cui = ?",
    [bistro.code],
  );
  // The row was changed behind the page's back, so it has to be loaded again. The date inside the
  // stored text must come out in local form: 2026-05-12 as 12.05.2026.
  await page.reload();
  await card.getByText('SUSPENDARE ACTIVITATE din data 12.05.2026').waitFor();
  await card.getByRole('link', { name: 'Detalii' }).click();
  await page.getByText('Informații firmă').waitFor();
  await page.getByText('SUSPENDARE ACTIVITATE din data 12.05.2026').waitFor();
  await lookAt(page, 'firma-suspendata');
  await page.goBack();
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/firme`);
  await phone.page.getByText('contact@bistro.ro').waitFor();
  await lookAt(phone.page, 'firme-telefon');
  await phone.page.getByText('contact@bistro.ro').scrollIntoViewIfNeeded();
  await lookAt(phone.page, 'firme-telefon-lista');

  // 3 errors, 5 warnings and 92 passed make 100 checks, hence the 92% awaited below. There is no
  // WHERE, so all imports in the database get these counts.
  await getDatabase().run('UPDATE imports SET errors_count = 3, warnings_count = 5, ok_count = 92');
  await page.reload();
  // The rate picks out the firm that has the import; the one added by hand has none.
  await page.locator('.firm', { hasText: '92%' }).getByRole('link', { name: 'Detalii' }).click();
  const history = page.getByRole('region', { name: 'Istoric importuri SAF-T' });
  await history.getByText('92%').waitFor();
  await lookAt(page, 'firma');
  const sheet = page.url();
  await phone.page.goto(sheet);
  await phone.page.getByText('Ultima perioadă verificată').waitFor();
  await lookAt(phone.page, 'firma-telefon');
  await history.getByRole('button', { name: 'Vezi detalii' }).click();
  await page.waitForURL(/\/import\/\d+\/verificari/);
  await page.goBack();
  await page.getByRole('link', { name: '← Înapoi' }).last().click();

  // Takes the first run of digits from the card, so 'CUI: RO 123' would give '123'.
  const cui = /\d+/.exec((await card.getByText('CUI:').textContent()) ?? '')?.[0] ?? '';
  const db = getDatabase();
  // Shared by the three inserts below: owner and code are copied from the firm's own row, so the
  // new rows belong to the same user and firm. The order matters, as it must match the last two
  // columns of each insert.
  const ofOwner = 'user_id, cui FROM firme WHERE cui = ?';
  await db.run(`INSERT INTO efactura_firms (user_id, cif) SELECT ${ofOwner}`, [cui]);
  await db.run(`INSERT INTO mcp_chei_firma (api_key, user_id, cui) SELECT 'key', ${ofOwner}`, [cui]);
  await db.run(
    `INSERT INTO efactura_invoices (anaf_id, directie, user_id, cif) SELECT '1', 'primita', ${ofOwner}`,
    [cui],
  );
  // The invoices, the key and the e-Factura entry are in place before this click, because the
  // dialog is expected to offer to stop them too.
  await card.getByRole('button', { name: /^Șterge firma/ }).click();
  await page.getByLabel('Oprește și preluarea facturilor noi din e-Factura și conectorul').waitFor();
  await lookAt(page, 'firma-stergere');
  // The exact name is needed, since the buttons on the cards begin with the same word.
  await page.getByRole('button', { name: 'Șterge', exact: true }).click();
  await card.waitFor({ state: 'detached' });
});

test('the calendar tells what is due from this month on', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  // To a new account nothing is news; months later it would be.
  await page.goto(`${base}/app/`);
  // The mark has to be stored under the real date before the clock is set, or the news would count
  // as unseen and could cover the calendar.
  await page.waitForFunction("Object.keys(localStorage).some((key) => key.startsWith('whatsnewSeen'))");
  // A fixed day keeps the deadlines the same whenever the test is run.
  await page.clock.setFixedTime(new Date('2027-05-03T09:00:00Z'));
  await page.goto(`${base}/app/calendar-fiscal`);
  const table = page.getByRole('region', { name: 'Termene fiscale' });
  // Either wording will do, and both may occur several times; first() keeps the wait from failing
  // on more than one match.
  await table.getByText('Azi!').or(table.getByText('1 zi')).first().waitFor();
  await lookAt(page, 'calendar-fiscal');
  await page.getByLabel('Luna').selectOption('Iulie');
  await page.getByLabel('Frecvența').selectOption('Semestrial');
  // July has no half-yearly deadline, so the two filters together must give the empty message, and
  // Reset must bring the rows back.
  await table.getByText('Niciun termen pentru filtrele selectate.').waitFor();
  await page.getByRole('button', { name: 'Reset' }).click();
  await table.getByText('D300 — Decont TVA').first().waitFor();
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/calendar-fiscal`);
  await phone.page.getByRole('region', { name: 'Termene fiscale' }).scrollIntoViewIfNeeded();
  await lookAt(phone.page, 'calendar-fiscal-telefon');
});
