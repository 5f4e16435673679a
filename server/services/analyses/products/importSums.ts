import { createHash } from 'node:crypto';
import { deserialize, serialize } from 'node:v8';
import type { ImportRow } from '../../../../contract/imports.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { singleRuns } from '../../../base/work/background.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy, placeholders, slicesOf } from '../../../utils/lists.ts';
import {
  importAsPeriod,
  invoiceTables,
  isVatLine,
  openBooks,
  signedAmount,
  type InvoiceKind,
} from '../../books/index.ts';

/** Raised whenever the sums come to say something else: they are then made anew. */
const currentSums = 1;

/**
 * What the invoice lines of one side of an import come to: a row for each product, partner and kind, in columns.
 * Products stand in the order of their keys, so that those of many imports are read side by side; they and the
 * partners and kinds go by their places here.
 */
export interface SideSums {
  /** By product: what tells it from others in every import, where its rows end, and where its name does. */
  keys: Float64Array;
  rowEnds: Uint32Array;
  nameEnds: Uint32Array;
  names: Uint8Array;
  partners: { id: string; name: string }[];
  kinds: { month: string; account: string; taxCode: string }[];
  /** By row, as all that follows. */
  partner: WholeNumbers;
  kind: WholeNumbers;
  amount: Float64Array;
  quantity: Float64Array;
  vat: Float64Array;
  /** Unit prices; Infinity and 0 where no line has one. */
  lowest: Float64Array;
  highest: Float64Array;
  lines: WholeNumbers;
  /** Lines that take something back. */
  returns: WholeNumbers;
}

/** As narrow as they can be: a large firm has millions of rows. */
type WholeNumbers = Uint8Array | Uint16Array | Uint32Array;

function wholeNumbers(length: number, largest: number): WholeNumbers {
  if (largest < 2 ** 8) return new Uint8Array(length);
  return largest < 2 ** 16 ? new Uint16Array(length) : new Uint32Array(length);
}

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
  const stored = await storedAmong(files.map(({ id }) => id));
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
        if ((await storedAmong([file.id])).size > 0) return;
        const sums = await sumImport(file, (part) => waitingFor.get(file.id)?.forEach((hear) => hear(part)));
        await store(file.id, sums);
      } finally {
        waitingFor.delete(file.id);
      }
    });
  }
}

const runs = singleRuns<void>();
/** By import: those who hear how far its reading is, whoever began it. */
const waitingFor = new Map<number, Set<(part: number) => void>>();

async function storedAmong(importIds: number[]): Promise<Set<number>> {
  const found = new Set<number>();
  for (const ids of slicesOf(importIds, 500)) {
    const rows = await getDatabase().all<{ id: number }>(
      `SELECT import_id AS id FROM produse_facturate
       WHERE import_id IN (${placeholders(ids)}) AND bucata = 0 AND forma = ${currentSums}`,
      ids,
    );
    for (const { id } of rows) found.add(id);
  }
  return found;
}

/** None for an import that has gone meanwhile. */
export async function importSums(importId: number): Promise<ImportSums | null> {
  const pieces = await getDatabase().all<{ continut: Uint8Array }>(
    'SELECT continut FROM produse_facturate WHERE import_id = ? ORDER BY bucata',
    [importId],
  );
  const [first, ...others] = pieces.map(({ continut }) => continut);
  return first ? deserialize(others.length > 0 ? Buffer.concat([first, ...others]) : first) : null;
}

async function store(importId: number, sums: ImportSums): Promise<void> {
  const db = getDatabase();
  await db.run('DELETE FROM produse_facturate WHERE import_id = ?', [importId]);
  const content = serialize(sums);
  // The first piece comes last: it says that the others are there.
  for (let piece = Math.floor(content.length / pieceLength); piece >= 0; piece -= 1) {
    const start = piece * pieceLength;
    // Nothing is stored for an import that has gone meanwhile.
    await db.run(
      `INSERT INTO produse_facturate (import_id, bucata, forma, continut)
       SELECT id, ?, ?, ? FROM imports WHERE id = ?`,
      [piece, currentSums, content.subarray(start, start + pieceLength), importId],
    );
    await turnOfEventLoop();
  }
}

/** What MySQL takes in one statement, and SQLite writes in no time. */
const pieceLength = 1_000_000;

async function sumImport(file: ImportRow, tell: (part: number) => void): Promise<ImportSums> {
  const purchase = await sumSide(file, 'purchase', (part) => tell(part / 2));
  return { purchase, sales: await sumSide(file, 'sales', (part) => tell((1 + part) / 2)) };
}

interface Line {
  id: number;
  description: string | null;
  account: string;
  tax_code: string;
  amount: number;
  vat: number | null;
  quantity: number | null;
  price: number | null;
  partner: string | null;
  date: string | null;
}

async function sumSide(file: ImportRow, side: InvoiceKind, tell: (part: number) => void): Promise<SideSums> {
  const { invoices, lines, partner } = invoiceTables[side];
  const books = openBooks(file.id);
  const names = await books[side === 'sales' ? 'customers' : 'suppliers'].names();
  const lastMonth = importAsPeriod(file).months.at(-1) ?? '';
  const ends = await getDatabase().get<{ first: number; last: number }>(
    `SELECT MIN(id) AS first, MAX(id) AS last FROM ${lines} WHERE import_id = ?`,
    [file.id],
  );
  const [first, last] = [ends?.first ?? 0, ends?.last ?? 0];

  const products = numbered<NamedProduct>();
  const partners = numbered<SideSums['partners'][number]>();
  const kinds = numbered<SideSums['kinds'][number]>();
  const rows = numbered<SumRow>();
  for await (const slice of books.slices<Line>({
    select: `line.id, line.description, COALESCE(line.account_id, '') AS account,
      COALESCE(line.tax_code, '') AS tax_code, COALESCE(${signedAmount(side, 'amount')}, 0) AS amount,
      ${signedAmount(side, 'tax_amount')} AS vat, line.quantity, line.unit_price AS price,
      invoice.${partner} AS partner, invoice.invoice_date AS date`,
    from: lines,
    join: `LEFT JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    where: `NOT ${isVatLine}`,
    length: 4000,
  })) {
    for (const line of slice) {
      const name = withSingleBlanks(decodeXmlReferences(line.description ?? ''));
      if (name === '') continue;
      const key = productKey(name);
      const product = products.of(key, () => ({ key: keyNumber(key), name }));
      const id = line.partner || '?';
      const partner = partners.of(id, () => ({ id, name: decodeXmlReferences(names.get(id) ?? '') }));
      const month = monthOf(line.date) ?? lastMonth;
      const { account, tax_code: taxCode, amount } = line;
      const kind = kinds.of(`${month} ${account} ${taxCode}`, () => ({ month, account, taxCode }));

      const row = rows.at(
        rows.of(`${product} ${partner} ${kind}`, () => ({ product, partner, kind, ...nothing })),
      );
      // What is taken back counts against the quantity as against the amount, whatever its sign in the file.
      const quantity = amount < 0 ? -Math.abs(line.quantity ?? 0) : (line.quantity ?? 0);
      // The file states prices in the invoice's currency.
      const price = line.price ? amount / quantity : 0;
      row.amount += amount;
      row.quantity += quantity;
      row.vat += line.vat ?? 0;
      row.lines += 1;
      if (amount < 0 || quantity < 0) row.returns += 1;
      if (quantity > 0 && price > 0) {
        row.lowest = Math.min(row.lowest, price);
        row.highest = Math.max(row.highest, price);
      }
    }
    tell(Math.min(1, ((slice.at(-1)?.id ?? last) - first + 1) / (last - first + 1)));
  }
  tell(1);
  return {
    ...(await columnsOf(products.list, rows.list)),
    partners: partners.list,
    kinds: kinds.list,
  };
}

/** Values by the order in which their keys first came. */
function numbered<T>() {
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
    at: (number: number) => list[number] as T,
  };
}

const nothing = { amount: 0, quantity: 0, vat: 0, lowest: Infinity, highest: 0, lines: 0, returns: 0 };
type SumRow = typeof nothing & { product: number; partner: number; kind: number };
interface NamedProduct {
  key: number;
  name: string;
}

async function columnsOf(products: NamedProduct[], rows: SumRow[]) {
  const order = products.map((_, place) => place).sort((a, b) => keyAt(a) - keyAt(b));
  await turnOfEventLoop();
  const rowsOf = groupedBy(rows, ({ product }) => product);
  await turnOfEventLoop();
  const ordered = order.flatMap((place) => rowsOf.get(place) ?? []);
  await turnOfEventLoop();
  const names = order.map((place) => Buffer.from(products[place]?.name ?? ''));
  await turnOfEventLoop();
  let [rowEnd, nameEnd] = [0, 0];
  return {
    keys: Float64Array.from(order, keyAt),
    rowEnds: Uint32Array.from(order, (place) => (rowEnd += rowsOf.get(place)?.length ?? 0)),
    nameEnds: Uint32Array.from(names, ({ length }) => (nameEnd += length)),
    names: new Uint8Array(Buffer.concat(names)),
    partner: await fill(wholeNumbers(rows.length, largest('partner')), 'partner'),
    kind: await fill(wholeNumbers(rows.length, largest('kind')), 'kind'),
    amount: await fill(new Float64Array(rows.length), 'amount'),
    quantity: await fill(new Float64Array(rows.length), 'quantity'),
    vat: await fill(new Float64Array(rows.length), 'vat'),
    lowest: await fill(new Float64Array(rows.length), 'lowest'),
    highest: await fill(new Float64Array(rows.length), 'highest'),
    lines: await fill(wholeNumbers(rows.length, largest('lines')), 'lines'),
    returns: await fill(wholeNumbers(rows.length, largest('returns')), 'returns'),
  };

  function keyAt(place: number): number {
    return products[place]?.key ?? 0;
  }

  function largest(name: keyof SumRow): number {
    return rows.reduce((most, row) => Math.max(most, row[name]), 0);
  }

  async function fill<Column extends WholeNumbers | Float64Array>(column: Column, name: keyof SumRow) {
    for (const [index, row] of ordered.entries()) column[index] = row[name];
    await turnOfEventLoop();
    return column;
  }
}

/** Files hold no product codes: a product is what the lines call it. */
export function productKey(name: string): string {
  return withSingleBlanks(name).toLowerCase();
}

function withSingleBlanks(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** 53 bits: of a million products, two are the same number once in twenty thousand firms. */
function keyNumber(key: string): number {
  const digest = createHash('sha1').update(key).digest();
  return digest.readUInt32BE(0) * 2 ** 21 + (digest.readUInt32BE(4) >>> 11);
}

function monthOf(date: string | null): string | null {
  return /^\d{4}-(0[1-9]|1[0-2])/.exec(date ?? '')?.[0] ?? null;
}
