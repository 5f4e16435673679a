import type { ChartOptions } from 'chart.js';
import type { AltmanYear, BilantIndicators, FinancialRisk } from '../../../../contract/bilant.ts';
import type { ResultStatus } from '../../../../contract/results.ts';
import { formatNumberRo } from '../../ui/index.ts';

export interface FinancialChart {
  title: string;
  /** Where there is room for it. */
  fullTitle?: string;
  isCount?: true;
  series: { label: string; data: number[] }[];
}

/** What a company's filed statements tell, year by year. */
export function chartsOf(years: BilantIndicators[]): FinancialChart[] {
  const line = (label: string, valueOf: (year: BilantIndicators) => number) => ({
    label,
    data: years.map(valueOf),
  });
  return [
    {
      title: 'Venituri, Cheltuieli, Profit',
      series: [
        line('Venituri totale', (year) => year.venituriTotale),
        line('Cheltuieli totale', (year) => year.cheltuieliTotale),
        line('Profit brut', (year) => year.profitBrut - year.pierdereBruta),
      ],
    },
    {
      title: 'Nr. mediu salariați',
      fullTitle: 'Număr mediu salariați',
      isCount: true,
      series: [line('Nr. mediu salariați', (year) => year.nrMediuSalariati)],
    },
    { title: 'Datorii', series: [line('Datorii', (year) => year.datorii)] },
    {
      title: 'Active imobilizate & Stocuri',
      fullTitle: 'Imobilizări și Stocuri',
      series: [
        line('Active imobilizate', (year) => year.activeImobilizate),
        line('Stocuri', (year) => year.stocuri),
      ],
    },
    {
      title: 'Casa și conturi la bănci',
      series: [line('Casa și conturi la bănci', (year) => year.casaSiConturi)],
    },
  ];
}

export function chartOptions({ isCount }: FinancialChart): ChartOptions<'line'> {
  if (isCount) return { scales: { y: { beginAtZero: true, ticks: { stepSize: 1 } } } };
  return {
    scales: {
      y: {
        beginAtZero: false,
        ticks: {
          callback: (value, _index, [first, second]) =>
            shortAmount(
              Number(value),
              (first && second && Math.abs(second.value - first.value)) || undefined,
            ),
        },
      },
    },
    plugins: {
      tooltip: {
        callbacks: { label: ({ dataset, parsed }) => `${dataset.label}: ${formatNumberRo(parsed.y)} lei` },
      },
    },
  };
}

export const statusOf: Record<FinancialRisk['color'], ResultStatus | undefined> = {
  success: 'ok',
  warning: 'avertisment',
  danger: 'eroare',
  gray: undefined,
};

export const altmanFactors = ['x1', 'x2', 'x3', 'x4', 'x5'] as const satisfies (keyof AltmanYear)[];

/** "1,2M", "350K", or the number itself; with more decimals where the next step of a scale would read the same. */
export function shortAmount(value: number, step = Infinity): string {
  const size = Math.abs(value);
  const written = (unit: number, decimals: number) =>
    (value / unit).toFixed(Math.max(decimals, Math.ceil(Math.log10(unit / step)))).replace('.', ',');
  if (size >= 1_000_000) return `${written(1_000_000, 1)}M`;
  return size >= 1000 ? `${written(1000, 0)}K` : String(value);
}
