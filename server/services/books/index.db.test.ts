/*
 * Checks the figures that opened books give for a stored import: partner turnovers, invoice
 * totals, the chart of accounts, account prefixes, and turnover with and without closing entries.
 * A test builds a file in memory, imports it through the fixture and asks `openBooks` for figures
 * by import id. Several tests change stored rows between import and reading, to bring about states
 * that the import alone does not leave. They share one database, migrated before the first test,
 * so it is the import id that keeps their rows apart.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { round2 } from '../../utils/money.ts';
import { migrate } from '../../migrate/index.ts';
import { openBooks, prefixCondition, transactionKey, type Turnover } from './index.ts';

beforeAll(migrate);

const db = getDatabase();

/**
 * With `journal_totals` at NULL, the next question about turnover works the totals out again, as
 * for an import older than they are. Open books keep what they have read, so call this before
 * `openBooks`.
 */
const forgetTotals = (importId: number) =>
  db.run('UPDATE imports SET journal_totals = NULL WHERE id = ?', [importId]);

test('figures of an import', async () => {
  const file = emptyBooks();
  file.closesMonths = false;
  const supplier_id = file.supplier('Papetărie & Fiii SRL', { name: '' }).supplier_id;
  // These two rows repeat the supplier's id on other accounts. `names` must pass over the empty
  // name and stop before 'Alt nume', and the repeated rows must not multiply the turnover.
  file.suppliers.push({
    ...file.supplier('x'),
    supplier_id,
    name: 'Papetărie & Fiii SRL',
    account_id: '408',
  });
  file.suppliers.push({ ...file.supplier('x'), supplier_id, name: 'Alt nume', account_id: '409' });
  const post = (journal_id: string, transaction_date: string, amount: number, partner = supplier_id) =>
    file.post([debit('604', amount), credit('401', amount)], {
      transaction_id: '7',
      journal_id,
      transaction_date,
      supplier_id: partner,
    });
  // All four entries have transaction id 7. The later CUMP date is posted first, so 2025-03-08 has
  // to come from comparing dates, and the still earlier NOTE dates must not leak in.
  post('CUMP', '2025-03-09', 100);
  post('CUMP', '2025-03-08', 10);
  post('NOTE', '2025-03-02', 1);
  // Partner "0" means none: these 5000 stay out, and the supplier comes to 100 + 10 + 1 = 111.
  post('NOTE', '2025-03-03', 5000, '0');
  const { importId } = await importFixture(db, file);
  // The lines now lie in two slices.
  await db.run('UPDATE transaction_lines SET id = id + 25000 WHERE import_id = ? AND debit_amount < 50', [
    importId,
  ]);

  // The debit of 100 kept its id while those of 10 and 1 moved, so 111 on account 604 needs both
  // slices added up.
  const books = openBooks(importId);
  expect([...(await books.suppliers.turnovers())]).toEqual([
    [
      supplier_id,
      new Map([
        ['401', { debit: 0, credit: 111 }],
        ['604', { debit: 111, credit: 0 }],
      ]),
    ],
  ]);
  expect(await books.customers.turnovers()).toEqual(new Map());
  expect((await books.suppliers.names()).get(supplier_id)).toBe('Papetărie &amp; Fiii SRL');
  const dates = await books.datesByTransaction();
  expect(dates.get(transactionKey({ journal_id: 'CUMP', transaction_id: '7' }))).toBe('2025-03-08');
});

test('an invoice comes to what its own lines do, whoever else has its number', async () => {
  const { importId } = await importFixture(db, auditFile());
  const { lastInsertRowid: other } = await db.run(
    'INSERT INTO sales_invoices (import_id, invoice_no) SELECT import_id, invoice_no FROM sales_invoices WHERE import_id = ? LIMIT 1',
    [importId],
  );
  // The number written is 'x', so only `invoice_id` leads from a line to its invoice.
  const line = (invoiceId: number, id: number, amount: number, tax: number) =>
    db.run(
      `INSERT INTO sales_invoice_lines (id, import_id, invoice_no, invoice_id, amount, tax_amount)
       VALUES (?, ?, 'x', ?, ?, ?)`,
      [id, importId, invoiceId, amount, tax],
    );
  const last = await db.get<{ id: number }>('SELECT MAX(id) AS id FROM sales_invoice_lines');
  await line(other, (last?.id ?? 0) + 1, 100, 19);
  // Lies far from the first line by id, yet both must be summed: 100 - 30 = 70 and 19 - 5.7 =
  // 13.3, together 83.3. Neither line names an account, so nothing counts as an advance and
  // `supplied` equals the base.
  await line(other, (last?.id ?? 0) + 30_000, -30, -5.7);
  const totals = await openBooks(importId).sales.totals();
  expect(totals.get(other)).toEqual({ base: 70, vat: 13.3, owed: 83.3, supplied: 70 });
  const invoices = await db.all('SELECT id FROM sales_invoices WHERE import_id = ?', [importId]);
  expect(totals.size).toBe(invoices.length);
});

test('figures are read once for as long as the books are open, those of each import apart', async () => {
  const { importId } = await importFixture(db, auditFile());
  const other = await importFixture(db, emptyBooks());
  const books = openBooks(importId);
  const accounts = await books.chartOfAccounts();
  await db.run('DELETE FROM conturi WHERE import_id = ?', [importId]);
  // `toBe` asks for the very same array: these books answer from what they kept, though the rows
  // are gone. Books opened afterwards read the table again and find nothing.
  expect(await books.chartOfAccounts()).toBe(accounts);
  expect(await openBooks(importId).chartOfAccounts()).toEqual([]);
  expect(await openBooks(other.importId).chartOfAccounts()).not.toEqual(accounts);
});

test('prefixes are ranges of the account code', async () => {
  const file = emptyBooks();
  // Codes compare as text: 401.10 and 4019 lie within the range of 401, while 400 and 402 lie just
  // outside it. 41 and 419 sort after everything that begins with 409.
  for (const account of ['400', '401', '401.10', '4019', '402', '409', '41', '419']) file.account(account);
  const { importId } = await importFixture(db, file);
  const found: string[] = [];
  for await (const rows of openBooks(importId).slices<{ account_id: string }>({
    select: 'account_id',
    from: 'conturi',
    where: prefixCondition('account_id', ['401', '409']),
  })) {
    found.push(...rows.map(({ account_id }) => account_id));
  }
  expect(found).toEqual(['401', '401.10', '4019', '409']);
});

describe('turnover without the entries that close a period', () => {
  // Four ordinary entries, then two closing ones: expenses of 100.1 + 0.2 go to 121.01, and
  // revenue of 500 - 30 = 470 goes to 121.
  async function closedBooks() {
    const file = emptyBooks();
    const post = (journal_id: string, transaction_id: string, ...lines: Parameters<typeof file.post>[0]) =>
      file.post(lines, { journal_id, transaction_id });
    post('CUMP', '1', debit('607', 100.1), credit('401', 100.1));
    post('CUMP', '2', debit('607.01', 0.2), credit('401', 0.2));
    post('VANZ', '1', debit('4111', 500), credit('707', 500));
    post('VANZ', '2', debit('709', 30), credit('4111', 30));
    file.closesMonths = false;
    // The id of a closing entry recurs in other journals, whose entries stay.
    post('NOTE', '1', debit('121.01', 100.3), credit('607', 100.1), credit('607.01', 0.2));
    post('NOTE', '3', debit('707', 500), credit('709', 30), credit('121', 470));
    return (await importFixture(db, file)).importId;
  }
  // Accounts 121 and 121.01 move only in closing entries, yet they appear with zeros instead of
  // being left out.
  const expected = new Map([
    ['607', { debit: 100.1, credit: 0 }],
    ['401', { debit: 0, credit: 100.3 }],
    ['607.01', { debit: 0.2, credit: 0 }],
    ['4111', { debit: 500, credit: 30 }],
    ['707', { debit: 0, credit: 500 }],
    ['709', { debit: 30, credit: 0 }],
    ['121.01', { debit: 0, credit: 0 }],
    ['121', { debit: 0, credit: 0 }],
  ]);
  const rounded = (turnovers: Map<string, Turnover>) =>
    new Map(
      [...turnovers].map(([id, sum]) => [id, { debit: round2(sum.debit), credit: round2(sum.credit) }]),
    );

  test('is there once a file is imported, by account and by prefix', async () => {
    const books = openBooks(await closedBooks());
    expect(rounded(await books.turnoverWithoutClosing.byAccount())).toEqual(expected);
    expect(await books.turnoverWithoutClosing.of('70')).toEqual({ debit: 30, credit: 500 });
    // Closing entries included, 707 has 500 on each side and 709 has 30 on each side, hence 530
    // twice.
    expect(await books.turnover.of('707', '709')).toEqual({ debit: 530, credit: 530 });
  });

  test.each([['rulaje_fara_inchidere'], ['rulaje_fara_inchidere', 'rulaje', 'journal_order']])(
    'is worked out for an import stored before there was %s',
    async (...tables) => {
      const importId = await closedBooks();
      for (const table of tables) await db.run(`DELETE FROM ${table} WHERE import_id = ?`, [importId]);
      await forgetTotals(importId);
      // Separately opened books share no kept figures, so both may start working out the totals at
      // once. Rows stored twice would show as doubled amounts.
      const [one, other] = await Promise.all(
        [openBooks(importId), openBooks(importId)].map((books) => books.turnoverWithoutClosing.byAccount()),
      );
      expect(rounded(one ?? new Map())).toEqual(expected);
      expect(other).toEqual(one);
      // The prefix also takes in 121.01, which brings the debit; the credit is that of 121 itself.
      expect(await openBooks(importId).turnover.of('121')).toEqual({ debit: 100.3, credit: 470 });
    },
  );

  test('joins the entries that an older import has in pieces', async () => {
    const importId = await closedBooks();
    const ofImport = 'FROM tranzactii WHERE import_id = ?';
    const whole = await db.all(`SELECT id ${ofImport} ORDER BY id`, [importId]);
    // The copies must get ids exactly `whole.length` above their originals, as the next statement
    // counts on it: with six entries, the copy of id 1 has id 7. This holds while the import's
    // entries are the newest in the table and their ids have no gaps.
    await db.run(
      `INSERT INTO tranzactii (import_id, journal_id, transaction_id, transaction_date)
       SELECT import_id, journal_id, transaction_id, transaction_date ${ofImport}`,
      [importId],
    );
    // Debits stay with the original and credits go to the copy, so the two sides of a closing
    // entry no longer share one row.
    await db.run(
      `UPDATE transaction_lines SET tranzactie_id = tranzactie_id + ? WHERE import_id = ? AND credit_amount > 0`,
      [whole.length, importId],
    );
    const last = 'SELECT MAX(id) FROM transaction_lines WHERE import_id = ? AND credit_amount > 0';
    await db.run(
      `INSERT INTO verificari (import_id, categorie, regula, status, subject_kind, subject_id, subject_line)
       SELECT import_id, 'Jurnal', 'Notă', 'eroare', 'transaction', tranzactie_id, id FROM transaction_lines WHERE id = (${last})`,
      [importId],
    );
    await forgetTotals(importId);
    const books = openBooks(importId);
    // Asking for the turnover is what joins the pieces, so the queries below have to come after
    // it.
    expect(rounded(await books.turnoverWithoutClosing.byAccount())).toEqual(expected);
    expect(await db.all(`SELECT id ${ofImport} ORDER BY id`, [importId])).toEqual(whole);
    const results = 'SELECT subject_id AS id FROM verificari WHERE import_id = ?';
    // The result was stored against a copy and must now point to the original that outlives it.
    expect(await db.all(results, [importId])).toEqual([whole.at(-1)]);
    const counted = await db.get('SELECT total_journal_entries AS count FROM imports WHERE id = ?', [
      importId,
    ]);
    expect(counted).toEqual({ count: whole.length });
  });

  test('keeps lines of no known journal', async () => {
    const importId = await closedBooks();
    // Without a journal no entry is recognised as a closing one, so both turnovers agree, account
    // 121 included.
    await db.run('UPDATE transaction_lines SET journal_id = NULL WHERE import_id = ?', [importId]);
    await forgetTotals(importId);
    const books = openBooks(importId);
    expect(await books.turnoverWithoutClosing.byAccount()).toEqual(await books.turnover.byAccount());
  });
});
