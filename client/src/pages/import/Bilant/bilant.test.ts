/*
 * Runs the what-if calculation of the financial statements on small tables of rows and checks both
 * the numbers and the text made from them. The simulate helper joins the two steps: it changes one
 * row, lets the totals settle and splits the text into lines. The tables hold just the rows that
 * the cases need; a row that is absent counts as 0. The label cleaning is tested on its own at the
 * end.
 */
import { expect, it, test } from 'vitest';
import { bilantImpactText } from './impactText.ts';
import { cleanRowLabel, type Row, type StatementKey } from './statement.ts';
import { recomputeBilantTotals } from './whatIf.ts';

/**
 * A row without the third argument gets null references, so the calculation leaves its value
 * alone; with it, the row is recomputed as a total.
 */
function row(
  rd: number,
  now: number,
  total?: [adds: number[], takesOff?: number[], oneSided?: boolean],
): Row {
  const [totalRefs = null, subtractRefs = null, oneSided = false] = total ?? [];
  const label = `Rândul ${rd}`;
  const about = { rd, official: String(rd), label, isTotal: !!total, isSum: !!total };
  return { ...about, before: 0, now, totalRefs, subtractRefs, oneSided, accounts: [] };
}

/** A turnover of 1.000 lei, discounts of 100 and expenses of 1.500. */
const result = [
  row(1, 900, [[2], [4]]),
  row(2, 1000),
  row(4, 100),
  row(11, 900, [[1]]),
  row(12, 1500),
  row(34, 1500, [[12]]),
  row(54, 900, [[11]]),
  row(55, 1500, [[34]]),
  row(56, 0, [[54], [55], true]),
  row(57, 600, [[55], [54], true]),
  row(61, 0, [[56], [], true]),
  row(62, 600, [[55], [54], true]),
];
/**
 * Row 51 comes before row 46, which it adds, and row 52 is 300 - 200 - 40 = 60. Row 86 is a plain
 * value here and does not follow the others.
 */
const balance = [
  row(25, 500),
  row(40, 300),
  row(41, 300, [[40]]),
  row(51, 200, [[46]]),
  row(46, 200),
  row(52, 60, [[41], [51, 63]]),
  row(63, 40),
  row(86, 560),
];

/**
 * The row number must exist in the table. A null simulation is passed on as it is, without a text.
 */
function simulate(statement: StatementKey, rows: Row[], rd: number, value: number | null) {
  const simulation = recomputeBilantTotals(
    statement,
    rows,
    rows.find((one) => one.rd === rd)!,
    value,
  );
  return simulation && { ...simulation, text: bilantImpactText(simulation).split('\n') };
}

it('turns a loss into a profit', () => {
  // Turnover becomes 2600 - 100 = 2500 and expenses stay at 1500, so the profit is 1000. The loss
  // would be -1000 and is held at 0 because its row is one-sided.
  const simulation = simulate('f20', result, 2, 2600);
  expect(simulation?.indicators.map(({ name, simulated }) => [name, simulated])).toEqual([
    ['Cifra de Afaceri Netă', 2500],
    ['Venituri din Exploatare - Total', 2500],
    ['Venituri Totale', 2500],
    ['Profit Brut', 1000],
    ['Pierdere Brută', 0],
    ['Profit Net', 1000],
    ['Pierdere Netă', 0],
  ]);
  // The margin goes from 0 / 900 to 1000 / 2500, which is 40%. The slice leaves out the closing
  // remark about revenues.
  expect(simulation?.text.slice(0, 4)).toEqual([
    'Dacă „Rândul 2" ar crește cu 1.600 lei:',
    '• Cifra de afaceri (totalul vânzărilor) ar deveni 2.500 lei (față de 900 lei).',
    '• Firma ar trece de la pierdere (600 lei) la profit (1.000 lei) — o îmbunătățire semnificativă!',
    '• Marja de profit brut (cât la sută din vânzări rămâne profit) s-ar modifica de la 0,0% la 40,0%.',
  ]);
});

it('settles totals that stand before their rows, and takes an empty field for 0', () => {
  expect(simulate('f10', balance, 63, null)?.indicators).toEqual([
    { name: 'Active Circulante Nete', actual: 60, simulated: 100 },
  ]);
  // Without debts the ratio divides by 1 instead of 0, so it goes from 300 / 200 = 1.50 to 300.00.
  const simulation = simulate('f10', balance, 46, 0);
  expect(simulation?.simulated.get(51)).toBe(0);
  expect(simulation?.text).toContain(
    '• Rata de lichiditate curentă (capacitatea de a plăti datoriile pe termen scurt) s-ar modifica de la 1,50 la 300,00. O valoare peste 1 indică o situație sănătoasă.',
  );
  expect(simulate('f10', balance, 40, 300)).toBeNull();
});

it('takes no leu that a total was rounded by for a change', () => {
  // Each total lies one leu above its rows: 501 against 500, and 21 against 20. That leu is
  // carried along, so row 41 becomes 10 + 110 + 1 = 121, and row 25 stays at 501 and is not
  // reported.
  const rounded = [row(25, 501, [[9]]), row(9, 500), row(41, 21, [[39, 40]]), row(39, 10), row(40, 10)];
  expect(simulate('f10', rounded, 40, 110)?.indicators).toEqual([
    { name: 'Active Circulante - Total', actual: 21, simulated: 121 },
  ]);
});

test.each([
  [
    'Venituri aferente costului producției în curs de execuție (ct. 711+712) Sold C',
    'Venituri aferente costului producției în curs de execuție Sold C',
  ],
  ['TOTAL (rd. 31 la 35 + 30¹)', 'TOTAL'],
  ['Cheltuieli externe (cu energie și apă) (ct. 605)', 'Cheltuieli externe (cu energie și apă)'],
])('%s', (label, shown) => {
  // Brackets that open with "ct." or "rd." go, while brackets with ordinary words stay. One in the
  // middle leaves a single space behind.
  expect(cleanRowLabel(label)).toBe(shown);
});
