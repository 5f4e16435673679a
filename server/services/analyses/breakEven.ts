/*
 * Works out the revenue at which a firm covers its costs, over the periods of the year up to an
 * import. Revenue and expenses come from the figures of those periods, while the split into fixed
 * and variable costs comes from the expense accounts, each weighted by the group its number falls
 * in. From these follow the threshold, the margin above it, the lists of accounts and the points
 * of a chart.
 */
import type { BreakEven, CostLine } from '../../../contract/analyses/figures.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { getDatabase } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { figuresOfPeriods, startsWithAny, yearToDate } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';
import { aboutYearToDate } from './yearToDate.ts';

/** From which revenue a firm earns something, by what the year has brought up to the import's end. */
export async function breakEven(importId: number): Promise<BreakEven> {
  const file = await wholeImport(importId, { needs: 'ledger' });
  const periods = await yearToDate(file);
  const figures = await figuresOfPeriods(periods);
  const [revenue, expenses] = [sumOf(figures, 'revenue'), sumOf(figures, 'expenses')];
  const costs = await costsOf(periods.flatMap(({ imports }) => imports.map(({ id }) => id)));

  // An account with 1000 and share 1 and another with 400 and share 0.5 give 1200.
  const fixed = round2(costs.reduce((sum, { valoare, fixedShare }) => sum + valoare * fixedShare, 0));
  // Taken as what is left of the expenses, so that the two parts add up to the total shown.
  const variable = round2(expenses - fixed);
  // With revenue 10,000, variable costs 6,000 and fixed costs 2,000 the ratio is 0.4, the
  // threshold 5,000 and the margin of safety 50 percent.
  const ratio = revenue > 0 ? (revenue - variable) / revenue : 0;
  // At a ratio of zero or below, more sales never cover the fixed costs. The threshold is then 0
  // for want of one, and peste_prag stays false although the revenue is not below 0.
  const canBreakEven = ratio > 0;
  const threshold = canBreakEven ? round2(fixed / ratio) : 0;
  return {
    company: file.company_name,
    perioada: file.perioada,
    ytd: aboutYearToDate(periods),
    venituri_totale: revenue,
    costuri_fixe: fixed,
    costuri_variabile: variable,
    costuri_totale: expenses,
    contribution_margin_ratio: ratio,
    break_even_revenue: threshold,
    margin_of_safety: canBreakEven ? round2(((revenue - threshold) / revenue) * 100) : 0,
    profit: round2(revenue - expenses),
    peste_prag: canBreakEven && revenue >= threshold,
    detalii_fixe: linesOf(costs, 1),
    detalii_variabile: linesOf(costs, 0),
    chart_data: Array.from({ length: 21 }, (_, i) => {
      // Twenty equal steps from 0 to 1.3 times the revenue: for 10,000 they are 650 each. Without
      // revenue the axis runs to 100,000 and the total cost stays flat at the fixed one.
      const point = ((revenue > 0 ? 1.3 * revenue : 100_000) / 20) * i;
      const perLeu = revenue > 0 ? variable / revenue : 0;
      return {
        revenue: Math.round(point),
        total_cost: Math.round(fixed + perLeu * point),
        fixed_cost: Math.round(fixed),
      };
    }),
  };
}

/** How much of a cost stays when nothing is sold: the first group that an account belongs to decides. */
const groups = [
  { accounts: ['641', '642', '612', '613', '681', '682'], fixedShare: 1 },
  // Discounts from suppliers (609) lower what was bought.
  { accounts: ['601', '602', '603', '604', '605', '606', '607', '608', '609'], fixedShare: 0 },
  { accounts: ['611', '621', '622', '623', '624', '625', '626', '627', '628'], fixedShare: 0.5 },
  { accounts: [''], fixedShare: 0.4 },
];

interface Cost extends CostLine {
  fixedShare: number;
}

/** Without the entries that close them, as the figures of a period have them. */
async function costsOf(importIds: number[]): Promise<Cost[]> {
  // Lives across the slices, because the same account may turn up in several of them.
  const sums = new Map<string, { valoare: number; name: string }>();
  for await (const ids of slicesInTurns(importIds)) {
    // Account numbers are compared as text, so the bounds take in whatever begins with 6, however
    // long. An account with more credit than debit comes out negative and lowers the costs.
    const rows = await getDatabase().all<{ cont: string; valoare: number; name: string | null }>(
      `SELECT account_id AS cont, SUM(rulaj_debit - rulaj_credit) AS valoare,
         (SELECT MAX(account_description) FROM conturi WHERE import_id = MAX(moved.import_id)
            AND conturi.account_id = moved.account_id) AS name
       FROM rulaje_fara_inchidere AS moved
       WHERE import_id IN (${placeholders(ids)}) AND account_id >= '6' AND account_id < '7'
       GROUP BY account_id ORDER BY account_id`,
      ids,
    );
    for (const { cont, valoare, name } of rows) {
      const known = sums.get(cont);
      // A later slice replaces the name unless its own is empty.
      sums.set(cont, { valoare: (known?.valoare ?? 0) + valoare, name: name || (known?.name ?? '') });
    }
  }
  return [...sums].map(([cont, { valoare, name }]) => ({
    cont,
    denumire: decodeXmlReferences(name) || cont,
    valoare: round2(valoare),
    fixedShare: groups.find(({ accounts }) => startsWithAny(cont, accounts))?.fixedShare ?? 0,
  }));
}

/**
 * Accounts with a share in between, 0.5 or 0.4, fit neither call and are not listed, though they
 * count in the sums.
 */
function linesOf(costs: Cost[], share: number): CostLine[] {
  return costs
    .filter(({ fixedShare, valoare }) => fixedShare === share && valoare !== 0)
    .map(({ cont, denumire, valoare }) => ({ cont, denumire, valoare }))
    .sort((a, b) => b.valoare - a.valoare);
}
