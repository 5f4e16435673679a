/*
 * Holds the analyses to figures known beforehand: first over whole sound books, whose expected
 * figures come from the fixtures, then over small ledgers that set off one rule at a time. Ledgers
 * are imported into a migrated database and the analyses get the import's id; where periods are
 * compared, the files share a user. An entry reads debit account, credit account, amount, and in
 * balances a credit is negative.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { ledgerFile, type Ledger } from '../../../test/fixtures/ledgerFile.ts';
import { figuresOf } from '../../../test/fixtures/soundBooks/figures.ts';
import { soundFile, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { round2 } from '../../utils/money.ts';
import { runAllVerifications } from '../corelatii/index.ts';
import { addResult, Results, type ResultStatus } from '../corelatii/results.ts';
import { saveFindings } from '../corelatii/storedResults.ts';
import { auditProbability, generateAnafRecommendations } from './auditProbability.ts';
import { breakEven } from './breakEven.ts';
import { dailyHeatmap } from './heatmap.ts';
import { narrativeReport } from './narrative.ts';
import { optimisationIdeas } from './optimisation.ts';
import { financialRatios, semaphore } from './ratios.ts';

const db = getDatabase();
beforeAll(migrate);

const importOf = async (ledger: Ledger) => (await importFixture(db, ledgerFile(ledger))).importId;
const quarter = { start_date: '2025-01-01', end_date: '2025-03-31' };

describe('of sound books every analysis has the same figures', () => {
  const books = [
    ...(['trading', 'services'] as const).map((firm) => ({
      firm,
      files: () => soundMonths.map((month) => soundFile(firm, month)),
    })),
    ...Object.keys(smallFirms).map((firm) => ({ firm, files: () => smallFiles(firm as SmallFirm) })),
  ];
  test.each(books)('$firm', async ({ files }) => {
    const userId = await createUser(db);
    // Results by calendar year, since the break-even point gives its profit since January, while
    // the other analyses are held to the period alone.
    const year = new Map<string, number>();
    for (const file of files()) {
      const { revenues, expenses, result, vat } = figuresOf(file);
      const endOfYear = file.months().at(-1)?.slice(0, 4) ?? '';
      // Rounded at each step, or leftovers such as 0.1 + 0.2 = 0.30000000000000004 would fail the
      // exact comparison below.
      year.set(endOfYear, round2((year.get(endOfYear) ?? 0) + result));
      const { importId } = await importFixture(db, file, { userId });
      await runAllVerifications(importId);

      const { metrics, sectiuni } = await narrativeReport(importId);
      expect(metrics).toMatchObject({
        venituri: revenues,
        cheltuieli: expenses,
        profit: result,
        tvaColectat: vat.collected,
        tvaDeductibil: vat.deductible,
        tvaDePlata: vat.due,
      });
      // No text may show a value that could not be worked out, nor two spaces or nothing at all
      // where a word fell out.
      expect(sectiuni.filter(({ continut }) => /NaN|undefined|null|Infinity| {2}|^$/.test(continut))).toEqual(
        [],
      );
      const ideas = await optimisationIdeas(importId);
      expect(ideas).toMatchObject({ venituri: revenues, cheltuieli: expenses, profit: result });
      const { components } = await financialRatios(importId);
      // Adding 0 turns -0 into 0: a result of -0.4 rounds to -0, which the matcher tells apart
      // from 0.
      expect(components).toMatchObject({ venituri: Math.round(revenues), profit: Math.round(result) + 0 });
      expect((await breakEven(importId)).profit).toBe(year.get(endOfYear));
    }
  });
});

describe('ratios', () => {
  const bands = { red: { min: 0.8 }, yellow: { min: 1.2 } };
  test.each([
    [null, 'gri'],
    [0.8, 'roșu'],
    [0.81, 'galben'],
    [1.2, 'galben'],
    [1.21, 'verde'],
  ])('a current ratio of %s is "%s"', (value, light) => {
    expect(semaphore(value, bands)).toBe(light);
  });

  test('hold a year of profit against a year’s bands, and see that the equity is used up', async () => {
    // The groups end in one flat list, so the checks below go by position; a ratio added or moved
    // shifts the indexes.
    const lights = async (closing: Record<string, number>, entries: Ledger['entries']) =>
      (await financialRatios(await importOf({ closing, entries }))).ratiouri.flatMap(({ ratii }) =>
        ratii.map(({ valoare, semafor }) => [valoare, semafor]),
      );
    // Assets and equity both come to 1000, so 10 * 12 / 1000 = 0.12 twice, while the margin of 10
    // on 10 is not scaled up.
    const sound = await lights({ 5121: 1000, 1012: -990, 121: -10 }, [['5121', '704', 10]]);
    // 10 lei of a month are 120 lei of a year.
    expect(sound.slice(6)).toEqual([
      [1, 'verde'],
      [0.12, 'verde'],
      [0.12, 'verde'],
    ]);
    // Equity is 200 - 700 = -500. Debts of 1500 over it give -3, and the loss of 700 * 12 = 8400
    // gives -8400 / -500 = 16.8: two negatives make a fine-looking number, which must be red all
    // the same.
    const indebted = await lights({ 5121: 1000, 401: -1500, 1012: -200, 121: 700 }, [['628', '401', 700]]);
    expect(indebted[4]).toEqual([-3, 'roșu']);
    expect(indebted[8]).toEqual([16.8, 'roșu']);
  });
});

describe('the break-even point', () => {
  test('splits costs by account, discounts lowering those of goods', async () => {
    // Of 1000 in revenue, 480 go to variable costs, which leaves 0.52 of each leu for the fixed
    // ones: 270 / 0.52 = 519.23. The margin of safety is (1000 - 519.23) / 1000 = 48.08 percent.
    const result = await breakEven(
      await importOf({
        entries: [
          ['5121', '707', 1000],
          ['607', '371', 500],
          ['401', '609', 100],
          ['641', '421', 200],
          ['628', '401', 100],
          ['665', '5121', 50],
        ],
      }),
    );
    expect(result).toMatchObject({
      venituri_totale: 1000,
      costuri_fixe: 270,
      costuri_variabile: 480,
      break_even_revenue: 519.23,
      margin_of_safety: 48.08,
      profit: 250,
      peste_prag: true,
      ytd: { an: 2025, pana_la_luna: 3, nr_importuri: 1 },
    });
    // Only accounts that vary as a whole are listed, 500 - 100 = 400; the other 80 are the
    // variable share of accounts that are split.
    expect(result.detalii_variabile.map(({ cont, valoare }) => [cont, valoare])).toEqual([
      ['607', 500],
      ['609', -100],
    ]);
    // The chart ends at 1.3 times the revenue: 270 + 0.48 * 1300 = 894.
    expect(result.chart_data.at(-1)).toEqual({ revenue: 1300, total_cost: 894, fixed_cost: 270 });
  });

  // Without revenue there is no share to work out, and with goods of 150 sold for 100 each sale
  // adds to the loss. Both give 0 instead of an endless or negative point.
  test.each<[string, Ledger['entries']]>([
    ['without revenue', [['641', '421', 200]]],
    [
      'when goods cost more than they bring',
      [
        ['5121', '707', 100],
        ['607', '371', 150],
      ],
    ],
  ])('is out of reach %s', async (_, entries) => {
    expect(await breakEven(await importOf({ entries }))).toMatchObject({
      break_even_revenue: 0,
      margin_of_safety: 0,
      peste_prag: false,
    });
  });
});

test('the probability of an inspection weighs a month as a twelfth of a year', async () => {
  // 4426 has 100 to deduct and nothing is collected. The margin is (100,000 - 95,500) / 100,000 =
  // 4.5 percent. A month of 100,000 stands for 1,200,000 a year, which sets the size of the firm.
  const importId = await importOf({
    closing: { 5311: 150_000 },
    entries: [
      ['5311', '707', 100_000],
      ['607', '371', 95_500],
      ['4426', '401', 100],
    ],
  });
  const { factori, probabilitate, scor_total, nivel_risc } = await auditProbability(importId);
  expect(factori.filter(({ scor }) => scor > 0).map(({ factor, scor }) => [factor, scor])).toEqual([
    ['Raport TVA deductibil / colectat', 15],
    ['Marja de profit', 8],
    ['Dimensiunea firmei', 3],
  ]);
  expect([scor_total, probabilitate, nivel_risc]).toEqual([26, 27, 'scăzut']);

  const margin = async (ledger: Ledger) =>
    (await auditProbability(await importOf(ledger))).factori.find((one) => one.factor === 'Marja de profit');
  // Spends 500 to earn 10, a loss of 490. The same costs without revenue score nothing, but 50,000
  // without revenue score 15 again.
  const loss: Ledger['entries'] = [
    ['628', '401', 500],
    ['5121', '704', 10],
  ];
  expect(await margin({ entries: loss })).toMatchObject({ scor: 15 });
  // Who rests, or has only begun, pays a bookkeeper; much that is spent for nothing is another matter.
  expect(await margin({ entries: [['628', '401', 500]] })).toMatchObject({ scor: 0 });
  expect(await margin({ entries: [['628', '401', 50_000]] })).toMatchObject({ scor: 15 });
  // The same loss scores nothing in these three: the first two are told by the name of the
  // company, the third by its opening balances.
  for (const ledger of [
    { header: { company_name: 'Asociația Prietenii Muzeului' } },
    { header: { company_name: 'Moara Veche SRL - în lichidare' } },
    { opening: { 1012: -200 } },
  ]) {
    expect(await margin({ ...ledger, entries: loss })).toMatchObject({ scor: 0 });
  }

  const factor = { factor: 'A', valoare: '', explicatie: '', max: 15 };
  // Advice goes by the share of the maximum: 12 of 15 is urgent, 8 of 15 important, 7 of 15 brings
  // none. The size of the firm brings none even at 15 of 15, and one general line closes the list.
  expect(
    generateAnafRecommendations(
      [
        ...[12, 8, 7].map((scor) => ({ ...factor, scor })),
        { ...factor, factor: 'Dimensiunea firmei', scor: 15 },
      ],
      50,
    ),
  ).toEqual([
    '🔴 A — prioritate urgentă',
    '🟠 A — prioritate importantă',
    expect.stringMatching(/^🔴 Recomandare generală/),
  ]);
});

test('a month that bears the tax of a quarter is no loss of the firm', async () => {
  const userId = await createUser(db);
  // Imports a month and joins what two analyses say of it, the factor first and the last section
  // of the narrative after it, so one pattern checks that both agree.
  const said = async (month: string, ...entries: [string, string, number][]) => {
    const file = emptyBooks({ start_date: `2025-${month}-01`, end_date: `2025-${month}-28` });
    file.account('1012').opening_credit_balance = 200;
    for (const [to, from, amount] of entries) file.post([debit(to, amount), credit(from, amount)]);
    const { importId } = await importFixture(db, file, { userId });
    await runAllVerifications(importId);
    const { factori } = await auditProbability(importId);
    const { sectiuni } = await narrativeReport(importId);
    const about = factori.find(({ factor }) => factor === 'Marja de profit')?.explicatie;
    return `${about} ${sectiuni.at(-1)?.continut}`;
  };
  await said('01', ['4111', '704', 50_000]);
  const withTax: [string, string, number][] = [
    ['4111', '704', 1000],
    ['691', '4411', 8000],
  ];
  // February alone is 1000 - 8000 = -7000, but since January the firm has 50,000 - 7000 = 43,000.
  expect(await said('02', ...withTax)).not.toContain('pe pierdere');
  // Costs of 60,000 turn the year to 43,000 - 60,000 = -17,000, and the 1000 that April earns
  // leave it at -16,000: a loss since January, though not in the month.
  await said('03', ['628', '401', 60_000]);
  expect(await said('04', ['4111', '704', 1000])).toMatch(
    /pe pierdere de la începutul anului .*pe pierdere de la începutul anului/,
  );
  // May is missing, so June stands alone and before tax: it earns 1000 and the 8000 are left out.
  expect(await said('06', ...withTax)).not.toContain('pe pierdere');
  // Alone again, with 10 - 500 = -490, so the text speaks of the month and not of the year.
  expect(await said('09', ['4111', '704', 10], ['628', '401', 500])).toMatch(
    /pe pierdere în această lună .*pe pierdere în această lună/,
  );
});

test('what the checks only mention is no alert', async () => {
  const importId = await importOf({ entries: [['5121', '704', 10]] });
  const alerts = async (...statuses: ResultStatus[]) => {
    const results = new Results();
    for (const status of statuses) addResult(results, 'Alerte', 'A', 'ALR-001', status);
    // Saving again for the same import replaces what was there, or the last case would count 3
    // alerts.
    await saveFindings(importId, 'Alerte', [...results]);
    return (await auditProbability(importId)).factori.find(({ factor }) => factor === 'Alerte antifrauda');
  };
  expect(await alerts('info', 'ok')).toMatchObject({ valoare: '0 alerte', scor: 0 });
  expect(await alerts('info', 'avertisment')).toMatchObject({ valoare: '1 alertă', scor: 3 });
  expect(await alerts('eroare', 'avertisment')).toMatchObject({ valoare: '2 alerte', scor: 6 });
});

test('the heatmap tells a day that stands out, and days that are none', async () => {
  const usual = Array.from({ length: 12 }, (_, i): [string, string, number, string] => [
    '5121',
    '704',
    100,
    `2025-03-${String(i + 3).padStart(2, '0')}`,
  ]);
  const importId = await importOf({
    entries: [
      ...usual,
      ['5121', '704', 900, '2025-03-20'],
      ['5121', '704', 400, '2025-03-20'],
      ['5121', '704', 50, '2025-02-31'],
    ],
  });
  // The two entries of the 20th make one day of 1300, and 31 February is left out: 2500 / 13 =
  // 192.31. The standard deviation over the 13 days is about 319.8, so the score is (1300 -
  // 192.31) / 319.8 = 3.46.
  const heatmap = await dailyHeatmap(importId);
  expect(heatmap.summary).toEqual({
    total_zile: 13,
    weekend_count: 2,
    high_risk_days: 1,
    max_day: { date: '2025-03-20', total: 1300, count: 2, is_weekend: false, risk_level: 4, z_score: 3.46 },
    medie_zilnica: 192.31,
  });
  // A Friday and the Saturday after it.
  expect(heatmap.days.slice(4, 6).map(({ risk_level }) => risk_level)).toEqual([1, 2]);

  // As an import from before the table of days.
  await db.run('DELETE FROM zile_jurnal WHERE import_id = ?', [importId]);
  await db.run('UPDATE imports SET journal_totals = 1 WHERE id = ?', [importId]);
  // With the table of days emptied, the same answer has to come from the rest of the import, again
  // without 31 February.
  expect(await dailyHeatmap(importId)).toEqual(heatmap);
});

describe('ideas', () => {
  // The whole list is compared, in order, so an idea too many fails as well as one that is
  // missing.
  const titles = async (ledger: Ledger) =>
    (await optimisationIdeas(await importOf(ledger))).idei.map(
      ({ titlu, prioritate }) => `${prioritate} ${titlu}`,
    );
  const capital = '⚠️ Capital propriu sub 50% din capitalul social — risc dizolvare';
  const tickets = 'ridicată Acordare tichete de masă angajaților';

  // Several cases differ from a neighbour in one thing. Capital of 1000 with old losses of 600 on
  // 117 leaves 400, less than half, and is urgent; the same 600 on 121 says nothing during the
  // year, but does in December. Cash of 50,000 is silent and 200,000.01 speaks.
  test.each<{ name: string; ledger: Ledger; says: string[] }>([
    { name: 'none of an empty month', ledger: {}, says: [] },
    { name: 'tickets for salaries', ledger: { entries: [['641', '421', 8000]] }, says: [tickets] },
    {
      name: 'not where they stand on 642',
      ledger: {
        entries: [
          ['641', '421', 8000],
          ['642', '5328', 800],
        ],
      },
      says: [],
    },
    { name: 'cash up to the limit', ledger: { closing: { 5311: 50_000 } }, says: [] },
    {
      name: 'cash above it',
      ledger: { closing: { 5311: 200_000.01 } },
      says: ['ridicată Sold numerar excesiv — oportunitate depozit bancar'],
    },
    {
      name: 'equity that old losses have used up',
      ledger: { closing: { 1012: -1000, 117: 600 } },
      says: [`urgentă ${capital}`],
    },
    {
      name: 'not that of the running year alone',
      ledger: { closing: { 1012: -1000, 121: 600 } },
      says: [],
    },
    {
      name: 'but at its end',
      ledger: { header: { start_date: '2025-12-01' }, closing: { 1012: -1000, 121: 600 } },
      says: [`urgentă ${capital}`],
    },
    {
      name: 'not where buildings were revalued',
      ledger: { closing: { 1012: -1000, 117: 600, 105: -5000 } },
      says: [],
    },
    {
      name: 'a loss, for five years',
      ledger: { closing: { 121: 1000.01 } },
      says: ['ridicată Recuperare pierdere fiscală pe 5 ani'],
    },
    {
      name: 'not where turnover is taxed',
      ledger: { entries: [['698', '4418', 10]], closing: { 121: 1000.01 } },
      says: [],
    },
    {
      name: 'leasing instead of a rent',
      ledger: { entries: [['612', '401', 20_000]] },
      says: ['medie Evaluare leasing financiar vs operațional'],
    },
    {
      name: 'a lease with instalments',
      ledger: { entries: [['167', '404', 900]], closing: { 167: -20_000 } },
      says: ['informativă Evaluare optimizare leasing financiar'],
    },
    { name: 'a deposit is none', ledger: { closing: { 167: -20_000 } }, says: [] },
    {
      name: 'not where there is no profit to deduct it from',
      ledger: {
        entries: [
          ['612', '401', 20_000],
          ['698', '4418', 10],
        ],
      },
      says: [],
    },
    {
      name: 'dividends',
      ledger: { entries: [['5121', '704', 20_000]], closing: { 1012: -200, 121: -20_000 } },
      says: ['medie Distribuire dividende interimare'],
    },
    {
      name: 'none before old losses are covered, whatever the reserves',
      ledger: {
        entries: [['5121', '704', 20_000]],
        closing: { 1012: -200, 121: -20_000, 117: 200_000, 1068: -300_000 },
      },
      says: [],
    },
  ])('$name', async ({ ledger, says }) => {
    expect(await titles(ledger)).toEqual(says);
  });

  // An entry on 691 marks who pays profit tax. With 698, or with no tax in the month, the text
  // keeps to what holds for the employees.
  test.each([
    ['profit tax', [['691', '4411', 10]], 'cheltuială deductibilă suplimentară'],
    ['tax on turnover', [['698', '4418', 10]], 'pentru angajați, fără CAS'],
    ['neither, between two quarters', [], 'pentru angajați, fără CAS'],
  ] satisfies [string, Ledger['entries'], string][])(
    'tickets promise a deduction only to who pays profit tax: %s',
    async (_, taxes, promise) => {
      const ledger: Ledger = { entries: [['641', '421', 8000], ...taxes] };
      const [idea] = (await optimisationIdeas(await importOf(ledger))).idei;
      expect(idea?.impact).toContain(promise);
    },
  );

  test.each([
    ['2024', 8],
    ['2025', 10],
    ['2026', 16],
  ])('dividends of %s are taxed with %d percent', async (year, rate) => {
    // The 3 bani are lost in rounding: 10 percent of 20,000.03 is 2000.003, told as 2.000. That is
    // why 200 * rate below is enough to work out the expected tax.
    const ledger: Ledger = {
      header: { start_date: `${year}-03-01`, end_date: `${year}-03-31` },
      closing: { 1012: -200, 121: -20_000.03 },
      entries: [['5121', '704', 20_000.03]],
    };
    const [idea] = (await optimisationIdeas(await importOf(ledger))).idei;
    const tax = (200 * rate).toLocaleString('ro-RO');
    expect(idea?.impact).toContain(`(impozit dividende ${rate}% ~${tax} RON)`);
  });
});

describe('the narrative report', () => {
  test('compares with the latest earlier period of the same length', async () => {
    const userId = await createUser(db);
    const store = async (header: Ledger['header'], revenue: number) =>
      (await importFixture(db, ledgerFile({ header, entries: [['5121', '704', revenue]] }), { userId }))
        .importId;
    // Neither this nor the next can be compared with February: one is later, the other is a
    // quarter and not a month.
    await store({ start_date: '2025-05-01' }, 9000);
    await store({ start_date: '2024-10-01', end_date: '2024-12-31' }, 5000);
    const february = await store({ start_date: '2025-02-01', end_date: '2025-02-28' }, 1300);
    const without = await narrativeReport(february);
    expect(without.sectiuni.map(({ titlu }) => titlu)).not.toContain('Comparație cu perioada anterioară');
    // Comes in after February and still counts as the earlier period: 1000 to 1300 is 30 percent
    // more. Neither month has costs, hence the constant ones.
    await store({ start_date: '2025-01-01', end_date: '2025-01-31' }, 1000);
    const { sectiuni } = await narrativeReport(february);
    expect(sectiuni[1]?.continut).toBe(
      'Față de perioada anterioară (1/2025), veniturile au crescut cu 30,0% — o creștere semnificativă. Cheltuielile au rămas constante.',
    );
  });
});

test('nothing changes when a month comes again, its quarter too, or its code gets an RO', async () => {
  const userId = await createUser(db);
  const month = (number: number, cui?: string) => ({
    start_date: `2025-0${number}-01`,
    end_date: `2025-0${number}-28`,
    ...(cui && { cui }),
  });
  const store = async (header: Ledger['header'], revenue: number) =>
    (await importFixture(db, ledgerFile({ header, entries: [['5121', '704', revenue]] }), { userId }))
      .importId;
  const { cui } = auditFile().header;
  await store(month(1), 1000);
  const february = await store(month(2), 1300);
  const told = async () => {
    const { ytd, ...figures } = await breakEven(february);
    return [ytd?.nr_importuri, figures, (await narrativeReport(february)).sectiuni];
  };
  const before = await told();
  await store(month(1, `RO${cui.replace(/\D/g, '')}`), 1000);
  // Covers both months at once. Were it added to them or put in their place, its 9000 would change
  // the figures.
  await store({ start_date: '2025-01-01', end_date: '2025-03-31' }, 9000);
  expect(await told()).toEqual(before);
});

test('a file of assets has no books to analyse, nor has one that is under way', async () => {
  const { importId } = await importFixture(db, auditFile({ ...quarter, header_comment: 'A' }));
  for (const analyse of [financialRatios, breakEven, auditProbability, dailyHeatmap, optimisationIdeas]) {
    await expect(analyse(importId)).rejects.toThrow('Fișierul cuprinde numai activele imobilizate');
  }
  // The file is still one of assets, yet the error now names the import that is under way.
  await db.run("UPDATE imports SET status = 'processing' WHERE id = ?", [importId]);
  await expect(narrativeReport(importId)).rejects.toThrow('Importul este încă în lucru');
});
