/*
 * Checks over HTTP what the import routes show, refuse, recount and delete, against a test server
 * and its database. One import, built in the first hook, is shared by most tests, and they change
 * it as they go: a payment without lines, extra sales lines, replaced check results and a removed
 * source file stay behind for those that follow. Order therefore matters, and the last test
 * deletes that import. Cases that need other books store imports of their own, mostly for the same
 * owner so that his token opens them.
 */
import { existsSync, rmSync } from 'node:fs';
import { beforeAll, describe, expect, it } from 'vitest';
import type {
  AccountLedger,
  CompactResultsPage,
  DayDetails,
  ImportSummary,
  InvoiceLine,
  InvoicesPage,
  JournalPage,
  PaymentDetails,
  PaymentRow,
  PaymentsPage,
  ResultsPage,
  SupplierRow,
  SwitcherCompany,
  TaxBreakdown,
  TransactionLine,
  TrialBalanceAccount,
} from '../../../contract/importViews.ts';
import { importUnderWay } from '../../../contract/imports.ts';
import type { ResultStatus } from '../../../contract/results.ts';
import { auditFile, credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { analysisPlaces, importPlaces } from '../../base/work/places.ts';
import { asCaller } from '../../base/work/caller.ts';
import { generateToken } from '../../base/tokens.ts';
import { countAgain, idsOfCounts } from '../../services/corelatii/resultCounts.ts';

const db = getDatabase();
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
/** The March books of a company whose file repeats its keys, as real files do. */
let owner: string;
/**
 * Kept so that later tests can store further imports for the same user.
 */
let ownerId: number;
let importId: number;
/**
 * Where the source file lies, for the test that takes it away.
 */
let filePath: string;

beforeAll(async () => {
  ({ ask } = await startTestServer());
  const file = auditFile({ company_name: 'Exemplu & Fiii SRL' });
  // Gives Papetărie SRL a second record, on account 409 and with a blank name. The tests of
  // balances and of partners count on it: an account without turnover, and a partner listed
  // without a name.
  Object.assign(file.supplier('Papetărie SRL', { account_id: '409' }), { name: '' });
  file.supplier('Hârtie & Co', {});
  // Two suppliers each send an invoice numbered '1' on the same day. Their amounts, 10 and 200,
  // tell them apart further down.
  for (const supplier of ['Papetărie SRL', 'Hârtie & Co']) {
    const amount = supplier === 'Papetărie SRL' ? 10 : 200;
    file.purchase({
      supplier,
      invoice_no: '1',
      invoice_date: '2025-03-15',
      lines: [{ account_id: '604', amount, description: 'Plicuri' }],
    });
  }
  // The same id in two journals, and twelve lines in one transaction.
  const repeated = { transaction_id: 'NC-7', transaction_date: '2025-03-15T10:30:00' };
  // The first line has no description of its own, so the ledger and the search must fall back on
  // 'Ridicare', that of the transaction.
  file.post([debit('5311', 50, { description: '' }), credit('5121', 50)], {
    ...repeated,
    description: 'Ridicare',
  });
  // Six debits of 5 on 5328 and six credits of 5 on 5311, so the transaction balances at 30. With
  // the withdrawal above, 5311 has 7 lines, 50 in debit and 30 in credit.
  file.post(
    Array.from({ length: 12 }, (_, i) => (i % 2 ? credit('5311', 5) : debit('5328', 5))),
    { ...repeated, journal_id: 'BANCA', transaction_date: '2025-03-16' },
  );
  ({ importId, userId: ownerId, filePath } = await importFixture(db, file));
  // The token is made directly, without signing in.
  owner = generateToken({ id: ownerId, email: 'ana@exemplu.ro', role: 'user' });
  // The chart lists an account twice.
  await db.run("INSERT INTO conturi (import_id, account_id, closing_debit_balance) VALUES (?, '5121', 1)", [
    importId,
  ]);
});

/**
 * Reads a path of the shared import as its owner. The status is checked here, so a refusal fails
 * the test before the body is used.
 */
async function read<T>(path: string): Promise<T> {
  const { status, body } = await ask('GET', `/api/imports/${importId}${path}`, { token: owner });
  expect(status).toBe(200);
  return body as T;
}

describe('an import', () => {
  it('shows itself only to its owner', async () => {
    // A user who exists but owns nothing here, so the refusals come from ownership and not from a
    // bad token.
    const stranger = generateToken({ id: await createUser(db), email: 'x@exemplu.ro', role: 'user' });
    const routes = [
      '', '/verificari', '/tax-breakdown', '/payment-details/1', '/transactions-by-date/2025-03-15', '/conturi',
      '/jurnal', '/jurnal/1/lines', '/jurnal-lines', '/facturi', '/facturi/1/lines', '/plati', '/plati/plati',
      '/plata/1', '/furnizori', '/clienti', '/fisa-cont/401', '/summary',
    ]; // prettier-ignore
    for (const route of routes) {
      const reply = await ask('GET', `/api/imports/${importId}${route}`, { token: stranger });
      // The same answer as for an import that does not exist, so the reply does not give away
      // which ids are taken. The route is passed along to be named on failure.
      expect(reply, route).toEqual({ status: 404, body: { error: 'Import negăsit' } });
    }
    for (const [method, path] of [
      ['DELETE', ''],
      ['POST', '/reverify'],
    ] as const) {
      expect((await ask(method, `/api/imports/${importId}${path}`, { token: stranger })).status).toBe(404);
    }
    // One id without leading digits, one far too large, and one in proper form that no import has.
    for (const id of ['x1', '99999999999999999999', `${importId}999`]) {
      expect((await ask('GET', `/api/imports/${id}`, { token: owner })).status).toBe(404);
    }
    // Digits followed by letters count as the number they begin with, so this opens the shared
    // import.
    const loose = await ask('GET', `/api/imports/${importId}abc`, { token: owner });
    expect(loose.body).toMatchObject({
      id: importId,
      company_name: 'Exemplu & Fiii SRL',
      status: 'imported',
    });
  });

  it('sums its balances and its journal', async () => {
    const summary = await read<ImportSummary>('/summary');
    // The expected totals are summed straight from the lines, so the route is held against the
    // data and not against its own stored figures.
    const journal = await db.get<ImportSummary['journalTotals']>(
      `SELECT SUM(debit_amount) AS total_debit, SUM(credit_amount) AS total_credit
       FROM transaction_lines WHERE import_id = ?`,
      [importId],
    );
    expect(summary.journalTotals.total_debit).toBeCloseTo(journal?.total_debit ?? 0);
    expect(summary.journalTotals.total_credit).toBeCloseTo(journal?.total_credit ?? 0);
    expect(summary.balanceTotals).toMatchObject({ total_si_debit: 22_380, total_si_credit: 22_380 });
    // The fixture stores no check results, so there are no categories to sum yet.
    expect(summary.categories).toEqual([]);
    expect(summary.import.id).toBe(importId);
  });

  it('leaves out of its sums what is posted on one side alone', async () => {
    const file = auditFile();
    // Account 8033 opens at 70, is debited 30 and closes at 100, with no credit anywhere. Were it
    // counted, the debit side would exceed the credit side by 70, 30 and 100 in the three
    // comparisons below.
    file.account('8033', { opening_debit_balance: 70, closing_debit_balance: 100 });
    file.post([debit('8033', 30)]);
    const { importId: id, userId } = await importFixture(db, file);
    const token = generateToken({ id: userId, email: 'z@exemplu.ro', role: 'user' });
    const { body } = await ask('GET', `/api/imports/${id}/summary`, { token });
    const { balanceTotals, journalTotals } = body as ImportSummary;
    expect(balanceTotals.total_si_debit).toBeCloseTo(balanceTotals.total_si_credit);
    expect(balanceTotals.total_sf_debit).toBeCloseTo(balanceTotals.total_sf_credit);
    expect(journalTotals.total_debit).toBeCloseTo(journalTotals.total_credit);
  });
});

describe('the ledgers', () => {
  it('give each account its turnover once, and hide those without any on request', async () => {
    // The value 1 does not switch the filter on; 'true' does. This call therefore gives the full
    // list to measure the filtered one against.
    const all = await read<TrialBalanceAccount[]>('/conturi?withBalance=1');
    const codes = all.map((account) => account.account_id);
    expect(codes).toEqual([...codes].sort());
    // The chart has 5121 twice, and the turnover must stand on one row alone or sums would double
    // it. The credit of 1240 is the payment of 1190 and the withdrawal of 50.
    expect(all.filter((account) => account.account_id === '5121')).toMatchObject([
      { rulaj_debit: 2380, rulaj_credit: 1240 },
      { rulaj_debit: 0, rulaj_credit: 0 },
    ]);
    const unused = all.filter(({ account_id }) => account_id === '409');
    expect(unused).toHaveLength(1);

    const inUse = await read<TrialBalanceAccount[]>('/conturi?withBalance=true');
    // Exactly one row goes, that of 409. The second row of 5121 has no turnover either, but it has
    // a closing balance of 1 and stays.
    expect(inUse).toHaveLength(all.length - 1);
    // A closing balance of 0 is not enough to hide an account.
    expect(inUse).toContainEqual(expect.objectContaining({ account_id: '704', closing_credit_balance: 0 }));
  });

  it('list the lines of an account by date, each with its own transaction', async () => {
    const ledger = await read<AccountLedger>('/fisa-cont/5311');
    const { account, lines } = ledger;
    expect(account).toMatchObject({ account_id: '5311' });
    expect(lines).toHaveLength(7);
    expect(lines[0]).toMatchObject({
      transaction_date: '2025-03-15T10:30:00',
      description: 'Ridicare',
      debit_amount: 50,
    });
    // The hour in the first date does not disturb the order: the 15th still stands before the
    // 16th.
    expect(lines.slice(1).every((line) => line.transaction_date === '2025-03-16')).toBe(true);
    // Total and turnover are those of the whole account, whatever the limit cuts off.
    expect(await read('/fisa-cont/5311?limit=2')).toEqual({ ...ledger, lines: lines.slice(0, 2) });
    // What stands before a page tells the balance with which it begins.
    expect(await read('/fisa-cont/5311?limit=3&page=2')).toEqual({
      ...ledger,
      before: 40,
      lines: lines.slice(3, 6),
    });
    expect(ledger).toMatchObject({ total: 7, turnover: { debit: 50, credit: 30 }, before: 0 });
    // An account that is not in the books answers with an empty ledger, not with an error.
    expect(await read('/fisa-cont/999')).toEqual({
      account: null,
      total: 0,
      turnover: { debit: 0, credit: 0 },
      before: 0,
      lines: [],
    });
  });

  it('list the transactions with the names of their journals', async () => {
    const transactions = await read<Record<string, unknown>[]>('/jurnal');
    expect(transactions).toHaveLength(13);
    expect(transactions[0]).toMatchObject({
      transaction_date: '2025-03-05',
      journal_description: 'Jurnal de cumpărări',
    });
    // Asked by transaction id alone, the route gives the lines of both journals, twelve and then
    // two.
    const lines = await read<TransactionLine[]>(`/jurnal/${encodeURIComponent('NC-7')}/lines`);
    expect(lines.map((line) => line.record_id).join()).toBe('1,2,3,4,5,6,7,8,9,10,11,12,1,2');
    expect(lines[0]?.transaction_date).toMatch(/^2025-03-/);
    const [last] = lines.slice(-1);
    // The row id of one transaction narrows the answer to its own two lines.
    expect(await read(`/jurnal/NC-7/lines?id=${last?.tranzactie_id}`)).toEqual(lines.slice(-2));
  });
});

describe('the journal by pages', () => {
  it('holds every line once, by date, whatever the limit', async () => {
    const whole = await read<JournalPage>('/jurnal-lines');
    expect(whole).toMatchObject({ total: 44, page: 1, limit: 100, totalPages: 1 });
    // As many distinct ids as rows, so no line is repeated.
    expect(new Set(whole.rows.map(({ id }) => id)).size).toBe(44);
    const dates = whole.rows.map((line) => line.transaction_date);
    expect(dates).toEqual([...dates].sort());
    expect(whole.rows.at(-1)).toMatchObject({ description: 'Închidere TVA', account_id: '4423' });

    // What is asked against what is given: limits are held between 50 and 500, while 0 and text
    // count as not given and yield 100. Page 0 becomes page 1.
    const limits = { 10: 50, 1000: 500, 0: 100, '-3': 50, x: 100 };
    for (const [asked, given] of Object.entries(limits)) {
      expect(await read(`/jurnal-lines?limit=${asked}&page=0`)).toMatchObject({ limit: given, page: 1 });
    }
    // Past the end the rows are empty, but the total still tells how many there are.
    expect(await read('/jurnal-lines?page=2')).toMatchObject({ rows: [], total: 44, page: 2 });
  });

  it('cuts a long transaction where the page ends', async () => {
    const long = auditFile();
    // These 120 lines and the 24 of the plain books make 144, so pages of 50 must cut through the
    // long transaction.
    long.post(Array.from({ length: 120 }, (_, i) => (i % 2 ? credit('5311', 5) : debit('5328', 5))));
    const { importId: id } = await importFixture(db, long, { userId: ownerId });
    const pages = [];
    for (const page of [1, 2, 3]) {
      const { body } = await ask('GET', `/api/imports/${id}/jurnal-lines?limit=50&page=${page}`, {
        token: owner,
      });
      pages.push(...(body as JournalPage).rows);
    }
    // The order is spelled out down to the line id. Without that last key, lines of one
    // transaction could change places between two requests, and a page might repeat or lose some.
    const expected = await db.all<{ id: number }>(
      `SELECT line.id FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.import_id = ? ORDER BY entry.transaction_date, entry.transaction_id, line.id`,
      [id],
    );
    expect(expected).toHaveLength(144);
    // Compared in order and not as a set, so a line that is lost, doubled or moved at the end of a
    // page shows up.
    expect(pages.map((line) => ({ id: line.id }))).toEqual(expected);
  });

  it('finds lines by their own description, account, transaction or document', async () => {
    // Also makes sure that the matches fit on one page, so the total and the rows can be held
    // against each other.
    const count = async (search: string) => {
      const page = await read<JournalPage>(`/jurnal-lines?search=${encodeURIComponent(search)}`);
      expect(page.rows).toHaveLength(page.total);
      return page.total;
    };
    expect(await count('5328')).toBe(6);
    // All lines of both transactions, 2 and 12, whatever the case of the letters.
    expect(await count('nc-7')).toBe(14);
    // One line and not two: the other line of that transaction does not answer to 'Ridicare'.
    expect(await count('ridicare')).toBe(1);
    // Case and diacritics make no difference, and the next check rules out that both are merely 0.
    expect(await count('inchidere')).toBe(await count('ÎNCHIDERE'));
    expect(await count('inchidere')).toBeGreaterThan(0);
    // A star is searched for as a sign and does not stand for anything.
    expect(await count('*')).toBe(0);
    expect(await count('nimic de acest fel')).toBe(0);
  });

  it('serves imports stored before their totals were kept', async () => {
    const before = await read<JournalPage>('/jurnal-lines');
    // Clears the stored totals and order for all imports, the shared one among them. Later tests
    // therefore also read books in this state.
    await db.exec('DELETE FROM rulaje; DELETE FROM journal_order; UPDATE imports SET journal_totals = NULL');
    expect(await read('/jurnal-lines')).toEqual(before);
  });
});

it('looks through a whole import in a place among the analyses, and shows a page without one', async () => {
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  // Four holders, each under a caller id of its own, keep their places among the analyses until
  // release is called. The ids are negative so that they do not meet those of real users.
  const holders = [1, 2, 3, 4].map((caller) => asCaller(-caller, () => analysisPlaces.use(() => released)));
  let found = 0;
  // Started but not awaited, as they cannot end before the release. Counting in finally also
  // notices a search that fails early.
  const searches = ['/jurnal-lines', '/facturi'].map((path) =>
    read(`${path}?search=altceva`).finally(() => (found += 1)),
  );
  // Plain pages must come back while the places are still held; if they needed one, this would
  // wait without end.
  for (const path of ['/jurnal-lines', '/facturi']) await read(path);
  expect(found).toBe(0);
  release();
  // The holders are awaited too, so the places are free again for the tests that follow.
  await Promise.all([...searches, ...holders]);
});

it('answers a page far beyond the last one with none', async () => {
  // The page is 2 to the power of 53 less 1, the largest safe integer. Multiplied by the limit it
  // leaves the range of exact integers, and the answer must still be an empty page with status
  // 200.
  for (const list of ['jurnal-lines', 'facturi', 'verificari']) {
    const { data, rows } = await read<{ data?: []; rows?: [] }>(`/${list}?page=9007199254740991&limit=20000`);
    expect(data ?? rows, list).toEqual([]);
  }
});

it('says why a long list cannot be read', async () => {
  // The database's own text names tables.
  for (const [list, table] of Object.entries({ jurnal: 'journals', plati: 'payments' })) {
    // With the table renamed away, the query fails in earnest and the reply must be the general
    // text.
    await db.exec(`ALTER TABLE ${table} RENAME TO away`);
    // The name is put back in finally, so the table returns even if the request itself rejects;
    // later tests need it.
    const reply = await ask('GET', `/api/imports/${importId}/${list}`, { token: owner }).finally(() =>
      db.exec(`ALTER TABLE away RENAME TO ${table}`),
    );
    expect(reply).toEqual({ status: 500, body: { error: 'Eroare internă' } });
  }
});

describe('the documents', () => {
  it('keep invoices of the same number apart', async () => {
    const page = await read<InvoicesPage>('/facturi?limit=500');
    // A limit of 500 is cut to 200 here, a lower ceiling than that of the journal.
    expect(page).toMatchObject({ total: 4, limit: 200, totalPages: 1 });
    const twins = page.data.filter((invoice) => invoice.invoice_no === '1');
    expect(twins).toMatchObject([
      { partner_name: 'Papetărie SRL', total_amount: 10, total_tax: 1.9 },
      { partner_name: 'Hârtie & Co', total_amount: 200, total_tax: 38 },
    ]);

    // A number alone fetches the lines of both invoices, an id picks one of them, and asking among
    // the sales finds neither.
    const linesOf = (query: string) => read<InvoiceLine[]>(`/facturi/1/lines${query}`);
    expect(await linesOf('')).toHaveLength(2);
    expect(await linesOf(`?id=${twins[1]?.id}`)).toMatchObject([{ amount: 200, description: 'Plicuri' }]);
    expect(await linesOf('?tip=sales')).toEqual([]);
  });

  it('find invoices by number or partner', async () => {
    const numbers = async (query: string) =>
      (await read<InvoicesPage>(`/facturi?${query}`)).data.map((invoice) => invoice.invoice_no);
    expect(await numbers(`search=${encodeURIComponent('hârtie & c')}`)).toEqual(['1']);
    expect(await numbers('search=HARTIE')).toEqual(['1']);
    expect(await numbers('search=f-10')).toEqual(['F-1001', 'F-1004']);
    // Unlike search, invoice_no must match in full: 1 finds the two twins and not F-1001, which
    // merely contains it.
    expect(await numbers('invoice_no=1')).toEqual(['1', '1']);
    // A search of blanks counts as none, so this is simply the second invoice of the whole list. A
    // limit of 1 is accepted here.
    expect(await numbers('search=%20%20&limit=1&page=2')).toEqual(['F-1004']);
    expect(await numbers('tip=sales&search=atelier')).toEqual(['EX-1007']);
  });

  it('find names with quotes and other signs of XML, however the file writes them', async () => {
    const file = emptyBooks();
    // One name in two writings: the first leaves quotes and the closing bracket as they are, the
    // second writes them as XML references. Both must read as the same text.
    const [plain, referenced] = [
      `O'Neil "ALFA" &lt;SRL> &amp; Co`,
      'O&apos;Neil &quot;ALFA&quot; &lt;SRL&gt; &amp; Co',
    ];
    file.purchase({
      supplier: 'Papetărie SRL',
      invoice_no: 'A&B 7',
      lines: [{ account_id: '604', amount: 10 }],
    });
    const { importId: other } = await importFixture(db, file, { userId: ownerId });
    for (const name of [plain, referenced]) {
      // Set directly in the table, so the name stands exactly in the writing under test, whatever
      // an import would make of it.
      await db.run('UPDATE suppliers SET name = ? WHERE import_id = ?', [name, other]);
      // The first text meets the supplier's name, the other two the invoice number 'A&B 7', one
      // typed plainly and one with the reference. The single invoice must turn up in all cases.
      for (const search of [`o'neil "alfa" <srl> & co`, 'a&b', 'a&amp;b']) {
        const path = `/api/imports/${other}/facturi?search=${encodeURIComponent(search)}`;
        expect((await ask('GET', path, { token: owner })).body, `${search} in ${name}`).toMatchObject({
          total: 1,
        });
      }
    }
  });

  it('list payments with the partner of their lines', async () => {
    // A payment without lines has no amount, direction or partner to draw from. It stays in the
    // shared import, and the test of separate lists counts on it.
    await db.run(
      "INSERT INTO payments (import_id, payment_ref_no, transaction_date) VALUES (?, 'gol', '2025-03-30')",
      [importId],
    );
    // Its date of 30 March puts the added payment last.
    const [paid, received, empty] = await read<PaymentRow[]>('/plati');
    expect(paid).toMatchObject({
      total_amount: 1190,
      dc_indicator: 'C',
      supplier_name: 'Papetărie SRL',
      cust_id: null,
    });
    expect(received).toMatchObject({
      total_amount: 2380,
      dc_indicator: 'D',
      customer_name: 'Atelier Nord SRL',
      sup_id: null,
    });
    expect(empty).toMatchObject({
      total_amount: 0,
      dc_indicator: null,
      supplier_name: null,
      customer_name: null,
    });
  });

  it('hand out payments and receipts page by page, and tell where one stands', async () => {
    const file = emptyBooks();
    // The days are out of order, all payments bear the number '1', and the amount equals the day,
    // so an amount tells which payment came where.
    for (const day of [28, 3, 14, 9]) {
      const paid = { payment_ref_no: '1', transaction_date: `2025-03-${String(day).padStart(2, '0')}` };
      file.pay({ supplier: 'Papetărie SRL', amount: day, ...paid });
    }
    const { importId: other } = await importFixture(db, file, { userId: ownerId });
    const of = async <T>(path: string) =>
      (await ask('GET', `/api/imports/${other}/${path}`, { token: owner })).body as T;
    const page = await of<PaymentsPage>('plati/plati?limit=3&page=2');
    // Sorted by date the amounts run 3, 9, 14, 28; with three to a page, 28 is alone on the
    // second.
    expect(page).toMatchObject({ total: 4, totalPages: 2, data: [{ total_amount: 28 }] });
    const [last] = page.data;
    // The page depends on the limit, so the caller has to send the same one that he lists with.
    expect(await of(`plata/${last?.id}?limit=3`)).toEqual({ id: last?.id, kind: 'plati', page: 2 });
    // Programs number the payments of every day anew.
    const [first] = (await of<PaymentsPage>('plati/plati')).data;
    expect(first?.total_amount).toBe(3);
    // Here 1 is the number written in the file, borne by all four payments, and the earliest of
    // them answers.
    expect(await of('plata/1?limit=3')).toEqual({ id: first?.id, kind: 'plati', page: 1 });
    // A payment that is not found gives null with no error.
    expect(await of('plata/alta')).toBeNull();

    expect(await read('/plati/incasari')).toMatchObject({ total: 1, data: [{ total_amount: 2380 }] });
    // The general list has three payments by now; the one without lines appears neither here nor
    // among the receipts.
    const { total } = await read<PaymentsPage>('/plati/plati');
    expect(total, 'without lines it is neither').toBe(1);
  });

  it('set a bank statement that is written as one payment among receipts and payments', async () => {
    const file = emptyBooks();
    const [received] = [20, 10].map((amount) => file.receive({ customer: 'Atelier Nord SRL', amount }));
    const paid = ['Papetărie SRL', 'Hârtie SRL'].map((supplier) => file.pay({ supplier, amount: 4 }));
    // The lines of two payments of 4 are moved into the receipt of 20, which is then the only
    // payment left in the file.
    received!.lines.push(...paid.flatMap(({ lines }) => lines));
    file.payments = [received!];
    const { importId: other } = await importFixture(db, file, { userId: ownerId });
    const listed = async (kind: string) =>
      ((await ask('GET', `/api/imports/${other}/plati/${kind}`, { token: owner })).body as PaymentsPage).data;
    expect(await listed('incasari')).toMatchObject([
      { total_amount: 20, customer_name: 'Atelier Nord SRL', supplier_name: null },
    ]);
    // The outgoing lines are summed to 4 + 4 = 8. As they belong to two suppliers, a general text
    // takes the place of a single name.
    expect(await listed('plati')).toMatchObject([
      { total_amount: 8, customer_name: null, supplier_name: 'Mai mulți furnizori' },
    ]);
  });

  it('list partners by name, with every record of theirs', async () => {
    const suppliers = await read<SupplierRow[]>('/furnizori');
    // Papetărie SRL stands here with both records: the one on 409, whose blank name sorts first,
    // and the one on 401.
    expect(suppliers.map(({ name, account_id }) => `${name} ${account_id}`)).toEqual([
      ' 409',
      'Hârtie & Co 401',
      'Papetărie SRL 401',
      'Servicii Contabile SRL 401',
    ]);
    expect(await read('/clienti')).toMatchObject([
      { name: 'Atelier Nord SRL' },
      { name: 'Librăria Veche SRL' },
    ]);
  });

  it('set the payments of a supplier beside his journal lines on the same accounts', async () => {
    const code = (await read<SupplierRow[]>('/furnizori')).find(
      ({ name }) => name === 'Papetărie SRL',
    )?.supplier_id;
    const details = await read<PaymentDetails>(`/payment-details/${code}`);
    expect(details).toMatchObject({
      supplierName: 'Papetărie SRL',
      payments: [{ amount: 1190, transaction_date: '2025-03-20', payment_description: 'Plată furnizor' }],
    });
    // The invoice of 1190, the small one of 10 with 1.9 tax, and the payment that settles the
    // first. Nothing is posted on 409, the account of his other record.
    expect(
      details.gleLines.map(({ account_id, debit_amount, credit_amount }) => [
        account_id,
        debit_amount,
        credit_amount,
      ]),
    ).toEqual([
      ['401', 0, 1190],
      ['401', 0, 11.9],
      ['401', 1190, 0],
    ]);
    const file = auditFile();
    // With the payment lines naming the bank account instead, the journal lines on 401 must still
    // be found, so they cannot hang on the payments alone.
    for (const line of file.payments.flatMap(({ lines }) => lines)) line.account_id = '5121';
    const onBank = await importFixture(db, file, { userId: ownerId });
    const { body } = await ask('GET', `/api/imports/${onBank.importId}/payment-details/${code}`, {
      token: owner,
    });
    expect((body as PaymentDetails).gleLines.map(({ account_id }) => account_id)).toContain('401');
    // The slash comes through the path encoded. A code without a supplier serves as its own name,
    // and the answer is empty.
    expect(await read('/payment-details/a%2Fb')).toEqual({
      supplierId: 'a/b',
      supplierName: 'a/b',
      paid: 0,
      payments: [],
      gleLines: [],
    });
  });

  it('show everything booked on a day, also when the file adds the hour', async () => {
    const day = await read<DayDetails>('/transactions-by-date/2025-03-15');
    // Both invoices numbered '1' and the withdrawal, whose date carries an hour. Two of the 8
    // lines are the withdrawal's, the other 6 belong to the invoices.
    expect(day.transactions).toHaveLength(3);
    expect(day.lines).toHaveLength(8);
    expect(day.purchaseInvoices).toMatchObject([
      { supplier_name: 'Papetărie SRL', lines: [{ amount: 10 }] },
      { supplier_name: 'Hârtie & Co', lines: [{ amount: 200 }] },
    ]);
    expect(day.salesInvoices).toEqual([]);
    // A month alone must not match all its days, and a date in another form matches nothing; both
    // give empty lists and no error.
    for (const date of ['2025-03', '15.03.2025']) {
      expect(await read(`/transactions-by-date/${date}`)).toMatchObject({ transactions: [], lines: [] });
    }
  });

  it('show a day of tens of thousands of entries, and an invoice once though its id recurs', async () => {
    const file = emptyBooks();
    // The row numbers inserted below include 7, so the transaction id of this invoice occurs twice
    // on that day.
    const invoice = { invoice_date: '2025-03-15', transaction_id: '7' };
    file.purchase({ supplier: 'Papetărie SRL', lines: [{ account_id: '604', amount: 10 }], ...invoice });
    const { importId: busy } = await importFixture(db, file, { userId: ownerId });
    await db.bulkInsert(
      'tranzactii',
      ['import_id', 'transaction_id', 'transaction_date'],
      Array.from({ length: 66_000 }, (_, n) => [busy, String(n), '2025-03-15']),
    );
    // Whoever looks through the day for each of them is not done in time.
    await db.bulkInsert(
      'purchase_invoices',
      ['import_id', 'invoice_no', 'transaction_id'],
      Array.from({ length: 10_000 }, (_, n) => [busy, String(n), `other ${n}`]),
    );
    // The 10,000 invoices just added have transaction ids that no entry of the day bears, so they
    // must be passed over.
    const { body } = await ask('GET', `/api/imports/${busy}/transactions-by-date/2025-03-15`, {
      token: owner,
    });
    const { transactions, purchaseInvoices } = body as DayDetails;
    // The transaction of the invoice and the 66,000 inserted ones are all shown, while the invoice
    // is not doubled by the second transaction 7.
    expect([transactions.length, purchaseInvoices.length]).toEqual([66_001, 1]);
  });

  it('sum tax codes, reversals taken off', async () => {
    const { lastInsertRowid: invoice } = await db.run(
      "INSERT INTO sales_invoices (import_id, invoice_no) VALUES (?, 'S')",
      [importId],
    );
    const line = [importId, invoice];
    // Four cases in one go: a reversal of 100 with 19 tax, a code without a type, a type without a
    // code, and a line of zeros. The last two must not appear in the breakdown.
    await db.run(
      `INSERT INTO sales_invoice_lines (import_id, invoice_id, invoice_no, tax_type, tax_code, amount, tax_amount)
       VALUES (?, ?, 'S', '300', '310309', -100, -19), (?, ?, 'S', '', '999', 5, 0), (?, ?, 'S', '300', '', 5, 0),
         (?, ?, 'S', '300', '1', 0, 0)`,
      [...line, ...line, ...line, ...line],
    );
    // The lines were added behind the back of the stored sums, so those are cleared to have them
    // worked out again.
    await db.run('UPDATE imports SET document_sums = NULL', []);
    // The sales are 5000 less the reversed 100, with a tax of 950 less 19. The rate follows from
    // the amounts and not from the description: 324.9 on 1710 is 19, although the text says 21%.
    // Without tax it is null.
    expect(await read<TaxBreakdown>('/tax-breakdown')).toEqual({
      cumparari: [
        {
          taxType: '300',
          taxCode: '301104',
          descriere: 'Achiziții de bunuri și servicii taxabile, 21%',
          baza: 1710,
          tva: 324.9,
          cota: 19,
        },
      ],
      vanzari: [
        { taxType: null, taxCode: '999', descriere: null, baza: 5, tva: 0, cota: null },
        {
          taxType: '300',
          taxCode: '310309',
          descriere: 'Livrări de bunuri și servicii taxabile, 19%',
          baza: 4900,
          tva: 931,
          cota: 19,
        },
      ],
    });
  });
});

describe('check results', () => {
  // Categories and statuses are mixed on purpose, so that the order expected below cannot come
  // from the order of insertion.
  const rows: [string, ResultStatus][] = [
    ['TVA', 'ok'],
    ['Balanță', 'info'],
    ['TVA', 'eroare'],
    ['Balanță', 'eroare'],
    ['Jurnal', 'ok'],
    ['Jurnal', 'avertisment'],
  ];

  beforeAll(async () => {
    await db.run('DELETE FROM verificari WHERE import_id = ?', [importId]);
    // Only the first row names an account in its rule; the test of file parts finds it by that
    // text.
    await db.bulkInsert(
      'verificari',
      ['import_id', 'categorie', 'status', 'regula'],
      rows.map(([category, status], i) => [importId, category, status, i === 0 ? 'Cont 5121' : 'Regula']),
    );
    // The rows were written directly, so the stored counts no longer agree with them until they
    // are made anew.
    await countAgain(db, importId, await idsOfCounts(importId));
  });

  it('come errors first, with the counts that the filters show', async () => {
    const all = await read<ResultsPage>('/verificari');
    // Severity ranks before category: eroare, avertisment, info, ok, and the category decides
    // within each.
    expect(all.data.map(({ status, categorie }) => `${status} ${categorie}`)).toEqual([
      'eroare Balanță',
      'eroare TVA',
      'avertisment Jurnal',
      'info Balanță',
      'ok Jurnal',
      'ok TVA',
    ]);
    const counts = { total: 6, ok: 2, avertisment: 1, eroare: 2, info: 1 };
    expect(all).toMatchObject({ total: 6, page: 1, limit: 100, counts });
    expect(Object.entries(all.categoryCounts)).toEqual([
      ['Balanță', 2],
      ['Jurnal', 2],
      ['TVA', 2],
    ]);

    // No row is both info and TVA, yet the status counts still cover all six. The category counts
    // follow the chosen status but not the chosen category, which leaves the one info row of
    // Balanță.
    expect(await read('/verificari?status=info&categorie=TVA')).toEqual({
      data: [],
      total: 0,
      page: 1,
      limit: 100,
      counts,
      categoryCounts: { Balanță: 1 },
    });
    expect(await read('/verificari?limit=50000')).toMatchObject({ limit: 20_000 });
    // A limit of -3 becomes 1, so the second page of the two errors holds the one of TVA.
    const second = await read<ResultsPage>('/verificari?limit=-3&page=2&status=eroare');
    expect(second).toMatchObject({ data: [{ categorie: 'TVA' }], total: 2, limit: 1 });
  });

  it('tell on request only what differs from one to the next, the advice apart', async () => {
    const advice = '<div class="cv-tips"><ul><li>Verificați</li></ul></div>';
    // All rows get the same details, so from one row to the next these do not count as a
    // difference.
    await db.run('UPDATE verificari SET detalii = ? WHERE import_id = ?', [`Debit=1${advice}`, importId]);
    const { data: whole } = await read<ResultsPage>('/verificari');
    const { data } = await read<CompactResultsPage>('/verificari?compact=true');
    // The first row has none before it and comes whole, with the advice moved out of detalii into
    // a field of its own.
    expect(data[0]).toEqual({ ...whole[0], detalii: 'Debit=1', sfaturi: advice });
    // Status, rule, details and advice equal those of the row before and are left out. A reader
    // has to carry them over in order, and cannot take a row by itself.
    expect(data[1]).toEqual({ id: whole[1]?.id, categorie: 'TVA' });
    expect(data).toHaveLength(whole.length);
  });

  it('show the part of the file that they speak of, for as long as it is there and afterwards', async () => {
    const result = await db.get<{ id: number }>("SELECT id FROM verificari WHERE regula = 'Cont 5121'");
    const snippet = (token = owner) => ask('GET', `/api/verificari/${result?.id}/xml-snippet`, { token });
    const found = await snippet();
    // The part must be the complete element of account 5121, up to its closing tag, with or
    // without a namespace prefix.
    expect(found.body).toEqual({ snippet: expect.stringMatching(/AccountID>5121<[^]*<\/(\w+:)?Account>$/) });
    // From here on the source file is gone for the rest of the tests. The same part must still be
    // served, so it cannot depend on this path any longer.
    rmSync(filePath);
    expect(existsSync(filePath)).toBe(false);
    expect(await snippet()).toEqual(found);

    const stranger = generateToken({ id: await createUser(db), email: 'y@exemplu.ro', role: 'user' });
    expect(await snippet(stranger)).toEqual({ status: 404, body: { error: 'Import negăsit' } });
    const missing = await ask('GET', '/api/verificari/0/xml-snippet', { token: owner });
    expect(missing).toEqual({ status: 404, body: { error: 'Verificare negăsită' } });
    // A rule that points to no account has no part to show, which is null and not a refusal.
    const other = await db.get<{ id: number }>("SELECT id FROM verificari WHERE regula = 'Regula'");
    const none = await ask('GET', `/api/verificari/${other?.id}/xml-snippet`, { token: owner });
    expect(none.body).toEqual({ snippet: null });
  });

  it('are made anew on request, and all are counted, those of the e-invoices among them', async () => {
    const wantEInvoices = (wanted: number) =>
      db.run('UPDATE users SET efactura_verify_enabled = ? WHERE id = ?', [wanted, ownerId]);
    await wantEInvoices(1);
    let release = () => {};
    const held = new Promise<void>((resolve) => (release = resolve));
    // Two uploads hold the places for imports, and the new verification has to wait behind them.
    for (let place = 0; place < 2; place += 1) void importPlaces.use(() => held);
    const reply = ask('POST', `/api/imports/${importId}/reverify`, { token: owner });
    const soon = new Promise((resolve) => setTimeout(resolve, 500, 'waits for the uploads'));
    // The timer must win: a reply within half a second would mean that the run did not wait.
    expect(await Promise.race([reply, soon])).toBe('waits for the uploads');
    release();
    const { status, body } = await reply;
    expect(status).toBe(200);
    // Switched off again, so that the setting does not reach into later tests.
    await wantEInvoices(0);
    const stored = await read<ResultsPage>('/verificari');
    expect(stored.data).toContainEqual(expect.objectContaining({ cod_regula: 'EF-000' }));
    // The reply must agree with what is stored afterwards, the result EF-000 of the e-invoices
    // included.
    expect(body).toEqual({
      total: stored.counts.total,
      erori: stored.counts.eroare,
      avertismente: stored.counts.avertisment,
      ok: stored.counts.ok,
    });
    // The rows inserted by hand are gone, so a new run replaces the old results and does not add
    // to them.
    expect(stored.data).not.toContainEqual(expect.objectContaining({ regula: 'Regula' }));
    const { categories } = await read<ImportSummary>('/summary');
    // The categories of the summary are held against the same total, so both views must have been
    // brought up to date.
    expect(categories.reduce((sum, category) => sum + category.total, 0)).toBe(stored.counts.total);
  });
});

it('is not verified again before its file is stored whole', async () => {
  for (const status of ['processing', 'error']) {
    const { lastInsertRowid } = await db.run(
      "INSERT INTO imports (user_id, filename, data_import, status) VALUES (?, 'f.xml', '2025-04-01', ?)",
      [ownerId, status],
    );
    const { status: code } = await ask('POST', `/api/imports/${lastInsertRowid}/reverify`, { token: owner });
    expect(code).toBe(409);
  }
});

it('shows no part of a file that is still being read', async () => {
  const { importId: id } = await importFixture(db, auditFile(), { userId: ownerId });
  // Looks as an import does in the middle of a run, although all its rows are there; the refusal
  // must come from the state and not from missing data.
  await db.run("UPDATE imports SET status = 'processing', unfinished = 'run' WHERE id = ?", [id]);
  const paths = [
    ...['summary', 'verificari', 'conturi', 'fisa-cont/5121', 'jurnal', 'jurnal-lines', 'jurnal/1/lines'],
    ...[
      'transactions-by-date/2025-03-31',
      'tax-breakdown',
      'facturi',
      'facturi/1/lines',
      'plati',
      'furnizori',
    ],
    ...['clienti', 'furnizori-raport', 'clienti-raport', 'furnizori/1/detalii', 'payment-details/1'],
    ...['bilant', 'cash-flow', 'risk-score', 'ratiouri', 'heatmap'],
  ].map((path) => `/api/imports/${id}/${path}`);
  for (const path of [...paths, `/api/declaratii/comparisons/${id}`]) {
    const { status, body } = await ask('GET', path, { token: owner });
    // The path is compared along with the reply, so a failure tells which route let something
    // through.
    expect([path, status, body]).toEqual([path, 409, { error: importUnderWay }]);
  }
  // The import itself can still be read, and shows its status while the other routes refuse.
  expect((await ask('GET', `/api/imports/${id}`, { token: owner })).body).toMatchObject({
    status: 'processing',
  });
});

describe('the companies of a user', () => {
  it('stand once each, with their latest month', async () => {
    const userId = await createUser(db);
    const token = generateToken({ id: userId, email: 'z@exemplu.ro', role: 'user' });
    // Builds one stored import in the order of the columns named below: nine values, then the
    // month and year twice, as start and end of the period.
    const row = (
      cui: string | null,
      name: string,
      month: number,
      { status = 'verified', unfinished = null, comment = 'L' }: Record<string, string | null> = {},
    ) => [
      ...[userId, 'f.xml', '2025-04-01', cui, name, `luna ${month}`, status ?? '', unfinished, comment],
      ...[month, 2025, month, 2025],
    ];
    // Codes 1 and RO1 are one company, of which month 5 is the later. Rows without a code are left
    // out. Company 3 falls back to month 5, since month 6 failed and month 7 is unfinished;
    // company 4 has nothing but a failed import, and company 5 differs by its header comment, so
    // neither is listed.
    await db.bulkInsert(
      'imports',
      [
        ...['user_id', 'filename', 'data_import', 'cui', 'company_name', 'perioada', 'status', 'unfinished'],
        ...['header_comment', 'period_start', 'period_start_year', 'period_end', 'period_end_year'],
      ],
      [
        row('1', 'Zimbrul SRL', 5),
        row('2', 'Șoimul &amp; Fiii', 5),
        row('RO1', 'Zimbrul SRL', 4),
        row('', 'Fără cod', 5),
        row(null, 'Fără cod', 5),
        row('3', 'Tei SRL', 5),
        row('3', 'Tei SRL', 6, { status: 'error' }),
        row('3', 'Tei SRL', 7, { status: 'imported', unfinished: 'run' }),
        row('4', 'Ulmul SRL', 5, { status: 'error' }),
        row('5', 'Plopul SRL', 5, { comment: 'A' }),
      ],
    );
    const { body } = await ask('GET', '/api/imports/firme-switcher', { token });
    // Șoimul stands before Tei, so the initial sorts as an S; by bare character codes it would
    // come after Z. The reference in its name is read as a plain sign.
    expect(
      (body as SwitcherCompany[]).map(({ company_name, perioada }) => `${company_name}: ${perioada}`),
    ).toEqual(['Șoimul & Fiii: luna 5', 'Tei SRL: luna 5', 'Zimbrul SRL: luna 5']);
  });
});

it('deletes an import with all that belongs to it, and notes who did', async () => {
  const remove = () => ask('DELETE', `/api/imports/${importId}`, { token: owner });
  expect(await remove()).toEqual({ status: 200, body: { success: true } });
  // A second deletion finds nothing, and leaves no second note in the log below.
  expect(await remove()).toEqual({ status: 404, body: { error: 'Import negăsit' } });
  expect(await db.get('SELECT id FROM transaction_lines WHERE import_id = ?', [importId])).toBeNull();
  const noted = () => db.all("SELECT entity_id, details FROM audit_log WHERE action = 'delete_import'");
  // Polled because the note may be written after the reply. A single entry is expected, so the
  // refused attempt of the stranger at the start must not have been noted either.
  await expect
    .poll(noted)
    .toEqual([{ entity_id: importId, details: 'Exemplu & Fiii SRL (CUI: 12345674), 3/2025' }]);
});
