/** The figures of one entity and year that every kind of entity has; null where it declares none. */
export interface Figures {
  cifra_afaceri: number | null;
  venituri_totale: number | null;
  cheltuieli_totale: number | null;
  profit_net: number | null;
  active_total: number | null;
  datorii: number | null;
  capitaluri: number | null;
  nr_salariati: number | null;
}

/** A row's values by their codes, in the file's order. */
export type Values = Map<string, number | null>;

/** Companies file known codes; the figures of everybody else are found by what their codes are called. */
export function normalise(tip: string, values: Values, labels: Map<string, string>): Figures {
  const figures = tip === 'comercial' ? ofCompany(values) : ofOther(tip, values, labels);
  const { nr_salariati: staff } = figures;
  // The published data holds the odd absurd value, such as billions of employees.
  const fitting = Object.entries(figures).map(([name, value]: [string, number | null]) => [
    name,
    value !== null && Math.abs(value) <= 9e18 ? value : null,
  ]);
  return {
    ...(Object.fromEntries(fitting) as unknown as Figures),
    nr_salariati: staff !== null && staff === (staff | 0) ? staff : null,
  };
}

function ofCompany(values: Values): Figures {
  const figure = (code: string) => values.get(code) ?? null;
  return {
    cifra_afaceri: figure('I13'),
    venituri_totale: figure('I14'),
    cheltuieli_totale: figure('I15'),
    profit_net: combined(figure('I18'), figure('I19'), -1),
    active_total: combined(figure('I1'), figure('I2')),
    datorii: figure('I7'),
    capitaluri: figure('I10'),
    nr_salariati: figure('I20'),
  };
}

/** How a label names a figure, and which of several values counts. */
const meanings: [RegExp, string, 'first' | 'last' | 'sum'][] = [
  [/cifra de afaceri/, 'turnover', 'first'],
  [/venituri totale/, 'income', 'last'],
  [/cheltuieli totale/, 'expenses', 'last'],
  [/capitaluri.*total|capitaluri proprii/, 'equity', 'first'],
  [/active imobilizate/, 'fixed', 'first'],
  [/active circulante\s*[-–—]\s*total/, 'current', 'first'],
  [/salariati|efectivul de personal|numar mediu/, 'staff', 'sum'],
  [/excedent\/profit|profit sau.*pierdere aferent/, 'surplus', 'sum'],
  [/deficit\/pierdere/, 'deficit', 'sum'],
];

function ofOther(tip: string, values: Values, labels: Map<string, string>): Figures {
  const found: Record<string, number> = {};
  for (const [code, value] of values) {
    const label = plain(labels.get(code) ?? '');
    // The yearly budget is no result.
    if (value === null || label === '' || label.includes('prevederi')) continue;
    const [, name, counts] = meanings.find(([words]) => words.test(label)) ?? [];
    if (!name) continue;
    const before = found[name];
    if (before === undefined || counts === 'last') found[name] = value;
    else if (counts === 'sum') found[name] = before + value;
  }
  const figure = (name: string) => found[name] ?? null;
  // The labels of associations speak of these two in other words.
  const ofAssociation = (code: string) => (tip === 'ong' ? (values.get(code) ?? null) : null);
  return {
    cifra_afaceri: figure('turnover') ?? ofAssociation('I30'),
    venituri_totale: figure('income'),
    cheltuieli_totale: figure('expenses'),
    profit_net: combined(figure('surplus'), figure('deficit'), -1),
    active_total: combined(figure('fixed'), figure('current')),
    datorii: ofAssociation('I7'),
    capitaluri: figure('equity'),
    nr_salariati: figure('staff'),
  };
}

/** Null only when both are missing. */
function combined(one: number | null, other: number | null, sign = 1): number | null {
  return one === null && other === null ? null : (one ?? 0) + sign * (other ?? 0);
}

function plain(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
}
