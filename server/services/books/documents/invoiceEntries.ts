import { getDatabase, type Value } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { addTo, placeholders, slicesOf } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { prefixCondition } from '../accountCodes.ts';
import { slices } from '../slices.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';

/*
 * An invoice names its entry by an id that may stand on others too: programs begin their numbers anew in every journal
 * or on every day, or write none. Then the partner tells: an invoice may have several entries, and an entry several
 * invoices. Those that belong together are a group, known by its first entry.
 */

interface Invoice {
  kind: InvoiceKind;
  id: number;
  /** The id of its entry as the file writes it. */
  entry: string | null;
  partner: string | null;
  day: string;
}

interface Entry {
  id: number;
  name: string;
  day: string;
}

export async function tieInvoicesToEntries(importId: number): Promise<void> {
  const entries = await entriesByName(importId);
  const groups = new EntryGroups();
  const found: Tie[] = [];
  const doubtful: Invoice[] = [];
  for (const kind of ['purchase', 'sales'] as const) {
    for await (const invoices of invoicesOf(importId, kind)) {
      for (const invoice of invoices) {
        const named = entries.get(invoice.entry ?? '');
        if (named && !Array.isArray(named)) found.push({ kind, invoice: invoice.id, entry: named.id });
        else doubtful.push(invoice);
      }
    }
  }
  const claimed = new Set(found.map(({ entry }) => entry));
  const ofPartners = doubtful.length > 0 ? await entriesNaming(importId, doubtful) : undefined;
  const namesakes = new Map<string, Namesakes>();
  // A program that writes no ids leaves thousands of invoices with the same answer.
  const known = new Map<string, number | undefined>();
  const firstOf = (key: (string | null)[], entriesMeant: () => number[]) => {
    const name = key.join('\0');
    if (!known.has(name)) {
      const [first, ...others] = entriesMeant();
      if (first !== undefined) for (const other of others) groups.join(first, other);
      known.set(name, first);
    }
    return known.get(name);
  };
  for (const [place, { kind, id, entry, partner, day }] of doubtful.entries()) {
    if (place % 5000 === 4999) await turnOfEventLoop();
    const named = entries.get(entry ?? '');
    const key = partnerKey(kind, partner);
    const ofPartner = ofPartners?.get(key) ?? new Set<number>();
    let first: number | undefined;
    if (Array.isArray(named)) {
      // Those that name the partner, or else those of the invoice's day, or else all.
      const { ids, days } = namesakesOf(namesakes, named);
      first =
        firstOf([key, entry], () => inBoth(ids, ofPartner)) ??
        firstOf(['', entry, day], () => days.get(day) ?? []) ??
        firstOf(['', entry], () => [...ids]);
    } else first = firstOf([key], () => [...ofPartner].filter((one) => !claimed.has(one)));
    if (first !== undefined) found.push({ kind, invoice: id, entry: first });
  }
  await store(importId, found, groups);
}

interface Tie {
  kind: InvoiceKind;
  invoice: number;
  entry: number;
}

/** All entries under one id. */
interface Namesakes {
  ids: Set<number>;
  days: Map<string, number[]>;
}

function namesakesOf(known: Map<string, Namesakes>, named: Entry[]): Namesakes {
  const name = named[0]?.name ?? '';
  let found = known.get(name);
  if (!found) {
    found = { ids: new Set(named.map(({ id }) => id)), days: new Map() };
    for (const { id, day } of named) addTo(found.days, day, id);
    known.set(name, found);
  }
  return found;
}

function inBoth(some: Set<number>, others: Set<number>): number[] {
  const [fewer, more] = some.size < others.size ? [some, others] : [others, some];
  return [...fewer].filter((id) => more.has(id));
}

/** Under its id the entry, or all where it recurs. */
async function entriesByName(importId: number): Promise<Map<string, Entry | Entry[]>> {
  const entries = new Map<string, Entry | Entry[]>();
  for await (const rows of slices<Entry>(importId, {
    select: `id, transaction_id AS name, SUBSTR(COALESCE(transaction_date, ''), 1, 10) AS day`,
    from: 'tranzactii',
    where: "transaction_id <> ''",
  })) {
    for (const entry of rows) {
      const known = entries.get(entry.name);
      if (!known) entries.set(entry.name, entry);
      else if (Array.isArray(known)) known.push(entry);
      else entries.set(entry.name, [known, entry]);
    }
  }
  return entries;
}

async function* invoicesOf(importId: number, kind: InvoiceKind): AsyncGenerator<Invoice[]> {
  const { invoices, partner } = invoiceTables[kind];
  for await (const rows of slices<Omit<Invoice, 'kind'>>(importId, {
    select: `id, transaction_id AS entry, ${partner} AS partner,
      SUBSTR(COALESCE(invoice_date, ''), 1, 10) AS day`,
    from: invoices,
  })) {
    yield rows.map((row) => ({ kind, ...row }));
  }
}

const partnerKey = (kind: InvoiceKind, partner: string | null) => `${kind} ${partner ?? ''}`;

/** The entries whose lines name the partners of these invoices, but for those that only settle what is owed. */
async function entriesNaming(importId: number, invoices: Invoice[]): Promise<Map<string, Set<number>>> {
  const found = new Map<string, Set<number>>();
  for (const { kind, partner } of invoices) if (partner) found.set(partnerKey(kind, partner), new Set());
  for (const kind of ['purchase', 'sales'] as const) {
    const { partner } = invoiceTables[kind];
    for await (const rows of slices<{ entry: number; partner: string }>(importId, {
      select: `DISTINCT line.tranzactie_id AS entry, line.${partner} AS partner`,
      from: 'transaction_lines',
      where: `line.${partner} <> '' AND line.${partner} <> '0' AND line.tranzactie_id IS NOT NULL`,
      groupBy: `line.tranzactie_id, line.${partner}`,
    })) {
      for (const row of rows) found.get(partnerKey(kind, row.partner))?.add(row.entry);
    }
  }
  const settling = await settlements(importId);
  for (const entries of found.values()) {
    for (const entry of entries) if (settling.has(entry)) entries.delete(entry);
  }
  return found;
}

/** Entries of nothing that was traded: those of money, and of VAT which waited for it and only moves. */
async function settlements(importId: number): Promise<Set<number>> {
  const touched = new Set<number>();
  for await (const rows of slices<{ entry: number }>(importId, {
    select: 'DISTINCT line.tranzactie_id AS entry',
    from: 'transaction_lines',
    where: `${prefixCondition('line.account_id', ['5', '4428'])} AND line.tranzactie_id IS NOT NULL`,
    groupBy: 'line.tranzactie_id',
  })) {
    for (const { entry } of rows) touched.add(entry);
  }
  const found = new Set<number>();
  for await (const ids of slicesInTurns(touched)) {
    // VAT that moves is even by itself. "4111 = 4428" is that of a sale, which some programs post as an entry of its own.
    const settling = await getDatabase().all<{ entry: number }>(
      `SELECT tranzactie_id AS entry FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(ids)})
       GROUP BY tranzactie_id
       HAVING MIN(${isSettled}) = 1 AND (MAX(${isMoney}) = 1
         OR ABS(SUM(CASE WHEN ${isVat} THEN debit_amount - credit_amount ELSE 0 END)) < 0.005)`,
      ids,
    );
    for (const { entry } of settling) found.add(entry);
  }
  return found;
}

const isMoney = prefixCondition('account_id', ['5']);
const isVat = prefixCondition('account_id', ['442']);
/** Money, what partners owe and are owed, VAT, the bank's fee and what the rate of exchange did. */
const isSettled = prefixCondition('account_id', [
  '5',
  ...['401', '403', '404', '405', '411', '413', '442'],
  ...['627', '665', '765'],
]);

/** Entries that post the same invoices. */
class EntryGroups {
  private readonly above = new Map<number, number>();

  /** The first entry of the group. */
  of(entry: number): number {
    let first = entry;
    for (let next = this.above.get(first); next !== undefined; next = this.above.get(first)) first = next;
    for (let one = entry; one !== first;) {
      const next = this.above.get(one) ?? first;
      this.above.set(one, first);
      one = next;
    }
    return first;
  }

  join(one: number, other: number): void {
    const [a, b] = [this.of(one), this.of(other)];
    if (a !== b) this.above.set(Math.max(a, b), Math.min(a, b));
  }

  /** Those that are not the first of their group. */
  members(): number[] {
    return [...this.above.keys()];
  }
}

async function store(importId: number, found: Tie[], groups: EntryGroups): Promise<void> {
  const rows = { purchase: [] as Value[][], sales: [] as Value[][] };
  for (const { kind, invoice, entry } of found) rows[kind].push([importId, invoice, groups.of(entry)]);
  for (const kind of ['purchase', 'sales'] as const) {
    await write(invoiceTables[kind].entries, 'invoice_id', rows[kind]);
  }
  const members = groups.members().map((entry) => [importId, entry, groups.of(entry)]);
  await write('entry_groups', 'tranzactie_id', members);
}

async function write(table: string, document: string, rows: Value[][]): Promise<void> {
  for (const some of slicesOf(rows, 5000)) {
    await getDatabase().bulkInsert(table, ['import_id', document, 'entry_group'], some);
    await turnOfEventLoop();
  }
}
