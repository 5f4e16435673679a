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

export function chartOptions({ isCount, series }: FinancialChart): ChartOptions<'line'> {
  if (isCount) return { scales: { y: { beginAtZero: true, ticks: { stepSize: 1 } } } };
  // Around a single year the scale is so narrow that its steps all read the same.
  const beginAtZero = series[0]?.data.length === 1;
  return {
    scales: { y: { beginAtZero, ticks: { callback: (value) => shortAmount(Number(value)) } } },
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

/** "1.2M", "350K", or the number itself. */
export function shortAmount(value: number): string {
  const size = Math.abs(value);
  if (size >= 1_000_000) return `${(value / 1_000_000).toFixed(1)}M`;
  return size >= 1000 ? `${(value / 1000).toFixed(0)}K` : String(value);
}
