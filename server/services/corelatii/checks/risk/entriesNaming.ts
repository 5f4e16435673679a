import { groupedBy, placeholders, slicesOf, type Run } from '../shared.ts';

/** A line of an entry whose description names an invoice. */
export interface NamingEntry {
  entry: number;
  account_id: string;
  debit: number;
  credit: number;
  date: string | null;
  description: string | null;
  supplier_id: string | null;
  customer_id: string | null;
}

/**
 * The journal lines behind invoices, by number: those of the entries whose description has the number as a
 * whole, with no letter or digit beside it. All descriptions are read once, however many numbers are wanted.
 */
export async function entriesNaming(run: Run, numbers: string[]): Promise<Map<string, NamingEntry[]>> {
  const named = await idsOfEntries(run, numbers);
  const lines = await linesOf(run, [...new Set([...named.values()].flat())]);
  return new Map([...named].map(([number, ids]) => [number, ids.flatMap((id) => lines.get(id) ?? [])]));
}

async function idsOfEntries({ books }: Run, numbers: string[]): Promise<Map<string, number[]>> {
  const byRun = new Map<string, { number: string; whole: RegExp }[]>();
  for (const number of new Set(numbers)) {
    const longest = runsOf(number).reduce((one, other) => (other.length > one.length ? other : one), '');
    if (longest === '') continue;
    const wanted = {
      number,
      whole: new RegExp(`(?<![\\p{L}\\d])${escapedSigns(number)}(?![\\p{L}\\d])`, 'u'),
    };
    const others = byRun.get(longest);
    if (others) others.push(wanted);
    else byRun.set(longest, [wanted]);
  }
  const found = new Map<string, number[]>();
  for await (const entries of books.slices<{ id: number; description: string }>({
    select: 'id, description',
    from: 'tranzactii',
    where: "description <> ''",
  })) {
    for (const { id, description } of entries) {
      for (const run of new Set(runsOf(description))) {
        for (const { number, whole } of byRun.get(run) ?? []) {
          if (!whole.test(description)) continue;
          const ids = found.get(number);
          if (ids) ids.push(id);
          else found.set(number, [id]);
        }
      }
    }
  }
  return found;
}

function escapedSigns(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
}

/** What stands between blanks and signs. */
function runsOf(text: string): string[] {
  return text.match(/[\p{L}\d]+/gu) ?? [];
}

async function linesOf({ db }: Run, entries: number[]): Promise<Map<number, NamingEntry[]>> {
  const lines: NamingEntry[] = [];
  for (const part of slicesOf(entries, 500)) {
    lines.push(
      ...(await db.all<NamingEntry>(
        `SELECT entry.id AS entry, line.account_id, line.debit_amount AS debit, line.credit_amount AS credit,
           entry.transaction_date AS date, line.description, line.supplier_id, line.customer_id
         FROM transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id
         WHERE line.tranzactie_id IN (${placeholders(part)}) ORDER BY line.account_id, line.id`,
        part,
      )),
    );
  }
  return groupedBy(lines, ({ entry }) => entry);
}
