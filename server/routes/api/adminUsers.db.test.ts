/*
 * Runs the account routes for administrators over HTTP against a started server and its database.
 * One beforeAll seeds the accounts and signs the administrator's token, which ask then sends with
 * each request. The tests share these rows and depend on their order: the first expects last_login
 * to be null, and the second signs the same account in.
 */
import { beforeAll, expect, it } from 'vitest';
import type { AdminUserRoutes } from '../../../contract/administration.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { makeApiKey } from '../../services/accounts/apiKeys.ts';
import { hashPassword } from '../../services/accounts/passwords.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
let token: string;
let admin: number;
let ana: number;

type Listed = AdminUserRoutes['GET /admin/users'];
const ask = (method: 'GET' | 'PUT', path: string, body?: object) =>
  server.ask(method, `/api/admin${path}`, { token, body });
const list = async (query = '') => (await ask('GET', `/users${query}`)).body as Listed;

beforeAll(async () => {
  server = await startTestServer();
  admin = await createUser(db, 'sef@exemplu.ro');
  await db.run("UPDATE users SET role = 'admin' WHERE id = ?", [admin]);
  token = generateToken({ id: admin, email: 'sef@exemplu.ro', role: 'admin' });
  ana = await createUser(db, 'ana@exemplu.ro');
  // The hash is a real one because the second test signs in with this password through the login
  // route.
  await db.run("UPDATE users SET company_name = 'Pâine SRL', password_hash = ? WHERE id = ?", [
    await hashPassword('parola Anei'),
    ana,
  ]);
  // Two sound imports and a failed one give the counts 3 and 1 expected below.
  for (const status of ['verified', 'verified', 'error']) {
    await db.run(
      "INSERT INTO imports (user_id, filename, data_import, status) VALUES (?, 'd406.xml', '2025-04-01', ?)",
      [ana, status],
    );
  }
  await db.run("INSERT INTO firme (user_id, cui, denumire) VALUES (?, '12345674', 'Pâine SRL')", [ana]);
  // Two entries a month apart show that last_activity takes the later one and that the detail
  // lists the newest first.
  for (const time of ['2025-03-01 10:00:00', '2025-04-01 10:00:00']) {
    await db.run("INSERT INTO audit_log (user_id, action, created_at) VALUES (?, 'upload_saft', ?)", [
      ana,
      time,
    ]);
  }
  // This account is left out of the list, whose total is 2, but still counts in the statistics,
  // where totalUsers is 3.
  const leaving = await createUser(db, 'pleaca@exemplu.ro');
  await db.run("UPDATE users SET password_hash = 'deleted' WHERE id = ?", [leaving]);
});

it('lists the accounts with what they hold, but no secret', async () => {
  const key = await makeApiKey(ana);
  const { users, ...paging } = await list('?limit=5&page=0');
  // The query asked for page 0 and 5 rows; both are raised to the least allowed, page 1 and 10
  // rows.
  expect(paging).toEqual({ total: 2, page: 1, limit: 10, totalPages: 1 });
  expect(users.map(({ email }) => email)).toEqual(['ana@exemplu.ro', 'sef@exemplu.ro']);
  expect(users[0]).toMatchObject({
    imports_count: 3,
    failed_imports_count: 1,
    d394_imports_count: 0,
    firme_count: 1,
    has_api_key: true,
    last_activity: '2025-04-01T10:00:00Z',
    last_login: null,
  });
  expect(users[1]).toMatchObject({ imports_count: 0, last_activity: null, has_api_key: false });
  // No e-mail address here contains SRL, so the search has to look at more than addresses.
  expect((await list('?search=SRL')).users).toHaveLength(1);
  expect(await list('?search=nimeni')).toMatchObject({ users: [], total: 0, totalPages: 0 });

  const detail = await ask('GET', `/users/${ana}`);
  expect(detail.body).toMatchObject({
    user: { email: 'ana@exemplu.ro', api_key_last6: key.slice(-6) },
    firme: [{ cui: '12345674', denumire: 'Pâine SRL' }],
    imports: [{ status: 'error' }, {}, {}],
    activity: [{ created_at: '2025-04-01T10:00:00Z' }, {}],
  });
  // The last six characters of the key may be shown, but this longer piece of it must appear in
  // neither reply.
  expect(JSON.stringify([users, detail.body])).not.toContain(key.slice(3, 20));
  expect(await ask('GET', '/users/9999')).toEqual({ status: 404, body: { error: 'Utilizator negăsit' } });
  const workbook = await ask('GET', '/users/export?search=ana');
  // An xlsx workbook is a ZIP archive, and those begin with the letters PK.
  expect([workbook.status, String(workbook.body).slice(0, 2)]).toEqual([200, 'PK']);
  expect((await ask('GET', '/stats')).body).toMatchObject({ totalUsers: 3, totalImports: 3 });
});

it('switches an account off at once, and notes who signed in', async () => {
  const signIn = () =>
    server.ask('POST', '/api/auth/login', { body: { email: 'ana@exemplu.ro', password: 'parola Anei' } });
  const { token: own } = (await signIn()).body as { token: string };
  await expect.poll(async () => (await list()).users[0]?.last_login).toMatch(/^20.+Z$/);

  const change = (body: object) => ask('PUT', `/users/${ana}`, body);
  expect(await change({ name: 'Eu' })).toEqual({ status: 400, body: { error: 'Nimic de actualizat' } });
  expect(await change({ role: 'zeu' })).toEqual({ status: 400, body: { error: 'Rol necunoscut' } });
  // The password is not a field this route changes: it is dropped without an error, and the logged
  // details below hold is_active alone.
  expect((await change({ is_active: 0, password: 'x' })).status).toBe(200);
  // The token was issued before the switch-off, so the account's state has to be looked up on
  // requests too, not only at sign-in.
  expect((await server.ask('GET', '/api/tickets', { token: own })).status).toBe(401);
  expect((await signIn()).status).toBe(401);
  // The route answers without waiting for its log entry, hence the poll.
  const noted = () => db.get("SELECT details FROM audit_log WHERE action = 'admin_update_user'");
  await expect.poll(noted).toEqual({ details: '{"is_active":0}' });
  await change({ is_active: true });
  expect((await signIn()).status).toBe(200);
});

it('lets no administrator switch off the account they are signed in to', async () => {
  expect(await ask('PUT', `/users/${admin}`, { is_active: 0, role: 'user' })).toEqual({
    status: 409,
    body: { error: 'Nu vă puteți dezactiva propriul cont.' },
  });
  // The refused request also asked for another role; neither field may have been saved.
  expect((await list()).users.find(({ id }) => id === admin)).toMatchObject({ is_active: 1, role: 'admin' });
  expect((await ask('PUT', `/users/${admin}`, { is_active: 1 })).status).toBe(200);
});
