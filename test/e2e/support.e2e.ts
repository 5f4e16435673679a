import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let app: string;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;

beforeAll(async () => {
  smtp = await startSmtpServer({ refuseRecipient: 'mort@exemplu.ro' });
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  ({ base } = await startTestServer());
  app = `${base}/app`;
});
afterAll(async () => {
  await smtp.close();
  await closeDatabase();
});

test('a question is asked, answered and closed', async () => {
  const { userId, browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/suport`);
  await page.getByText('Nu ai niciun tichet.').waitFor();
  await lookAt(page, 'suport');
  await page.getByRole('button', { name: '+ Tichet nou' }).click();
  await page.getByLabel('Subiect').fill('Nu găsesc balanța');
  // Blanks alone do not count as a message. The subject stays filled in while the message is
  // corrected.
  await page.getByLabel('Mesaj').fill('   ');
  await page.getByRole('button', { name: 'Trimite tichetul' }).click();
  await page.getByText('Completează subiectul și mesajul').waitFor();
  await page.getByLabel('Prioritate').selectOption('Ridicată');
  await page.getByLabel('Mesaj').fill('Am încărcat fișierul.\nUnde este balanța?');
  await lookAt(page, 'suport-nou');
  await page.getByRole('button', { name: 'Trimite tichetul' }).click();
  await page.getByRole('heading', { name: 'Nu găsesc balanța' }).waitFor();
  expect((await smtp.mailTo('suport@corvanta.ro')).subject).toBe('Tichet nou: Nu găsesc balanța');

  // The admin gets a window of their own, so both sides stay signed in throughout and their faults
  // are kept apart.
  const { page: desk, faults: deskFaults } = await visit((await person(base, { role: 'admin' })).browser);
  await desk.goto(`${app}/admin?tab=tickets`);
  const tab = desk.getByRole('tab', { name: 'Tichete' });
  // The tab ends in the number of waiting tickets, here 1. It may arrive after the page, hence the
  // polling; once the answer is sent and the ticket closed, the 1 must go away.
  await expect.poll(() => tab.innerText()).toMatch(/1$/);
  await lookAt(desk, 'admin-tichete');
  await desk.getByRole('button', { name: 'Deschide tichetul' }).click();
  await desk.getByLabel('Răspuns', { exact: true }).fill('În meniul importului, la „Balanță”.');
  await desk.getByLabel('După răspuns, tichetul este').selectOption('Închis');
  await lookAt(desk, 'admin-tichet');
  await desk.getByRole('button', { name: 'Trimite răspuns' }).click();
  await desk.getByText('Răspuns trimis').waitFor();
  await expect.poll(() => tab.innerText()).not.toMatch(/1/);
  await desk.goBack();
  await desk.getByText('Închis').waitFor();

  // The answer goes to the address of the account, which is read from the database by the id of
  // the person.
  const owner = await getDatabase().get<{ email: string }>('SELECT email FROM users WHERE id = ?', [userId]);
  expect((await smtp.mailTo(owner?.email ?? '')).subject).toBe('Răspuns la tichet: Nu găsesc balanța');
  await page.goto(`${app}/suport`);
  await page.getByRole('button', { name: '1 notificare necitită' }).click();
  await page.getByText('Ai primit un răspuns la "Nu găsesc balanța"').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Deschide tichetul' }).click();
  await page.getByText('În meniul importului').waitFor();
  await page.getByText('Acest tichet este închis.').waitFor();
  await lookAt(page, 'suport-tichet');
  expect([faults, deskFaults]).toEqual([[], []]);
});

test('a message from the desktop program is answered by mail, or not at all', async () => {
  const { page } = await visit({ ...(await person(base)).browser, ...narrow });
  // Runs before the page's own scripts at each load, so the page takes itself for the desktop
  // program from the start.
  await page.addInitScript('isDesktopShell = true');
  // The public web service, which the program names by its address.
  await page.route('https://corvanta.ro/api/public/tickets', async (route) => {
    const request = route.request();
    // The request is passed on to the test server from Node, with its body and just the content
    // type, and the reply goes back to the page. Nothing reaches the public service.
    const reply = await fetch(`${base}/api/public/tickets`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: request.postData(),
    });
    // The person is signed in here, yet the token must not travel to the public address.
    expect(request.headers().authorization).toBeUndefined();
    // For the browser this is a foreign origin. Without these headers it would keep the reply from
    // the page, and sending would look failed.
    const headers = { 'Access-Control-Allow-Origin': '*', 'Access-Control-Allow-Headers': '*' };
    await route.fulfill({ status: reply.status, headers, json: await reply.json() });
  });
  await page.goto(`${app}/suport`);
  const email = page.getByLabel('Adresa ta de email');
  const send = page.getByRole('button', { name: 'Trimite mesajul' });
  await email.fill('dan');
  await send.click();
  await page.getByText('Completează o adresă de email validă').waitFor();
  // The address the mail server refuses comes first. Both messages are accepted all the same,
  // because the trouble shows only when an answer is mailed.
  for (const [address, subject] of [
    ['mort@exemplu.ro', 'Nu pornește'],
    ['dan@exemplu.ro', 'Nu se închide'],
  ] as const) {
    await email.fill(address);
    await page.getByLabel('Subiect').fill(subject);
    await page.getByLabel('Mesaj').fill('Ajutor');
    await lookAt(page, 'suport-desktop');
    await send.click();
    await page.getByText('Mesajul a fost trimis!').waitFor();
    await page.getByRole('button', { name: 'Trimite alt mesaj' }).click();
  }

  const { page: desk } = await visit((await person(base, { role: 'admin' })).browser);
  // Answered in the opposite order, so the undeliverable one is last and its page is still open
  // for the checks after the loop.
  for (const [subject, outcome] of [
    ['Nu se închide', 'Răspuns trimis'],
    ['Nu pornește', 'emailul către mort@exemplu.ro nu a putut fi trimis'],
  ] as const) {
    await desk.goto(`${app}/admin?tab=tickets`);
    await desk.getByText(subject).click();
    await desk.getByText('expeditor neconfirmat').waitFor();
    await desk.getByLabel('Răspuns', { exact: true }).fill('Reporniți calculatorul.');
    await desk.getByRole('button', { name: 'Trimite răspuns' }).click();
    await desk.getByText(outcome).waitFor();
  }
  await lookAt(desk, 'admin-tichet-netrimis');
  // The text of the failed answer must still be in the field, so that it need not be written
  // again.
  expect(await desk.getByLabel('Răspuns', { exact: true }).inputValue()).toBe('Reporniți calculatorul.');
  expect((await smtp.mailTo('dan@exemplu.ro')).text).toContain('Reporniți calculatorul.');
  const answers = 'SELECT COUNT(*) AS total FROM ticket_messages WHERE is_admin = 1 AND message LIKE ?';
  // Two answers with this text were tried and one is stored: a reply whose mail failed leaves no
  // message behind. The answer of the first test begins differently and is not counted.
  expect(await getDatabase().get(answers, ['Reporniți%'])).toEqual({ total: 1 });
});
