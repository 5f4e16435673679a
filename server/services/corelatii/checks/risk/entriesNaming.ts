import { addTo } from '../../../../utils/lists.ts';
import { inTurns } from '../../../../utils/longLists.ts';
import { groupedBy, placeholders, slicesOf, type Run } from '../shared.ts';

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
  for await (const entries of books.slices<Entry>({
    select: 'id, description, supplier_id, customer_id',
    from: 'tranzactii',
    where: "description <> ''",
  })) {
    await inTurns(entries, ({ id, description, ...entry }) => {
      const named = [entry.supplier_id, entry.customer_id].filter(isPartner);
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

function standsWhole(number: string, text: string): boolean {
  const isFree = (place: number) => !/[\p{L}\d]/u.test(text.charAt(place));
  for (let at = text.indexOf(number); at !== -1; at = text.indexOf(number, at + 1)) {
    if (isFree(at - 1) && isFree(at + number.length)) return true;
  }
  return false;
}

export interface JournalLine {
  entry: number;
  account_id: string;
  debit: number;
  credit: number;
  date: string | null;
  description: string | null;
}

export async function linesOfEntries({ db }: Run, entries: number[]): Promise<Map<number, JournalLine[]>> {
  const lines: JournalLine[] = [];
  for (const part of slicesOf(entries, 500)) {
    lines.push(
      ...(await db.all<JournalLine>(
        `SELECT entry.id AS entry, line.account_id, line.debit_amount AS debit, line.credit_amount AS credit,
           entry.transaction_date AS date, line.description
         FROM transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id
         WHERE line.tranzactie_id IN (${placeholders(part)}) ORDER BY line.account_id, line.id`,
        part,
      )),
    );
  }
  return groupedBy(lines, ({ entry }) => entry);
}
