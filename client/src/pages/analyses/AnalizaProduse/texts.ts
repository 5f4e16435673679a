import { formatAmountRo, formatPercentRo } from '../../../ui/index.ts';

/* How this page writes figures; "—" stands for what is not known. */

export const amount = (value: number | null) => formatAmountRo(value, { absent: '—' });

const quantities = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 2, useGrouping: 'always' });
export const quantity = (value: number) => quantities.format(value);

export const percent = (value: number | null, decimals: 0 | 1 | 2 = 1) =>
  value === null ? '—' : formatPercentRo(value, decimals);

/** What is part of a whole that may be nothing. */
export const share = (part: number, whole: number) => percent(whole > 0 ? (part / whole) * 100 : null);
