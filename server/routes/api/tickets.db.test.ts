/*
 * Plays both sides of a support conversation, user and administrator, against a test server and a
 * local SMTP server whose mail is read back. The mail settings are pointed at that server before
 * the test server starts. Before each test the tickets are deleted and two new people are made, so
 * lists and the hourly limit begin from nothing. Other tables are not emptied in between. The last
 * test covers page visits, which share the server but not the tickets.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { SupportTicket, TicketConversation } from '../../../contract/tickets.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startSmtpServer } from '../../../test/peers/smtpServer.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let ana: Person;
let admin: Person;

interface Person {
  id: number;
  email: string;
  /**
   * Bound to the person's own token. Paths are given without the leading '/api'.
   */
  ask: (method: 'GET' | 'POST', path: string, body?: object) => ReturnType<typeof server.ask>;
}

beforeAll(async () => {
  smtp = await startSmtpServer();
  // The shared settings object is changed in place, so modules that have already imported it see
  // the new values as well.
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  server = await startTestServer();
});
afterAll(() => smtp.close());

beforeEach(async () => {
  // The administrator's list holds everybody's tickets, so leftovers would get in the way of tests
  // that look at its first entry.
  await db.run('DELETE FROM support_tickets');
  [ana, admin] = [await person('user'), await person('admin')];
});

/**
 * The line break and the tag are there to show that a message is carried as plain text, neither
 * cut nor interpreted.
 */
const question = { subject: 'Nu găsesc balanța', message: 'Unde este?\n<b>Ana</b>' };
const refused = (status: number, error: string) => ({ status, body: { error } });

it('carries a question to support and the answer back', async () => {
  expect(await ana.ask('POST', '/tickets', { ...question, subject: '' })).toEqual(
    refused(400, 'Subiectul și mesajul sunt obligatorii'),
  );
  const odd = await ana.ask('POST', '/tickets', { ...question, priority: 'urgent' });
  expect(odd).toEqual(refused(400, 'Prioritate necunoscută'));
  // One letter over the limit for messages, which are refused and not shortened.
  const long = await ana.ask('POST', '/tickets', { ...question, message: 'x'.repeat(10_001) });
  expect(long.status).toBe(400);

  // A long subject is shortened, unlike a message: 17 letters and 300 exclamation marks make 317,
  // of which 255 are kept.
  const id = await opened(ana, { ...question, subject: `${question.subject}${'!'.repeat(300)}` });
  const notice = await smtp.mailTo('suport@corvanta.ro');
  // The reply address is that of the person asking, so an answer to the notice goes to them.
  expect([notice.replyTo?.text, notice.text]).toEqual([ana.email, expect.stringContaining('<b>Ana</b>')]);
  const [listed] = (await admin.ask('GET', '/admin/tickets')).body as SupportTicket[];
  expect(listed).toMatchObject({ id, email: ana.email, name: 'Ana Pop', status: 'open', priority: 'normal' });
  expect(listed?.subject).toHaveLength(255);

  const reply = (body: object) => admin.ask('POST', `/admin/tickets/${id}/reply`, body);
  // Neither of these two refused answers may turn up in the conversation read further down.
  expect(await reply({ message: '' })).toEqual(refused(400, 'Mesajul este obligatoriu'));
  expect(await reply({ message: 'Da', status: 'gata' })).toEqual(refused(400, 'Status necunoscut'));
  expect((await reply({ message: 'În meniu.', status: 'in_progress' })).status).toBe(200);
  expect((await smtp.mailTo(ana.email)).subject).toMatch(/^Răspuns la tichet: Nu găsesc/);
  // Polled, since the notification may be written after the request has been answered.
  await expect
    .poll(() => db.get('SELECT user_id, type, link FROM notifications'))
    .toEqual({
      user_id: ana.id,
      type: 'ticket_reply',
      link: '/suport',
    });

  // Used twice: it succeeds while the ticket is in progress and is refused once it is closed.
  const write = () => ana.ask('POST', `/tickets/${id}/messages`, { message: 'Mulțumesc' });
  expect((await write()).status).toBe(200);
  // The array has to match in length and order, so this also proves that no refused message was
  // stored. The user's own message leaves the status alone.
  expect((await ana.ask('GET', `/tickets/${id}`)).body).toMatchObject({
    status: 'in_progress',
    messages: [
      { message: question.message, is_admin: 0, name: 'Ana Pop' },
      { message: 'În meniu.', is_admin: 1 },
      { message: 'Mulțumesc', is_admin: 0 },
    ],
  });
  await reply({ message: 'Cu plăcere', status: 'closed' });
  expect(await write()).toEqual(refused(400, 'Tichetul este închis'));
});

it('shows nobody the tickets of others', async () => {
  const id = await opened(ana);
  const dan = await person('user');
  expect((await dan.ask('GET', '/tickets')).body).toEqual([]);
  // A ticket of somebody else is reported as not found, for reading and for writing alike.
  expect(await dan.ask('GET', `/tickets/${id}`)).toEqual(refused(404, 'Tichet negăsit'));
  const written = await dan.ask('POST', `/tickets/${id}/messages`, { message: 'Eu' });
  expect(written).toEqual(refused(404, 'Tichet negăsit'));
  for (const path of ['/admin/tickets', `/admin/tickets/${id}`]) {
    expect(await ana.ask('GET', path)).toEqual(refused(403, 'Acces interzis'));
  }
});

it('answers the desktop application by mail, and keeps no answer that was not sent', async () => {
  // No token is sent: these tickets come from people who are not signed in.
  const send = (body: object) => server.ask('POST', '/api/public/tickets', { body });
  expect(await send({ ...question, email: 'dan' })).toEqual(refused(400, 'Adresa de email nu este validă'));
  // A message of spaces alone counts as empty.
  expect(await send({ email: 'dan@exemplu.ro', subject: 'Da', message: '  ' })).toEqual(
    refused(400, 'Subiectul și mesajul sunt obligatorii'),
  );
  // The address is stored trimmed and in lower case, as the expectation below shows.
  const sent = await send({ ...question, email: ' Dan@Exemplu.ro ', name: 'Dan' });
  const { id } = sent.body as { id: number };
  // Read as administrator, because a ticket without a user has no account that could list it.
  const conversation = async () =>
    (await admin.ask('GET', `/admin/tickets/${id}`)).body as TicketConversation;
  expect(await conversation()).toMatchObject({
    user_id: null,
    source: 'desktop',
    email: 'dan@exemplu.ro',
    messages: [{ name: 'Dan', email: 'dan@exemplu.ro', role: null, is_admin: 0 }],
  });

  const reply = () => admin.ask('POST', `/admin/tickets/${id}/reply`, { message: 'În meniu.' });
  expect((await reply()).status).toBe(200);
  expect((await smtp.mailTo('dan@exemplu.ro')).text).toContain('În meniu.');

  // Spoils the stored address so that the mail cannot go out. The answer must then fail with 502,
  // and the conversation keeps its two messages: the question and the first answer.
  await db.run("UPDATE support_tickets SET contact_email = 'nu e o adresă' WHERE id = ?", [id]);
  expect(await reply()).toMatchObject({
    status: 502,
    body: { error: expect.stringMatching(/nu a fost salvat/) },
  });
  expect((await conversation()).messages).toHaveLength(2);

  // An administrator's address can be typed by anybody.
  const posed = (await send({ ...question, email: admin.email })).body as { id: number };
  const told = (await admin.ask('GET', `/admin/tickets/${posed.id}`)).body;
  // The address ties the ticket to the administrator's account, yet the message must not be marked
  // as written by one.
  expect(told).toMatchObject({ user_id: admin.id, messages: [{ is_admin: 0 }] });
});

it('takes 20 tickets an hour from one account', async () => {
  // Opened one after the other, and each is checked for success, so the next one is the first to
  // be refused.
  for (let i = 0; i < 20; i += 1) await opened(ana);
  expect(await ana.ask('POST', '/tickets', question)).toEqual(
    refused(429, 'Prea multe tichete trimise. Încercați din nou peste o oră.'),
  );
  // Moving the tickets into the past frees the account again: the limit looks at when they were
  // made, not at how many there are.
  await db.run("UPDATE support_tickets SET created_at = '2025-01-01 10:00:00'");
  await opened(ana);
});

it('counts visits without a word', async () => {
  const view = (body?: object) => server.ask('POST', '/api/public/pageview', { body });
  // The last field has 306 letters, 6 and 300, and is stored cut to 250.
  const visit = { path: '/preturi', referrer: 'https://www.exemplu.ro/', utm: `gclid=${'x'.repeat(300)}` };
  // A visit without a body is accepted too, and becomes a row of nulls.
  for (const body of [visit, undefined]) expect(await view(body)).toEqual({ status: 204, body: '' });
  // Too large a body is refused outright, so two rows remain to wait for.
  expect((await view({ path: 'x'.repeat(5000) })).status).toBe(413);
  // Nobody waits for the one before it is stored, so they may stand in either order.
  const stored = () =>
    db.all<{ utm: string }>('SELECT path, referrer, utm, ts FROM site_visits ORDER BY path DESC');
  // The loop has no limit of its own; if a row never came, the time limit of the test would end
  // it.
  while ((await stored()).length < 2) await delay(5);
  const empty = { path: null, referrer: null, utm: null };
  // Sorting by path downwards puts the null row last, whichever of the two was stored first.
  expect(await stored()).toMatchObject([{ path: '/preturi', referrer: visit.referrer }, empty]);
  expect((await stored())[0]?.utm).toHaveLength(250);
});

/**
 * Checks the answer before giving the id, so a test that needs a ticket fails here and not in a
 * later step.
 */
async function opened(by: Person, body: object = question): Promise<number> {
  const reply = await by.ask('POST', '/tickets', body);
  expect(reply).toEqual({ status: 200, body: { success: true, id: expect.any(Number) } });
  return (reply.body as { id: number }).id;
}

async function person(role: 'user' | 'admin'): Promise<Person> {
  const id = await createUser(db);
  // The role goes into the database as well as into the token, so both agree whichever one a route
  // consults.
  await db.run('UPDATE users SET role = ? WHERE id = ?', [role, id]);
  // The fallback satisfies the type; the row was made just above.
  const { email } = (await db.get<{ email: string }>('SELECT email FROM users WHERE id = ?', [id])) ?? {
    email: '',
  };
  const token = generateToken({ id, email, role });
  return { id, email, ask: (method, path, body) => server.ask(method, `/api${path}`, { token, body }) };
}
