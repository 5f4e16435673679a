import { hash } from 'node:crypto';
import type { ImportRow } from '../../../../contract/imports.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { singleRuns } from '../../../base/work/singleRuns.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import {
  importAsPeriod,
  invoiceTables,
  openBooks,
  soldLines,
  type InvoiceKind,
  type SoldLine,
} from '../../books/index.ts';
import { havingKept, keep, readKept, type Shelf } from './keptPieces.ts';
import { noFigures, numbered, SumsWriter, type RowFigures, type SideSums } from './sideSums.ts';

const shelf: Shelf = { table: 'produse_facturate', form: 3 };

export type ImportSums = Record<InvoiceKind, SideSums>;

/**
 * Sees to it that the sums of these imports are stored: each is read once, when somebody first asks. `tell` hears
 * which part of all of it is done.
 */
export async function ensureImportSums(
  files: ImportRow[],
  tell: (part: number) => void = () => undefined,
  unwanted?: AbortSignal,
): Promise<void> {
  const stored = await havingKept(
    shelf,
    files.map(({ id }) => id),
  );
  const missing = files.filter(({ id }) => !stored.has(id));
  for (const [place, file] of missing.entries()) {
    if (unwanted?.aborted) return;
    const tellAll = (part: number) => tell((place + part) / missing.length);
    tellAll(0);
    const waiting = waitingFor.get(file.id) ?? new Set();
    waitingFor.set(file.id, waiting.add(tellAll));
    await runs.run(file.id, async () => {
      try {
        // Somebody else may have stored them since.
        if ((await havingKept(shelf, [file.id])).size > 0) return;
        const sums = await sumImport(file, (part) => waitingFor.get(file.id)?.forEach((hear) => hear(part)));
        await keep(shelf, file.id, sums);
      } finally {
        waitingFor.delete(file.id);
      }
    });
  }
}

const runs = singleRuns<void>();
/** By import: those who hear how far its reading is, whoever began it. */
const waitingFor = new Map<number, Set<(part: number) => void>>();

/** None for an import that has gone meanwhile. */
export const importSums = (importId: number) => readKept(shelf, importId) as Promise<ImportSums | null>;

async function sumImport(file: ImportRow, tell: (part: number) => void): Promise<ImportSums> {
  const purchase = await sumSide(file, 'purchase', (part) => tell(part / 2));
  return { purchase, sales: await sumSide(file, 'sales', (part) => tell((1 + part) / 2)) };
}

async function sumSide(file: ImportRow, side: InvoiceKind, tell: (part: number) => void): Promise<SideSums> {
  const { lines } = invoiceTables[side];
  const ends = await getDatabase().get<{ first: number | null; last: number | null }>(
    `SELECT MIN(id) AS first, MAX(id) AS last FROM ${lines} WHERE import_id = ?`,
    [file.id],
  );
  const [first, last] = [ends?.first ?? 1, ends?.last ?? 0];
  const partners = numbered<SideSums['partners'][number]>();
  const invoices = await invoicesOf(file, side, partners);
  const withoutInvoice = () => ({
    partner: partners.of('?', () => ({ id: '?', name: '' })),
    month: importAsPeriod(file).months.at(-1) ?? '',
  });

  /** By the text of a line; several texts may mean the same product. */
  const products = numbered<NamedProduct>();
  const kinds = numbered<SideSums['kinds'][number]>();
  /** Of the line before, as it mostly is of the next one. */
  let latest: (SideSums['kinds'][number] & { number: number }) | undefined;
  const read = new Lines(last - first + 1);
  for await (const slice of soldLines(file.id, side, { length: 4000 })) {
    for (const line of slice) {
      const { description, account, tax_code: taxCode } = line;
      if (description === null) continue;
      const product = products.of(description, () => {
        const name = withSingleBlanks(decodeXmlReferences(description));
        return { key: keyNumber(name.toLowerCase()), name };
      });
      if (products.list[product]?.name === '') continue;
      const { partner, month } = invoices.get(line.invoice ?? 0) ?? withoutInvoice();
      if (latest?.month !== month || latest.account !== account || latest.taxCode !== taxCode) {
        const kind = { month, account, taxCode };
        latest = { ...kind, number: kinds.of(`${month} ${account} ${taxCode}`, () => kind) };
      }
      read.add(line, product, partner, latest.number);
    }
    tell(Math.min(1, ((slice.at(-1)?.id ?? last) - first + 1) / (last - first + 1)));
  }
  tell(1);
  const written = await read.write(products.list, partners.list.length, kinds.list.length);
  return written.sums(partners.list, kinds.list);
}

/** The number of the partner and the month of every invoice. */
async function invoicesOf(
  file: ImportRow,
  side: InvoiceKind,
  partners: ReturnType<typeof numbered<SideSums['partners'][number]>>,
): Promise<Map<number, { partner: number; month: string }>> {
  const { invoices: from, partner } = invoiceTables[side];
  const books = openBooks(file.id);
  const names = await books[side === 'sales' ? 'customers' : 'suppliers'].names();
  const lastMonth = importAsPeriod(file).months.at(-1) ?? '';
  const invoices = new Map<number, { partner: number; month: string }>();
  for await (const slice of books.slices<{ id: number; code: string | null; date: string | null }>({
    select: `id, ${partner} AS code, invoice_date AS date`,
    from,
  })) {
    for (const { id, code, date } of slice) {
      const written = code || '?';
      invoices.set(id, {
        partner: partners.of(written, () => ({
          id: written,
          name: decodeXmlReferences(names.get(written) ?? ''),
        })),
        month: monthOf(date) ?? lastMonth,
      });
    }
  }
  return invoices;
}

interface NamedProduct {
  key: number;
  name: string;
}

/** The lines of one side, until they are added up. */
class Lines {
  private count = 0;
  private readonly product: Uint32Array;
  private readonly partner: Uint32Array;
  private readonly kind: Uint32Array;
  private readonly amount: Float64Array;
  private readonly quantity: Float64Array;
  private readonly vat: Float64Array;
  /** Per piece; 0 without one. */
  private readonly price: Float64Array;

  constructor(most: number) {
    this.product = new Uint32Array(most);
    this.partner = new Uint32Array(most);
    this.kind = new Uint32Array(most);
    this.amount = new Float64Array(most);
    this.quantity = new Float64Array(most);
    this.vat = new Float64Array(most);
    this.price = new Float64Array(most);
  }

  add(line: SoldLine, product: number, partner: number, kind: number): void {
    const { amount, vat, price } = line;
    const place = this.count;
    this.count += 1;
    this.product[place] = product;
    this.partner[place] = partner;
    this.kind[place] = kind;
    this.amount[place] = amount;
    // What is taken back counts against the quantity as against the amount, whatever its sign in the file.
    const quantity = amount < 0 ? -Math.abs(line.quantity ?? 0) : (line.quantity ?? 0);
    this.quantity[place] = quantity;
    this.vat[place] = vat;
    // The file states prices in the invoice's currency.
    this.price[place] = price && quantity > 0 && amount > 0 ? amount / quantity : 0;
  }

  /** Adds up those that have product, partner and kind in common. */
  async write(products: NamedProduct[], partnerCount: number, kindCount: number): Promise<SumsWriter> {
    const written = Float64Array.from(products.map(({ key }) => key));
    /** In order, each with the first name that it has. */
    const [keys, names]: [number[], string[]] = [[], []];
    const placeOf = new Uint32Array(products.length);
    const byKey = Uint32Array.from(products.map((_, number) => number));
    for (const number of byKey.sort((a, b) => (written[a] ?? 0) - (written[b] ?? 0))) {
      const { key, name } = products[number] as NamedProduct;
      if (keys[keys.length - 1] !== key) {
        keys.push(key);
        names.push(name);
      }
      placeOf[number] = keys.length - 1;
    }
    await turnOfEventLoop();
    for (let line = 0; line < this.count; line += 1) {
      this.product[line] = placeOf[this.product[line] ?? 0] ?? 0;
    }
    let order = Uint32Array.from({ length: this.count }, (_, line) => line);
    for (const [numbers, count] of [
      [this.kind, kindCount],
      [this.partner, partnerCount],
      [this.product, keys.length],
    ] as const) {
      order = sortedBy(numbers, count, order);
      await turnOfEventLoop();
    }

    const writer = await SumsWriter.forRows(this.count);
    const isSame = (one: number, other: number) =>
      this.kind[one] === this.kind[other] &&
      this.partner[one] === this.partner[other] &&
      this.product[one] === this.product[other];
    for (let next = 0; next < order.length;) {
      const line = order[next] ?? 0;
      const start = next;
      const figures = noFigures();
      let vat = 0;
      for (; next < order.length && isSame(order[next] ?? 0, line); next += 1) {
        const one = order[next] ?? 0;
        vat += this.vat[one] ?? 0;
        this.addTo(figures, one);
      }
      figures.lines = next - start;
      writer.add(this.partner[line] ?? 0, this.kind[line] ?? 0, vat, figures);
      const product = this.product[line] ?? 0;
      if (next < order.length && this.product[order[next] ?? 0] === product) continue;
      writer.endProduct(keys[product] ?? 0, names[product] ?? '');
      if (product % 5000 === 0) await turnOfEventLoop();
    }
    return writer;
  }

  private addTo(figures: RowFigures, line: number): void {
    const amount = this.amount[line] ?? 0;
    const quantity = this.quantity[line] ?? 0;
    const price = this.price[line] ?? 0;
    figures.amount += amount;
    figures.quantity += quantity;
    if (amount < 0 || quantity < 0) figures.returns += 1;
    if (price > 0) {
      figures.lowest = Math.min(figures.lowest, price);
      figures.highest = Math.max(figures.highest, price);
    }
  }
}

/** The places in the order of their numbers, which are below `count`; those with the same keep theirs. */
function sortedBy(numbers: Uint32Array, count: number, places: Uint32Array): Uint32Array<ArrayBuffer> {
  const starts = new Uint32Array(count + 1);
  for (const place of places) {
    const after = (numbers[place] ?? 0) + 1;
    starts[after] = (starts[after] ?? 0) + 1;
  }
  for (let number = 1; number <= count; number += 1) {
    starts[number] = (starts[number] ?? 0) + (starts[number - 1] ?? 0);
  }
  const sorted = new Uint32Array(places.length);
  for (const place of places) {
    const number = numbers[place] ?? 0;
    const next = starts[number] ?? 0;
    sorted[next] = place;
    starts[number] = next + 1;
  }
  return sorted;
}

/** Files hold no product codes: a product is what the lines call it. */
export function productKey(name: string): string {
  return withSingleBlanks(name).toLowerCase();
}

function withSingleBlanks(text: string): string {
  // Most have them, and looking takes less than replacing.
  return (/ {2}|[^\S ]/.test(text) ? text.replace(/\s+/g, ' ') : text).trim();
}

/** 52 bits: of a million products, two are the same number once in ten thousand firms. */
function keyNumber(key: string): number {
  return Number.parseInt(hash('sha1', key).slice(0, 13), 16);
}

function monthOf(date: string | null): string | null {
  return /^\d{4}-(0[1-9]|1[0-2])/.exec(date ?? '')?.[0] ?? null;
}
