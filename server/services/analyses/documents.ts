/*
 * Turns the subjects of findings into dates, amounts and partners with bulk queries, and hands
 * back a function that then answers from memory. Codes are first resolved to row ids, and rows and
 * sums are read by id, so both ways of naming a document end in one map. Suppliers and customers
 * take no such path: they are answered from the names of partners alone. The returned function
 * knows only documents that were among the subjects passed in, so a new subject needs a new call.
 */
import { isDate } from '../../../contract/calendar.ts';
import type { ResultSubject } from '../../../contract/results.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { getDatabase } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { round2 } from '../../utils/money.ts';
import { ensureDocumentSums, invoiceTables, openBooks, type InvoiceKind } from '../books/index.ts';

export type Subject = Pick<ResultSubject, 'kind' | 'code' | 'id'>;
export type DocumentKind = Subject['kind'];

/** What is known of the thing that a finding speaks of. */
export interface FoundDocument {
  date: string | null;
  amount: number | null;
  partner: { name: string; kind: 'furnizor' | 'client' } | null;
}

/**
 * Looks up what findings speak of, all at once: by row id, or by its code in the file, where the lowest row
 * stands for others with the same one. Nothing is found of what the import does not have.
 */
export async function documentsOf(
  importId: number,
  subjects: Subject[],
): Promise<(subject: Subject) => FoundDocument | undefined> {
  const partners = await partnersOf(importId);
  const documents = new Map<DocumentKind, Lookup>();
  for (const kind of Object.keys(sources) as (keyof typeof sources)[]) {
    documents.set(
      kind,
      await lookUp(
        importId,
        sources[kind],
        subjects.filter((subject) => subject.kind === kind),
      ),
    );
  }
  return ({ kind, code, id }) => {
    if (kind === 'supplier' || kind === 'customer') {
      const partner = partners[kind](code);
      return partner && { date: null, amount: null, partner };
    }
    // A kind without a source, such as an account, has no lookup here and so gives undefined.
    const found = documents.get(kind)?.(id, code);
    if (!found) return;
    // The customer is tried first; the supplier counts only where no known customer is named.
    const { date, amount, customer, supplier } = found;
    // Drops an hour after the day: 2025-03-05T10:00 becomes 2025-03-05. What is no calendar date
    // ends as null.
    const day = (date ?? '').slice(0, 10);
    return {
      date: isDate(day) ? day : null,
      amount: round2(amount),
      partner: partners.customer(customer) ?? partners.supplier(supplier) ?? null,
    };
  };
}

/**
 * These texts go into the SQL as they stand, so they must stay constants of the code. Expressions
 * may rely on the aliases document and line, which lookUp gives to the two tables.
 */
interface Source {
  table: string;
  /** The column of its code in the file. */
  code: string;
  date: string;
  customer: string;
  supplier: string;
  /** Where its lines or sums are, which of their columns leads to it, and what they come to. */
  lines: string;
  parent: string;
  amount: string;
  /** Sums are found by the import first. */
  areSums?: true;
}

/**
 * Payments lose their sign: counted lines of -70 and -30 come to 100. A transaction is worth its
 * debits alone, since debits and credits together would count it twice.
 */
const sources = {
  transaction: {
    table: 'tranzactii',
    code: 'transaction_id',
    date: 'transaction_date',
    customer: 'customer_id',
    supplier: 'supplier_id',
    lines: 'transaction_lines',
    parent: 'tranzactie_id',
    amount: 'SUM(line.debit_amount)',
  },
  purchase: invoiceSource('purchase'),
  sales: invoiceSource('sales'),
  payment: {
    table: 'payments',
    code: 'payment_ref_no',
    date: 'transaction_date',
    customer: partnerOfPayment('customer_id'),
    supplier: partnerOfPayment('supplier_id'),
    lines: 'payment_sums',
    parent: 'payment_id',
    amount: 'ABS(SUM(CASE WHEN line.counts = 1 THEN line.amount ELSE 0 END))',
    areSums: true,
  },
} satisfies Partial<Record<DocumentKind, Source>>;

/**
 * MAX brings the sums of a payment down to one partner and passes over NULL; of two different
 * codes the greater wins.
 */
function partnerOfPayment(code: 'customer_id' | 'supplier_id'): string {
  return `(SELECT MAX(${code}) FROM payment_sums
    WHERE import_id = document.import_id AND payment_id = document.id)`;
}

function invoiceSource(kind: InvoiceKind): Source {
  const { invoices, sums, partner } = invoiceTables[kind];
  return {
    table: invoices,
    code: 'invoice_no',
    date: 'invoice_date',
    customer: kind === 'sales' ? partner : 'NULL',
    supplier: kind === 'purchase' ? partner : 'NULL',
    lines: sums,
    parent: 'invoice_id',
    amount: 'SUM(line.owed)',
    areSums: true,
  };
}

interface DocumentRow {
  id: number;
  date: string | null;
  customer: string | null;
  supplier: string | null;
}

type Lookup = (id: number | undefined, code: string) => (DocumentRow & { amount: number }) | undefined;

async function lookUp(importId: number, source: Source, subjects: Subject[]): Promise<Lookup> {
  const db = getDatabase();
  // Has to be done before the sums are read below; kinds that no finding speaks of skip it.
  if (source.areSums && subjects.length > 0) await ensureDocumentSums(importId);
  const idOfCode = new Map<string, number>();
  const codes = subjects.flatMap(({ id, code }) => (id === undefined ? [code] : []));
  for await (const slice of slicesInTurns(new Set(codes))) {
    const rows = await db.all<{ id: number; code: string }>(
      `SELECT MIN(id) AS id, ${source.code} AS code FROM ${source.table}
       WHERE import_id = ? AND ${source.code} IN (${placeholders(slice)}) GROUP BY ${source.code}`,
      [importId, ...slice],
    );
    for (const { id, code } of rows) idOfCode.set(code, id);
  }

  const rows = new Map<number, DocumentRow & { amount: number }>();
  const ids = new Set([...idOfCode.values(), ...subjects.flatMap(({ id }) => id ?? [])]);
  for await (const slice of slicesInTurns(ids)) {
    // The import is part of the condition, so an id that belongs to another import finds nothing.
    const documents = await db.all<DocumentRow>(
      `SELECT id, ${source.date} AS date, ${source.customer} AS customer, ${source.supplier} AS supplier
       FROM ${source.table} AS document WHERE id IN (${placeholders(slice)}) AND import_id = ?`,
      [...slice, importId],
    );
    // Adding 0 makes the column an expression that a plain index on import_id cannot serve, which
    // leaves the search to the parent ids; the result stays the same.
    const sums = await db.all<{ id: number; amount: number }>(
      `SELECT line.${source.parent} AS id, ${source.amount} AS amount FROM ${source.lines} AS line
       WHERE line.${source.parent} IN (${placeholders(slice)})
         AND line.import_id ${source.areSums ? '' : '+ 0'} = ? GROUP BY line.${source.parent}`,
      [...slice, importId],
    );
    const amounts = new Map(sums.map(({ id, amount }) => [id, amount]));
    for (const row of documents) rows.set(row.id, { ...row, amount: amounts.get(row.id) ?? 0 });
  }
  // An id goes before a code. An unknown code ends at 0, which finds nothing as long as no row has
  // that id.
  return (id, code) => rows.get(id ?? idOfCode.get(code) ?? 0);
}

/** Found by their code, or by their name as findings write it. */
async function partnersOf(importId: number) {
  const books = openBooks(importId);
  const finder = (names: Map<string, string>, kind: 'furnizor' | 'client') => {
    // For code C1 with the name Alfa & Beta, the keys are alfa & beta and alfa & beta (c1).
    const known = new Map<string, string>();
    for (const [code, stored] of names) {
      const name = decodeXmlReferences(stored);
      for (const key of [name, `${name} (${code})`]) known.set(key.toLowerCase(), name);
    }
    return (text: string | null) => {
      // The exact code is tried first; names are compared without regard to case.
      const name = text && (names.get(text) ?? known.get(text.toLowerCase()));
      return name ? { name: decodeXmlReferences(name), kind } : undefined;
    };
  };
  return {
    supplier: finder(await books.suppliers.names(), 'furnizor'),
    customer: finder(await books.customers.names(), 'client'),
  };
}
