/*
 * Fills the database with three years of invoices for one company and measures over HTTP how long
 * its product analysis and EU statistics take. Thirty-five months are stored and visited first,
 * then the last one is added, so that the cost of one new month shows apart from that of the whole
 * history. `storeMonth` writes straight to the database and must have finished before the visit
 * that reads its rows. Each visit runs inside `longestHoldDuring`, whose timer only notices delays
 * of its own event loop, so the server has to run in the same process.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { getDatabase, type Value } from '../server/config/database.ts';
import { ensureDocumentSums } from '../server/services/books/documents/documentSums.ts';
import type { User } from './questions.ts';

const company = { cui: '34567894', name: 'Exemplu de Comerț SRL' };
const monthCount = 36;
const lineCount = 100_000;

export interface ProductFigures {
  /** The first visit reads all invoices, and may take long. */
  products: number;
  /** A month that has just come is read, and then shown. */
  newMonth: number;
  newMonthShown: number;
  productHold: number;
  euTrade: number;
}

/** Another visit, and whatever a visitor may ask for next. */
const queries = ['', '&from=2023-02', '&from=2024-01&to=2024-12', '&cont=70', '&q=cod+123', '&limit=500'];

/** Milliseconds that the trade of a large firm over three years makes people wait. */
export async function measureProducts(base: string, owner: User): Promise<ProductFigures> {
  const headers = { Authorization: `Bearer ${owner.token}` };
  const open = async (path: string) => {
    // A connection that was idle for too long ends now, and not under the request.
    await wait(20);
    // The clock starts after the pause and stops once the whole body has been read.
    const start = performance.now();
    const reply = await fetch(`${base}/api/${path}`, { headers });
    await reply.text();
    // A refused request must not pass for a fast one.
    if (!reply.ok) throw new Error(`${path}: ${reply.status}`);
    return performance.now() - start;
  };
  const prepare = () => open(`analiza-produse/progres?cui=${company.cui}`);
  const analyse = (query = '') => open(`analiza-produse?cui=${company.cui}${query}`);

  // Months 0 to 34; number 35, December 2025, is kept back until the others have been visited.
  for (let month = 0; month < monthCount - 1; month += 1) await storeMonth(owner.id, month);
  // The times of this first visit are dropped and only its hold is kept, so `products` covers just
  // the repeated queries.
  const holds = [await longestHoldDuring(async () => [await prepare(), await analyse()])];
  let products = 0;
  holds.push(
    await longestHoldDuring(async () => {
      for (const query of queries) products = Math.max(products, await analyse(query));
    }),
  );
  await storeMonth(owner.id, monthCount - 1);
  let [newMonth, newMonthShown, euTrade] = [0, 0, 0];
  holds.push(
    await longestHoldDuring(async () => {
      newMonth = await prepare();
      newMonthShown = await analyse();
      euTrade = await open(`statistica-ue?cui=${company.cui}&trim=2&an=2024`);
    }),
  );
  return { products, newMonth, newMonthShown, productHold: Math.max(...holds), euTrade };
}

/** The longest stretch in which nobody else is served. */
export async function longestHoldDuring(work: () => Promise<unknown>): Promise<number> {
  let [isDone, longest] = [false, 0];
  const watch = (async () => {
    for (let from = performance.now(); !isDone; from = performance.now()) {
      await wait(5);
      // A timer of 5 ms that fires after 45 ms counts as a hold of 40 ms.
      longest = Math.max(longest, performance.now() - from - 5);
    }
  })();
  // `finally` ends the watch when the work fails too; otherwise its loop would go on for good. The
  // error still reaches the caller.
  await work().finally(() => (isDone = true));
  // The last round may span the end of the work, so it has to finish before `longest` is read.
  await watch;
  return longest;
}

const names = [
  'Șurub cu cap hexagonal M8x40 zincat',
  'Vopsea lavabilă interior 15 l',
  'Cablu electric CYY-F 3x2,5 mm²',
  'Țeavă PPR Ø 20 mm',
];
const sides = [
  {
    side: 'sales',
    partner: 'customer_id',
    partners: 'customers',
    count: 3000,
    account: '707',
    code: '310344',
  },
  {
    side: 'purchase',
    partner: 'supplier_id',
    partners: 'suppliers',
    count: 300,
    account: '371',
    code: '301104',
  },
] as const;

/** Half of the lines are sales. There are some 70,000 products; every tenth partner is from abroad. */
async function storeMonth(userId: number, number: number): Promise<void> {
  const db = getDatabase();
  // Number 14 gives 2023 + 1 and 1 + 2, so March 2024.
  const [year, month] = [2023 + Math.floor(number / 12), 1 + (number % 12)];
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status, total_journal_entries,
       period_start, period_start_year, period_end, period_end_year)
     VALUES (?, 'luna.xml', ?, ?, '2025-12-10T08:00:00.000Z', 'verified', 1, ?, ?, ?, ?)`,
    [userId, company.cui, company.name, month, year, month, year],
  );
  const date = `${year}-${String(month).padStart(2, '0')}-15`;
  for (const { side, partner, partners, count, account, code } of sides) {
    await db.bulkInsert(
      partners,
      ['import_id', partner, 'name', 'account_id', 'address_country'],
      Array.from({ length: count }, (_, i) => [
        importId,
        `P${i}`,
        `Firma ${i} SRL`,
        '401',
        i % 10 ? 'RO' : 'DE',
      ]),
    );
    const invoiceCount = lineCount / 8;
    // `MAX` of an empty table is null, which becomes 0 below, so that no new id is left out.
    const known = await db.get<{ id: number | null }>(`SELECT MAX(id) AS id FROM ${side}_invoices`);
    await db.bulkInsert(
      `${side}_invoices`,
      ['import_id', 'invoice_no', partner, 'invoice_date'],
      Array.from({ length: invoiceCount }, (_, i) => [importId, `${i}`, `P${random(count)}`, date]),
    );
    const invoices = await db.all<{ id: number }>(
      `SELECT id FROM ${side}_invoices WHERE import_id = ? AND id > ?`,
      [importId, known?.id ?? 0],
    );
    await db.bulkInsert(
      `${side}_invoice_lines`,
      [
        ...['import_id', 'invoice_no', 'invoice_id', 'account_id', 'description'],
        ...['quantity', 'unit_price', 'amount', 'tax_amount', 'tax_code'],
      ],
      Array.from({ length: lineCount / 2 }, (_, i): Value[] => {
        const [product, quantity, price] = [random(72_000), 1 + random(40), 5 + random(900) / 10];
        // The name follows from the product number, so a product is called the same in every
        // month: 123 % 4 is 3, which gives 'Țeavă PPR Ø 20 mm, cod 123', a text that fits the
        // query `q=cod+123`.
        const name = `${names[product % names.length]}, cod ${product}`;
        const amount = Math.round(quantity * price * 100) / 100;
        // 21 percent, rounded to two decimals in one step: 15.3 gives 321.3, then 321 and 3.21.
        const vat = Math.round(amount * 21) / 100;
        // Each side has 12,500 invoices for 50,000 lines, so four lines each: 0, 12,500, 25,000
        // and 37,500 fall to invoice 0.
        const invoice = i % invoiceCount;
        return [
          ...[importId, `${invoice}`, invoices[invoice]?.id ?? null, account, name],
          ...[quantity, price, amount, vat, code],
        ];
      }),
    );
  }
  await ensureDocumentSums(importId);
}

function random(count: number): number {
  return Math.floor(Math.random() * count);
}
