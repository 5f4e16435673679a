/*
 * Holds the Romanian names and signs for metrics, accounts and trends, and judges whether a trend
 * is good or bad.
 */
import type { Metric, MetricTrend, TrendMetric } from '../../../../../contract/analyses/periods.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';

export const metricNames: Record<Metric, string> = {
  venituri: 'Venituri',
  cheltuieli: 'Cheltuieli',
  profit: 'Profit',
  tvaColectat: 'TVA Colectat',
  tvaDeductibil: 'TVA Deductibil',
  casa: 'Casă',
  banca: 'Bancă',
  clienti: 'Clienți',
  furnizori: 'Furnizori',
  facturiEmise: 'Facturi emise',
  facturiPrimite: 'Facturi primite',
};

/**
 * Any string is accepted as a key, so an account not listed yields undefined despite the type.
 */
export const accountNames: Record<string, string> = {
  411: 'Clienți',
  401: 'Furnizori',
  4427: 'TVA colectat',
  4426: 'TVA deductibil',
  5311: 'Casă',
  5121: 'Bancă',
};

export const directionSigns: Record<MetricTrend['direction'], string> = {
  crescător: '📈',
  descrescător: '📉',
  stabil: '➡',
};

/** A rise is good news, of expenses alone it is bad. */
export function trendStatus(
  metric: TrendMetric,
  direction: MetricTrend['direction'],
): ResultStatus | undefined {
  if (direction === 'stabil') return undefined;
  // Compares two yes-or-no answers: falling expenses give false === false, hence ok; falling
  // profit gives false === true, hence eroare.
  return (direction === 'crescător') === (metric !== 'cheltuieli') ? 'ok' : 'eroare';
}
