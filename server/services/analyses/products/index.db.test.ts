/*
 * Checks the product analysis end to end: small books are built in code, imported through the
 * fixtures into a migrated database, and the analysis is compared with figures worked out by hand.
 * The later tests go after what is stored between calls, by changing, deleting or replacing data
 * and asking again. Each test works with its own user, while most books share one fiscal code, so
 * the user is what keeps the imports of one test out of the next. Imports made within a test pile
 * up, and their order matters to the expected numbers.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { emptyBooks, type AuditFile, type InvoicedLine } from '../../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import { soundFile, soundMonths } from '../../../../test/fixtures/soundBooks/index.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { deleteImport } from '../../intake/importDeletion.ts';
import { computeProductAnalysis, prepareProducts } from './index.ts';

const db = getDatabase();
let userId: number;

beforeAll(migrate);
beforeEach(async () => (userId = await createUser(db)));
// One test moves the system time forward; without this the shifted date would reach the tests
// after it.
afterEach(() => vi.useRealTimers());

/** What was invoiced: the product, how much of it, the price, and what else is to be known of the line. */
type Line = [description: string, quantity: number, price: number, more?: Partial<InvoicedLine>];

/** A month's books; a date before the name of the partner is the invoice's. */
function books(month: string, sales: Record<string, Line[]>, purchases: Record<string, Line[]> = {}) {
  const file = emptyBooks({ start_date: `${month}-01` });
  // The key of a record carries the partner and, optionally, the invoice date: '2025-03-28 Beta
  // SRL' gives that date and the partner 'Beta SRL', while 'Alfa SRL' falls on the 10th of the
  // month. The extras of a line are spread last, so they override the account and the amount,
  // which is otherwise quantity times price.
  const invoice = (partner: string, lines: Line[], account_id: string) => ({
    invoice_date: /^\d{4}-\d\d-\d\d/.exec(partner)?.[0] ?? `${month}-10`,
    partner: partner.replace(/^\d{4}-\d\d-\d\d /, ''),
    lines: lines.map(([description, quantity, unit_price, more]) => ({
      account_id,
      description,
      quantity,
      unit_price,
      amount: quantity * unit_price,
      ...more,
    })),
  });
  for (const [name, lines] of Object.entries(sales)) {
    const { partner: customer, ...rest } = invoice(name, lines, '707');
    file.sale({ customer, ...rest });
  }
  for (const [name, lines] of Object.entries(purchases)) {
    const { partner: supplier, ...rest } = invoice(name, lines, '371');
    file.purchase({ supplier, ...rest });
  }
  return file;
}

const { cui } = emptyBooks().header;
/**
 * The files are imported one after the other and join whatever the user already has, so the result
 * covers earlier imports of the test as well.
 */
async function analysisOf(files: AuditFile[], query = {}) {
  for (const file of files) await importFixture(db, file, { userId });
  return computeProductAnalysis(userId, cui, query);
}

test('every line of the periods counts once, in the month of its invoice', async () => {
  // The double blank is deliberate: this text, 'Ceai verde' and 'CEAI verde ' have to end up as
  // one product, as blanks and case do not count in its key.
  const march = books('2025-03', { 'Alfa SRL': [['Ceai  verde', 2, 10]] });
  const april = books(
    '2025-04',
    {
      'Alfa SRL': [
        ['Miere & nuci', 1, 50],
        // A credit note, and VAT on a line of its own.
        ['Ceai verde', 1, 10, { debit_credit_indicator: 'D' }],
        ['TVA colectată', 1, 9.5, { account_id: '4427' }],
      ],
      '2025-03-28 Beta SRL': [['CEAI verde ', 1, 12]],
    },
    { 'Gama SRL': [['Ceai verde', 10, 5]] },
  );
  // March is sent twice, yet two imports are expected: the second takes the place of the first
  // instead of doubling its sales.
  const first = await analysisOf([march, march, april]);
  // Sales are 20 + 50 - 10 + 12 = 72; the VAT line on account 4427 stays out. Beta's 12 arrives
  // with the April file but belongs to March by its invoice date, hence 20 + 12 = 32 and 50 - 10 =
  // 40.
  expect(first).toMatchObject({
    cui,
    company_name: 'Exemplu SRL',
    imports: 2,
    months: ['2025-03', '2025-04'],
    totals: { sales: 72, purchases: 50 },
    productCounts: { sales: 2, purchases: 1 },
    monthlyTotals: [
      { luna: '2025-03', sales: 32, purchases: 0 },
      { luna: '2025-04', sales: 40, purchases: 50 },
    ],
    abc: { a: 1, b: 0, c: 1, total: 2 },
  });
  const [honey, tea] = first.topSales;
  expect(honey).toMatchObject({ name: 'Miere & nuci', amount: 50, abc: 'A', taxCodes: ['310309'] });
  // The credit note lowers both sums: 20 - 10 + 12 = 22 for 2 + 1 - 1 = 2 pieces, so 11 on
  // average. It counts as a line and as a return, but gives no price, which leaves 10 and 12 as
  // the extremes.
  expect(tea).toMatchObject({
    key: 'ceai verde',
    name: 'Ceai verde',
    amount: 22,
    qty: 2,
    avgPrice: 11,
    lines: 3,
    negLines: 1,
    pmin: 10,
    pmax: 12,
    partnersCount: 2,
    abc: 'C',
    topPartners: [{ name: 'Beta SRL', amount: 12 }, { name: 'Alfa SRL' }],
    monthly: { '2025-03': { amount: 32, qty: 3 }, '2025-04': { amount: -10, qty: -1 } },
  });
  expect(first.partners.clients[0]).toMatchObject({
    name: 'Alfa SRL',
    amount: 60,
    productsCount: 2,
    firstLuna: '2025-03',
    lastLuna: '2025-04',
    topProducts: [{ name: 'Miere & nuci', amount: 50, avgPrice: 50 }, { name: 'Ceai verde' }],
  });

  // The fiscal code finds the same firm with or without its country prefix.
  expect((await computeProductAnalysis(userId, `RO${cui}`)).totals).toEqual(first.totals);

  const asked = async (query: object) => {
    const { totals, months, topSales } = await computeProductAnalysis(userId, cui, query);
    return [totals.sales, months.length, topSales.map(({ name }) => name)];
  };
  expect(await asked({ from: '2025-04' })).toEqual([40, 1, ['Miere & nuci', 'Ceai verde']]);
  // No month is left at all, so the result is empty rather than an error.
  expect(await asked({ to: '2025-02' })).toEqual([0, 0, []]);
  // A search is trimmed and lower-cased, and narrows only the lists; the totals stay at 72.
  expect(await asked({ q: ' CEAI ' })).toEqual([72, 2, ['Ceai verde']]);
  // Characters other than letters, digits and dots are dropped from the account, so this asks for
  // 704. Nothing was sold on it, but the months remain, since they are gathered before the account
  // is looked at.
  expect(await asked({ cont: "70'4" })).toEqual([0, 2, []]);
  expect(await asked({ limit: '1' })).toEqual([72, 2, ['Miere & nuci']]);
});

test('the latest 1,200 months count', async () => {
  // 1,201 consecutive months, from 1925-01 to 2025-01: one more than is taken, so exactly the
  // earliest must drop out, and 1,200 sales of 10 remain.
  const dates = Array.from(
    { length: 1201 },
    (_, i) => `${1925 + Math.floor(i / 12)}-${String((i % 12) + 1).padStart(2, '0')}-02`,
  );
  const sales = Object.fromEntries(
    dates.map((date): [string, Line[]] => [`${date} Alfa`, [['Ceai', 1, 10]]]),
  );
  const { months, totals } = await analysisOf([books('2025-01', sales)]);
  expect([months.length, months[0], totals.sales]).toEqual([1200, '1925-02', 12_000]);
});

test('an import is read once, a new month costs only itself, and a deleted one is forgotten', async () => {
  // Counts imports of the whole table, whoever owns them, which is why the test compares with a
  // number taken beforehand.
  const stored = async () =>
    (await db.all<{ id: number }>('SELECT DISTINCT import_id AS id FROM produse_facturate ORDER BY 1'))
      .length;
  const [march, april] = ['2025-03', '2025-04'].map((month) => books(month, { Alfa: [['Ceai', 1, 10]] }));
  const before = await stored();
  const told: number[] = [];
  const { importId } = await importFixture(db, march ?? '', { userId });
  await prepareProducts(userId, cui, (part) => told.push(part), new AbortController().signal);
  expect([told[0], told.at(-1)]).toEqual([0, 1]);
  // Progress may not run backwards, neither between the two sides nor at the end. The copy
  // matters, as sorting works in place and would compare the list with itself.
  expect(told).toEqual([...told].sort((a, b) => a - b));
  expect(await stored()).toBe(before + 1);

  expect((await computeProductAnalysis(userId, cui)).totals.sales).toBe(10);
  // Whatever changes in the lines now is not looked at again.
  await db.run('UPDATE sales_invoice_lines SET amount = 99 WHERE import_id = ?', [importId]);
  expect((await computeProductAnalysis(userId, cui)).totals.sales).toBe(10);
  // A second import changes the list of ids under which the whole analysis is kept, so it is added
  // up anew, but from March's stored sums: 10 + 10. Reading March's lines again would give 99 +
  // 10.
  expect((await analysisOf(april ? [april] : [])).totals.sales).toBe(20);
  // An import with this status no longer belongs to the firm's periods, so only April's 10 is
  // left.
  await db.run("UPDATE imports SET status = 'error' WHERE id = ?", [importId]);
  expect((await computeProductAnalysis(userId, cui)).totals.sales).toBe(10);
});

test('what is kept of many months says the same as their invoices, whichever come and go', async () => {
  const months = Array.from({ length: 12 }, (_, index) => `2026-${String(index + 1).padStart(2, '0')}`);
  /** Some products in some months, with several lines, returns, odd prices and late invoices among them. */
  const monthOf = (month: string, more = 0) => {
    const number = Number(month.slice(5)) + more;
    const lines = (count: number): Line[] =>
      Array.from({ length: count }, (__, line) => [
        `Șurubul ${(number * line) % 11}`,
        line % 5 === 4 ? -1 : 1 + line,
        10.35 * (1 + ((line + number) % 4)),
        line % 3 === 0 ? { tax_code: '310310', tax_amount: 1.11 } : {},
      ]);
    // Beta's invoice is dated in the month before, so one month's figures come from two imports.
    // January has none before it and keeps its own.
    const late = `2026-${String(Math.max(1, number - 1)).padStart(2, '0')}-28 Beta`;
    return books(month, { Alfa: lines(9), [late]: lines(4) }, { Gama: lines(7), Delta: lines(3) });
  };
  const queries = [{}, { from: '2026-03', to: '2026-09' }, { cont: '707', q: 'șurubul 1' }, { cont: '704' }];
  const analyses = async () => {
    const all = [];
    for (const query of queries) all.push(await computeProductAnalysis(userId, cui, query));
    return all;
  };
  // Tells whether sums of the firm as a whole are stored with one of this user's imports.
  const isMerged = async () =>
    (await db.get('SELECT import_id FROM produse_firma JOIN imports ON id = import_id WHERE user_id = ?', [
      userId,
    ])) !== null;
  const ids = new Map<string, number>();
  const upload = async (month: string, more?: number) =>
    ids.set(month, (await importFixture(db, monthOf(month, more), { userId })).importId);
  // Takes the answers that rest on stored pieces, then empties all three tables and moves the
  // clock on, so that the second round has to start from the invoice lines. Both must agree for
  // each query. Returns the analysis without filters.
  const expectTheSameAnew = async () => {
    const kept = await analyses();
    for (const table of ['produse_facturate', 'produse_firma', 'analize_produse']) {
      await db.run(`DELETE FROM ${table}`);
    }
    // What was at hand is not any more.
    vi.setSystemTime(Date.now() + 6 * 60_000);
    expect(await analyses()).toEqual(kept);
    return kept[0];
  };

  for (const month of months.slice(0, 10)) await upload(month);
  const first = await expectTheSameAnew();
  expect(first?.months).toEqual(months.slice(0, 10));
  expect(await isMerged()).toBe(true);
  const called = async (q: string) =>
    (await computeProductAnalysis(userId, cui, { q })).topSales.map(({ name }) => name).sort();
  // The search finds parts of a name, so 1 also finds 10. The names are sorted because the lists
  // come by amount.
  expect(await called('ȘURUBUL 1')).toEqual(['Șurubul 1', 'Șurubul 10']);
  expect(await called('BUL 10')).toEqual(['Șurubul 10']);
  // Somebody with fewer months has them one by one.
  const other = await createUser(db);
  // Eight files are needed for figures up to July, as August's holds Beta's invoice of 28 July.
  // Later files add nothing before August, so both users must get the same, except for the number
  // of imports, which ignores the filter.
  for (const month of months.slice(0, 8)) await importFixture(db, monthOf(month), { userId: other });
  const few = await computeProductAnalysis(other, cui, { to: '2026-07' });
  expect(await computeProductAnalysis(userId, cui, { to: '2026-07' })).toEqual({ ...few, imports: 10 });

  // A new month, an early one sent again, and one that is deleted.
  await upload('2026-11');
  expect((await expectTheSameAnew())?.months).toHaveLength(11);
  await analyses();
  // Replaces February with the figures of number 5, whose late invoice falls in April: a change in
  // an early import that reaches another month too.
  await upload('2026-02', 3);
  const replaced = await expectTheSameAnew();
  expect(replaced?.totals).not.toEqual(first?.totals);
  expect(await isMerged()).toBe(true);
  await deleteImport(ids.get('2026-04') ?? 0);
  // Deleting an import takes the merged sums with it, as they contain its figures.
  expect(await isMerged()).toBe(false);
  expect((await expectTheSameAnew())?.imports).toBe(10);
});

describe('of what stands out it tells', () => {
  const none = {
    subCost: [],
    tvaInconsistent: [],
    dispersie: [],
    concentrare: [],
    retururi: [],
    preturiPreferentiale: [],
  };
  const reduced = { tax_code: '310310' };
  // Each case lists only the alerts it should raise. In the one on prices, the third line says 2
  // but has an amount of 10 for one piece, so its price is 10 and the factor 16 / 10 = 1.6. In the
  // one a fifth off, 5500 for 550 pieces averages 10, and Beta's 12 lies 20 percent above.
  test.each<[string, AuditFile, object]>([
    [
      'a sale below cost',
      books('2025-03', { Alfa: [['Ceai', 100, 9]] }, { Beta: [['Ceai', 10, 10]] }),
      { subCost: [{ name: 'Ceai', avgSell: 9, avgBuy: 10, salesAmount: 900 }] },
    ],
    [
      'two rates of VAT on one product, but none for what goes abroad',
      books('2025-03', {
        Alfa: [
          ...([
            ['Ceai', 100, 10],
            ['Ceai', 100, 10, reduced],
            ['Miere', 50, 20],
          ] satisfies Line[]),
          ['Miere', 50, 20, { tax_code: '310301' }],
        ],
      }),
      { tvaInconsistent: [{ name: 'Ceai', taxCodes: ['310309', '310310'], amount: 2000, side: 'vânzări' }] },
    ],
    [
      'prices far apart, in lei whatever the invoice says',
      books('2025-03', {
        Alfa: [
          ['Ceai', 50, 10],
          ['Ceai', 20, 16],
          ['Ceai', 1, 2, { amount: 10 }],
        ],
      }),
      { dispersie: [{ name: 'Ceai', pmin: 10, pmax: 16, factor: 1.6, amount: 830 }] },
    ],
    [
      'one client who takes nearly all, and his price',
      books('2025-03', { Alfa: [['Ceai', 500, 10]], Beta: [['Ceai', 50, 14]] }),
      {
        concentrare: [{ name: 'Ceai', partner: 'Alfa', amount: 5700 }],
        preturiPreferentiale: [{ name: 'Ceai', partner: 'Beta', clientPrice: 14, amount: 700 }],
      },
    ],
    [
      'a price that is a fifth off to the ban',
      books('2025-03', { Alfa: [['Ceai', 500, 9.8]], Beta: [['Ceai', 50, 12]] }),
      {
        concentrare: [{ name: 'Ceai', partner: 'Alfa', amount: 5500 }],
        preturiPreferentiale: [{ name: 'Ceai', partner: 'Beta', clientPrice: 12, devPct: 20, amount: 600 }],
      },
    ],
    [
      'goods that come back',
      books('2025-03', {
        Alfa: [...Array.from({ length: 5 }, (): Line => ['Ceai', 20, 10]), ['Ceai', -1, 10]],
      }),
      { retururi: [{ name: 'Ceai', negLines: 1, lines: 6, amount: 990 }] },
    ],
    [
      'nothing of small products',
      books('2025-03', {
        Alfa: [
          ['Ceai', 1, 1],
          ['Ceai', 1, 400, reduced],
        ],
      }),
      {},
    ],
  ])('%s', async (_, file, alerts) => {
    // Arrays have to match in length, so the empty lists filled in here also demand that no other
    // alert is raised.
    expect((await analysisOf([file])).alerts).toMatchObject({ ...none, ...alerts });
  });

  test('cheaper suppliers, lost clients, and products that hang on one supplier', async () => {
    // Beta buys in the first two months only, which makes it the lost client, and Raft has a
    // single supplier and no sales.
    const months = ['2025-03', '2025-04', '2025-05', '2025-06'].map((month, index) =>
      books(
        month,
        { Alfa: [['Ceai', 100, 10]], ...(index < 2 && { Beta: [['Ceai', 60, 10]] }) },
        { Gama: [['Ceai', 100, 6]], Delta: [['Ceai', 100, 5]], Omega: [['Raft', 1, 2000]] },
      ),
    );
    const { oportunitati, marja } = await analysisOf(months);
    // Over four months 400 pieces cost 6 and 400 cost 5, together 4400 or 5.5 each; all 800 at
    // Delta's price would be 4000, which saves 400.
    expect(oportunitati).toEqual({
      economii: [
        { name: 'Ceai', saving: 400, minSupplier: 'Delta', minPrice: 5, avgPaid: 5.5, amount: 4400 },
      ],
      totalEconomii: 400,
      singleSourcing: [{ name: 'Raft', supplier: 'Omega', amount: 8000 }],
      clientiPierduti: [
        { name: 'Ceai', partner: 'Beta', lastLuna: '2025-04', monthsActive: 2, amount: 1200 },
      ],
    });
    expect(marja).toMatchObject([{ name: 'Ceai', avgBuy: 5.5, avgSell: 10, salesAmount: 5200 }]);
    // From April on Beta has bought in one month only, and that does not make a lost client.
    const short = await computeProductAnalysis(userId, cui, { from: '2025-04' });
    expect(short.oportunitati.clientiPierduti).toEqual([]);
  });
});

test.each(['trading', 'services'] as const)('nothing is said against the sound books of %s', async (firm) => {
  const files = soundMonths.map((month) => soundFile(firm, month));
  for (const file of files) await importFixture(db, file, { userId });
  const { alerts, totals } = await computeProductAnalysis(userId, files[0]?.header.cui ?? '');
  expect(Object.values(alerts).flat()).toEqual([]);
  // Without any sales the missing alerts would prove nothing.
  expect(totals.sales).toBeGreaterThan(0);
});
