/*
 * Runs the SQL files, shell scripts and generator that an operator uses by hand, and checks their
 * output and what they leave in the database. `client` passes SQL to the mysql program on its
 * standard input and returns what it prints, tab-separated under a line of headings. One test
 * register and one temporary folder serve all the tests and are removed at the end.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import mysql from 'mysql2/promise';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTradeRegister } from '../../test/setup/tradeRegister.ts';
import { getCaenNote } from '../services/registries/onrcDb.ts';

const scripts = import.meta.dirname;
const folder = mkdtempSync(join(tmpdir(), 'corvanta-scripts-'));
let register: Awaited<ReturnType<typeof startTradeRegister>>;
beforeAll(async () => {
  register = await startTradeRegister();
});
afterAll(async () => {
  await register.close();
  rmSync(folder, { recursive: true, force: true });
});

/** As an operator who stands in the scripts' folder. */
const client = (input: string) =>
  execFileSync(
    'mysql',
    ['--user=root', '--local-infile=1', '--default-character-set=utf8mb4', 'corvanta_onrc'],
    {
      cwd: scripts,
      env: register.environment,
      input,
      encoding: 'utf8',
    },
  );

it('makes a user who reads the register and writes the mirror, and nothing more', async () => {
  // JavaScript halves the four backslashes, and SQL then reads `''` as one quote and `\\` as one
  // backslash, which gives the password used below.
  client("SET @password = 'it''s a \\\\ secret';\nSOURCE create-user.sql");
  const connection = await mysql.createConnection({
    // The user is one of the server's own machine.
    socketPath: client('SELECT @@socket').split('\n')[1],
    user: 'corvanta_onrc',
    password: "it's a \\ secret",
    database: 'corvanta_onrc',
  });
  await connection.query('SELECT * FROM onrc_firme LIMIT 1');
  await connection.query('INSERT INTO anaf_companii (cui) VALUES (1)');
  // The message is matched so that a failure for another reason does not pass as a missing right.
  await expect(connection.query('DELETE FROM onrc_firme')).rejects.toThrow(/denied/);
  await expect(connection.query('DELETE FROM anaf_companii')).rejects.toThrow(/denied/);
  await connection.end();
});

it("makes the mirror's tables with the password of the server's settings", async () => {
  const env = {
    ...register.environment,
    ENV_FILE: join(folder, '.env'),
    SCHEMA_FILE: join(scripts, 'anaf-cache-schema.sql'),
  };
  // A function, because `toThrow` has to make the call itself; the error of `execFileSync` carries
  // what the script wrote to stderr.
  const apply = () =>
    execFileSync('bash', [join(scripts, 'apply-anaf-schema.sh')], { env, encoding: 'utf8', stdio: 'pipe' });
  writeFileSync(env.ENV_FILE, 'PORT=3000\n');
  expect(apply).toThrow(`ERROR: ONRC_MYSQL_PASS not found in ${env.ENV_FILE}`);
  // Neither the quotes nor the carriage return of a Windows line end may become part of the
  // password.
  writeFileSync(env.ENV_FILE, 'PORT=3000\nONRC_MYSQL_PASS=""\r\n');
  expect(apply()).toMatch(/anaf_companii[^]*anaf_sync_runs[^]*cifra_afaceri[^]*DONE\n$/);
});

it('loads the names of states again, and explains its queries', () => {
  const nomenclature = readFileSync(join(scripts, 'fix-nomenclator.sql'), 'utf8');
  const copy = join(folder, 'nomenclator.csv');
  // The heading line must not be loaded as a state, nor the carriage return stay on the name.
  writeFileSync(copy, 'COD|DENUMIRE\r\n1048|în funcţiune\r\n');
  expect(client(nomenclature.replace('/tmp/nomenclator-utf8.csv', copy))).toBe(
    'cod\tdenumire\n1048\tîn funcţiune\n',
  );
  expect(client('SOURCE check4.sql')).toContain('idx_caen');
  expect(client('SOURCE check5.sql')).toContain('idx_caen');
});

it('turns the workbook of explanations into SQL that the database takes', async () => {
  // Six titles and the headings are the seven rows that the generator skips. Of the rest, `6920 `
  // counts once trimmed, while 111 has only three digits and the empty row no class, so two
  // INSERTs remain.
  const rows = [
    ...Array<string[]>(6).fill(['titlu']),
    ['Clasa', 'Denumire', 'Include', 'Include de asemenea', 'Exclude'],
    ['6920 ', 'Contabilitate', "registre 'curente'\nbilanţuri", null, 'a \\ b'],
    [111, 'Grupă', 'nimic'],
    [],
    ['7022', 'Consultanţă'],
  ];
  const book = { SheetNames: ['Note'], Sheets: { Note: utils.aoa_to_sheet(rows) } };
  const [workbook, output] = [join(folder, 'note.xlsx'), join(folder, 'caen_notes.sql')];
  writeFileSync(workbook, write(book, { type: 'buffer', bookType: 'xlsx' }) as Buffer);
  const told = execFileSync('npx', ['tsx', join(scripts, 'generate-caen-notes-sql.ts'), workbook, output], {
    encoding: 'utf8',
  });
  expect(told).toBe(`Wrote 2 INSERTs to ${output}\n`);

  const sql = readFileSync(output, 'utf8');
  client(sql);
  // The SQL deletes its version's rows first; without that, the second run would break on the
  // primary key.
  client(sql);
  expect(await getCaenNote('6920')).toMatchObject({
    include: "registre 'curente'\nbilanţuri",
    include_de_asemenea: null,
    exclude: 'a \\ b',
  });
  // Cells missing at the end of a row become NULL.
  expect(await getCaenNote('7022')).toMatchObject({ versiune_caen_note: 3, include: null });
});
