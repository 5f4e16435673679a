/*
 * Checks the report of an import as a PDF download and as an e-mail, with a local mail server that
 * keeps what it receives in smtp.mails. The tests share both servers and run in order: the second
 * switches settings.desktop on, and afterAll switches it off again. Each test makes its own person
 * and import, so the ownership checks and the limit on mails do not mix.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { startSmtpServer } from '../../../test/peers/smtpServer.ts';
import { person } from '../../../test/setup/person.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { saveUserSmtpConfig } from '../../services/accounts/smtpConfig.ts';

let server: Awaited<ReturnType<typeof startTestServer>>;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;

beforeAll(async () => {
  [server, smtp] = [await startTestServer(), await startSmtpServer()];
});
afterAll(async () => {
  settings.desktop = false;
  await Promise.all([closeDatabase(), smtp.close()]);
});

test('the report is a download of its owner, in either language', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { userId, token } = await person(server.base);
  const { importId } = await importFixture(getDatabase(), auditFile(), { userId });
  const path = `/api/imports/${importId}/raport/pdf`;
  // An unknown language falls back to Romanian, as the name of the file shows.
  for (const [query, name] of [
    ['', 'Raport_SAF-T_Exemplu_SRL_03_2025.pdf'],
    ['&lang=de', 'Raport_SAF-T_Exemplu_SRL_03_2025.pdf'],
    ['&lang=en', 'Report_SAF-T_Exemplu_SRL_03_2025.pdf'],
  ]) {
    // The token travels in the address and not in a header, as it must for a plain download link.
    const reply = await fetch(`${server.base}${path}?token=${token}${query}`);
    expect(reply.headers.get('content-type')).toBe('application/pdf');
    expect(reply.headers.get('content-disposition')).toContain(`filename="${name}"`);
    expect((await reply.text()).slice(0, 5)).toBe('%PDF-');
  }
  const stranger = await person(server.base);
  // A stranger gets the answer of an import that does not exist, for the download and for the mail
  // alike.
  expect(await server.ask('GET', path, stranger)).toEqual({ status: 404, body: { error: 'Import negăsit' } });
  expect(await server.ask('POST', path.replace('pdf', 'email'), stranger)).toMatchObject({ status: 404 });
});

test('the report is sent to the company, through the own mail server', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { userId, token } = await person(server.base);
  // The name holds characters that mean something in HTML. They must be escaped in the body, stay
  // as they are in the subject and vanish from the file name.
  const file = auditFile({ company_name: 'Unu <& Doi> SRL' });
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const send = (lang?: string) =>
    server.ask('POST', `/api/imports/${importId}/raport/email`, { token, body: { lang } });
  // Neither the user nor the system has a mail server yet, so sending fails with words about the
  // configuration.
  expect(await send()).toMatchObject({
    status: 500,
    body: { error: expect.stringContaining('SMTP neconfigurat') },
  });

  const { host, port, user, password: pass } = smtp;
  await saveUserSmtpConfig(userId, { enabled: true, host, port, secure: false, user, pass, from: '' });
  // The web service keeps its hands off its own machine, where the stand-in is.
  expect(await send()).toMatchObject({
    status: 500,
    body: { error: expect.stringContaining('SMTP proprii') },
  });
  // In the desktop setting a mail server on the same machine is allowed, so the same configuration
  // now works.
  settings.desktop = true;

  // The mail has arrived by the time the expected object is built, so its message id can be
  // compared with the one in the reply.
  expect(await send()).toEqual({
    status: 200,
    body: { success: true, to: 'contabil@exemplu.ro', messageId: smtp.mails[0]?.messageId, via: 'own' },
  });
  expect(smtp.mails[0]).toMatchObject({
    subject: 'Raport financiar SAF-T — Unu <& Doi> SRL (3/2025)',
    recipients: ['contabil@exemplu.ro'],
    attachments: [{ filename: 'Raport_SAF-T_Unu_Doi_SRL_03_2025.pdf', contentType: 'application/pdf' }],
  });
  expect(smtp.mails[0]?.html).toContain('<strong>Unu &lt;&amp; Doi&gt; SRL</strong>');

  // What the accountant has noted for the firm goes before what the file says.
  await getDatabase().run("UPDATE firme SET cui = 'RO 12345674', email = 'sef@unudoi.ro' WHERE user_id = ?", [
    userId,
  ]);
  // Reading this path names the recipient without sending anything.
  const asked = await server.ask('GET', `/api/imports/${importId}/raport/email`, { token });
  expect(asked.body).toEqual({ to: 'sef@unudoi.ro' });
  expect(await send('en')).toMatchObject({ body: { to: 'sef@unudoi.ro' } });
  expect(smtp.mails[1]?.subject).toMatch(/^Financial report SAF-T — /);

  // Nobody's mailbox is flooded; what failed has not counted, and others still get theirs.
  const answers = [await send(), await send(), await send(), await send(), await send()];
  // The English report was the first to this address, so four more reach the limit of five and the
  // next is refused. The earlier one to the accountant's address is not counted.
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200, 200, 429]);
  expect(answers[4]?.body).toEqual({ error: expect.stringContaining('5 rapoarte la sef@unudoi.ro') });
  // With another recipient the same user can send again, which shows that the limit belongs to the
  // address.
  await getDatabase().run("UPDATE firme SET email = 'birou@unudoi.ro' WHERE user_id = ?", [userId]);
  expect(await send()).toMatchObject({ status: 200 });

  // Both sources have to fail: the firm's entry is no address, and the import's own one, which
  // would otherwise step in, is cleared.
  await getDatabase().run('UPDATE firme SET email = ? WHERE user_id = ?', ['fără adresă', userId]);
  await getDatabase().run('UPDATE imports SET company_email = NULL WHERE id = ?', [importId]);
  expect(await send()).toMatchObject({
    status: 400,
    body: { error: expect.stringContaining('nu este disponibil') },
  });
});

test("through the system's server, a client reads who sends the report, and answers to him", async () => {
  const { userId, token } = await person(server.base);
  // The angle brackets show whether the sender's name is escaped in the mail.
  await getDatabase().run("UPDATE users SET name = 'Ana <Pop>' WHERE id = ?", [userId]);
  const { email } = (await getDatabase().get<{ email: string }>('SELECT email FROM users WHERE id = ?', [
    userId,
  ]))!;
  const file = auditFile({ company_email: 'client@altul.ro' });
  const { importId } = await importFixture(getDatabase(), file, { userId });
  // A copy of the values, because the next line changes the settings object in place; the copy is
  // written back after the two mails.
  const before = { ...settings.smtp };
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  for (const lang of ['ro', 'en']) {
    const path = `/api/imports/${importId}/raport/email`;
    expect(await server.ask('POST', path, { token, body: { lang } })).toMatchObject({ status: 200 });
  }
  Object.assign(settings.smtp, before);
  // The server still holds the mails of the test before, so the last two are taken, in the order
  // of the loop.
  const [romanian, english] = smtp.mails.slice(-2);
  for (const mail of [romanian, english]) expect(mail?.replyTo?.text).toBe(email);
  expect(romanian?.html).toContain('Raport trimis de Ana &lt;Pop&gt; prin <a');
  expect(romanian?.html).toContain('Puteți răspunde direct');
  // The pattern [^]* also runs across line breaks, so this checks that the three parts occur in
  // this order.
  expect(english?.html).toMatch(/<html lang="en">[^]*sent by Ana &lt;Pop&gt;[^]*You can reply directly/);
  // Since replies go to the sender, neither language may carry the note that the mail is automatic
  // and must not be answered.
  expect(`${romanian?.html}${english?.html}`).not.toMatch(/Nu răspundeți|generat automat/);
});
