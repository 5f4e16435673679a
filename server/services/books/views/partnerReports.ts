import type {
  CustomerReportRow,
  PartnerEntry,
  PartnerInvoice,
  PartnerPayment,
  SupplierReportRow,
} from '../../../../contract/partnerReports.ts';
import { getDatabase } from '../../../config/database.ts';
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
  const { invoices, lines, partner } = invoiceTables[kind];
  const rows = await getDatabase().all<Omit<PartnerInvoice, 'total'>>(
    `SELECT invoice.invoice_no, invoice.invoice_date, invoice.invoice_type, invoice.account_id,
       COALESCE(SUM(line.amount), 0) AS baza, COALESCE(SUM(line.tax_amount), 0) AS total_tva
     FROM ${invoices} invoice LEFT JOIN ${lines} line ON line.invoice_id = invoice.id
     WHERE invoice.import_id = ? AND invoice.${partner} = ?
     GROUP BY invoice.invoice_no, invoice.invoice_date, invoice.invoice_type, invoice.account_id
     ORDER BY invoice.invoice_date, MIN(invoice.id)`,
    [importId, code],
  );
  return rows.map((invoice) => ({ ...invoice, total: invoice.baza + invoice.total_tva }));
}

/** What a supplier was paid or a customer paid, by date. */
export async function partnerPayments(
  importId: number,
  kind: InvoiceKind,
  code: string,
): Promise<PartnerPayment[]> {
  const payments = await getDatabase().all<PartnerPayment>(
    `SELECT payment.payment_ref_no, payment.transaction_date, payment.description,
       SUM(line.amount) AS suma_platita
     FROM payment_lines line JOIN payments payment ON payment.id = line.payment_id
     WHERE line.import_id = ? AND line.${invoiceTables[kind].partner} = ?
     GROUP BY payment.payment_ref_no, payment.transaction_date, payment.description
     ORDER BY payment.transaction_date, MIN(payment.id)`,
    [importId, code],
  );
  return withShownTexts(payments, 'description');
}

/** By date, in slices: one code may stand for all customers of a shop. */
export async function* partnerEntries(
  importId: number,
  kind: InvoiceKind,
  code: string,
): AsyncGenerator<PartnerEntry[]> {
  const db = getDatabase();
  const { partner } = invoiceTables[kind];
  const order = 'ORDER BY entry.transaction_date, entry.transaction_id, entry.id, line.id';
  const inOrder = await db.all<{ id: number }>(
    `SELECT line.id FROM (
       SELECT id FROM transaction_lines WHERE import_id = ? AND ${partner} = ?
       UNION SELECT part.id FROM tranzactii whole JOIN transaction_lines part ON part.tranzactie_id = whole.id
       WHERE whole.import_id = ? AND whole.${partner} = ?
     ) named JOIN transaction_lines line ON line.id = named.id
     JOIN tranzactii entry ON entry.id = line.tranzactie_id ${order}`,
    [importId, code, importId, code],
  );
  /** How many lines each transaction has on each account. */
  const accounts = new Map<number, { account: string; line_count: number }[]>();
  yield* inSlices(inOrder, async (these, ids) => {
    const rows = await db.all<PartnerEntry & { tranzactie_id: number }>(
      `SELECT line.tranzactie_id, entry.transaction_id, entry.transaction_date,
         entry.description AS explicatia, line.account_id AS account_id_deb,
         line.debit_amount AS suma_d, line.credit_amount AS suma_c
       FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.id ${these} ${order}`,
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
