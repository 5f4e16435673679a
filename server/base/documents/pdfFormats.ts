import { fmtNum } from '../../utils/money.ts';

/** "1.234,50", also in English reports; "-" when there is no value. */
export function fmt(amount: number | null | undefined): string {
  return amount === null || amount === undefined ? '-' : fmtNum(amount);
}

/** "12.5%", never "-0.0%"; "-" when there is no value. */
export function fmtPct(value: number | null | undefined): string {
  if (value === null || value === undefined || Number.isNaN(value)) return '-';
  return `${value.toFixed(1).replace(/^-0\.0$/, '0.0')}%`;
}

/** At most this many characters, the last one "…" when something was cut. */
export function trunc(text: string | null | undefined, length: number): string {
  const whole = text ?? '';
  return whole.length > length ? `${whole.slice(0, length - 1)}…` : whole;
}
