/*
 * Holds the ledger checks to small invented books, each imported into a migrated database and run
 * through the complete check. A table pairs books that a rule must report with close neighbours on
 * which it must stay silent, and a second table lists ordinary situations that must raise nothing.
 * The tests after them look at what status and amounts alone don't show, such as wording, the
 * account a finding leads to, or what earlier imports tell of a later one.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { credit, debit, emptyBooks, type AuditFile } from '../../../../../test/fixtures/auditFile.ts';
import { resultsOf, rowsOf } from '../../../../../test/fixtures/checkResults.ts';
import { createUser, importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { ledgerFile, type Ledger } from '../../../../../test/fixtures/ledgerFile.ts';
import { getDatabase } from '../../../../config/database.ts';
import { migrate } from '../../../../migrate/index.ts';
import { openBooks } from '../../../books/index.ts';
import type { Check } from '../../runOrder.ts';
import { verifyAlerteContabile, verifyCorelatiiStocuri } from './accountingAlerts.ts';
import { verifyAlerteAntifrauda } from './antiFraud.ts';
import { verifyCompletitudineContabilitate } from './completeness.ts';
import { verifyCheltuieliDeductibilitateLimitata } from './deductibility.ts';
import { verifyCheltuieliInteresPersonal } from './personalExpenses.ts';
import { paysProfitTax } from './profitTax.ts';

// The tables have to exist before the first import, and one migration serves all tests here.
beforeAll(migrate);

/**
 * Some rules judge a finished year more strictly. Capital of 200 with a loss of 100.01 is just
 * "info" for AFR-010 under the default dates, while a shortfall under this header is "eroare". The
 * same header lets ALR-006 report an advance of 7 left on 542, which passes without it.
 */
const year = { start_date: '2025-01-01', end_date: '2025-12-31' };
/**
 * Rates and limits change with the date of the books. A distribution of 10,000 should bear 1,600
 * of tax under this header, but 1,000 under the default one, and AFR-015 begins to ask for a
 * capital of 5,000, which it doesn't do for the same turnover in 2025.
 */
const in2026 = { start_date: '2026-01-01', end_date: '2026-12-31' };

/** What a rule says of books that it must report, and of others that are close to them. */
interface Case {
  /**
   * Compared with cod_regula, because one check reports many rules and the others may well have
   * something to say about such bare books. Several cases can share a rule; the expected values in
   * the title then tell them apart.
   */
  rule: string;
  /**
   * The books that must be reported. Amounts often lie just past the limit, so that a shifted
   * threshold or a changed comparison shows: 10,001 on 473 is reported for AFR-004, and 10,000 is
   * not.
   */
  of: Ledger;
  /** Status, expected and found value. */
  says: [status: string, expected: number | null, found: number | null];
  /**
   * These books must give no finding of the rule at all, not merely one with other figures. They
   * differ from the reported ones in what the rule turns on, such as a single ban, one account or
   * the dates, so keep the two close together when changing a case.
   */
  notOf: Ledger;
}

/**
 * Reduces a check to the findings of one rule, without their texts. Rows with the status "ok" are
 * dropped, so an empty list means that nothing is wrong, whether the rule reported success or gave
 * no row. No user is passed to the import, unlike in the tests below where several files have to
 * belong together.
 */
async function said(check: Check, rule: string, file: AuditFile) {
  const { importId } = await importFixture(getDatabase(), file);
  return (await resultsOf({ check }, importId))
    .filter(({ cod_regula, status }) => cod_regula === rule && status !== 'ok')
    .map(({ status, valoare_asteptata, valoare_gasita }) => [status, valoare_asteptata, valoare_gasita]);
}

/**
 * Entries read debit account, credit account, amount, and a negative balance is a credit one.
 * Expected values can be worked out from the books. For CDL-001, income of 100,000 less 72,000 of
 * costs leaves 28,000, and 2 % of it is 560; the profit tax and the protocol costs themselves
 * aren't deducted. For AFR-013, 0.75 % of a turnover of 10,000 is 75, against 6 + 70 = 76 given.
 * For AFR-010, half of a capital of 200 is 100, while a loss of 100.01 leaves 99.99.
 */
const families: { check: Check; cases: Case[] }[] = [
  {
    check: verifyAlerteContabile,
    cases: [
      {
        rule: 'ALR-001',
        of: { opening: { '4315': -900 } },
        says: ['avertisment', null, null],
        // Nobody worked there, nor works now.
        notOf: { opening: { '4423': -900 }, entries: [['628', '401', 5]] },
      },
      {
        rule: 'ALR-001',
        of: { opening: { '421': -900 }, entries: [['421', '5121', 900]] },
        says: ['avertisment', null, null],
        notOf: { opening: { '421': -900 }, entries: [['641', '421', 5]] },
      },
      {
        rule: 'ALR-002',
        of: { opening: { '421': -5000 }, entries: [['421', '5121', 4999]] },
        says: ['avertisment', 5000, 4999],
        notOf: { opening: { '421': -5000 }, entries: [['421', '5121', 5000]] },
      },
      {
        rule: 'ALR-003',
        of: { closing: { '425': 10 } },
        says: ['avertisment', 0, 10],
        notOf: { closing: { '425': 0 } },
      },
      { rule: 'ALR-004', of: {}, says: ['avertisment', null, null], notOf: { closing: { '1012': -200 } } },
      {
        rule: 'ALR-005',
        of: { header: year, opening: { '121': -5 } },
        says: ['avertisment', null, null],
        notOf: { header: { start_date: '2025-02-01' } },
      },
      {
        rule: 'ALR-006',
        of: { header: year, closing: { '542': 7 } },
        says: ['avertisment', 0, 7],
        notOf: { closing: { '542': 7 } },
      },
      {
        rule: 'ALR-007',
        of: { header: year, closing: { '2131': 3000.01, '2111': 9000, '2813': -2000 } },
        says: ['avertisment', null, 1000.01],
        notOf: { header: year, closing: { '2131': 3000, '2111': 9000, '2813': -2000 } },
      },
      {
        rule: 'ALR-007',
        of: { opening: { '2131': 3000 }, closing: { '2131': 9000 } },
        says: ['avertisment', null, 3000],
        // What is bought this month wears out from the next one on.
        notOf: { closing: { '2131': 9000 } },
      },
      {
        rule: 'ALR-008',
        of: {
          entries: [
            ['6811', '2813', 100],
            ['6811', '401', 0.02],
          ],
        },
        says: ['avertisment', 100.02, 100],
        notOf: {
          entries: [
            ['6811', '2813', 60],
            ['6811', '2808', 40],
            ['6811', '401', 0.01],
          ],
        },
      },
      {
        rule: 'ALR-009',
        of: { closing: { '1011': -200 } },
        says: ['avertisment', 0, 200],
        notOf: { closing: { '1012': -200 } },
      },
      {
        rule: 'ALR-011',
        of: { opening: { '167': -900 }, entries: [['167', '404', 40]] },
        says: ['avertisment', null, 40],
        notOf: {
          opening: { '167': -900 },
          entries: [
            ['167', '404', 40],
            ['666', '404', 4],
          ],
        },
      },
    ],
  },
  {
    check: verifyCorelatiiStocuri,
    cases: [
      {
        rule: 'CRS-001',
        of: {
          entries: [
            ['603', '303', 50],
            ['603', '471', 5],
            ['603', '401', 700],
          ],
          opening: { '303': 90 },
        },
        says: ['avertisment', 55, 50],
        // Small tools are expensed at once, others lie in store.
        notOf: {
          entries: [
            ['603', '303', 50],
            ['603', '401', 700],
            ['603', '5311', 30],
          ],
          opening: { '303': 90 },
        },
      },
    ],
  },
  {
    check: verifyAlerteAntifrauda,
    cases: [
      {
        rule: 'AFR-001',
        of: { closing: { '5311.1': 50_000.01, '5311.2': 50_000 } },
        says: ['avertisment', 50_000, 50_000.01],
        notOf: { header: { start_date: '2023-10-01', end_date: '2023-10-31' }, closing: { '5311': 60_000 } },
      },
      {
        rule: 'AFR-002',
        of: { closing: { '4551': -100_001, '121': 5 } },
        says: ['avertisment', null, 100_001],
        notOf: { closing: { '4551': -100_001, '121': -5 } },
      },
      {
        rule: 'AFR-003',
        of: {
          entries: [
            ['371', '401', 1300.01],
            ['4111', '707', 1000],
          ],
        },
        says: ['avertisment', 1000, 1300.01],
        notOf: {
          entries: [
            ['371', '401', 1300],
            ['4111', '707', 1000],
          ],
        },
      },
      {
        rule: 'AFR-004',
        of: { closing: { '473': -10_001 } },
        says: ['avertisment', 0, 10_001],
        notOf: { closing: { '473': -10_000 } },
      },
      {
        rule: 'AFR-005',
        of: { closing: { '461': 10_001 } },
        says: ['avertisment', null, 10_001],
        notOf: { closing: { '461': 10_000 } },
      },
      {
        rule: 'AFR-006',
        of: { closing: { '1012': -1000, '1171': -5 } },
        says: ['avertisment', 200, 0],
        notOf: { closing: { '1012': -1000, '1171': 5 } },
      },
      {
        rule: 'AFR-007',
        of: { entries: [['4111', '707', 10]] },
        says: ['avertisment', null, 10],
        notOf: {
          entries: [
            ['4111', '707', 10],
            ['607', '371', 8],
          ],
        },
      },
      {
        rule: 'AFR-009',
        of: { entries: [['627', '5121', 500]] },
        says: ['avertisment', null, 500],
        notOf: { entries: [['627', '5121', 499.99]] },
      },
      {
        rule: 'AFR-009',
        of: {
          entries: [
            ['5121', '4111', 300_000],
            ['627', '5121', 5000],
          ],
        },
        says: ['avertisment', null, 5000],
        notOf: { entries: [['401', '5121', 5000]] },
      },
      {
        rule: 'AFR-010',
        of: { closing: { '1012': -200, '1171': 100.01, '1621': -900 } },
        says: ['eroare', 100, 99.99],
        notOf: { closing: { '1012': -200, '1171': 100 } },
      },
      {
        rule: 'AFR-010',
        of: { closing: { '1012': -200, '121': 100.01 } },
        // The first months cost more than they bring; the law looks at whole years.
        says: ['info', 100, 99.99],
        notOf: { closing: { '1012': -200, '121': 100 } },
      },
      {
        rule: 'AFR-010',
        of: { header: year, closing: { '1012': -200, '121': 900 } },
        says: ['eroare', 100, -700],
        notOf: { header: year, closing: { '1012': -200, '121': -900 } },
      },
      {
        rule: 'AFR-011',
        of: { closing: { '1012': -200, '1171': 1, '463': 5 } },
        says: ['eroare', 200, 199],
        notOf: { closing: { '1012': -200, '1171': 1 } },
      },
      {
        rule: 'AFR-013',
        of: {
          entries: [
            ['6582', '5121', 6],
            ['6584', '5121', 70],
            ['4111', '704', 10_000],
          ],
        },
        says: ['avertisment', 75, 76],
        notOf: {
          entries: [
            ['6582', '5121', 75],
            ['4111', '704', 10_000],
          ],
        },
      },
      {
        rule: 'AFR-013',
        of: {
          entries: [
            ['6582', '5121', 51],
            ['4111', '704', 10_000],
            ['691', '4411', 200],
          ],
        },
        // A fifth of 250, of which sponsorship took 50.
        says: ['avertisment', 50, 51],
        notOf: {
          entries: [
            ['6582', '5121', 5000],
            ['4111', '704', 10_000],
            ['698', '4418', 100],
          ],
        },
      },
      {
        rule: 'AFR-014',
        of: {
          header: in2026,
          entries: [
            ['1171', '457', 10_000],
            ['457', '5121', 10_000],
          ],
        },
        says: ['eroare', 1600, 0],
        notOf: {
          entries: [
            ['1171', '457', 10_000],
            ['457', '446', 800],
            ['457', '5121', 9200],
          ],
        },
      },
      {
        rule: 'AFR-014',
        of: {
          entries: [
            ['463', '456', 3000],
            ['456', '5121', 3000],
          ],
        },
        says: ['eroare', 300, 0],
        // Capital is returned.
        notOf: { entries: [['456', '5121', 3000]] },
      },
      {
        rule: 'AFR-014',
        of: { opening: { '457.2': -900 }, entries: [['457.2', '5121', 900]] },
        // Their tax may have been withheld when they were decided.
        says: ['info', null, 900],
        notOf: { opening: { '457.2': -900, '446': -100 }, entries: [['457.2', '5121', 900]] },
      },
      {
        rule: 'AFR-014',
        of: { header: year, entries: [['1171', '457', 1000]], closing: { '457': -1000 } },
        says: ['info', null, 1000],
        notOf: {
          header: year,
          entries: [
            ['1171', '457', 1000],
            ['457', '446', 100],
          ],
          closing: { '457': -900 },
        },
      },
      {
        rule: 'AFR-014',
        of: {
          entries: [
            ['1171', '457', 10_000],
            ['457', '446', 799.99],
            ['457', '5121', 9200.01],
          ],
        },
        says: ['avertisment', 1000, 799.99],
        notOf: {
          header: { start_date: '2024-05-01', end_date: '2024-05-31' },
          entries: [
            ['1171', '457', 10_000],
            ['457', '446', 640],
            ['457', '5121', 9360],
          ],
        },
      },
      {
        rule: 'AFR-014',
        of: {
          entries: [
            ['1171', '457', 10_000],
            ['457', '446', 500],
            ['457', '5121', 9500],
          ],
        },
        says: ['avertisment', 1000, 500],
        // Half is paid, with the tax on it.
        notOf: {
          entries: [
            ['1171', '457', 10_000],
            ['457', '446', 500],
            ['457', '5121', 4500],
          ],
          closing: { '457': -5000 },
        },
      },
      {
        rule: 'AFR-014',
        of: { opening: { '457': -30 } },
        says: ['info', null, 30],
        notOf: {
          opening: { '457': -30 },
          entries: [
            ['1171', '457', 100],
            ['457', '446', 10],
          ],
        },
      },
      {
        rule: 'AFR-015',
        of: { header: in2026, closing: { '1012': -200 }, entries: [['4111', '704', 400_001]] },
        says: ['info', 5000, 200],
        notOf: { header: year, closing: { '1012': -200 }, entries: [['4111', '704', 400_001]] },
      },
      {
        rule: 'AFR-015',
        of: {
          header: { start_date: '2028-01-01', end_date: '2028-12-31' },
          closing: { '1012': -200 },
          entries: [['4111', '704', 400_001]],
        },
        says: ['avertisment', 5000, 200],
        notOf: {
          header: { start_date: '2028-01-01', end_date: '2028-06-30' },
          closing: { '1012': -200 },
          entries: [['4111', '704', 250_000]],
        },
      },
    ],
  },
  {
    check: verifyCheltuieliDeductibilitateLimitata,
    cases: [
      {
        rule: 'CDL-001',
        of: {
          entries: [
            ['4111', '704', 100_000],
            ['628', '401', 72_000],
            ['691', '4411', 5000],
            ['6231', '401', 3000],
          ],
        },
        says: ['avertisment', 560, 3000],
        notOf: {
          entries: [
            ['4111', '704', 100_000],
            ['6232', '401', 3000],
          ],
        },
      },
      {
        rule: 'CDL-001',
        of: {
          entries: [
            ['628', '401', 10],
            ['6231', '401', 3],
          ],
        },
        says: ['avertisment', 0, 3],
        notOf: {
          entries: [
            ['628', '401', 10],
            ['6231', '401', 3],
            ['698', '4418', 90],
          ],
        },
      },
      {
        rule: 'CDL-002',
        of: {
          entries: [
            ['6582', '5121', 75],
            ['4111', '704', 10_000],
          ],
        },
        says: ['info', 75, 75],
        notOf: {
          entries: [
            ['6582', '5121', 75],
            ['698', '4418', 100],
          ],
        },
      },
      {
        rule: 'CDL-002',
        of: { entries: [['6584', '5121', 1]] },
        says: ['avertisment', 0, 1],
        notOf: {},
      },
      {
        rule: 'CDL-003',
        of: { entries: [['6581', '4481', 1]] },
        says: ['avertisment', 0, 1],
        // A micro-enterprise pays its tax on what it earns, whatever it spends.
        notOf: {
          entries: [
            ['6581', '4481', 1],
            ['698', '4418', 300],
          ],
        },
      },
      {
        rule: 'CDL-004',
        of: { entries: [['625', '542', 5001]] },
        says: ['info', null, 5001],
        notOf: { entries: [['625', '542', 5000]] },
      },
      {
        rule: 'CDL-005',
        of: {
          entries: [
            ['618', '401', 16],
            ['604', '401', 84],
          ],
        },
        says: ['avertisment', null, 16],
        notOf: {
          entries: [
            ['618', '401', 15],
            ['628', '401', 85],
          ],
        },
      },
      {
        rule: 'CDL-006',
        of: {
          entries: [
            ['628', '401', 36],
            ['604', '401', 64],
          ],
        },
        says: ['info', null, 36],
        notOf: {
          entries: [
            ['628', '401', 35],
            ['604', '401', 65],
          ],
        },
      },
    ],
  },
  {
    check: verifyCompletitudineContabilitate,
    cases: [
      {
        rule: 'CAB-001',
        of: { entries: [['604', '5121', 10_000]] },
        says: ['avertisment', null, 3],
        notOf: {
          entries: [
            ['604', '5121', 9999],
            ['4111', '704', 9999],
          ],
        },
      },
      {
        rule: 'CAB-001',
        of: {
          entries: [
            ['641', '421', 10_000],
            ['612', '5121', 10_000],
          ],
        },
        says: ['avertisment', null, 1],
        notOf: {
          entries: [
            ['641', '421', 10_000],
            ['612', '5121', 9999.99],
          ],
        },
      },
      {
        rule: 'CAB-001',
        of: {
          entries: [
            ['641', '421', 10_000],
            ['627', '5121', 10],
          ],
        },
        says: ['avertisment', null, 1],
        // It works in a building of its own.
        notOf: {
          closing: { '212': 90_000 },
          entries: [
            ['641', '421', 10_000],
            ['627', '5121', 10],
          ],
        },
      },
      {
        rule: 'CAB-002',
        of: { entries: [['641', '421', 10_000]] },
        says: ['avertisment', 225, 0],
        notOf: {
          entries: [
            ['641', '421', 10_000],
            ['6451', '436', 225],
          ],
        },
      },
    ],
  },
  {
    check: verifyCheltuieliInteresPersonal,
    cases: [
      {
        rule: 'CIP-002',
        of: { entries: [['6022', '401', 8000]] },
        says: ['avertisment', 0, 4000],
        notOf: {
          entries: [
            ['6022', '401', 8000],
            ['4111', '704', 1],
          ],
        },
      },
      {
        rule: 'CIP-002',
        of: {
          entries: [
            ['6022', '401', 8000],
            ['612', '401', 9000],
            ['641', '421', 4000],
          ],
        },
        says: ['avertisment', 0, 6700],
        // Tractors and land.
        notOf: {
          entries: [
            ['6022', '401', 8000],
            ['612', '401', 9000],
            ['641', '421', 4000],
            ['4111', '7017', 1],
          ],
        },
      },
      {
        rule: 'CIP-002',
        of: {
          entries: [
            ['108', '5121', 40],
            ['604', '401', 1000],
          ],
        },
        says: ['info', 0, 40],
        notOf: { entries: [['658', '401', 6000]] },
      },
      {
        rule: 'CIP-001',
        of: { entries: [['658', '401', 6000]] },
        says: ['avertisment', 0, 0],
        notOf: { entries: [['6583', '2133', 6000]] },
      },
    ],
  },
];

// The group is named after the check function itself, so renaming a function also renames its
// tests.
describe.each(families)('$check.name', ({ check, cases }) => {
  test.each(cases)('$rule: $says', async ({ rule, of, says, notOf }) => {
    // The list must hold exactly one finding: a rule that reports the same thing twice fails here
    // as well.
    expect(await said(check, rule, ledgerFile(of))).toEqual([says]);
    // The second ledger is imported by itself and gets its own run of the check, so nothing of the
    // first can show in its results.
    const others = await said(check, rule, ledgerFile(notOf));
    expect(others).not.toContainEqual(says);
    // This is the stricter of the two demands. The one before it refuses the same finding, whereas
    // this one also refuses a finding of the rule with another status or other amounts.
    expect(others.length).toBe(0);
  });
});

// Guards against false alarms. Each case is a situation that resembles what a rule looks for but
// has an ordinary explanation, given in its name. When a rule is made stricter, these are the
// cases likely to break first.
describe('sound books are not suspected', () => {
  const [alerts, stocks, fraud] = [verifyAlerteContabile, verifyCorelatiiStocuri, verifyAlerteAntifrauda];

  // There is no expected value here, since silence is the same for all. The three sole traders
  // yield two cases each: one for the missing share capital and one for money taken out through
  // 108. In the shop's case 371 is debited with 2,045 in all, but just the 1,300 from the supplier
  // may be weighed against sales of 1,000, which is exactly the limit that AFR-003 still accepts.
  // The bank fees of 899 and 1,799 pass because of the receipts beside them; 500 without any
  // receipts is reported above.
  test.each<{ name: string; check: Check; rule: string; of: Ledger }>([
    {
      name: 'capital is subscribed, and paid in later',
      check: alerts,
      rule: 'ALR-004',
      of: { closing: { '1011': -200 } },
    },
    {
      name: 'an association has no share capital',
      check: alerts,
      rule: 'ALR-004',
      of: { header: { company_name: 'Asociația Apicultorilor Cluj' } },
    },
    {
      name: 'nor has the branch of a foreign firm',
      check: alerts,
      rule: 'ALR-004',
      of: { header: { company_name: 'Edilizia Nord SpA Torino - Sucursala București' } },
    },
    ...['Dobre Ana Persoană Fizică Autorizată', 'POPESCU ION I.I.', 'Pop Dan PFA'].flatMap((company_name) => [
      {
        name: `nor has ${company_name}`,
        check: alerts,
        rule: 'ALR-004',
        of: { header: { company_name } },
      },
      {
        name: `what ${company_name} takes out is no expense`,
        check: verifyCheltuieliInteresPersonal,
        rule: 'CIP-001',
        of: { header: { company_name }, entries: [['108', '5121', 4000]] } satisfies Ledger,
      },
    ]),
    {
      name: 'a company founded in January had no result before',
      check: alerts,
      rule: 'ALR-005',
      of: { header: year },
    },
    {
      name: 'intangible assets lose value too',
      check: alerts,
      rule: 'ALR-008',
      of: { entries: [['6813', '2908', 50]] },
    },
    {
      name: 'what is bought for use at once was never in store',
      check: stocks,
      rule: 'CRS-001',
      of: { entries: [['603', '401', 50]] },
    },
    {
      name: 'a shop puts its margin and its VAT on the shelf',
      check: fraud,
      rule: 'AFR-003',
      of: {
        entries: [
          ['371', '401', 1300],
          ['371', '378', 390],
          ['371', '4428', 355],
          ['5311', '707', 1000],
        ],
      },
    },
    {
      name: 'a company in its first year has no profit to set aside yet',
      check: fraud,
      rule: 'AFR-006',
      of: { closing: { '1012': -1000, '121': -5 } },
    },
    {
      name: 'who earned nothing all year sets nothing aside',
      check: fraud,
      rule: 'AFR-006',
      of: { header: year, closing: { '1012': -1000 } },
    },
    {
      name: 'fees grow with the money that comes in',
      check: fraud,
      rule: 'AFR-009',
      of: {
        entries: [
          ['5121', '4111', 300_000],
          ['627', '5121', 899],
        ],
      },
    },
    {
      name: 'banks take more for card payments',
      check: fraud,
      rule: 'AFR-009',
      of: {
        entries: [
          ['5125', '707', 90_000],
          ['627', '5121', 1799],
        ],
      },
    },
    {
      name: 'interim dividends are distributed once, on whichever accounts',
      check: fraud,
      rule: 'AFR-014',
      of: {
        entries: [
          ['463', '457', 1000],
          ['457', '446', 100],
        ],
      },
    },
    {
      name: 'the dividends of the year settle the interim ones',
      check: fraud,
      rule: 'AFR-014',
      of: {
        entries: [
          ['1171', '457', 1000],
          ['457', '463', 1000],
        ],
      },
    },
    {
      name: 'the tax is withheld when dividends are paid',
      check: fraud,
      rule: 'AFR-014',
      of: { entries: [['1171', '457', 1000]], closing: { '457': -1000 } },
    },
    {
      name: 'capital is subscribed in the month of an unpaid distribution',
      check: fraud,
      rule: 'AFR-014',
      of: {
        entries: [
          ['1171', '457', 1000],
          ['456', '1011', 1000],
          ['5121', '456', 1000],
        ],
        closing: { '457': -1000 },
      },
    },
    {
      name: 'a distribution and its payment are reversed in red',
      check: fraud,
      rule: 'AFR-014',
      of: {
        entries: [
          ['1171', '457', 1000],
          ['457', '5121', 1000],
          ['1171', '457', -1000],
          ['457', '5121', -1000],
        ],
      },
    },
  ])('$rule: $name', async ({ check, rule, of }) => {
    // Rows with the status "ok" were already dropped, so a rule may still state that all is well.
    expect(await said(check, rule, ledgerFile(of))).toEqual([]);
  });

  // The account is a subaccount of 167 like that of a lease, and money is paid from it without any
  // interest on 666. Only its description tells the two apart, so this fails if the rule goes by
  // the account number alone.
  test('ALR-011: guarantees bear no interest', async () => {
    const file = ledgerFile({ opening: { '167.2': -900 }, entries: [['167.2', '5121', 900]] });
    // The description has to be set before the file is imported, because the check reads the chart
    // of accounts from the database.
    file.account('167.2').account_description = 'Garanții de bună execuție';
    expect(await said(verifyAlerteContabile, 'ALR-011', file)).toEqual([]);
  });
});

// Both years get the same balances: capital of 200 less a carried loss of 150 leaves 50, below the
// half of 100 that AFR-010 asks for. The ban on interim dividends must be named in both, the one
// on repaying loans to owners just under the 2026 dates. The difference can therefore come from
// nothing but the header.
test('AFR-010: since 2026 owners of a weak company wait for what they lent', async () => {
  for (const header of [year, in2026]) {
    const file = ledgerFile({ header, closing: { '1012': -200, '1171': 150 } });
    const rows = await rowsOf({ check: verifyAlerteAntifrauda }, file);
    // A row lists code, status, title, details, expected and found value, so 3 picks the details.
    // Without a finding String gives "undefined", and the expectation below fails with a readable
    // text.
    const details = String(rows.find(([code]) => code === 'AFR-010')?.[3]);
    expect(details).toContain('nu poate distribui dividende interimare');
    // The header is the very object from the list, so comparing by identity is enough. One
    // expectation covers both directions: the sentence must be there for 2026 and must be absent
    // for 2025.
    expect(details.includes('nu poate restitui împrumuturi')).toBe(header === in2026);
  }
});

test('AFR-006: the reserve grows year by year, and its least with the capital', async () => {
  // Gives the status alone, or undefined if the rule has no row, which would fail each comparison
  // below.
  const statusOf = async (of: Ledger) => {
    const rows = await rowsOf({ check: verifyAlerteAntifrauda }, ledgerFile(of));
    return rows.find(([code]) => code === 'AFR-006')?.[1];
  };
  // The reserve of 40 is far below a fifth of the capital, which is 1,000, and 1171 holds a profit
  // of 5, so there was something to set aside. The three expectations share these balances and
  // differ in the period and in whether the reserve grew.
  const closing = { '1012': -5000, '1061': -40, '1171': -5 };
  expect(await statusOf({ closing })).toBe('info');
  // Over a whole year the low reserve stays a mere remark as long as part of the profit was moved
  // to 1061. Without that entry the same balances bring the warning expected next.
  expect(await statusOf({ header: year, closing, entries: [['129', '1061', 40]] })).toBe('info');
  expect(await statusOf({ header: year, closing })).toBe('avertisment');
});

test('ALR-010: what is held in euro is valued anew, once anything was booked in euro', async () => {
  // Builds the same books twice, with the currency of a single line as the only difference. That
  // line decides whether the firm is taken to hold foreign money at all: with EUR the balance of
  // 5124 must be reported, with RON the rule must be silent.
  const file = (currency_code: string) => {
    // Card payments on their way (5125) are in lei.
    const books = ledgerFile({ closing: { '5124': 1500.5, '5125': 700, '5314': 1 } });
    books.post([debit('5124', 10, { currency_code }), credit('4111', 10)]);
    books.account('4111').closing_debit_balance = 0;
    return books;
  };
  const rows = await rowsOf({ check: verifyAlerteContabile }, file('EUR'));
  // The whole row is compared, texts included. The total is 1,500.50, from 5124 alone: neither the
  // 700 on 5125 nor the 1 on 5314 may enter the sum or the list of accounts.
  expect(rows.find(([code]) => code === 'ALR-010')).toEqual([
    'ALR-010',
    'avertisment',
    'Solduri valutare fără reevaluare la curs BNR',
    'Există solduri valutare (total: 1.500,50 RON) dar nu s-au înregistrat diferențe de curs valutar (665/765). ' +
      'La finalul fiecărei luni trebuie reevaluate soldurile valutare la cursul BNR.\n\n' +
      'Conturi: 5124 (Conturi la bănci în valută): 1.500,50',
    null,
    1500.5,
  ]);
  expect(await said(verifyAlerteContabile, 'ALR-010', file('RON'))).toEqual([]);
});

// Both limits depend on figures that the check has to derive first. Turnover is 10,000 less the
// discount of 2,000 on 709, so 8,000. Protocol is measured by the profit before its own cost:
// 7,924 gives 158.48, whereas taking off the 100 as well would give 156.48.
test('turnover and profit are what they are, also once discounts and the month are closed', async () => {
  const file = emptyBooks();
  file.post([debit('4111', 10_000), credit('707', 10_000)]);
  file.post([debit('709', 2000), credit('4111', 2000)]);
  file.post([debit('6582', 76), credit('5121', 76)]);
  file.post([debit('6231', 100), credit('401', 100)]);
  const rows = await rowsOf({ check: verifyCheltuieliDeductibilitateLimitata }, file);
  expect(rows.map(([code, , title]) => [code, title])).toEqual([
    // 2 % of 10000 - 2000 - 76.
    ['CDL-001', 'Protocol: 100,00 RON (plafon: 158,48 RON)'],
    ['CDL-002', 'Sponsorizări: 76,00 RON'],
  ]);
  // At 0.75 % of 8,000 the sponsorship limit is 60, so 76 is too much and the status must be a
  // warning rather than "info".
  expect(rows[1]?.[1]).toBe('avertisment');
});

// The distribution of 1,000 is split over two subaccounts, 100 on 457.1 and 900 on 457.2, and no
// tax is withheld. The finding can lead to one account only, and it must be the larger one, not
// the first by code.
test('findings lead to the account that holds the most of what they speak of', async () => {
  const file = ledgerFile({
    entries: [
      ['1171', '457.1', 100],
      ['1171', '457.2', 900],
      ['457.2', '5121', 900],
    ],
  });
  // The results are read directly because the subject isn't among the six values of a row.
  const { importId } = await importFixture(getDatabase(), file);
  const results = await resultsOf({ check: verifyAlerteAntifrauda }, importId);
  expect(results.find(({ cod_regula }) => cod_regula === 'AFR-014')?.subject).toEqual({
    kind: 'account',
    code: '457.2',
  });
});

// The penalty on 6581 is booked each time, and the entries passed in decide what the books reveal
// about the tax. They are added to the same month, so no earlier file is involved.
test('profit tax is spoken of as a condition where the books don’t show who pays it', async () => {
  const fine = async (...others: NonNullable<Ledger['entries']>) => {
    const file = ledgerFile({ entries: [['6581', '4481', 1], ...others] });
    const rows = await rowsOf({ check: verifyCheltuieliDeductibilitateLimitata }, file);
    return rows.find(([code]) => code === 'CDL-003')?.[3];
  };
  // The expected text runs on into the next sentence. That pins down where the condition ends:
  // when 691 shows that profit tax is paid, the full stop must follow "fiscal" at once.
  expect(await fine()).toContain(
    'la rezultatul fiscal, dacă plătiți impozit pe profit. Penalitățile din contracte',
  );
  expect(await fine(['691', '4411', 5])).toContain('la rezultatul fiscal. Penalitățile din contracte');
});

// Follows one firm through its months. What counts is the last charge on 691 or 698 within the
// year, so March's 698 still answers for April, and June's 691 for July. Payments on 4411 or 4418
// say nothing: January settles the tax of December and yet gives "unknown", because a charge of
// the year before doesn't carry over.
test('the tax that a firm was charged last this year is the one it pays, not what it still owes', async () => {
  const db = getDatabase();
  const userId = await createUser(db);
  const taxes: [month: string, charged: NonNullable<Ledger['entries']>[number], pays: string][] = [
    ['2024-12', ['691', '4411', 900], 'yes'],
    ['2025-01', ['4411', '5121', 900], 'unknown'],
    ['2025-03', ['698', '4418', 70], 'no'],
    ['2025-04', ['4418', '5121', 70], 'no'],
    ['2025-06', ['691', '4411', 400], 'yes'],
    ['2025-07', ['4411', '691', 10], 'yes'],
    ['2025-02', ['628', '401', 10], 'unknown'],
  ];
  // The order of the list matters, as each question is asked right after its import. February
  // comes last on purpose: the files of March to July are already there, and it must still answer
  // "unknown", since later months tell nothing about an earlier one.
  for (const [month, charged, pays] of taxes) {
    const file = ledgerFile({
      header: { start_date: `${month}-01`, end_date: `${month}-28` },
      entries: [charged],
    });
    // The shared user is what makes these files periods of one firm. With a new user for each,
    // April and July would have no earlier month to go by.
    const { importId } = await importFixture(db, file, { userId });
    // The month stands on both sides of the comparison so that a failure inside the loop names the
    // file it came from.
    expect([month, await paysProfitTax({ books: openBooks(importId) })]).toEqual([month, pays]);
  }
});
