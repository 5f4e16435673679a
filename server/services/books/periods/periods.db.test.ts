/*
 * Checks against a real database which imports make up the periods of a firm, and what figures
 * those periods give. Questions of choice need bare rows of `imports`, which `holding` writes for
 * a new user each time, so that cases do not mix. Questions of amounts need whole files, sent
 * through `importFixture`. Later uploads in a test build on the earlier ones, so the order of the
 * calls is part of what is tested.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { credit, debit, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import {
  soundCompanies,
  soundFigures,
  soundFile,
  soundMonths,
} from '../../../../test/fixtures/soundBooks/index.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import {
  companiesOf,
  figuresOfPeriod,
  figuresOfPeriods,
  goodsVatOf,
  importAsPeriod,
  periodAfter,
  periodBefore,
  periodsBeside,
  periodsOf,
  periodWith,
  yearToDate,
  type FirmPeriod,
} from '../index.ts';
import { storeMissingTotals } from '../journal/journalTotals.ts';
import { importRecord } from '../record.ts';

beforeAll(migrate);

const db = getDatabase();

/**
 * What a case wants to differ from the defaults in `holding`: a whole, verified file of one firm,
 * with nine entries.
 */
interface File {
  cui?: string;
  name?: string;
  comment?: string;
  part?: [index: number, of: number];
  entries?: number;
  status?: string;
  unfinished?: string;
}

/** Rows of imports alone, months as "2025-01" or "2025-01 2025-03"; the answer finds each by its order. */
async function holding(...files: [months: string, file?: File][]) {
  const userId = await createUser(db);
  const ids: number[] = [];
  for (const [months, file = {}] of files) {
    // A single month is both start and end. "0-0" gives zeros for month and year, which is how an
    // import without a period is written here.
    const [first = '', last = first] = months.split(' ');
    const [[year, month], [endYear, endMonth]] = [first, last].map((one) => one.split('-').map(Number)) as [
      number[],
      number[],
    ];
    const { cui = '12345674', name = 'Exemplu SRL', comment = 'L', part = [1, 1], entries = 9 } = file;
    // `data_import` is the same in all these rows, so that date cannot tell which of two uploads
    // is the later one.
    const { lastInsertRowid } = await db.run(
      `INSERT INTO imports (user_id, filename, data_import, cui, company_name, period_start, period_start_year,
         period_end, period_end_year, header_comment, segment_index, total_segments, total_journal_entries,
         status, unfinished)
       VALUES (?, 'f.xml', '2025-04-01', ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        ...[userId, cui, name, month ?? 0, year ?? 0, endMonth ?? 0, endYear ?? 0, comment, ...part, entries],
        ...[file.status ?? 'verified', file.unfinished ?? null],
      ],
    );
    ids.push(lastInsertRowid);
  }
  // Writes periods as short text: first and last month, once if they are the same, then the places
  // of the files counted from 1. "2025-01: 3+1" is January made of the third file followed by the
  // first. An import that `holding` did not write would show as 0.
  const told = (periods: FirmPeriod[]) =>
    periods.map(({ months, imports }) => {
      const files = imports.map(({ id }) => ids.indexOf(id) + 1).join('+');
      return `${[...new Set([months[0], months.at(-1)])].join(' ')}: ${files}`;
    });
  return { userId, ids, told };
}

// Where files overlap, no month may count twice. A quarter gives way if its three months have
// files of their own; if March has none, the quarter stays and the files of January and February
// go. A segment sent again replaces its earlier copy, and segments stand by their index, not by
// upload: hence 3+1. A later upload that failed or is being deleted does not displace the good
// one, but an imported file whose run is unfinished still counts if it is alone.
test.each<[what: string, files: [string, File?][], periods: string[]]>([
  [
    'months written with and without RO and zeros',
    [
      ['2025-02', { cui: 'RO12345674' }],
      ['2025-01'],
      ['2025-03', { cui: '0012345674' }],
      ['2025-01', { cui: '2345674' }],
      ['2025-04', { cui: '012345674' }],
    ],
    ['2025-01: 2', '2025-02: 1', '2025-03: 3', '2025-04: 5'],
  ],
  ['a month uploaded again', [['2025-01'], ['2025-01']], ['2025-01: 2']],
  [
    'what is not whole, or on its way out',
    [
      ['2025-01'],
      ['2025-01', { status: 'processing' }],
      ['2025-01', { status: 'error' }],
      ['2025-01', { unfinished: 'deletion' }],
      ['2025-01', { status: 'imported', unfinished: 'run' }],
      ['2025-02', { status: 'imported', unfinished: 'run' }],
    ],
    ['2025-01: 1', '2025-02: 6'],
  ],
  [
    'a quarter beside its months',
    [['2025-01'], ['2025-02'], ['2025-03'], ['2025-01 2025-03']],
    ['2025-01: 1', '2025-02: 2', '2025-03: 3'],
  ],
  [
    'a quarter whose March has no file of its own',
    [['2025-01 2025-03'], ['2025-01'], ['2025-02'], ['2025-04']],
    ['2025-01 2025-03: 1', '2025-04: 4'],
  ],
  [
    'files of assets and stocks',
    [
      ['2025-01'],
      ['2025-01', { comment: 'C', entries: 0 }],
      ['2025-01 2025-12', { comment: 'A', entries: 0 }],
    ],
    ['2025-01: 1'],
  ],
  [
    'the segments of one file, the first of them sent again',
    [
      ['2025-01', { part: [2, 2] }],
      ['2025-01', { part: [1, 2] }],
      ['2025-01', { part: [1, 2] }],
    ],
    ['2025-01: 3+1'],
  ],
  ['a segment beside the whole file', [['2025-01'], ['2025-01', { part: [2, 2] }]], ['2025-01: 1']],
  ['a file across a new year', [['2024-11 2025-01'], ['0-0']], ['2024-11 2025-01: 1']],
])('%s', async (_, files, expected) => {
  // Asked with RO although most rows lack it: the prefix and leading zeros make no difference.
  // 2345674 is another firm, so the fourth file of the first case is missing from its answer.
  const { userId, told } = await holding(...files);
  expect(told(await periodsOf(userId, 'RO12345674'))).toEqual(expected);
});

// RO1 and 1 are one firm, named as in its February file, with the entity decoded. A firm with a
// stock file alone and a file without a code give no company. Șoimul comes before Zimbrul, so the
// order is not that of upload.
test('the companies of a user', async () => {
  const { userId, told } = await holding(
    ['2025-02', { cui: 'RO1', name: 'Zimbrul &amp; Fiii SRL' }],
    ['2025-01', { cui: '1', name: 'Zimbrul SRL' }],
    ['2025-01', { cui: '2', name: 'Șoimul SRL' }],
    ['2025-01', { cui: '3', name: 'Doar stocuri SRL', comment: 'C' }],
    ['2025-01', { cui: '', name: 'Fără cod SRL' }],
  );
  expect((await companiesOf(userId)).map(({ cui, name, periods }) => [cui, name, told(periods)])).toEqual([
    ['2', 'Șoimul SRL', ['2025-01: 3']],
    ['1', 'Zimbrul & Fiii SRL', ['2025-01: 2', '2025-02: 1']],
  ]);
});

test('the year to date of an import, and its neighbours', async () => {
  const { userId, ids, told } = await holding(
    ['2024-12'],
    ['2025-01', { cui: 'RO12345674' }],
    ['2025-02'],
    // It has no month of its own for March, but ends after February.
    ['2025-01 2025-03'],
    ['2025-05'],
    ['2025-01', { cui: '' }],
  );
  const records = await Promise.all(ids.map((id) => importRecord(id)));
  const toDate = await Promise.all(records.map(async (record) => told(await yearToDate(record))));
  // February's own year to date keeps the monthly files, since the quarter ends after it. Seen
  // from the quarter or from May, the quarter stands in for January and February. The import
  // without a code has no neighbours and gets only itself. December 2024 is left out of the
  // comparison.
  expect(toDate.slice(1)).toEqual([
    ['2025-01: 2'],
    ['2025-01: 2', '2025-02: 3'],
    ['2025-01 2025-03: 4'],
    ['2025-01 2025-03: 4', '2025-05: 5'],
    ['2025-01: 6'],
  ]);

  const periods = await periodsOf(userId, '12345674');
  const [december, quarter, may] = periods;
  expect(quarter).toMatchObject({ firstDay: '2025-01-01', lastDay: '2025-03-31' });
  // `toBe` asks for the very object from the list. A month inside the quarter is enough to find
  // it.
  expect(periodWith(periods, '2025-02')).toBe(quarter);
  expect(december && periodAfter(periods, december)).toBe(quarter);
  expect(quarter && periodBefore(periods, quarter)).toBe(december);
  // April is missing.
  expect(may && periodBefore(periods, may)).toBeUndefined();
});

describe('the figures of a period', () => {
  test.each(Object.keys(soundCompanies) as (keyof typeof soundCompanies)[])(
    'are those of the sound books of %s, whatever else was uploaded',
    async (company) => {
      const userId = await createUser(db);
      const months = soundMonths.map((month) => soundFile(company, month));
      for (const file of months) await importFixture(db, file, { userId });
      // The expected amounts come from the fixtures' own reckoning, not from the code under test.
      // A year has twelve such periods, as each file covers one month.
      const expected = soundMonths.map((month) => {
        const { revenues, expenses, result, vat, accounts } = soundFigures(company, month);
        return { revenue: revenues, expenses, result, vat, perYear: 12, bank: accounts['5121']?.closing };
      });
      const figures = async () => {
        // Also guards against a second firm: a code written in another way must not split the
        // company in two.
        const [firm, ...others] = await companiesOf(userId);
        expect(others).toEqual([]);
        const all = await figuresOfPeriods(firm?.periods ?? [], { balances: ['5121'] });
        return all.map(({ revenue, expenses, result, vat, perYear, balances }) => {
          // The fixture gives one signed closing balance, so the credit side is taken off the
          // debit side.
          const bank = balances['5121'].sfd - balances['5121'].sfc;
          return { revenue, expenses, result, vat, perYear, bank };
        });
      };
      expect(await figures()).toEqual(expected);

      const [august, september] = months;
      if (!august || !september) throw new Error('No months');
      // Read before the header is changed, so the two files made further down keep the code as it
      // was first written.
      const { cui } = august.header;
      august.header.cui = `RO${cui.replace(/^0+/, '')}`;
      await importFixture(db, august, { userId });
      // August and September have files of their own, so this quarter must be passed over; its
      // sale of 5 would otherwise show in the revenue.
      const quarter = emptyBooks({ cui, start_date: '2025-08-01', end_date: '2025-09-30' });
      quarter.post([debit('4111', 5), credit('707', 5)]);
      await importFixture(db, quarter, { userId });
      await importFixture(db, emptyBooks({ cui, header_comment: 'A', start_date: '2025-08-01' }), { userId });
      expect(await figures()).toEqual(expected);
    },
  );

  // Turnover adds up over segments but balances do not: the same file twice gives expenses of 100
  // + 100 = 200, while account 421 closes at 100, as its second listing is skipped. Three months
  // make `perYear` 12 / 3 = 4.
  test('add up over its segments, and tell how many such periods make a year', async () => {
    const file = emptyBooks({ start_date: '2025-01-01', end_date: '2025-03-31' });
    file.post([debit('641', 100), credit('421', 100)]);
    const ids = [(await importFixture(db, file)).importId, (await importFixture(db, file)).importId];
    const [first, second] = await Promise.all(ids.map((id) => importRecord(id)));
    if (!first || !second) throw new Error('No imports');
    // Put together by hand, because two uploads of the same whole file would count as one
    // replacing the other, not as segments.
    const period = { ...importAsPeriod(first), imports: [first, second] satisfies FirmPeriod['imports'] };
    // Both bring the whole list of accounts.
    expect(await figuresOfPeriod(period, { balances: ['42'], turnover: ['641'] })).toEqual({
      revenue: 0,
      expenses: 200,
      result: -200,
      perYear: 4,
      vat: { collected: 0, deductible: 0, due: 0 },
      balances: { '42': { sid: 0, sic: 0, sfd: 0, sfc: 100 } },
      turnover: { '641': { debit: 200, credit: 0 } },
    });
  });

  // Collected is 21 - 2.1 + 7 = 25.9 and deductible 7 + 3 = 10, so 15.9 is due. The debits of 4427
  // and credits of 4426 that only settle the VAT must stay out, or both would come to nothing.
  test('leave out the settlement of VAT, however it is written, in older imports too', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    file.post([debit('4111', 121), credit('707', 100), credit('4427', 21)]);
    // A credit note, and VAT that the buyer owes.
    file.post([debit('707', 10), debit('4427', 2.1), credit('4111', 12.1)]);
    file.post([debit('4426', 7), credit('4427', 7)]);
    // Settles the 7 of both accounts against each other; the next entry moves the remaining 21 -
    // 2.1 = 18.9 to 4423.
    file.post([debit('4427', 7), credit('4426', 7)]);
    file.post([debit('4427', 18.9), credit('4423', 18.9)]);
    // A day's notes as one entry.
    file.post([debit('4426', 3), debit('628', 9), credit('401', 12), debit('4424', 3), credit('4426', 3)]);
    const { importId } = await importFixture(db, file);
    // Reads the record anew at each call, so it sees what the updates below have changed.
    const vat = async () => (await figuresOfPeriod(importAsPeriod(await importRecord(importId)))).vat;
    const expected = { collected: 25.9, deductible: 10, due: 15.9 };
    expect(await vat()).toEqual(expected);
    // Brings the import back to a state without usable totals. With these debits left at zero,
    // deductible VAT could not come to 10, so the right answer proves that the totals were worked
    // out again.
    await db.run('UPDATE rulaje_fara_inchidere SET rulaj_debit = 0 WHERE import_id = ?', [importId]);
    await db.run('UPDATE imports SET journal_totals = NULL WHERE id = ?', [importId]);
    expect(await vat()).toEqual(expected);

    // Spoiled once more, since the last reading has put the totals right; this time
    // `storeMissingTotals` has to do it.
    await db.run('UPDATE rulaje_fara_inchidere SET rulaj_debit = 0 WHERE import_id = ?', [importId]);
    await db.run('UPDATE imports SET journal_totals = NULL WHERE id = ?', [importId]);
    await storeMissingTotals();
    // Looked at before `vat` is called, which would fill in missing totals by itself and hide that
    // nothing had been stored.
    const stored = await db.get('SELECT journal_totals FROM imports WHERE id = ?', [importId]);
    expect(stored).toEqual({ journal_totals: expect.any(Number) });
    expect(await vat()).toEqual(expected);
  });
});

// Spreading 150,000 rows into one `push` can exceed the limit on arguments, which is why
// `goodsVatOf` adds them one by one.
test('a period may have more accounts of VAT on goods than a call takes values', async () => {
  const { ids } = await holding(['2025-01']);
  const period = { imports: ids.map((id) => ({ id })) };
  expect((await goodsVatOf([period]))(period).size).toBe(0);
  // The codes differ by their number and the last 1 is `tva_marfuri`, so each account counts as
  // used for goods alone and the set must be as large as the list.
  const accounts = Array.from({ length: 150_000 }, (_, n) => [ids[0] ?? 0, `4428${n}`, 1, 1, 1]);
  const columns = ['import_id', 'account_id', 'rulaj_debit', 'rulaj_credit', 'tva_marfuri'];
  await db.bulkInsert('rulaje', columns, accounts);
  expect((await goodsVatOf([period]))(period).size).toBe(accounts.length);
});

// Without months there is nothing to order or join by, so the answer is one period with empty days
// that holds the import itself. January of the same firm must not be drawn in.
test('an import that names no period stands for itself', async () => {
  const { ids } = await holding(['0-0'], ['2025-01']);
  const record = await importRecord(ids[0] ?? 0);
  for (const periods of [await periodsBeside(record), await yearToDate(record)]) {
    expect(periods).toEqual([{ months: [], firstDay: '', lastDay: '', imports: [record] }]);
  }
});
