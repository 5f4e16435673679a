import mysql from 'mysql2/promise';
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { romanianDate } from '../../../../contract/calendar.ts';
import { auditFile, companyCode } from '../../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import { type AnafFirm, startAnaf } from '../../../../test/peers/anaf.ts';
import startMariadb from '../../../../test/setup/mariadbServer.ts';
import { asLongRun } from '../../../base/outside/outsideService.ts';
import { closeDatabase, getDatabase } from '../../../config/database.ts';
import { settings } from '../../../config/settings.ts';
import { closeOnrcPool, getOnrcPool } from '../../../config/tradeRegister.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyCompanyTaxType } from '../../corelatii/checks/registry/companyTaxType.ts';
import { startRun } from '../../corelatii/run.ts';
import { taxAuthorityOn } from '../../firms/firmRegistries.ts';
import { checkInBulk } from '../../monitoring/bulkCheck.ts';
import { recheckPartners } from '../../monitoring/partnerWatch.ts';
import { listWatched, unwatchPartner, watchPartner } from '../../monitoring/watchlist.ts';
import { addFirm, refreshFirm } from '../../firms/managedFirms.ts';
import { checkSuppliers, queryAnaf, queryAnafRaw } from '../anafApi.ts';
import { companyFacts } from '../companyFacts.ts';
import { lookUpAnaf } from '../firmSheets.ts';
import {
  getCached,
  getSyncSettings,
  getSyncStats,
  isWithinWindow,
  minutesUntilWindowEnd,
  runNightlySync,
  setSyncSettings,
  upsertBatch,
} from './index.ts';

/**
 * The service knows only the first 200 of these 250 codes, so a run over the whole list must count
 * 200 found and 50 not found. In batches of 100 that makes three calls: 100, 100 and 50.
 */
const codes = Array.from({ length: 250 }, (_, i) => companyCode(1000 + i));
const firms: AnafFirm[] = codes.slice(0, 200).map((code) => ({
  name: `Firma ${code} SRL`,
  code,
  vat: { from: '2015-07-01' },
}));
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let stopMariadb: () => Promise<void>;

beforeAll(async () => {
  let port = 0;
  // Whatever value the helper provides is read as the port, without regard to its key.
  stopMariadb = await startMariadb({ provide: (_key, value) => void (port = Number(value)) });
  const connection = await mysql.createConnection({ host: '127.0.0.1', port, user: 'root' });
  await connection.query('CREATE DATABASE onrc');
  await connection.end();
  // The shared settings object is changed in place, and before the first getOnrcPool below,
  // because the pool has to reach the database that was just created.
  Object.assign(settings.onrc, { configured: true, host: '127.0.0.1', port, user: 'root', name: 'onrc' });
  // The key on cui is not unique, so a case can insert the same code twice and check that it is
  // asked about once.
  await getOnrcPool().exec(
    `CREATE TABLE onrc_firme (id INT AUTO_INCREMENT PRIMARY KEY, cui VARCHAR(20), KEY (cui));
     CREATE TABLE onrc_meta (id INT AUTO_INCREMENT PRIMARY KEY, data_export VARCHAR(20), imported_at DATETIME,
       rows_firme INT, rows_stari INT, rows_repr INT, rows_caen INT)`,
  );
  anaf = await startAnaf(firms);
  settings.outside.anaf = anaf.url;
  await migrate();
});
// Only the three listed fields of the service and three tables are reset. `anaf.firms`,
// `anaf.leftOut`, the settings and the rows of the application database, such as users and watched
// partners, survive from one case to the next.
beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  Object.assign(anaf, { fault: null, nextFaults: [], asked: [] });
  // The answer is dropped. The deletes that follow need both cache tables to exist, and the SQL of
  // the setup itself creates neither.
  await getCached([]);
  await getOnrcPool().exec('DELETE FROM anaf_companii; DELETE FROM anaf_sync_runs; DELETE FROM onrc_firme');
});
// The pools are closed before the server they are connected to is stopped.
afterAll(async () => {
  await anaf.close();
  await closeOnrcPool();
  await closeDatabase();
  await stopMariadb();
});

describe('while the service is down', () => {
  // The service has `known` among its firms and would report `unknown` as not found. It also has
  // `never`, but no case here asks about that code while the service is up, so the mirror holds
  // nothing of it.
  const [known = '', unknown = '', never = ''] = [codes[0], codes[249], codes[1]];

  it('the mirror answers what was last known, and says of which codes it knows nothing', async () => {
    const live = await queryAnaf([known, unknown], '2025-03-31');
    // queryAnaf returns before its answer is stored, so the case waits for the row; otherwise the
    // service could be closed while the mirror is still empty.
    await expect.poll(async () => (await getCached([known]))._missing).toEqual([]);
    // Books from before it paid VAT.
    const earlier = await queryAnafRaw([known], '2014-12-31');
    // The firm pays VAT from 2015-07-01, so an answer as of 2014-12-31 differs visibly from the
    // one already stored.
    expect(earlier.found[0]?.inregistrare_scop_Tva?.scpTVA).toBe(false);
    // Storing an answer of an earlier day must not replace that of a later one: below, the mirror
    // still answers with 2025-03-31 and the VAT registration.
    await upsertBatch([known], earlier, '2014-12-31');
    anaf.fault = 'closed';
    expect(await queryAnaf([known, unknown, never], '2025-03-31')).toEqual({
      ...live,
      _source: 'cache',
      _days: { [known]: '2025-03-31', [unknown]: '2025-03-31' },
      _missing: [never],
    });
    // Whoever asks about today hears of which day this is.
    expect(await lookUpAnaf(known)).toMatchObject({ found: true, verificat_la: '2025-03-31' });
    // The "00" marks a legal person; without it checkSuppliers would pass over these partners, as
    // skipSaftPrefix is not set.
    const check = await checkSuppliers(
      [known, unknown, never].map((code) => ({ supplier_id: `00${code}` })),
      '2025-03-31',
    );
    expect([check.found.length, check.notFound.length]).toEqual([1, 1]);
    // Both stored answers are of the very day asked for, so olderAnswers adds nothing and only the
    // code without a row is reported.
    expect(check.errors).toMatchObject([{ batch: [never] }]);
    const later = await checkSuppliers(
      [known, unknown].map((code) => ({ supplier_id: `00${code}` })),
      '2025-06-30',
    );
    // Asked as of 30 June, the mirror has only 31 March. The found company is still listed, but
    // "not found" is dropped, since the company may have been founded in between. Both codes
    // appear in the error that names the older day.
    expect([later.found.length, later.notFound.length]).toEqual([1, 0]);
    expect(later.errors).toEqual([
      {
        batch: [known, unknown],
        error: 'ANAF nu răspunde; s-au folosit ultimele date știute, cele mai vechi din 31.03.2025.',
      },
    ]);
    // With no row for any code asked, lastKnown gives null and the service's own error is thrown
    // on.
    await expect(queryAnaf([never], '2025-03-31')).rejects.toThrow('ANAF nu răspunde');
    // The mirror does hold this code, but noFallback goes straight to the live query.
    await expect(queryAnaf([known], '2025-03-31', { noFallback: true })).rejects.toThrow('ANAF nu răspunde');
  });

  it('the log hears no more of it once a long run has given it up', async () => {
    await upsertBatch([known], await queryAnafRaw([known], '2025-03-31'), '2025-03-31');
    anaf.fault = 'closed';
    // Warnings from before this point must not count towards the three expected below.
    vi.mocked(console.warn).mockClear();
    await asLongRun(async () => {
      for (let call = 0; call < 6; call += 1) {
        expect(await queryAnaf([known], '2025-03-31')).toMatchObject({ _source: 'cache' });
      }
    });
    // All six calls are answered from the mirror, but only three leave a warning: lastKnown stays
    // silent once the failure is 'given up'.
    expect(console.warn).toHaveBeenCalledTimes(3);
  });

  it('a list is told what was last known, but not as of an earlier day', async () => {
    await upsertBatch([known], await queryAnafRaw([known], '2025-03-31'), '2025-03-31');
    anaf.fault = 'closed';
    const entries = [null, '2014-12-31'].map((data) => ({ cui: known, data }));
    entries.push({ cui: never, data: null });
    const { results, errors } = await checkInBulk(entries, false, new AbortController().signal);
    // The entry as of 2014-12-31 yields no result: the stored row is of 2025 and shows a VAT
    // registration that the firm did not yet have then.
    expect(results).toMatchObject([{ cui: known, scpTVA: true, data_interogare: '2025-03-31' }]);
    // The third was asked about as of the earlier day; the trade register is silent, too.
    expect(errors).toMatchObject([
      { batch: never, error: expect.stringContaining('ANAF') },
      { batch: known, error: expect.stringContaining('cele mai vechi din 31.03.2025') },
      { batch: known, error: expect.stringContaining('ANAF') },
      { batch: known, error: expect.stringContaining('Registrul comerțului') },
    ]);
  });

  it('pages of many firms, and the checks of an import, take nothing of an earlier day for today', async () => {
    await upsertBatch([known], await queryAnafRaw([known], '2025-02-28'), '2025-02-28');
    anaf.fault = 'closed';
    const { entryOf, silent } = await taxAuthorityOn([known]);
    // The stored answer is of 28 February and the question is about today, so there is no entry
    // and the authority is listed as silent.
    expect([entryOf(known), silent]).toEqual([undefined, ['ANAF']]);

    const file = auditFile();
    Object.assign(file.header, { cui: known, company_tax_type: '100010' });
    const run = startRun((await importFixture(getDatabase(), file)).importId, 0.01);
    await verifyCompanyTaxType(run);
    // The import check does not hide the gap either: its single result names the day of the last
    // answer.
    expect([...run.results].map(({ detalii }) => detalii)).toEqual([
      expect.stringContaining('la 28.02.2025, când a răspuns ultima dată'),
    ]);
  });

  it('who is watched keeps what was heard later, and is not taken for asked', async () => {
    const user = await createUser(getDatabase());
    const { last_check } = await watchPartner(user, known, '');
    await expect.poll(async () => (await getCached([known]))._missing).toEqual([]);
    const older = { ...firms[0]!, inactiveFrom: '2020-01-01' };
    anaf.firms = [older];
    // The row of today must go first, because an answer of an earlier day does not replace a later
    // one.
    await getOnrcPool().exec('DELETE FROM anaf_companii');
    await upsertBatch([known], await queryAnafRaw([known], '2025-03-31'), '2025-03-31');
    anaf.firms = firms;
    anaf.fault = 'closed';
    expect(await watchPartner(user, codes[2]!, '')).toMatchObject({ last_check: null, alerta: null });
    // The first in the list is the partner just added; `known` must remain, as its row is the one
    // examined next.
    await unwatchPartner(user, (await listWatched(user))[0]!.id);
    // The mirror now calls the firm inactive, but as of March, while the watch heard later that it
    // was not. Status and last check therefore stay, and the partner counts as unanswered.
    expect(await recheckPartners(user)).toMatchObject({
      unanswered: 1,
      results: [{ last_check, status_inactiv: 0 }],
    });
    // Once the mirror's day is later than the last check, its status is taken over, dated noon of
    // that day. The partner still counts as unanswered, because the service itself said nothing.
    await getOnrcPool().exec("UPDATE anaf_companii SET data_interogare = '2099-01-01'");
    expect(await recheckPartners(user)).toMatchObject({
      unanswered: 1,
      results: [{ last_check: '2099-01-01 12:00:00', status_inactiv: 1 }],
    });
  });

  it('a managed firm and a company that programs ask about are those of the day of which they are known', async () => {
    const user = await createUser(getDatabase(), 'firme@exemplu.ro');
    anaf.fault = 'closed';
    const { id } = await addFirm(user, known, 'Firma mea');
    await expect(refreshFirm(user, id)).rejects.toThrow('ANAF nu răspunde');
    anaf.fault = null;
    await upsertBatch([known, unknown], await queryAnafRaw([known, unknown], '2025-03-31'), '2025-03-31');
    anaf.fault = 'closed';
    const ofMarch = { stare_activa: 1, anaf_updated_at: '2025-03-31 12:00:00' };
    expect(await refreshFirm(user, id)).toMatchObject({ lastKnown: '2025-03-31', firma: ofMarch });
    expect(await companyFacts(known, 'test')).toMatchObject({ day: '2025-03-31', silent: ['ONRC', 'ANAF'] });
    // It may have been founded since.
    const young = await addFirm(user, unknown, 'Nouă');
    // The mirror has this code as not found in March, which is no answer for today, so the firm is
    // added without a date of the authority.
    expect(young).toMatchObject({ anaf_updated_at: null });
    await expect(refreshFirm(user, young.id)).rejects.toThrow('ANAF nu răspunde');

    anaf.fault = null;
    const { firma } = (await refreshFirm(user, id))!;
    anaf.fault = 'closed';
    // The live answer just received is newer than the March row, so the firm stays as it was and
    // today is given as the day last known.
    expect(await refreshFirm(user, id)).toEqual({ firma, lastKnown: romanianDate() });
  });

  it('there is none on the desktop', async () => {
    settings.onrc.remoteUrl = 'http://127.0.0.1:2';
    await expect(getCached([known])).rejects.toThrow('Cache ANAF indisponibil în aplicația desktop');
    // The settings are shared, and the cases that follow need the local mirror again.
    settings.onrc.remoteUrl = null;
  });
});

it('keeps an odd answer: too long a name, a day that does not exist, only a fiscal domicile', async () => {
  const entry = {
    date_generale: { cui: 123453, denumire: 'A'.repeat(300), cifra_de_afaceri: '1.234.567 lei' },
    inregistrare_scop_Tva: { scpTVA: true, perioade_TVA: [{ data_inceput_ScpTVA: '2015-02-31' }] },
    adresa_domiciliu_fiscal: { ddenumire_Judet: 'CLUJ', ddenumire_Localitate: 'Dej' },
  };
  const counts = await upsertBatch(
    ['RO123453', '10080', '0', 'x'],
    { found: [entry], notFound: [] },
    '2025-03-31',
  );
  // 10080 was asked about but is in neither list of the answer, and counts as not found. '0' and
  // 'x' are counted nowhere.
  expect(counts).toEqual({ found: 1, notFound: 1 });
  // The name is cut from 300 to 255 characters, the dots in the turnover are read as thousands
  // separators, 31 February becomes null, and county and town come from the fiscal domicile, as
  // there is no registered office.
  expect(await getOnrcPool().get('SELECT * FROM anaf_companii WHERE cui = 123453')).toMatchObject({
    denumire: 'A'.repeat(255),
    cifra_afaceri: 1_234_567,
    scp_tva: 1,
    data_inceput_tva: null,
    judet: 'CLUJ',
    localitate: 'Dej',
    data_interogare: '2025-03-31',
  });
});

describe('the synchronisation', () => {
  const fill = (list: string[]) =>
    getOnrcPool().bulkInsert(
      'onrc_firme',
      ['cui'],
      list.map((cui) => [cui]),
    );

  it('asks about every code that can be one, once, and then has nothing to do', async () => {
    await fill([...codes, ...codes.slice(0, 50), '', '0', '000000', '7', 'J40/1', '123456789012']);
    // This row is long out of date, yet 7 is never asked about. It explains the totals below: 250
    // codes and this one make 251, and 50 not found and this one make 51.
    await getOnrcPool().run("INSERT INTO anaf_companii (cui, found, synced_at) VALUES (7, 0, '2020-01-01')");
    const counters = { batches: 3, cuisQueried: 250, found: 200, notFound: 50, errors: 0 };
    expect(await runNightlySync()).toMatchObject({
      status: 'done',
      note: 'all CUIs up to date',
      ...counters,
    });
    expect(await runNightlySync()).toMatchObject({ status: 'done', batches: 0 });
    // Makes exactly the rows of codes[0] to codes[6] due again, besides that of 7, which is again
    // left out: seven codes are queried.
    await getOnrcPool().run("UPDATE anaf_companii SET synced_at = '2020-01-01' WHERE cui < ?", [
      Number(codes[7]),
    ]);
    expect(await runNightlySync()).toMatchObject({ status: 'done', cuisQueried: 7 });
    expect(await getSyncStats()).toMatchObject({
      cached_total: 251,
      cached_found: 200,
      cached_not_found: 51,
      last_sync: expect.stringMatching(/Z$/) as string,
      is_running: false,
      recent_runs: [{ status: 'done' }, { batches: 0 }, { batches: 3, cuis_queried: 250 }],
    });
  });

  it('asks once about a code that the service leaves out, whose old row stays', async () => {
    const known = codes.slice(0, 5);
    // onrc_firme is empty here, so the codes to ask come from the mirror's own rows, three with an
    // old date and two with none.
    await getOnrcPool().bulkInsert(
      'anaf_companii',
      ['cui', 'found', 'denumire', 'synced_at'],
      known.map((cui, index) => [cui, 1, 'VECHE', index < 3 ? '2020-01-01 00:00:00' : null]),
    );
    anaf.leftOut = [known[0]!, known[1]!, known[4]!];
    const counters = { batches: 5, found: 2, errors: 0 };
    expect(await runNightlySync({ batchSize: 1 })).toMatchObject({ status: 'done', ...counters });
    // The three codes left out stay as stale as before, but the run must not pick them up again,
    // or it would never end.
    expect(anaf.asked).toHaveLength(5);
    const rows = await getOnrcPool().all(
      "SELECT cui FROM anaf_companii WHERE denumire = 'VECHE' ORDER BY cui",
    );
    expect(rows.map(({ cui }) => String(cui))).toEqual(anaf.leftOut);
    // The reset before each case does not touch this list.
    anaf.leftOut = [];
  });

  it('ends after three failed calls in a row, and keeps what it held', async () => {
    await fill(codes);
    // Two failures, a success, then three failures. The success starts the count anew, so the run
    // ends only at the sixth call, with 2 + 3 = 5 errors and one batch.
    anaf.nextFaults = ['error page', 'error object', null, 'error page', 'too many', 'error object'];
    const told = 'ANAF indisponibil (ANAF a trimis altceva decât datele cerute.)';
    const expected = { status: 'aborted', note: told, batches: 1, errors: 5 };
    expect(await runNightlySync()).toMatchObject(expected);
    expect((await getSyncStats()).recent_runs).toMatchObject([{ status: 'aborted', note: told, errors: 5 }]);
    // The third call brought the first 100 codes, so a batch that failed is asked again rather
    // than skipped.
    expect((await getCached(codes.slice(0, 100))).found).toHaveLength(100);
  });

  it('keeps to its time, and runs once at a time', async () => {
    await fill(codes);
    // The first run has no time at all and stops before its first batch, but it already holds the
    // place when the second one starts.
    const [run, second] = await Promise.all([runNightlySync({ maxMinutes: 0 }), runNightlySync()]);
    expect(run).toMatchObject({ status: 'aborted', note: 'time-budget reached', batches: 0 });
    expect(second).toEqual({ skipped: true, reason: 'already-running' });
    // Reaching maxBatches counts as done, although 150 codes remain; an aborted run has also freed
    // the place for this one.
    expect(await runNightlySync({ maxBatches: 1 })).toMatchObject({ status: 'done', batches: 1 });
  });
});

test('the window is a setting; what is no hour reads as the usual one', async () => {
  expect(await getSyncSettings()).toEqual({ enabled: false, startHour: 21, endHour: 6 });
  // A setting that is not given, here endHour, keeps its value.
  expect(await setSyncSettings({ enabled: true, startHour: 22 })).toEqual({
    enabled: true,
    startHour: 22,
    endHour: 6,
  });
  // Written past setSyncSettings: the text 'true' does not read as enabled, and 24 is no hour, so
  // the start falls back to 21.
  await getDatabase().exec(`UPDATE setari SET value = 'true' WHERE \`key\` = 'anaf_sync_enabled';
    UPDATE setari SET value = '24' WHERE \`key\` = 'anaf_sync_start_hour'`);
  expect(await getSyncSettings()).toEqual({ enabled: false, startHour: 21, endHour: 6 });
});

// The start hour belongs to the window and the end hour does not. A start later than the end runs
// over midnight, and equal hours leave the window closed.
test.each<[string, number, number, boolean]>([
  ['23:30', 21, 6, true],
  ['05:59', 21, 6, true],
  ['06:00', 21, 6, false],
  ['20:59', 21, 6, false],
  ['12:00', 9, 17, true],
  ['06:30', 6, 6, false],
])('at %s the window from %i to %i is open: %s', (time, start, end, open) => {
  expect(isWithinWindow(new Date(`2025-03-10T${time}:00`), start, end)).toBe(open);
});

test('the window closes on the same or on the next day', () => {
  // From 21:10 to midnight are 170 minutes, and 360 more to six o'clock.
  expect(minutesUntilWindowEnd(new Date('2025-03-10T21:10:00'), 6)).toBe(530);
  expect(minutesUntilWindowEnd(new Date('2025-03-10T05:50:00'), 6)).toBe(10);
});
