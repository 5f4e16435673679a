import type { FindingPeriod } from '../../../../../contract/findingStatistics.ts';
import type { UsagePeriod } from '../../../../../contract/traffic.ts';

/** Periods to choose from, each from its beginning up to now. */
export const usagePeriods: { value: UsagePeriod; label: string }[] = [
  { value: 'today', label: 'Azi' },
  { value: 'month', label: 'Luna asta' },
  { value: 'year', label: 'Anul asta' },
];

export const findingPeriods: { value: FindingPeriod; label: string }[] = [
  ...usagePeriods,
  { value: 'all', label: 'Tot timpul' },
];
