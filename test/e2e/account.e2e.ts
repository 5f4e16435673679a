/*
 * Drives the account pages in a browser against one test server, from registration and both
 * sign-in steps to password reset and the links of the portal. Mail and ANAF are answered by local
 * peers, which the settings are pointed at before the tests run. The tests share the server, its
 * database and the mail peer, so accounts opened here have an address of their own. Sign-in lives
 * in localStorage under token and user, which several tests write directly from a second window.
 * Where the order of two answers matters, hold keeps one back until the test lets it go.
 */
import { setTimeout } from 'node:timers/promises';
import { TOTP } from 'otpauth';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SignedIn, TwoStepSetup } from '../../contract/account.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { signLink } from '../../server/base/tokens.ts';
import { readSafeUser } from '../../server/services/accounts/accounts.ts';
import { makeApiKey } from '../../server/services/accounts/apiKeys.ts';
import { startAnaf } from '../peers/anaf.ts';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person, signIn as signedIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
const password = 'parola Anei';
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let base: string;
let app: string;

beforeAll(async () => {
  smtp = await startSmtpServer();
  anaf = await startAnaf([{ name: 'Exemplu SRL', code: '12345674' }]);
  settings.outside.anaf = anaf.url;
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  // The peers' addresses go into the settings before the server starts, while appUrl has to wait,
  // as the server's own address is known only now.
  ({ ask, base } = await startTestServer());
  // The links of the mails lead here.
  settings.appUrl = base;
  app = `${base}/app`;
});

afterAll(async () => {
  await closeDatabase();
  await Promise.all([smtp.close(), anaf.close()]);
});

test('a visitor opens an account, confirms the address from the mail and signs in', async () => {
  const email = 'ana@exemplu.ro';
  const { page, faults } = await visit();
  await page.goto(`${app}/login`);
  await lookAt(page, 'autentificare');
  await page.getByRole('link', { name: 'Înregistrare' }).click();
  await page.getByLabel('Nume complet').fill('Ana Pop');
  await page.getByLabel('Email *').fill(email);
  await page.getByLabel('Parolă *').fill(password);
  await page.getByLabel('CUI').fill('RO 12345674');

  const submit = page.getByRole('button', { name: 'Înregistrare' });
  await page.getByLabel('Am citit și accept Politica de Confidențialitate').check();
  await page.getByLabel('Am citit și accept Politica de Cookies').check();
  // Two of the three consents are not enough. The terms are accepted from their own text, and only
  // then can the button be clicked further down.
  expect(await submit.isEnabled()).toBe(false);
  await page.getByRole('link', { name: 'Termenii și Condițiile' }).click();
  await page.getByRole('heading', { name: '1. Ce face Corvanta' }).waitFor();
  await lookAt(page, 'inregistrare-termeni');
  await page.getByRole('button', { name: 'Accept', exact: true }).click();
  await lookAt(page, 'inregistrare');
  await submit.click();
  await page.getByText(`Am trimis un email de confirmare la${email}`).waitFor();
  await lookAt(page, 'inregistrare-confirmare');
  await page.getByRole('link', { name: 'Continuă în browser' }).click();
  // Checked before the sign-in below, because its expected refusal lands in the same list and
  // would make this fail.
  expect(faults).toEqual([]);

  await signIn(page, email, password);
  await page.getByText('Contul nu a fost verificat.').waitFor();
  await page.getByRole('button', { name: 'Retrimite emailul de verificare' }).click();
  await page.getByText('✅ Email retrimis. Verifică inbox-ul.').waitFor();
  await lookAt(page, 'autentificare-neconfirmat');
  // The list has run on since the page was opened, so this also shows that the resent mail was
  // asked for without a refusal.
  expect(refusals(faults)).toEqual([`403 ${base}/api/auth/login`]);

  // Two mails went to this address, one from the registration and one from the resend button. This
  // takes the first, so that the link opened next is that of the second.
  await smtp.mailTo(email);
  await page.goto(await linkOfMailTo(email));
  await page.getByRole('heading', { name: 'Emailul a fost confirmat cu succes!' }).waitFor();
  await page.getByRole('link', { name: 'Mergi la autentificare' }).click();
  await signIn(page, email, password);
  await page.getByRole('dialog', { name: 'Bine ai venit în program' }).waitFor();
  expect(page.url()).toBe(`${app}/`);
});

test('when somebody else signs in in another window, no page goes on under the old name', async () => {
  const [ana, dan] = [await person(base), await person(base)];
  const { page, context } = await visit(ana.browser);
  await page.goto(`${app}/setari`);
  // Two flags on the window tell what happened to the page. isAsBefore turns false on unload and
  // is missing from a freshly loaded page, so its negation holds in either case. hasHeard turns
  // true once the storage event of the last written key has arrived.
  await page.evaluate(`isAsBefore = true;
    addEventListener('beforeunload', () => (isAsBefore = false));
    addEventListener('storage', ({ key }) => (hasHeard = key === 'isToldLast'));`);
  // The second window shares the origin and thus localStorage. Storage events reach the other
  // windows, not the one that writes, which is why the writing is done from here.
  const other = await context.newPage();
  await other.goto(`${base}/`);
  // Does to the storage what a sign-in in that window would do, with a new token and a name of
  // choice. The user is encoded twice because localStorage holds strings. isToldLast is written
  // after token and user, so whoever hears of it has been told of both.
  const signInAs = async (userId: number, name: string) => {
    const [user, { token }] = [await readSafeUser(userId), await signedIn(base, userId)];
    const stored = JSON.stringify({ token, user: JSON.stringify({ ...user, name }), isToldLast: name });
    await other.evaluate(`Object.assign(localStorage, ${stored})`);
    return user?.email ?? '';
  };
  await signInAs(ana.userId, 'Ana, de acum');
  await page.waitForFunction('window.hasHeard');
  // A new token and a new name for the same account are no reason to reload; waiting for hasHeard
  // first makes sure that the page had its chance to do so.
  expect(await page.evaluate('window.isAsBefore')).toBe(true);
  const email = await signInAs(dan.userId, 'Dan');
  await page.waitForFunction('!window.isAsBefore');
  await page.getByText(email).first().waitFor();

  // Signing out elsewhere is met at the next navigation: the click on the link has to bring up the
  // notice.
  await other.evaluate('localStorage.clear()');
  await page.getByRole('link', { name: 'Dashboard SAF-T' }).first().click();
  await page.getByText('te-ai deconectat în altă fereastră').waitFor();
});

test('a window that was open before somebody signed in in another one shows their pages, too', async () => {
  const { userId, token } = await person(base);
  const { page, context } = await visit();
  await page.goto(`${app}/register`);
  const other = await context.newPage();
  await other.goto(`${base}/`);
  const stored = JSON.stringify({ token, user: JSON.stringify(await readSafeUser(userId)) });
  const enter = () => other.evaluate(`Object.assign(localStorage, ${stored})`);
  await enter();
  // Waiting has to begin before the click, or the request could be over before anybody listens.
  const asked = page.waitForRequest('**/assets/Home-*.js');
  const letGo = await hold(page, '**/assets/Home-*.js');
  await page.getByRole('link', { name: 'Autentificare' }).click();
  // Once the script of the start page has been asked for, the page has taken the visitor for
  // signed in. The storage is emptied just then, while the script is still held back.
  await asked;
  await other.evaluate('localStorage.clear()');
  letGo();
  // Whoever signs out while the page is on its way leaves no empty one.
  await page.waitForURL(`${app}/login`);
  await enter();
  await page.getByRole('link', { name: 'Înregistrare' }).click();
  await page.getByRole('button', { name: 'Deconectare' }).waitFor();
});

test('after both steps of the sign-in a visitor is on the page that was asked for', async () => {
  const email = 'dan@exemplu.ro';
  const { token } = await openAccount(email);
  const setup = (await ask('POST', '/api/auth/2fa/setup', { token, body: { password } }))
    .body as TwoStepSetup;
  const codes = new TOTP({ secret: setup.secret });
  // From here on the account has its second step, so the password alone no longer completes a
  // sign-in.
  await ask('POST', '/api/auth/2fa/verify', { token, body: { code: await codeOf(codes) } });

  const { page, faults } = await visit();
  // The address has a path and a query, and both must survive the detour: the last line expects
  // ?cont=401 to be there still.
  await page.goto(`${app}/import/5/balanta?cont=401`);
  await page.waitForURL(`${app}/login`);
  await signIn(page, email, password);
  await page.getByRole('heading', { name: 'Verificare 2FA' }).waitFor();
  // The right password alone leaves nothing in the storage, so a visitor who stops at the code is
  // not signed in.
  expect(await page.evaluate('localStorage.length')).toBe(0);

  const code = page.getByLabel('Cod 2FA');
  await code.fill('000000');
  await page.keyboard.press('Enter');
  await page.getByText('Cod 2FA invalid').waitFor();
  await lookAt(page, 'autentificare-cod');
  // A wrong code is refused by the same route as the password step. That step itself is not in the
  // list, as it was answered without an error status.
  expect(refusals(faults)).toEqual([`401 ${base}/api/auth/login`]);

  // As the authenticator shows it.
  await code.pressSequentially((await codeOf(codes)).replace(/^.../, '$& '));
  // The replacement put a space after the third digit, so that 123456 was typed as 123 456, and
  // this must still pass as a valid code.
  await page.keyboard.press('Enter');
  await page.waitForURL(`${app}/import/5/balanta?cont=401`);
});

test('whoever has tried too often is told to wait, not that the password is wrong', async () => {
  // Counted apart from the other tests.
  const { page, context } = await visit({ extraHTTPHeaders: { 'X-Forwarded-For': '10.255.0.1' } });
  const wrong = { email: 'nimeni@exemplu.ro', password: 'x' };
  // The context's own client sends the same forwarded address as its page, so the attempt made in
  // the form below comes on top of these thirty.
  for (let attempt = 0; attempt < 30; attempt++) {
    await context.request.post(`${base}/api/auth/login`, { data: wrong });
  }
  await page.goto(`${app}/login`);
  await signIn(page, wrong.email, wrong.password);
  await page.getByText('Autentificare eșuată').waitFor();
  await page.getByText('Revino peste 15 minute.').waitFor();
});

test('whoever comes back after the sign-in has expired goes on where they were', async () => {
  const { user } = await openAccount('vlad@exemplu.ro');
  const { page } = await visit();
  await page.goto(`${app}/login`);
  // Any token that the server does not accept will do for an expired one; it sends the visitor to
  // the sign-in page with a notice that the session has ended.
  await page.evaluate("localStorage.setItem('token', 'of last week')");
  await page.goto(`${app}/dashboard-saft`);
  await page.waitForURL(`${app}/login`);
  await page.getByText('Sesiunea s-a încheiat').waitFor();
  await signIn(page, user.email, password);
  await page.waitForURL(`${app}/dashboard-saft`);

  // Leaving on purpose is different from being turned out: the next sign-in leads to the start
  // page, not back to dashboard-saft.
  await page.getByRole('button', { name: 'Deconectare' }).click();
  await signIn(page, user.email, password);
  await page.waitForURL(`${app}/`);
});

test('on a phone a forgotten password is replaced through the mail', async () => {
  const email = 'ion@exemplu.ro';
  const { user } = await openAccount(email);
  // openAccount confirms the address in the database, but registering has sent a mail all the
  // same. It is taken here, so that linkOfMailTo finds the one for the reset.
  await smtp.mailTo(email);
  // The key and the connector are there to be cancelled: the reset page reports on both further
  // down.
  await makeApiKey(user.id);
  await getDatabase().run(
    "INSERT INTO mcp_chei_firma (user_id, cui, api_key, created_at) VALUES (?, '14399840', 'x', '')",
    [user.id],
  );
  const { page, faults } = await visit(narrow);
  await page.goto(`${app}/login`);
  await page.getByRole('link', { name: 'Ai uitat parola?' }).click();
  await lookAt(page, 'parola-uitata-telefon');
  await page.getByLabel('Email').fill(email);
  await page.getByRole('button', { name: 'Trimite link de resetare' }).click();
  await page.getByText(`Dacă adresa ${email} există în baza noastră de date`).waitFor();

  const link = await linkOfMailTo(email);
  const replace = async (repeated: string) => {
    await page.getByLabel('Parola nouă').fill('parola nouă');
    await page.getByLabel('Confirmă parola').fill(repeated);
    await page.getByRole('button', { name: 'Resetează parola' }).click();
  };
  await page.goto(link);
  // A mismatch must not use up the link, as the same page then goes through with the matching
  // password.
  await replace('alta');
  await page.getByText('Parolele nu coincid').waitFor();
  await lookAt(page, 'parola-noua-telefon');
  await replace('parola nouă');
  await page.getByText('Parola a fost resetată cu succes!').waitFor();
  await page.getByText('Cheia API a contului a fost anulată.').waitFor();
  await page.getByText('Conectorii AI ai clienților tăi au fost anulați.').waitFor();
  await lookAt(page, 'parola-resetata-telefon');
  // Has to stand before the link is used again, which is meant to be refused.
  expect(faults).toEqual([]);

  await page.goto(link);
  await replace('parola nouă');
  await page.getByText('Link-ul de resetare este invalid sau a expirat.').waitFor();
  await page.getByRole('link', { name: '← Înapoi la autentificare' }).click();
  await signIn(page, email, 'parola nouă');
  await page.waitForURL(`${app}/`);
});

test('whoever asks for a new password hears that this installation sends no mail', async () => {
  // The server reads the same settings object, so the change holds for the tests that follow, too,
  // until the host is put back at the end.
  const { host } = settings.smtp;
  settings.smtp.host = null;
  const { page } = await visit();
  await page.goto(`${app}/forgot-password`);
  await page.getByLabel('Email').fill('ana@exemplu.ro');
  await page.getByRole('button', { name: 'Trimite link de resetare' }).click();
  await page.getByText('Această instalare nu trimite emailuri').waitFor();
  await lookAt(page, 'parola-uitata-fara-email');
  settings.smtp.host = host;
});

test('a link of the portal signs in once, also in place of somebody else', async () => {
  const guest = await openAccount('maria@exemplu.ro');
  const { user } = await openAccount('elena@exemplu.ro');
  // The links of the three portal tests differ in their jti (one, used, old), so that none is
  // mistaken for another.
  const link = `${app}/sso?token=${signLink('sso', { uid: user.id, jti: 'one' }, 300)}`;
  // With nothing stored, JSON.parse(null) gives null and the result is null instead of an error,
  // which the last line of the test relies on.
  const signedInAs = () =>
    page.evaluate<string | null>("JSON.parse(localStorage.getItem('user'))?.email ?? null");

  const { page, faults } = await visit();
  await page.goto(`${app}/sso`);
  await page.getByText('Link incomplet (lipsește tokenul).').waitFor();
  await lookAt(page, 'portal-link-incomplet');
  await page.getByRole('link', { name: 'Autentificare clasică' }).click();
  await signIn(page, guest.user.email, password);
  await page.waitForURL(`${app}/`);
  await page.goto(link);
  await page.getByRole('heading', { name: 'Schimbi contul?' }).waitFor();
  // Opening the link changes nothing yet; the guest stays signed in until the change of account is
  // confirmed.
  expect(await signedInAs()).toBe(guest.user.email);
  await lookAt(page, 'portal-alt-cont');
  // Kept from before the change, since the storage holds another token afterwards. With it the
  // test can ask the server whether the guest's session has really ended.
  const guestToken = await page.evaluate<string>("localStorage.getItem('token')");
  await page.getByRole('button', { name: `Continuă cu ${user.email}` }).click();
  await page.waitForURL(`${app}/`);
  expect(await signedInAs()).toBe(user.email);
  // Polled, because the page may have moved on before the server has dropped the old token.
  await expect.poll(() => ask('GET', '/api/auth/me', { token: guestToken })).toMatchObject({ status: 401 });
  // Going back from the start page arrives at the start page of the guest's visit, so the address
  // with the link's token is no longer in between.
  await page.goBack();
  expect(page.url()).toBe(`${app}/`);
  expect(faults).toEqual([]);

  // The second use signs nobody in and also ends the sign-in that was there, hence the empty
  // storage.
  await page.goto(link);
  await page.waitForURL(`${app}/login`);
  expect(await signedInAs()).toBeNull();
});

test('a used link of the portal leads to a sign-in page that says so and nothing else', async () => {
  const { userId, browser } = await person(base);
  const link = `${app}/sso?token=${signLink('sso', { uid: userId, jti: 'used' }, 300)}`;
  const me = '**/api/auth/me';
  // Waits for the notice first, because count answers at once and would find nothing on a page
  // that is still loading.
  const isToldAlone = async (page: Page) => {
    await page.getByText('Linkul a fost deja folosit. Generează unul nou din eQuillon.').waitFor();
    expect(await page.getByText('Sesiunea s-a încheiat').count()).toBe(0);
  };
  const { page } = await visit();
  await page.goto(link);
  await page.waitForURL(`${app}/`);

  // The server tells of the earlier sign-in when the link has already led away.
  const late = await visit(browser);
  // Holds back the question of who is signed in, so that the link is refused first and the answer
  // about the session comes after it.
  const answerMe = await hold(late.page, me);
  await late.page.goto(link);
  await late.page.waitForURL(`${app}/login`);
  await isToldAlone(late.page);
  await lookAt(late.page, 'portal-link-folosit');
  const told = late.page.waitForResponse(me);
  answerMe();
  await (await told).finished();
  // Leaving the page and returning gives a notice that was kept for later its chance to show, and
  // none may.
  await late.page.getByRole('link', { name: 'Ai uitat parola?' }).click();
  await late.page.getByRole('link', { name: 'Înapoi la autentificare' }).click();
  await late.page.getByRole('heading', { name: 'Autentificare în cont' }).waitFor();
  expect(await late.page.getByText('Sesiunea s-a încheiat').count()).toBe(0);

  // It refuses that sign-in before the page is there.
  const early = await visit({ ...narrow, ...browser });
  await early.page.goto(`${base}/`);
  await early.page.evaluate("localStorage.setItem('token', 'of last week')");
  // The reverse order: the script of the link page is held while the stale token is refused, so
  // the ended session is known before the link has been tried.
  const openPage = await hold(early.page, '**/assets/SsoLogin-*.js');
  const refused = early.page.waitForResponse(me);
  await early.page.goto(link);
  await (await refused).finished();
  openPage();
  await early.page.waitForURL(`${app}/login`);
  await isToldAlone(early.page);
  await lookAt(early.page, 'portal-link-folosit-telefon');
});

test('who signs in in another window while a used link is refused stays so', async () => {
  const { userId, token } = await person(base);
  const { page, context } = await visit();
  // The refusal of the link is kept waiting until somebody has signed in through the other window.
  const refuse = await hold(page, '**/api/auth/sso-exchange*');
  // A negative lifetime makes a link that has expired by the time it is signed.
  await page.goto(`${app}/sso?token=${signLink('sso', { uid: userId, jti: 'old' }, -1)}`);
  const other = await context.newPage();
  await other.goto(`${base}/`);
  const stored = JSON.stringify({ token, user: JSON.stringify(await readSafeUser(userId)) });
  await other.evaluate(`Object.assign(localStorage, ${stored})`);
  refuse();
  await page.getByText('Link de autentificare expirat sau invalid.').waitFor();
  await page.getByRole('link', { name: 'Autentificare clasică' }).click();
  // The sign-out button shows that the late refusal did not clear what the other window had
  // stored.
  await page.getByRole('button', { name: 'Deconectare' }).waitFor();
});

/** Keeps what a page asks for away from it until the returned function is called. */
async function hold(page: Page, address: string): Promise<() => void> {
  // A promise runs its executor at once, so letGo is already the resolver when it is returned; the
  // empty function merely satisfies the type.
  let letGo = () => {};
  const held = new Promise<void>((resolve) => (letGo = resolve));
  // The promise stays resolved, so requests after the release pass without delay. Callers must
  // await hold before they trigger the request, or it could slip past the route.
  await page.route(address, (route) => held.then(() => route.continue()));
  return letGo;
}

/**
 * Returns after the click without waiting for an outcome, since callers expect different ones: a
 * page, a second step or a refusal. The sign-in page must already be open.
 */
async function signIn(page: Page, email: string, withPassword: string): Promise<void> {
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Parolă').fill(withPassword);
  await page.getByRole('button', { name: 'Autentificare' }).click();
}

/** A confirmed account whose owner knows the application. */
async function openAccount(email: string): Promise<SignedIn> {
  await ask('POST', '/api/auth/register', { body: { email, password } });
  // Must come before the login, which answers 403 for an unconfirmed address. Setting
  // onboarding_completed keeps the welcome dialog out of the way of the tests.
  await getDatabase().run('UPDATE users SET email_verified = 1, onboarding_completed = 1 WHERE email = ?', [
    email,
  ]);
  return (await ask('POST', '/api/auth/login', { body: { email, password } })).body as SignedIn;
}

/** A code that is still good when it has been typed. */
async function codeOf(codes: TOTP): Promise<string> {
  // remaining counts milliseconds. With 3200 left it waits these out and gives the code of the
  // next period; with 20000 left it answers at once.
  if (codes.remaining() < 5000) await setTimeout(codes.remaining());
  return codes.generate();
}

/** Requests that were refused; the browser tells each a second time in words of its own. */
function refusals(faults: string[]): string[] {
  return faults.filter((fault) => !fault.startsWith('Failed to load resource'));
}

/** Where the next mail to an address leads. */
async function linkOfMailTo(email: string): Promise<string> {
  const { html } = await smtp.mailTo(email);
  // Takes the first link that carries a token and turns the ampersands, written as entities in
  // HTML, back into plain ones. A mail without such a link gives an empty string.
  return /href="(http[^"]+token=[^"]+)"/.exec(html || '')?.[1]?.replaceAll('&amp;', '&') ?? '';
}
