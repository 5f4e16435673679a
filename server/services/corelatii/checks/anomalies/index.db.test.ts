/*
 * Runs one family of checks over small invented books and compares the rows it reports. Builders
 * such as invoiced, entered, bought and paid make an audit file in which a single trait varies.
 * The file goes through rowsOf, and said narrows the rows to one rule and to what is not "ok".
 * Many cases come in pairs on either side of a limit, so the numbers here pin the limits down. The
 * last test instead makes the database fail, to tell a failure that becomes a row from one that
 * ends the run.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { debit, credit, emptyBooks, type AuditFile } from '../../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf, rowsOf } from '../../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { ledgerFile, type Ledger } from '../../../../../test/fixtures/ledgerFile.ts';
import { getDatabase } from '../../../../config/database.ts';
import { migrate } from '../../../../migrate/index.ts';
import { verifyAnomaliiAvansate } from './index.ts';

// The schema has to exist before the first test, since the books are read back from the database.
beforeAll(migrate);

const family = { check: verifyAnomaliiAvansate };

/**
 * A row is a tuple of code, status, title, details, expected and found. Title and details are
 * skipped here, and a missing expected or found becomes null, so a result like ['avertisment', 0,
 * 12_000] can be compared whole. An "ok" row and no row at all both give an empty list; tests that
 * must tell these apart use rowsOf directly.
 */
async function said(rule: string, file: AuditFile) {
  const rows = await rowsOf(family, file);
  return rows
    .filter(([code, status]) => code === rule && status !== 'ok')
    .map(([, status, , , expected = null, found = null]) => [status, expected, found]);
}

describe('balances and turnover', () => {
  // Three months instead of the default period. The expected depreciation grows with the length of
  // the period: 24 000 on 2131 gives 3000 here, that is 1000 a month.
  const quarter = { start_date: '2025-01-01', end_date: '2025-03-31' };

  // An entry reads debit account, credit account, amount. The two books of a pair differ just
  // enough to cross a limit. For FPS-001, 14 999 on 628 against 150 000 of income is reported,
  // while 15 000, a tenth, is not. For DIU-001, 12 000 against 20 000 of wages is reported and
  // against 24 000, exactly half, it is not. For STK-001, 1000 in stock plus 4000 bought gives
  // 5000 expected; 5200 still passes and 5200.01 does not. For CAV-001, a single credit of 1 on
  // 471 is enough to silence the rule.
  test.each<{ rule: string; of: Ledger; says: (string | number | null)[]; notOf: Ledger }>([
    {
      rule: 'FPS-001',
      of: {
        entries: [
          ['4111', '704', 150_000],
          ['628', '401', 14_999],
        ],
      },
      says: ['avertisment', null, 150_000],
      notOf: {
        entries: [
          ['4111', '704', 150_000],
          ['628', '401', 15_000],
        ],
      },
    },
    {
      rule: 'FPS-001',
      of: { entries: [['4111', '704', 100_000.01]] },
      says: ['avertisment', null, 100_000.01],
      notOf: {
        entries: [
          ['4111', '704', 90_000],
          ['4111', '706', 60_000],
        ],
      },
    },
    {
      rule: 'FPS-001',
      of: { entries: [['4111', '704', 150_000]] },
      says: ['avertisment', null, 150_000],
      notOf: {
        entries: [
          ['4111', '704', 150_000],
          ['641', '421', 0.01],
        ],
      },
    },
    {
      rule: 'DIU-001',
      of: { entries: [['625', '542', 12_000]] },
      says: ['avertisment', 0, 12_000],
      notOf: { entries: [['625', '542', 10_000]] },
    },
    {
      rule: 'DIU-001',
      of: {
        entries: [
          ['625', '542', 12_000],
          ['641', '421', 20_000],
        ],
      },
      says: ['info', 20_000, 12_000],
      notOf: {
        entries: [
          ['625', '542', 12_000],
          ['641', '421', 24_000],
        ],
      },
    },
    {
      rule: 'CAV-001',
      of: { opening: { '471': 40_000 }, closing: { '471': 60_000 } },
      says: ['avertisment', null, 60_000],
      notOf: { opening: { '471': 40_000 }, closing: { '471': 60_000 }, entries: [['628', '471', 1]] },
    },
    {
      rule: 'CAV-001',
      of: { opening: { '471': 1 }, closing: { '471': 50_000 } },
      says: ['info', null, 50_000],
      notOf: { closing: { '471': 60_000 } },
    },
    {
      rule: 'AMO-001',
      of: { entries: [['6811', '2813', 1500]] },
      says: ['avertisment', 0, 1500],
      notOf: { entries: [['6811', '2813', 1000]] },
    },
    {
      rule: 'AMO-001',
      of: { header: quarter, closing: { '2131': 24_000, '2813': 9000 }, entries: [['6811', '2813', 5000]] },
      says: ['avertisment', 3000, 5000],
      notOf: { header: quarter, closing: { '2131': 24_000 }, entries: [['6811', '2813', 3000]] },
    },
    {
      rule: 'AMO-001',
      of: { entries: [['6811', '2813', 1500]] },
      says: ['avertisment', 0, 1500],
      // Sold on the last day.
      notOf: { opening: { '2133': 90_000 }, entries: [['6811', '2813', 1500]] },
    },
    {
      rule: 'STK-001',
      of: {
        opening: { '371': 1000 },
        entries: [
          ['371', '401', 4000],
          ['607', '371', 5200.01],
        ],
      },
      says: ['avertisment', 5000, 5200.01],
      notOf: {
        opening: { '371': 1000 },
        entries: [
          ['371', '401', 4000],
          ['607', '371', 5200],
        ],
      },
    },
    {
      rule: 'STK-001',
      of: { opening: { '371': 50 }, entries: [['607', '371', 1000]] },
      says: ['avertisment', 50, 1000],
      // Bought for one customer, and sent to him at once.
      notOf: { opening: { '371': 50 }, entries: [['607', '401', 1000]] },
    },
    {
      rule: 'CSH-001',
      of: { closing: { '5311': 80_000 }, entries: [['5311', '5121', 7999]] },
      says: ['info', null, 80_000],
      notOf: { closing: { '5311': 80_000 }, entries: [['5311', '5121', 8000]] },
    },
    {
      rule: 'CSH-001',
      of: { closing: { '5311': 150_000 } },
      says: ['avertisment', null, 150_000],
      notOf: { closing: { '5311': 50_000 } },
    },
  ])('$rule: $says', async ({ rule, of, says, notOf }) => {
    // Comparing with a list of one also proves that the rule reports a single row, not one for
    // each account or entry.
    expect(await said(rule, ledgerFile(of))).toEqual([says]);
    expect(await said(rule, ledgerFile(notOf))).toEqual([]);
  });

  // The same stock as in the table, 50 at the opening and 1000 taken out, must give the same
  // figures when the books also carry income and wages. For FPS-001 a mere 5 on 641 counts as
  // having employees, although income is 110 000.
  test('STK-001 and FPS-001 hold once the month is closed', async () => {
    const file = emptyBooks();
    file.account('371').opening_debit_balance = 50;
    file.post([debit('607', 1000), credit('371', 1000)]);
    file.post([debit('4111', 110_000), credit('704', 110_000)]);
    file.post([debit('641', 5), credit('421', 5)]);
    expect(await said('STK-001', file)).toEqual([['avertisment', 50, 1000]]);
    expect(await said('FPS-001', file)).toEqual([]);
  });
});

/** Sales invoices with numbers and dates of their own. */
function invoiced(
  invoices: [invoice_no: string, invoice_date?: string, amount?: number, indicator?: string][],
) {
  // The invoices share one customer and one income account, so that a rule can differ only by
  // number, date, amount or indicator. What a tuple leaves out takes its default: 5 March 2025, an
  // amount of 10, and "C".
  const file = emptyBooks();
  for (const [invoice_no, invoice_date = '2025-03-05', amount = 10, indicator = 'C'] of invoices) {
    const line = { account_id: '704', amount, debit_credit_indicator: indicator };
    file.sale({ customer: 'Atelier Nord SRL', invoice_no, invoice_date, lines: [line], entry: [] });
  }
  return file;
}

/**
 * Both ends are included: range(10, 30) gives 21 numbers.
 */
const range = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, i) => first + i);

describe('numbers of issued invoices', () => {
  // Gives tuples with the number alone, so these invoices fall on the same default date and cannot
  // disturb the order that CRN-001 looks at.
  const numbered = (numbers: (number | string)[], series = 'FA') =>
    numbers.map((number): [string] => [`${series}${number}`]);
  // Unlike said, this keeps an "ok" row, which the tests below need to see.
  const rowOf = async (file: AuditFile) => (await rowsOf(family, file)).find(([code]) => code === 'FGN-001');

  // FA runs from 10 to 30 without 15 and 17: 21 places, 19 invoices, 2 gaps. Fewer than three gaps
  // in total give "info" rather than "avertisment". The zeros in FA0010 belong to the number and
  // not to the series, so the interval reads 10-30. Y has 17 numbers spread over 801 places, far
  // more than three times their count, and is left out.
  test('FGN-001 names what is missing of each series', async () => {
    const numbers = range(10, 30).filter((number) => number !== 15 && number !== 17);
    const file = invoiced([
      ...numbered(numbers.map((number) => `00${number}`)),
      // A few, a year in the number, and one digit are no series.
      ...numbered([10, 20, 30], 'X'),
      ...numbered([...range(100, 115), 900], 'Y'),
      ...numbered(range(1, 9), 'Z'),
    ]);
    expect(await rowOf(file)).toEqual([
      'FGN-001',
      'info',
      'Numere lipsă în 1 serie de facturi emise',
      'Seria „FA”: 19 facturi în intervalul 10-30, lipsesc 2 (nr. 15, 17). Verificați facturile anulate/stornate — ' +
        'numerele lipsă dintr-o serie pot indica facturi șterse sau vânzări neraportate. ' +
        'Notă: seriile alocate pe puncte de lucru pot explica golurile.',
      null,
      2,
    ]);
  });

  // These numbers lie beyond what a JavaScript number holds exactly, so a conversion before
  // subtracting would blur neighbours. Of the offsets 0 to 40, the 21 even ones and the odd ones
  // from 31 to 39 remain, 26 in all. The 15 odd offsets from 1 to 29 are missing. Twelve of them
  // are listed, the last being offset 23, hence the ending 913 followed by the ellipsis. The
  // series name also shows that text from the file is escaped in the details.
  test('FGN-001 reads numbers of any length, and lists no more than a few', async () => {
    const start = 12_345_678_901_234_567_890n;
    const long = range(0, 40)
      .filter((i) => i === 0 || i % 2 === 0 || i > 30)
      .map((i) => String(start + BigInt(i)));
    const details = (await rowOf(invoiced(numbered(long, '<b>'))))?.[3];
    expect(details).toContain('Seria „&lt;b&gt;”: 26 de facturi în intervalul 12345678901234567890-');
    expect(details).toContain('lipsesc 15 (nr. 12345678901234567891, ');
    expect(details).toContain('913…)');
    // A series without gaps and books without invoices both give an "ok" row, not silence.
    expect((await rowOf(invoiced(numbered(range(10, 30)))))?.[1]).toBe('ok');
    expect((await rowOf(emptyBooks()))?.[1]).toBe('ok');
  });

  test('FGN-001 lists the first thousand series', async () => {
    // Ten invoices are the least that make a series, and 19 is the one number missing in each. The
    // hyphen keeps the series number apart from the running number; without it the digits would
    // merge and 1 followed by 10 would read as 110.
    const series = range(1, 1002).flatMap((n) => numbered([...range(10, 18), 20], `${n}-`));
    const [, , title, details] = (await rowOf(invoiced(series))) ?? [];
    expect(title).toBe('Numere lipsă în 1.002 serii de facturi emise');
    // Between series 1000 and the closing remark there may be just one separator, which proves
    // that the list stops there. The title still counts 1.002.
    expect(details).toMatch(/Seria „1000-”: [^|]* \| … și încă 2 serii\. Verificați/);
  });

  test('CRN-001 wants higher numbers to be no older', async () => {
    // Puts the chosen numbers some days before 10 March and leaves the rest on that day. The
    // replacement pads a one-digit day, so 10 - 2 gives 2025-03-08; unpadded dates would not
    // compare correctly as text.
    const dated = (back: number[], days: number) =>
      invoiced(
        range(10, 30).map((n) => [
          `FA${n}`,
          `2025-03-${back.includes(n) ? 10 - days : 10}`.replace(/-(\d)$/, '-0$1'),
        ]),
      );
    // Numbers 12, 15 and 20 are each dated two days before their predecessor, which makes three
    // inversions. Number 13 is later than 12 and adds none.
    const rows = await rowsOf(family, dated([12, 15, 20], 2));
    expect(rows.find(([code]) => code === 'CRN-001')).toEqual([
      'CRN-001',
      'info',
      '3 inversiuni de cronologie în seriile facturilor emise',
      expect.stringContaining(
        'seria FA: nr. FA12 din 08.03.2025 după nr. FA11 din 10.03.2025 (2 zile înapoi); ',
      ),
      null,
      3,
    ]);
    // Two inversions are too few to report, and three of a single day are not counted at all.
    expect(await said('CRN-001', dated([12, 15], 2))).toEqual([]);
    expect(await said('CRN-001', dated([12, 15, 20], 1))).toEqual([]);
  });
});

describe('ANT: entries follow their documents', () => {
  // Posts one small transaction for each pair of dates. The identifiers T0, T1 and so on follow
  // the order of the pairs, so that the details can be checked by name.
  const entered = (dates: [document: string, entry: string][]) => {
    const file = emptyBooks();
    for (const [i, [transaction_date, system_entry_date]] of dates.entries()) {
      file.post([debit('628', 1), credit('401', 1)], {
        transaction_date,
        system_entry_date,
        transaction_id: `T${i}`,
      });
    }
    file.closesMonths = false;
    return file;
  };

  test('made before them, they are listed', async () => {
    // The entry is made late in the evening before, less than an hour from the document's date. It
    // still counts, because calendar days are compared and not hours.
    const rows = await rowsOf(
      family,
      entered(Array.from({ length: 20 }, () => ['2025-03-31', '2025-03-30T23:10:00'])),
    );
    const row = rows.find(([code]) => code === 'ANT-001');
    expect(row?.slice(0, 3)).toEqual([
      'ANT-001',
      'avertisment',
      '20 de tranzacții înregistrate în sistem ÎNAINTE de data documentului',
    ]);
    // Eight are named, T0 to T7, and the other twelve of the twenty are only counted.
    expect(row?.[3]).toContain('T7 (doc 31.03.2025, introdus 30.03.2025) … și încă 12. Poate fi');
    expect(row?.[5]).toBe(20);
  });

  test('what closes a month that ends on a Sunday is entered before', async () => {
    // 31 August 2025 is a Sunday and the 29th the Friday before it. With no telling description
    // the entry is reported; once the description speaks of depreciation or of the labour
    // contribution, the same dates pass.
    const file = entered([['2025-08-31', '2025-08-29']]);
    expect(await said('ANT-001', file)).toEqual([['avertisment', null, 1]]);
    for (const description of ['Amortizare august', 'Contribuția asiguratorie pentru muncă']) {
      for (const transaction of file.transactions) transaction.description = description;
      expect(await said('ANT-001', file)).toEqual([]);
    }
  });

  test('more than 90 days after them, they are late', async () => {
    // 2024 is a leap year, so 1 January to 1 April is 31 + 29 + 31 = 91 days and to 31 March it is
    // 90. Exactly 90 is still in time, and an empty entry date counts neither as late nor as
    // early.
    const file = entered([
      ['2024-01-01', '2024-04-01'],
      ['2024-01-01', '2024-03-31'],
      ['2024-01-01', ''],
    ]);
    expect(await said('ANT-002', file)).toEqual([['avertisment', null, 1]]);
    expect(await said('ANT-001', file)).toEqual([]);
  });
});

describe('what is invoiced', () => {
  // Two of twenty, 10%, is "ok"; 15% is "info" and 20% is "avertisment". In the last case
  // everything is a reversal and there is no row, which is why the status is looked up directly:
  // said would not tell that from "ok".
  test.each([
    { negative: 2, of: 20, says: 'ok' },
    { negative: 3, of: 20, says: 'info' },
    { negative: 4, of: 20, says: 'avertisment' },
    { negative: 19, of: 19, says: undefined },
  ])('STR-001 says "$says" of $negative reversals among $of invoices', async ({ negative, of, says }) => {
    // Some programs mark what is taken back, some write it below zero, some do both.
    const file = invoiced(
      range(1, of).map((n) => [
        `F${n}`,
        '2025-03-05',
        n === 1 || n === 2 ? -100 : 100,
        n !== 1 && n <= negative ? 'D' : 'C',
      ]),
    );
    const row = (await rowsOf(family, file)).find(([code]) => code === 'STR-001');
    expect(row?.[1]).toBe(says);
    // F1 is below zero, F2 is below zero and marked "D", F3 is only marked "D". Each must count as
    // -100. If the two signs of F2 cancelled out, the sum would be -100 and not -300.
    if (says === 'info') expect(row?.[3]).toContain('valoare cumulată -300,00 RON. Exemple: F1, F2, F3. ');
  });

  test('EOQ-001 looks at the last two days of a quarter', async () => {
    const sold = (atEnd: number, before: number) => {
      // 29 March lies just outside the last two days of the quarter and 30 March just inside. Nine
      // invoices before and one at the end make ten in total.
      const invoices = range(1, 9).map((n): [string, string, number] => [`A${n}`, '2025-03-29', before / 9]);
      return invoiced([...invoices, ['B1', '2025-03-30', atEnd]]);
    };
    // Half of 90 000 at the end is reported, 40% of 100 000 is not. Half of 50 000 is not either,
    // so the share alone does not decide.
    expect(await said('EOQ-001', sold(45_000, 45_000))).toEqual([['info', null, 45_000]]);
    expect(await said('EOQ-001', sold(40_000, 60_000))).toEqual([]);
    expect(await said('EOQ-001', sold(25_000, 25_000))).toEqual([]);
  });

  /** Purchases of one supplier, each with its number, amount and date. */
  const bought = (
    invoices: [invoice_no: string, amount: number, invoice_date?: string][],
    file = emptyBooks(),
  ) => {
    // The invoices have one supplier and, unless a tuple says otherwise, one date. A test thus
    // shows repetition by number or amount alone.
    for (const [invoice_no, amount, invoice_date = '2025-03-05'] of invoices) {
      const lines = [{ account_id: '628', amount }];
      file.purchase({ supplier: 'Servicii & Fiii SRL', invoice_no, invoice_date, lines });
    }
    return file;
  };

  test('CFC-001 meets partners by code, whatever number of accounts they have', async () => {
    const both = (amount: number) => {
      // The partner is a supplier by an identifier with a two-character prefix and a customer by
      // the same digits after RO. The names differ too, so the code is all that can join the two.
      const file = bought([['F1', amount]]);
      const { supplier_id } = file.supplier('Servicii & Fiii SRL');
      // A second account of the same partner counts nothing twice.
      file.supplier('Servicii & Fiii SRL', { account_id: '408' });
      const code = `RO${supplier_id.slice(2)}`;
      file.customer('Servicii', { registration_number: code, customer_id: code });
      // The 419 line doubles the invoice but not the sales: the expected text has 10.000,01 and
      // not twice that.
      file.sale({
        customer: 'Servicii',
        lines: [
          { account_id: '704', amount },
          { account_id: '419', amount },
        ],
      });
      return file;
    };
    const rows = await rowsOf(family, both(10_000.01));
    expect(rows.find(([code]) => code === 'CFC-001')).toEqual([
      'CFC-001',
      'info',
      '1 partener este simultan client și furnizor, cu volume semnificative',
      expect.stringMatching(/^Servicii \(CUI \d+\): achiziții 10\.000,01 RON, vânzări 10\.000,01 RON\. /),
      null,
      1,
    ]);
    // The lower limit is strict: 10 000 on both sides is silent and one cent more is "info". At 50
    // 001 the status rises.
    expect(await said('CFC-001', both(10_000))).toEqual([]);
    expect(await said('CFC-001', both(50_001))).toEqual([['avertisment', null, 1]]);
  });

  test('FIR-001 finds the same round amount three times', async () => {
    const thrice = (amount: number) =>
      bought([
        ['F1', amount],
        ['F2', amount],
        ['F3', amount],
      ]);
    // The figure found is 1 because the group of equal invoices is counted, not its three members.
    // The larger amount raises the status; 2550 and 1900 are passed over even three times, and
    // 2500 is when it comes only twice.
    expect(await said('FIR-001', thrice(2500))).toEqual([['info', null, 1]]);
    expect(await said('FIR-001', thrice(12_000))).toEqual([['avertisment', null, 1]]);
    expect(await said('FIR-001', thrice(2550))).toEqual([]);
    expect(await said('FIR-001', thrice(1900))).toEqual([]);
    expect(
      await said(
        'FIR-001',
        bought([
          ['F1', 2500],
          ['F2', 2500],
        ]),
      ),
    ).toEqual([]);
  });

  test('DUB-003 finds one number on two dates', async () => {
    const twice = (number: string) =>
      bought([
        [number, 5],
        [number, 5, '2025-03-09'],
      ]);
    // The ampersand in the supplier's name must arrive escaped, since the details are markup.
    const rows = await rowsOf(family, twice('FCT-77'));
    expect(rows.find(([code]) => code === 'DUB-003')?.[3]).toMatch(
      /^Servicii &amp; Fiii SRL: factura FCT-77 apare de 2 ori, la 2 date diferite\. /,
    );
    // The amounts and dates are those of the reported case, so the form of the number alone
    // silences these two. In the last case the number repeats on one date, and this rule wants
    // two.
    expect(await said('DUB-003', twice('bf123456'))).toEqual([]);
    expect(await said('DUB-003', twice('FCT-7'))).toEqual([]);
    expect(
      await said(
        'DUB-003',
        bought([
          ['FCT-77', 5],
          ['FCT-77', 5],
        ]),
      ),
    ).toEqual([]);
  });

  test('RMB-001 finds the supplier on whom a refund rests', async () => {
    // The three amounts are the VAT to recover on 4424, the purchases from the supplier under test
    // and those from another one.
    const refund = (amount: number, main: number, others: number) => {
      const file = bought([['F1', main]]);
      file.purchase({ supplier: 'Altul SRL', lines: [{ account_id: '371', amount: others }] });
      file.account('4424', { closing_debit_balance: amount });
      return file;
    };
    // 200 000 of 300 000 is 66.7%, shown as 67%. The figure found is the VAT to recover, not the
    // share.
    const rows = await rowsOf(family, refund(80_000, 200_000, 100_000));
    expect(rows.find(([code]) => code === 'RMB-001')).toEqual([
      'RMB-001',
      'info',
      'TVA de recuperat 80.000,00 RON cu achiziții concentrate la un singur furnizor',
      expect.stringContaining(
        'Servicii &amp; Fiii SRL reprezintă 67% din total (200.000,00 din 300.000,00 RON). Combinația',
      ),
      null,
      80_000,
    ]);
    // The two conditions are tested apart: first the same concentration with 50 000 to recover,
    // then the same 80 000 with a supplier who holds just half.
    expect(await said('RMB-001', refund(50_000, 200_000, 100_000))).toEqual([]);
    expect(await said('RMB-001', refund(80_000, 100_000, 100_000))).toEqual([]);
  });
});

describe('persons who are paid', () => {
  const in2023 = { start_date: '2023-12-01', end_date: '2023-12-31' };
  // The person has two supplier accounts under one code, so a rule that joined by account without
  // care would count the payments twice.
  const paid = (account_id: string, amounts: number[], code = '1800101123456', header = {}) => {
    const file = emptyBooks(header);
    const { supplier_id } = file.supplier('Pop Ion', { registration_number: code });
    file.supplier('Pop Ion', { registration_number: code, account_id: '408' });
    for (const amount of amounts)
      file.post([debit(account_id, amount), credit('401', amount)], { supplier_id });
    return file;
  };

  test('CHF-001: tax is withheld from their rent', async () => {
    const withheld = (amount: number) => {
      const file = paid('612', [20_000]);
      file.post([debit('401', amount), credit('446', amount)]);
      return file;
    };
    // 1600 is 8% of the 20 000 rent. 700 withheld is reported and 800, half of what is expected,
    // is accepted. A rent of 1000 stays silent even with nothing withheld.
    expect(await said('CHF-001', withheld(700))).toEqual([['avertisment', 1600, 700]]);
    expect(await said('CHF-001', withheld(800))).toEqual([]);
    expect(await said('CHF-001', paid('612', [1000]))).toEqual([]);
    // Until then persons paid the tax themselves.
    expect(await said('CHF-001', paid('612', [20_000], undefined, in2023))).toEqual([]);
  });

  test('COL-001: again and again, they are employees', async () => {
    // The 4500 found is the plain sum of three payments, so the second account did not double it.
    expect(await said('COL-001', paid('628', [1500, 1500, 1500]))).toEqual([['avertisment', null, 4500]]);
    // With the kind of partner before it, as audit files prescribe.
    expect(await said('COL-001', paid('628', [1500, 1500, 1500], '031800101123456'))).toHaveLength(1);
    // Two payments are too few although their sum is higher, rent on 612 is left out, and a code
    // that starts with RO is not taken for a person's.
    expect(await said('COL-001', paid('628', [2500, 2500]))).toEqual([]);
    expect(await said('COL-001', paid('612', [1500, 1500, 1500]))).toEqual([]);
    expect(await said('COL-001', paid('628', [1500, 1500, 1500], 'RO1800101123456'))).toEqual([]);
    expect(await said('COL-001', paid('628', [1500, 1500, 1500], '0000000000000'))).toEqual([]);
  });
});

test('a detection that fails takes nothing from the others', async () => {
  // The books are imported before the spy is set; otherwise the import could use up the single
  // rejection meant for the check.
  const { importId } = await importFixture(getDatabase(), emptyBooks());
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const db = getDatabase();
  // Only the first read fails. It belongs to the first detection, so the row of FGN-001 gives way
  // to VRF-ERR, while ANT-001 after it still reports "ok".
  const get = vi.spyOn(db, 'get').mockImplementationOnce(() => Promise.reject(new Error('nu merge')));
  const rows = (await resultsOf(family, importId)).map(asRow);
  expect(rows).toEqual([
    [
      'VRF-ERR',
      'avertisment',
      expect.stringMatching(/^Verificare neefectuată: ./),
      expect.stringMatching(/Re-verificare.* Cauza: nu merge$/),
    ],
    expect.arrayContaining(['ANT-001', 'ok']),
  ]);
  // A lost connection is another matter: no later detection could read anything, so the error must
  // come out as the same object and not be turned into a row.
  const lost = Object.assign(new Error('read ECONNRESET'), { code: 'ECONNRESET', fatal: true });
  get.mockImplementationOnce(() => Promise.reject(lost));
  await expect(resultsOf(family, importId)).rejects.toBe(lost);
  get.mockRestore();
  // Both failures are logged under a tag in brackets, the one that is passed on as well.
  expect(log.mock.calls).toEqual([
    [expect.stringMatching(/^\[/), 'nu merge'],
    [expect.stringMatching(/^\[/), 'read ECONNRESET'],
  ]);
  log.mockRestore();
});
