/*
 * Sends mail through emailService to SMTP servers on this computer and checks what arrived, what
 * was returned and what was logged. A test starts its server, loads the module afresh under its
 * own environment, then sends through the default server or through a config made from the running
 * one. Servers are listed in `servers`, which afterEach closes after it has put back the
 * environment and the mocks.
 */
import { createServer, type Socket } from 'node:net';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { startSmtpServer, type SmtpServerFaults } from '../../../test/peers/smtpServer.ts';
import type { SmtpConfig } from './emailService.ts';

type Server = Awaited<ReturnType<typeof startSmtpServer>>;

/**
 * Only close() is asked for, so the bare port of listenForOpening can stand here beside the SMTP
 * servers.
 */
let servers: { close(): Promise<void> }[];

beforeEach(() => {
  servers = [];
});

afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await Promise.all(servers.map((server) => server.close()));
});

async function smtpServer(faults?: SmtpServerFaults): Promise<Server> {
  const server = await startSmtpServer(faults);
  servers.push(server);
  return server;
}

/** The module as a process with this environment loads it. */
async function emailService(env: Record<string, string> = {}) {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  // Without this, a second test would get the module already loaded, with whatever it and its
  // imports kept from an earlier environment. The variables are set first, so that code run during
  // the import sees them.
  vi.resetModules();
  return import('./emailService.ts');
}

/**
 * `more` is spread last and so wins: `{ pass: '' }` blanks the password of an otherwise working
 * server.
 */
const through = ({ host, port, user, password }: Server, more: Partial<SmtpConfig> = {}): SmtpConfig => ({
  host,
  port,
  user,
  pass: password,
  ...more,
});

describe('the default server', () => {
  test('takes the mail as it was given', async () => {
    const server = await smtpServer();
    const { sendEmail, isDefaultSmtpAvailable } = await emailService({
      SMTP_HOST: server.host,
      SMTP_PORT: String(server.port),
      SMTP_USER: server.user,
      SMTP_PASS: server.password,
      SMTP_FROM: 'Corvanta <noutati@corvanta.test>',
    });
    expect(isDefaultSmtpAvailable()).toBe(true);

    // The emoji, the Romanian letters and the long dash are not ASCII, so the subject must survive
    // being encoded for the mail header and decoded again.
    const subject = '❌ Verificare: Țiglă și Fier S.R.L. — 3 erori';
    const report = {
      filename: 'Raport ș.pdf',
      content: Buffer.from('%PDF-'),
      contentType: 'application/pdf',
    };
    const delivery = await sendEmail('ana@firma.test', subject, '<p>Bună, Ștefan!</p>', {
      replyTo: 'suport@corvanta.test',
      attachments: [report],
    });
    await sendEmail('ion@firma.test', 'Fără anexe', '<p>Bună!</p>', { attachments: [] });

    const [first, second] = server.mails;
    expect(first).toMatchObject({
      messageId: delivery?.messageId,
      recipients: ['ana@firma.test'],
      subject,
      from: { text: '"Corvanta" <noutati@corvanta.test>' },
      replyTo: { text: 'suport@corvanta.test' },
      html: '<p>Bună, Ștefan!</p>',
      attachments: [{ filename: 'Raport ș.pdf', contentType: 'application/pdf', content: report.content }],
    });
    expect(first?.headers.get('x-pm-message-stream')).toBe('outbound');
    // toMatchObject compares the length of arrays too, so the empty list proves that nothing was
    // attached.
    expect(second).toMatchObject({ recipients: ['ion@firma.test'], attachments: [] });
    expect(second?.headers.has('reply-to')).toBe(false);
  });

  // With a host named, getTransporter warns at each send, hence 2 for two sends. With an empty
  // host it goes through noteUnset, which is to speak once.
  test.each([
    ['without a password: nothing is sent, and each try says why', '127.0.0.1', 2],
    ['when nobody has named one: the log says so once', '', 1],
  ])('is not there %s', async (_, host, times) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    const { sendEmail, isDefaultSmtpAvailable } = await emailService({
      SMTP_HOST: host,
      SMTP_USER: 'corvanta',
      SMTP_PASS: '',
    });
    expect(isDefaultSmtpAvailable()).toBe(false);
    expect(await sendEmail('ana@firma.test', 'Salut', '<p>Salut</p>')).toBeNull();
    expect(await sendEmail('ana@firma.test', 'Salut', '<p>Salut</p>')).toBeNull();
    expect(warn).toHaveBeenCalledTimes(times);
  });
});

describe("a user's own server", () => {
  test('sends under the given name, else under the user name', async () => {
    const server = await smtpServer();
    const { sendEmail } = await emailService();
    await sendEmail('a@b.test', 'Unu', '<p>1</p>', {
      smtpConfig: through(server, { from: 'Firma <c@firma.test>' }),
    });
    await sendEmail('a@b.test', 'Doi', '<p>2</p>', {
      smtpConfig: through(server, { from: '' }),
    });
    // The empty `from` of the second mail falls back to the user name, which arrives as a bare
    // address.
    expect(server.mails.map((mail) => mail.from?.text)).toEqual(['"Firma" <c@firma.test>', server.user]);
    expect(server.mails[1]?.headers.get('x-pm-message-stream')).toBe('outbound');
  });

  test('without a password sends nothing, even next to a working default server', async () => {
    const server = await smtpServer();
    const { sendEmail, verifySmtpConfig } = await emailService({
      SMTP_HOST: server.host,
      SMTP_PORT: String(server.port),
      SMTP_USER: server.user,
      SMTP_PASS: server.password,
    });
    // A given smtpConfig decides alone: when it is incomplete the send ends with null and does not
    // fall back to the default server. That server would accept the mail, so its empty list is the
    // proof.
    expect(await sendEmail('a@b.test', 'S', 'h', { smtpConfig: through(server, { pass: '' }) })).toBeNull();
    expect(server.mails).toEqual([]);
    expect(await verifySmtpConfig(through(server, { host: '' }))).toEqual({
      ok: false,
      error: 'Configurare SMTP incompletă',
    });
  });

  // The last row leaves `secure` out. It then follows from the port, and since the listener's port
  // is not 465, the client begins in plain text.
  test.each([
    { cfg: { secure: true }, first: 'TLS' },
    { cfg: { secure: false }, first: 'EHLO' },
    { cfg: {}, first: 'EHLO' },
  ])('starts with $first for $cfg', async ({ cfg, first }) => {
    const opening = await listenForOpening();
    const { verifySmtpConfig } = await emailService();
    // The answer is ignored: the port hangs up after the first bytes, and verifySmtpConfig reports
    // that as a result instead of throwing.
    await verifySmtpConfig({ host: '127.0.0.1', port: opening.port, user: 'u', pass: 'p', ...cfg });
    expect(await opening.heard).toBe(first);
  });
});

describe('a server that does not take the mail', () => {
  test.each([
    { fault: { refuseLogin: true }, reason: /Invalid username or password/ },
    { fault: { refuseRecipient: 'ana@firma.test' }, reason: /No such user here/ },
  ])('$fault gives null and one log line', async ({ fault, reason }) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const server = await smtpServer(fault);
    const { sendEmail, verifySmtpConfig } = await emailService();
    const smtpConfig = through(server);
    expect(await sendEmail('ana@firma.test', 'Salut', '<p>Salut</p>', { smtpConfig })).toBeNull();
    // This must come before verifySmtpConfig, which logs a line of its own when the login is
    // refused and would make the count two.
    expect(log).toHaveBeenCalledExactlyOnceWith(
      '[Email] Failed to send to ana@firma.test:',
      expect.stringMatching(reason),
    );
    const refused = { ok: false, error: 'serverul a refuzat utilizatorul sau parola.', refusedLogin: true };
    // Verification logs in but names no recipient, so a server that refuses only the recipient
    // still passes.
    expect(await verifySmtpConfig(smtpConfig)).toEqual('refuseLogin' in fault ? refused : { ok: true });
  });

  test('a silent one is given up after five seconds', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const server = await smtpServer({ neverGreet: true });
    const { sendEmail } = await emailService();
    // The connection itself succeeds, so it is the greeting timeout of 5 seconds that ends the
    // wait. The limit of 9.5 lies between that and the socket timeout of 10, and so tells the two
    // apart.
    const start = performance.now();
    expect(await sendEmail('a@b.test', 'S', 'h', { smtpConfig: through(server) })).toBeNull();
    // A server that falls silent later has ten.
    expect(performance.now() - start).toBeLessThan(9_500);
  });
});

test('a server outside that offers no encryption hears neither password nor mail', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const server = await smtpServer();
  const { sendEmail, verifySmtpConfig } = await emailService({
    SMTP_HOST: server.host,
    SMTP_PORT: String(server.port),
    SMTP_USER: server.user,
    SMTP_PASS: server.password,
  });
  // The stand-in is on this computer, where it may lack it.
  expect(await verifySmtpConfig(through(server))).toEqual({ ok: true });
  // Forgets the login of the successful check above, so that the empty list at the end speaks for
  // the later attempts only.
  server.logins.splice(0);
  // Imported after emailService() has reset the modules, so this is the same instance that the
  // service uses. One imported earlier would take the spy without any effect on it.
  const nearby = await import('../outside/publicAddress.ts');
  // isNearby is asked twice: when the transporter is built, where false makes TLS a requirement,
  // and after the failure, where it chooses the message about encryption.
  vi.spyOn(nearby, 'isNearby').mockResolvedValue(false);
  expect(await verifySmtpConfig(through(server))).toEqual({
    ok: false,
    error: expect.stringContaining('nu a putut fi criptată (STARTTLS), așa că parola nu i-a fost trimisă'),
  });
  // Without an smtpConfig this takes the default server from the environment, which is held to the
  // same requirement.
  expect(await sendEmail('ana@firma.test', 'Resetare parolă', '<a>link</a>')).toBeNull();
  expect([server.logins, server.mails, log.mock.lastCall?.[1]]).toEqual([
    [],
    [],
    expect.stringContaining('STARTTLS'),
  ]);
});

test('a comma in the address does not make two recipients', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const server = await smtpServer();
  const { sendEmail } = await emailService();
  await sendEmail('ana@firma.test,hot@altundeva.test', 'Resetare', 'h', { smtpConfig: through(server) });
  // Whether the odd address is refused or taken as one recipient is left open; only the part after
  // the comma must not become a recipient by itself.
  expect(server.mails.flatMap((mail) => mail.recipients)).not.toContain('hot@altundeva.test');
});

test('a line break in the address does not write a log line of its own', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const { sendEmail } = await emailService();
  await sendEmail('ana\n[Auth] x', 'S', 'h', { smtpConfig: through(await smtpServer()) });
  // inOneLine turns each run of control characters into one space, in the address and in the
  // reason alike.
  expect(log).toHaveBeenCalledExactlyOnceWith(
    '[Email] Failed to send to ana [Auth] x:',
    expect.not.stringContaining('\n'),
  );
});

/** A port that greets plainly and tells whether the client opened with TLS or with a mail command. */
async function listenForOpening() {
  let tell: (opening: string) => void;
  // The executor runs at once, so `tell` is set before any client can connect.
  const heard = new Promise<string>((resolve) => (tell = resolve));
  const server = createServer((socket: Socket) => {
    // A TLS client speaks first, while a plain one waits for the greeting. The 200 ms leave the
    // TLS opening time to arrive before any plain text is sent.
    const greeting = setTimeout(() => socket.write('220 ready\r\n'), 200);
    // An 'error' event without a listener would be thrown as an uncaught exception.
    socket.on('error', () => undefined);
    socket.once('data', (bytes) => {
      clearTimeout(greeting);
      // 0x16 is the first byte of a TLS handshake record; otherwise the first four characters are
      // the command, such as `EHLO`.
      tell(bytes[0] === 0x16 ? 'TLS' : bytes.toString('latin1', 0, 4));
      // Ends the client's attempt at once, and lets server.close() finish, since that waits for
      // open connections.
      socket.destroy();
    });
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  servers.push({ close: () => new Promise((closed) => server.close(() => closed())) });
  const address = server.address();
  // `heard` travels inside an object, because an async function that returned the promise itself
  // would wait for a client that has not yet been started.
  return { port: typeof address === 'object' && address ? address.port : 0, heard };
}
