/*
 * Decides how the figures of a group of firms are written and judged. Each indicator ties a
 * numeric field of a firm's score to a label, a writer that copes with null and, where high or low
 * means something, a judge that gives a status.
 */
import type { FirmScore, GroupReport, ReportedFirm } from '../../../../../contract/groups.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { formatAmountRo, formatNumberRo } from '../../../ui/index.ts';

/** Whole lei: "1.235"; "—" for what is missing. */
export const lei = (amount: number | null | undefined) =>
  formatAmountRo(amount, { decimals: 0, absent: '—' });
export const percent = (value: number | null) => (value === null ? '—' : `${formatNumberRo(value)}%`);

/** Those whose books the tables show. */
export function firmsWithData({ firme }: GroupReport): ReportedFirm[] {
  return firme.filter(({ are_date }) => are_date);
}

type Figure = {
  /**
   * Keeps the names of fields that hold a number or null and turns the others into never, which
   * vanishes from the union. An indicator therefore cannot point at a text field.
   */
  [Key in keyof FirmScore]-?: FirmScore[Key] extends number | null ? Key : never;
}[keyof FirmScore];

export interface Indicator {
  key: Figure;
  label: string;
  /**
   * Takes null as well, while judge wants a number: a missing figure can be written but has to be
   * held back from judging.
   */
  write: (value: number | null) => string;
  /** None for figures that are neither good nor bad by themselves. */
  judge?: (value: number) => ResultStatus;
}

const decimals = (value: number | null) => formatAmountRo(value, { absent: '—' });
/**
 * Good is asked before fair, so the fair limit may overlap it. With a net margin, 12 is "ok", 4 is
 * "avertisment" and -1 is "eroare". Without a fair test, whatever is not good is "eroare".
 */
const judged = (isGood: (value: number) => boolean, isFair: (value: number) => boolean = () => false) => ({
  judge: (value: number): ResultStatus => (isGood(value) ? 'ok' : isFair(value) ? 'avertisment' : 'eroare'),
});
/**
 * Zero itself is not good: a profit of 0 is judged "eroare".
 */
const aboveZero = judged((value) => value > 0);

export const indicators: Indicator[] = [
  { key: 'cifra_afaceri', label: 'Cifra de afaceri', write: lei },
  { key: 'profit', label: 'Profit', write: lei, ...aboveZero },
  {
    key: 'marja_neta',
    label: 'Marjă netă %',
    write: percent,
    ...judged(
      (value) => value >= 10,
      (value) => value >= 0,
    ),
  },
  { key: 'cash', label: 'Cash (512+531)', write: lei },
  { key: 'creante_clienti', label: 'Creanțe clienți', write: lei },
  { key: 'datorii_furnizori', label: 'Datorii furnizori', write: lei },
  { key: 'datorii_stat', label: 'Datorii stat (43x+44x)', write: lei },
  { key: 'capitaluri_proprii', label: 'Capitaluri proprii', write: lei, ...aboveZero },
  {
    key: 'lichiditate_curenta',
    label: 'Lichiditate curentă',
    write: decimals,
    ...judged(
      (value) => value >= 1,
      (value) => value >= 0.7,
    ),
  },
  {
    key: 'grad_indatorare',
    label: 'Grad îndatorare %',
    write: percent,
    ...judged(
      (value) => value <= 60,
      (value) => value <= 80,
    ),
  },
  {
    key: 'dso',
    label: 'DSO (zile încasare)',
    write: lei,
    ...judged(
      (value) => value <= 60,
      (value) => value <= 90,
    ),
  },
  { key: 'dpo', label: 'DPO (zile plată)', write: lei },
  {
    key: 'zscore',
    label: 'Z-score (Altman)',
    write: decimals,
    ...judged(
      (value) => value > 2.6,
      (value) => value > 1.1,
    ),
  },
  { key: 'tva_de_plata', label: 'TVA de plată', write: lei },
  { key: 'tva_de_recuperat', label: 'TVA de recuperat', write: lei },
];
