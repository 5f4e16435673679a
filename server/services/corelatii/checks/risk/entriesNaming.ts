import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { addTo } from '../../../../utils/lists.ts';
import { inTurns } from '../../../../utils/longLists.ts';
import { groupedBy, prefixCondition, slicesOf, type Run } from '../shared.ts';

interface NamedInvoice {
  invoice_no: string;
  partner: string;
}

interface Entry {
  id: number;
  description: string;
  supplier_id: string | null;
  customer_id: string | null;
}

/** A number such as "2025" stands in more descriptions than anybody reads. */
export const mostEntries = 20;

/** Numbers that differ in their signs alone have the same letters and digits as a description. */
const mostNumbers = 1000;

/**
 * The journal entries behind invoices, by `invoiceKey`: those whose description has the number as a whole,
 * with no letter or digit beside it. All descriptions are read once, however many invoices are wanted. One entry
 * above `mostEntries` tells that there are more.
 */
export async function entriesNaming(
  { books }: Run,
  invoices: NamedInvoice[],
): Promise<Map<string, number[]>> {
  const partners = await Promise.all([books.suppliers.names(), books.customers.names()]);
  const isPartner = (code: string | null): code is string =>
    code !== null && partners.some((names) => names.has(code));
  const wanted = await byRun(groupedBy(invoices, ({ invoice_no }) => invoice_no));
  const found = new Map<string, number[]>();
  for await (const entries of describedEntries(books)) {
    await inTurns(entries, ({ id, description, ...entry }) => {
      const named = [entry.supplier_id, entry.customer_id].filter(isPartner);
      for (const [invoice_no, candidates] of alike(description, wanted)) {
        if (!standsWhole(invoice_no, description)) continue;
        for (const partner of whose(candidates, named)) {
          const key = invoiceKey({ invoice_no, partner });
          const ids = found.get(key);
          if (!ids) found.set(key, [id]);
          else if (ids.length <= mostEntries && !ids.includes(id)) ids.push(id);
        }
      }
    });
  }
  for (const ids of found.values()) ids.sort((one, other) => one - other);
  return found;
}

/**
 * An entry that was joined from several has the text of the first alone: those of the others stand on its lines. Only a
 * partner's own line tells of his invoice: beside it, "7" may be pieces of what was bought.
 */
async function* describedEntries(books: Run['books']): AsyncGenerator<Entry[]> {
  yield* books.slices<Entry>({
    select: 'id, description, supplier_id, customer_id',
    from: 'tranzactii',
    where: "description <> ''",
  });
  yield* books.slices<Entry>({
    select: 'tranzactie_id AS id, description, supplier_id, customer_id',
    from: 'transaction_lines',
    where: `description <> '' AND ${prefixCondition('account_id', ['40', '41'])} AND tranzactie_id IS NOT NULL`,
  });
}

export function invoiceKey({ invoice_no, partner }: NamedInvoice): string {
  return `${invoice_no}\0${partner}`;
}

/** Partners number their invoices alike: an entry that names nobody is only certain where one has the number. */
function whose(candidates: Set<string>, named: string[]): string[] {
  if (named.length > 0) return named.filter((partner) => candidates.has(partner));
  return candidates.size === 1 ? [...candidates] : [];
}

type ByNumber = [number: string, partners: Set<string>];

/** Each number under the one of its first runs that it shares with the fewest others. */
async function byRun(numbers: Map<string, NamedInvoice[]>): Promise<Map<string, ByNumber[]>> {
  const shared = new Map<string, number>();
  const someOf = (number: string) => runsOf(number).slice(0, 10);
  await inTurns(numbers.keys(), (number) => {
    for (const run of someOf(number)) shared.set(run, (shared.get(run) ?? 0) + 1);
  });
  const found = new Map<string, ByNumber[]>();
  await inTurns(numbers, ([number, invoices]) => {
    const [rarest = ''] = someOf(number).sort(
      (one, other) => (shared.get(one) ?? 0) - (shared.get(other) ?? 0),
    );
    addTo(found, rarest, [number, new Set(invoices.map(({ partner }) => partner))]);
  });
  return found;
}

/** The first numbers that a description may name. */
function* alike(description: string, wanted: Map<string, ByNumber[]>): Generator<ByNumber> {
  let count = 0;
  for (const run of new Set(runsOf(description))) {
    for (const number of wanted.get(run) ?? []) {
      if (count === mostNumbers) return;
      count += 1;
      yield number;
    }
  }
}

/** What stands between blanks and signs. */
function runsOf(text: string): string[] {
  return text.match(/[\p{L}\d]+/gu) ?? [];
}

function standsWhole(number: string, text: string): boolean {
  const isFree = (place: number) => !/[\p{L}\d]/u.test(text.charAt(place));
  for (let at = text.indexOf(number); at !== -1; at = text.indexOf(number, at + 1)) {
    if (isFree(at - 1) && isFree(at + number.length)) return true;
  }
  return false;
}

export interface JournalLine {
  account_id: string;
  debit: number;
  credit: number;
  date: string | null;
  description: string | null;
}

export function linesOfEntries(run: Run, entries: number[]): Promise<Map<number, JournalLine[]>> {
  return firstLines<JournalLine>(run, entries, {
    select: `entry.id AS own, line.id, line.account_id, line.debit_amount AS debit, line.credit_amount AS credit,
      entry.transaction_date AS date, line.description`,
    from: 'transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    key: 'line.tranzactie_id',
  });
}

/** Of each invoice or entry: one more tells that there are others. */
export const mostLines = 100;

/** By account. Each is read by itself, for one may hold all lines of the file. */
export async function firstLines<Line>(
  { db }: Run,
  ids: number[],
  { select, from, key }: { select: string; from: string; key: string },
): Promise<Map<number, Line[]>> {
  const found = new Map<number, Line[]>();
  const ofOne = `SELECT * FROM (
    SELECT ${select} FROM ${from} WHERE ${key} = ? ORDER BY line.id LIMIT ${mostLines + 1}) AS first_lines`;
  for (const part of slicesOf(ids, 50)) {
    const lines = await db.all<Line & { own: number }>(
      `${part.map(() => ofOne).join(' UNION ALL ')} ORDER BY account_id, id`,
      part,
    );
    for (const line of lines) addTo(found, line.own, line);
    await turnOfEventLoop();
  }
  return found;
}
