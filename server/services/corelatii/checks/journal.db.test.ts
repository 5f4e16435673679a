/*
 * Exercises the journal checks on small sets of books and compares the complete rows they report,
 * texts included. A test builds an audit file, posts entries to it and passes it with a `family`,
 * which holds the check to run, to `rowsOf`. One test imports the file itself, because it has to
 * change stored lines before the check reads them. The expected rows pin down the rounding
 * tolerance, the grouping of entries that share an id, and the escaping of descriptions.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf, rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import {
  verifyCheltuieliVenituriCorespondenta,
  verifyJournalDebitCredit,
  verifyJournalTotals,
} from './journal.ts';

// The checks query `transaction_lines` and `tranzactii`, so the schema has to exist before the
// first import.
beforeAll(migrate);

describe('JRN-001: every transaction is even', () => {
  const family = { check: verifyJournalDebitCredit };

  test('an uneven one is reported with its sums', async () => {
    const file = auditFile();
    file.post([debit('5311', 100.02), credit('5121', 100)], {
      transaction_id: '77',
      description: 'Casă & bancă',
    });
    // In binary floating point 0.1 + 0.2 is not exactly 0.3. The tiny remainder stays below the
    // 0.000001 that `unevenEntries` asks for, so 78 gives no row.
    file.post([debit('5311', 0.1), debit('5311', 0.2), credit('5121', 0.3)], { transaction_id: '78' });

    expect(await rowsOf(family, file)).toEqual([
      [
        'JRN-001',
        'eroare',
        'Debit ≠ Credit: tranzacția 77',
        'Casă &amp; bancă: Debit=100,02, Credit=100,00',
        100.02,
        100,
      ],
    ]);
  });

  test('of several transactions that share an id the uneven one is named, with its own sums', async () => {
    const file = emptyBooks();
    // The credit stays at 10, so `amount` alone decides whether an entry is even.
    const shared = (amount: number, description: string, journal_id: string) =>
      file.post([debit('5311', amount), credit('5121', 10)], {
        transaction_id: '5',
        description,
        journal_id,
      });
    shared(10, 'Plată', 'BANCA');
    // The only uneven entry, 12 against 10. The even one before it has the same description, but
    // is dropped before sums are added up; otherwise the row would show 22 and 20.
    shared(12, 'Plată', 'NOTE');
    shared(10, 'Avans', 'NOTE');

    expect(await rowsOf(family, file)).toEqual([
      ['JRN-001', 'eroare', 'Debit ≠ Credit: tranzacția 5', 'Plată: Debit=12,00, Credit=10,00', 12, 10],
    ]);
  });

  test('uneven halves in two journals make an even id', async () => {
    const file = emptyBooks();
    // Each half is uneven alone, but under id 5 the debit of 10 and the credit of 10 cancel out,
    // so neither is reported.
    file.post([debit('5311', 10)], { transaction_id: '5', journal_id: 'BANCA' });
    // The differing description makes this a second posting of id 5. The count is 2 ids - 1 shared
    // id + 2 postings = 3.
    file.post([credit('5121', 10)], { transaction_id: '5', journal_id: 'NOTE', description: 'Alta' });
    // Transactions are counted from `tranzactii`, so one without lines counts too.
    file.post([], { transaction_id: '6' });

    expect(await rowsOf(family, file)).toEqual([
      [
        'JRN-001',
        'ok',
        'Debit = Credit pe fiecare tranzacție',
        'Verificat 3 tranzacții - toate echilibrate (fără conturile din clasele 8 și 9)',
      ],
    ]);
  });

  test('lines of older imports, which name no entry, are told by their id', async () => {
    const file = emptyBooks();
    file.post([debit('5311', 12), credit('5121', 10)], { transaction_id: '5' });
    const { importId } = await importFixture(getDatabase(), file);
    // Without `tranzactie_id` lines are grouped by `transaction_id`, and no description can be
    // looked up, hence the details below start directly with the sums.
    await getDatabase().run('UPDATE transaction_lines SET tranzactie_id = NULL WHERE import_id = ?', [
      importId,
    ]);

    expect((await resultsOf(family, importId)).map(asRow)).toEqual([
      ['JRN-001', 'eroare', 'Debit ≠ Credit: tranzacția 5', 'Debit=12,00, Credit=10,00', 12, 10],
    ]);
  });

  // With a count of 0 the all-clear is withheld, unlike JRN-002, which confirms even empty books.
  test('a journal without transactions gives no row', async () => {
    expect(await rowsOf(family, emptyBooks())).toEqual([]);
  });
});

test('JRN-002: the whole journal is even', async () => {
  const family = { check: verifyJournalTotals };
  const even = 'Total general debit = Total general credit';
  expect(await rowsOf(family, emptyBooks())).toEqual([
    [
      'JRN-002',
      'ok',
      even,
      'Total debit: 0,00, Total credit: 0,00 (fără conturile din clasele 8 și 9)',
      0,
      0,
    ],
  ]);
  const file = emptyBooks();
  // A difference of 0.01 is still tolerated; the 0.02 reached further down is not.
  file.post([debit('5311', 0.02), credit('5121', 0.01)]);
  expect(await rowsOf(family, file)).toEqual([
    [
      'JRN-002',
      'ok',
      even,
      'Total debit: 0,02, Total credit: 0,01 (fără conturile din clasele 8 și 9)',
      0.02,
      0.01,
    ],
  ]);
  // Accounts that open and close the books have a counterpart, other off-balance ones have none.
  file.post([debit('891', 0.01), debit('8035', 7)]);
  // 891 raises the debit from 0.02 to 0.03, while the 7 on 8035 stays out of the totals.
  expect(await rowsOf(family, file)).toEqual([
    [
      'JRN-002',
      'eroare',
      'Total general debit ≠ Total general credit',
      'Total debit jurnal: 0,03, Total credit jurnal: 0,01',
      0.03,
      0.01,
    ],
  ]);
});

describe('CHV-001 and CHV-002: expenses and revenues are closed through 121', () => {
  const family = { check: verifyCheltuieliVenituriCorespondenta };

  test('sound closings give no row', async () => {
    expect(await rowsOf(family, auditFile())).toEqual([]);
  });

  test('a closing without 121 in its own journal is reported once per account, text and amount', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    const note = { description: 'Stornare <chirie>' };
    file.post([credit('612', 50), debit('4551', 50)], note);
    // Repeats account, description and amount, so it adds no second row.
    file.post([credit('612', 50), debit('4551', 50)], note);
    file.post([debit('704', 80), credit('1171', 80)], { transaction_id: '9', journal_id: 'VANZ' });
    // Account 121 is posted under the same id but in another journal, so it does not close the 704
    // line in VANZ.
    file.post([credit('121', 80), debit('5121', 80)], { transaction_id: '9', journal_id: 'NOTE' });
    // Paid back by the bank, staff and others; held back from salaries it is no expense of the company.
    file.post([credit('627', 12), debit('5121', 12)]);
    file.post([credit('626', 42), debit('4282', 42)]);
    file.post([credit('628', 30), debit('461', 30)]);
    // 421 is not among the accounts that explain a credited expense, so the whole 9 stays
    // unexplained and is reported.
    file.post([credit('626', 9), debit('421', 9)], { description: 'Telefon' });
    // Discounts and the revenues of production are no closings.
    file.post([credit('609', 1), debit('709', 1)]);
    // 711 and 722 fall under the excepted prefixes 71 and 72, so they are skipped before any
    // counterpart is looked at.
    file.post([debit('711', 1), debit('722', 1), credit('345', 2)]);

    // Rows for expenses come before those for revenues, following the order of `closings`. The
    // findings pass no expected amount, which shows as null.
    expect(await rowsOf(family, file)).toEqual([
      [
        'CHV-001',
        'avertisment',
        'Cheltuială pe credit fără cont 121: 612',
        'Contul 612 (Stornare &lt;chirie&gt;) este pe credit cu 50,00 RON, dar nota nici nu îl închide prin 121, ' +
          'nici nu corectează o factură de la furnizor (40), o cheltuială în avans (471) sau un consum din stoc ' +
          '(3), nici nu recuperează suma prin bancă (512) sau casă (531), de la salariați (4282) sau de la alți debitori (46), nici nu scoate din ea TVA de dedus (4426).',
        null,
        50,
      ],
      expect.arrayContaining(['CHV-001', 'Cheltuială pe credit fără cont 121: 626', 9]),
      [
        'CHV-002',
        'avertisment',
        'Venit pe debit fără cont 121: 704',
        'Contul 704 (Notă contabilă) este pe debit cu 80,00 RON, dar nota nici nu îl închide prin 121, ' +
          'nici nu corectează o factură către client (41) sau un venit în avans (472), nici nu dă bani înapoi din bancă (512) ' +
          'sau din casă (531), nici nu scoate din el TVA colectată (4427) sau datorată altui stat (446).',
        null,
        80,
      ],
    ]);
  });
});
