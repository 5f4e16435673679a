/*
 * Times compareWithEInvoices on SQLite and on MariaDB, each in a process of its own. The same
 * module plays both parts: without BENCH_CHILD it starts a MariaDB server and then itself once for
 * each back end, with the choice in the environment; with it, it migrates the database, stores the
 * books and the archive, and measures one comparison. The result travels back as the exit code,
 * and the parent ends with the worst of them.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import mysql from 'mysql2/promise';
import { getDatabase, type Database } from '../server/config/database.ts';
import { migrate } from '../server/migrate/index.ts';
import { compareWithEInvoices } from '../server/services/efactura/crossCheck.ts';
import startMariadb from '../test/setup/mariadbServer.ts';

/**
 * Holds an import against an archive of e-invoices, half of them sent and half received, on both back ends. Ends with
 * an error when that takes longer than it may.
 *
 *   npx tsx bench/crossCheck.ts              50,000 e-invoices, a million invoice lines
 *   npx tsx bench/crossCheck.ts 5000 100000  other sizes
 */
const limit = 5000;
/**
 * The defaults stand in only for arguments left out; text that is no number becomes NaN. The
 * parent passes both values on, so its children work with the same sizes.
 */
const [invoices = 50_000, lines = 1_000_000] = process.argv.slice(2).map(Number);

if (process.env.BENCH_CHILD) await measure();
else process.exit(await measureBoth());

async function measureBoth(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'corvanta-bench-'));
  let port = 0;
  const stop = await startMariadb({ provide: (_name, value) => (port = value) });
  try {
    // The database must exist before the child starts, since the child is only given its name.
    const connection = await mysql.createConnection({ host: '127.0.0.1', port, user: 'root' });
    await connection.query('CREATE DATABASE cross_check CHARACTER SET utf8mb4');
    await connection.end();
    const mariadb = { DB_HOST: '127.0.0.1', DB_PORT: String(port), DB_USER: 'root', DB_PASS: '' };
    const backEnds = [
      { DB_TYPE: 'sqlite', DB_PATH: join(folder, 'bench.db') },
      { DB_TYPE: 'mysql', DB_NAME: 'cross_check', ...mariadb },
    ];
    // spawnSync waits for each child, so the two back ends never compete for the machine. A child
    // ended by a signal has no status and counts as failed.
    const results = backEnds.map((backEnd) => {
      const env = { ...process.env, ...backEnd, BENCH_CHILD: '1', JWT_SECRET: 'of the measurements' };
      const command = ['--import', 'tsx', import.meta.filename, String(invoices), String(lines)];
      return spawnSync(process.execPath, command, { env, stdio: 'inherit' }).status ?? 1;
    });
    return Math.max(...results);
  } finally {
    // Runs after a failure too, and before the process.exit that waits for this function's result.
    await stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function measure(): Promise<void> {
  await migrate();
  const db = getDatabase();
  const { importId } = await store(db);
  let longestHold = 0;
  let last = performance.now();
  // A tick is due every millisecond, but can't run while the event loop is held: a hold of 80 ms
  // shows as a gap of about 80 between two ticks. Storing the data came before, so it does not
  // count.
  const watch = setInterval(() => {
    longestHold = Math.max(longestHold, performance.now() - last);
    last = performance.now();
  }, 1);
  const start = performance.now();
  const results = await compareWithEInvoices(importId);
  const time = performance.now() - start;
  clearInterval(watch);
  const closing = results?.at(-1);
  // The time means something only if the comparison went through and found both sides in
  // agreement, so any other last result, or none, ends the child with an error.
  if (closing?.cod_regula !== 'EF-OK') throw new Error(`Corelarea a dat ${closing?.cod_regula}`);
  const isSlow = time > limit;
  console.log(
    `Corelare e-Factura, ${db._type}: ${Math.round(time)} ms (≤ ${limit})${isSlow ? ' !' : ''}, blocaj maxim ${Math.round(longestHold)} ms`,
  );
  // Ends the child even if the database still keeps a connection open, and tells the parent
  // whether the limit was kept.
  process.exit(isSlow ? 1 : 0);
}

/** Every invoice stands on both sides, written differently. */
async function store(db: Database): Promise<{ importId: number }> {
  const { lastInsertRowid: userId } = await db.run(
    "INSERT INTO users (email, password_hash, efactura_verify_enabled) VALUES ('ana@exemplu.ro', '', 1)",
  );
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, data_import, status, period_start, period_start_year, period_end,
       period_end_year) VALUES (?, 'mare.xml', '12345674', '2025-04-10T08:00:00.000Z', 'verified', 3, 2025, 3, 2025)`,
    [userId],
  );
  await db.run("INSERT INTO efactura_conturi (user_id, label) VALUES (?, 'Ana')", [userId]);
  // The archive is marked as covering January 2024 to June 2025, which takes in the import's
  // period, March 2025.
  const span = [Date.parse('2024-01-01'), Date.parse('2025-06-01')];
  await db.run(
    "INSERT INTO efactura_firms (user_id, cif, covered, last_sync_ms) VALUES (?, '12345674', ?, ?)",
    [userId, JSON.stringify([span]), span[1] ?? 0],
  );

  const half = Array.from({ length: invoices / 2 }, (_, n) => n);
  // With the default sizes each invoice gets 20 lines: 25,000 invoices on each side, twice, make
  // the million.
  const perInvoice = Math.round(lines / invoices);
  const dateOf = (n: number) => `2025-03-${String(1 + (n % 31)).padStart(2, '0')}`;
  // Follows the same remainder as the `P` ids in the books, so invoice 901 belongs to P1 there and
  // to 10000001 in the archive.
  const partner = (n: number) => String(10_000_000 + (n % 900));
  for (const [directie, kind, column, partners] of [
    ['emisa', 'sales', 'customer_id', 'customers'],
    ['primita', 'purchase', 'supplier_id', 'suppliers'],
  ] as const) {
    // The books write the partner's code with two zeros in front and the archive without them,
    // just as invoice FV7 here is FV 7 there.
    await db.bulkInsert(
      partners,
      ['import_id', column, 'name', 'registration_number'],
      Array.from({ length: 900 }, (_, n) => [importId, `P${n}`, `Partenerul ${n} SRL`, `00${partner(n)}`]),
    );
    await db.bulkInsert(
      `${kind}_invoices`,
      ['import_id', 'invoice_no', column, 'invoice_date'],
      half.map((n) => [importId, `FV${n}`, `P${n % 900}`, dateOf(n)]),
    );
    // The lines refer to their invoice by its database id, which has to be read back after the
    // insert.
    const stored = await db.all<{ id: number }>(
      `SELECT id FROM ${kind}_invoices WHERE import_id = ? ORDER BY id`,
      [importId],
    );
    const mark = kind === 'sales' ? 'C' : 'D';
    // Five thousand invoices with 20 lines each are 100,000 rows, built and stored before the next
    // ones are made.
    for (let first = 0; first < stored.length; first += 5000) {
      await db.bulkInsert(
        `${kind}_invoice_lines`,
        [
          'import_id',
          'invoice_id',
          'invoice_no',
          'line_number',
          'amount',
          'tax_amount',
          'debit_credit_indicator',
        ],
        stored
          .slice(first, first + 5000)
          .flatMap(({ id }) =>
            Array.from({ length: perInvoice }, (_, line) => [importId, id, '', line + 1, 100, 21, mark]),
          ),
      );
    }
    // The totals must equal the sums of the lines above: 20 lines of 100 and 21 give 2000, 420 and
    // 2420. Putting the kind into `anaf_id` keeps sent and received invoices with the same number
    // apart.
    await db.bulkInsert(
      'efactura_invoices',
      [
        ...['user_id', 'cif', 'anaf_id', 'directie', 'data_mesaj', 'invoice_number', 'issue_date'],
        ...['partner_cif', 'partner_name', 'currency', 'total_fara_tva', 'total_tva', 'total'],
      ],
      half.map((n) => [
        ...[userId, '12345674', `${kind}${n}`, directie, '202503311000', `FV ${n}`, dateOf(n), partner(n)],
        ...[`Partenerul ${n % 900} SRL`, 'RON', ...[100, 21, 121].map((lei) => lei * perInvoice)],
      ]),
    );
  }
  return { importId };
}
