import { afterAll, beforeAll, beforeEach, expect, it, test, vi } from 'vitest';
import { addDays, romanianDate } from '../../../contract/calendar.ts';
import { usualAutoWatch, type MonitoredPartner } from '../../../contract/monitoring.ts';
import { companyCode } from '../../../test/fixtures/auditFile.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startAnaf, type AnafFirm } from '../../../test/peers/anaf.ts';
import { startSmtpServer, type SmtpServerFaults } from '../../../test/peers/smtpServer.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { databaseTime } from '../../utils/clock.ts';
import { sendFollowups } from '../accounts/followups.ts';
import { saveAutoWatchSettings } from './autoWatch.ts';
import { sendDigests } from './digest.ts';
import { checkPartnerStatuses, recheckPartners } from './partnerWatch.ts';
import { listWatched, watchPartner } from './watchlist.ts';

const db = getDatabase();
/**
 * The mail server gets this very object in `beforeAll`, so a test switches a fault on or off by
 * setting a property, also in the middle of a run.
 */
const faults: SmtpServerFaults = {};
const vat = { from: '2015-01-01' };
/**
 * `more` is spread last and so wins over the defaults: `{ vat: null }` makes a firm that pays no
 * VAT.
 */
const firm = (number: number, more: Partial<AnafFirm> = {}): AnafFirm => ({
  name: `Firma ${number} SRL`,
  code: companyCode(number),
  vat,
  ...more,
});
/**
 * Takes fractions too: 0.01 days are 14.4 minutes.
 */
const daysAgo = (days: number) => databaseTime(new Date(Date.now() - days * 86_400_000));

let anaf: Awaited<ReturnType<typeof startAnaf>>;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let ana: number;
let dan: number;

// The tables must be there before `beforeEach` touches users, and the settings must point to the
// local peers before a test asks or mails anything.
beforeAll(async () => {
  await migrate();
  [anaf, smtp] = await Promise.all([startAnaf(), startSmtpServer(faults)]);
  settings.outside.anaf = anaf.url;
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
});
// `history` and `notices` read whole tables and are compared with exact rows, so the tests count
// on a user's rows going when the user is deleted.
beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  await db.run('DELETE FROM users');
  ana = await createUser(db, 'ana@exemplu.ro');
  dan = await createUser(db, 'dan@exemplu.ro');
  // Assigned into the running peer rather than replacing it. `asked` and `leftOut` are not put
  // back here: a test that needs them sets them itself.
  Object.assign(anaf, {
    firms: [1001, 1002, 1003].map((number) => firm(number)),
    fault: null,
    nextFaults: [],
  });
  smtp.mails.length = 0;
  faults.refuseRecipient = undefined;
});
afterAll(() => Promise.all([anaf.close(), smtp.close()]));

/**
 * One after the other, because checks go through a user's partners by id, and the expected history
 * follows the order in which they were added.
 */
async function watch(user: number, ...numbers: number[]): Promise<void> {
  for (const number of numbers) await watchPartner(user, companyCode(number), '');
}
const history = () => db.all('SELECT user_id, cui, change_type FROM monitorizare_history ORDER BY id');
const notices = () => db.all('SELECT user_id, type, message FROM notifications ORDER BY id');
/**
 * Sorted, so that expectations do not hang on the order of delivery.
 */
const mailed = () => smtp.mails.map(({ recipients, subject }) => `${recipients[0]}: ${subject}`).sort();
/**
 * The sentences are the lines of the text that begin with " * ", and the slice drops those three
 * characters. Undefined when there is no such mail.
 */
const sentences = (index: number) =>
  smtp.mails[index]?.text?.match(/^ \* .*/gm)?.map((line) => line.slice(3));

it('tells each change once to everybody who watches the partner', async () => {
  await watch(ana, 1001, 1002, 1003);
  await watch(dan, 1001);
  const off = await createUser(db, 'plecat@exemplu.ro');
  await watch(off, 1001);
  await db.run('UPDATE users SET is_active = 0 WHERE id = ?', [off]);
  // Firm 1003 is missing here although it was known when it was watched. The check then skips it,
  // so it yields neither a change nor a mail.
  anaf.firms = [
    firm(1001, { vat: null, inactiveFrom: '2025-01-01' }),
    firm(1002, { cashVatFrom: '2025-01-01' }),
  ];
  // Emptied after watching, so that only the requests of the two checks are counted.
  anaf.asked = [];
  await checkPartnerStatuses();
  await checkPartnerStatuses();

  // Four rows of active users are checked, but 1001 is asked about once for both watchers: three
  // codes in a single request for each run.
  expect(anaf.asked.map(({ body }) => (JSON.parse(body) as unknown[]).length)).toEqual([3, 3]);
  const [first, second] = [companyCode(1001), companyCode(1002)];
  // Rows come by user, then by partner, then in the order of the `sentences` table, which has VAT
  // before inactivity. The second check adds none, since the first stored the new flags.
  expect((await history()).map((row) => Object.values(row))).toEqual([
    [ana, first, 'Nu mai este platitor TVA'],
    [ana, first, 'A devenit INACTIV fiscal'],
    [ana, second, 'Aplică TVA la încasare'],
    [dan, first, 'Nu mai este platitor TVA'],
    [dan, first, 'A devenit INACTIV fiscal'],
  ]);
  // Partners are counted, not changes: ana has three changes on two partners.
  expect(await notices()).toEqual([
    { user_id: ana, type: 'anaf_alert', message: 'Status modificat pentru 2 parteneri monitorizați.' },
    { user_id: dan, type: 'anaf_alert', message: 'Status modificat pentru 1 partener monitorizat.' },
  ]);
  // Mails are grouped by user, code and title, so both changes of 1001 share one mail.
  expect(mailed()).toEqual([
    `ana@exemplu.ro: Alertă ANAF: FIRMA 1001 SRL (${first})`,
    `ana@exemplu.ro: Alertă ANAF: FIRMA 1002 SRL (${second})`,
    `dan@exemplu.ro: Alertă ANAF: FIRMA 1001 SRL (${first})`,
  ]);
  expect(sentences(0)).toEqual(['Nu mai este platitor TVA', 'A devenit INACTIV fiscal']);
});

it('tells a company that has suspended its activity from one that is struck off', async () => {
  await watch(ana, 1001, 1002);
  const [first, second] = [companyCode(1001), companyCode(1002)];
  anaf.firms = [firm(1001, { suspendedFrom: '2026-02-01' }), firm(1002, { struckOff: '2026-02-01' })];
  await checkPartnerStatuses();
  const alerts = async () => (await listWatched(ana)).map(({ cui, alerta }) => [cui, alerta]);
  const struckOff = 'Firma NU este înregistrată / radiată';
  expect(await alerts()).toEqual([
    [second, struckOff],
    [first, 'Activitate SUSPENDATĂ'],
  ]);
  // Both now have `status_activ` 0 before and after. For 1002 the suspension flag is the same too,
  // so nothing is told. For 1001 it goes from suspended to not suspended, which counts as being
  // struck off.
  anaf.firms = [firm(1001, { struckOff: '2026-03-01' }), firm(1002, { struckOff: '2026-02-01' })];
  await checkPartnerStatuses();
  expect((await history()).map((row) => Object.values(row).slice(1))).toEqual([
    [first, 'Și-a SUSPENDAT activitatea'],
    [second, 'A fost RADIAT / dezactivat'],
    [first, 'A fost RADIAT / dezactivat'],
  ]);
  expect(await alerts()).toEqual([
    [second, struckOff],
    [first, struckOff],
  ]);
});

it('tells what a user finds out by asking himself, for no later run sees it', async () => {
  await watch(ana, 1001);
  await watch(dan, 1001);
  anaf.firms = [firm(1001, { vat: null })];
  // Only ana's row is compared and stored. The row of dan keeps its old flags, which is why the
  // later check still finds his change and none for her.
  expect(await recheckPartners(ana)).toMatchObject({ checked: 1, results: [{ status_tva: 0 }] });
  // The mail goes out in the background after the answer, so it has to be waited for.
  await expect.poll(() => mailed()).toHaveLength(1);
  await checkPartnerStatuses();
  expect(await history()).toMatchObject([{ user_id: ana }, { user_id: dan }]);
  expect(await notices()).toMatchObject([{ user_id: ana }, { user_id: dan }]);
});

it('tells a change once when two ask at a time, and nothing of a partner who is watched no more', async () => {
  await watch(ana, 1001, 1002);
  anaf.firms = [firm(1001, { vat: null }), firm(1002, { vat: null })];
  anaf.fault = 'held';
  anaf.asked = [];
  // Both runs meet the same change while the peer holds its answers. Whichever stores 1001 second
  // finds it already told and records nothing.
  const checks = [checkPartnerStatuses(), recheckPartners(ana)];
  await expect.poll(() => anaf.asked.length).toBeGreaterThan(0);
  // Deleted while a request is under way: a run that has already read the partner fails to update
  // its row, and so writes no history for it.
  await db.run('DELETE FROM monitorizare_parteneri WHERE cui = ?', [companyCode(1002)]);
  anaf.release();
  await Promise.all(checks);
  expect(await history()).toMatchObject([{ cui: companyCode(1001) }]);
  expect(await notices()).toMatchObject([{ message: expect.stringContaining('1 partener') as string }]);
});

it('leaves what the tax authority left out of its answer as it was', async () => {
  await watch(ana, 1001, 1002);
  const [, before] = await listWatched(ana);
  anaf.leftOut = [companyCode(1001)];
  anaf.firms = [firm(1001, { vat: null }), firm(1002, { vat: null })];
  // `checked` counts the partners that were asked about, with or without an answer.
  expect(await recheckPartners(ana)).toMatchObject({ checked: 2, unanswered: 1 });
  anaf.leftOut = [];
  const [second, first] = await listWatched(ana);
  // The whole row is compared, so not even the columns about the check may move when no answer
  // came.
  expect(first).toEqual(before);
  expect(second).toMatchObject({ status_tva: 0 });
});

it('goes on after a partner that cannot be stored, and tells of it the next time', async () => {
  await watch(ana, 1001, 1002);
  anaf.firms = [firm(1001, { vat: null }), firm(1002, { vat: null })];
  // Only the first transaction fails, the one for 1001. The error is caught for that partner
  // alone, and its old flags stay stored, so the next check sees the same difference again.
  const transaction = vi.spyOn(db, 'runTransaction').mockRejectedValueOnce(new Error('lock'));
  await checkPartnerStatuses();
  expect(await history()).toMatchObject([{ cui: companyCode(1002) }]);
  await checkPartnerStatuses();
  transaction.mockRestore();
  expect(await history()).toMatchObject([{ cui: companyCode(1002) }, { cui: companyCode(1001) }]);
  // One notification from each run, since each told of one partner.
  expect(await notices()).toHaveLength(2);
});

it('mails a change when the mail server takes it again, once, whoever else is mailing', async () => {
  await watch(ana, 1001, 1002);
  anaf.firms = [firm(1001, { vat: null }), firm(1002, { vat: null })];
  faults.refuseRecipient = 'ana@exemplu.ro';
  // With nothing sent and two refused the job fails, but the history keeps its `mail_title`, and
  // `mail_taken` is cleared. That is what lets a later run mail them.
  await expect(checkPartnerStatuses()).rejects.toThrow('Niciun e-mail nu a putut fi trimis.');
  expect(mailed()).toEqual([]);
  faults.refuseRecipient = undefined;
  // Both runs may read the same waiting rows. The conditional update in `take` gives each mail to
  // one of them.
  await Promise.all([checkPartnerStatuses(), checkPartnerStatuses()]);
  expect(mailed()).toHaveLength(2);
  // A run that was killed before it had sent what it took.
  await db.run("UPDATE monitorizare_history SET mail_title = 'Alertă ANAF', mail_taken = ?", [
    databaseTime(),
  ]);
  // Taken just now, so the rows are still within the ten minutes and are left to the run that took
  // them.
  await checkPartnerStatuses();
  expect(mailed()).toHaveLength(2);
  // 14.4 minutes ago is past the ten, so the next run takes both mails over: two before and two
  // now make four.
  await db.run('UPDATE monitorizare_history SET mail_taken = ?', [daysAgo(0.01)]);
  await checkPartnerStatuses();
  expect(mailed()).toHaveLength(4);
  expect(await notices()).toMatchObject([{ message: expect.stringContaining('2 parteneri') as string }]);
});

it('fails as a job, and changes nothing, while the tax authority is silent', async () => {
  await watch(ana, 1001);
  const before = await listWatched(ana);
  anaf.fault = 'error page';
  // Thrown when nobody was answered about, and only after waiting news has been mailed.
  await expect(checkPartnerStatuses()).rejects.toThrow('ANAF nu a răspuns despre niciun partener.');
  expect(await listWatched(ana)).toEqual(before);

  // What was never known is no change.
  await watch(dan, 1002);
  anaf.fault = null;
  // The flags of 1002 were stored as null while the peer was failing. Going from null to 0 sets
  // the alert but is no change, so the history stays empty.
  anaf.firms = [firm(1001), firm(1002, { vat: null })];
  await checkPartnerStatuses();
  const partners: Partial<MonitoredPartner>[] = await listWatched(dan);
  expect(partners).toMatchObject([{ status_tva: 0, alerta: 'NU este plătitor de TVA' }]);
  expect(await history()).toEqual([]);
});

/** A day on which digests are due, and the one after it. */
const monday = addDays(romanianDate(), -((new Date(romanianDate()).getUTCDay() + 6) % 7));
const tuesday = addDays(monday, 1);

// 8 June 2026 is a Monday: the next weekly digest is due from Monday the 15th and can still come
// on Friday, but not on Sunday the 14th. The monthly one comes from the 1st to the 7th.
test.each([
  { every: 'weekly', last: '2026-06-08', on: ['2026-06-15', '2026-06-19'], not: ['2026-06-14'] },
  // Who had a weekly one just before still gets the month's.
  {
    every: 'monthly',
    last: '2026-06-29',
    on: ['2026-07-01', '2026-07-07'],
    not: ['2026-06-30', '2026-07-08'],
  },
  { every: 'daily', last: '2026-06-29', on: ['2026-06-30'], not: ['2026-06-29'] },
] as const)(
  'a $every digest after one of $last comes on $on, and not on $not',
  async ({ every, last, on, not }) => {
    await saveAutoWatchSettings(ana, { ...usualAutoWatch, email_digest: every });
    await watch(ana, 1001);
    const mailsOn = async (day: string) => {
      // Put back before each day, or a digest sent for one day would decide about the next.
      await db.run('UPDATE monitorizare_auto_settings SET last_digest_sent = ?', [`${last} 05:00:00`]);
      smtp.mails.length = 0;
      await sendDigests(day);
      return smtp.mails.length;
    };
    // The day is compared along with the count so that a failure shows which day it was.
    for (const day of on) expect([day, await mailsOn(day)]).toEqual([day, 1]);
    for (const day of not) expect([day, await mailsOn(day)]).toEqual([day, 0]);
  },
);

it('sends a digest until its mail is taken, and then only what is new', async () => {
  // Leaves out `mail_title`, so `mailNews` passes these rows by and only the digest tells them.
  const change = (sentence: string, created: string) =>
    db.run(
      `INSERT INTO monitorizare_history (user_id, cui, company_name, change_type, created_at) VALUES (?, '1', 'Alfa', ?, ?)`,
      [ana, sentence, created],
    );
  await saveAutoWatchSettings(ana, usualAutoWatch);
  await saveAutoWatchSettings(dan, usualAutoWatch);
  anaf.firms = [firm(1001), firm(1002, { vat: null }), firm(1003)];
  await watch(ana, 1001, 1002, 1003);
  // Null flags make 1003 count as not yet verified.
  await db.run(
    `UPDATE monitorizare_parteneri SET status_tva = NULL, status_activ = NULL, status_inactiv = NULL,
       status_tva_incasare = NULL WHERE cui = ?`,
    [companyCode(1003)],
  );
  await change('De demult', daysAgo(8));
  // With 45 changes the digest lists 30 and sums up the other 15. The one from eight days ago is
  // not in that count.
  for (let i = 1; i <= 45; i += 1) await change(`Schimbarea ${i}.`, daysAgo(6));

  faults.refuseRecipient = 'ana@exemplu.ro';
  // This call ends without an error although ana's mail would be refused, while Monday's fails.
  // After that failure a Tuesday run sends the digest, and a second one sends nothing more.
  await sendDigests(tuesday);
  await expect(sendDigests(monday)).rejects.toThrow('Niciun e-mail nu a putut fi trimis.');
  faults.refuseRecipient = undefined;
  expect(mailed()).toEqual([]);
  await sendDigests(tuesday);
  await sendDigests(tuesday);
  // Dan watches nobody.
  expect(mailed()).toEqual(['ana@exemplu.ro: Raport săptămânal — 1 partener cu alerte din 3 monitorizați']);
  const text = smtp.mails[0]?.text ?? '';
  expect(text.match(/Schimbarea \d+/g)).toHaveLength(30);
  expect(text).toContain('Schimbarea 45.');
  expect(text).toContain('și încă 15 modificări');
  expect(text).toContain('Neverificați: 1.');
  // Of three partners one has an alert, one is unverified, and one is left without problems.
  expect(smtp.mails[0]?.html).toMatch(/>1<\/strong><span[^>]*>Fără probleme/);

  // The numbered changes are six days old and lie before this digest, the new one after it.
  await db.run('UPDATE monitorizare_auto_settings SET last_digest_sent = ?', [daysAgo(5)]);
  await change('Nouă', daysAgo(1));
  await sendDigests(addDays(monday, 7));
  expect(smtp.mails[1]?.text).toMatch(/Nouă/);
  expect(smtp.mails[1]?.text).not.toMatch(/Schimbarea/);
});

it('opens a digest with the worst alerts', async () => {
  await saveAutoWatchSettings(ana, usualAutoWatch);
  anaf.firms = [
    firm(1001, { cashVatFrom: '2025-01-01' }),
    firm(1002, { inactiveFrom: '2025-01-01' }),
    firm(1003, { struckOff: '2025-01-01' }),
  ];
  await watch(ana, 1001, 1002, 1003);
  await sendDigests(monday);
  expect(String(smtp.mails[0]?.html).match(/FIRMA \d+/g)).toEqual(['FIRMA 1003', 'FIRMA 1002', 'FIRMA 1001']);
});

it('tells a code that no company has from one about which nobody has answered', async () => {
  await saveAutoWatchSettings(ana, { ...usualAutoWatch, email_digest: 'daily' });
  anaf.fault = 'closed';
  await watch(ana, 1001, 9999);
  // Whatever the service makes of a mistyped code, it is nobody's, and spoils no call.
  await db.run("INSERT INTO monitorizare_parteneri (user_id, cui) VALUES (?, '123454')", [dan]);
  anaf.leftOut = ['123454'];
  await sendDigests(monday);
  expect(smtp.mails[0]?.text).toContain('Neverificați: 2. ANAF nu a răspuns încă despre ei.');
  anaf.fault = null;
  // 9999 has no flags yet, so an answer that knows no such company is stored. The code left out of
  // the answer is shown as nonexistent as well.
  await checkPartnerStatuses();
  anaf.leftOut = [];
  expect(await listWatched(dan)).toMatchObject([{ alerta: 'CIF inexistent' }]);
  // Lets a digest go out again for the same Monday.
  await db.run('UPDATE monitorizare_auto_settings SET last_digest_sent = NULL');
  await sendDigests(monday);
  expect(smtp.mails[1]?.text).toContain('CIF inexistent');
  expect(smtp.mails[1]?.text).not.toContain('Neverificați');
  // One that was known is not taken for unknown because of an odd answer.
  anaf.firms = [];
  await checkPartnerStatuses();
  expect((await listWatched(ana)).map(({ alerta }) => alerta)).toEqual(['CIF inexistent', null]);
});

it('asks new users how they get along, each once, when their mail goes out', async () => {
  // Removes the two users of `beforeEach`, who would otherwise be candidates too.
  await db.run('DELETE FROM users');
  const ages = [2, 3, 8, 14, 30, 38];
  for (const age of ages) {
    const id = await createUser(db, `${age}@exemplu.ro`);
    // The half day keeps each age clear of the border between two days.
    await db.run('UPDATE users SET created_at = ? WHERE id = ?', [daysAgo(age + 0.5), id]);
  }
  // Each of these users differs in one column, named by the key. The values go into the SQL as
  // they stand, hence the inner quotes around the role.
  const others = { role: "'admin'", email_verified: 'NULL', email_notifications: '0', is_active: '0' };
  for (const [column, value] of Object.entries(others)) {
    const id = await createUser(db, `${column}@exemplu.ro`);
    await db.run(`UPDATE users SET created_at = ?, ${column} = ${value} WHERE id = ?`, [daysAgo(4), id]);
  }
  faults.refuseRecipient = '14@exemplu.ro';
  await sendFollowups();
  faults.refuseRecipient = undefined;
  // Sorted as text, where "0" comes before "@", so 30 stands before 3. The run does not fail over
  // one refused mail, as others were sent.
  expect(mailed().map((mail) => mail.split(':')[0])).toEqual(['30@exemplu.ro', '3@exemplu.ro']);
  await sendFollowups();
  expect(smtp.mails[2]).toMatchObject({
    recipients: ['14@exemplu.ro'],
    subject: 'Ce părere ai despre Corvanta? Feedback-ul tău contează',
  });
  expect(smtp.mails[2]?.html).toContain('Bună, Ana!');
  // Two from the first run and the one refused then: nobody is asked twice.
  expect(smtp.mails).toHaveLength(3);
});
