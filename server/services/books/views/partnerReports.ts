import type {
  CustomerReportRow,
  PartnerEntry,
  PartnerInvoice,
  PartnerPayment,
  SupplierReportRow,
} from '../../../../contract/partnerReports.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy, placeholders } from '../../../utils/lists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { openBooks } from '../index.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';
import { customers, suppliers } from './partners.ts';
import { inSlices } from './slices.ts';

export async function suppliersReport(importId: number): Promise<SupplierReportRow[]> {
  const [invoiced, paid] = [await invoicedBy(importId, 'purchase'), await paidBy(importId, 'purchase')];
  return (await suppliers(importId)).map((supplier) => {
    const { amount: cumparari, count: cumparari_note } = figuresOf(invoiced, supplier.supplier_id);
    const { amount: plati_total, count: plati_note } = figuresOf(paid, supplier.supplier_id);
    return { ...supplier, cumparari, cumparari_note, plati_total, plati_note };
  });
}

export async function customersReport(importId: number): Promise<CustomerReportRow[]> {
  const [invoiced, paid] = [await invoicedBy(importId, 'sales'), await paidBy(importId, 'sales')];
  return (await customers(importId)).map((customer) => {
    const { amount: vanzari, count: vanzari_note } = figuresOf(invoiced, customer.customer_id);
    const { amount: incasari_total, count: incasari_note } = figuresOf(paid, customer.customer_id);
    return { ...customer, vanzari, vanzari_note, incasari_total, incasari_note };
  });
}

/** What a partner's documents come to, and their numbers: some files write one document as several. */
type Documents = Map<string, { amount: number; numbers: Set<string | null> }>;

interface DocumentAmount {
  partner: string;
  number: string | null;
  amount: number;
}

function add(documents: Documents, { partner, number, amount }: DocumentAmount): void {
  const known = documents.get(partner);
  if (known) {
    known.amount += amount;
    known.numbers.add(number);
  } else documents.set(partner, { amount, numbers: new Set([number]) });
}

function figuresOf(documents: Documents, partner: string) {
  const { amount = 0, numbers } = documents.get(partner) ?? {};
  return { amount, count: numbers?.size ?? 0 };
}

async function invoicedBy(importId: number, kind: InvoiceKind): Promise<Documents> {
  const { invoices, partner } = invoiceTables[kind];
  const books = openBooks(importId);
  const totals = await (kind === 'purchase' ? books.purchases : books.sales).totals();
  const documents: Documents = new Map();
  for await (const rows of books.slices<Omit<DocumentAmount, 'amount'> & { id: number }>({
    select: `id, ${partner} AS partner, invoice_no AS number`,
    from: invoices,
    where: `${partner} <> ''`,
  })) {
    for (const { id, ...invoice } of rows) {
      add(documents, { ...invoice, amount: totals.get(id)?.amount ?? 0 });
    }
  }
  return documents;
}

async function paidBy(importId: number, kind: InvoiceKind): Promise<Documents> {
  const { partner } = invoiceTables[kind];
  const documents: Documents = new Map();
  for await (const sums of openBooks(importId).slices<DocumentAmount>({
    select: `${partner} AS partner, payment_ref_no AS number, SUM(amount) AS amount`,
    from: 'payment_lines',
    where: `${partner} <> ''`,
    groupBy: `${partner}, payment_ref_no`,
  })) {
    for (const sum of sums) add(documents, sum);
  }
  return documents;
}

/** A partner's invoices by date. */
export async function partnerInvoices(
  importId: number,
  kind: InvoiceKind,
  code: string,
): Promise<PartnerInvoice[]> {
  const db = getDatabase();
  const { invoices, lines, partner } = invoiceTables[kind];
  const sumOf = (column: string) =>
    `(SELECT COALESCE(SUM(${column}), 0) FROM ${lines} WHERE invoice_id = invoice.id)`;
  const inOrder = await db.all<{ id: number }>(
    `SELECT id FROM ${invoices} WHERE import_id = ? AND ${partner} = ? ORDER BY invoice_date, id`,
    [importId, code],
  );
  const slices = inSlices(inOrder, async (these, ids) => {
    const rows = await db.all<Omit<PartnerInvoice, 'total'>>(
      `SELECT invoice_no, invoice_date, invoice_type, account_id,
         ${sumOf('amount')} AS baza, ${sumOf('tax_amount')} AS total_tva
       FROM ${invoices} invoice WHERE id ${these} ORDER BY invoice_date, id`,
      ids,
    );
    return rows.map((invoice) => ({ ...invoice, total: invoice.baza + invoice.total_tva }));
  });
  return joined(slices, ['baza', 'total_tva', 'total'], (invoice) => [
    invoice.invoice_no,
    invoice.invoice_date,
    invoice.invoice_type,
    invoice.account_id,
  ]);
}

/** What a supplier was paid or a customer paid, by date. */
export async function partnerPayments(
  importId: number,
  kind: InvoiceKind,
  code: string,
): Promise<PartnerPayment[]> {
  const db = getDatabase();
  const { partner } = invoiceTables[kind];
  const inOrder = await db.all<{ id: number }>(
    `SELECT id FROM payments
     WHERE id IN (SELECT payment_id FROM payment_lines WHERE import_id = ? AND ${partner} = ?)
     ORDER BY transaction_date, id`,
    [importId, code],
  );
  const slices = inSlices(inOrder, (these, ids) =>
    db.all<PartnerPayment>(
      `SELECT payment_ref_no, transaction_date, description,
         (SELECT SUM(amount) FROM payment_lines WHERE payment_id = payment.id AND ${partner} = ?) AS suma_platita
       FROM payments payment WHERE id ${these} ORDER BY transaction_date, id`,
      [code, ...ids],
    ),
  );
  const found = await joined(slices, ['suma_platita'], (payment) => [
    payment.payment_ref_no,
    payment.transaction_date,
    payment.description,
  ]);
  return withShownTexts(found, 'description');
}

/** Some files write one document as several: those with the same head are one. */
async function joined<Amount extends string, Row extends Record<Amount, number>>(
  slices: AsyncIterable<Row[]>,
  amounts: Amount[],
  headOf: (row: Row) => unknown[],
): Promise<Row[]> {
  const documents = new Map<string, Row>();
  for await (const rows of slices) {
    for (const row of rows) {
      const head = headOf(row).join('\0');
      const known: Record<Amount, number> | undefined = documents.get(head);
      if (!known) documents.set(head, row);
      else for (const amount of amounts) known[amount] += row[amount];
    }
  }
  return [...documents.values()];
}

/** By date, in slices: one code may stand for all customers of a shop. */
export async function* partnerEntries(
  importId: number,
  kind: InvoiceKind,
  code: string,
): AsyncGenerator<PartnerEntry[]> {
  const db = getDatabase();
  const inOrder = await partnerLines(importId, invoiceTables[kind].partner, code);
  /** How many lines each transaction has on each account. */
  const accounts = new Map<number, { account: string; line_count: number }[]>();
  yield* inSlices(inOrder, async (these, ids) => {
    const rows = await db.all<PartnerEntry & { tranzactie_id: number }>(
      `SELECT line.tranzactie_id, entry.transaction_id, entry.transaction_date,
         entry.description AS explicatia, line.account_id AS account_id_deb,
         line.debit_amount AS suma_d, line.credit_amount AS suma_c
       FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.id ${these} ORDER BY ${entryOrder}`,
      ids,
    );
    const unknown = [...new Set(rows.map(({ tranzactie_id }) => tranzactie_id))].filter(
      (id) => !accounts.has(id),
    );
    for (const [id, ofEntry] of await accountsOf(unknown)) accounts.set(id, ofEntry);
    const entries = rows.map(({ tranzactie_id, ...entry }) => {
      const others = (accounts.get(tranzactie_id) ?? []).filter(
        ({ account, line_count }) => account !== entry.account_id_deb || line_count > 1,
      );
      return { ...entry, account_id_cre: others.map(({ account }) => account).join(',') || null };
    });
    return withShownTexts(entries, 'explicatia');
  });
}

const entryOrder = 'entry.transaction_date, entry.transaction_id, entry.id, line.id';

interface NamedLine {
  id: number;
  day: string | null;
  number: string;
  entry: number;
}

/**
 * The lines that name a partner, or whose entry does, by date. A back end would sort them in one go, which
 * takes a second where one code owns the whole journal: here a day is sorted at a time.
 */
async function partnerLines(importId: number, partner: string, code: string): Promise<NamedLine[]> {
  const seen = new Set<number>();
  const days = new Map<string, NamedLine[]>();
  for (const [table, key] of [
    ['tranzactii', 'line.tranzactie_id'],
    ['transaction_lines', 'line.id'],
  ] as const) {
    for await (const named of idsNaming(table, importId, partner, code)) {
      const unread = key === 'line.id' ? named.filter(({ id }) => !seen.has(id)) : named;
      for await (const rows of inSlices(unread, (these, ids) =>
        getDatabase().all<NamedLine>(
          `SELECT line.id, entry.transaction_date AS day, entry.transaction_id AS number, entry.id AS entry
           FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
           WHERE ${key} ${these}`,
          ids,
        ),
      )) {
        for (const line of rows) {
          seen.add(line.id);
          const day = days.get(line.day ?? '');
          if (day) day.push(line);
          else days.set(line.day ?? '', [line]);
        }
      }
    }
  }
  const inOrder: NamedLine[] = [];
  for (const day of [...days.keys()].sort()) {
    for (const line of days.get(day)?.sort(byEntry) ?? []) inOrder.push(line);
    await turnOfEventLoop();
  }
  return inOrder;
}

async function* idsNaming(table: string, importId: number, partner: string, code: string) {
  const length = 10_000;
  let ids: { id: number }[] = [];
  do {
    ids = await getDatabase().all<{ id: number }>(
      `SELECT id FROM ${table} WHERE import_id = ? AND ${partner} = ? AND id > ? ORDER BY id LIMIT ${length}`,
      [importId, code, ids.at(-1)?.id ?? 0],
    );
    yield ids;
  } while (ids.length === length);
}

function byEntry(a: NamedLine, b: NamedLine): number {
  if (a.number !== b.number) return a.number < b.number ? -1 : 1;
  return a.entry - b.entry || a.id - b.id;
}

async function accountsOf(transactions: number[]) {
  if (transactions.length === 0) return [];
  const counts = await getDatabase().all<{ id: number; account: string; line_count: number }>(
    `SELECT tranzactie_id AS id, account_id AS account, COUNT(*) AS line_count
     FROM transaction_lines WHERE tranzactie_id IN (${placeholders(transactions)})
     GROUP BY tranzactie_id, account_id ORDER BY tranzactie_id, account_id`,
    transactions,
  );
  return groupedBy(counts, ({ id }) => id);
}
