/*
 * Exercises the settings, saved report and ticket list routes over HTTP, then reads the answers
 * and the tables to see what was kept. One server, one user and one token are made up front and
 * shared by the tests. What a test writes stays for the next: the first one makes the shared user
 * an administrator in the database, and nothing undoes it. Refusals are checked together with
 * their effect, so a rejected request must also leave the stored rows as they were.
 */
import { beforeAll, expect, it } from 'vitest';
import type { SavedReport } from '../../../contract/savedReports.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { generateToken } from '../../base/tokens.ts';

const db = getDatabase();
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let userId: number;
let token: string;

beforeAll(async () => {
  ({ ask } = await startTestServer());
  userId = await createUser(db);
  token = tokenOf(userId);
});

it('lets administrators alone change a setting, and stores it as text', async () => {
  const change = (body: unknown, key = 'auto_verify') => ask('PUT', `/api/setari/${key}`, { token, body });
  // Reads the row past the API, so the checks below see the text as it is stored.
  const stored = () => db.get<{ value: string }>("SELECT value FROM setari WHERE `key` = 'auto_verify'");

  expect(await change({ value: 'false' })).toEqual({ status: 403, body: { error: 'Acces interzis' } });
  // The token still says 'user' and is not issued again. That the same token passes from here on
  // shows that the role in the database decides.
  await db.run("UPDATE users SET role = 'admin' WHERE id = ?", [userId]);
  // Each pair is the value sent and the text expected. A string stays as it is and the others
  // become JSON, so the number 0 is stored as '0' and null as 'null'. An empty string is a value
  // too, not a missing one.
  const cases: [unknown, string][] = [[0, '0'], [true, 'true'], ['', ''], [null, 'null'], ['0.05', '0.05']]; // prettier-ignore
  for (const [value, text] of cases) {
    expect(await change({ value })).toEqual({ status: 200, body: { success: true } });
    expect(await stored()).toEqual({ value: text });
  }
  // No body, an object without the field and an array all leave `value` undefined, so they end in
  // the same refusal.
  for (const body of [undefined, {}, [1]]) {
    expect(await change(body)).toEqual({ status: 400, body: { error: 'Valoarea lipsește' } });
  }
  // One letter over the limit. The letter takes two bytes in UTF-8, but the limit counts letters.
  expect(await change({ value: 'ș'.repeat(5001) })).toEqual({
    status: 400,
    body: { error: 'Câmpul „Valoare” poate avea cel mult 5000 de caractere' },
  });
  // An unknown key is answered like a known one, but no row may appear for it.
  expect(await change({ value: '1' }, 'necunoscuta')).toEqual({ status: 200, body: { success: true } });
  expect(await db.get("SELECT * FROM setari WHERE `key` = 'necunoscuta'")).toBeNull();
});

it('keeps report pages under a name and tells the user', async () => {
  const ofOthers = await importOf(await createUser(db), 'Altcineva SRL');
  // Stored with the entity in the name; the list further down must show a plain '&'.
  const own = await importOf(userId, 'Pâine &amp; Vin SRL');
  const report = { type: 'verificari', name: 'Martie', route: '/import/1/verificari' };
  const save = (body: object) => ask('POST', '/api/saved-reports', { token, body });
  const list = async () => (await ask('GET', '/api/saved-reports', { token })).body as SavedReport[];

  for (const missing of ['type', 'name', 'route']) {
    // The computed key comes after the spread, so it blanks one field per round and leaves the
    // other two good.
    const refused = await save({ ...report, [missing]: '' });
    expect(refused).toEqual({ status: 400, body: { error: 'Câmpuri obligatorii lipsă' } });
  }
  expect(await save({ ...report, description: 'x'.repeat(5001) })).toMatchObject({ status: 400 });
  expect(await save({ ...report, name: 'x'.repeat(256) })).toEqual({
    status: 400,
    body: { error: 'Câmpul „Nume raport” poate avea cel mult 255 de caractere' },
  });
  // None of the refused reports may have left a row behind.
  expect(await list()).toEqual([]);

  const saved = await save({ ...report, importId: own, description: 'de trimis' });
  expect(saved).toEqual({ status: 200, body: { success: true, id: expect.any(Number) } });
  // The report keeps the id of an import that belongs to somebody else, but its company and period
  // must come back as null.
  await save({ ...report, importId: ofOthers });
  // An import id of 0 counts as none and is listed as null.
  await save({ ...report, importId: 0 });
  // The latest save comes first, so this is the reverse of the order in which the three were
  // saved.
  expect(await list()).toMatchObject([
    { import_id: null, import_company: null },
    { import_id: ofOthers, import_company: null, import_period: null },
    {
      import_id: own,
      import_company: 'Pâine & Vin SRL',
      import_period: '3/2025 - 3/2025',
      description: 'de trimis',
    },
  ]);
  // The three saves share name and route, so it does not matter which notification is read.
  expect(await db.get('SELECT type, title, message, link, is_read FROM notifications')).toEqual({
    type: 'report_saved',
    title: 'Raport salvat',
    message: 'Raportul "Martie" a fost salvat.',
    link: report.route,
    is_read: 0,
  });

  const count = (await list()).length;
  // With its table renamed the notification cannot be written, which makes the save fail. The
  // unchanged count below shows that the report is not kept without it.
  await db.exec('ALTER TABLE notifications RENAME TO away');
  expect((await save(report)).status).toBe(500);
  await db.exec('ALTER TABLE away RENAME TO notifications');
  expect(await list()).toHaveLength(count);

  const [latest] = await list();
  const remove = (as: string) => ask('DELETE', `/api/saved-reports/${latest?.id}`, { token: as });
  // Another user is told that the report does not exist, and the list of the owner keeps its
  // length.
  expect(await remove(tokenOf(await createUser(db)))).toEqual({
    status: 404,
    body: { error: 'Raport negăsit' },
  });
  expect(await list()).toHaveLength(count);
  expect(await remove(token)).toEqual({ status: 200, body: { success: true } });
  expect(await list()).toHaveLength(count - 1);
});

it('lists the questions that a user has asked, the latest change first', async () => {
  // The time of the last change is written by hand, so the expected order does not depend on how
  // fast the test runs.
  const open = (owner: number, subject: string, updated: string) =>
    db.run('INSERT INTO support_tickets (user_id, subject, updated_at) VALUES (?, ?, ?)', [
      owner,
      subject,
      updated,
    ]);
  await open(userId, 'Răspuns ieri', '2026-03-04 10:00:00');
  await open(userId, 'Fără răspuns', '2026-03-01 10:00:00');
  // This one has the latest time and would head the list if the owner were not taken into account.
  await open(await createUser(db), 'Al altcuiva', '2026-03-05 10:00:00');
  // The stored time has no zone; it must come back as UTC, in ISO form with a 'Z'.
  expect((await ask('GET', '/api/tickets', { token })).body).toMatchObject([
    { subject: 'Răspuns ieri', status: 'open', priority: 'normal', updated_at: '2026-03-04T10:00:00Z' },
    { subject: 'Fără răspuns' },
  ]);
});

function tokenOf(id: number): string {
  return generateToken({ id, email: `${id}@exemplu.ro`, role: 'user' });
}

async function importOf(owner: number, name: string): Promise<number> {
  const { lastInsertRowid } = await db.run(
    `INSERT INTO imports (user_id, filename, data_import, company_name, perioada)
     VALUES (?, 'd406.xml', '2025-04-01', ?, '3/2025 - 3/2025')`,
    [owner, name],
  );
  return lastInsertRowid;
}
