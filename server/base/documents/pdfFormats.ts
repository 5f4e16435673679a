import { fmtNum } from '../../utils/money.ts';

/** "1.234,50", also in English reports; "-" when there is no value. */
export function fmt(amount: number | null | undefined): string {
  return amount === null || amount === undefined ? '-' : fmtNum(amount);
}

/** "12,5%", never "-0,0%"; "-" when there is no value. */
export function fmtPct(value: number | null | undefined): string {
  if (value === null || value === undefined || Number.isNaN(value)) return '-';
  return `${value
    .toFixed(1)
    .replace(/^-0\.0$/, '0.0')
    .replace('.', ',')}%`;
}

/** At most this many characters, the last one "…" when something was cut. */
export function trunc(text: string | null | undefined, length: number): string {
  const whole = text ?? '';
  return whole.length > length ? `${whole.slice(0, length - 1)}…` : whole;
}

/** A text that is much too long ends after a sentence or a line, or at least after a word. */
export function wholeSentences(text: string | null | undefined, most: number): string {
  const whole = text ?? '';
  if (whole.length <= most) return whole;
  const start = whole.slice(0, most);
  const sentences = /^.*(?:[.!?;](?=\s)|(?=\n))/s.exec(start)?.[0] ?? '';
  return `${sentences.length > most / 2 ? sentences : start.replace(/\s+\S*$/, '')} …`;
}
