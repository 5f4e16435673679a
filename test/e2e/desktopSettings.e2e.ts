/*
 * Tests sign-in and settings of the desktop program in an ordinary browser, where injected scripts
 * take the place of the shell and its bridge. The server runs in desktop mode and deals with a
 * peer that plays the web service; what has reached that peer is read from `web.accounts`. The
 * tests share one account and run in order: the first changes its password, so the later ones take
 * the current one from the peer instead of writing it out.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DesktopSignedIn } from '../../contract/account.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { startEfactura } from '../peers/efactura.ts';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { startWebService } from '../peers/webService.ts';
import { lookAt, useBrowser } from '../setup/browser.ts';
import { startTestServer } from '../setup/server.ts';
import {
  changePassword,
  confirmPairing,
  fillMailServer,
  knowsProgram,
  signInAs,
  startPairing,
  switchTwoStepOff,
} from '../setup/settingsPage.ts';

const visit = useBrowser();
const email = 'ana@exemplu.ro';
let web: Awaited<ReturnType<typeof startWebService>>;
let app: string;
let userId: number;

beforeAll(async () => {
  web = await startWebService({ id: 71, email, password: 'parola Anei', name: 'Ana Pop' });
  // Has to be set before the server starts and before the first sign-in, which already needs the
  // account that the peer holds.
  Object.assign(settings, { desktop: true, webServiceUrl: web.url });
  const { ask, base } = await startTestServer();
  app = `${base}/app`;
  // Signs in without a page to learn the id that the account has on this server. It is taken from
  // the answer, not assumed to be the 71 of the web service.
  const { body } = await ask('POST', '/api/auth/login', { body: { email, password: 'parola Anei' } });
  userId = (body as DesktopSignedIn).user.id;
  // Without a WHERE it marks every user, but only those whose rows exist by now, so it follows the
  // sign-in.
  await getDatabase().run('UPDATE users SET twofa_prompt_dismissed = 1');
});
afterAll(async () => {
  await web.close();
  await closeDatabase();
});

test('password, second step and mail server are changed in the desktop program', async () => {
  const page = await openProgram('parola Anei');
  // A second window on the same account: the new password sends it back to the sign-in, while
  // `page` stays signed in and goes on.
  const elsewhere = await openProgram('parola Anei');

  await page.goto(`${app}/setari`);
  await changePassword(page, 'parola Anei', 'parola nouă');
  await page.getByText('Parola a fost schimbată cu succes!').waitFor();
  expect(web.accounts[0]?.password).toBe('parola nouă');
  await elsewhere.goto(`${app}/setari`);
  await elsewhere.waitForURL(`${app}/login`);

  await startPairing(page, 'parola nouă');
  await confirmPairing(page, '123456');
  await page.getByText('Autentificarea în 2 pași este activă.').waitFor();
  await signInAs(elsewhere, email, 'parola nouă');
  await elsewhere.getByLabel('Cod 2FA').fill('123456');
  await elsewhere.keyboard.press('Enter');
  // It stood on the settings when it was sent away, and after password and code it returns there,
  // not to the start page.
  await elsewhere.waitForURL(`${app}/setari`);
  await switchTwoStepOff(page, 'parola nouă');
  await page.getByRole('button', { name: 'Configurează 2FA' }).waitFor();
  // The peer holds no code for the account any more, so the second step is off at the web service
  // and not just in the page.
  expect(web.accounts[0]?.code).toBeUndefined();

  const smtp = await startSmtpServer();
  await page.getByText('indisponibil pe această instalație').waitFor();
  await page.getByLabel('Folosesc propriul meu server SMTP').check();
  await fillMailServer(page, smtp);
  await lookAt(page, 'setari-desktop');
  await page.getByRole('button', { name: 'Trimite email de test către mine' }).click();
  await page.getByText(`Email de test trimis către ${email}.`).waitFor();
  // `toMatchObject` compares the length of arrays too: exactly one mail to exactly one address,
  // with its other fields left open.
  expect(smtp.mails).toMatchObject([{ recipients: [email] }]);
  await smtp.close();
});

test('a certificate of this computer connects a signature', async () => {
  const efactura = await startEfactura();
  // The server is already running here, so its code must read these addresses when it needs them
  // and not keep them from its start.
  Object.assign(settings.outside, { efacturaLogin: efactura.url, efacturaApi: efactura.url });
  web.efactura = { clientId: 'id', clientSecret: 'secret', redirectUri: `${web.url}/callback` };
  const [account] = web.accounts;
  const page = await openProgram(account?.password ?? '');
  // Used up in turn: the first attempt takes the timeout, the second the success. A third would
  // find the list empty and return a code without `ok`.
  const answers = [
    { ok: false, error: 'Timeout la autorizarea ANAF (2 min).' },
    { ok: true, code: '' },
  ];
  await page.exposeFunction('signInAtAuthority', ({ authorizeUrl }: { authorizeUrl: string }) => {
    expect(authorizeUrl).toContain('state=desktop');
    // The `code` written last replaces the empty one of the second answer. The failed first answer
    // carries a code as well, which the page must not use because `ok` is false.
    return { ...answers.shift(), code: efactura.codeFor(efactura.holders[0]!) };
  });
  // For a name other than `efacturaOauthGetCode` the proxy gives an async function that answers
  // with an empty string, so the page can call the rest of the bridge without the test listing it.
  await page.addInitScript(`desktopBridge = new Proxy({ efacturaOauthGetCode: signInAtAuthority }, {
    get: (own, name) => own[name] ?? (async () => ''),
  })`);
  // Init scripts run when a document loads, so the bridge exists only from this navigation on.
  await page.goto(`${app}/setari`);
  const connect = page.getByRole('button', { name: 'Conectează semnătura la SPV (certificat local)' });
  await connect.click();
  await page.getByText('Timeout la autorizarea ANAF (2 min).').waitFor();
  await connect.click();
  await page.getByText('Semnătura a fost conectată. Facturile se vor prelua local, din SPV.').waitFor();
  await page.getByRole('button', { name: 'Reconectează' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'setari-efactura-desktop');
  await efactura.close();
});

test('who signs in is offered the version that the program had found before', async () => {
  const { page } = await visit();
  // The shell's bridge, whose events the test raises by their names.
  await page.addInitScript(`isDesktopShell = true; ${knowsProgram(userId)}
    desktopBridge = new Proxy({ getVersion: async () => '1.9.0' }, {
      get: (own, name) => own[name] ?? ((told) => void (globalThis[name] = told)),
    });`);
  await page.goto(`${app}/login`);
  // The bridge has no `onUpdateAvailable` of its own, so the proxy stored the handler that the
  // page passed to it as a global of that name, which can be called here. `checkForUpdates` leaves
  // its argument behind in the same way, and the end of the test reads it.
  await page.evaluate("onUpdateAvailable({ version: '2.0.0', releaseNotes: '' })");
  // Nobody is signed in yet, so the version is remembered and no dialog shows.
  expect(await page.getByRole('dialog').count()).toBe(0);
  await signInAs(page, email, web.accounts[0]?.password ?? '');
  await page.getByRole('dialog', { name: 'Versiune nouă disponibilă' }).getByText('v2.0.0').waitFor();
  // One that has come out since is found as well, and the internet may be away.
  expect(await page.evaluate('checkForUpdates')).toEqual({ isAsked: false });
});

/** A window of the program, signed in with the account of the web service, whose owner knows the tour. */
async function openProgram(password: string): Promise<Page> {
  const { page } = await visit();
  await page.addInitScript(`isDesktopShell = true; ${knowsProgram(userId)}`);
  await page.goto(`${app}/login`);
  await signInAs(page, email, password);
  // Waiting for the start page makes a failed sign-in show here and not in some later step of a
  // test.
  await page.waitForURL(`${app}/`);
  return page;
}
