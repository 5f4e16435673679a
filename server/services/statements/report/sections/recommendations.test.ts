/*
 * Checks which advice the figures call forth, in what order, and the wording of the insolvency
 * text. A sound set of figures serves as the base; each case changes a few of them and states the
 * full list of titles that must follow. The Altman branch runs when a balance is given, and goes
 * through the real saftAltman. A last test covers the labels of expense groups.
 */
import { describe, expect, it } from 'vitest';
import { saftAltman } from '../altmanScores.ts';
import type { SaftReportData } from '../reportData.ts';
import type { ReportFigures } from '../reportFigures.ts';
import { getExpenseLabel, t } from '../texts/index.ts';
import { recommendations } from './recommendations.ts';

/** A sound year; `changes` bring the trouble, and `balance` the company's possessions. */
function advice(changes: Partial<ReportFigures>, balance?: Partial<SaftReportData['balantaAltman']>) {
  // The figures are set one by one and not derived from each other, so a case that changes the
  // profit must set the margin too if it matters. Turnover and revenue differ on purpose in size
  // here: loans and salaries are measured by the 100, customers by the 100 000.
  const figures = orZero<ReportFigures>({
    perYear: 1,
    marjaProfit: 10,
    profit: 10,
    ebitda: 20,
    marjaEbitda: 20,
    totalVenituri: 100,
    totalCifraAfaceri: 100_000,
    totalCashSF: 1000,
    obligatiiPeTL: 1000,
    ...changes,
  });
  // Without a balance there is no score, and the advice that rests on it stays silent.
  const altman = balance ? saftAltman({ balantaAltman: orZero(balance) }, figures) : null;
  // Spreading runs the generator to its end; the texts are the Romanian ones, which the patterns
  // further down expect.
  return [...recommendations((key) => t('ro', key), figures, altman)];
}

function orZero<Figures extends object>(known: Partial<Figures>): Figures {
  // Any field not named reads as 0, whatever its real type, so earnsForNobody is falsy and a case
  // need not list the whole type. A list read this way would be 0 too, not empty.
  return new Proxy(known as Figures, { get: (figures, name) => Reflect.get(figures, name) ?? 0 });
}

/**
 * In the order in which the advice is given: earnings first, then liquidity.
 */
const usual = ['recAdequateProfit', 'recGoodLiquidity'];

describe('advice', () => {
  // Many cases sit right at a limit: margins of 3 and 20 are still adequate, 2.9 and 20.1 are not;
  // cash of 299 is just under 30 percent of the 1000 owed. Customers owing 60 000 on quarterly
  // sales of 100 000 make 54.75 days, and loans of 101 on a quarter's revenue of 100 are about 25
  // percent of a year's.
  it.each<[Partial<ReportFigures>, string[]]>([
    [{}, usual],
    [{ marjaProfit: 3 }, usual],
    [{ marjaProfit: 20 }, usual],
    [{ marjaProfit: 20.1 }, ['recExcellentProfit', 'recGoodLiquidity']],
    [{ marjaProfit: 2.9 }, ['recLowMargin', 'recGoodLiquidity']],
    [{ profit: 0, marjaProfit: 0, totalVenituri: 0 }, ['recGoodLiquidity']],
    // The bank's fees of a company that rests call for no restructuring.
    [{ profit: -10, ebitda: -10, totalVenituri: 0 }, ['recNoRevenue', 'recGoodLiquidity']],
    [{ profit: -10, ebitda: -10, totalCashSI: 9000, earnsForNobody: true }, ['recGoodLiquidity']],
    [{ profit: -10, marjaProfit: -1, impozitProfit: 9 }, ['recNetLoss', 'recGoodLiquidity']],
    // The tax of a quarter in its last month.
    [{ profit: -10, marjaProfit: -1, impozitProfit: 10, perYear: 12 }, ['recGoodLiquidity']],
    [{ ebitda: 0, marjaEbitda: 0 }, usual],
    [{ ebitda: -1 }, ['recAdequateProfit', 'recNegativeEbitda', 'recGoodLiquidity']],
    [{ totalCashSF: 299 }, ['recAdequateProfit', 'recLowCashReserve']],
    [{ totalClienti: 50_000 }, [...usual, 'recHighDSO']],
    // A month says nothing of invoices that were written before it.
    [{ totalClienti: 300_000, perYear: 12 }, usual],
    [{ totalClienti: 60_000, perYear: 4 }, [...usual, 'recMediumDSO']],
    [{ totalFurnizori: 1001, totalClienti: 500 }, [...usual, 'recHighSupplierDebt']],
    [{ totalImprumuturi: 101 }, [...usual, 'recVeryHighDebt']],
    [{ totalImprumuturi: 100, dobanzi: 11 }, [...usual, 'recHighDebt', 'recWeakInterestCoverage']],
    [{ totalImprumuturi: 101, perYear: 4 }, usual],
    [{ totalCheltuieliSalarii: 51 }, [...usual, 'recHighSalaryWeight']],
    [{ totalTaxeDePlata: 1001 }, [...usual, 'recUncoveredTaxes']],
    [{ totalCreanteStat: 10_001 }, [...usual, 'recStateReceivablesHigh']],
    [{ totalAsociati: -10_001 }, [...usual, 'recAssociateBalances']],
    // What the company owes them was never taken out of it.
    [{ totalAsociati: 10_001 }, usual],
    [{ totalCashSI: 2001 }, [...usual, 'recTreasuryDrop']],
  ])('%o', (changes, titles) => {
    // Compares the whole list, so a piece of advice too many or out of order fails as well as a
    // missing one.
    expect(advice(changes).map(([, title]) => title)).toEqual(titles);
  });

  it('names what brings a company close to insolvency', () => {
    // All it owns is fixed while 400 000 falls due soon, which gives the negative working capital
    // in both texts below.
    const poor = { active_imobilizate: 1_000_000, datorii_curente: 400_000 };
    // Takes the body of the last advice. That is the one about the score, since the associates'
    // balances and the opening cash behind the later questions read as 0.
    const last = (...asked: Parameters<typeof advice>) => advice(...asked).at(-1)?.[2];
    expect(last({}, { ...poor, capitaluri_proprii: 600_000 })).toMatch(
      /Factori principali: capital de lucru negativ\. Este necesară/,
    );
    expect(last({ ebit: -1 }, { ...poor, capitaluri_proprii: -1 })).toMatch(
      /capital de lucru negativ, capitaluri proprii negative, pierdere din exploatare\. Este/,
    );
    // A house on a loan, which earns its interest; and one bad month.
    const indebted = { active_imobilizate: 1_000_000, datorii_lt: 900_000, capitaluri_proprii: 100_000 };
    // The score is low but none of the three factors applies, so the milder text is due. The loss
    // with a perYear of 12 below ends the same way, while over a whole year it counts as a factor.
    expect(last({}, indebted)).toMatch(/este 0,\d\d, sub pragul de 1,23, dar/);
    expect(last({ ebit: -1, perYear: 12, totalCifraAfaceri: 1000 }, indebted)).toMatch(
      /sub pragul de 1,23, dar/,
    );
    expect(last({ ebit: -1 }, indebted)).toMatch(/Factori principali: pierdere din exploatare/);
  });
});

it('labels groups of expenses', () => {
  // The last group has no label of its own and falls back to its number, in the same form even for
  // English.
  expect(['628', '606', '699'].map((group) => getExpenseLabel('en', group))).toEqual([
    'Other services',
    'Biological assets',
    'Cont 699x',
  ]);
  expect([t('en', 'pctOfRevenue'), t('en', 'pctOfTotal')]).toEqual(['% din CA', '% of total']);
});
