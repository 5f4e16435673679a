import type { ResultStatus } from '../../../../contract/results.ts';
import { formatAmountRo, formatDateRo, formatNumberRo } from './format.ts';

export type RowKey = string | number;

export interface Column<Row> {
  /** Names the cell slot `cell-<key>`, and the field of the row unless `value` reads it. */
  key: string;
  label: string;
  /** The label is only read out: what stands below speaks for itself. */
  unseen?: boolean;
  /** What the label means, as a tooltip. */
  about?: string;
  value?: (row: Row) => unknown;
  /** How a value is written and aligned; `amount` shows 0 as "-" when `zeroAbsent` is set. */
  kind?: 'text' | 'amount' | 'number' | 'date';
  zeroAbsent?: boolean;
  sortable?: boolean;
  /** A CSS width; needed for columns whose cells hold more than text. */
  width?: string;
  /** Opens a pair of amounts: a line stands before it. */
  pair?: boolean;
  /** Marks a difference or a wrong sign. */
  bad?: (row: Row) => boolean;
  /** The last column may stay in sight while the table scrolls sideways. */
  kept?: boolean;
  /**
   * On a phone the `name` comes first, with what is `below` in small under it, and the figures beside it,
   * the `first` of them before the others; `none` has no room there.
   */
  phone?: 'name' | 'below' | 'first' | 'none';
}

/** What a row is, beyond data. */
export interface RowLook {
  kind?: 'subtotal' | 'child' | 'match';
  /** Over how many columns the first cell reaches. */
  span?: number;
  status?: ResultStatus;
  selected?: boolean;
  /** It counts no longer: switched off, or over. */
  dimmed?: boolean;
  /** Holds neighbours together that belong together: rows of one shade, from 0 to 3. */
  shade?: number;
  /** The match of a search that is being looked at. */
  current?: boolean;
  /** What a press on it does. */
  hint?: string;
  /** Nothing follows a press on it, though its neighbours react. */
  inert?: boolean;
}

export interface Sort {
  key: string;
  direction: 'ascending' | 'descending';
}

function cellValue<Row>(row: Row, { key, value }: Column<Row>): unknown {
  return value ? value(row) : typeof row === 'object' && row !== null ? Reflect.get(row, key) : undefined;
}

function cellText<Row>(value: unknown, { kind = 'text', zeroAbsent }: Column<Row>): string {
  if (value === null || value === undefined || value === '') return kind === 'text' ? '' : '-';
  if (kind === 'amount' && typeof value === 'number') return formatAmountRo(value, { zeroAbsent });
  if (kind === 'number' && typeof value === 'number') return formatNumberRo(value);
  if (kind === 'date' && typeof value === 'string') return formatDateRo(value);
  return String(value);
}

/** The columns as a phone has them; null for a table that names none for it. */
export function phoneColumns<Row>(columns: Column<Row>[]) {
  const name = columns.find(({ phone }) => phone === 'name');
  if (!name) return null;
  const others = columns.filter(({ phone }) => !phone);
  const isFigure = (column: Column<Row>) => columnClass(column).number;
  const first = columns.filter(({ phone }) => phone === 'first');
  const shown = [name, ...first, ...others.filter(isFigure), ...others.filter((column) => !isFigure(column))];
  const below = columns.filter(({ phone }) => phone === 'below');
  return {
    columns: shown,
    textsBelow: (row: Row) =>
      below.map((column) => cellText(cellValue(row, column), column)).filter((text) => !/^[-—]?$/.test(text)),
    /** A first cell that reaches over its neighbours stops before the figures. */
    spanOf: (span = 1) =>
      Math.max(1, columns.slice(0, span).filter((column) => shown.includes(column)).length),
    totalsOf: (totals: Totals): Totals => ({ ...totals, [name.key]: Object.values(totals)[0] ?? null }),
  };
}

export interface Cell<Row> {
  column: Column<Row>;
  value: unknown;
  text: string;
  span?: number;
  class: Record<string, boolean | undefined>;
}

/** The cells of one row; the first may reach over its neighbours. */
export function rowCells<Row>(row: Row, columns: Column<Row>[], { span = 1 }: RowLook): Cell<Row>[] {
  return columns.flatMap((column, index) => {
    if (index > 0 && index < span) return [];
    const value = cellValue(row, column);
    const text = cellText(value, column);
    const look = { ...columnClass(column), blank: text === '-', bad: column.bad?.(row) };
    return [{ column, value, text, class: look, span: index === 0 && span > 1 ? span : undefined }];
  });
}

export type Totals = Record<string, number | string | null>;

/** The totals row: its first cell, a text, reaches up to the first figure. */
export function totalCells<Row>(totals: Totals, columns: Column<Row>[]): Cell<Row>[] {
  const firstFigure = columns.findIndex(({ key }, index) => index > 0 && key in totals);
  const span = firstFigure < 0 ? columns.length : firstFigure;
  return columns.flatMap((column, index): Cell<Row>[] => {
    if (index > 0 && index < span) return [];
    const value = totals[column.key];
    if (index === 0) return [{ column, value, text: String(value ?? ''), class: {}, span }];
    return [
      {
        column,
        value,
        text: column.key in totals ? cellText(value, column) : '',
        class: columnClass(column),
      },
    ];
  });
}

export function columnClass<Row>({ kind, pair, kept }: Column<Row>) {
  return { number: kind === 'amount' || kind === 'number', pair, kept };
}

/** The rows in the order of a column; what has no value comes last in both directions. */
export function sortRows<Row>(
  rows: readonly Row[],
  columns: Column<Row>[],
  sort: Sort | null,
): readonly Row[] {
  const column = columns.find(({ key }) => key === sort?.key);
  if (!sort || !column) return rows;
  const sign = sort.direction === 'ascending' ? 1 : -1;
  return rows
    .map((row) => ({ row, value: cellValue(row, column) }))
    .sort((a, b) => Number(isAbsent(a.value)) - Number(isAbsent(b.value)) || sign * compare(a.value, b.value))
    .map(({ row }) => row);
}

/** A click on a head sorts by its column, the next one the other way round. */
export function nextSort(sort: Sort | null, key: string): Sort {
  const isSorted = sort?.key === key && sort.direction === 'ascending';
  return { key, direction: isSorted ? 'descending' : 'ascending' };
}

/**
 * The widest text of each column, so that columns keep their width while only some rows are drawn.
 * Numbers are compared by size, texts by length: no row is formatted but the winner.
 */
export function widestTexts<Row>(rows: readonly Row[], columns: Column<Row>[]): string[] {
  return columns.map((column) => {
    let widest: unknown;
    let most = -1;
    for (const row of rows) {
      const value = cellValue(row, column);
      const size =
        typeof value === 'number' ? Math.abs(value) + (value < 0 ? 0.5 : 0) : String(value ?? '').length;
      if (size > most) [most, widest] = [size, value];
    }
    return cellText(widest, column);
  });
}

const isAbsent = (value: unknown) => value === null || value === undefined || value === '';
/** Digit by digit, as a chart of accounts is ordered: 1012, 121, 4111, 419. */
const romanian = new Intl.Collator('ro', { sensitivity: 'base' });

function compare(a: unknown, b: unknown): number {
  return typeof a === 'number' && typeof b === 'number' ? a - b : romanian.compare(String(a), String(b));
}
