import type {
  InvoiceLine,
  InvoiceRow,
  InvoicesPage,
  PaymentDetails,
  PaymentKind,
  PaymentPlace,
  PaymentRow,
  PaymentsPage,
} from '../../../../contract/importViews.ts';
import { pageClause, paging, type PageWanted } from '../../../base/paging.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { placeholders } from '../../../utils/lists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { prefixCondition } from '../accountCodes.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';
import { ensureDocumentSums } from '../documentSums.ts';
import { movedByPayment } from '../paymentSlices.ts';
import { linesOfInvoices } from './invoiceLines.ts';
import { keptOfImports } from './kept.ts';
import { idsByDate, inSlices } from './slices.ts';
import { containing } from './search.ts';

/**
 * The name of the partner whose code stands in `column`, as a column of a statement. A partner has a
 * record per partner account, so the tables are never joined: the first record with a name counts.
 */
export function partnerName(code: 'supplier_id' | 'customer_id', importId: string, column: string): string {
  const table = code === 'supplier_id' ? 'suppliers' : 'customers';
  return `(SELECT name FROM ${table} partner WHERE partner.import_id = ${importId}
    AND partner.${code} = ${column} AND partner.name <> '' ORDER BY partner.id LIMIT 1)`;
}

export async function invoicesPage(
  importId: number,
  kind: InvoiceKind,
  wanted: PageWanted,
  { search, invoiceNo }: { search: string; invoiceNo: string },
): Promise<InvoicesPage> {
  await ensureDocumentSums(importId);
  const db = getDatabase();
  const { invoices, partner } = invoiceTables[kind];
  const name = partnerName(partner, 'invoice.import_id', `invoice.${partner}`);
  const match = search === '' ? null : containing(search, { texts: [name], codes: ['invoice.invoice_no'] });
  const matches = `FROM ${invoices} invoice
    WHERE invoice.import_id = ? ${match ? `AND ${match.condition}` : ''}
      ${invoiceNo === '' ? '' : 'AND invoice.invoice_no = ?'}`;
  const values = [importId, ...(match?.values ?? []), ...(invoiceNo === '' ? [] : [invoiceNo])];

  const counted = await db.get<{ total: number }>(`SELECT COUNT(*) AS total ${matches}`, values);
  // First the page's ids: names and sums are then worked out for its rows alone, not for all before them.
  const page = `(SELECT invoice.id ${matches} ${invoiceOrder} ${pageClause(wanted)}) page`;
  const rows = await invoiceRows(kind, `${page} JOIN ${invoices} invoice ON invoice.id = page.id`, values);
  return { data: rows, ...paging(counted?.total ?? 0, wanted) };
}

/** All invoices by date, in slices: a large file has a hundred thousand. */
export async function* allInvoices(importId: number, kind: InvoiceKind): AsyncGenerator<InvoiceRow[]> {
  const { invoices } = invoiceTables[kind];
  await ensureDocumentSums(importId);
  yield* inSlices(await idsByDate(importId, invoices, 'invoice_date'), (these, ids) =>
    invoiceRows(kind, `${invoices} invoice WHERE invoice.id ${these}`, ids),
  );
}

const invoiceOrder = 'ORDER BY invoice.invoice_date, invoice.id';

/** What `invoice` comes to, as a column of a statement; for imports with their document sums. */
export function sumOfInvoice(kind: InvoiceKind, column: 'base' | 'vat'): string {
  return `(SELECT COALESCE(SUM(line.${column}), 0) FROM ${invoiceTables[kind].sums} line
    WHERE line.import_id = invoice.import_id AND line.invoice_id = invoice.id)`;
}

/** With the partner's name and what the lines come to. */
async function invoiceRows(kind: InvoiceKind, from: string, values: Value[]): Promise<InvoiceRow[]> {
  const { partner } = invoiceTables[kind];
  const rows = await getDatabase().all<InvoiceRow>(
    `SELECT invoice.*, ${partnerName(partner, 'invoice.import_id', `invoice.${partner}`)} AS partner_name,
       ${sumOfInvoice(kind, 'base')} AS total_amount, ${sumOfInvoice(kind, 'vat')} AS total_tax
     FROM ${from} ${invoiceOrder}`,
    values,
  );
  return withShownTexts(rows, 'partner_name');
}

/** By number alone the lines of all partners' invoices of that number; `invoiceId` names one of them. */
export async function* invoiceLines(
  importId: number,
  kind: InvoiceKind,
  invoiceNo: string,
  invoiceId: number | null,
): AsyncGenerator<InvoiceLine[]> {
  const [where, values] =
    invoiceId === null
      ? ['invoice_no = ?', [invoiceNo]]
      : ['invoice_no = ? AND invoice_id = ?', [invoiceNo, invoiceId]];
  for await (const lines of linesOfInvoices(importId, kind, where, values)) {
    yield withShownTexts(lines, 'description');
  }
}

/** By date, in slices: a large file has tens of thousands. */
export async function* payments(importId: number): AsyncGenerator<PaymentRow[]> {
  await ensureDocumentSums(importId);
  yield* inSlices(await idsByDate(importId, 'payments', 'transaction_date'), paymentRows);
}

export async function paymentsPage(
  importId: number,
  kind: PaymentKind,
  wanted: PageWanted,
): Promise<PaymentsPage> {
  const inOrder = await paymentIds(importId, kind);
  const data: PaymentRow[] = [];
  const start = (wanted.page - 1) * wanted.limit;
  const side = kind === 'incasari' ? 'D' : 'C';
  for await (const rows of inSlices(inOrder.slice(start, start + wanted.limit), paymentRows)) {
    data.push(...rows.filter(({ dc_indicator }) => (dc_indicator ?? 'C') === side));
  }
  return { data, ...paging(inOrder.length, wanted) };
}

/** `payment` is a row id or, as programs number the payments of every day anew, the number of the first one. */
export async function paymentPlace(
  importId: number,
  payment: string,
  limit: number,
): Promise<PaymentPlace | null> {
  const numbered = await getDatabase().all<{ id: number }>(
    'SELECT id FROM payments WHERE import_id = ? AND payment_ref_no = ? ORDER BY transaction_date, id',
    [importId, payment],
  );
  for (const id of [Number(payment), ...numbered.map((row) => row.id)]) {
    for (const kind of ['incasari', 'plati'] as const) {
      const index = (await paymentIds(importId, kind)).indexOf(id);
      if (index >= 0) return { id, kind, page: Math.floor(index / limit) + 1 };
    }
  }
  return null;
}

/** By date. */
const paymentIds = keptOfImports(50, async (importId, kind: PaymentKind) => {
  await ensureDocumentSums(importId);
  const where = `${sumOfPayment('line', kind === 'incasari' ? 'received' : 'isPaid')} > 0`;
  return Int32Array.from(await idsByDate(importId, 'payments', 'transaction_date', where), ({ id }) => id);
});

/** What came in or went out with a payment; null without lines. */
const sumOfPayment = (payment: string, way: keyof ReturnType<typeof movedByPayment>) =>
  `(SELECT ${movedByPayment('part')[way]} FROM payment_sums part
    WHERE part.import_id = ${payment}.import_id AND part.payment_id = ${payment}.id AND part.counts = 1)`;

type FoundPayment = PaymentRow & {
  received: number | null;
  paid: number | null;
  suppliers: number;
  customers: number;
};

/** "D" is money that came in, "C" money that went out, whatever side the file writes it on; a payment may have both. */
async function paymentRows(these: string, ids: number[]): Promise<PaymentRow[]> {
  const partners = (what: string) => `(SELECT ${what} FROM payment_sums part
    WHERE part.import_id = payment.import_id AND part.payment_id = payment.id)`;
  const found = await getDatabase().all<FoundPayment>(
    `SELECT found.*, ${partnerName('supplier_id', 'found.import_id', 'found.sup_id')} AS supplier_name,
       ${partnerName('customer_id', 'found.import_id', 'found.cust_id')} AS customer_name
     FROM (
       SELECT payment.*, ${sumOfPayment('payment', 'received')} AS received,
         ${sumOfPayment('payment', 'paid')} AS paid, ${partners("MAX(NULLIF(part.supplier_id, ''))")} AS sup_id,
         ${partners("MAX(NULLIF(part.customer_id, ''))")} AS cust_id,
         ${partners("COUNT(DISTINCT NULLIF(part.supplier_id, ''))")} AS suppliers,
         ${partners("COUNT(DISTINCT NULLIF(part.customer_id, ''))")} AS customers
       FROM payments payment WHERE payment.id ${these}
     ) found ORDER BY found.transaction_date, found.id`,
    ids,
  );
  const rows = found.flatMap(({ received, paid, suppliers, customers, ...payment }): PaymentRow[] => {
    if (suppliers > 1) Object.assign(payment, { sup_id: null, supplier_name: 'Mai mulți furnizori' });
    if (customers > 1) Object.assign(payment, { cust_id: null, customer_name: 'Mai mulți clienți' });
    const [receipt, spent] = [
      { ...payment, total_amount: received ?? 0, dc_indicator: 'D' },
      { ...payment, total_amount: paid ?? 0, dc_indicator: received === null ? null : 'C' },
    ];
    if (!received) return [spent];
    if (!paid) return [receipt];
    return [
      { ...receipt, sup_id: null, supplier_name: null },
      { ...spent, cust_id: null, customer_name: null },
    ];
  });
  return withShownTexts(rows, 'payment_ref_no', 'description', 'supplier_name', 'customer_name');
}

/** A supplier's payment lines beside his journal lines on the same accounts. */
export async function paymentDetails(importId: number, supplierId: string): Promise<PaymentDetails> {
  const db = getDatabase();
  const [named] = withShownTexts(
    await db.all<{ name: string | null }>(`SELECT ${partnerName('supplier_id', '?', '?')} AS name`, [
      importId,
      supplierId,
    ]),
    'name',
  );
  const paid = await db.all<PaymentDetails['payments'][number]>(
    `SELECT payment.payment_ref_no, line.account_id, line.description, line.debit_credit_indicator,
       line.amount, line.currency_code, payment.transaction_date, payment.description AS payment_description
     FROM payment_lines line JOIN payments payment ON payment.id = line.payment_id
     WHERE line.import_id = ? AND line.supplier_id = ?
     ORDER BY payment.transaction_date, payment.payment_ref_no, line.id`,
    [importId, supplierId],
  );
  // Some programs write payments on the account of the bank alone.
  const accounts = new Set(paid.flatMap(({ account_id }) => account_id || []));
  const isOnBank = [...accounts].every((account) => account.startsWith('5'));
  // As a bare column it would have SQLite read all lines on these accounts, and not the few of the supplier.
  const account = "COALESCE(line.account_id, '')";
  const booked = await db.all<PaymentDetails['gleLines'][number]>(
    `SELECT line.transaction_id, entry.transaction_date, line.account_id, line.description,
       line.debit_amount, line.credit_amount
     FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.import_id = ? AND line.supplier_id = ?
       AND ${isOnBank ? prefixCondition(account, ['40']) : `${account} IN (${placeholders([...accounts])})`}
     ORDER BY ${account}, entry.transaction_date, entry.transaction_id, line.id`,
    [importId, supplierId, ...(isOnBank ? [] : accounts)],
  );
  await ensureDocumentSums(importId);
  const sum = await db.get<{ amount: number | null }>(
    'SELECT SUM(amount) AS amount FROM payment_sums WHERE import_id = ? AND supplier_id = ? AND counts = 1',
    [importId, supplierId],
  );
  return {
    supplierId,
    supplierName: named?.name ?? supplierId,
    paid: 0 - (sum?.amount ?? 0),
    payments: withShownTexts(paid, 'payment_ref_no', 'description', 'payment_description'),
    gleLines: withShownTexts(booked, 'transaction_id', 'description'),
  };
}
