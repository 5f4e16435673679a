import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { addTo } from '../../../../utils/lists.ts';
import { inTurns } from '../../../../utils/longLists.ts';
import { groupedBy, prefixCondition, slicesOf, type Run } from '../shared.ts';

interface NamedInvoice {
  invoice_no: string;
  partner: string;
}

interface Described {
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
 * with no letter or digit beside it. One above `mostEntries` tells that there are more.
 */
export function entriesNaming(run: Run, invoices: NamedInvoice[]): Promise<Map<string, number[]>> {
  return idsNaming(run, invoices, { from: 'tranzactii', where: "description <> ''" });
}

/**
 * The lines behind them in entries that were joined from several, which have the text of the first alone. Only a
 * partner's own line tells of his invoice: beside it, "7" may be pieces of what was bought.
 */
export function linesNaming(run: Run, invoices: NamedInvoice[]): Promise<Map<string, number[]>> {
  return idsNaming(run, invoices, {
    from: 'transaction_lines',
    where: `description <> '' AND ${prefixCondition('account_id', ['40', '41'])}`,
  });
}

/** All descriptions are read once, however many invoices are wanted. */
async function idsNaming(
  { books }: Run,
  invoices: NamedInvoice[],
  described: { from: string; where: string },
): Promise<Map<string, number[]>> {
  const partners = await Promise.all([books.suppliers.names(), books.customers.names()]);
  const isPartner = (code: string | null): code is string =>
    code !== null && partners.some((names) => names.has(code));
  const wanted = await byRun(groupedBy(invoices, ({ invoice_no }) => invoice_no));
  const found = new Map<string, number[]>();
  const select = 'id, description, supplier_id, customer_id';
  for await (const rows of books.slices<Described>({ select, ...described })) {
    await inTurns(rows, ({ id, description, ...row }) => {
      const named = [row.supplier_id, row.customer_id].filter(isPartner);
      for (const [invoice_no, candidates] of alike(description, wanted)) {
        if (!standsWhole(invoice_no, description)) continue;
        for (const partner of whose(candidates, named)) {
          const key = invoiceKey({ invoice_no, partner });
          const ids = found.get(key);
          if (!ids) found.set(key, [id]);
          else if (ids.length <= mostEntries) ids.push(id);
        }
      }
    });
  }
  return found;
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

/** In "12.03.2025" and "1.000" stand other numbers than "12", "2025" and "1". */
function standsWhole(number: string, text: string): boolean {
  for (let at = text.indexOf(number); at !== -1; at = text.indexOf(number, at + 1)) {
    const end = at + number.length;
    const [before, after] = [text.slice(Math.max(at - 2, 0), at), text.slice(end, end + 2)];
    if (!/(?:[\p{L}\d]|\d\.)$/u.test(before) && !/^(?:[\p{L}\d]|\.\d)/u.test(after)) return true;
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

/** Of whole entries, or those lines alone. */
export function journalLines(
  run: Run,
  ids: number[],
  key: 'line.tranzactie_id' | 'line.id',
): Promise<Map<number, JournalLine[]>> {
  return firstLines<JournalLine>(run, ids, {
    select: `${key} AS own, line.id, line.account_id, line.debit_amount AS debit, line.credit_amount AS credit,
      entry.transaction_date AS date, line.description`,
    from: 'transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    key,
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
