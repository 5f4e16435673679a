/*
 * Checks the account routes over HTTP against a real database: refusals, profile, passwords, the
 * mail server, notifications and AI keys. Two accounts are created once, and requests are made as
 * the first, ana; dan is there to show that foreign rows stay untouched. The tests share ana's row
 * and the token variable, so one that changes the password stores the new token and puts the old
 * password back. The mail server tests also build on the settings saved by those before them.
 */
import bcrypt from 'bcrypt';
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { startSmtpServer } from '../../../test/peers/smtpServer.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { hashPassword } from '../../services/accounts/passwords.ts';
import { getUserSmtpConfig } from '../../services/accounts/smtpConfig.ts';
import { generateToken } from '../../base/tokens.ts';

const db = getDatabase();
const password = 'parola Anei';
const done = { status: 200, body: { success: true } };

/**
 * Sends to /api/auth as ana. It reads the token variable at the moment of the call, so assigning a
 * new token switches the later requests over.
 */
let ask: (method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, body?: unknown) => Promise<unknown>;
let server: Awaited<ReturnType<typeof startTestServer>>;
let token: string;
let ana: number;
let dan: number;

beforeAll(async () => {
  server = await startTestServer();
  ana = await newAccount('ana@exemplu.ro');
  dan = await newAccount('dan@exemplu.ro');
  // The token is made directly, so these tests do not depend on the sign-in route.
  token = generateToken({ id: ana, email: 'ana@exemplu.ro', role: 'user' });
  ask = (method, path, body) => server.ask(method, `/api/auth${path}`, { token, body });
});

// Each row is a request with the status and message it must get. Many sit just past a limit: 256
// characters against 255, a password of 5 against 6 or 73 against 72, port 65536 against 65535.
// The name toString is used as a provider because plain objects inherit it, so a careless lookup
// would find something.
it('refuses wrong input in the words of its field, and changes nothing', async () => {
  const bothWanted = 'Parola curentă și noua parolă sunt obligatorii';
  const tooShort = 'Parola nouă trebuie să aibă minim 6 caractere';
  const tooLong =
    'Parola nouă poate avea cel mult 72 de caractere, iar literele cu diacritice se numără de două ori';
  // A complete, valid form; the mail server rows each spoil one field of it, so the message can
  // only be about that field.
  const smtp = { enabled: true, host: 'smtp.exemplu.ro', port: 587, user: 'ana', pass: 'x' };
  const cases: ['PUT' | 'POST' | 'DELETE', string, unknown, number, string][] = [
    ['PUT', '/profile', { name: 'x'.repeat(256) }, 400, 'Câmpul „Nume” poate avea cel mult 255 de caractere'],
    ['PUT', '/change-password', { currentPassword: password }, 400, 'Ambele câmpuri sunt obligatorii'],
    ['PUT', '/change-password', { currentPassword: 'x', newPassword: '12345' }, 400, tooShort],
    ['PUT', '/change-password', { currentPassword: 'x', newPassword: 'x'.repeat(73) }, 400, tooLong],
    [
      'PUT',
      '/change-password',
      { currentPassword: 'x', newPassword: 123456 },
      400,
      'Ambele câmpuri sunt obligatorii',
    ],
    ['POST', '/change-password', undefined, 400, bothWanted],
    [
      'POST',
      '/change-password',
      { currentPassword: 'x', newPassword: '123456' },
      401,
      'Parola curentă este incorectă',
    ],
    ['PUT', '/theme', { theme: 'blue' }, 400, 'Temă invalidă'],
    ['POST', '/2fa-prompt', { action: 'later' }, 400, 'Acțiune invalidă'],
    ['PUT', '/smtp-config', { ...smtp, host: '' }, 400, 'Host și Utilizator sunt obligatorii'],
    ['PUT', '/smtp-config', { ...smtp, port: 0 }, 400, 'Port invalid'],
    ['PUT', '/smtp-config', { ...smtp, port: 65_536 }, 400, 'Port invalid'],
    ['PUT', '/smtp-config', { ...smtp, pass: '' }, 400, 'Parola SMTP este obligatorie'],
    [
      'POST',
      '/smtp-config/test',
      { ...smtp, pass: '' },
      400,
      'Configurare incompletă (host / user / parolă).',
    ],
    ['PUT', '/ai-settings', { provider: 'toString' }, 400, 'Provider invalid'],
    [
      'PUT',
      '/ai-settings',
      { provider: 'glm', anthropicKey: ' 123456789 ' },
      400,
      'Cheie API Anthropic invalidă',
    ],
    ['PUT', '/ai-settings', { openaiKey: 1234567890 }, 400, 'Cheie API OpenAI invalidă'],
    ['PUT', '/ai-settings', { openaiKey: 'ș'.repeat(48_000) }, 400, 'Cheie API OpenAI invalidă'],
    [
      'PUT',
      '/smtp-config',
      { ...smtp, pass: 'ș'.repeat(48_000) },
      400,
      'Câmpul „Parolă” poate avea cel mult 255 de caractere',
    ],
    [
      'PUT',
      '/ai-settings',
      { provider: 'openai', key: 'x'.repeat(20) },
      400,
      'Cheie API invalidă pentru provider.',
    ],
    ['DELETE', '/ai-settings/toString', undefined, 400, 'Provider invalid'],
    ['DELETE', '/account', undefined, 400, 'Introduceți parola pentru a confirma ștergerea contului.'],
    ['DELETE', '/account', { password: 'alta' }, 401, 'Parolă incorectă.'],
  ];
  // The row is compared as a whole before and after, which would also reveal a request that was
  // refused but had already written something.
  const before = await account();
  for (const [method, path, body, status, error] of cases) {
    // The path is part of the comparison so that a failure shows which case it was.
    expect([path, await ask(method, path, body)]).toEqual([path, { status, body: { error } }]);
  }
  expect(await account()).toEqual(before);
});

it('keeps profile and preferences', async () => {
  // The code is sent as a number and must come back as text.
  await ask('PUT', '/profile', { name: 'Ana', companyName: 'Exemplu SRL', cui: 14399840 });
  expect(await account()).toMatchObject({ name: 'Ana', company_name: 'Exemplu SRL', cui: '14399840' });
  // Saving a profile replaces it whole: fields left out of the request become null and do not keep
  // their old values.
  expect(await ask('PUT', '/profile', { name: 'Ana Pop' })).toEqual(done);
  expect(await account()).toMatchObject({ name: 'Ana Pop', company_name: null, cui: null });

  expect(await ask('PUT', '/theme', { theme: 'dark' })).toEqual({
    status: 200,
    body: { success: true, theme: 'dark' },
  });
  // The reply gives a boolean, while the account itself holds 0 or 1, as the later check of /me
  // shows.
  expect(await ask('PUT', '/email-notifications', { enabled: 0 })).toEqual({
    status: 200,
    body: { success: true, email_notifications: false },
  });
  for (const [method, path, body] of [
    ['PUT', '/onboarding-complete', undefined],
    ['POST', '/2fa-prompt', { action: 'dismiss' }],
    ['POST', '/2fa-prompt', { action: 'snooze' }],
  ] as const) {
    expect(await ask(method, path, body)).toEqual(done);
  }
  const { body } = (await ask('GET', '/me')) as { body: { twofa_remind_after: string } };
  expect(body).toMatchObject({
    name: 'Ana Pop',
    theme: 'dark',
    email_notifications: 0,
    onboarding_completed: 1,
    twofa_prompt_dismissed: 1,
  });
  // Snoozing must set the reminder 7 days ahead. The difference is turned from milliseconds into
  // days, and two decimals allow it to be off by less than 0.005 of a day, about 7 minutes.
  const daysAhead = (Date.parse(body.twofa_remind_after) - Date.now()) / 86_400_000;
  expect(daysAhead).toBeCloseTo(7, 2);
});

// Both methods are tried in turn. The second change brings back the original password, which later
// tests still use.
it('changes the password, which ends every sign-in but the one that did it', async () => {
  const changes = [
    ['PUT', { currentPassword: password, newPassword: 'parola nouă' }],
    ['POST', { currentPassword: 'parola nouă', newPassword: password }],
  ] as const;
  for (const [method, change] of changes) {
    const old = token;
    const reply = await ask(method, '/change-password', change);
    expect(reply).toEqual({ status: 200, body: { success: true, token: expect.any(String) } });
    // From here on ask uses the new token, while `old` keeps the previous one to show that it is
    // now refused.
    ({ token } = (reply as { body: { token: string } }).body);
    expect(await bcrypt.compare(change.newPassword, String((await account()).password_hash))).toBe(true);
    expect(await server.ask('GET', '/api/auth/me', { token: old })).toMatchObject({ status: 401 });
    expect(await ask('GET', '/me')).toMatchObject({ status: 200 });
  }
});

// Both requests name the same current password, so each could pass the check before the other has
// written. Exactly one may succeed, and the stored hash must be that of the winner.
it('tells only one of two changes at once that it has worked', async () => {
  const change = (newPassword: string) =>
    ask('PUT', '/change-password', { currentPassword: password, newPassword });
  const wanted = ['prima parolă', 'a doua parolă'];
  const replies = (await Promise.all(wanted.map(change))) as { status: number; body: { token: string } }[];
  // Either request may win, so the statuses are sorted before they are compared.
  expect(replies.map(({ status }) => status).sort()).toEqual([200, 401]);
  const won = replies.findIndex(({ status }) => status === 200);
  expect(await bcrypt.compare(wanted[won] ?? '', String((await account()).password_hash))).toBe(true);
  token = replies[won]?.body.token ?? '';
  // Puts the original password back and takes over the token that comes with it, since this change
  // ends the winner's sign-in as well.
  const back = await ask('PUT', '/change-password', { currentPassword: wanted[won], newPassword: password });
  ({ token } = (back as { body: { token: string } }).body);
});

// The tests in this block share one SMTP server and one valid form.
describe('the own mail server', () => {
  let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
  let form: object;
  beforeAll(async () => {
    // The web setting keeps its hands off this computer, where the stand-in is.
    settings.desktop = true;
    smtp = await startSmtpServer({ refuseRecipient: 'plecat@exemplu.ro' });
    // The port is sent as text, as a form field would send it, and must be shown as a number
    // afterwards.
    form = { enabled: true, host: smtp.host, port: String(smtp.port), user: smtp.user, pass: smtp.password };
  });
  // The setting belongs to the whole test file, so desktop mode is switched off again for the
  // blocks that follow.
  afterAll(() => {
    settings.desktop = false;
    return smtp.close();
  });

  it('is stored with its password encrypted, which an empty field keeps', async () => {
    expect(await ask('PUT', '/smtp-config', form)).toEqual(done);
    const shown = {
      enabled: true,
      host: smtp.host,
      port: smtp.port,
      secure: false,
      user: smtp.user,
      from: '',
      hasPassword: true,
      defaultAvailable: false,
    };
    expect(await ask('GET', '/smtp-config')).toEqual({ status: 200, body: shown });
    // The whole row is searched, so the plain password would be noticed in any of its columns.
    expect(JSON.stringify(await account())).not.toContain(smtp.password);

    // Saves twice with an empty password, first switched off and then on. While it is off,
    // getUserSmtpConfig gives null, yet the password is kept and is usable again afterwards.
    expect(await ask('PUT', '/smtp-config', { ...form, enabled: false, pass: '' })).toEqual(done);
    expect(await ask('GET', '/smtp-config')).toEqual({ status: 200, body: { ...shown, enabled: false } });
    expect(await getUserSmtpConfig(ana)).toBeNull();
    expect(await ask('PUT', '/smtp-config', { ...form, pass: '' })).toEqual(done);
    // With no sender given, the user name serves as the sender for mailing, although the settings
    // page still shows the field empty.
    expect(await getUserSmtpConfig(ana)).toMatchObject({ pass: smtp.password, from: smtp.user });
  });

  it('can be tried before it is used', async () => {
    await ask('PUT', '/smtp-config', form);
    const test = (more: object) => ask('POST', '/smtp-config/test', { ...form, ...more });
    // An empty password field makes the test use the stored one, and without a recipient nothing
    // is sent.
    expect(await test({ pass: '' })).toEqual({
      status: 200,
      body: { success: true, tested: true, sent: false },
    });
    expect(await test({ pass: 'greșită' })).toEqual({
      status: 400,
      body: { error: 'Conexiune eșuată: serverul a refuzat utilizatorul sau parola.' },
    });
    // The SMTP server accepts the sign-in but refuses this recipient, which separates a failed
    // delivery from a failed connection.
    expect(await test({ sendTo: 'plecat@exemplu.ro' })).toEqual({
      status: 500,
      body: { error: 'Conexiunea a reușit, dar trimiterea a eșuat.' },
    });
    const reply = await test({ sendTo: 'ana@exemplu.ro' });
    // One mail in total also shows that the three earlier attempts delivered nothing.
    expect(smtp.mails).toHaveLength(1);
    const [mail] = smtp.mails;
    expect(reply).toEqual({
      status: 200,
      body: { success: true, tested: true, sent: true, messageId: mail?.messageId },
    });
    expect(mail).toMatchObject({ subject: 'Test SMTP — Corvanta', recipients: ['ana@exemplu.ro'] });
    expect(mail?.text).toContain(`Server: ${smtp.host}:${smtp.port}`);
  });

  // The stored password goes with its host and user. Changing either one while leaving the field
  // empty is refused, both when testing and when saving, so the password does not reach a server
  // it was not typed for.
  it('gets its password typed again before any other server hears it', async () => {
    const error = 'Parola salvată este a altui server sau utilizator. Introduceți parola celui nou.';
    const refused = { status: 400, body: { error } };
    for (const change of [{ host: 'localhost' }, { user: 'altul' }]) {
      const changed = { ...form, ...change, pass: '' };
      expect(await ask('POST', '/smtp-config/test', changed)).toEqual(refused);
      expect(await ask('PUT', '/smtp-config', changed)).toEqual(refused);
    }
    // Another port is no other server.
    expect(await ask('PUT', '/smtp-config', { ...form, port: 465, pass: '' })).toEqual(done);
    // Goes back to the first port, again without typing the password, which shows that the change
    // of port had not lost it.
    expect(await ask('PUT', '/smtp-config', { ...form, pass: '' })).toEqual(done);
    // Saved switched off, it would be sent there once it is switched on.
    await ask('PUT', '/smtp-config', { ...form, host: 'localhost', pass: '', enabled: false });
    // The save is accepted because the form is switched off, but the password is dropped along
    // with the old host.
    expect(await ask('GET', '/smtp-config')).toMatchObject({
      body: { host: 'localhost', hasPassword: false },
    });
  });

  // Whatever the address holds, be it a closed port, another kind of server or a name that does
  // not exist, the reply must read the same and must not come back faster than the others.
  it('tells nobody of the web service what listens where', async () => {
    settings.desktop = false;
    // Accepts a connection, sends a greeting that is not SMTP and hangs up. The greeting must not
    // show up in the reply.
    const talkative = createServer((socket) => socket.end('SSH-2.0 secret greeting\r\n'));
    // Port 0 lets the system choose a free port, which is read once the server is listening.
    await once(talkative.listen(0, '127.0.0.1'), 'listening');
    const { port } = talkative.address() as AddressInfo;
    // Equal replies collapse into one entry, so a single element at the end proves that the five
    // were identical.
    const replies = new Set<string>();
    for (const change of [
      { host: 'localhost' },
      { host: '127.0.0.1', port },
      { host: '::ffff:127.0.0.1', port },
      { host: '169.254.169.254', port: 80 },
      { host: 'nu-exista.invalid' },
    ]) {
      const started = performance.now();
      replies.add(JSON.stringify(await ask('POST', '/smtp-config/test', { ...form, ...change })));
      // Half a second in place of the five that a silent server gets.
      expect(performance.now() - started).toBeGreaterThan(450);
    }
    expect([...replies]).toEqual([expect.stringContaining('nu răspunde un server de email')]);

    // In desktop mode the local address may really be contacted, and the reply is still the same
    // text without the greeting.
    settings.desktop = true;
    const own = await ask('POST', '/smtp-config/test', { ...form, host: '127.0.0.1', port });
    expect([JSON.stringify(own)]).toEqual([...replies]);
    talkative.close();
  });

  // After deletion the settings read as if nothing had been saved, with 587 as the port shown by
  // default.
  it('is forgotten whole', async () => {
    expect(await ask('DELETE', '/smtp-config')).toEqual(done);
    expect(await ask('GET', '/smtp-config')).toMatchObject({
      body: { enabled: false, host: '', port: 587, user: '', from: '', hasPassword: false },
    });
  });
});

describe('notifications', () => {
  // Writes 60 rows one second apart, numbered 0 to 59. Number 0 belongs to dan and the other 59 to
  // ana, so number 59 is her newest.
  beforeEach(async () => {
    await db.run('DELETE FROM notifications');
    await db.bulkInsert(
      'notifications',
      ['user_id', 'type', 'title', 'created_at'],
      Array.from({ length: 60 }, (_, i) => [
        i === 0 ? dan : ana,
        'mo_alert',
        `Știrea ${i}`,
        `2026-03-01 10:00:${String(i).padStart(2, '0')}`,
      ]),
    );
  });

  it('come newest first, as many as asked for', async () => {
    const list = async (query: string) =>
      ((await ask('GET', `/notifications${query}`)) as { body: { title: string; created_at: string }[] })
        .body;
    expect((await list('?limit=2')).map(({ title }) => title)).toEqual(['Știrea 59', 'Știrea 58']);
    // The stored time has no zone; the reply gives it as UTC in ISO form.
    expect((await list('?limit=1'))[0]?.created_at).toBe('2026-03-01T10:00:59Z');
    // Missing, unreadable, negative and zero limits all give the default of 50.
    for (const query of ['', '?limit=abc', '?limit=-3', '?limit=0'])
      expect(await list(query)).toHaveLength(50);
    // Reading stops at the first character that is not a digit, so 1e3 means 1 and not 1000.
    expect(await list('?limit=1e3')).toHaveLength(1);
    // 59 and not 60, because dan's row is not hers to see.
    expect(await list('?limit=1000')).toHaveLength(59);
  });

  it('are marked by their owner only', async () => {
    // The two lowest ids are dan's row and the first of ana's. Marking both, and an id that is no
    // number, is answered as done each time, but only ana's row changes: 59 unread become 58.
    const ids = await db.all<{ id: number }>('SELECT id FROM notifications ORDER BY id LIMIT 2');
    for (const id of [...ids.map((row) => row.id), 'abc']) {
      expect(await ask('PUT', `/notifications/${id}/read`)).toEqual(done);
    }
    expect(await ask('GET', '/me')).toMatchObject({ body: { unreadNotifications: 58 } });
    expect(await ask('PUT', '/notifications/read-all')).toEqual(done);
    expect(await ask('GET', '/me')).toMatchObject({ body: { unreadNotifications: 0 } });
    // Marking everything read as ana must leave dan's row as the one still unread.
    expect(await db.all('SELECT user_id FROM notifications WHERE is_read = 0')).toEqual([{ user_id: dan }]);
  });
});

// Starts from an account without keys, saves several in different ways, deletes two and checks
// what is left. The list of the server's own keys stays empty throughout.
it('keeps AI keys encrypted and shows them masked', async () => {
  const none = { hasKey: false, masked: '' };
  const extra = { glm: none, minimax: none, deepseek: none, gemini: none };
  const shown = () => ask('GET', '/ai-settings').then((reply) => (reply as { body: unknown }).body);
  const serverKeys: string[] = [];
  expect(await shown()).toEqual({
    provider: 'anthropic',
    model: null,
    anthropic: none,
    openai: none,
    extra,
    serverKeys,
  });

  // The mask shows the first ten characters and the last four, with sixteen dots between them.
  const masked = { hasKey: true, masked: `1234567890${'•'.repeat(16)}cdef` };
  const key = '1234567890abcdef';
  // Keys can be saved for a named provider or through the two fields of their own. The third
  // change names no provider, so deepseek stays chosen, and the empty fourth one must leave
  // everything as it is.
  for (const change of [
    { provider: 'glm', key },
    { provider: 'deepseek', key, model: 'deepseek-chat' },
    { anthropicKey: `  ${key} `, openaiKey: key },
    {},
  ]) {
    expect(await ask('PUT', '/ai-settings', change)).toEqual(done);
  }
  expect(JSON.stringify(await account())).not.toContain(key);
  // Deleting one provider's key must leave the keys of the others and the chosen provider alone.
  expect(await ask('DELETE', '/ai-settings/openai')).toEqual(done);
  expect(await ask('DELETE', '/ai-settings/glm')).toEqual(done);
  expect(await shown()).toEqual({
    provider: 'deepseek',
    model: 'deepseek-chat',
    anthropic: masked,
    openai: none,
    extra: { ...extra, deepseek: masked },
    serverKeys,
  });
  // Empty text resets the provider to anthropic and the model to null, but the saved keys remain.
  await ask('PUT', '/ai-settings', { provider: '', model: '' });
  expect(await shown()).toMatchObject({ provider: 'anthropic', model: null, anthropic: masked });
});

/**
 * Inserts an account whose address already counts as verified. The low bcrypt cost of 4 keeps the
 * setup quick.
 */
async function newAccount(email: string): Promise<number> {
  const { lastInsertRowid } = await db.run(
    'INSERT INTO users (email, password_hash, email_verified) VALUES (?, ?, 1)',
    [email, await hashPassword(password, 4)],
  );
  return lastInsertRowid;
}

/**
 * Reads ana's row straight from the database, so the checks see the stored values and not what a
 * route makes of them.
 */
async function account() {
  return (await db.get('SELECT * FROM users WHERE id = ?', [ana])) ?? {};
}
