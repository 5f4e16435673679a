import { fork } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream, mkdtempSync, openAsBlob, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import mysql from 'mysql2/promise';
import { SaxesParser } from 'saxes';
import type { ProgressEvent } from '../contract/uploads.ts';
import startMariadb from '../test/setup/mariadbServer.ts';
import { uploadsTo } from '../test/setup/uploads.ts';
import { generateAuditFile } from './generator.ts';
import type { Ready, Report } from './server.ts';

/**
 * Uploads generated audit files to the real server, on both back ends, and measures what its users would
 * feel: a sound one, and one with a wrong tax code throughout. Ends with an error when a figure misses its limit.
 *
 *   npm run bench                 with a file of 100 MB
 *   npm run bench -- --size 400   of another size
 */
const { values } = parseArgs({ options: { size: { type: 'string', default: '100' } } });
const folder = mkdtempSync(join(tmpdir(), 'corvanta-bench-'));
const stops: (() => unknown)[] = [() => rmSync(folder, { recursive: true, force: true })];

interface Figures {
  import: number;
  importHold: number;
  memory: number;
  checks: number;
  checkHold: number;
  deletionWait: number;
  views: number;
  comparison: number;
  groupReport: number;
  firmPeriods: number;
  exportWait: number;
  exportMemory: number;
  faultyHold: number;
  faultyMemory: number;
}

const limits: { figure: keyof Figures; text: string; unit: string; sqlite: number; mysql: number }[] = [
  { figure: 'import', text: 'Import ÷ o trecere saxes', unit: '×', sqlite: 2, mysql: 3 },
  { figure: 'memory', text: 'Memorie maximă la importul a 400 MB', unit: 'MB', sqlite: 500, mysql: 500 },
  { figure: 'importHold', text: 'Blocaj maxim în timpul importului', unit: 'ms', sqlite: 250, mysql: 250 },
  { figure: 'checkHold', text: 'Blocaj maxim în timpul verificărilor', unit: 'ms', sqlite: 250, mysql: 250 },
  { figure: 'checks', text: 'Verificări ÷ import', unit: '×', sqlite: 1, mysql: 1 },
  {
    figure: 'deletionWait',
    text: 'Așteptarea altui utilizator la ștergere',
    unit: 'ms',
    sqlite: 250,
    mysql: 250,
  },
  {
    figure: 'views',
    text: 'Cea mai lentă pagină, 1 milion de linii',
    unit: 'ms',
    sqlite: 300,
    mysql: 300,
  },
  {
    figure: 'exportWait',
    text: 'Așteptarea altui utilizator la exportul lor',
    unit: 'ms',
    sqlite: 250,
    mysql: 250,
  },
  {
    figure: 'exportMemory',
    text: 'Memorie maximă la exportul lor în Excel',
    unit: 'MB',
    sqlite: 300,
    mysql: 300,
  },
  {
    figure: 'comparison',
    text: 'Compararea unei declarații, 1 milion de linii',
    unit: 'ms',
    sqlite: 2000,
    mysql: 2000,
  },
  {
    figure: 'groupReport',
    text: 'Raportul unui grup de 10 firme, un an',
    unit: 'ms',
    sqlite: 2000,
    mysql: 2000,
  },
  {
    figure: 'firmPeriods',
    text: 'Lunile unei firme mari, trei ani',
    unit: 'ms',
    sqlite: 1000,
    mysql: 1000,
  },
  { figure: 'faultyHold', text: 'Fișier plin de erori: blocaj maxim', unit: 'ms', sqlite: 250, mysql: 250 },
  { figure: 'faultyMemory', text: 'Fișier plin de erori: memorie', unit: 'MB', sqlite: 500, mysql: 500 },
];

/** Steps that wait for services outside. */
const outsideSteps = new Set([
  'verify_anaf',
  'verify_vies',
  'verify_vies_clienti',
  'verify_onrc',
  'verify_related_admin',
  'verify_taxtype',
]);

let missed: boolean;
try {
  const size = Number(values.size);
  const file = generate(size);
  const files = { file, large: size === 400 ? file : generate(400), faulty: generate(size, '000000') };
  const sqlite = await measure(files, (name) => ({ DB_TYPE: 'sqlite', DB_PATH: join(folder, name) }));
  const port = await privateMariadb();
  const mariadb = await measure(files, (name) => ({
    DB_TYPE: 'mysql',
    DB_HOST: '127.0.0.1',
    DB_PORT: String(port),
    DB_USER: 'root',
    DB_PASS: '',
    DB_NAME: name,
  }));
  missed = print({ sqlite, mysql: mariadb });
} finally {
  for (const stop of stops.reverse()) await stop();
}
process.exit(missed ? 1 : 0);

function generate(megabytes: number, wrongTaxCode?: string): string {
  const path = join(folder, `${megabytes}-${wrongTaxCode ?? 'corect'}.xml`);
  console.log(`Scriu un fișier de ${megabytes} MB…`);
  generateAuditFile(path, megabytes, wrongTaxCode);
  return path;
}

async function privateMariadb(): Promise<number> {
  let port = 0;
  stops.push(await startMariadb({ provide: (_name, value) => (port = value) }));
  const connection = await mysql.createConnection({ host: '127.0.0.1', port, user: 'root' });
  for (const name of ['figures', 'memory', 'views', 'faulty'])
    await connection.query(`CREATE DATABASE ${name} CHARACTER SET utf8mb4`);
  await connection.end();
  return port;
}

/** The environment names a database; one that is not there yet is for the asking. */
async function measure(
  { file, large, faulty }: Record<'file' | 'large' | 'faulty', string>,
  database: (name: string) => Record<string, string>,
): Promise<Figures> {
  console.log(`Măsor pe ${database('').DB_TYPE}…`);
  const application = await startApplication(database('figures'), file);
  await barePass(file);
  const before = await barePass(file);
  const importId = await application.upload(file);
  await application.reached(importId, 'done');
  const bare = (before + (await barePass(file))) / 2;
  const { steps, holds } = await application.ask<Report>('report');
  const deletionWait = await application.longestWaitDuring(() => application.remove(importId));
  await application.stop();

  const at = (step: string) => steps.find((moment) => moment.step === step)?.at ?? Number.NaN;
  const importTime = at('import_done') - at('parse_xml');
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
    memory: await memoryOfImport(large, database('memory')),
    ...(await measureLarge(database('views'), file)),
    ...(await measureExport(database('views'), file)),
    ...(await measureFaulty(faulty, database('faulty'))),
  };
}

function longestHold(holds: Report['holds'], from: number, to = Infinity): number {
  const during = holds.filter((hold) => hold.to > from && hold.from < to);
  return Math.max(0, ...during.map((hold) => hold.to - hold.from));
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
  const start = steps.find(({ step }) => step === 'verify_start')?.at ?? Number.NaN;
  return { faultyHold: longestHold(holds, start), faultyMemory: peakMemory };
}

type LargeFigures = Pick<Figures, 'views' | 'comparison' | 'groupReport' | 'firmPeriods'>;

/** A large import, as the readers of its views wait for them, and of declarations beside it. */
async function measureLarge(environment: Record<string, string>, file: string): Promise<LargeFigures> {
  const application = await startApplication(environment, file);
  const waits = await application.ask<LargeFigures>('views');
  await application.stop();
  return waits;
}

/** The journal of that import as a workbook, from a server that has done nothing else. */
async function measureExport(
  environment: Record<string, string>,
  file: string,
): Promise<Pick<Figures, 'exportWait' | 'exportMemory'>> {
  const application = await startApplication(environment, file);
  const exportWait = await application.longestWaitDuring(application.exportJournal);
  const { peakMemory } = await application.ask<Report>('report');
  await application.stop();
  return { exportWait, exportMemory: peakMemory };
}

async function memoryOfImport(file: string, environment: Record<string, string>): Promise<number> {
  const application = await startApplication(environment, file);
  await application.reached(await application.upload(file), 'import_done');
  const { steps } = await application.ask<Report>('report');
  await application.stop();
  return steps.find(({ step }) => step === 'import_done')?.peakMemory ?? Number.NaN;
}

/** Milliseconds of the plainest reading that an event parser can do. */
async function barePass(file: string): Promise<number> {
  const start = performance.now();
  const parser = new SaxesParser();
  for await (const piece of createReadStream(file, 'utf8')) parser.write(String(piece));
  parser.close();
  return performance.now() - start;
}

/** The server in its own process, and its users. */
async function startApplication(environment: Record<string, string>, file: string) {
  const server = fork(join(import.meta.dirname, 'server.ts'), {
    execArgv: ['--import', 'tsx'],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: {
      ...process.env,
      ...environment,
      PORT: '0',
      JWT_SECRET: 'of the measurements',
      UPLOADS_DIR: join(folder, 'uploads'),
      // Thousands of invented partners are nobody's business outside.
      ANAF_BASE_URL: '',
      VIES_BASE_URL: '',
      ONRC_DB_HOST: '',
      ONRC_DB_PASS: '',
      ONRC_REMOTE_URL: 'http://127.0.0.1:2',
      // The web setting takes no larger files.
      DESKTOP_MODE: statSync(file).size > 100 * 1024 ** 2 ? '1' : '',
    },
  });
  const ended = once(server, 'exit');
  stops.push(() => server.kill('SIGKILL'));
  const first = await Promise.race([once(server, 'message'), ended.then(() => null)]);
  if (!first) throw new Error('Serverul s-a oprit înainte să fie gata');
  const [{ port, tokens }] = first as [Ready];
  const base = `http://127.0.0.1:${port}`;
  const { follow } = uploadsTo(base, tokens[0]);
  const call = async (user: 0 | 1, path: string, request: RequestInit = {}) => {
    const headers = { Authorization: `Bearer ${tokens[user]}` };
    const reply = await fetch(`${base}/api/${path}`, { ...request, headers });
    if (!reply.ok) throw new Error(`${path}: ${reply.status} ${await reply.text()}`);
    return reply;
  };

  return {
    async upload(path: string): Promise<number> {
      const body = new FormData();
      body.set('saftFile', await openAsBlob(path), 'd406.xml');
      const { importId } = (await (await call(0, 'upload', { method: 'POST', body })).json()) as {
        importId: number;
      };
      return importId;
    },
    reached(importId: number, step: string): Promise<void> {
      return new Promise((resolve, reject) => {
        const hear = (event: ProgressEvent) => {
          if (event.step === 'error') reject(new Error(event.message));
          else if (event.step === step) resolve();
        };
        const missing = new Error(`Importul s-a încheiat fără pasul ${step}`);
        follow(importId, hear).then(() => reject(missing), reject);
      });
    },
    async remove(importId: number): Promise<void> {
      await call(0, `imports/${importId}`, { method: 'DELETE' });
    },
    async exportJournal(): Promise<void> {
      const [large] = (await (await call(0, 'imports')).json()) as { id: number }[];
      const workbook = await call(0, `imports/${large?.id}/export/jurnal`);
      for await (const piece of workbook.body ?? []) void piece;
    },
    async verifyAgain(importId: number): Promise<void> {
      await call(0, `imports/${importId}/reverify`, { method: 'POST' });
    },
    /** The longest that the second user waits for an answer while the first one's work goes on. */
    async longestWaitDuring(work: () => Promise<void>): Promise<number> {
      let working = true;
      let longest = 0;
      await call(1, 'imports/firme-switcher');
      const done = work().finally(() => (working = false));
      while (working) {
        const start = performance.now();
        await call(1, 'imports/firme-switcher');
        longest = Math.max(longest, performance.now() - start);
        // A long deletion must not use up the requests that one address may send.
        await wait(30);
      }
      await done;
      return longest;
    },
    async ask<T>(question: 'report' | 'views'): Promise<T> {
      const answer = once(server, 'message');
      server.send(question);
      const [content] = (await answer) as [T];
      return content;
    },
    async stop(): Promise<void> {
      server.kill('SIGKILL');
      await ended;
    },
  };
}

/** Answers whether a limit was missed. */
function print(results: { sqlite: Figures; mysql: Figures }): boolean {
  let anyMissed = false;
  const cell = (text: string) => text.padStart(22);
  console.log(`\n${''.padEnd(42)}${cell('SQLite')}${cell('MariaDB')}`);
  for (const { figure, text, unit, ...limit } of limits) {
    const cells = (['sqlite', 'mysql'] as const).map((type) => {
      const value = results[type][figure];
      const holds = value <= limit[type];
      anyMissed ||= !holds;
      const most = limit[type] === Infinity ? '' : ` (≤ ${limit[type]})${holds ? '' : ' !'}`;
      return cell(`${value.toFixed(unit === '×' ? 2 : 0)} ${unit}${most}`);
    });
    console.log(`${text.padEnd(42)}${cells.join('')}`);
  }
  return anyMissed;
}
