/*
 * Writes the text for a simulated change in a financial statement: a heading with the changed row,
 * the effects, and a closing remark chosen by the row's number. The balance sheet and the result
 * each have their own effects, read from the maps of actual and simulated values by fixed row
 * numbers. An effect that does not apply yields false and is filtered out at the end. The row
 * numbers here must therefore stay in step with those of the statements.
 */
import { formatAmountRo, formatNumberRo, formatPercentRo } from '../../../ui/index.ts';
import type { Simulation } from './whatIf.ts';

/** What a simulation means, for people who are no accountants; a line for each effect. */
export function bilantImpactText(simulation: Simulation): string {
  const { statement, row, change } = simulation;
  const verb = change > 0 ? 'ar crește' : 'ar scădea';
  const effects = statement === 'f10' ? balanceEffects(simulation) : resultEffects(simulation);
  // The first range that holds the row wins, with both ends included. Rows outside the ranges,
  // such as 42 of f10 or 1 of f20, get no closing remark.
  const closing = closings[statement].find(([first, last]) => first <= row.rd && row.rd <= last)?.[2];
  return [`Dacă „${row.label}" ${verb} cu ${formatNumberRo(Math.abs(change))} lei:`, ...effects, closing]
    .filter(Boolean)
    .join('\n');
}

type Lines = (string | false)[];

function balanceEffects({ actual, simulated }: Simulation): Lines {
  // Both helpers add up the rows named, once with today's values and once with the simulated ones,
  // so a pair of calls can be compared directly.
  const was = (...rows: number[]) => sum(actual, rows);
  const is = (...rows: number[]) => sum(simulated, rows);
  const assets = [was(25, 41, 42), is(25, 41, 42)] as const;
  const equity = [was(86), is(86)] as const;
  // Debts of 0 are replaced by 1 to avoid a division by zero: 300 of current assets then give
  // 300,00.
  const liquidity = (current: number, debts: number) => formatAmountRo(current / (debts || 1));
  // The ratios are compared as formatted texts, so a change too small to show in them adds no
  // line.
  const [before, after] = [liquidity(was(41), was(51)), liquidity(is(41), is(51))];
  return [
    assets[0] !== assets[1] &&
      `• Valoarea totală a activelor firmei (tot ce deține compania) ar ${moves(...assets)} lei.`,
    equity[0] !== equity[1] &&
      `• Capitalurile proprii (banii acționarilor investiți în firmă) ar ${moves(...equity)} lei.`,
    was(51) !== is(51) &&
      `• Datoriile de plătit în mai puțin de un an ar deveni ${formatNumberRo(is(51))} lei (față de ${formatNumberRo(was(51))} lei actual).`,
    was(41) !== 0 &&
      was(51) !== 0 &&
      before !== after &&
      `• Rata de lichiditate curentă (capacitatea de a plăti datoriile pe termen scurt) s-ar modifica de la ${before} la ${after}. O valoare peste 1 indică o situație sănătoasă.`,
  ];
}

function resultEffects({ actual, simulated }: Simulation): Lines {
  const was = (rd: number) => sum(actual, [rd]);
  const is = (rd: number) => sum(simulated, [rd]);
  // Without a positive turnover the margin is 0, which avoids dividing by zero and a misleading
  // sign.
  const margin = (profit: number, turnover: number) =>
    formatPercentRo(turnover > 0 ? (profit / turnover) * 100 : 0);
  // The margin reads the gross profit row, which is never below 0, so a loss shows as 0% and not
  // as a negative margin.
  const [before, after] = [margin(was(56), was(1)), margin(is(56), is(1))];
  return [
    was(1) !== is(1) &&
      `• Cifra de afaceri (totalul vânzărilor) ar deveni ${formatNumberRo(is(1))} lei (față de ${formatNumberRo(was(1))} lei).`,
    netResult([was(61), is(61)], [was(62), is(62)]),
    is(1) > 0 &&
      before !== after &&
      `• Marja de profit brut (cât la sută din vânzări rămâne profit) s-ar modifica de la ${before} la ${after}.`,
  ];
}

/**
 * Profit and loss stand in two rows, of which at most one is expected above 0. The order separates
 * a changed profit, a turn from loss to profit, a turn from profit to loss and a changed loss. A
 * result that starts or ends at exactly 0 matches none of them and gives false.
 */
function netResult([profit, newProfit]: [number, number], [loss, newLoss]: [number, number]): string | false {
  if (newProfit > 0 && profit > 0 && newProfit !== profit)
    return `• Profitul net (ce rămâne după toate cheltuielile și taxele) ar ${moves(profit, newProfit)} lei.`;
  // With a loss of 600 and a new profit of 1000 this branch names both amounts, as a plain
  // difference would hide the turn.
  if (newProfit > 0 && loss > 0)
    return `• Firma ar trece de la pierdere (${formatNumberRo(loss)} lei) la profit (${formatNumberRo(newProfit)} lei) — o îmbunătățire semnificativă!`;
  if (newLoss > 0 && profit > 0)
    return `• Firma ar trece de la profit (${formatNumberRo(profit)} lei) la pierdere (${formatNumberRo(newLoss)} lei) — atenție, situație nefavorabilă!`;
  // The chain of conditions ends in false when the loss is unchanged or absent, which the caller
  // filters out like any other missing line.
  return newLoss > 0 && loss > 0 && newLoss !== loss && `• Pierderea netă ar ${moves(loss, newLoss)} lei.`;
}

/**
 * A row number that the map lacks counts as 0, so a statement without that row still gives a
 * number and not NaN.
 */
const sum = (values: ReadonlyMap<number, number>, rows: number[]) =>
  rows.reduce((total, rd) => total + (values.get(rd) ?? 0), 0);

/**
 * Equal amounts would read as a fall, so callers compare the two before they ask for the phrase.
 */
const moves = (from: number, to: number) =>
  `${to > from ? 'crește' : 'scădea'} de la ${formatNumberRo(from)} la ${formatNumberRo(to)}`;

/** What the rows from one number to another are about. */
const closings: Record<Simulation['statement'], [first: number, last: number, text: string][]> = {
  f10: [
    [
      1,
      25,
      'Activele fixe (clădiri, echipamente, investiții) sunt bunuri pe termen lung. Modificarea lor arată o schimbare în capacitatea productivă a firmei.',
    ],
    [
      26,
      41,
      'Activele circulante (stocuri, creanțe, bani) sunt resurse folosite zilnic. Ele arată cât de bine poate firma să funcționeze și să-și plătească obligațiile curente.',
    ],
    [
      43,
      62,
      'Datoriile reprezintă obligații de plată. Mai multe datorii cresc riscul, dar pot indica și investiții în dezvoltare.',
    ],
    [
      69,
      86,
      'Capitalurile proprii reflectă averea netă a firmei. Un capital mai mare oferă mai multă stabilitate și independență financiară.',
    ],
  ],
  f20: [
    [
      2,
      11,
      'Veniturile din exploatare sunt banii câștigați din activitatea principală a firmei. Mai multe venituri înseamnă o afacere mai activă și mai profitabilă.',
    ],
    [
      12,
      34,
      'Cheltuielile de exploatare sunt costurile activității zilnice (materiale, salarii, chirii). Reducerea lor crește profitul, dar trebuie echilibrat cu calitatea și productivitatea.',
    ],
    [
      37,
      44,
      'Veniturile financiare provin din dobânzi, investiții sau diferențe de curs valutar. Sunt o sursă complementară de câștig.',
    ],
    [
      45,
      51,
      'Cheltuielile financiare includ dobânzi la credite și pierderi din investiții. Un nivel ridicat sugerează dependență mare de finanțarea externă.',
    ],
  ],
};
