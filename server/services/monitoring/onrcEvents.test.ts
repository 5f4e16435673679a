/*
 * Checks how new months of the trade register turn into history rows, alerts and notifications for
 * watched partners, using a migrated database and a register loaded from generated files. A test
 * typically loads a month, runs the check and reads what was told. Partners and register data stay
 * from one test to the next, so the order of the tests counts, and new users or firm numbers keep
 * their rows apart. Reading the history through `told` also empties it, so that an expectation
 * sees only what came since the last reading.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { companyCode } from '../../../test/fixtures/auditFile.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { writeRegisterFiles, type Registration } from '../../../test/fixtures/registerFiles.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { getOnrcPool } from '../../config/tradeRegister.ts';
import { migrate } from '../../migrate/index.ts';
import { checkNewRegister, checkOnrcPartnerEvents } from './onrcEvents.ts';
import { listWatched, watchPartner } from './watchlist.ts';

const db = getDatabase();
/**
 * `changes` replaces whole fields and doesn't merge into them: an `at` without a street is an
 * address without one. The default state 1048 is the normal one, which raises no alert.
 */
const firm = (number: number, changes: Partial<Registration> = {}): Registration => ({
  number: `J12/${number}/2015`,
  name: `Firma ${number} SRL`,
  code: companyCode(number),
  since: '2015-02-03',
  at: { judet: 'Cluj', localitate: 'Turda', strada: 'Republicii', nr: '1' },
  states: [1048],
  caen: ['4711'],
  led: [{ name: 'Pop Ana' }, { name: 'Rus Dan' }],
  ...changes,
});

let register: Awaited<ReturnType<typeof startTradeRegister>>;
beforeAll(async () => {
  await migrate();
  register = await startTradeRegister([firm(1001), firm(1002), firm(1003, { states: [1070] })]);
});
afterAll(() => register.close());

/**
 * The month gets a folder of its own with just these firms. The check is not run by this; a test
 * has to call it.
 */
async function load(month: string, ...firms: Registration[]): Promise<void> {
  writeRegisterFiles(join(register.folder, month), firms);
  await register.load(month);
}
/**
 * Reads and empties the history, so a second call gives only later changes. It can also be called
 * just to clear away old rows.
 */
const told = async () => {
  const rows = await db.all('SELECT cui, change_type FROM monitorizare_history ORDER BY id');
  await db.run('DELETE FROM monitorizare_history');
  return rows.map((row) => Object.values(row));
};
const alerts = async () =>
  (await db.all('SELECT alerta FROM monitorizare_parteneri ORDER BY id')).map(({ alerta }) => alerta);

it('tells what a load has changed in the companies that are watched', async () => {
  const [ana, dan] = [await createUser(db), await createUser(db)];
  // Written straight into the table, so that nothing of the register is stored yet; `watchPartner`
  // would compare at once.
  const insert = 'INSERT INTO monitorizare_parteneri (user_id, cui, status_tva) VALUES (?, ?, ?)';
  await db.run(insert, [ana, companyCode(1001), 0]);
  await db.run(insert, [ana, companyCode(1002), null]);
  await db.run(insert, [ana, `00${companyCode(1003)}`, 1]);
  await db.run(insert, [dan, companyCode(1001), 1]);
  await db.run(insert, [dan, '99', null]);

  // The first time there is nothing to compare with.
  expect(await checkOnrcPartnerEvents()).toEqual({ checked: 5, changed: 0 });
  // Only a `status_tva` of 0 gives the VAT text; null and 1 give none. The state of 1003 raises an
  // alert at once, though it is no change.
  expect(await alerts()).toEqual([
    'NU este plătitor de TVA',
    null,
    expect.stringMatching(/^Stare ONRC: \S/),
    null,
    null,
  ]);

  // 1002 moves, but its two people only swap places and turn to capitals, which must not count.
  // 1003 goes back to the normal state and loses one person.
  await load(
    '2026.05',
    firm(1001, { states: [1070] }),
    firm(1002, { at: { judet: 'Cluj', localitate: 'Dej' }, led: [{ name: 'RUS DAN' }, { name: 'POP ANA' }] }),
    firm(1003, { led: [{ name: 'Pop Ana' }] }),
  );
  // `changed` counts partners: 1003 has two changes, so 4 partners make the five rows below. The
  // history keeps the code as the list has it, with its zeros.
  expect(await checkOnrcPartnerEvents()).toEqual({ checked: 5, changed: 4 });
  const negative = expect.stringMatching(/^Stare ONRC negativă: \S/) as string;
  expect(await told()).toEqual([
    [companyCode(1001), negative],
    [companyCode(1002), 'Sediu social schimbat la ONRC'],
    [`00${companyCode(1003)}`, expect.stringMatching(/^Stare ONRC revenită la normal: \S/)],
    [`00${companyCode(1003)}`, 'Administrator/reprezentant legal schimbat la ONRC'],
    [companyCode(1001), negative],
  ]);
  // The first alert joins the VAT text and the state with "; ", so a new state must not push out
  // what was known from elsewhere.
  expect(await alerts()).toEqual([
    expect.stringMatching(/^NU este plătitor de TVA; Stare ONRC: \S/),
    null,
    null,
    expect.stringMatching(/^Stare ONRC: \S/),
    null,
  ]);
  const notices = await db.all('SELECT user_id, type, message FROM notifications ORDER BY id');
  expect(notices).toEqual([
    { user_id: ana, type: 'onrc_alert', message: 'Modificări ONRC pentru 3 parteneri monitorizați.' },
    { user_id: dan, type: 'onrc_alert', message: 'Modificări ONRC pentru 1 partener monitorizat.' },
  ]);

  // 1001 passes from one reported state to another, so it is "modificată" and not "negativă". 1003
  // has both people again. 1002 is missing from this month, and nothing is told of it.
  await load('2026.06', firm(1001, { states: [1052] }), firm(1003), firm(1004));
  await checkOnrcPartnerEvents();
  expect((await told()).map(([, change]) => String(change).split(':')[0])).toEqual([
    'Stare ONRC modificată',
    'Administrator/reprezentant legal schimbat la ONRC',
    'Stare ONRC modificată',
  ]);

  // Insolvent, but it goes on trading.
  await load('2026.07', firm(1001, { states: [1052] }), firm(1003, { states: [1048, 1107] }), firm(1004));
  await checkOnrcPartnerEvents();
  // The normal state 1048 beside 1107 doesn't hide the insolvency. 1001 keeps its state and is not
  // told again.
  expect(await told()).toEqual([
    [`00${companyCode(1003)}`, expect.stringMatching(/^Stare ONRC negativă: \S/)],
  ]);
});

it('compares a partner when he comes onto the list, or when the register is back', async () => {
  const eva = await createUser(db, 'eva@exemplu.ro');
  await load('2026.08', firm(1001), firm(1003, { states: [1048, 1107] }), firm(1005, { states: [1107] }));
  const insolvent = expect.stringMatching(/^Stare ONRC: \S/) as string;
  // The alert is there as soon as the partner is added, without a run of the check.
  expect(await watchPartner(eva, companyCode(1003), '')).toMatchObject({ alerta: insolvent });
  // Deals with the month just loaded, so that the later call has only the partner added in between
  // left to compare.
  await checkNewRegister();

  settings.onrc.configured = false;
  expect(await watchPartner(eva, companyCode(1005), '')).toMatchObject({ alerta: null });
  settings.onrc.configured = true;
  // Only the partner who was added while the register was off is compared, and a first comparison
  // is no change.
  expect(await checkNewRegister()).toEqual({ checked: 1, changed: 0 });
  expect(await listWatched(eva)).toMatchObject([{ alerta: insolvent }, { alerta: insolvent }]);
  // Null, and not a count of zero, says that there was nothing to do.
  expect(await checkNewRegister()).toBeNull();
});

it('asks again about partners of whom the register told nothing', async () => {
  const ina = await createUser(db, 'ina@exemplu.ro');
  await watchPartner(ina, companyCode(1001), '');
  await db.run("UPDATE monitorizare_parteneri SET onrc_last_check = '2026-08-05 10:00:00'");
  await load('2026.11', firm(1001, { states: [1107] }), firm(1003, { states: [1048, 1107] }), firm(1005));
  // Called only to empty the history, so that what follows comes from this test.
  await told();
  // It answers which month it is, and then falls silent.
  const people = 'corvanta_onrc.onrc_reprezentanti_legali';
  // With the table of representatives renamed, the month can still be read but the question about
  // people fails.
  await getOnrcPool().query(`RENAME TABLE ${people} TO ${people}_away`);
  await checkNewRegister();
  expect(await told()).toEqual([]);
  await getOnrcPool().query(`RENAME TABLE ${people}_away TO ${people}`);
  // The failed round must not have marked the month as done, or the insolvency of 1001 would stay
  // untold. Only after this round does the next call give null.
  await checkNewRegister();
  expect(await told()).toContainEqual([companyCode(1001), 'Stare ONRC negativă: insolvenţă']);
  expect(await checkNewRegister()).toBeNull();
});

it('hears of every state that the checks of an import warn of, and of no other', async () => {
  const user = await createUser(db);
  // Puts a partner into the list as if an earlier check had stored this state and alert.
  // `status_tva` is 1, so that no VAT text mixes in.
  const watch = (number: number, code: number | null, alert: string | null) =>
    db.run(
      `INSERT INTO monitorizare_parteneri (user_id, cui, status_tva, onrc_stare_cod, onrc_alerta, alerta)
       VALUES (?, ?, 1, ?, ?, ?)`,
      [user, companyCode(number), code, alert, alert],
    );
  const seizure = 'Stare ONRC: sechestru asupra părţilor sociale';
  await watch(2001, 1048, null);
  await watch(2002, 2083, seizure);
  await watch(2003, 2083, seizure);
  await watch(2004, 1048, null);
  await watch(2005, 1048, null);
  await watch(2006, 1107, 'Stare ONRC: insolvenţă');
  await watch(2007, 1107, 'Stare ONRC: insolvenţă');
  await watch(2008, 1107, 'Stare ONRC: insolvenţă');
  // Their names are longer than an alert, which so doesn't come to the one that decides.
  const many = [...Array.from({ length: 25 }, (_, i) => 1200 + i), 1107];
  // The place in the list decides the firm: the first list of states belongs to 2001, the eighth
  // to 2008.
  const firms = (...states: number[][]) => states.map((list, i) => firm(2001 + i, { states: list }));
  const own = async () => {
    const rows = await db.all<{ alerta: string }>(
      'SELECT alerta FROM monitorizare_parteneri WHERE user_id = ? ORDER BY id',
      [user],
    );
    return rows.map(({ alerta }) => alerta);
  };
  // Leaves out the partners of earlier tests, who are still checked; this relies on `companyCode`
  // rising with the number.
  const news = async () => (await told()).filter(([cui]) => Number(cui) >= Number(companyCode(2001)));

  await load('2026.09', ...firms([1083], [1048, 2083], [1083], [1053, 1084], [1051], [], [1083, 1107], many));
  await checkOnrcPartnerEvents();
  // 2002 loses its seizure alert without news, as 2083 now stands beside 1048. 2007 had an
  // insolvency before and gets another name for it in the alert only.
  expect(await news()).toEqual([
    [companyCode(2001), 'Stare ONRC negativă: procedura insolvenţei'],
    [companyCode(2003), 'Stare ONRC negativă: procedura insolvenţei'],
    [companyCode(2005), 'Stare ONRC modificată: întrerupere temporară de activitate'],
  ]);
  const insolvent = 'Stare ONRC: procedura insolvenţei';
  expect(await own()).toEqual([
    insolvent,
    null,
    insolvent,
    null,
    'Stare ONRC: întrerupere temporară de activitate',
    // The file names no state of it.
    'Stare ONRC: insolvenţă',
    'Stare ONRC: procedura insolvenţei, insolvenţă',
    expect.stringContaining('cod 1200'),
  ]);

  await load('2026.10', ...firms([1083], [1048], [1083, 1070], [1048], [1048], [1107], [1107], many));
  await checkOnrcPartnerEvents();
  // 2006 is silent: the empty list of the month before left its insolvency in place, so finding
  // 1107 again is no change. 2007 drops one of two insolvency states, which isn't told either.
  expect(await news()).toEqual([
    [companyCode(2003), 'Stare ONRC modificată: procedura insolvenţei, faliment'],
    [companyCode(2005), 'Stare ONRC revenită la normal: funcţiune'],
  ]);
});

it('is not alarmed by how a file is written, or by what it leaves out', async () => {
  const user = await createUser(db);
  const cui = companyCode(2001);
  // Takes the firm off the other user's list, as `told` would otherwise give its changes twice.
  await db.run('DELETE FROM monitorizare_parteneri WHERE cui = ?', [cui]);
  await getOnrcPool().run("UPDATE onrc_firme SET adr_den_strada = 'Ştefan cel Mare' WHERE cui = ?", [cui]);
  await watchPartner(user, cui, '');
  const ofUser = [user];
  const stored = async () => {
    const row = await db.get('SELECT onrc_admini_hash FROM monitorizare_parteneri WHERE user_id = ?', ofUser);
    return row?.onrc_admini_hash;
  };
  const known = await stored();
  // Sets the street, replaces all representatives by `names`, runs the check and returns the
  // changes of this firm alone. Without names the register has nobody for it.
  const newsOf = async (street: string, ...names: string[]) => {
    await getOnrcPool().run('UPDATE onrc_firme SET adr_den_strada = ? WHERE cui = ?', [street, cui]);
    const of = "cod_inmatriculare = 'J12/2001/2015'";
    await getOnrcPool().run(`DELETE FROM onrc_reprezentanti_legali WHERE ${of}`);
    for (const name of names) {
      await getOnrcPool().run(`INSERT INTO onrc_reprezentanti_legali SET ${of}, persoana_imputernicita = ?`, [
        name,
      ]);
    }
    await checkOnrcPartnerEvents();
    return (await told()).filter(([code]) => code === cui).map(([, change]) => change);
  };
  // Cedilla or comma below, hyphens or spaces make no other street, and a register that names
  // nobody is not taken for a change of people.
  expect(await newsOf('Ștefan-cel-Mare')).toEqual([]);
  expect(await newsOf('STEFAN CEL MARE', 'Rus Dan', 'Pop, Ana')).toEqual([]);
  // The stored hash has outlasted the run without names, and order, capitals and the comma in
  // "Pop, Ana" don't alter it.
  expect(await stored()).toBe(known);
  const another = 'Administrator/reprezentant legal schimbat la ONRC';
  const place = (...parts: (string | null)[]) =>
    getOnrcPool().run(
      'UPDATE onrc_firme SET adr_judet = ?, adr_localitate = ?, adr_nr_strada = ? WHERE cui = ?',
      [...parts, cui],
    );
  // Together with the empty street this leaves no address at all, which is taken for a gap in the
  // file and not for a move.
  await place(null, null, null);
  expect(await newsOf('', 'Rus Dan', 'Pop, Ana')).toEqual([]);
  await place('Cluj', 'Turda', '1');
  // Now the street is really another and one of the two people is gone, so both changes are told,
  // in this order.
  expect(await newsOf('Horea', 'POP ANA')).toEqual(['Sediu social schimbat la ONRC', another]);

  // As earlier versions stored them: names as they were written, and a file that named nobody.
  for (const [names, change] of [
    ['popa şerban|ruş dan', []],
    ['popa șerban|ruș dan', []],
    ['', []],
    ['popa şerban', [another]],
  ] as const) {
    // The old form is the MD5 of the names joined by "|". The first three must pass without news;
    // the fourth lacks one of the two people and so is a change.
    const hash = createHash('md5').update(names).digest('hex');
    await db.run('UPDATE monitorizare_parteneri SET onrc_admini_hash = ? WHERE user_id = ?', [hash, user]);
    expect(await newsOf('Horea', 'RUȘ DAN', 'POPA ŞERBAN')).toEqual(change);
    // The old hash is replaced in all four cases, also where nothing was told.
    expect(await stored()).not.toBe(hash);
  }
});

it('fails while the register is away', async () => {
  // The setting stays off afterwards, so a test added below would have to turn it on again. The
  // check must reject, as a result of zero changes would look like a quiet month.
  settings.onrc.configured = false;
  await expect(checkOnrcPartnerEvents()).rejects.toThrow();
});
