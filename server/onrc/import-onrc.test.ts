/*
 * Runs the shell script that loads the trade register against a test database, and checks that
 * users keep seeing the old month whenever a load is killed or refused. The tests share one
 * register and run in order: `answers` is compared with `april`, so a test that has loaded another
 * month loads April again at its end. `nextMonth` gives each case a copy of April's files to
 * spoil.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTradeRegister } from '../../test/setup/tradeRegister.ts';
import { getFirmaByCui, getMeta, getOnrcPool, getTopAdrese } from '../services/registries/onrcDb.ts';

let register: Awaited<ReturnType<typeof startTradeRegister>>;
beforeAll(async () => {
  register = await startTradeRegister();
});
afterAll(() => register.close());

const tables = async () => {
  const rows = await getOnrcPool().all<{ name: string }>(
    'SELECT table_name AS name FROM information_schema.tables WHERE table_schema = DATABASE()',
  );
  return rows.map(({ name }) => name);
};

/** The register as users see it: which month, and a firm with its name. */
const answers = async () => [
  (await getMeta())?.data_export,
  (await getFirmaByCui('57120345'))?.current.denumire,
  (await getTopAdrese())?.length,
];
/**
 * What `answers` gives for the April files: the month, the firm's name and the number of top
 * addresses.
 */
const april = ['2026.04', 'BACANIA DEALUL VERDE SRL', 1];

function nextMonth(month: string): string {
  const folder = join(register.folder, month);
  cpSync(join(register.folder, '2026.04'), folder, { recursive: true });
  return folder;
}

it('leaves the old register answering when it is killed half-way, and the next load clears up', async () => {
  const folder = nextMonth('2026.05');
  // `detached` makes bash the leader of a process group of its own, so that the negative pid below
  // also kills the programs it has started.
  const load = spawn('bash', [join(import.meta.dirname, 'import-onrc.sh'), folder], {
    detached: true,
    env: register.environment,
  });
  // Reading stops as soon as the script reports its third step, and the kill follows at once.
  for await (const text of load.stdout) if (String(text).includes('[3/4]')) break;
  const ended = once(load, 'exit');
  process.kill(-(load.pid ?? 0), 'SIGKILL');
  await ended;
  // Proves that the kill came while new tables stood beside the old ones; otherwise the test would
  // show nothing.
  expect(await tables()).toContain('onrc_firme_new');
  expect(await answers()).toEqual(april);

  expect(await register.load('2026.05')).toContain('Import COMPLET — 2026.05');
  expect(await answers()).toEqual(['2026.05', ...april.slice(1)]);
  expect((await tables()).filter((name) => /_(new|old)$/.test(name))).toEqual([]);
  // Only the lock file may stay in the work folder; what the killed load left there is gone as
  // well.
  expect(readdirSync(join(register.folder, 'work'))).toEqual(['import-corvanta_onrc.lock']);
  await register.load();
});

it('loads nothing when anything is missing or unreadable', async () => {
  const folder = nextMonth('2026.06');
  rmSync(join(folder, 'n_caen.csv'));
  await expect(register.load('2026.06')).rejects.toMatchObject({ code: 1 });
  // No letter of the old code page.
  writeFileSync(
    join(nextMonth('2026.07'), '5nomenclator_stari_firma.csv'),
    Buffer.from([0x31, 0x7c, 0x81, 0x0d, 0x0a]),
  );
  await expect(register.load('2026.07')).rejects.toMatchObject({ code: 1 });
  // Saved by an editor: with other line ends, separators or letters. And a download that broke off.
  const spoilt: [name: string, spoil: (text: string) => string][] = [
    ['od_firme.csv', (text) => text.replaceAll('\r\n', '\n')],
    ['5nomenclator_stari_firma.csv', (text) => text.replaceAll('\r\n', '\n')],
    ['od_firme.csv', (text) => text.replaceAll('^', ';')],
    ['od_reprezentanti_legali.csv', (text) => text.replaceAll('^', ';')],
    ['od_firme.csv', (text) => text.replaceAll('\xc5\x9f', '\xba')],
    ['od_firme.csv', (text) => text.slice(0, text.length / 2)],
    // So little is missing that the numbers of rows say nothing; and a column more, before the addresses.
    ['od_stare_firma.csv', (text) => text.slice(0, -3)],
    ['od_firme.csv', (text) => text.replace(/^((?:[^^]*\^){6})/gm, '$1NOU^')],
    // As many columns as ever, two of which have changed places.
    ['od_caen_autorizat.csv', (text) => text.replace(/^([^^]*)\^([^^]*)\^([^^\r]*)/gm, '$1^$3^$2')],
    // A download that was put together twice.
    ['od_firme.csv', (text) => text + text.slice(text.indexOf('\n') + 1)],
  ];
  // The ten cases load as 2027.10 to 2027.19, so none sees the files that another has spoilt.
  for (const [place, [name, spoil]] of spoilt.entries()) {
    const month = `2027.${place + 10}`;
    const file = join(nextMonth(month), name);
    // Latin-1 turns each byte into one character and back, so nothing changes but what `spoil`
    // touches. The letter ş, for example, is the bytes c5 9f in UTF-8, and becomes the single byte
    // ba.
    writeFileSync(file, spoil(readFileSync(file, 'latin1')), 'latin1');
    await expect(register.load(month), name).rejects.toMatchObject({ code: 1 });
  }
  // In the way of the last step.
  await getOnrcPool().exec('CREATE VIEW onrc_firme_old AS SELECT 1');
  // The files are good this time: the load fails only because a view holds the name that the old
  // table should get.
  await expect(register.load()).rejects.toMatchObject({ code: 1 });
  await getOnrcPool().exec('DROP VIEW onrc_firme_old');
  await expect(register.load('iunie')).rejects.toMatchObject({ code: 1 });
  // Checked once for all the failures above: none has changed what users see or left a new table
  // behind.
  expect(await answers()).toEqual(april);
  expect((await tables()).filter((name) => name.endsWith('_new'))).toEqual([]);
});

it('takes a register that has rightly become smaller once the counts of the present one are forgotten', async () => {
  const file = join(nextMonth('2026.08'), 'od_caen_autorizat.csv');
  const text = readFileSync(file, 'utf8');
  // Cuts after the first line end past the middle, so each remaining line is whole and only the
  // number of rows can give the file away.
  writeFileSync(file, text.slice(0, text.indexOf('\n', text.length / 2) + 1));
  await expect(register.load('2026.08')).rejects.toMatchObject({ code: 1 });
  const readme = readFileSync(join(import.meta.dirname, '../../README.md'), 'utf8');
  // The statement comes from the README, so the advice given to operators is tested too. Where
  // none is found, the text in its place is no SQL and fails the test.
  await getOnrcPool().exec(/^UPDATE .*onrc_meta .*;$/m.exec(readme)?.[0] ?? 'README.md has no statement');
  expect(await register.load('2026.08')).toContain('Import COMPLET — 2026.08');
  await register.load();
});

it('keeps an aggregate that cannot be gathered, and the explanations of activities', async () => {
  const pool = getOnrcPool();
  await pool.run(
    "INSERT INTO onrc_caen_note (clasa, versiune_caen, include) VALUES ('6920', 3, 'Contabilitate')",
  );
  // In the way of the new table.
  await pool.exec('CREATE VIEW onrc_top_adrese_new AS SELECT 1');
  const told = await register.load();
  await pool.exec('DROP VIEW onrc_top_adrese_new');
  expect(told).toContain('ATENTIE: agregarea top adrese a esuat (necritic)');
  expect(told).toContain('Import COMPLET');
  // The one top address still comes from the table of the load before, as this load could not make
  // a new one.
  expect(await answers()).toEqual(april);
  expect(await pool.all('SELECT include FROM onrc_caen_note')).toHaveLength(1);

  await pool.exec("CREATE USER 'corvanta_onrc'@'localhost'");
  // With the table gone, the last check passes only if the script has built it again.
  await pool.exec('DROP TABLE onrc_top_adrese');
  expect(await register.run('rebuild-top-adrese.sh')).toContain(
    'Gata: 1 adrese, maximul 10 firme la o adresă',
  );
  expect(await answers()).toEqual(april);
});
