/*
 * Drives the administrators' routes over HTTP, from the upload of a month's files through the load
 * to the comparison of watched partners, with a real database behind them. The register, the
 * server and an administrator's token are made once and shared; `ask` and `upload` send that
 * token. The test of a whole load expects that no file of 2026.05 has been uploaded before it.
 */
import { openAsBlob, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { OnrcImportState } from '../../../contract/tradeRegisterAdmin.ts';
import { firmNamed } from '../../../test/fixtures/firms.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { person } from '../../../test/setup/person.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { getDatabase } from '../../config/database.ts';
import { checkNewRegister } from '../../services/monitoring/onrcEvents.ts';
import { getMeta } from '../../services/registries/onrcDb.ts';

// Imports are evaluated before this line, so the variable reaches only code that reads it later.
process.env.WORK_BASE = join(testFolder, 'onrc-work');
const base = '/api/admin/onrc';

let register: Awaited<ReturnType<typeof startTradeRegister>>;
let server: Awaited<ReturnType<typeof startTestServer>>;
let token: string;
beforeAll(async () => {
  register = await startTradeRegister();
  server = await startTestServer();
  ({ token } = await person(server.base, { role: 'admin' }));
});
afterAll(() => register.close());

const ask = (method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, body?: unknown) =>
  server.ask(method, base + path, { token, body });

async function upload(month: string, name: string, sentAs = name) {
  const form = new FormData();
  form.append('file', await openAsBlob(join(register.folder, '2026.04', name)), sentAs);
  // No content type is set: `fetch` has to write it itself, with the boundary of the form.
  const headers = { Authorization: `Bearer ${token}` };
  const reply = await fetch(`${server.base}${base}/upload?dataExport=${month}`, {
    method: 'POST',
    headers,
    body: form,
  });
  return { status: reply.status, body: (await reply.json()) as unknown };
}

it('is for administrators', async () => {
  const { token: other } = await person(server.base);
  // Someone signed in without the role gets 403, a request without a token 401.
  expect((await server.ask('GET', `${base}/files`, { token: other })).status).toBe(403);
  expect((await server.ask('GET', `${base}/files`)).status).toBe(401);
});

it('takes the files of a month, loads them and tells how far it is', async () => {
  const start = () => ask('POST', '/import', { dataExport: '2026.05' });
  expect(await start()).toMatchObject({ status: 400, body: { error: 'Nu există directorul cu fișiere' } });
  // One file is held back, so that the next start has exactly one name to report as missing.
  const [last = '', ...names] = readdirSync(join(register.folder, '2026.04'));
  for (const name of names) expect((await upload('2026.05', name)).status).toBe(200);
  expect(await start()).toMatchObject({ status: 400, body: { error: `Lipsesc fișiere: ${last}` } });
  // Sent as a Windows path in capitals, the file is still stored under its plain lower-case name,
  // and so completes the set.
  expect(await upload('2026.05', last, `C:\\date\\${last.toUpperCase()}`)).toMatchObject({
    body: { file: { name: last } },
  });
  expect(await ask('GET', '/files?dataExport=2026.05')).toMatchObject({
    body: { files: { length: 9 }, expected: { length: 9 } },
  });

  // `MIN(id)` yields one row however many users there are, hence the single partner counted below.
  await getDatabase().run('INSERT INTO monitorizare_parteneri (user_id, cui) SELECT MIN(id), ? FROM users', [
    firmNamed('Bistro Piața Mică SRL').code,
  ]);
  const { body } = await start();
  // The first load is still running, and a second one is refused rather than queued.
  expect(await start()).toMatchObject({ status: 409, body: { error: 'Un import ONRC rulează deja.' } });
  const state = async () =>
    (await ask('GET', `/import/${(body as { id: string }).id}`)).body as OnrcImportState;
  // Waits for any end, so a failed load shows up in the comparison below instead of as a timeout.
  await expect.poll(async () => (await state()).status).not.toBe('running');
  expect(await state()).toMatchObject({
    status: 'completed',
    dataExport: '2026.05',
    partnerCheckTriggered: true,
  });
  // The partner has its state to compare with from the first load on.
  const seen = 'SELECT onrc_stare_cod FROM monitorizare_parteneri';
  // The comparison runs in the background after the load, so its result may come later than the
  // state `completed`.
  await expect.poll(() => getDatabase().all(seen)).toEqual([{ onrc_stare_cod: 1048 }]);
  // The same state was stored a moment ago, so one partner is checked and none has changed.
  expect((await ask('POST', '/run-partner-check')).body).toEqual({ ok: true, checked: 1, changed: 0 });
  expect((await getMeta())?.data_export).toBe('2026.05');

  // The clock has nothing left to do, until somebody loads a register by hand.
  const compared = () => getDatabase().get("SELECT value FROM setari WHERE `key` = 'onrc_ultimul_comparat'");
  await expect.poll(compared).toMatchObject({ value: expect.stringMatching(/^2026\.05 /) });
  expect(await checkNewRegister()).toBeNull();
  // Setting the mark back to April makes the present register look new, as after a load by hand.
  // The check then runs once, moves the mark and has nothing to do the next time.
  await getDatabase().run("UPDATE setari SET value = '2026.04' WHERE `key` = 'onrc_ultimul_comparat'");
  expect(await checkNewRegister()).toEqual({ checked: 1, changed: 0 });
  expect(await checkNewRegister()).toBeNull();
});

it('tells of a load that failed by its process, whatever the log says', async () => {
  for (const name of readdirSync(join(register.folder, '2026.04'))) await upload('2026.06', name);
  // The load takes its user from this process's environment, and `nobody` cannot log in. The
  // variable goes right after the start, since the whole file shares `process.env`.
  process.env.MYSQL_USER = 'nobody';
  const { body } = await ask('POST', '/import', { dataExport: '2026.06' });
  delete process.env.MYSQL_USER;
  const status = async () =>
    ((await ask('GET', `/import/${(body as { id: string }).id}`)).body as OnrcImportState).status;
  await expect.poll(status).toBe('failed');
});

// In the last case the end hour is the text `'5'`: it is read as the number 5, and therefore
// equals the start hour.
it.each<[Parameters<typeof ask>, number, string]>([
  [['GET', '/files?dataExport=2026.5'], 400, 'dataExport invalid'],
  [['DELETE', '/files?dataExport=2026.05&name=../x.csv'], 400, 'name invalid'],
  [['DELETE', '/files?dataExport=2026.05&name=..'], 404, 'Nu există'],
  [['GET', '/import/imp_1'], 404, 'Job inexistent'],
  [['PUT', '/anaf/settings', { startHour: 24 }], 400, 'startHour invalid (0-23)'],
  [
    ['PUT', '/anaf/settings', { startHour: 5, endHour: '5' }],
    400,
    'Ora de început și de sfârșit nu pot fi egale.',
  ],
])('refuses %j', async (request, status, error) => {
  expect(await ask(...request)).toEqual({ status, body: { error } });
});

it('refuses other files', async () => {
  // The content is that of a proper CSV file; the name it is sent under decides.
  expect(await upload('2026.05', 'n_caen.csv', 'n_caen.sh')).toEqual({
    status: 400,
    body: { error: 'Doar fișiere .csv sunt acceptate.' },
  });
  // Here the name is good and the label lacks the century.
  expect(await upload('26.05', 'n_caen.csv')).toEqual({
    status: 400,
    body: { error: 'dataExport invalid (format așteptat: YYYY.MM)' },
  });
});

it('shows and changes when the mirror is filled', async () => {
  // A start later than the end is allowed: from 22 to 6 the hours run past midnight. The end hour
  // is not sent, yet the answer gives the full settings.
  expect(await ask('PUT', '/anaf/settings', { enabled: true, startHour: 22 })).toEqual({
    status: 200,
    body: { ok: true, enabled: true, startHour: 22, endHour: 6 },
  });
  expect(await ask('GET', '/anaf/stats')).toMatchObject({
    status: 200,
    body: { ok: true, cached_total: 0, is_running: false },
  });
});
