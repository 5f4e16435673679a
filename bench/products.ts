import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import type { ProductQuery } from '../contract/analyses/products.ts';
import type { Value } from '../server/config/database.ts';

/**
 * Fills an SQLite database with the invoices of a large trading firm and measures what its product analysis makes
 * people wait for. Ends with an error when a figure misses its limit.
 *
 *   npx tsx bench/products.ts --months 36 --lines 100000
 */
const { values } = parseArgs({
  options: { months: { type: 'string', default: '36' }, lines: { type: 'string', default: '100000' } },
});
const [monthCount, lineCount] = [Number(values.months), Number(values.lines)];
const folder = mkdtempSync(join(tmpdir(), 'corvanta-bench-'));
Object.assign(process.env, { DB_TYPE: 'sqlite', DB_PATH: join(folder, 'products') });
// These read the settings when they are loaded.
const { closeDatabase, getDatabase } = await import('../server/config/database.ts');
const { migrate } = await import('../server/migrate/index.ts');
const { computeProductAnalysis } = await import('../server/services/analyses/products/index.ts');
const { givingWay } = await import('../server/utils/eventLoop.ts');

const names = [
  'Șurub cu cap hexagonal M8x40 zincat',
  'Vopsea lavabilă interior 15 l',
  'Cablu electric CYY-F 3x2,5 mm²',
  'Țeavă PPR Ø 20 mm',
];
let missed = false;
try {
  await migrate();
  const db = getDatabase();
  const { lastInsertRowid: userId } = await db.run(
    "INSERT INTO users (email, password_hash) VALUES ('ana@exemplu.ro', '')",
  );
  console.log(`Scriu ${monthCount} luni cu câte ${lineCount} de linii de factură…`);
  for (let month = 0; month < monthCount - 1; month += 1) await storeMonth(userId, month);
  await measure('Produsele unei firme, prima dată', 60_000, userId);
  await measure('A doua oară', 1000, userId);
  await measure('Cu un filtru', 4000, userId, { from: '2023-02' });
  await storeMonth(userId, monthCount - 1);
  await measure('După o lună nouă', 4000, userId);
} finally {
  await closeDatabase();
  rmSync(folder, { recursive: true, force: true });
}
process.exit(missed ? 1 : 0);

/** How long the analysis takes, and the longest stretch in which nobody else is served. */
async function measure(what: string, limit: number, userId: number, query: ProductQuery = {}): Promise<void> {
  let isDone = false;
  let hold = 0;
  const watch = (async () => {
    for (let from = performance.now(); !isDone; from = performance.now()) {
      await wait(5);
      hold = Math.max(hold, performance.now() - from - 5);
    }
  })();
  const start = performance.now();
  await givingWay(() => computeProductAnalysis(userId, '12345674', query));
  const time = performance.now() - start;
  isDone = true;
  await watch;
  missed ||= time > limit || hold > 250;
  const figures = `${time.toFixed(0).padStart(6)} ms (≤ ${limit}), blocaj ${hold.toFixed(0)} ms (≤ 250)`;
  console.log(`${what.padEnd(36)}${figures}${time > limit || hold > 250 ? ' !' : ''}`);
}

/** Half of the lines are sales. There are some 70,000 products, 3000 customers and 300 suppliers. */
async function storeMonth(userId: number, number: number): Promise<void> {
  const db = getDatabase();
  const [year, month] = [2023 + Math.floor(number / 12), 1 + (number % 12)];
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status, total_journal_entries,
       period_start, period_start_year, period_end, period_end_year)
     VALUES (?, 'mare.xml', '12345674', 'Exemplu Mare SRL', '2025-04-10T08:00:00.000Z', 'imported', 1, ?, ?, ?, ?)`,
    [userId, month, year, month, year],
  );
  const date = `${year}-${String(month).padStart(2, '0')}-15`;
  for (const [side, partner, partnerCount, account, code] of [
    ['sales', 'customer_id', 3000, '707', '310344'],
    ['purchase', 'supplier_id', 300, '371', '301104'],
  ] as const) {
    const known = await db.get<{ id: number | null }>(`SELECT MAX(id) AS id FROM ${side}_invoices`);
    const first = (known?.id ?? 0) + 1;
    const invoiceCount = Math.ceil(lineCount / 8);
    await db.bulkInsert(
      `${side}_invoices`,
      ['import_id', 'invoice_no', partner, 'invoice_date'],
      Array.from({ length: invoiceCount }, (_, i) => [importId, `${i}`, `P${random(partnerCount)}`, date]),
    );
    const lines = Array.from({ length: lineCount / 2 }, (_, i): Value[] => {
      const [product, quantity, price] = [random(72_000), 1 + random(40), 5 + random(900) / 10];
      const name = `${names[product % names.length]}, cod ${product}`;
      const invoice = i % invoiceCount;
      return [
        importId,
        `${invoice}`,
        first + invoice,
        account,
        name,
        quantity,
        price,
        quantity * price,
        code,
      ];
    });
    await db.bulkInsert(
      `${side}_invoice_lines`,
      [
        ...['import_id', 'invoice_no', 'invoice_id', 'account_id', 'description'],
        ...['quantity', 'unit_price', 'amount', 'tax_code'],
      ],
      lines,
    );
  }
}

function random(count: number): number {
  return Math.floor(Math.random() * count);
}
