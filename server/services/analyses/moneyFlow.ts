/*
 * Turns one import's ledger into the nodes and links of a flow diagram. Turnovers of the groups 60
 * to 79 are summed over the year's periods, and the sign of the sum, not the account class,
 * decides on which side a group stands. Node ids are positions in the list, so the links rest on
 * its order: incoming, centre, outgoing, profit. The summary takes its totals from the period
 * figures instead of adding up nodes.
 */
import type { FlowNode, MoneyFlow } from '../../../contract/analyses/moneyFlow.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { figuresOfPeriods, noTurnover, yearToDate } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';
import { aboutYearToDate } from './yearToDate.ts';

/** The year's revenues by group, the firm in the middle, its expenses by group and what is left. */
export async function moneyFlow(importId: number): Promise<MoneyFlow> {
  const file = await wholeImport(importId, { needs: 'ledger' });
  const periods = await yearToDate(file);
  const figures = await figuresOfPeriods(periods, { turnover: groups });
  const groupSums = groups.map((group) => {
    const moved = figures.map(({ turnover }) => turnover[group] ?? noTurnover);
    // Credit less debit makes income positive and cost negative: debit 500 and credit 20 on group
    // 60 earn -480.
    return { group, earned: round2(sumOf(moved, 'credit') - sumOf(moved, 'debit')) };
  });
  const [revenue, expenses] = [sumOf(figures, 'revenue'), sumOf(figures, 'expenses')];
  const profit = round2(revenue - expenses);

  // A group that comes to exactly 0 passes neither filter and gets no node.
  const incoming = groupSums.filter(({ earned }) => earned > 0).map(nodeOf);
  const outgoing = groupSums.filter(({ earned }) => earned < 0).map(nodeOf);
  const centre = {
    name: file.company_name || 'Firma',
    value: sumOf(incoming, 'value'),
    type: 'centru',
  } as const;
  // A loss gets no node; it shows only as a negative profit in the summary.
  const left = profit > 0 ? [{ name: 'Profit', value: profit, type: 'profit' } as const] : [];
  const nodes = [...incoming, centre, ...outgoing, ...left].map((node, id): FlowNode => ({ id, ...node }));
  // With three incoming nodes, ids 0 to 2, the centre has id 3.
  const middle = incoming.length;
  return {
    company: file.company_name,
    perioada: file.perioada,
    ytd: aboutYearToDate(periods),
    summary: { total_venituri: revenue, total_cheltuieli: expenses, profit },
    nodes,
    links: nodes.flatMap(({ id, value }) => {
      if (id === middle) return [];
      return id < middle ? { source: id, target: middle, value } : { source: middle, target: id, value };
    }),
  };
}

const groupNames: Record<string, string> = {
  60: 'Materii prime & materiale',
  61: 'Servicii terți (I)',
  62: 'Servicii terți (II)',
  63: 'Impozite & taxe',
  64: 'Salarii & contribuții',
  65: 'Alte cheltuieli exploatare',
  66: 'Cheltuieli financiare',
  67: 'Cheltuieli extraordinare',
  68: 'Amortizări & provizioane',
  70: 'Vânzări produse/mărfuri',
  71: 'Producție stocată',
  72: 'Producție imobilizată',
  74: 'Subvenții',
  75: 'Alte venituri exploatare',
  76: 'Venituri financiare',
  77: 'Venituri extraordinare',
  78: 'Reluări provizioane',
};

/**
 * Strings '70' to '79', then '60' to '69', matching the keys of the turnovers.
 */
const groups = ['7', '6'].flatMap((kind) => Array.from({ length: 10 }, (_, digit) => `${kind}${digit}`));

/**
 * A group may come to less than nothing, as when a manufacturer sells what he had in stock: it stands on the other
 * side, and its name says so.
 */
function nodeOf({ group, earned }: { group: string; earned: number }) {
  const isRevenue = group.startsWith('7');
  const name = groupNames[group] ?? `${isRevenue ? 'Venituri' : 'Cheltuieli'} ${group}`;
  // Group 71 with -300 is revenue that did not earn: it is marked, typed as an expense and valued
  // 300.
  const isTurned = isRevenue !== earned > 0;
  return {
    name: isTurned ? `${name} (în minus)` : name,
    value: Math.abs(earned),
    type: earned > 0 ? ('venit' as const) : ('cheltuiala' as const),
  };
}
