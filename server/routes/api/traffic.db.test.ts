/*
 * Runs the three administrator routes against a started server and a real database. A user is
 * created and raised to administrator in its row, and the token made afterwards carries the same
 * role; `ask` sends it along and returns the reply's body. The tests insert rows straight into the
 * tables and compare the figures that come back. They share one database and one user, so the
 * first expectation needs `site_visits` to be empty.
 */
import { beforeAll, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime, romanianDate } from '../../utils/clock.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
let id: number;
let token: string;
const ask = async (path: string) => (await server.ask('GET', `/api/admin/${path}`, { token })).body;

beforeAll(async () => {
  server = await startTestServer();
  id = await createUser(db);
  await db.run("UPDATE users SET role = 'admin' WHERE id = ?", [id]);
  token = generateToken({ id, email: 'sef@exemplu.ro', role: 'admin' });
});

it('tells where visits come from', async () => {
  // Zero is falsy in the route's `|| 30`, so it ends as 30 days and not as the lower bound of 1.
  expect(await ask('vizite?zile=0')).toMatchObject({ zile: 30, total: 0, unici: 0, surse: [], recente: [] });
  const now = databaseTime();
  const visits: [string, string | null, string | null, string][] = [
    ['/', 'https://www.google.com/', 'utm_source=revista', '1.1.1.1'],
    ['/', 'https://www.google.com/', null, '1.1.1.1'],
    ['/preturi', 'https://www.google.ro/x', 'utm_medium=x', '2.2.2.2'],
    ['/', 'http://localhost:3000/preturi', null, '1.1.1.1'],
    ['/', `fără adresă ${'x'.repeat(50)}`, null, '1.1.1.1'],
    ['/', null, null, '1.1.1.1'],
  ];
  for (const visit of visits) {
    await db.run('INSERT INTO site_visits (ts, path, referrer, utm, ip) VALUES (?, ?, ?, ?, ?)', [
      now,
      ...visit,
    ]);
  }
  // Lies outside the seven days asked for, so the total stays at 6.
  await db.run("INSERT INTO site_visits (ts, path) VALUES ('2025-01-01 10:00:00', '/vechi')");
  const told = await ask('vizite?zile=7');
  expect(told).toMatchObject({
    zile: 7,
    total: 6,
    unici: 2,
    pagini: [
      { path: '/', n: 5 },
      { path: '/preturi', n: 1 },
    ],
  });
  const { surse } = told as { surse: { sursa: string; n: number }[] };
  // The first visit also comes from google.com, but its `utm_source` goes before the referrer and
  // makes it `revista`. That leaves google.com once and google.ro once.
  expect(surse[0]).toEqual({ sursa: 'google', n: 2 });
  // A referrer that is no address is cut to 40 characters: 12 of text and 28 of the 50 x's.
  expect(surse.map(({ sursa }) => sursa).sort()).toEqual(
    ['google', 'revista', '(intern)', '(direct)', `fără adresă ${'x'.repeat(28)}`].sort(),
  );
});

it('ranks users by what they did, and lists the sites with the widget', async () => {
  for (const action of ['upload_saft', 'upload_saft_multi', 'export_zip', 'save_report']) {
    await db.run('INSERT INTO audit_log (user_id, action) VALUES (?, ?)', [id, action]);
  }
  await db.run("INSERT INTO audit_log (user_id, action, created_at) VALUES (?, 'x', '2024-01-01 10:00:00')", [
    id,
  ]);
  const de_la = `${romanianDate().slice(0, 7)}-01 00:00:00`;
  // `all` is not among the periods, so the route falls back to `month`, which leaves out the
  // action of 2024.
  expect(await ask('usage?period=all')).toMatchObject({
    period: 'month',
    users: [{ id, actiuni: 4, uploaduri: 2, exporturi: 1, ultima: expect.stringMatching(/Z$/), de_la }],
  });
  await db.run(
    "INSERT INTO widget_installs (domain, hits, searches) VALUES ('a.ro', 3, NULL), ('b.ro', 2, 5)",
  );
  const totals = { count: 2, totalHits: 5, totalSearches: 5 };
  expect(await ask('widget-installs')).toMatchObject({ ...totals, installs: [{}, {}] });
});
