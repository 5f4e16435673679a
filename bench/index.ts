/*
 * Runs the chosen measurements on SQLite first and then on a MariaDB server started for the
 * purpose, and compares the figures with their limits. The top-level code drives it: measure goes
 * through the parts of one back end, attempt catches what a part throws, and print sets the
 * collected figures beside the limits. Two module-level values carry the state: results, with one
 * set of figures per back end, and faults, which attempt, print and the last loop append to. The
 * exit code depends on faults, so whatever adds to it must run before the last two statements.
 */
import { spawnSync } from 'node:child_process';
import { createReadStream, existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import mysql from 'mysql2/promise';
import { SaxesParser } from 'saxes';
import { messageOf } from '../server/utils/errors.ts';
import startMariadb from '../test/setup/mariadbServer.ts';
import { measureAdministration, type AdministrationFigures } from './administration.ts';
import { folder, longestHold, startApplication, stopApplications, stops } from './application.ts';
import { generateAuditFile } from './generator.ts';
import { measureHolding } from './holding.ts';
import type { ProductFigures } from './products.ts';
import type { Question, Report } from './questions.ts';
import { measureUsers, type UserFigures } from './users.ts';
import { measureViews, type ViewFigures } from './views.ts';

/**
 * Uploads generated audit files to the real server, on both back ends, and measures what its users would
 * feel: a sound one, and one with a wrong tax code throughout. Measures everything; what misses its limit or fails is
 * named at the end, which is then an error.
 *
 *   npm run bench                                       with a file of 100 MB
 *   npm run bench -- --size 400                         of another size
 *   npm run bench -- --only users,views --on sqlite     some of the parts below, in minutes, on one back end
 */
const { values } = parseArgs({
  options: {
    size: { type: 'string', default: '100' },
    only: { type: 'string' },
    on: { type: 'string' },
  },
});
/**
 * The order counts: ofLargeCompany cuts a run out of this list, so the parts that share the large
 * import must stay between 'users' and 'export', with 'faulty' right after them.
 */
const parts = [
  'import',
  'memory',
  'users',
  'views',
  'tools',
  'group',
  'periods',
  'portfolio',
  'valuation',
  'products',
  'export',
  'faulty',
  'administration',
  'holding',
] as const;
type Part = (typeof parts)[number];
const wanted = chosen('only', parts, values.only);
const backEnds = chosen('on', ['sqlite', 'mariadb'] as const, values.on);

/**
 * The figures of one back end. Of those listed here, import and checks are ratios, the memory
 * figures are megabytes and the rest are milliseconds.
 */
interface Figures extends ViewFigures, UserFigures, ProductFigures, AdministrationFigures {
  import: number;
  importHold: number;
  memory: number;
  checks: number;
  checkHold: number;
  deletionWait: number;
  tools: number;
  toolHold: number;
  groupReport: number;
  groupHold: number;
  firmPeriods: number;
  portfolio: number;
  valuation: number;
  exportWait: number;
  exportMemory: number;
  faultyHold: number;
  faultyMemory: number;
  heldWait: number;
}

/**
 * Partial twice over: a back end may be left out or fail to start, and a part that fails leaves
 * its figures undefined. The keys say mysql where the --on option says mariadb.
 */
type Results = Partial<Record<'sqlite' | 'mysql', Partial<Figures>>>;

/**
 * Each entry is one row of the printed table, in this order. The limit in most is inclusive, and
 * is either one number for both back ends or one for each. A figure without an entry would be
 * measured but neither printed nor checked.
 */
const limits: {
  figure: keyof Figures;
  text: string;
  unit: string;
  most: number | Record<'sqlite' | 'mysql', number>;
}[] = [
  { figure: 'import', text: 'Import ÷ o trecere saxes', unit: '×', most: { sqlite: 2, mysql: 3 } },
  { figure: 'memory', text: 'Memorie maximă la importul a 400 MB', unit: 'MB', most: 500 },
  { figure: 'importHold', text: 'Blocaj maxim în timpul importului', unit: 'ms', most: 250 },
  { figure: 'checkHold', text: 'Blocaj maxim în timpul verificărilor', unit: 'ms', most: 250 },
  { figure: 'checks', text: 'Verificări ÷ import', unit: '×', most: 1 },
  { figure: 'deletionWait', text: 'Așteptarea altui utilizator la ștergere', unit: 'ms', most: 250 },
  { figure: 'views', text: 'Cea mai lentă pagină, 1 milion de linii', unit: 'ms', most: 300 },
  { figure: 'exportWait', text: 'Așteptarea altui utilizator la exportul lor', unit: 'ms', most: 250 },
  { figure: 'exportMemory', text: 'Memorie maximă la exportul lor în Excel', unit: 'MB', most: 300 },
  { figure: 'viewHold', text: 'Blocaj maxim la pagini, căutări, zile', unit: 'ms', most: 250 },
  { figure: 'partnerReport', text: 'Raportul de parteneri al lor', unit: 'ms', most: 300 },
  { figure: 'correlation', text: 'Corelarea lor cu un D394', unit: 'ms', most: 1000 },
  {
    figure: 'pageWait',
    text: '30 de utilizatori: 95% din pagini',
    unit: 'ms',
    most: { sqlite: 300, mysql: 200 },
  },
  { figure: 'busyImport', text: '30 de utilizatori: import ÷ unul singur', unit: '×', most: 3 },
  { figure: 'comparison', text: 'Compararea unei declarații, 1 milion de linii', unit: 'ms', most: 2000 },
  { figure: 'figureAnalyses', text: 'Analize din cifrele lor', unit: 'ms', most: 300 },
  { figure: 'findingAnalyses', text: 'Analize din constatările lor', unit: 'ms', most: 2000 },
  { figure: 'analysisHold', text: 'Blocaj maxim la aceste analize', unit: 'ms', most: 250 },
  { figure: 'tools', text: 'Întrebările unui asistent AI despre ele', unit: 'ms', most: 1000 },
  { figure: 'toolHold', text: 'Blocaj maxim la aceste întrebări', unit: 'ms', most: 250 },
  { figure: 'groupReport', text: 'Raportul unui grup de 10 firme, un an', unit: 'ms', most: 2000 },
  { figure: 'groupHold', text: 'Blocaj maxim la raportul grupului', unit: 'ms', most: 250 },
  { figure: 'firmPeriods', text: 'Lunile unei firme mari, trei ani', unit: 'ms', most: 1000 },
  { figure: 'valuation', text: 'Evaluarea unei firme, 1 milion de bilanțuri', unit: 'ms', most: 1000 },
  { figure: 'portfolio', text: 'Sinteza și portofoliul a 60 de firme', unit: 'ms', most: 1000 },
  { figure: 'products', text: 'Produsele unei firme, 3,6 milioane de linii', unit: 'ms', most: 1000 },
  { figure: 'newMonth', text: 'O lună nouă a lor se citește', unit: 'ms', most: 1000 },
  { figure: 'newMonthShown', text: 'Luna nouă apare în analiză', unit: 'ms', most: 1000 },
  { figure: 'euTrade', text: 'Statistica UE a firmei', unit: 'ms', most: 2000 },
  { figure: 'productHold', text: 'Blocaj maxim la produse și UE', unit: 'ms', most: 250 },
  { figure: 'administration', text: 'Administrare: 10.000 de conturi', unit: 'ms', most: 1000 },
  { figure: 'administrationHold', text: 'Blocaj maxim la administrare', unit: 'ms', most: 250 },
  { figure: 'faultyHold', text: 'Fișier plin de erori: blocaj maxim', unit: 'ms', most: 250 },
  { figure: 'faultyMemory', text: 'Fișier plin de erori: memorie', unit: 'MB', most: 500 },
  { figure: 'heldWait', text: 'Fișiere ostile: așteptarea altui cont', unit: 'ms', most: 2000 },
];

/** These need a large import beside them. */
const ofLargeCompany = parts.slice(parts.indexOf('users'), parts.indexOf('faulty'));

/** Steps that wait for services outside. */
const outsideSteps = new Set([
  'verify_anaf',
  'verify_vies',
  'verify_vies_clienti',
  'verify_onrc',
  'verify_related_admin',
  'verify_taxtype',
]);

const backEndNames = { sqlite: 'SQLite', mysql: 'MariaDB' };
/** Who asks for less means the parts above; these have commands of their own. */
const otherPrograms = {
  crossCheck: 'Corelarea cu e-Factura',
  register: 'Registrul comerțului',
};

/** What has missed its limit or could not be measured. */
const faults: string[] = [];
const results: Results = {};
// This block runs while the module is still being evaluated, so the constants that the functions
// below read must be initialised above it; the functions themselves are hoisted.
try {
  if (backEnds.has('sqlite'))
    results.sqlite = await measure('sqlite', (name) => ({ DB_TYPE: 'sqlite', DB_PATH: join(folder, name) }));
  if (backEnds.has('mariadb')) {
    await attempt('MariaDB', async () => {
      const port = String(await privateMariadb());
      const server = { DB_TYPE: 'mysql', DB_HOST: '127.0.0.1', DB_PORT: port, DB_USER: 'root', DB_PASS: '' };
      results.mysql = await measure('mysql', (name) => ({ ...server, DB_NAME: name }));
    });
  }
} finally {
  // Last registered, first stopped, and one at a time.
  for (const stop of stops.reverse()) await stop();
}
print(results);
for (const [program, what] of Object.entries(values.only || values.on ? {} : otherPrograms)) {
  const options = ['--import', 'tsx', join(import.meta.dirname, `${program}.ts`)];
  // Blocks until the program has ended, so the two never run side by side. A status of null, after
  // a signal, counts as a failure too.
  const { status } = spawnSync(process.execPath, options, { stdio: 'inherit' });
  if (status !== 0) faults.push(`${what}: vedeți mai sus`);
}
if (faults.length > 0) console.log(`\nPeste limită sau nemăsurate:\n  ${faults.join('\n  ')}`);
process.exit(faults.length > 0 ? 1 : 0);

/** What fails costs its own figures, and no others. */
async function attempt(what: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error(`${what}:`, error);
    faults.push(`${what}: ${messageOf(error)}`);
    // A server left behind by the failed part could slow down the next measurement. In measure,
    // running notices through hasEnded that it is gone and starts another.
    await stopApplications();
  }
}

/** What an option names, separated by commas: everything where it is not given. */
function chosen<Name extends string>(option: string, names: readonly Name[], text?: string): Set<Name> {
  if (text === undefined) return new Set(names);
  const asked = text.split(',');
  const known = names.filter((name) => asked.includes(name));
  // A name that is unknown, repeated or preceded by a space makes known shorter than asked:
  // 'users, views' gives 'users' and ' views', of which one is known, and 1 < 2 throws. As the
  // options are read at the top, this happens before any server starts.
  if (known.length < asked.length) throw new Error(`--${option}: ${names.join(', ')}`);
  return new Set(known);
}

/** An audit file of that size; written once. */
function generated(megabytes: number, wrongTaxCode?: string): string {
  // Size and tax code are both part of the name, for instance 100-corect.xml, which keeps the
  // sound and the faulty file apart. A file already there is reused as it is, also by the second
  // back end.
  const path = join(folder, `${megabytes}-${wrongTaxCode ?? 'corect'}.xml`);
  if (!existsSync(path)) {
    console.log(`Scriu un fișier de ${megabytes} MB…`);
    generateAuditFile(path, megabytes, wrongTaxCode);
  }
  return path;
}

async function privateMariadb(): Promise<number> {
  let port = 0;
  // The port arrives only through the provide callback, so it is read after the start has been
  // awaited. The stop function is registered before the databases are created, which lets the
  // finally block end the server even if one of them fails.
  stops.push(await startMariadb({ provide: (_name, value) => (port = value) }));
  const connection = await mysql.createConnection({ host: '127.0.0.1', port, user: 'root' });
  // These are the names that measure passes to database. For SQLite a name just becomes a path,
  // but a part that uses a new one on MariaDB needs it added here.
  for (const name of ['figures', 'memory', 'views', 'administration', 'faulty', 'holding'])
    await connection.query(`CREATE DATABASE ${name} CHARACTER SET utf8mb4`);
  await connection.end();
  return port;
}

/** The environment names a database; one that is not there yet is for the asking. */
async function measure(
  backEnd: keyof Results,
  database: (name: string) => Record<string, string>,
): Promise<Partial<Figures>> {
  const backEndName = backEndNames[backEnd];
  console.log(`Măsor pe ${backEndName}…`);
  const size = Number(values.size);
  const figures: Partial<Figures> = {};
  // Runs a part only if it is wanted, and merges its figures only once it has finished, so a part
  // that throws halfway contributes none. The work comes as a function because generated would
  // otherwise write a large file for a part that nobody asked for.
  const add = async (part: Part, measurePart: () => Promise<Partial<Figures>>) => {
    if (!wanted.has(part)) return;
    await attempt(`${backEndName}, ${part}`, async () => void Object.assign(figures, await measurePart()));
  };
  await add('import', () => measureImport(generated(size), database('figures')));
  // 400 MB whatever --size says, since the row in limits names that size.
  await add('memory', () => measureMemory(generated(400), database('memory')));
  // One import serves all these parts, so it is stored once if at least one of them is wanted. If
  // storing it fails, the outer attempt skips the whole group.
  if (ofLargeCompany.some((part) => wanted.has(part))) {
    await attempt(`${backEndName}, importul mare`, async () => {
      let application = await startApplication(database('views'));
      const importId = await application.ask<number>('company');
      /** A part that fails takes the server along. */
      const running = async () => {
        // True after attempt has stopped the applications. The new server opens the same database,
        // so importId still names the large import, and 'rest' is awaited before the next part
        // measures anything.
        if (application.hasEnded()) {
          application = await startApplication(database('views'));
          await application.ask('rest');
        }
        return application;
      };
      const ask = async <T>(question: Question) => (await running()).ask<T>(question);
      await add('users', async () => measureUsers(await running(), importId, generated(Math.min(60, size))));
      // Asked outside add, whatever --only says: an error here ends the group instead of costing a
      // single part.
      await ask('results');
      await add('views', async () => measureViews(await running(), importId));
      await add('tools', () => ask<Partial<Figures>>('tools'));
      await add('group', () => ask<Partial<Figures>>('group'));
      await add('periods', async () => ({ firmPeriods: await ask<number>('periods') }));
      await add('portfolio', async () => ({ portfolio: await ask<number>('portfolio') }));
      await add('valuation', async () => ({ valuation: await ask<number>('valuation') }));
      await add('products', () => ask<ProductFigures>('products'));
      await application.stop();
      await add('export', () => measureExport(database('views')));
    });
  }
  await add('faulty', () => measureFaulty(generated(size, '000000'), database('faulty')));
  await add('administration', async () =>
    measureAdministration(await startApplication(database('administration'))),
  );
  await add('holding', () => measureHolding(database('holding')));
  return figures;
}

async function measureImport(
  file: string,
  environment: Record<string, string>,
): Promise<Pick<Figures, 'import' | 'importHold' | 'checks' | 'checkHold' | 'deletionWait'>> {
  const application = await startApplication(environment, file);
  // The result of the first pass is thrown away: it can include filling the system's file cache
  // and warming up the parser, which would make the reference look slower than it is.
  await barePass(file);
  const before = await barePass(file);
  const importId = await application.upload(file);
  await application.reached(importId, 'done');
  // The mean of one pass before and one after the import evens out a machine that changes speed
  // meanwhile. With 4000 and 4400 ms, bare is 4200, and an import of 8400 ms gives a ratio of
  // 2.00.
  const bare = (before + (await barePass(file))) / 2;
  const { steps, holds } = await application.ask<Report>('report');
  const deletionWait = await application.longestWaitDuring(() => application.remove(importId));
  await application.stop();

  // A step that was not reported gives NaN, which spreads through the sums and ratios computed
  // from it. In print, NaN <= limit is false, so such a figure ends up as a fault and not as a
  // pass.
  const at = (step: string) => steps.find((moment) => moment.step === step)?.at ?? Number.NaN;
  const importTime = at('import_done') - at('parse_xml');
  // A step lasts until the next one begins: with verify steps at 100 and 160 and 'done' at 200,
  // the sum is 60 + 40 = 100. The end is worked out before the filter, because the next step may
  // be one that is left out. The last step counts as 0.
  const checkTime = steps
    .map((moment, i) => ({ ...moment, until: steps[i + 1]?.at ?? moment.at }))
    .filter(({ step }) => step.startsWith('verify_') && !outsideSteps.has(step))
    .reduce((sum, { at, until }) => sum + until - at, 0);
  return {
    import: importTime / bare,
    importHold: longestHold(holds, at('parse_xml'), at('import_done')),
    checks: checkTime / importTime,
    checkHold: longestHold(holds, at('verify_start'), at('done')),
    deletionWait,
  };
}

async function measureMemory(
  file: string,
  environment: Record<string, string>,
): Promise<Pick<Figures, 'memory'>> {
  const application = await startApplication(environment, file);
  await application.reached(await application.upload(file), 'import_done');
  const { steps } = await application.ask<Report>('report');
  await application.stop();
  // The peak as it stood at import_done, so that checks running on afterwards do not count.
  return { memory: steps.find(({ step }) => step === 'import_done')?.peakMemory ?? Number.NaN };
}

/** The journal of the large import as a workbook, from a server that has done nothing else. */
async function measureExport(
  environment: Record<string, string>,
): Promise<Pick<Figures, 'exportWait' | 'exportMemory'>> {
  // The measurements before it wrote thousands of imports straight into the tables: the next start reads them.
  const reader = await startApplication(environment);
  await reader.ask('rest');
  await reader.stop();
  const application = await startApplication(environment);
  const exportWait = await application.longestWaitDuring(application.exportJournal);
  const { peakMemory } = await application.ask<Report>('report');
  await application.stop();
  return { exportWait, exportMemory: peakMemory };
}

/** A file full of errors: its checks, and the same once more on request. */
async function measureFaulty(
  file: string,
  environment: Record<string, string>,
): Promise<Pick<Figures, 'faultyHold' | 'faultyMemory'>> {
  const application = await startApplication(environment, file);
  const importId = await application.upload(file);
  await application.reached(importId, 'done');
  await application.verifyAgain(importId);
  const { steps, holds, peakMemory } = await application.ask<Report>('report');
  await application.stop();
  // This finds the first verify_start, ahead of both runs of the checks. No end is passed to
  // longestHold, unlike in measureImport, because the second run comes after the first 'done'.
  const start = steps.find(({ step }) => step === 'verify_start')?.at ?? Number.NaN;
  return { faultyHold: longestHold(holds, start), faultyMemory: peakMemory };
}

/** Milliseconds of the plainest reading that an event parser can do. */
async function barePass(file: string): Promise<number> {
  const start = performance.now();
  const parser = new SaxesParser();
  // Decoding in the stream keeps a character whole that falls across two pieces. No handlers are
  // set on the parser, so only reading and parsing are timed.
  for await (const piece of createReadStream(file, 'utf8')) parser.write(String(piece));
  parser.close();
  return performance.now() - start;
}

function print(results: Results): void {
  const cell = (text: string) => text.padStart(22);
  const types = (['sqlite', 'mysql'] as const).filter((type) => results[type]);
  console.log(`\n${''.padEnd(42)}${types.map((type) => cell(backEndNames[type])).join('')}`);
  for (const { figure, text, unit, most } of limits) {
    // With --only, a row that no back end has measured is left out, even if its part was wanted
    // and failed; attempt has reported that already.
    if (values.only && !types.some((type) => figure in (results[type] ?? {}))) continue;
    const cells = types.map((type) => {
      const value = results[type]?.[figure];
      // Its part has failed.
      if (value === undefined) return cell('–');
      const limit = typeof most === 'number' ? most : most[type];
      const measured = `${value.toFixed(unit === '×' ? 2 : 0)} ${unit} (≤ ${limit})`;
      // The unrounded value is compared: 250.4 ms against a limit of 250 prints as 250 ms and is
      // still a fault.
      if (value <= limit) return cell(measured);
      faults.push(`${backEndNames[type]}, ${text}: ${measured}`);
      return cell(`${measured} !`);
    });
    console.log(`${text.padEnd(42)}${cells.join('')}`);
  }
}
