/*
 * Labels an import's period by its months, or by its stored text when either month is missing.
 */
import type { ImportRow } from '../../../contract/imports.ts';

/** "01/2025 — 03/2025" or "03/2025", as reports name the period of an import. */
export function writtenPeriod(record: ImportRow): string {
  const { period_start, period_start_year, period_end, period_end_year, perioada } = record;
  if (!period_start || !period_end) return perioada ?? '';
  const month = (number: number, year: number | null) => `${String(number).padStart(2, '0')}/${year ?? ''}`;
  const months = [month(period_start, period_start_year), month(period_end, period_end_year)];
  // The Set folds equal months: January to January gives "01/2025" once.
  return [...new Set(months)].join(' — ');
}
