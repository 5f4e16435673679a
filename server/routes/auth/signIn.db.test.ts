/*
 * Runs registration, sign-in, two-step codes, portal links and password resets through HTTP
 * against a started server, a real database and a local SMTP server. The tests read links out of
 * the received mails and follow them, and look into the database where a reply alone proves too
 * little. Accounts, mails and settings are shared and not cleared between tests, so order matters:
 * the first test expects an empty users table, and later groups get their accounts through
 * confirmedAccount. Several tests freeze or shift Date alone, which leaves real timers and network
 * traffic running.
 */
import { TOTP } from 'otpauth';
import QRCode from 'qrcode';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import type { SafeUser } from '../../../contract/account.ts';
import { startSmtpServer, type ReceivedMail, type SmtpServerFaults } from '../../../test/peers/smtpServer.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { hashSecret } from '../../base/secrets.ts';
import { generateToken, signLink } from '../../base/tokens.ts';
import { findAccount } from '../../services/accounts/accounts.ts';
import { openSession } from '../../services/accounts/activeAccounts.ts';
import { findAccountByApiKey, makeApiKey } from '../../services/accounts/apiKeys.ts';

const db = getDatabase();
const email = 'ana@exemplu.ro';
const password = 'parola Anei';
const signInMessage = 'Email sau parolă incorectă';

/**
 * The SMTP server is given this very object, so a test can set a field on it later and change how
 * the running server behaves.
 */
const faults: SmtpServerFaults = {};
let base: string;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;

// The mail server has to be up first, since its host, port and login are known only then and go
// into the settings before the test server starts.
beforeAll(async () => {
  smtp = await startSmtpServer(faults);
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  ({ base, ask } = await startTestServer());
});
afterAll(() => smtp.close());
// Gives the real clock back even when a test fails halfway, so a frozen date cannot spill into the
// next one.
afterEach(() => vi.useRealTimers());

describe('registration', () => {
  it('says what is missing and stores nothing', async () => {
    const missing = 'Email și parola sunt obligatorii';
    // Values of the wrong type, such as an object for the address or a number for the password,
    // count as missing. The row with 37 times 'ș' tests a limit in bytes: each takes two in UTF-8,
    // so 37 letters make 74, over the 72 allowed.
    const cases: [unknown, string][] = [
      [undefined, missing],
      [{ email }, missing],
      [{ email: { $ne: '' }, password }, missing],
      [{ email, password: 123456 }, missing],
      [{ email: 'not an address', password }, 'Adresa de email nu este validă'],
      [{ email, password: '12345' }, 'Parola trebuie să aibă minim 6 caractere'],
      [
        { email, password: 'ș'.repeat(37) },
        'Parola poate avea cel mult 72 de caractere, iar literele cu diacritice se numără de două ori',
      ],
      [{ email, password, cui: '1'.repeat(21) }, 'Câmpul „CUI” poate avea cel mult 20 de caractere'],
    ];
    for (const [body, error] of cases) {
      expect(await ask('POST', '/api/auth/register', { body })).toEqual({ status: 400, body: { error } });
    }
    // Holds only while no earlier test has made an account, so this test has to stay first.
    expect(await db.get('SELECT COUNT(*) AS n FROM users')).toEqual({ n: 0 });
  });

  it('opens the account only once its address is confirmed', async () => {
    // Three cases in one: 600 characters are cut to 490, an empty string becomes null, and a short
    // value is kept as it is.
    const signupSource = { r: 'r'.repeat(600), l: '', u: 'utm_source=x' };
    const reply = await ask('POST', '/api/auth/register', {
      body: { email, password, name: '<b>Ana</b>', companyName: '', cui: 'RO12', signupSource },
    });
    expect(reply).toEqual({ status: 200, body: { needsVerification: true, email } });
    // Without a WHERE clause this reads the right row only because the table holds a single
    // account here.
    expect(
      await db.get('SELECT name, company_name, cui, signup_referrer, signup_landing, signup_utm FROM users'),
    ).toEqual({
      name: '<b>Ana</b>',
      company_name: null,
      cui: 'RO12',
      signup_referrer: 'r'.repeat(490),
      signup_landing: null,
      signup_utm: 'utm_source=x',
    });
    const mail = await smtp.mailTo(email);
    expect([mail.recipients, mail.subject]).toEqual([[email], 'Confirmă adresa de email — Corvanta']);
    // The name stands unescaped in the plain text part, where tags mean nothing.
    expect(mail.text).toContain('Bună <b>Ana</b>,');

    // That the account is unconfirmed is told only to someone who knows the password; the wrong
    // password below gets the general answer.
    expect(await signIn(password)).toEqual({
      status: 403,
      body: {
        error: 'Contul nu a fost verificat. Verifică-ți emailul pentru linkul de confirmare.',
        code: 'EMAIL_NOT_VERIFIED',
        email,
      },
    });
    expect(await signIn('alta')).toEqual({ status: 401, body: { error: signInMessage } });

    const link = linkOf(mail);
    expect(await ask('POST', '/api/auth/resend-verification', { body: { email } })).toEqual({
      status: 200,
      body: { success: true, message: 'Email de verificare retrimis. Verifică inbox-ul.' },
    });
    // Sending again repeats the same link, so the first mail stays good as well.
    expect(linkOf(await smtp.mailTo(email))).toBe(link);

    // The order counts, because the link changes state on the way: a token with one character too
    // many is unknown, the first GET confirms the address, and the second finds it confirmed
    // already.
    const pages: [string, number, string][] = [
      ['/api/public/verify-email', 400, 'Token invalid.'],
      ['/api/public/verify-email?token=123456789', 400, 'Token invalid.'],
      [`${link}0`, 404, 'Link-ul de verificare este invalid sau a expirat.'],
      [link, 200, 'Emailul a fost confirmat cu succes! Acum te poți autentifica.'],
      [link, 200, 'Emailul a fost deja verificat! Te poți autentifica.'],
    ];
    // Programs that only look at a link, as mail scanners do.
    expect((await fetch(base + link, { method: 'HEAD' })).status).toBe(200);
    // Still refused after the HEAD request, which shows that it confirmed nothing.
    expect(await signIn(password)).toMatchObject({ status: 403 });
    for (const [path, status, message] of pages) {
      const page = await ask('GET', path);
      expect([page.status, page.body]).toEqual([status, expect.stringContaining(`<h1>${message}</h1>`)]);
    }
    expect(await signIn(password)).toMatchObject({ status: 200, body: { user: { email } } });
    expect(await ask('POST', '/api/auth/resend-verification', { body: { email } })).toEqual({
      status: 400,
      body: { error: 'Emailul este deja verificat. Poți te autentifica.' },
    });
  });

  it('takes an address once, in any letter case, also when two come at the same time', async () => {
    await confirmedAccount(email);
    const taken = { status: 409, body: { error: 'Adresa de email este deja înregistrată' } };
    expect(await ask('POST', '/api/auth/register', { body: { email: 'Ana@Exemplu.ro', password } })).toEqual(
      taken,
    );
    // The two spellings differ only in case and are sent together, so either may win. The statuses
    // are therefore sorted before they are compared.
    const replies = await Promise.all(
      ['dan@exemplu.ro', 'Dan@Exemplu.ro'].map((typed) =>
        ask('POST', '/api/auth/register', { body: { email: typed, password } }),
      ),
    );
    expect(replies.map(({ status }) => status).sort()).toEqual([200, 409]);
    expect(replies).toContainEqual(taken);
    // Whichever spelling won, its mail is found under the lower-case address.
    await smtp.mailTo('dan@exemplu.ro');
  });

  it('gives nobody an account whose number was his before a back-up was restored', async () => {
    const register = async (address: string) => {
      await confirmedAccount(address);
      return (await findAccount(address))?.user as SafeUser;
    };
    const account = (token: string) => ask('GET', '/api/auth/me', { token });
    const eva = await register('eva@exemplu.ro');
    // Dates the token five seconds back, so that it is plainly older than the account that will
    // take over the number, even if times are kept in whole seconds.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 5000 });
    const token = generateToken(eva);
    vi.useRealTimers();
    await db.run('DELETE FROM users WHERE id = ?', [eva.id]);
    // Makes the database give out Eva's number again. MySQL stores the next number and SQLite the
    // last one used, hence the minus one: for id 3, MySQL is set to 3 and SQLite to 2, and both
    // then hand out 3.
    await db.exec(
      db._type === 'mysql'
        ? `ALTER TABLE users AUTO_INCREMENT = ${eva.id}`
        : `UPDATE sqlite_sequence SET seq = ${eva.id - 1} WHERE name = 'users'`,
    );
    expect(await account(token)).toMatchObject({ status: 401 });
    const vlad = await register('vlad@exemplu.ro');
    // Without the same number the next check would prove nothing, as the old token would merely
    // point to no account.
    expect(vlad.id).toBe(eva.id);
    expect(await account(token)).toMatchObject({ status: 401 });
    // A fresh session for the same number works, so the refusal above was due to the old token and
    // not to the account.
    expect(await account(await openSession(vlad))).toMatchObject({ status: 200, body: { id: vlad.id } });
  });
});

describe('sign-in', () => {
  beforeAll(() => confirmedAccount(email));

  it('answers the account without its secrets, and a token that opens it', async () => {
    const { body } = await signIn(password, { email: 'ANA@exemplu.ro' });
    const { user, token } = body as { user: object; token: string };
    // Compares the full set of keys, so a column that slips into the reply fails the test even if
    // nobody thought to forbid it by name.
    expect(Object.keys(user).sort()).toEqual(
      [
        'id',
        'email',
        'name',
        'company_name',
        'cui',
        'role',
        'totp_enabled',
        'onboarding_completed',
        'theme',
        'twofa_prompt_dismissed',
        'twofa_remind_after',
        'created_at',
      ].sort(),
    );
    // Reading the account must give the same fields as signing in, plus the two that only this
    // route adds.
    expect(await ask('GET', '/api/auth/me', { token })).toEqual({
      status: 200,
      body: { ...user, unreadNotifications: 0, email_notifications: 1 },
    });
  });

  it('tells an unknown address from a wrong password neither by its answer nor by its time', async () => {
    async function timeOf(body: object) {
      const start = performance.now();
      expect(await signIn('greșită', body)).toEqual({ status: 401, body: { error: signInMessage } });
      return performance.now() - start;
    }
    // No processor compares a password with a hash of this cost faster, however busy it is.
    for (const typed of [{}, { email: 'nimeni@exemplu.ro' }]) {
      // The empty object keeps the known address and the other one replaces it. Both have to take
      // as long as a real hash comparison, so an unknown address may not be answered early.
      expect(await timeOf(typed)).toBeGreaterThan(80);
    }
  });

  it('asks for the second step once a code of the newest secret was verified', async () => {
    // The clock stands still in the middle of a 30-second code step, which runs from 10:00:00 to
    // 10:00:30, so a code cannot expire between being made and being checked.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:15Z') });
    const token = await tokenOf(password);
    const post = (path: string, body?: unknown) => ask('POST', `/api/auth/2fa/${path}`, { token, body });
    const refused = (error: string, status = 400) => ({ status, body: { error } });

    expect(await post('verify', {})).toEqual(refused('Codul este obligatoriu'));
    expect(await post('verify', { code: '123456' })).toEqual(refused('Configurează 2FA mai întâi'));
    expect(await post('setup', {})).toEqual(refused('Parola este obligatorie'));
    expect(await post('setup', { password: 'alta' })).toEqual(refused('Parolă incorectă', 401));
    const first = codesOf(await post('setup', { password }));
    // A second setup replaces the secret of the first, which is why the code made from the first
    // one is refused below.
    const setup = await post('setup', { password });
    const codes = codesOf(setup);
    // The picture is rebuilt from the same secret, issuer and label, so it matches only if the
    // server's QR code carries exactly these.
    expect(setup.body).toMatchObject({ qr: await QRCode.toDataURL(codes.toString()) });
    expect(await post('verify', { code: first.generate() })).toEqual(
      refused('Cod invalid. Încearcă din nou.'),
    );
    // Setup alone changes nothing at sign-in; the second step starts once a code has been
    // verified.
    expect(await signIn(password)).toMatchObject({ body: { user: { totp_enabled: 0 } } });
    // Puts a space after the third digit, as in 123 456, to prove that a code may be typed in two
    // groups.
    const asShown = () => codes.generate().replace(/^.../, '$& ');
    expect(await post('verify', { code: asShown() })).toEqual({
      status: 200,
      body: { success: true },
    });
    expect(await post('setup', { password })).toEqual(refused('2FA este deja activat'));

    // The password was right, so the status is 200, but the reply holds no token until a code is
    // sent too.
    expect(await signIn(password)).toEqual({ status: 200, body: { needs2FA: true, email } });
    const invalid = { status: 401, body: { error: 'Cod 2FA invalid', code: 'INVALID_2FA' } };
    // This code belongs to the step before, at 09:59:45, and is no longer taken.
    expect(await signIn(password, { totpCode: codes.generate({ timestamp: Date.now() - 30_000 }) })).toEqual(
      invalid,
    );
    const totpCode = codes.generate();
    // The same valid code is sent twice at once and may open one session only; which request gets
    // it is left open.
    const atOnce = await Promise.all([1, 2].map(() => signIn(password, { totpCode })));
    expect(atOnce).toContainEqual(invalid);
    expect(atOnce).toContainEqual(
      expect.objectContaining({ body: expect.objectContaining({ token: expect.any(String) }) }),
    );
    expect(await signIn(password, { totpCode })).toEqual(invalid);

    // Each request comes from another address; the first guesses were counted above.
    vi.setSystemTime('2026-03-01T10:00:45Z');
    // Three sign-in codes were refused above: the one from the previous step, the loser of the
    // pair and the repeat. Guesses 3 to 9 add seven, which makes ten.
    for (let guess = 3; guess < 10; guess += 1) {
      expect(await signIn(password, { totpCode: '000000' })).toEqual(invalid);
    }
    // This code is correct and belongs to a step not used before, so nothing but the count of
    // wrong ones can refuse it.
    expect(await signIn(password, { totpCode: codes.generate() })).toEqual(
      refused('Prea multe coduri 2FA greșite. Încercați din nou peste 15 minute.', 429),
    );
    // Exactly fifteen minutes after the last wrong guesses, when the block has to be over.
    vi.setSystemTime('2026-03-01T10:15:45Z');
    expect(await signIn(password, { totpCode: asShown() })).toMatchObject({ status: 200 });
    // The secret must not lie in the database in the form in which the user was shown it.
    expect(await db.get('SELECT totp_secret FROM users WHERE email = ?', [email])).not.toEqual({
      totp_secret: codes.secret.base32,
    });

    expect(await post('disable', {})).toEqual(refused('Parola este obligatorie'));
    expect(await post('disable', { password: 'alta' })).toEqual(refused('Parolă incorectă', 401));
    expect(await post('disable', { password })).toEqual({ status: 200, body: { success: true } });
    expect(await signIn(password)).toMatchObject({ body: { user: { totp_enabled: 0 } } });
    // Switching off also discards the secret, so even a code that fits it finds nothing to be
    // checked against.
    expect(await post('verify', { code: codes.generate() })).toEqual(refused('Configurează 2FA mai întâi'));
  });

  it('opens from the portal with a link that works once', async () => {
    const account = await db.get<{ id: number }>('SELECT id FROM users WHERE email = ?', [email]);
    const uid = account?.id;
    const exchange = (token: string) => ask('GET', `/api/auth/sso-exchange?token=${token}`);
    const stale = 'Link de autentificare expirat sau invalid. Redeschide aplicația din eQuillon.';
    const used = 'Linkul a fost deja folosit. Generează unul nou din eQuillon.';

    const link = signLink('sso', { uid, jti: 'a' }, 300);
    // Two exchanges race for one link, and only one may open a session.
    const atOnce = await Promise.all([exchange(link), exchange(link)]);
    expect(atOnce.map(({ status }) => status).sort()).toEqual([200, 401]);
    const opened = atOnce.find(({ status }) => status === 200)?.body as { token: string };
    expect(opened).toMatchObject({ user: { id: uid, email } });
    // The reply of the exchange serves directly as the options of ask, since it has a token field.
    expect(await ask('GET', '/api/auth/me', opened)).toMatchObject({ status: 200 });

    const nobody = signLink('sso', { uid: 999, jti: 'b' }, 300);
    // Run in order, because the link for the account that does not exist appears twice: the first
    // try finds no account yet uses the link up, so the second is told it was used. A session
    // token, or a link without jti, has a valid signature but is not taken as a portal link.
    const cases: [string, number, string][] = [
      [link, 401, used],
      ['', 401, stale],
      [signLink('sso', { uid, jti: 'c' }, -1), 401, stale],
      [opened.token, 400, 'Token invalid.'],
      [signLink('sso', { uid }, 300), 400, 'Token invalid.'],
      [nobody, 404, 'Cont inexistent sau dezactivat.'],
      [nobody, 401, used],
    ];
    // The used link is kept under the hash of its jti, so the lookup has to hash 'a' first.
    expect(await db.get('SELECT id FROM used_links WHERE id = ?', [hashSecret('a')])).not.toBeNull();
    for (const [token, status, error] of cases) {
      expect(await exchange(token)).toEqual({ status, body: { error } });
    }
  });
});

describe('a forgotten password', () => {
  const reset = (body: unknown) => ask('POST', '/api/auth/reset-password', { body });
  const dead = { status: 400, body: { error: 'Link-ul de resetare este invalid sau a expirat.' } };
  beforeAll(async () => {
    await confirmedAccount(email);
    await confirmedAccount('dan@exemplu.ro');
  });

  it('is replaced through the newest link, once', async () => {
    // Asking a second time makes the first link worthless, even though the address is typed in
    // other letter case.
    const first = await mailedToken(email);
    const second = await mailedToken('ANA@exemplu.ro');
    expect(smtp.mails.at(-1)?.subject).toBe('Resetare parolă — Corvanta');
    const owned = await db.get<{ id: number }>('SELECT id FROM users WHERE email = ?', [email]);
    // The key and the session are made before the reset, so that the checks further down can show
    // it ends both.
    const key = await makeApiKey(owned?.id ?? 0);
    const oldSignIn = await tokenOf(password);
    const stored = await db.get<{ reset_token: string }>('SELECT reset_token FROM users WHERE email = ?', [
      email,
    ]);
    expect(stored?.reset_token).toMatch(/^[0-9a-f]{64}$/);

    expect(await reset({ token: first, password: 'parola nouă' })).toEqual(dead);
    // What the database stores is not the token itself: sent back as it stands, it opens nothing.
    expect(await reset({ token: stored?.reset_token, password: 'parola nouă' })).toEqual(dead);
    // An empty password gives way to newPassword, whose five characters are one too few. The
    // refusal does not use up the link, which still works below.
    expect(await reset({ token: second, password: '', newPassword: '12345' })).toEqual({
      status: 400,
      body: { error: 'Parola trebuie să aibă minim 6 caractere' },
    });
    expect(await reset({ token: 1, password })).toEqual({ status: 400, body: { error: 'Token invalid' } });
    // With both fields filled, password wins: the later sign-in succeeds with 'parola nouă'.
    expect(await reset({ token: second, password: 'parola nouă', newPassword: 'alta parolă' })).toEqual({
      status: 200,
      body: {
        success: true,
        message: 'Parola a fost resetată cu succes.',
        apiKeyCleared: true,
        connectorsCleared: 0,
      },
    });
    expect(await ask('GET', '/api/auth/me', { token: oldSignIn })).toMatchObject({ status: 401 });
    expect(await findAccountByApiKey(key)).toBeNull();
    expect(await ask('GET', '/api/auth/me', { token: await tokenOf('parola nouă') })).toMatchObject({
      status: 200,
    });
    expect(await reset({ token: second, password })).toEqual(dead);

    const third = await mailedToken(email);
    // Two resets through one link overlap; the sorted statuses show that one went through,
    // whichever it was.
    const atOnce = await Promise.all(
      ['parola una', 'parola alta'].map((typed) => reset({ token: third, password: typed })),
    );
    expect(atOnce.map(({ status }) => status).sort()).toEqual([200, 400]);
  });

  it('has an hour', async () => {
    // The link is made at the real time and the clock then moved on, 61 minutes in the first round
    // and 59 in the second. Real time returns before the next link is asked for.
    for (const [minutes, status] of [
      [61, 400],
      [59, 200],
    ] as const) {
      const token = await mailedToken('dan@exemplu.ro');
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 60_000 });
      expect((await reset({ token, password })).status).toBe(status);
      vi.useRealTimers();
    }
  });

  it('is mailed to nobody but the account that has the address', async () => {
    const before = smtp.mails.length;
    // The second address differs from a registered one only by its accents, which some database
    // collations treat as equal. The reply is the same for strangers and for the real account.
    for (const stranger of ['nimeni@exemplu.ro', 'ână@exemplu.ro', 'dan@exemplu.ro']) {
      expect(await ask('POST', '/api/auth/forgot-password', { body: { email: stranger } })).toEqual({
        status: 200,
        body: { success: true, message: 'Dacă adresa există, vei primi un email cu instrucțiuni.' },
      });
    }
    // The real account is asked for last, so once its mail is in, a mail wrongly sent to the
    // others has had its chance to show up.
    await smtp.mailTo('dan@exemplu.ro');
    expect(smtp.mails.slice(before).map(({ recipients }) => recipients.join().toLowerCase())).toEqual([
      'dan@exemplu.ro',
    ]);
    // An array is refused even though the address inside it is registered.
    expect(await ask('POST', '/api/auth/forgot-password', { body: { email: [email] } })).toEqual({
      status: 400,
      body: { error: 'Emailul este obligatoriu' },
    });
  });

  // Asks for a reset and takes the token out of the mailed link. linkOf returns a path without a
  // host, so the base given to URL is there for parsing only.
  async function mailedToken(address: string): Promise<string | null> {
    await ask('POST', '/api/auth/forgot-password', { body: { email: address } });
    const mail = await smtp.mailTo(address.toLowerCase());
    return new URL(linkOf(mail), 'http://localhost').searchParams.get('token');
  }
});

describe('mails to whatever address a stranger types', () => {
  const post = (path: string, body: object) => ask('POST', `/api/auth/${path}`, { body });

  it('are not promised where none is sent: nothing is begun that only a mail could end', async () => {
    const { host } = settings.smtp;
    // A missing host stands for an installation that cannot send mail. It is put back below,
    // because later tests share these settings.
    settings.smtp.host = null;
    for (const route of ['register', 'resend-verification', 'forgot-password']) {
      expect(await post(route, { email: 'nou@exemplu.ro', password })).toEqual({
        status: 503,
        body: { error: expect.stringMatching(/nu trimite emailuri.* Adresați-vă administratorului ei\.$/) },
      });
    }
    settings.smtp.host = host;
    // The refused registration left no account behind that would wait for a confirmation nobody
    // can receive.
    expect(await db.get('SELECT id FROM users WHERE email = ?', ['nou@exemplu.ro'])).toBeNull();
  });

  it('are five an hour of a kind for each mailbox, from wherever they are asked for', async () => {
    const six = async (route: string) => {
      const replies: number[] = [];
      // The requests go one after another, so the position of the 429 shows which one was over the
      // limit.
      while (replies.length < 6) replies.push((await post(route, { email: 'radu@exemplu.ro' })).status);
      return replies;
    };
    const fiveSent = [200, 200, 200, 200, 200, 429];
    expect(await six('forgot-password')).toEqual(fiveSent);
    // A capital letter does not open a new count for the same mailbox.
    expect(await post('forgot-password', { email: 'Radu@exemplu.ro' })).toMatchObject({
      body: { error: expect.stringContaining('pentru această adresă de email') },
    });
    // Whoever did that to a stranger has not kept him from opening an account.
    expect((await post('register', { email: 'radu@exemplu.ro', password })).status).toBe(200);
    // Again five pass, although the resets are used up and a registration was just made: each kind
    // has its own count.
    expect(await six('resend-verification')).toEqual(fiveSent);
  });

  it('are nothing that the reply waits for: its time would tell who has an account', async () => {
    await post('register', { email: 'ion@exemplu.ro', password });
    await smtp.mailTo('ion@exemplu.ro');
    // Filled with the promise's resolve function on the next line, at once, because a Promise runs
    // its executor synchronously.
    let take = () => {};
    faults.until = new Promise((resolve) => (take = resolve));
    // The mail is held back until take is called below, so a reply that waited for the mail could
    // never arrive here.
    expect((await post('forgot-password', { email: 'ion@exemplu.ro' })).status).toBe(200);
    take();
    await smtp.mailTo('ion@exemplu.ro');
  });
});

/** The tests above have made it, unless one runs alone. */
async function confirmedAccount(address: string): Promise<void> {
  // Makes the function repeatable: groups can ask for the same address without running into the
  // 409 for a registered one.
  if (await findAccount(address)) return;
  await ask('POST', '/api/auth/register', { body: { email: address, password } });
  // Takes the confirmation mail out of the way, so that a test waiting for a later mail to this
  // address is not handed this one.
  await smtp.mailTo(address);
  // Confirms directly in the database, since following the link has a test of its own.
  await db.run('UPDATE users SET email_verified = 1 WHERE email = ?', [address]);
}

/**
 * The extra fields are spread last, so a caller can add a code or replace the default address.
 */
function signIn(typed: string, more: object = {}) {
  return ask('POST', '/api/auth/login', { body: { email, password: typed, ...more } });
}

/**
 * Works only for an account without the second step; with it, the reply to a right password has no
 * token.
 */
async function tokenOf(typed: string): Promise<string> {
  return ((await signIn(typed)).body as { token: string }).token;
}

/**
 * Builds the same code generator that an authenticator app would get. Issuer and label do not
 * affect the codes, but the QR comparison depends on them.
 */
function codesOf(setup: { body: unknown }): TOTP {
  const { secret } = setup.body as { secret: string };
  expect(secret).toMatch(/^[A-Z2-7]{16}$/);
  return new TOTP({ issuer: 'Corvanta', label: email, secret });
}

/** The path of a mail's button. */
function linkOf({ html }: ReceivedMail): string {
  // A mail without HTML or without a button yields an empty string, which then fails in the test
  // that uses it.
  const address = /class="btn" href="([^"]+)"/.exec(html || '')?.[1] ?? '';
  // Undoes the HTML escaping of the attribute and drops the origin, since the test server has its
  // own base address.
  return address.replaceAll('&amp;', '&').replace('http://localhost:3000', '');
}
