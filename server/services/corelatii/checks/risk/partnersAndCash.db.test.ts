/*
 * Runs the partner and cash checks against a migrated database and pins down which findings they
 * report. A test builds books in memory, imports them through a fixture helper, runs a check and
 * compares the resulting rows, which are tuples of rule code, status, title, details, limit and
 * amount found. The books stay mutable, so several tests add entries and run the check again to
 * catch the point where a verdict flips. The cases sit mostly at the edges of a threshold, such as
 * one amount exactly at a limit and the next just above it. The VAT number tests talk to a local
 * peer that has to be started before they run.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { addDays } from '../../../../../contract/calendar.ts';
import {
  credit,
  debit,
  emptyBooks,
  type AuditFile,
  type PostedLine,
} from '../../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf, rowsOf } from '../../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { waysToWrite } from '../../../../../test/fixtures/waysToWrite.ts';
import { startVies } from '../../../../../test/peers/vies.ts';
import { getDatabase } from '../../../../config/database.ts';
import { settings } from '../../../../config/settings.ts';
import { migrate } from '../../../../migrate/index.ts';
import { startRun } from '../../run.ts';
import { verifyAnalizaSolduriCasaZilnice, verifyPlatiCashPesteLimit } from './cash.ts';
import { entriesNaming } from './entriesNaming.ts';
import { verifyViesClientiScutiti } from './exemptSupplies.ts';
import { verifyConcentrareParteneri, verifyParteneriSolduriNegative } from './partners.ts';
import { verifyCheltuieliInteresPersonal } from './personalExpenses.ts';
import { verifySumeRotunde } from './roundAmounts.ts';
import { verifyTranzactiiWeekend } from './weekends.ts';
import { verifyParteneriSoldZero } from './zeroBalancePartners.ts';

// The imports need their tables, so this is registered at the top level and finishes before the
// first test of any block below.
beforeAll(migrate);

/**
 * Several expected messages spell this name out instead of using the constant, so renaming it here
 * breaks them.
 */
const supplier = 'Papetărie SRL';

describe('the cash desk', () => {
  /** Opens with the balance, then moves day by day: above zero it takes in, below it brings to the bank. */
  const cashDesk = (opening: number, moves: [date: string, amount: number][], through = '5121') => {
    const file = emptyBooks();
    file.account('5311', { opening_debit_balance: opening });
    for (const [transaction_date, amount] of moves) {
      // The sign picks the entry: 20,000 becomes debit 5311 and credit 707, while -10,000 becomes
      // a debit of the account in "through" and a credit of 5311, both with the positive 10,000.
      const lines =
        amount > 0
          ? [debit('5311', amount), credit('707', amount)]
          : [debit(through, -amount), credit('5311', -amount)];
      file.post(lines, { transaction_date });
    }
    return file;
  };

  // The desk opens with 40,000 and the ceiling is 50,000, so taking in 10,000 is still allowed and
  // 10,000.01 is not. A deposit excuses the excess within two working days: after Friday 7 March
  // these are the 10th and 11th, and after Thursday 23 January they are the 27th and 28th, because
  // the 24th is a holiday. On the last day of the file nothing later can be seen, hence info. The
  // dip to -1 is an error although the next day ends at 4.
  test.each([
    { name: 'at the ceiling', moves: [['2025-03-07', 10_000]], says: ['CSZ-001 ok'] },
    {
      name: 'above it, nothing deposited',
      moves: [['2025-03-07', 10_000.01]],
      says: ['CSZ-002 avertisment'],
    },
    {
      name: 'above it on a Friday, deposited on Tuesday',
      moves: [
        ['2025-03-07', 20_000],
        ['2025-03-11', -10_000],
      ],
      says: ['CSZ-002 ok'],
    },
    {
      name: 'the same by way of account 581',
      moves: [
        ['2025-03-07', 20_000],
        ['2025-03-11', -10_000],
      ],
      through: '581',
      says: ['CSZ-002 ok'],
    },
    {
      name: 'deposited on Wednesday',
      moves: [
        ['2025-03-07', 20_000],
        ['2025-03-12', -10_000],
      ],
      says: ['CSZ-002 avertisment'],
    },
    {
      name: 'above it the day before a holiday on a Friday, deposited on Tuesday',
      moves: [
        ['2025-01-23', 20_000],
        ['2025-01-28', -10_000],
      ],
      says: ['CSZ-002 ok'],
    },
    {
      name: 'the same, deposited on Wednesday',
      moves: [
        ['2025-01-23', 20_000],
        ['2025-01-29', -10_000],
      ],
      says: ['CSZ-002 avertisment'],
    },
    {
      name: 'above it on the last day of the file',
      moves: [['2025-03-31', 10_000.01]],
      says: ['CSZ-002 info'],
    },
    {
      name: 'above it on the last day of the calendar',
      moves: [['9999-12-31', 10_000.01]],
      says: ['CSZ-002 info'],
    },
    {
      name: 'below zero for a day',
      moves: [
        ['2025-03-03', -40_001],
        ['2025-03-04', 5],
      ],
      says: ['CSZ-001 eroare'],
    },
    { name: 'without entries', moves: [], says: [] },
  ] as { name: string; moves: [string, number][]; through?: string; says: string[] }[])(
    '$name: $says',
    async ({ moves, through, says }) => {
      // The opening balance is fixed here, not in the table, so the amounts above only make sense
      // together with these 40,000.
      const rows = await rowsOf({ check: verifyAnalizaSolduriCasaZilnice }, cashDesk(40_000, moves, through));
      expect(rows.map(([code, status]) => `${code} ${status}`)).toEqual(says);
    },
  );

  test('without a date no working days follow', async () => {
    // There is no 31 February, so no working days can be counted from it. The check still has to
    // report the day as a warning, print the date as written and not fail on it.
    const rows = await rowsOf(
      { check: verifyAnalizaSolduriCasaZilnice },
      cashDesk(60_000, [['2025-02-31', 5]]),
    );
    // The balance is 60,000 + 5 = 60,005, which is 10,005 above the ceiling. The last two values
    // are the limit and the amount found.
    expect(rows).toEqual([
      [
        'CSZ-002',
        'avertisment',
        'Sold casă 5311 peste plafon la 31.02.2025',
        'Cont 5311 (Casa în lei): sold la finalul zilei 31.02.2025 = 60.005,00 RON. Excedent față de plafon: 10.005,00 RON. ' +
          'Nu s-au identificat depuneri la bancă (5311→5121) în următoarele 2 zile lucrătoare. ' +
          'Plafonul legal este 50.000 RON.',
        50_000,
        60_005,
      ],
    ]);
  });

  test('companies pay each other no more than 5.000 lei a day in cash', async () => {
    // Some of these payments must show up and others must not. The ones expected to stay silent
    // matter as much as the four rows at the end.
    const file = emptyBooks();
    const pay = (name: string, amount: number, transaction_date = '2025-03-05') =>
      file.pay({ supplier: name, amount, from: '5311', transaction_date });
    // One supplier with two rows of his own, and one id for all entries.
    file.supplier(supplier, { account_id: '408' });
    // Neither payment is above 5,000, but together they make 6,000 on one day. The sum must come
    // out as 6,000 and not 12,000, although the supplier has two rows in the file.
    pay(supplier, 3000);
    pay(supplier, 3000);
    // Exactly 5,000 on each of two days: the limit itself is allowed, and different days are not
    // added up.
    pay('Altul SRL', 5000);
    pay('Altul SRL', 5000, '2025-03-06');
    // The name makes this a cash-and-carry shop with a limit of 10,000, so 7,603 passes and 10,001
    // two days later does not.
    pay('Nord Cash & Carry SRL', 7603);
    pay('Nord Cash & Carry SRL', 10_001, '2025-03-07');
    // 7,000 lies between the two limits. As nothing tells which kind of shop this is, the expected
    // row is only info and its text mentions the higher limit.
    pay('Necunoscut', 7000, '2025-03-12');
    file.supplier('Necunoscut').name = '';
    // 9,000 is far above 5,000 and yet no row is expected for it: the limit tested here is the one
    // between companies, and this supplier's number marks him as something else.
    file.supplier('Ion Pop', { registration_number: '041234567890123' });
    pay('Ion Pop', 9000);
    // No date is given, so the fixture's default of 1 March 2025 appears in the expected row.
    file.receive({ customer: 'Atelier Nord SRL', amount: 5000.01, into: '5311' });
    // A day in one entry: two companies, neither above the limit.
    const [one, other] = ['Altul SRL', supplier].map((name) => file.supplier(name).supplier_id);
    // The desk pays out 8,500 at once, but by partner that is 4,000 and 4,500, both within the
    // limit. Judging the entry by its cash line alone would report it wrongly.
    file.post(
      [
        debit('401', 4000, { supplier_id: one }),
        debit('401', 4500, { supplier_id: other }),
        credit('5311', 8500),
      ],
      { transaction_date: '2025-03-10' },
    );
    // Another, with wages beside a company's small invoice.
    file.post([debit('401', 200, { supplier_id: one }), debit('421', 5800), credit('5311', 6000)], {
      transaction_date: '2025-03-11',
    });
    // With one id shared by all entries, a check that told entries apart by this id would mix up
    // days and partners. The expected rows are the same as with distinct ids.
    for (const entry of [...file.transactions, ...file.payments]) entry.transaction_id = '1';
    const rows = await rowsOf({ check: verifyPlatiCashPesteLimit }, file);
    // Within PCL-001 the largest amount comes first, whatever its status or date: 10,001, then
    // 7,000, then 6,000. Receipts under PCL-002 follow.
    expect(rows).toEqual([
      [
        'PCL-001',
        'eroare',
        'Plată cash 10.001,00 RON la 07.03.2025',
        expect.stringContaining('Limita legală pentru plăți cash este 10.000 RON/zi/partener PJ.'),
        10_000,
        10_001,
      ],
      [
        'PCL-001',
        'info',
        'Plată cash 7.000,00 RON la 12.03.2025',
        expect.stringContaining('dacă este un magazin cash and carry, limita este 10.000 RON.'),
        5000,
        7000,
      ],
      [
        'PCL-001',
        'eroare',
        'Plată cash 6.000,00 RON la 05.03.2025',
        'Plată numerar de 6.000,00 RON către Papetărie SRL (401) la data 05.03.2025. Limita legală pentru plăți cash este ' +
          '5.000 RON/zi/partener PJ. Se aplică și pentru plăți fracționate.',
        5000,
        6000,
      ],
      [
        'PCL-002',
        'eroare',
        'Încasare cash 5.000,01 RON la 01.03.2025',
        'Încasare numerar de 5.000,01 RON de la Atelier Nord SRL (4111) la data 01.03.2025. Limita legală pentru ' +
          'încasări cash este 5.000 RON/zi/partener PJ.',
        5000,
        5000.01,
      ],
    ]);
  });

  test('the blanks of a name are searched once, not over and over', async () => {
    const file = emptyBooks();
    // A long run of blanks between two words is costly for a pattern that retries from each blank.
    // The name begins with "Cash", so a search for a cash-and-carry name has a reason to go on
    // into the blanks.
    const name = `Cash${' '.repeat(490)}Nord`;
    // Each payment falls on a day of its own, so the check meets 1,000 separate partner days that
    // carry the long name.
    for (let i = 0; i < 1000; i += 1) {
      file.pay({ supplier: name, amount: 10, from: '5311', transaction_date: addDays('2020-01-01', i) });
    }
    // The import is finished before the clock starts, so the five seconds measure the check alone.
    const run = startRun((await importFixture(getDatabase(), file)).importId, 0.01);
    const start = performance.now();
    await verifyPlatiCashPesteLimit(run);
    expect(performance.now() - start).toBeLessThan(5000);
  });

  test('cash with a company counts whatever it was for, in whatever currency, and through whom', async () => {
    const rows = async (entries: PostedLine[][]) => {
      // Each call starts with empty books, so the cases below do not add up with one another.
      const file = emptyBooks();
      const codes = {
        supplier_id: file.supplier(supplier).supplier_id,
        customer_id: file.customer('Atelier Nord SRL').customer_id,
      };
      for (const lines of entries) {
        file.post(
          lines.map((line) => {
            // The partner follows from the account: those beginning with 40 go to the supplier and
            // those with 41 to the customer. Lines on 5311, 542 or 421 stay without a partner.
            if (line.account_id.startsWith('40')) return { ...line, supplier_id: codes.supplier_id };
            return line.account_id.startsWith('41') ? { ...line, customer_id: codes.customer_id } : line;
          }),
          { transaction_date: '2025-03-05' },
        );
      }
      return rowsOf({ check: verifyPlatiCashPesteLimit }, file);
    };
    const said = async (...entries: PostedLine[][]) =>
      (await rows(entries)).map(([code, status, title]) => `${code} ${status} ${title}`);
    // The account that pays is the desk 5311 unless another is named, which lets the same helper
    // pay from 5314 or out of 542.
    const paid = (account: string, amount: number, from = '5311') => [
      debit(account, amount),
      credit(from, amount),
    ];
    const fine = ['PCL-001 ok Nicio operațiune cash cu firme peste plafonul zilnic'];

    expect(await said(paid('404', 9680))).toEqual(['PCL-001 eroare Plată cash 9.680,00 RON la 05.03.2025']);
    // No single payment reaches the limit: 2,000 + 2,000 + 1,500 = 5,500 only when three partner
    // accounts and two cash accounts are taken together.
    expect(await said(paid('401', 2000), paid('4091', 2000), paid('404', 1500, '5314'))).toEqual([
      'PCL-001 eroare Plată cash 5.500,00 RON la 05.03.2025',
    ]);
    // The same mix of accounts adds up to exactly 5,000 and passes, which shows that the limit is
    // exclusive for the daily sum too.
    expect(await said(paid('401', 2000), paid('4091', 3000))).toEqual(fine);
    expect(await said([debit('5314', 9000), credit('419', 9000)])).toEqual([
      'PCL-002 eroare Încasare cash 9.000,00 RON la 05.03.2025',
    ]);
    // An advance to staff is no payment; what they pay with it is one, if it was not by card.
    expect(await said(paid('542', 9000), paid('401', 5000, '542'))).toEqual(fine);
    // 4,000 out of 542 and 2,000 from the desk make 6,000. The desk's part alone is within the
    // limit, so the result is a warning and not an error. The 9,000 handed to staff is left out of
    // the sum.
    const [byStaff] = await rows([paid('542', 9000), paid('401', 4000, '542'), paid('401', 2000)]);
    expect(byStaff).toEqual([
      'PCL-001',
      'avertisment',
      'Plată cash 6.000,00 RON la 05.03.2025',
      expect.stringContaining('Din sumă, 4.000,00 RON au fost plătiți din avansuri de trezorerie (542)'),
      5000,
      6000,
    ]);

    // An entry that can be read in two ways says so.
    const dayInOne = [debit('401', 7000), debit('421', 7000), credit('5311', 7000), credit('5121', 7000)];
    expect((await rows([dayInOne])).map(([code, status, , details]) => [code, status, details])).toEqual([
      [
        'PCL-001',
        'avertisment',
        expect.stringContaining(
          'Din sumă, 7.000,00 RON pot fi la fel de bine o plată prin bancă sau o compensare',
        ),
      ],
    ]);
  });

  // The receipt is 9,000 each time, above the limit. With method 10 it stays an error even if the
  // full sum went on to 5125. With method 98 it softens to a warning only when the transfer covers
  // all of it: 8,999 is not enough.
  test.each<[method: string, cards: number, says: string]>([
    ['10', 9000, 'PCL-002 eroare'],
    ['98', 0, 'PCL-002 eroare'],
    ['98', 8999, 'PCL-002 eroare'],
    ['98', 9000, 'PCL-002 avertisment'],
    ['', 9000, 'PCL-002 avertisment'],
  ])('9.000 lei at the till, method "%s", %d lei on to 5125: %s', async (payment_method, cards, says) => {
    const file = emptyBooks();
    file.receive({ customer: 'Atelier Nord SRL', amount: 9000, into: '5311', payment_method });
    // What the same customer pays by the bank is another payment.
    file.receive({ customer: 'Atelier Nord SRL', amount: 9000 });
    // With 0 no transfer is posted at all, instead of an entry of zero lei.
    if (cards > 0) file.post([debit('5125', cards), credit('5311', cards)]);
    const rows = await rowsOf({ check: verifyPlatiCashPesteLimit }, file);
    expect(rows.map(([code, status]) => `${code} ${status}`)).toEqual([says]);
    // The remark that it may have been a card has to appear with a warning and must be absent from
    // an error.
    expect(String(rows[0]?.[3]).includes('poate fi card')).toBe(says.endsWith('avertisment'));
  });

  // Money that the file calls no cash must leave the desk from the day of payment up to the second
  // working day after it. Following 7 March that means until the 11th, so the 6th is too early and
  // the 12th too late. 8,820 of 9,000 is 98% and passes as net of a fee, while 8,000 does not.
  // After Friday 28 March the second working day is 1 April, beyond the March books, so nothing is
  // reported yet.
  test.each<[paid: string, left: [day: string, to: string, amount: number][], says: string]>([
    ['2025-03-07', [], 'PCL-002 avertisment'],
    ['2025-03-07', [['2025-03-11', '5125', 9000]], 'PCL-001 ok'],
    // The bank took its fee.
    ['2025-03-07', [['2025-03-10', '5121', 8820]], 'PCL-001 ok'],
    ['2025-03-07', [['2025-03-10', '5121', 8000]], 'PCL-002 avertisment'],
    ['2025-03-07', [['2025-03-06', '5121', 9000]], 'PCL-002 avertisment'],
    ['2025-03-07', [['2025-03-12', '5121', 9000]], 'PCL-002 avertisment'],
    ['2025-03-28', [], 'PCL-001 ok'],
  ])('9.000 lei on %s that the file calls no cash, from the desk %j: %s', async (paid, left, says) => {
    const file = emptyBooks();
    const way = { into: '5311', payment_method: '03', transaction_date: paid };
    file.receive({ customer: 'Atelier Nord SRL', amount: 9000, ...way });
    for (const [transaction_date, account, amount] of left) {
      file.post([debit(account, amount), credit('5311', amount)], { transaction_date });
    }
    const rows = await rowsOf({ check: verifyPlatiCashPesteLimit }, file);
    expect(rows.map(([code, status]) => `${code} ${status}`)).toEqual([says]);
    // The cases that go on from here are all paid on 7 March with the same amount, which is why
    // one fixed message fits them.
    if (says.endsWith('ok')) return;
    expect(rows[0]).toEqual([
      'PCL-002',
      'avertisment',
      'Posibilă încasare cash 9.000,00 RON la 07.03.2025',
      'Posibilă încasare numerar de 9.000,00 RON de la Atelier Nord SRL (4111) la data 07.03.2025. Limita legală pentru ' +
        'încasări cash este 5.000 RON/zi/partener PJ. Fișierul arată că 9.000,00 RON s-au plătit altfel decât în numerar ' +
        '(metoda de plată 03), dar nu se vede ca banii să fi plecat din casă spre 5125 sau bancă până la 11.03.2025.',
      5000,
      9000,
    ]);
  });

  test('what left the desk answers for one payment', async () => {
    const file = emptyBooks();
    // Two customers pay 9,000 each on the same day, and either payment could claim the same
    // transfer to 5125.
    const paid = { amount: 9000, into: '5311', payment_method: '48', transaction_date: '2025-03-07' };
    for (const customer of ['Atelier Nord SRL', 'Librăria Veche SRL']) file.receive({ customer, ...paid });
    const bank = (amount: number) =>
      file.post([debit('5125', amount), credit('5311', amount)], { transaction_date: '2025-03-10' });
    // The file is imported anew at each call, so transfers posted between two calls count in the
    // second one.
    const said = async () =>
      (await rowsOf({ check: verifyPlatiCashPesteLimit }, file)).map(([, status]) => status);
    // One transfer of 9,000 covers one customer, so exactly one warning remains. If it were
    // counted for both, the list would show none.
    bank(9000);
    expect(await said()).toEqual(['avertisment']);
    // The second transfer is 200 short of 9,000, which is again accepted as a fee, and both
    // payments are now explained.
    bank(8800);
    expect(await said()).toEqual(['ok']);
  });
});

describe('entries on weekends', () => {
  /** So many on a Wednesday, and others. */
  const entries = (usual: number, others: [date: string, description?: string][]) => {
    const file = emptyBooks();
    // The percentages below rely on the entries posted here being the only ones counted, for
    // example 3 of 59.
    file.closesMonths = false;
    const post = (transaction_date: string, description = 'Notă') =>
      file.post([debit('604', 1), credit('401', 1)], { transaction_date, description });
    for (let i = 0; i < usual; i += 1) post('2025-05-07');
    for (const [date, description] of others) post(date, description);
    return file;
  };
  // The return type keeps each item a one-element tuple, so that these lists can be mixed with
  // pairs of a date and a description.
  const times = (count: number, date: string) => Array.from({ length: count }, (): [string] => [date]);

  // The share must exceed 5%: 3 of 60 is exactly 5% and stays silent, 3 of 59 is 5.08% and is
  // reported. On Saturday 31 May closing entries, wages and bank fees are usual and do not count,
  // but wages on Saturday the 24th do, which gives 3 of 8 or 37.5%. A till report is excused on
  // any such day, and 31 February has no weekday.
  test.each([
    { usual: 57, others: times(3, '2025-05-10'), says: undefined },
    { usual: 56, others: times(3, '2025-05-10'), says: '5,08%' },
    { usual: 18, others: times(1, '2025-05-10'), says: '5,26%' },
    { usual: 226, others: times(12, '2025-05-11'), says: '5,04%' },
    {
      usual: 5,
      others: [
        ['2025-05-31', 'Închidere TVA'],
        ['2025-05-31', 'Stat de salarii'],
        ['2025-05-31', 'Comision administrare cont'],
      ],
      says: undefined,
    },
    { usual: 5, others: [...times(2, '2025-05-10'), ['2025-05-24', 'Stat de salarii']], says: '37,5%' },
    { usual: 5, others: [['2025-05-24', 'Raport Z 114']], says: undefined },
    { usual: 5, others: times(3, '2025-02-31'), says: undefined },
  ] as { usual: number; others: [string, string?][]; says?: string }[])(
    '$usual others and $others.length such: $says',
    async ({ usual, others, says }) => {
      const [row] = await rowsOf({ check: verifyTranzactiiWeekend }, entries(usual, others));
      // This takes the first percentage in brackets from the details. If there is no row, the text
      // is "undefined", nothing matches and the result is undefined, as the silent cases expect.
      expect(/\((\d.*?%)\)/.exec(String(row?.[3]))?.[1]).toBe(says);
    },
  );

  test('what is sold over the counter is no suspect, whatever it is called', async () => {
    const said = async (lines: PostedLine[]) => {
      const file = entries(5, []);
      // Three weekend entries beside five usual ones would be 37.5%, well above the threshold, so
      // a result of 0 can only mean that the entries were excused.
      for (const transaction_date of ['2025-05-10', '2025-05-11', '2025-05-17']) {
        file.post(lines, { transaction_date });
      }
      return (await rowsOf({ check: verifyTranzactiiWeekend }, file)).length;
    };
    // The accounts decide here, not the wording: cash against 707 and goods leaving 371 belong to
    // a shop's sales, while the same 607 against a supplier is a purchase and remains suspicious.
    expect(await said([debit('5311', 121), credit('707', 100), credit('4427', 21)])).toBe(0);
    expect(await said([debit('607', 80), credit('371', 80)])).toBe(0);
    expect(await said([debit('607', 80), credit('401', 80)])).toBe(1);
  });

  test('the busiest days come first, as links that the page opens', async () => {
    // The Saturday is posted first and has fewer entries, so the expected order can come neither
    // from the date nor from the order of posting.
    const others = [...times(4, '2025-05-10'), ...times(8, '2025-05-11')];
    const [row] = await rowsOf({ check: verifyTranzactiiWeekend }, entries(5, others));
    expect(row?.[3]).toContain(
      '<li><a href="#" class="wkd-date-link" data-wkd-date="2025-05-11">11.05.2025 (Duminică): 8 tranzacții</a></li>' +
        '<li><a href="#" class="wkd-date-link" data-wkd-date="2025-05-10">10.05.2025 (Sâmbătă): 4 tranzacții</a></li>',
    );
  });
});

describe('partners', () => {
  test('PSZ-001: those on the user’s list close at zero, however their codes are written', async () => {
    const db = getDatabase();
    const file = emptyBooks();
    // The two balances lie on either side of the tolerance: 0.51 counts as open, 0.50 still as
    // zero. The brackets in the name show that it is escaped in the message.
    file.supplier('Plăți <Rapide> SRL', { registration_number: '0043131360', closing_credit_balance: 0.51 });
    file.customer('Card IE', { registration_number: '01IE3206488LH', closing_debit_balance: 0.5 });
    const { importId, userId } = await importFixture(db, file);
    // The user's list is read on each run, so one import can be checked again while the list
    // grows. Both the list and the import have to belong to the same user.
    const rows = async () => (await resultsOf({ check: verifyParteneriSoldZero }, importId)).map(asRow);
    // Without a list there is nothing to compare, so not even an ok row appears.
    expect(await rows()).toEqual([]);
    const list = (cui: string) =>
      db.run('INSERT INTO parteneri_sold_zero (user_id, cui) VALUES (?, ?)', [userId, cui]);
    // The file writes this number with 01 in front and the list without it, and the two still have
    // to match.
    await list('IE3206488LH');
    expect(await rows()).toEqual([
      [
        'PSZ-001',
        'ok',
        'Toți partenerii cu sold-zero definit s-au închis pe zero',
        '1 partener din lista dvs. a fost găsit în acest import și are sold final zero.',
      ],
    ]);
    // Here the file has leading zeros and the list has RO before the same digits. One open partner
    // is enough to replace the ok row with a warning.
    await list('RO43131360');
    expect(await rows()).toEqual([
      [
        'PSZ-001',
        'avertisment',
        '1 partener definit cu sold zero are sold final nenul',
        expect.stringMatching(
          /^Plăți &lt;Rapide&gt; SRL \(furnizor, cont 401\): sold final creditor 0,51 RON\. Acești/,
        ),
        0,
        0.51,
      ],
    ]);
  });

  test('SPR-001 and SPR-002: balances on the wrong side, but for advances', async () => {
    const file = emptyBooks();
    // The debit balance is 800 at the start and 700 at the end. The row reports 800 as the amount
    // found, and the details show both.
    file.supplier(supplier, {
      opening_debit_balance: 800,
      closing_debit_balance: 700,
      closing_credit_balance: 0,
    });
    // 9,000 on 4091 is an advance, for which a debit balance is normal. If it counted, the
    // supplier's figure would not stay at 800. The 419 row does the same for the customer.
    file.supplier(supplier, { account_id: '4091', closing_debit_balance: 9000 });
    file.supplier('Altul SRL', { closing_debit_balance: 500 });
    file.customer('Atelier Nord SRL', { closing_debit_balance: 0, closing_credit_balance: 600 });
    file.customer('Atelier Nord SRL', { account_id: '419', closing_credit_balance: 9000 });
    const rows = await rowsOf({ check: verifyParteneriSolduriNegative }, file);
    expect(rows.map(([code, status, title, , , found]) => [code, status, title, found])).toEqual([
      ['SPR-001', 'avertisment', '1 furnizor cu sold debitor anormal', 800],
      ['SPR-002', 'avertisment', '1 client cu sold creditor anormal', 600],
    ]);
    expect(rows[0]?.[3]).toContain(
      '<li><strong>Papetărie SRL</strong> — cont 401: sold inițial debitor 800,00 RON, sold final debitor 700,00 RON</li>',
    );
  });

  // When no number is given, the key is left out altogether and not passed on as undefined.
  const buys = (file: AuditFile, name: string, amount: number, invoice_no?: string) =>
    file.purchase({
      supplier: name,
      ...(invoice_no && { invoice_no }),
      lines: [{ account_id: '604', amount }],
    });

  // The largest share decides CNP-001: 50% is silent, 51% is info and 71% a warning. For CNP-002
  // the three largest together hold 100, 86, 91 and 85% in these rows, and only 100 and 91 are
  // reported.
  test.each([
    { amounts: [50, 30, 20], says: ['CNP-002 avertisment'] },
    { amounts: [51, 19, 16, 14], says: ['CNP-001 info'] },
    { amounts: [71, 9, 9, 11], says: ['CNP-001 avertisment', 'CNP-002 avertisment'] },
    { amounts: [40, 25, 20, 15], says: [] },
  ])('CNP: suppliers with shares of $amounts', async ({ amounts, says }) => {
    // The shares add up to 100, so this factor sets the total: 100 gives purchases of 10,000 and
    // 99 gives 9,900, at which the check keeps quiet whatever the shares are.
    const rows = async (lei: number) => {
      const file = emptyBooks();
      // All suppliers use the same invoice number, so invoices have to be told apart by supplier
      // as well. Otherwise the shares would be wrong.
      amounts.forEach((amount, i) => buys(file, `Furnizor ${i}`, amount * lei, 'same number'));
      // A second account of his is no second supplier.
      file.supplier('Furnizor 0', { account_id: '408' });
      return (await rowsOf({ check: verifyConcentrareParteneri }, file)).map((row) => row.slice(0, 2));
    };
    expect((await rows(100)).map((row) => row.join(' '))).toEqual(says);
    // Whoever buys that little depends on nobody.
    expect(await rows(99)).toEqual([]);
  });

  test('CNP-001: who sells a machine once is no supplier that the firm depends on', async () => {
    const file = emptyBooks();
    const rules = async () =>
      (await rowsOf({ check: verifyConcentrareParteneri }, file)).map(([code]) => code);
    // The largest of these is 4,000 of 10,500, or 38%, so the everyday purchases raise nothing by
    // themselves.
    for (const [i, amount] of [4000, 3000, 2000, 1500].entries()) buys(file, `Furnizor ${i}`, amount);
    file.purchase({ supplier: 'Utilaje SRL', lines: [{ account_id: '2131', amount: 90_000 }] });
    // Nor does it depend on who issues its meal tickets.
    file.purchase({ supplier: 'Tichete SA', lines: [{ account_id: '5328', amount: 190_000 }] });
    expect(await rules()).toEqual([]);
    // The same seller now supplies something booked on 6024, and this does count. 590,000 is about
    // 67% even of the 880,500 that all purchases in the file come to.
    file.purchase({ supplier: 'Utilaje SRL', lines: [{ account_id: '6024', amount: 590_000 }] });
    expect(await rules()).toEqual(['CNP-001']);
  });

  test('CNP-002: who issues meal tickets is none of the largest suppliers', async () => {
    const file = emptyBooks();
    // 4,900 is 49% of the 10,000 bought in all. The tickets therefore stay in the total although
    // their issuer is not ranked: without them the share would be 51.6% and CNP-001 would appear.
    for (const [i, amount] of [4900, 4600].entries()) buys(file, `Furnizor ${i}`, amount);
    file.purchase({ supplier: 'Tichete SA', lines: [{ account_id: '5328', amount: 500 }] });
    expect(await rowsOf({ check: verifyConcentrareParteneri }, file)).toEqual([]);
  });

  test('CNP-003: what a shop sells without invoices counts among its sales', async () => {
    const file = emptyBooks();
    file.sale({ customer: 'Atelier Nord SRL', lines: [{ account_id: '707', amount: 20_000 }] });
    const rows = () => rowsOf({ check: verifyConcentrareParteneri }, file);
    expect((await rows()).map(([code]) => code)).toEqual(['CNP-003']);
    // Taken back in part.
    const returns = (customer: string, amount: number) =>
      file.sale({
        customer,
        invoice_type: '381',
        lines: [{ account_id: '707', amount, debit_credit_indicator: 'D' }],
        entry: [debit('707', amount), credit('4111', amount)],
      });
    // The return is taken off both sides: 20,000 - 500 = 19,500 for the customer and for the
    // total.
    returns('Atelier Nord SRL', 500);
    const wholly = '100% din totalul vânzărilor (19.500,00 din 19.500,00 RON)';
    expect((await rows())[0]?.[3]).toContain(wholly);
    // Another returns what he bought a month ago.
    returns('Librăria Veche SRL', 3000);
    expect((await rows())[0]?.[3]).toContain(wholly);
    // Sales without an invoice reach 707 only through the ledger. With 25,000 more, the customer's
    // 19,500 is less than half of what is sold.
    file.post([debit('5311', 25_000), credit('707', 25_000)]);
    expect(await rows()).toEqual([]);
    // Half of all sales, whatever else they pay in advance.
    file.sale({ customer: 'Atelier Nord SRL', lines: [{ account_id: '419', amount: 90_000 }] });
    expect(await rows()).toEqual([]);
  });

  test('CNP-003 and SRD-002: customers without a name are many', async () => {
    const file = emptyBooks();
    const sellTo = (customer: string) => {
      // Three equal round invoices are just what SRD-002 looks for, so one call is enough to
      // trigger it for an ordinary customer.
      for (let i = 0; i < 3; i += 1) file.sale({ customer, lines: [{ account_id: '707', amount: 9000 }] });
    };
    const said = async () => [
      ...(await rowsOf({ check: verifyConcentrareParteneri }, file)),
      ...(await rowsOf({ check: verifySumeRotunde }, file)),
    ];
    // SRD-001 is dropped so that only the two rules named in the title remain to be compared.
    const warned = async () => (await said()).map(([code]) => code).filter((code) => code !== 'SRD-001');
    file.customer('Clienți diverși', { registration_number: '080000000000000' });
    sellTo('Clienți diverși');
    expect(await warned()).toEqual([]);
    // The named customer now has 27,000 of 54,000. Exactly half does not raise CNP-003, but his
    // three equal amounts raise SRD-002.
    sellTo('Atelier Nord SRL');
    expect(await warned()).toEqual(['SRD-002']);
    // 54,000 of 81,000 is 67%, and now the concentration is reported too. The collective
    // customer's sales still count in the total.
    sellTo('Atelier Nord SRL');
    expect(await warned()).toEqual(['CNP-003', 'SRD-002']);
  });

  test('SRD-001: 5 round amounts and more than 40 % of all', async () => {
    const file = emptyBooks();
    // Four of five amounts are round, which is 80%, but the rule also asks for at least five round
    // ones, so the verdict stays ok.
    for (const amount of [1000, 2000, 300, 400, 12.5]) buys(file, supplier, amount);
    const rows = () => rowsOf({ check: verifySumeRotunde }, file);
    expect(await rows()).toEqual([
      [
        'SRD-001',
        'ok',
        'Sume rotunde în facturi primite: 80%',
        '4 din 5 sume facturate (80%) sunt rotunde; sumele egale ale aceluiași partener se numără o dată. ' +
          'Sunt prea puține pentru o concluzie.',
      ],
    ]);
    // The same rent again is no further sum.
    buys(file, supplier, 400);
    // The repeated 400 from the same partner is counted once, so there are still four round
    // amounts.
    expect((await rows()).map(([code, status]) => [code, status])).toContainEqual(['SRD-001', 'ok']);
    // This is the fifth round amount: 5 of 6 is 83.33%, and 1,000, 2,000 and 5,000 are the three
    // multiples of 1,000. The number contains brackets to show that it is escaped in the message.
    buys(file, supplier, 5000, 'F <6>');
    expect(await rows()).toEqual([
      [
        'SRD-001',
        'avertisment',
        'Proporție ridicată sume rotunde în facturi primite',
        expect.stringMatching(
          /^5 din 6 sume facturate \(83,33%\) .* Multiplu de 1\.000 RON: 3\. Exemple: .*, F &lt;6&gt; \(5\.000,00 RON\)\. Pot/,
        ),
        20,
        83.33,
      ],
    ]);
  });

  test('SRD-002: the same round amount three times, with lines and entries of these invoices alone', async () => {
    const file = emptyBooks();
    // Four purchases but only three invoices, because number 6 occurs twice. The expected message
    // accordingly speaks of 3.
    for (const number of ['5', '6', '6', 'A-7']) buys(file, supplier, 100, number);
    for (const number of ['B-1', 'B-2', 'B-3']) buys(file, supplier, 950, number);
    // Another supplier also has a number 5. Neither his lines nor his entry may be listed under
    // the first supplier's invoice.
    buys(file, 'Altul SRL', 33, '5');
    // The digit 5 is part of both 15 and 5B, so a plain text search for it would pull this entry
    // in.
    file.post([debit('604', 1), credit('401', 1)], { description: 'Bonuri 15 și 5B' });
    const [, row] = await rowsOf({ check: verifySumeRotunde }, file);
    expect(row?.slice(0, 3)).toEqual([
      'SRD-002',
      'avertisment',
      'Sumă identică rotundă repetată: 100,00 RON',
    ]);
    const [{ supplier_id } = { supplier_id: '' }] = file.suppliers;
    // The invoice of 100 carries 19 of VAT, hence 119 on 401. The entry's lines are listed in the
    // order of their accounts.
    expect(String(row?.[3]).split('\n').slice(0, 9)).toEqual([
      `3 facturi primite de la Papetărie SRL (${supplier_id}) cu exact aceeași sumă rotundă de 100,00 RON. ` +
        'Sunt livrări sau prestări separate, sau aceeași factură înregistrată de mai multe ori?',
      '',
      '📄 Factura 5 din 01.03.2025 — Total: 100,00 RON',
      '   Conturi facturare:',
      '     604: 100,00 RON (TVA: 19,00) — Servicii',
      '   Note contabile (GLE):',
      '     401 C: 119,00 (01.03.2025) — Factura 5',
      '     4426 D: 19,00 (01.03.2025) — Factura 5',
      '     604 D: 100,00 (01.03.2025) — Factura 5',
    ]);
    expect(row?.[3]).toContain('Factura A-7');
    // A number that everybody uses.
    expect(row?.[3]).not.toContain('… și altele');
    // These entries do name A-7 and its supplier, so they belong to the invoice, but there are too
    // many of them and the list is cut.
    for (let i = 0; i < 20; i += 1) {
      file.post([debit('604', 1), credit('401', 1)], { description: 'Factura A-7', supplier_id });
    }
    const [, again] = await rowsOf({ check: verifySumeRotunde }, file);
    // Splitting into exactly two parts means that the mark for a cut list occurs once, for A-7
    // alone.
    expect(String(again?.[3]).split('     … și altele')).toHaveLength(2);
  });

  test('SRD-002: where several notes are joined to one, each invoice has its own line of it', async () => {
    const file = emptyBooks();
    // The plain number 7 is the delicate one, since it also turns up in the product name and in
    // the date of the entry posted below.
    for (const number of ['A-1', 'A-2', '7']) buys(file, supplier, 100, number);
    // Neither what was bought nor a date names an invoice.
    const bought = { description: 'Model 7' };
    const supplied = { supplier_id: file.supplier(supplier).supplier_id };
    const other = { transaction_date: '2025-03-02', description: 'Chirie 7.03.2025', ...supplied };
    file.post([debit('604', 7, bought), credit('401', 7)], other);
    // This rewrites the books so that the notes of one day share an entry. The optional call does
    // nothing if that name is gone from the table, and the three supplier lines expected under the
    // first invoice guard against that.
    waysToWrite['the notes of a day as one entry']?.(file);
    const [, row] = await rowsOf({ check: verifySumeRotunde }, file);
    const details = String(row?.[3]);
    // The text before the first heading is cut off, which leaves one block of ledger lines for
    // each invoice.
    const [first, ...others] = details.split('Note contabile (GLE):\n').slice(1);
    expect(first?.match(/401 C: 119,00/g)).toHaveLength(3);
    // Under the later invoices the block has to open with the line that names that very invoice,
    // not with the first line of the joined entry.
    expect(others.map((lines) => lines.split('\n')[0]?.trim())).toEqual([
      '401 C: 119,00 (01.03.2025) — Factura A-2',
      '401 C: 119,00 (01.03.2025) — Factura 7',
    ]);
    expect(details).not.toMatch(/Model|Chirie/);
  });

  test('numbers that differ in their signs alone: the first thousand are looked for', async () => {
    const file = emptyBooks();
    file.post([debit('604', 1), credit('401', 1)], { description: 'Factura A-7' });
    const run = startRun((await importFixture(getDatabase(), file)).importId, 0.01);
    // Each number has a different count of blanks between A and 7, so they are all distinct and
    // yet equal to A-7 once the signs are ignored.
    const others = (count: number) =>
      Array.from({ length: count }, (_, i) => ({ invoice_no: `A${' '.repeat(i + 1)}7`, partner: '1' }));
    const named = { invoice_no: 'A-7', partner: '1' };
    // With 999 others ahead, the wanted number is the thousandth and is still searched for. With
    // 1,000 ahead it is one too late and nothing is found.
    expect((await entriesNaming(run, [...others(999), named])).size).toBe(1);
    expect((await entriesNaming(run, [...others(1000), named])).size).toBe(0);
  });

  test('SRD-002: of an invoice and of an entry the first 100 lines are listed', async () => {
    const file = emptyBooks();
    // Each invoice comes to 200 lei in 200 lines, so the three are equal and round, and each has
    // twice as many lines as are shown.
    const lines = Array.from({ length: 200 }, () => ({ account_id: '604', amount: 1 }));
    for (const invoice_no of ['A-1', 'A-2', 'A-3']) file.purchase({ supplier, invoice_no, lines });
    const [, row] = await rowsOf({ check: verifySumeRotunde }, file);
    const details = String(row?.[3]);
    // 300 is 100 for each of the three invoices, once for the invoice lines and once for the
    // ledger lines. Each of these six lists ends with its own mark, hence 6 below.
    expect(details.match(/604: 1,00 RON/g)).toHaveLength(300);
    expect(details.match(/604 D: 1,00/g)).toHaveLength(300);
    expect(details.match(/… și altele/g)).toHaveLength(6);
  });
});

test('SRD-002: rents and subscriptions are the same every month', async () => {
  const file = emptyBooks({ start_date: '2025-01-01', end_date: '2025-03-31' });
  const rent = (invoice_date: string) =>
    file.purchase({ supplier, invoice_date, lines: [{ account_id: '612', amount: 2400 }] });
  const rows = async () => (await rowsOf({ check: verifySumeRotunde }, file)).map(([code]) => code);
  // One invoice of the same amount in each month is the normal rhythm of a rent, so three of them
  // are no finding.
  for (const month of [1, 2, 3]) rent(`2025-0${month}-03`);
  expect(await rows()).toEqual(['SRD-001']);
  // A second invoice in March breaks that rhythm, and the equal amounts are reported.
  rent('2025-03-20');
  expect(await rows()).toEqual(['SRD-001', 'SRD-002']);
});

test('CIP-001: a rent with VAT is for no dwelling, nor what a company lets to a firm without VAT, nor the only one', async () => {
  const rented = async (tax_code: string, header = {}, registration_number?: string) => {
    const file = emptyBooks(header);
    if (registration_number) file.supplier(supplier, { registration_number });
    file.post([debit('641', 4000), credit('421', 4000)]);
    file.purchase({ supplier, lines: [{ account_id: '612', amount: 2500, tax_code }] });
    return (await rowsOf({ check: verifyCheltuieliInteresPersonal }, file))[0]?.slice(0, 2);
  };
  // Each call changes one thing: the second the tax code, the third the company's tax type and the
  // fourth the landlord's number on top of that. Only the first combination is a warning.
  expect(await rented('000000')).toEqual(['CIP-001', 'avertisment']);
  expect(await rented('301104')).toEqual(['CIP-001', 'ok']);
  const small = { company_tax_type: '100020' };
  expect(await rented('000000', small)).toEqual(['CIP-001', 'ok']);
  expect(await rented('000000', small, '032550315290081')).toEqual(['CIP-001', 'ok']);
});

test('CIP-001: the figure of other expenses says what it leaves out', async () => {
  const file = emptyBooks();
  file.post([debit('6588', 6000), credit('401', 6000)]);
  const details = async () => (await rowsOf({ check: verifyCheltuieliInteresPersonal }, file))[0]?.[3];
  expect(await details()).toContain('Alte cheltuieli de exploatare (658): 6.000,00 RON (100%)');
  // Account 6583 is kept out of the figure but not out of the total: 6,000 of 8,000 is 75%. The
  // label has to name the exclusion as soon as there is something to exclude.
  file.post([debit('6583', 2000), credit('2133', 2000)]);
  expect(await details()).toContain('Alte cheltuieli de exploatare (658 fără 6583): 6.000,00 RON (75%)');
});

describe('CIP-003: purchases for a person', () => {
  // Whole words count, with or without diacritics: "Consolat" is no console, "Autocolante"
  // contains no "colanti", and "UPS550VA" contains no "PS5". Goods on 371 are bought to be sold,
  // and overalls with a logo are work clothes. The supplier's name decides only where the
  // description says nothing, so vodka from a perfume shop is still alcohol.
  test.each([
    ['TRICOU DAMA BUMBAC', '6028', supplier, 'Îmbrăcăminte damă/copii'],
    ['TRICOU BUMBAC ALB', '6028', supplier, undefined],
    ['TRICOU DAMA', '371', supplier, undefined],
    ['Pantaloni bărbați salopetă cu siglă', '6028', supplier, undefined],
    ['Pantaloni barbati slim', '6028', supplier, 'Îmbrăcăminte bărbați'],
    ['Masina de spalat rufe', '603', supplier, 'Electrocasnice'],
    ['Consolat', '604', supplier, undefined],
    ['Consola aer conditionat', '604', supplier, undefined],
    ['Consolă de jocuri, neagră', '604', supplier, 'Consolă jocuri'],
    ['Joc pentru consola', '604', supplier, 'Consolă jocuri'],
    ['Acumulator UPS550VA', '604', supplier, undefined],
    ['Consola PS5 Slim', '604', supplier, 'Consolă jocuri'],
    ['Autocolante copii', '604', supplier, undefined],
    ['Colanti copii', '604', supplier, 'Îmbrăcăminte damă/copii'],
    ['Laptop', '604', 'Parfumerie Centru SRL', 'Parfumerie/cosmetice'],
    ['Vodka', '604', 'Parfumerie Centru SRL', 'Alcool'],
  ])('%s on %s from %s: %s', async (description, account_id, name, cat) => {
    const file = emptyBooks();
    file.purchase({
      supplier: name,
      invoice_no: 'F 1',
      lines: [{ account_id, amount: 499.99, description }],
    });
    // A second account of the supplier doubles nothing.
    file.supplier(name, { account_id: '408' });
    file.post([debit('628', 9), credit('401', 9)]);
    const rows = await rowsOf({ check: verifyCheltuieliInteresPersonal }, file);
    const row = rows.at(-1);
    // CIP-001 has to be there exactly when nothing personal was found.
    expect(rows.some(([code]) => code === 'CIP-001')).toBe(!cat);
    // This is built for the silent cases as well, where it would begin with "undefined", but it is
    // compared only if a category is given.
    const found = [
      'CIP-003',
      'info',
      '1 achiziție retail cu profil personal',
      expect.stringContaining(
        `${cat}: „${description}" (fact. F 1, ${name}, cont ${account_id}, 499,99 lei). Necesită`,
      ),
      0,
      499.99,
    ];
    expect(row).toEqual(
      cat ? found : ['CIP-003', 'ok', 'Achiziții retail cu profil personal', expect.any(String)],
    );
  });
});

describe('VCL-001: exempt supplies go to valid VAT numbers', () => {
  let vies: Awaited<ReturnType<typeof startVies>>;
  beforeAll(async () => {
    // The peer knows this single number, so any other one it is asked about comes back as invalid.
    vies = await startVies([{ vat: 'DE123456789' }]);
    // The address is known only after the peer has started, so it has to be set here, before the
    // first check runs.
    settings.outside.vies = vies.url;
  });
  afterAll(() => vies.close());

  const supplies = (...customers: [name: string, vat: string, amount: number, account?: string][]) => {
    const file = emptyBooks();
    // The account defaults to 704, and the tax code with no tax marks the sale as exempt. A
    // customer entry can name another account to step outside the rule.
    for (const [name, registration_number, amount, account_id = '704'] of customers) {
      file.customer(name, { registration_number });
      file.sale({ customer: name, lines: [{ account_id, amount, tax_code: '310307', tax_amount: 0 }] });
    }
    return file;
  };

  test('one row for each invalid number, with all that went to it', async () => {
    // Both spellings of DE999999999 are one number, so 100 + 20 = 120 lands in one row under the
    // first name. The valid number, the supply on 419 and the domestic customer give none,
    // although the number in the 419 case is unknown to the peer as well.
    const file = supplies(
      ['Gut GmbH', '01DE123456789', 70],
      ['Falsch GmbH', '01DE999999999', 100],
      ['Falsch & Sohn', 'DE999999999', 20],
      ['Pe alt cont', '01DE888888888', 5, '419'],
      ['Atelier Nord SRL', '0012345674', 50],
    );
    // A second account row for the same customer must not double his amount when sales are joined
    // to customers.
    file.customer('Falsch GmbH', { account_id: '419', registration_number: '01DE999999999' });
    const rows = await rowsOf({ check: verifyViesClientiScutiti }, file);
    expect(rows).toEqual([
      [
        'VCL-001',
        'avertisment',
        'Livrări IC scutite către client cu cod de TVA INVALID în VIES: Falsch GmbH',
        expect.stringContaining('către Falsch GmbH (DE999999999), în valoare de 120,00 RON, dar'),
        null,
        120,
      ],
    ]);
  });

  test('who stands in no list goes by his number', async () => {
    const file = supplies(['Falsch GmbH', '01DE999999999', 100]);
    // The list is emptied after the sale, so the invoice still carries the number but no name can
    // be found for it. The message shows the number without its 01.
    file.customers = [];
    const [row] = await rowsOf({ check: verifyViesClientiScutiti }, file);
    expect(row?.[3]).toContain('către DE999999999, în valoare');
  });

  test('a service without a verdict accuses nobody', async () => {
    // The peer is shared by this block and the setting is not taken back, so a test added after
    // this one would get no verdict on German numbers either.
    vies.away = { DE: 'MS_UNAVAILABLE' };
    expect(await rowsOf({ check: verifyViesClientiScutiti }, supplies(['X', '01DE999999999', 1]))).toEqual(
      [],
    );
  });
});

test('findings lead to the partner or the invoice that weighs most', async () => {
  const file = emptyBooks();
  const buy = (name: string, invoice_no: string, amount: number, description?: string) =>
    file.purchase({ supplier: name, invoice_no, lines: [{ account_id: '604', amount, description }] });
  buy(supplier, 'A-1', 1000);
  for (const amount of [2000, 3000, 4000]) buy('Altul SRL', `B-${amount}`, amount);
  // At 9,000 this is the largest round amount and also the dearer of the two personal purchases,
  // so two different rules should lead to it.
  buy('Altul SRL', 'B-9', 9000, 'Consola PS5');
  buy('Al treilea SRL', 'C-1', 100, 'Vodka');
  // One import serves three checks, whose results are collected in the order in which they run.
  const { importId } = await importFixture(getDatabase(), file);
  const results = [];
  for (const check of [verifyConcentrareParteneri, verifySumeRotunde, verifyCheltuieliInteresPersonal]) {
    results.push(...(await resultsOf({ check }, importId)));
  }
  const subjects = results
    .filter(({ status }) => status !== 'ok')
    .map(({ cod_regula, subject }) => [cod_regula, subject?.kind, subject?.code]);
  // The second supplier has 18,000 of 19,100 in all, so both concentration rules point to him and
  // not to the one entered first.
  const largest = file.supplier('Altul SRL').supplier_id;
  expect(subjects).toEqual([
    ['CNP-001', 'supplier', largest],
    ['CNP-002', 'supplier', largest],
    ['SRD-001', 'purchase', 'B-9'],
    ['CIP-003', 'purchase', 'B-9'],
  ]);
});
