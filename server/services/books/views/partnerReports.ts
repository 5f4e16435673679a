/*
 * Adds up what an import's documents say of its suppliers and customers, and lists the documents
 * and journal lines behind one partner. The two reports share partnerFigures: invoicedBy and
 * paidBy gather amounts and document numbers by partner code, figures turns the numbers into a
 * count, and the report puts the result on the partner rows. The lists for one code go another
 * way: invoices and payments pass through joinedByDate, which holds them all before it yields,
 * while journal lines are put in order first and then read by their ids in slices.
 */
import { countryOfCode } from '../../../../contract/companyCodes.ts';
import type { CustomerRow, SupplierRow } from '../../../../contract/importViews.ts';
import type {
  CustomerReportRow,
  PartnerEntry,
  PartnerInvoice,
  PartnerPayment,
  SupplierReportRow,
} from '../../../../contract/partnerReports.ts';
import { getDatabase } from '../../../config/database.ts';
import { placeholders } from '../../../utils/lists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { ensureDocumentSums } from '../documents/documentSums.ts';
import { invoiceTables, type InvoiceKind } from '../documents/invoiceTables.ts';
import { openBooks } from '../index.ts';
import { ensureJournalTotals } from '../journal/journalTotals.ts';
import { sumOfInvoice } from './documents.ts';
import { inBookOrder, placed, type PlacedLine } from './journalOrder.ts';
import { keptOfImports } from './kept.ts';
import { customers, suppliers } from './partners.ts';
import { inParts, inSlices, rowsNaming } from './slices.ts';

/**
 * Yields the listed suppliers first, then those that documents alone name. This order matters:
 * left starts with the codes that have figures, withFigures strikes out the ones it meets, and
 * what remains after the list is what the list lacks. A code with several supplier rows gets its
 * whole figures on each of them.
 */
export async function* suppliersReport(importId: number): AsyncGenerator<SupplierReportRow[]> {
  const { invoiced, paid } = await partnerFigures(importId, 'purchase');
  const left = new Set([...invoiced.keys(), ...paid.keys()]);
  const withFigures = (supplier: SupplierRow): SupplierReportRow => {
    left.delete(supplier.supplier_id);
    const { amount: cumparari, count: cumparari_note } = figuresOf(invoiced, supplier.supplier_id);
    const { amount: plati_total, count: plati_note } = figuresOf(paid, supplier.supplier_id);
    // The figures are written onto the row itself, which is handed back, not a copy.
    return Object.assign(supplier, { cumparari, cumparari_note, plati_total, plati_note });
  };
  for await (const rows of suppliers(importId)) yield rows.map(withFigures);
  // The codes are copied out of left first, so the deletions in withFigures do not disturb this
  // loop. Places count from 0, which gives the added rows the ids -1, -2 and so on.
  for await (const others of inParts([...[...left].entries()])) {
    yield others.map(([place, supplier_id]) =>
      withFigures({ ...unlisted(importId, supplier_id, place), supplier_id }),
    );
  }
}

/**
 * Goes the way of suppliersReport with the sales side: a customer without documents shows zeros,
 * and codes missing from the list follow after it.
 */
export async function* customersReport(importId: number): AsyncGenerator<CustomerReportRow[]> {
  const { invoiced, paid } = await partnerFigures(importId, 'sales');
  const left = new Set([...invoiced.keys(), ...paid.keys()]);
  const withFigures = (customer: CustomerRow): CustomerReportRow => {
    left.delete(customer.customer_id);
    const { amount: vanzari, count: vanzari_note } = figuresOf(invoiced, customer.customer_id);
    const { amount: incasari_total, count: incasari_note } = figuresOf(paid, customer.customer_id);
    return Object.assign(customer, { vanzari, vanzari_note, incasari_total, incasari_note });
  };
  for await (const rows of customers(importId)) yield rows.map(withFigures);
  for await (const others of inParts([...[...left].entries()])) {
    yield others.map(([place, customer_id]) =>
      withFigures({ ...unlisted(importId, customer_id, place), customer_id }),
    );
  }
}

/** Programs leave partners without a balance out of their lists: documents alone name them, by their code. */
const unlisted = (import_id: number, registration_number: string, place: number) => ({
  id: -1 - place,
  import_id,
  registration_number,
  name: null,
  address_city: null,
  address_region: null,
  address_country: countryOfCode(registration_number),
  tax_registration_number: null,
  account_id: null,
  opening_debit_balance: 0,
  opening_credit_balance: 0,
  closing_debit_balance: 0,
  closing_credit_balance: 0,
});

/** All invoices and payments are added up for them: a second for a large import. */
const partnerFigures = keptOfImports(50, async (importId, kind: InvoiceKind) => ({
  invoiced: figures(await invoicedBy(importId, kind)),
  paid: figures(await paidBy(importId, kind)),
}));

/** What a partner's documents come to, and how many there are. */
type Figures = Map<string, { amount: number; count: number }>;

/**
 * Distinct numbers are counted, so rows numbered 7, 7 and 8 make two documents. Rows without a
 * number share the one null and count as a single document.
 */
function figures(documents: Documents): Figures {
  return new Map(
    [...documents].map(([partner, { amount, numbers }]) => [partner, { amount, count: numbers.size }]),
  );
}

const figuresOf = (all: Figures, partner: string) => all.get(partner) ?? { amount: 0, count: 0 };

/** The same with their numbers: some files write one document as several. */
type Documents = Map<string, { amount: number; numbers: Set<string | null> }>;

interface DocumentAmount {
  partner: string;
  number: string | null;
  amount: number;
}

/**
 * Changes the map it is given. Two rows of one partner, both numbered F1, with 100 and 50, leave
 * an amount of 150 and one number.
 */
function add(documents: Documents, { partner, number, amount }: DocumentAmount): void {
  const known = documents.get(partner);
  if (known) {
    known.amount += amount;
    known.numbers.add(number);
  } else documents.set(partner, { amount, numbers: new Set([number]) });
}

/**
 * The table gives partner and number, the books' totals give the amount by invoice id. A code that
 * is empty or NULL fails the condition, so such invoices count for nobody.
 */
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
      // An invoice without totals adds 0, but its number still counts.
      add(documents, { ...invoice, amount: totals.get(id)?.base ?? 0 });
    }
  }
  return documents;
}

/**
 * Uses the same condition on line.counts as partnerPayments, so that the report and the list rest
 * on the same lines.
 */
async function paidBy(importId: number, kind: InvoiceKind): Promise<Documents> {
  const { partner } = invoiceTables[kind];
  const documents: Documents = new Map();
  for await (const sums of openBooks(importId).paymentSlices<DocumentAmount>({
    select: `line.${partner} AS partner, payment.payment_ref_no AS number, SUM(${settled(kind)}) AS amount`,
    ...ofPayment,
    where: `line.${partner} <> '' AND line.counts = 1`,
    groupBy: `line.${partner}, payment.payment_ref_no`,
  })) {
    // The sums are grouped within a slice. Should a partner and number come again in a later
    // slice, add puts the parts together.
    for (const sum of sums) add(documents, sum);
  }
  return documents;
}

/** What a supplier was paid, or a customer paid; what was given back is below zero. */
const settled = (kind: InvoiceKind) => (kind === 'sales' ? 'line.amount' : '-line.amount');
const ofPayment = { join: 'JOIN payments payment ON payment.id = line.payment_id' };

/** A partner's invoices by date, in slices: one code may stand for all customers of a shop. */
export async function* partnerInvoices(
  importId: number,
  kind: InvoiceKind,
  code: string,
): AsyncGenerator<PartnerInvoice[]> {
  await ensureDocumentSums(importId);
  const { invoices, partner } = invoiceTables[kind];
  const found = readNaming(importId, invoices, partner, code, async (these, ids) => {
    const rows = await getDatabase().all<Omit<PartnerInvoice, 'total'>>(
      `SELECT invoice_no, invoice_date, invoice_type, account_id,
         ${sumOfInvoice(kind, 'base')} AS baza, ${sumOfInvoice(kind, 'vat')} AS total_tva
       FROM ${invoices} invoice WHERE id ${these} ORDER BY id`,
      ids,
    );
    // The total is worked out before the rows are joined, since joinedByDate adds it up like the
    // other two: 100 and 19 give 119 here.
    return withShownTexts(rows, 'invoice_no').map((invoice) => ({
      ...invoice,
      total: invoice.baza + invoice.total_tva,
    }));
  });
  yield* joinedByDate(found, ['baza', 'total_tva', 'total'], (invoice) => [
    invoice.invoice_date,
    invoice.invoice_no,
    invoice.invoice_type,
    invoice.account_id,
  ]);
}

/** What a supplier was paid or a customer paid, in the same way. */
export async function* partnerPayments(
  importId: number,
  kind: InvoiceKind,
  code: string,
): AsyncGenerator<PartnerPayment[]> {
  // The lines come one by one, without a SUM; joinedByDate adds them up. Its head holds date and
  // description too, so one number on two dates makes two rows here, while the report counts it
  // once.
  const found = openBooks(importId).paymentSlices<PartnerPayment>({
    select: `payment.payment_ref_no, payment.transaction_date, payment.description,
      ${settled(kind)} AS suma_platita`,
    ...ofPayment,
    where: `line.${invoiceTables[kind].partner} = ? AND line.counts = 1`,
    parameters: [code],
  });
  const rows = inShownTexts(found);
  yield* joinedByDate(rows, ['suma_platita'], (payment) => [
    payment.transaction_date,
    payment.payment_ref_no,
    payment.description,
  ]);
}

/**
 * Some files write one document as several: those with the same head are one. The head begins with the date,
 * by which they come; a back end would sort all of them in one go.
 */
async function* joinedByDate<Amount extends string, Row extends Record<Amount, number>>(
  slices: AsyncIterable<Row[]>,
  amounts: Amount[],
  headOf: (row: Row) => [date: string | null, ...(string | null)[]],
): AsyncGenerator<Row[]> {
  // Rows by date, then by the rest of their head. Only the dates need sorting in the end; within a
  // date, documents stay in the order in which they were first met.
  const days = new Map<string, Map<string, Row>>();
  for await (const rows of slices) {
    for (const row of rows) {
      const [date, ...rest] = headOf(row);
      const documents = days.get(date ?? '') ?? new Map<string, Row>();
      days.set(date ?? '', documents);
      // The separator keeps the parts apart: without it, 'a' and 'bc' would equal 'ab' and 'c'. A
      // null joins as an empty text, so the two count as the same.
      const head = rest.join('\0');
      // This is the first row of the document, not a copy: later amounts are added onto it, and
      // its other columns stand for all. The wider type is what lets numbers be assigned to its
      // amounts.
      const known: Record<Amount, number> | undefined = documents.get(head);
      if (!known) documents.set(head, row);
      else for (const amount of amounts) known[amount] += row[amount];
    }
  }
  // Dates compare as texts, which is the order of time for a form like 2024-01-31. Rows without a
  // date stand under the empty text and come first.
  for (const date of [...days.keys()].sort()) {
    yield* inParts([...(days.get(date)?.values() ?? [])]);
  }
}

async function* inShownTexts(slices: AsyncIterable<PartnerPayment[]>): AsyncGenerator<PartnerPayment[]> {
  for await (const rows of slices) yield withShownTexts(rows, 'payment_ref_no', 'description');
}

/** The rows of a table that name a partner, in file order. */
async function* readNaming<Row>(
  importId: number,
  table: string,
  partner: string,
  code: string,
  read: (these: string, ids: number[]) => Promise<Row[]>,
): AsyncGenerator<Row[]> {
  for await (const named of rowsNaming(importId, partner, code, { from: table }))
    yield* inSlices(named, read);
}

/** The journal lines that name a partner, or whose entry does, in the same way. */
export async function* partnerEntries(
  importId: number,
  kind: InvoiceKind,
  code: string,
): AsyncGenerator<PartnerEntry[]> {
  const db = getDatabase();
  await ensureJournalTotals(importId);
  // The order is settled over all lines before the first slice is read, so slices can follow one
  // another without a sort of the whole.
  const inOrder = await inBookOrder(linesNaming(importId, invoiceTables[kind].partner, code));
  /** How many lines each transaction has on each account. */
  const accounts = new Map<number, Map<string, number>>();
  // IN promises no order, so each slice is sorted again by entryOrder. That must agree with the
  // order of inBookOrder, or rows would jump at the borders of slices.
  yield* inSlices(inOrder, async (these, ids) => {
    const rows = await db.all<PartnerEntry & { tranzactie_id: number }>(
      `SELECT line.tranzactie_id, entry.transaction_id, entry.transaction_date,
         entry.description AS explicatia, line.account_id AS account_id_deb,
         line.debit_amount AS suma_d, line.credit_amount AS suma_c
       FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.id ${these} ORDER BY ${entryOrder}`,
      ids,
    );
    // An entry's lines may be spread over several slices; its accounts are counted once and kept
    // for the later ones.
    const unknown = [...new Set(rows.map(({ tranzactie_id }) => tranzactie_id))].filter(
      (id) => !accounts.has(id),
    );
    for (const { id, account, line_count } of await accountsOf(unknown)) {
      const ofEntry = accounts.get(id) ?? new Map<string, number>();
      accounts.set(id, ofEntry.set(account, line_count));
    }
    const entries = rows.map(({ tranzactie_id, ...entry }) => ({
      ...entry,
      account_id_cre: otherAccounts(accounts.get(tranzactie_id) ?? new Map(), entry.account_id_deb),
    }));
    return withShownTexts(entries, 'transaction_id', 'explicatia');
  });
}

/** The accounts of an entry's lines beside one of them: the first hundred, since an entry may have a hundred thousand. */
function otherAccounts(lineCounts: Map<string, number>, own: string): string | null {
  const named: string[] = [];
  // An account is left out only if this line is its sole line in the entry. With 401 once and 5121
  // once, the line on 401 shows "5121"; with 401 twice it shows "401,5121".
  const isAlone = lineCounts.get(own) === 1;
  for (const account of lineCounts.keys()) {
    if (named.length === 100) break;
    if (account !== own || !isAlone) named.push(account);
  }
  // The own account is no missing one if it was left out: of 150 accounts, 100 are named and 49
  // remain, or 50 if the own one has further lines.
  const more = lineCounts.size - named.length - (isAlone ? 1 : 0);
  // The sum binds before the ||, so an entry with nothing else to name gives null, not an empty
  // text.
  return named.join(',') + (more > 0 ? ` … și încă ${more}` : '') || null;
}

const entryOrder = 'entry.transaction_date, entry.transaction_id, entry.id, line.id';

/** The lines that name a partner, or whose entry does. */
async function* linesNaming(importId: number, partner: string, code: string): AsyncGenerator<PlacedLine[]> {
  const { select, from, join } = placed;
  // Entries that name the partner bring in their lines whatever partner those lines name. A line
  // that names him within such an entry is found here and again below.
  for await (const entries of rowsNaming(importId, partner, code, { from: 'tranzactii' })) {
    yield* inSlices(entries, (these, ids) =>
      getDatabase().all<PlacedLine>(
        `SELECT ${select} FROM ${from} line ${join} WHERE line.tranzactie_id ${these}`,
        ids,
      ),
    );
  }
  yield* rowsNaming<PlacedLine>(importId, partner, code, placed);
}

/**
 * Counts all lines of the entries, not just the partner's. The early return avoids an empty IN
 * list, and the sort by account decides the order in which otherAccounts names them.
 */
async function accountsOf(entries: number[]) {
  if (entries.length === 0) return [];
  return getDatabase().all<{ id: number; account: string; line_count: number }>(
    `SELECT tranzactie_id AS id, account_id AS account, COUNT(*) AS line_count
     FROM transaction_lines WHERE tranzactie_id IN (${placeholders(entries)})
     GROUP BY tranzactie_id, account_id ORDER BY tranzactie_id, account_id`,
    entries,
  );
}
