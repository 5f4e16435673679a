import { round2 } from '../../../../contract/money.ts';

export { counted as countRo } from '../../../../contract/counts.ts';

interface AmountFormat {
  /** What stands for a missing amount. */
  absent?: string;
  /** 0 counts as missing. */
  zeroAbsent?: boolean;
  decimals?: 0 | 1 | 2;
}

/** "1.234,50", and "-" for a missing amount. */
export function formatAmountRo(
  amount: number | null | undefined,
  { absent = '-', zeroAbsent = false, decimals = 2 }: AmountFormat = {},
): string {
  if (amount === null || amount === undefined || Number.isNaN(amount)) return absent;
  const rounded = decimals === 2 ? round2(amount) : Math.round(amount * 10 ** decimals) / 10 ** decimals + 0;
  return zeroAbsent && rounded === 0 ? absent : amounts[decimals].format(rounded);
}

/** "12,5%". */
export function formatPercentRo(percent: number, decimals: AmountFormat['decimals'] = 1): string {
  return `${formatAmountRo(percent, { decimals })}%`;
}

/** A count with its thousands grouped ("1.234"), or a figure with the decimals it has (at most three). */
export function formatNumberRo(number: number | null | undefined, absent = '-'): string {
  return number === null || number === undefined ? absent : numbers.format(number);
}

/** "22 apr. 2025, 14:05" in Romanian time; other parts of the moment through `options`. */
export function formatDateTimeRo(
  text: string | null | undefined,
  options: Intl.DateTimeFormatOptions = dayAndTime,
): string {
  const moment = readDateTime(text);
  return moment ? dateWriter(options).format(moment) : text || '-';
}

/** "22.04.2025" for a date, or for the Romanian day of a date-time; other forms through `options`. */
export function formatDateRo(text: string | null | undefined, options?: Intl.DateTimeFormatOptions): string {
  const isDate = /^\d{4}-\d\d-\d\d$/.test(text ?? '');
  return formatDateTimeRo(text, { ...(options ?? day), timeZone: isDate ? 'UTC' : romanianZone });
}

/** A date-time from the server as a moment; without a zone it is UTC. Null for what is none. */
export function readDateTime(text: string | null | undefined): Date | null {
  if (!text) return null;
  const iso = text.trim().replace(' ', 'T');
  const moment = new Date(/T[\d:.]+$/.test(iso) ? `${iso}Z` : iso);
  return Number.isNaN(moment.getTime()) ? null : moment;
}

const romanianZone = 'Europe/Bucharest';
const dateWriters = new Map<string, Intl.DateTimeFormat>();

/** Making one takes a hundred times as long as using it. */
function dateWriter(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = JSON.stringify(options);
  const writer =
    dateWriters.get(key) ?? new Intl.DateTimeFormat('ro-RO', { timeZone: romanianZone, ...options });
  dateWriters.set(key, writer);
  return writer;
}

const amounts = {
  0: new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' }),
  1: new Intl.NumberFormat('ro-RO', {
    minimumFractionDigits: 1,
    maximumFractionDigits: 1,
    useGrouping: 'always',
  }),
  2: new Intl.NumberFormat('ro-RO', {
    minimumFractionDigits: 2,
    maximumFractionDigits: 2,
    useGrouping: 'always',
  }),
};
const numbers = new Intl.NumberFormat('ro-RO', { useGrouping: 'always', signDisplay: 'negative' });
const day: Intl.DateTimeFormatOptions = { day: '2-digit', month: '2-digit', year: 'numeric' };
const dayAndTime: Intl.DateTimeFormatOptions = {
  day: 'numeric',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
};
