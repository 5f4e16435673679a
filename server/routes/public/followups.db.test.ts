/*
 * Sends two rounds of follow-up mails to three users through a local SMTP server and follows the
 * links in them over HTTP. The first user stops the mails as a mail program would, the second only
 * opens the link, and the third has a damaged one. The second round must therefore reach the last
 * two alone.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startSmtpServer } from '../../../test/peers/smtpServer.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { sendFollowups } from '../../services/accounts/followups.ts';
import { databaseTime } from '../../utils/clock.ts';

const db = getDatabase();
let base: string;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;

beforeAll(async () => {
  smtp = await startSmtpServer();
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  ({ base } = await startTestServer());
  // The mailed links are fetched below, so they must lead to the test server, whose address is
  // known only once it runs.
  settings.appUrl = base;
});
afterAll(() => smtp.close());

it('stops the mails after sign-up for whoever asks by their link, and for nobody else', async () => {
  const daysAgo = (days: number) => databaseTime(new Date(Date.now() - days * 86_400_000));
  // There is no WHERE, so all users age together. The half day keeps them clear of the boundary:
  // age(3) makes accounts 3.5 days old.
  const age = (days: number) => db.run('UPDATE users SET created_at = ?', [daysAgo(days + 0.5)]);
  const people = ['ana@exemplu.ro', 'dan@exemplu.ro', 'ema@exemplu.ro'];
  for (const email of people) await createUser(db, email);
  await age(3);
  await sendFollowups();
  const [toAna, toDan, toEma] = await Promise.all(people.map((email) => smtp.mailTo(email)));

  // As a mail program does for its reader.
  expect(toAna?.headers.get('list')).toMatchObject({
    'unsubscribe-post': { name: 'List-Unsubscribe=One-Click' },
  });
  const button = toAna?.headers.get('list') as { unsubscribe: { url: string } };
  const reply = await fetch(button.unsubscribe.url, {
    method: 'POST',
    body: new URLSearchParams({ 'List-Unsubscribe': 'One-Click' }),
  });
  expect([reply.status, await reply.text()]).toEqual([200, expect.stringContaining('nu îți mai trimitem')]);

  // Opening the link asks first.
  const [, link = ''] = /href="([^"]*followups[^"]*)"/.exec(String(toDan?.html)) ?? [];
  expect(await (await fetch(link)).text()).toContain('<button class="button">Oprește emailurile</button>');
  const [, another = ''] = /href="([^"]*followups[^"]*)"/.exec(String(toEma?.html)) ?? [];
  // Cutting three characters off the end spoils the token, which both methods must refuse.
  const spoilt = another.slice(0, -3);
  for (const method of ['GET', 'POST']) expect((await fetch(spoilt, { method })).status).toBe(404);

  await age(10);
  await sendFollowups();
  // The first three mails belong to the first round; what follows is the second, in the order of
  // sign-up.
  expect(smtp.mails.slice(3).map(({ recipients }) => recipients[0])).toEqual(people.slice(1));
});
