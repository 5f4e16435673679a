/*
 * Covers the pages an accountant uses across many clients: the summary of firms, the portfolio
 * with its email addresses, and the comparison of periods. `takeOver` builds the clients by fixed
 * arithmetic on their position, so the tests can rely on exact counts and on what a given position
 * holds. Local peers take the place of ANAF, the mail server and the trade register, and the
 * settings point to them before the server starts. Each test signs in its own person, and so sees
 * just the clients imported for that person.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { auditFile, companyCode, credit, debit } from '../fixtures/auditFile.ts';
import { firms } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { startAnaf } from '../peers/anaf.ts';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

const visit = useBrowser();
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

beforeAll(async () => {
  [anaf, smtp, register] = [await startAnaf(), await startSmtpServer(), await startTradeRegister()];
  settings.outside.anaf = anaf.url;
  // The fields are written into the existing object, so code that already holds `settings.smtp`
  // sees them too.
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await closeDatabase();
  await Promise.all([anaf.close(), smtp.close(), register.close()]);
});

/** The clients of an accountant: large and small, with profits and losses, by the month and by the quarter. */
async function takeOver(userId: number, count: number) {
  // The firms of the fixture come first, and positions beyond them get an invented name and code.
  // Position 50, if the fixture does not reach it, becomes "Clientul 51 SRL" with a code made from
  // 4,001,550.
  const clients = Array.from({ length: count }, (_, n) => {
    const { name, code } = firms[n] ?? {
      name: `Clientul ${n + 1} SRL`,
      code: companyCode(4_000_000 + n * 31),
    };
    return { name, code };
  });
  for (const [n, { name, code }] of clients.entries()) {
    // Positions 0, 3, 6 and so on are declared with the prefix and the others without. The
    // returned `code` is bare in both cases.
    const header = { cui: n % 3 ? code : `RO${code}`, company_name: name };
    const file = auditFile(n % 7 === 3 ? { ...header, start_date: '2025-01-01' } : header);
    // Positions 0, 11, 22 and so on get 37 million of income, enough to outweigh the expense on
    // the next line where both apply.
    if (n % 11 === 0) file.post([debit('5121', 37_000_000), credit('704', 37_000_000)]);
    // The expense grows with the position: 9,000 at 1, 54,000 at 6. Among 60 clients it falls on
    // twelve, from 1 to 56 in steps of five. Position 11 also has the large income and stays in
    // profit, which leaves the 11 firms with a loss that the first test expects.
    if (n % 5 === 1) file.post([debit('612', 9000 * n), credit('401', 9000 * n)]);
    // Cash against a shareholder's loan touches the balance sheet but not the result, so it adds
    // no loss.
    if (n % 6 === 2) file.post([debit('5311', 17_000 * n), credit('4551', 17_000 * n)]);
    if (n % 2) file.post([debit('641', 400), credit('421', 400)]);
    if (n % 9 === 4) file.header.company_email = '';
    await importFixture(getDatabase(), file, { userId });
  }
  return clients;
}

test('an accountant sees who loses money', async () => {
  const { userId, browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/sinteza-firme`);
  await page.getByText('Nu există încă firme importate.').waitFor();
  // Position 1 carries the expense and none of the large income, so it is certain to be among the
  // losses.
  const loser = (await takeOver(userId, 60))[1]?.name ?? '';

  await page.reload();
  await page.getByText('60 din 60 firme afișate').waitFor();
  await lookAt(page, 'sinteza-firme');
  const table = page.getByRole('region', { name: 'Firme' });
  await page.getByRole('button', { name: 'Cu pierdere' }).click();
  await page.getByText('11 din 60 firme afișate').waitFor();
  // The name is typed in small letters, so the search must not depend on case. It narrows the loss
  // filter further, which is why going back has to show 1 of 60 and not 11.
  await page.getByLabel('Caută firme').fill(loser.toLowerCase());
  await table.getByRole('row').filter({ hasText: loser }).click();
  await page.waitForURL(/\/import\/\d+$/);
  await page.getByText(loser).first().waitFor();
  // "Back" finds the filters as they were.
  await page.goBack();
  await page.getByText('1 din 60 firme afișate').waitFor();
  await page.getByRole('button', { name: 'Șterge filtre' }).click();
  // The wait for the download starts before the click that causes it, so the event cannot slip by.
  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export XLS' }).click();
  expect((await saved).suggestedFilename()).toMatch(/^Sinteza_firme_\d{4}-\d\d-\d\d\.xlsx$/);
  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/sinteza-firme`);
  await phone.page.getByText('60 din 60 firme afișate').waitFor();
  await lookAt(phone.page, 'sinteza-firme-telefon');
  expect([...faults, ...phone.faults]).toEqual([]);
});

test('the address that an accountant notes for a client gets his report', async () => {
  const { userId, browser } = await person(base);
  const [, , client] = await takeOver(userId, 21);
  if (!client) throw new Error('No clients');
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/portofoliu-clienti`);
  await page.getByText('21 de clienți').waitFor();
  await lookAt(page, 'portofoliu');
  await page.getByLabel('Caută clienți').fill(client.code);
  await page.getByText('1 client', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Editează adresa de email' }).click();
  const address = page.getByLabel('Adresa de email');
  // The domain has no dot. The browser's own check of an email field would let that pass, so the
  // refusal has to come from the application.
  await address.fill('contabil@fara-punct');
  await page.keyboard.press('Enter');
  await page.getByText('Adresă de email invalidă.').waitFor();
  await lookAt(page, 'portofoliu-email');
  // `splice(0)` hands over the two faults of the refused address and empties the same array, so
  // the check at the end sees just what came later.
  expect(faults.splice(0)).toHaveLength(2);
  await address.fill('director@client.ro');
  await page.keyboard.press('Enter');
  await page.getByText('director@client.ro').waitFor();

  // The page of an import is addressed by its id, which is looked up by owner and name because
  // other tests import clients of the same names.
  const { id } = (await getDatabase().get<{ id: number }>(
    'SELECT id FROM imports WHERE user_id = ? AND company_name = ?',
    [userId, client.name],
  )) ?? { id: 0 };
  await page.goto(`${base}/app/import/${id}`);
  await page.getByRole('button', { name: 'Trimite pe email' }).click();
  await page.getByRole('dialog').getByText('la director@client.ro').waitFor();
  await page.getByRole('button', { name: 'Trimite', exact: true }).click();
  await page.getByText('Către: director@client.ro').waitFor();
  // Read from the mail peer, so the report has really left the server and was not merely announced
  // on the page.
  const mail = await smtp.mailTo('director@client.ro');
  expect([mail.subject, mail.attachments.length]).toEqual([
    expect.stringContaining(`Raport financiar SAF-T — ${client.name}`),
    1,
  ]);
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/portofoliu-clienti`);
  await phone.page.getByText('21 de clienți').waitFor();
  await lookAt(phone.page, 'portofoliu-telefon');
  expect(phone.faults).toEqual([]);
});

test('the months of a firm are compared', async () => {
  const { userId, browser } = await person(base);
  await takeOver(userId, 3);
  const { page, faults } = await visit(browser);
  let file = auditFile({ company_name: 'Atelierul Vechi SRL', start_date: '2025-01-01' });
  for (let month = 0; month < 5; month += 1) {
    await importFixture(getDatabase(), file, { userId });
    file = file.next();
    // The amount is posted after `next()`, so it belongs to the following file. The five imported
    // files carry 0, 0, 900, 1,800 and 2,700 extra, and the one made in the last pass is not
    // imported.
    file.post([debit('5121', 900 * month), credit('704', 900 * month)]);
  }
  await page.goto(`${base}/app/comparatie`);
  const firm = page.getByLabel('CUI Firmă');
  // This client was imported once, so there is nothing to compare and the page has to say so. The
  // next search, by part of a name, finds the firm with five files.
  await firm.fill(firms[1]?.name ?? '');
  await page.keyboard.press('Enter');
  await page.getByText('Există un singur import pentru acest CUI.').waitFor();
  await firm.fill('atelier');
  await page.keyboard.press('Enter');
  const months = page.getByRole('region', { name: 'Date comparative' });
  // A month after a quarter of the same turnover has not fallen.
  await months.getByRole('row').filter({ hasText: '4/2025' }).getByText('0,0%').first().waitFor();
  // May is the first month with extra income. Its 900 on top of April's 5,000 make the 18 percent.
  await months.getByRole('row').filter({ hasText: '5/2025' }).getByText('+18,0%').first().waitFor();
  await lookAt(page, 'comparatie-perioade');
  await months.scrollIntoViewIfNeeded();
  await lookAt(page, 'comparatie-perioade-tabel');
  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(page.url());
  await phone.page.getByText('Date comparative').first().waitFor();
  await lookAt(phone.page, 'comparatie-perioade-telefon');
  expect([...faults, ...phone.faults]).toEqual([]);
});
