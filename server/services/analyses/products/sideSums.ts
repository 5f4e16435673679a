import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { columnOf, valueAt, type Column } from './columns.ts';

/**
 * What the invoice lines of one side of an import, or of several, come to: a row for each product, partner and kind,
 * in columns. Products stand in the order of their keys, so that several sums are read side by side, and so do their
 * rows; partners and kinds go by their places here.
 */
export interface SideSums {
  partners: { id: string; name: string }[];
  kinds: { month: string; account: string; taxCode: string }[];
  /** By product: what tells it from others in every import, how many rows it has, and where its name ends. */
  key: Column;
  rows: Column;
  nameEnd: Column;
  /** One below the other: they hold no line break. */
  names: Uint8Array;
  /** By row, as all that follows. */
  partner: Column;
  kind: Column;
  amount: Column;
  quantity: Column;
  vat: Column;
  /** Most rows are one line with a price. These are the others, and what they have: see `RowFigures`. */
  several: Column;
  lines: Column;
  returns: Column;
  lowest: Column;
  highest: Column;
}

export interface RowFigures {
  amount: number;
  quantity: number;
  lines: number;
  /** Lines that take something back. */
  returns: number;
  /** Unit prices; Infinity and 0 where no line has one. */
  lowest: number;
  highest: number;
}

export function noFigures(): RowFigures {
  return { amount: 0, quantity: 0, lines: 0, returns: 0, lowest: Infinity, highest: 0 };
}

/** Reads the figures of a row into an object that is there already; `several` is its place among those, or -1. */
export function readRow(sums: SideSums, row: number, several: number, figures: RowFigures): void {
  const amount = valueAt(sums.amount, row);
  const quantity = valueAt(sums.quantity, row);
  figures.amount = amount;
  figures.quantity = quantity;
  if (several >= 0) {
    figures.lines = valueAt(sums.lines, several);
    figures.returns = valueAt(sums.returns, several);
    figures.lowest = valueAt(sums.lowest, several);
    figures.highest = valueAt(sums.highest, several);
  } else {
    const price = amount > 0 && quantity > 0 ? amount / quantity : 0;
    figures.lines = 1;
    figures.returns = amount < 0 || quantity < 0 ? 1 : 0;
    figures.lowest = price > 0 ? price : Infinity;
    figures.highest = price;
  }
}

export function nameAt({ names, nameEnd }: SideSums, place: number): string {
  const start = place === 0 ? 0 : valueAt(nameEnd, place - 1) + 1;
  return textOf(names.subarray(start, valueAt(nameEnd, place)));
}

/** Without a copy of the bytes. */
export function textOf({ buffer, byteOffset, byteLength }: Uint8Array, encoding?: BufferEncoding): string {
  return Buffer.from(buffer, byteOffset, byteLength).toString(encoding);
}

/**
 * Goes through several sums side by side, product by product in the order of their keys: `read` is told the rows of
 * one of them, `ended` comes after the last rows of a product.
 */
export async function eachProductOf(
  all: SideSums[],
  read: (index: number, place: number, start: number, end: number) => void,
  ended: (key: number) => void,
): Promise<void> {
  const keys = Float64Array.from(all, ({ key }) => key.values[0] ?? Infinity);
  const places = new Int32Array(all.length);
  const rows = new Int32Array(all.length);
  for (let count = 1; ; count += 1) {
    let key = Infinity;
    for (let index = 0; index < keys.length; index += 1) {
      const own = keys[index] ?? Infinity;
      if (own < key) key = own;
    }
    if (key === Infinity) return;
    for (let index = 0; index < keys.length; index += 1) {
      const sums = all[index];
      if (keys[index] !== key || !sums) continue;
      const place = places[index] ?? 0;
      const start = rows[index] ?? 0;
      const end = start + (sums.rows.values[place] ?? 0);
      read(index, place, start, end);
      rows[index] = end;
      places[index] = place + 1;
      keys[index] = sums.key.values[place + 1] ?? Infinity;
    }
    ended(key);
    if (count % 1000 === 0) await turnOfEventLoop();
  }
}

/** Finds rows that are asked for in their order among those that are no single line. */
export class SeveralLines {
  private next = 0;
  private readonly rows: SideSums['several']['values'];

  constructor({ several }: SideSums) {
    this.rows = several.values;
  }

  /** Its place, or -1. */
  placeOf(row: number): number {
    if (this.rows[this.next] !== row) return -1;
    this.next += 1;
    return this.next - 1;
  }
}

/** Takes rows product by product, in the order of the keys. */
export class SumsWriter {
  private row = 0;
  private firstRow = 0;
  private readonly names: string[] = [];
  private readonly byProduct = { key: [] as number[], rows: [] as number[] };
  private readonly byRow: Record<'partner' | 'kind' | 'amount' | 'quantity' | 'vat', Float64Array>;
  private readonly others = {
    several: [] as number[],
    lines: [] as number[],
    returns: [] as number[],
    lowest: [] as number[],
    highest: [] as number[],
  };

  private constructor(byRow: SumsWriter['byRow']) {
    this.byRow = byRow;
  }

  static async forRows(most: number): Promise<SumsWriter> {
    // Memory for millions of rows takes its time.
    const column = async () => {
      await turnOfEventLoop();
      return new Float64Array(most);
    };
    return new SumsWriter({
      partner: await column(),
      kind: await column(),
      amount: await column(),
      quantity: await column(),
      vat: await column(),
    });
  }

  add(partner: number, kind: number, vat: number, figures: RowFigures): void {
    const { row, byRow, others } = this;
    const { amount, quantity, lines, returns, lowest, highest } = figures;
    byRow.partner[row] = partner;
    byRow.kind[row] = kind;
    byRow.amount[row] = amount;
    byRow.quantity[row] = quantity;
    byRow.vat[row] = vat;
    const hasPrice = amount > 0 && quantity > 0;
    if (lines > 1 || hasPrice !== highest > 0) {
      others.several.push(row);
      others.lines.push(lines);
      others.returns.push(returns);
      others.lowest.push(lowest);
      others.highest.push(highest);
    }
    this.row += 1;
  }

  endProduct(key: number, name: string): void {
    this.names.push(name);
    this.byProduct.key.push(key);
    this.byProduct.rows.push(this.row - this.firstRow);
    this.firstRow = this.row;
  }

  async sums(partners: SideSums['partners'], kinds: SideSums['kinds']): Promise<SideSums> {
    const { byProduct, byRow, others } = this;
    let end = -1;
    const column = async (values: number[] | Float64Array) => {
      await turnOfEventLoop();
      return columnOf(
        values instanceof Float64Array ? values.subarray(0, this.row) : new Float64Array(values),
      );
    };
    return {
      partners,
      kinds,
      key: await column(byProduct.key),
      rows: await column(byProduct.rows),
      nameEnd: await column(this.names.map((name) => (end += Buffer.byteLength(name) + 1))),
      names: Buffer.from(this.names.map((name) => `${name}\n`).join('')),
      partner: await column(byRow.partner),
      kind: await column(byRow.kind),
      amount: await column(byRow.amount),
      quantity: await column(byRow.quantity),
      vat: await column(byRow.vat),
      several: await column(others.several),
      lines: await column(others.lines),
      returns: await column(others.returns),
      lowest: await column(others.lowest),
      highest: await column(others.highest),
    };
  }
}

/** Values by the order in which their keys first came. */
export function numbered<T>() {
  const numbers = new Map<string, number>();
  const list: T[] = [];
  return {
    list,
    of(key: string, make: () => T): number {
      let number = numbers.get(key);
      if (number === undefined) {
        numbers.set(key, (number = list.length));
        list.push(make());
      }
      return number;
    },
  };
}
