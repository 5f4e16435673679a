/*
 * Runs the gazette check against a migrated database and a local gazette, whose address is put
 * into the settings. The tests share the database and build on each other: the first leaves both
 * issues unread, the second reads them, and the third needs them marked as processed. Moving or
 * skipping one changes the counts that the later ones expect.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startGazette } from '../../../test/peers/gazette.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { runMoCheck, runMoDaily, type MoRunOptions } from './moMonitor.ts';

const db = getDatabase();
const date = '2026-12-29';
const announcement = (name: string, more: string) => `Societatea ${name} - S.R.L.\n${more}`;
/**
 * Issue 10 holds five announcements but four different codes, as BETA comes twice and one firm has
 * none; issue 11 brings 12345 again, written with RO and zeros.
 */
const issues = [
  {
    nr: '10',
    an: '2026',
    pages: [
      [
        announcement('ALFA', 'HOTĂRÂREA NR. 5 din 03.04.2025, C.U.I. 12345 și CUI 777 (123456/12.03.2026)'),
        // The same place and no number: the second is taken for the first.
        announcement('BETA', 'CUI 888, fuziune'),
        announcement('BETA', 'CUI 888, fuziune'),
        announcement('GAMA', `DECIZIA ${'1'.repeat(30)}, CUI 999`),
        announcement('FĂRĂ COD', 'anunț'),
      ].join('\n\n'),
    ],
  },
  { nr: '11', an: '2026', pages: [announcement('ALFA', 'DECIZIA 7, cod fiscal RO 0012345')] },
];

let gazette: Awaited<ReturnType<typeof startGazette>>;
let users: number[];

beforeAll(async () => {
  await migrate();
  gazette = await startGazette((day) => (day === date ? issues : []));
  settings.outside.mo = gazette.url;
  users = [await createUser(db), await createUser(db), await createUser(db)];
});
// Resets only the gazette's faults and its list of requests; the rows in the database stay for the
// next test.
beforeEach(() => Object.assign(gazette, { fault: null, nextFaults: [], asked: [] }));
afterAll(() => gazette.close());

const run = (options?: MoRunOptions) => runMoCheck(date, { delayMs: 0, ...options });
/**
 * `user` is an index into `users`, not an id.
 */
const watch = (user: number, cui: string, name: string | null = null) =>
  db.run('INSERT INTO monitorizare_parteneri (user_id, cui, company_name) VALUES (?, ?, ?)', [
    users[user] as number,
    cui,
    name,
  ]);
const count = async (table: string) =>
  (await db.get<{ total: number }>(`SELECT COUNT(*) AS total FROM ${table}`))?.total;

it('leaves an issue for the next run when it cannot be read whole, and names it', async () => {
  // The day, then page, number and document of each issue.
  gazette.nextFaults = [null, null, null, 'welcome page', null, null, 'half'];
  expect(await run()).toEqual({
    date,
    numere: 0,
    publicatii: 0,
    useri: 0,
    numere_fara_raspuns: ['10/2026', '11/2026'],
  });
  // No issue is marked, or the next test would find nothing left to read.
  expect(await count('mo_numere_procesate')).toBe(0);
});

it('indexes every firm, and tells those who watch one', async () => {
  // Codes are cleaned before they are compared: this one becomes 12345, while the bare "RO" below
  // becomes empty and is left out.
  await watch(0, 'RO0012345', 'Alfa a mea');
  await watch(0, '888');
  await watch(1, '12345');
  await watch(1, 'RO');
  // Issue 10 alone: 12345 for two users and 888 for one make 3. The next run skips it and finds
  // 12345 in issue 11, once for each of the two.
  expect(await run({ limit: 1 })).toMatchObject({ numere: 1, publicatii: 3, useri: 2 });
  expect(await run()).toMatchObject({ numere: 1, publicatii: 2, useri: 2 });

  // The key ends in the publication reference where there is one, otherwise in page and act
  // number. Both BETA entries give "1-" and so one row; the 30 digits are cut to 20.
  const indexed = await db.all('SELECT cui, nr_mo, dedup_key FROM mo_anunturi ORDER BY id');
  expect(indexed.map((row) => Object.values(row))).toEqual([
    ['12345', '10', '12345|10|2026|123456/12.03.2026'],
    ['777', '10', '777|10|2026|123456/12.03.2026'],
    ['888', '10', '888|10|2026|1-'],
    ['999', '10', `999|10|2026|1-${'1'.repeat(20)}`],
    ['12345', '11', '12345|11|2026|1-7'],
  ]);
  expect(
    await db.get(`SELECT company_name, an, data_mo, page, tip_act, nr_hotarare, data_act, ref_publicare, seen
      FROM mo_publicatii WHERE user_id = ${users[0]} ORDER BY id`),
  ).toEqual({
    company_name: 'Alfa a mea',
    an: '2026',
    data_mo: date,
    page: 1,
    tip_act: 'Hotărâre',
    nr_hotarare: '5',
    data_act: '03.04.2025',
    ref_publicare: '123456/12.03.2026',
    seen: 0,
  });
  const told = await db.all<{ user_id: number; message: string }>(
    "SELECT user_id, message FROM notifications WHERE type = 'mo_alert' ORDER BY id",
  );
  // One notice for each user and run. User 0 had two news in the first run, so his notice was
  // rewritten from 1 to 2 instead of being joined by another.
  expect(told.map(({ user_id, message }) => [users.indexOf(user_id), message.split(' ')[0]])).toEqual([
    [0, '2'],
    [1, '1'],
    [0, '1'],
    [1, '1'],
  ]);
  // Counts what was parsed, so the repeated announcement and the one without a code are in the 5.
  expect(await db.all('SELECT nr, anunturi FROM mo_numere_procesate ORDER BY id')).toEqual([
    { nr: '10', anunturi: 5 },
    { nr: '11', anunturi: 1 },
  ]);
});

it('reads an issue again only when forced to, and then tells only who came since', async () => {
  await watch(2, '777');
  expect(await run()).toMatchObject({ numere: 0, publicatii: 0 });
  expect(gazette.asked).toHaveLength(1);
  // Rows that exist fail as duplicates and are not counted as news, which leaves only 777 for the
  // third user.
  expect(await run({ force: true })).toMatchObject({ numere: 2, publicatii: 1, useri: 1 });
  expect(await count('mo_anunturi')).toBe(5);
});

it('looks at each of the last seven days, so that a silent morning loses nothing', async () => {
  gazette.nextFaults = ['error page'];
  const runs = await runMoDaily();
  const [first, last] = [runs[0]!, runs.at(-1)!];
  // The run asks for eight days, today included. The oldest one fails and leaves no entry, so
  // seven remain, six days apart from first to last.
  expect([runs.length, Date.parse(last.date) - Date.parse(first.date)]).toEqual([7, 6 * 86_400_000]);
  expect(last).toMatchObject({ numere: 0, note: 'Niciun număr PIV în această zi.' });
});

it('gives who asks for a day that is being read the same run', async () => {
  // Date, `force` and `limit` make up the key of a run, so the forced one is a run of its own.
  const [one, other, forced] = [run(), run(), run({ force: true })];
  expect(await one).toBe(await other);
  expect(await forced).not.toBe(await one);
});
