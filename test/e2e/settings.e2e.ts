import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import program from '../../package.json' with { type: 'json' };
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { hashPassword } from '../../server/services/accounts/passwords.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { startAnaf } from '../peers/anaf.ts';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person, signIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import {
  changePassword,
  confirmPairing,
  fillMailServer,
  signInAs,
  startPairing,
  switchTwoStepOff,
} from '../setup/settingsPage.ts';

/** The web service connects to no mail server on its own machine, where the stand-in is: this name leads there. */
const mailHost = 'mail.exemplu.ro';
// Vitest lifts this call above the imports, so the server code loads the replacement. Reading
// mailHost is no trouble there, because the inner function runs later, when the constant has its
// value. Another host name resolves to null.
vi.mock('../../server/base/outside/publicAddress.ts', () => ({
  publicAddressOf: (host: string) => Promise.resolve(host === mailHost ? '127.0.0.1' : null),
  isNearby: () => Promise.resolve(true),
}));

const visit = useBrowser();
/**
 * Typed into the forms as the current password; personWithPassword gives its accounts the matching
 * hash.
 */
const password = 'parola Anei';
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let base: string;
let app: string;

beforeAll(async () => {
  settings.watchLocal = true;
  ({ ask, base } = await startTestServer());
  app = `${base}/app`;
});
afterAll(closeDatabase);

test('a new password keeps this window signed in and ends the sign-in elsewhere', async () => {
  const { userId, browser } = await personWithPassword();
  const { page, faults } = await visit(browser);
  // A second sign-in of the same user in a window of its own. It has to exist before the password
  // changes, or there would be nothing to end.
  const { page: elsewhere } = await visit({ ...narrow, ...(await signIn(base, userId)).browser });
  await page.goto(`${app}/setari`);
  await elsewhere.goto(`${app}/setari`);
  await page.getByText('Folosesc propriul meu server SMTP').waitFor();
  await lookAt(page, 'setari');
  await lookAt(elsewhere, 'setari-telefon');

  // The new password has 4 characters where 6 are the minimum. The next try is long enough but
  // differs from its repetition in the capital P.
  await changePassword(page, password, 'nouă');
  await page.getByText('Parola nouă trebuie să aibă minim 6 caractere.').waitFor();
  await changePassword(page, password, 'parola nouă', 'Parola nouă');
  await page.getByText('Parolele noi nu coincid.').waitFor();
  // Compared before the wrong current password is sent, so whatever that refusal may add to the
  // list does not count.
  expect(faults).toEqual([]);
  await changePassword(page, 'alta', 'parola nouă');
  await page.getByText('Parola curentă este incorectă').waitFor();

  await changePassword(page, password, 'parola nouă');
  await page.getByText('Parola a fost schimbată cu succes!').waitFor();
  expect(await page.getByLabel('Parola curentă', { exact: true }).inputValue()).toBe('');
  // The reload makes the page prove its sign-in again: this window still gets the settings, while
  // the same step sends the other one to the login page.
  await page.reload();
  await page.getByRole('heading', { name: 'Schimbare parolă' }).waitFor();

  await elsewhere.reload();
  await elsewhere.waitForURL(`${app}/login`);
});

test('an authenticator is paired, used and switched off', async () => {
  const { email, browser } = await personWithPassword();
  const { page } = await visit(browser);
  await page.goto(`${app}/setari`);
  // What comes back is a function, not a code. Codes of an authenticator hold for a short time, so
  // one is asked for at the moment it is typed, here and again at the sign-in.
  const code = await startPairing(page, password);
  await confirmPairing(page, '');
  await page.getByText('Codul este obligatoriu').waitFor();
  // One digit short of the usual six, which gets another message than the empty field before it.
  await confirmPairing(page, '12345');
  await page.getByText('Cod invalid. Încearcă din nou.').waitFor();
  await page.getByRole('img', { name: 'QR Code' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'setari-2fa');
  await confirmPairing(page, await code());
  await page.getByText('Autentificarea în 2 pași este activă.').waitFor();

  // Signing out and in again shows that the pairing is really in force: the password alone leads
  // to the field for the code, and the app opens after that.
  await page.getByRole('button', { name: 'Deconectare' }).click();
  await signInAs(page, email, password);
  await page.getByLabel('Cod 2FA').fill(await code());
  await page.keyboard.press('Enter');
  await page.waitForURL(`${app}/`);

  await page.goto(`${app}/setari`);
  await switchTwoStepOff(page, '');
  await page.getByText('Introdu parola curentă').waitFor();
  await switchTwoStepOff(page, 'alta');
  await page.getByText('Parolă incorectă').waitFor();
  // An empty and a wrong password have left the second step on. After the right one, the offer to
  // set it up must be back.
  await switchTwoStepOff(page, password);
  await page.getByRole('button', { name: 'Configurează 2FA' }).waitFor();
  await page.getByText('Inactivă').first().waitFor();
});

test('mails go out through an own server once it was tried', async () => {
  const smtp = await startSmtpServer();
  const { email, browser } = await personWithPassword();
  const { page } = await visit(browser);
  // Must be in place before the page is opened. The first request for the mail settings fails, and
  // with times: 1 the next one, made by the retry button, goes through to the server.
  await page.route('**/api/auth/smtp-config', (route) => route.fulfill({ status: 500 }), { times: 1 });
  await page.goto(`${app}/setari`);
  // What could not be read must not be written over.
  const again = page.getByRole('button', { name: 'Încearcă din nou' });
  await again.waitFor();
  // count() does not wait, so it is asked after the retry button has appeared, when the failure is
  // known to be on the page.
  expect(await page.getByText('Folosesc propriul meu server SMTP').count()).toBe(0);
  await again.click();

  await page.getByLabel('Folosesc propriul meu server SMTP').check();
  const provider = page.getByLabel('Furnizor');
  for (const name of ['gmail', 'yahoo', 'outlook']) {
    // The option at index 0 is skipped: gmail is picked with index 1, yahoo with 2 and outlook
    // with 3.
    await provider.selectOption({ index: ['gmail', 'yahoo', 'outlook'].indexOf(name) + 1 });
    await provider.scrollIntoViewIfNeeded();
    await lookAt(page, `setari-email-${name}`);
  }
  await fillMailServer(page, { ...smtp, host: mailHost, password: '' });
  expect(await provider.locator('option:checked').innerText()).toBe('Personalizat / alt server SMTP');
  // Narrowed to the form with the host field, since a click on a locator that matches several
  // buttons fails in Playwright.
  const save = page
    .locator('form', { hasText: 'Server SMTP (host)' })
    .getByRole('button', { name: 'Salvează' });
  await save.click();
  await page.getByText('Parola SMTP este obligatorie').waitFor();

  await fillMailServer(page, { ...smtp, host: mailHost, password: 'greșită' });
  await page.getByRole('button', { name: 'Testează conexiunea' }).click();
  await page.getByText('Conexiune eșuată: serverul a refuzat utilizatorul sau parola.').waitFor();
  await fillMailServer(page, { ...smtp, host: mailHost });
  await save.click();
  await page.getByText('Setările SMTP au fost salvate.').waitFor();
  // The label now says that a password is stored, but the field stays empty: the stored value is
  // not sent back into the form.
  expect(await page.getByLabel('Parolă (salvată — lasă gol ca să o păstrezi)').inputValue()).toBe('');
  await lookAt(page, 'setari-email');

  await page.getByRole('button', { name: 'Trimite email de test către mine' }).click();
  await page.getByText(`Email de test trimis către ${email}. Verifică inbox-ul.`).waitFor();
  // The array must match in length too, so exactly one mail has arrived. The connection test with
  // the wrong password and the saving have sent none.
  expect(smtp.mails).toMatchObject([{ subject: 'Test SMTP — Corvanta', recipients: [email] }]);
  await smtp.close();
});

test('partners who must close at zero are chosen or looked up by their code', async () => {
  const anaf = await startAnaf([{ name: 'Exemplu SRL', code: '12345674' }]);
  settings.outside.anaf = anaf.url;
  const { page, faults } = await visit((await person(base)).browser);
  await page.goto(`${app}/setari`);
  await page.getByText('Niciun partener definit încă.').waitFor();
  const code = page.getByLabel('CUI', { exact: true });
  // The suggested partners have buttons with the same text; the one that belongs to the form comes
  // last.
  const add = page.getByRole('button', { name: '+ Adaugă' }).last();

  // Lower case, a space and leading zeros are accepted: the lookup still finds 12345674, and the
  // list then shows the code as RO 0012345674.
  await code.fill('ro 0012345674');
  await code.press('Enter');
  await page.getByText('ANAF: EXEMPLU SRL').waitFor();
  expect(await page.getByLabel('Denumire').inputValue()).toBe('EXEMPLU SRL');
  await add.click();
  const list = page.getByRole('table');
  await list.getByText('RO 0012345674').waitFor();
  await page
    .getByRole('listitem')
    .filter({ hasText: 'Stripe' })
    .getByRole('button', { name: '+ Adaugă' })
    .click();
  await list.getByText('IE3206488LH').waitFor();
  await page.getByText('2 definiți').waitFor();
  expect(faults).toEqual([]);

  // Written with 01 in front, this must be recognised as the partner IE3206488LH, which was just
  // added from the suggestions. The list therefore stays at two, and removing one leaves '1
  // definit'.
  await code.fill('01IE3206488LH');
  await page.getByRole('button', { name: 'VIES' }).waitFor();
  await add.click();
  await page.getByText('Partenerul este deja în listă').waitFor();
  await page.getByRole('button', { name: 'Cum introduci codul fiscal' }).click();
  await add.scrollIntoViewIfNeeded();
  await lookAt(page, 'setari-sold-zero');
  await list.getByRole('row', { name: 'Stripe' }).getByRole('button', { name: 'Șterge' }).click();
  await page.getByText('1 definit', { exact: true }).waitFor();
  await anaf.close();
});

test('whoever is invited to a second step finds it on the account page, beside name and saved reports', async () => {
  // With 0 the person has not yet turned the invitation down, so it may appear.
  const { userId, email, token, browser } = await personWithPassword({ twofa_prompt_dismissed: 0 });
  const profile = { name: 'Ana', companyName: 'Exemplu SRL', cui: '14399840' };
  await ask('PUT', '/api/auth/profile', { token, body: profile });
  const report = { type: 'verificari', name: 'Verificări martie', route: '/firme' };
  await ask('POST', '/api/saved-reports', { token, body: report });

  const { page, faults } = await visit(browser);
  const invitation = page.getByRole('button', { name: 'Activează acum' });
  await page.goto(`${app}/upload`);
  // The check for absence below does not wait by itself. Without a quiet network it could pass
  // merely because the page was not finished.
  await page.waitForLoadState('networkidle');
  // An empty account has nothing to protect yet.
  expect(await invitation.count()).toBe(0);
  // The import gives the account its first data; the same page, loaded again, must now show the
  // invitation.
  await importFixture(getDatabase(), auditFile(), { userId });
  await page.reload();
  await invitation.click();
  await page.getByRole('button', { name: 'Mergi la Contul Meu →' }).click();
  await page.getByRole('button', { name: 'Configurează 2FA' }).waitFor();

  // What a sign-in in the desktop program has stored knows neither firm nor code.
  const stored = JSON.stringify({ id: userId, onboarding_completed: 1 });
  // The JSON is put between single quotes inside the script, which works because it holds just an
  // id and a number and so no quote of its own.
  await page.evaluate(`localStorage.setItem('user', '${stored}')`);
  // Keeps the invitation from coming up again after the reload and getting in the way of the form.
  await getDatabase().run('UPDATE users SET twofa_prompt_dismissed = 1');
  // A promise runs its function at once, so arrive is the real resolver before the route can use
  // it. Until it is called, the answer about the account is held back and the page has just the
  // stored user, without firm or code. The form is edited and saved in that state, and the answer
  // is let through afterwards.
  let arrive = () => {};
  const slow = new Promise<void>((resolve) => (arrive = resolve));
  await page.route('**/api/auth/me', async (route) => slow.then(() => route.continue()));
  await page.reload();
  await page.getByRole('button', { name: 'Editează' }).click();
  const name = page.getByLabel('Nume', { exact: true });
  await name.fill('Ana Pop');
  await page.locator('form', { has: name }).getByRole('button', { name: 'Salvează' }).click();
  arrive();
  await page.getByText('Profilul a fost actualizat!').waitFor();
  // Asked of the server itself: saving the name from incomplete data must not have emptied the
  // firm and its code.
  expect((await ask('GET', '/api/auth/me', { token })).body).toMatchObject({
    name: 'Ana Pop',
    company_name: 'Exemplu SRL',
    cui: '14399840',
  });
  await lookAt(page, 'contul-meu');

  await page.getByRole('link', { name: 'Verificări martie' }).click();
  await page.waitForURL(`${app}/firme`);
  await page.goBack();
  await page.getByRole('button', { name: 'Șterge', exact: true }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Șterge' }).click();
  await page.getByText('Nu ai salvat niciun raport.').waitFor();
  expect(faults).toEqual([]);

  await page.getByRole('button', { name: 'Șterge-mi contul' }).click();
  const last = page.getByRole('button', { name: 'Șterge contul definitiv' });
  await page.getByLabel('Parola contului').fill('alta');
  // A password alone does not unlock the button; the box must be ticked as well. Whether the
  // password is right is found out after the click.
  expect(await last.isEnabled()).toBe(false);
  await page.getByLabel('Înțeleg că această acțiune este definitivă').check();
  await last.click();
  await page.getByText('Parolă incorectă.').waitFor();
  await lookAt(page, 'contul-meu-stergere');
  await page.getByLabel('Parola contului').fill(password);
  await page.keyboard.press('Enter');
  await page.waitForURL(`${app}/login`);
  // Both ends are checked: the browser has dropped its token, and the row of the user is gone from
  // the database.
  expect(await page.evaluate("localStorage.getItem('token')")).toBeNull();
  expect(await getDatabase().get('SELECT id FROM users WHERE email = ?', [email])).toBeNull();
});

test('the journal tells what was done, by action and day', async () => {
  const { userId, browser } = await person(base);
  // 51 exports and one upload make 52 entries, enough for a second page. The upload is inserted
  // last and shows up on the first page, while 'balanta 0', inserted first, has to be looked for
  // on the second.
  const entries = Array.from({ length: 51 }, (_, i) => [userId, 'export_excel', 'import', `balanta ${i}`]);
  await getDatabase().bulkInsert(
    'audit_log',
    ['user_id', 'action', 'entity_type', 'details'],
    [...entries, [userId, 'upload_saft_multi', 'import', 'D406_ianuarie.xml']],
  );
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/audit-log`);
  await page.getByText('D406_ianuarie.xml').waitFor();
  await lookAt(page, 'jurnal-activitate');
  await page.getByRole('button', { name: 'Următor →' }).click();
  await page.getByText('Pagina 2 din 2').waitFor();
  await page.getByText('balanta 0', { exact: true }).waitFor();

  await page.getByLabel('Acțiune').selectOption('Upload SAF-T');
  await page.getByText('D406_ianuarie.xml').waitFor();
  // The header and the single upload make two rows, so the 51 exports are filtered out.
  expect(await page.getByRole('row').count()).toBe(2);
  await page.getByLabel('Data sfârșit').fill('2020-01-01');
  await page.getByText('Nicio acțiune nu corespunde filtrelor').waitFor();
  // The chosen day is kept in the address, which is why the same empty result comes back after the
  // reload.
  await page.waitForURL(/pana=2020-01-01/);
  await page.reload();
  await page.getByText('Nicio acțiune nu corespunde filtrelor').waitFor();

  await page.getByRole('link', { name: 'Despre' }).click();
  await page.getByText(`v${program.version}`).first().waitFor();
  await lookAt(page, 'despre');
  expect(faults).toEqual([]);
});

/**
 * Makes a person who can also sign in through the form: the hash of the shared password is written
 * straight into the user's row, and the address is read back from it. Extra columns, such as
 * twofa_prompt_dismissed, are handed on to person.
 */
async function personWithPassword(more?: Parameters<typeof person>[1]) {
  const somebody = await person(base, more);
  const db = getDatabase();
  await db.run('UPDATE users SET password_hash = ? WHERE id = ?', [
    await hashPassword(password),
    somebody.userId,
  ]);
  const account = await db.get<{ email: string }>('SELECT email FROM users WHERE id = ?', [somebody.userId]);
  return { ...somebody, email: account?.email ?? '' };
}
