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
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { invoiceTables, type InvoiceKind } from '../invoiceTables.ts';
import { signedAmount } from '../invoicedByPartner.ts';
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
  yield* inSlices(await idsByDate(importId, invoices, 'invoice_date'), (these, ids) =>
    invoiceRows(kind, `${invoices} invoice WHERE invoice.id ${these}`, ids),
  );
}

const invoiceOrder = 'ORDER BY invoice.invoice_date, invoice.id';

/** What the lines of `invoice` come to, as a column of a statement. */
export function sumOfLines(kind: InvoiceKind, column: 'amount' | 'tax_amount'): string {
  return `(SELECT COALESCE(SUM(${signedAmount(kind, column)}), 0)
    FROM ${invoiceTables[kind].lines} line WHERE line.invoice_id = invoice.id)`;
}

/** With the partner's name and what the lines come to. */
async function invoiceRows(kind: InvoiceKind, from: string, values: Value[]): Promise<InvoiceRow[]> {
  const { partner } = invoiceTables[kind];
  const rows = await getDatabase().all<InvoiceRow>(
    `SELECT invoice.*, ${partnerName(partner, 'invoice.import_id', `invoice.${partner}`)} AS partner_name,
       ${sumOfLines(kind, 'amount')} AS total_amount, ${sumOfLines(kind, 'tax_amount')} AS total_tax
     FROM ${from} ${invoiceOrder}`,
    values,
  );
  return withShownTexts(rows, 'partner_name');
}

/** By number alone the lines of all partners' invoices of that number; `invoiceId` names one of them. */
export async function invoiceLines(
  importId: number,
  kind: InvoiceKind,
  invoiceNo: string,
  invoiceId: number | null,
): Promise<InvoiceLine[]> {
  const lines = await getDatabase().all<InvoiceLine>(
    `SELECT * FROM ${invoiceTables[kind].lines}
     WHERE import_id = ? AND invoice_no = ? ${invoiceId === null ? '' : 'AND invoice_id = ?'} ORDER BY id`,
    invoiceId === null ? [importId, invoiceNo] : [importId, invoiceNo, invoiceId],
  );
  return withShownTexts(lines, 'description');
}

/** By date, in slices: a large file has tens of thousands. */
export async function* payments(importId: number): AsyncGenerator<PaymentRow[]> {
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
  for await (const rows of inSlices(inOrder.slice(start, start + wanted.limit), paymentRows)) {
    data.push(...rows);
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

/** By date. The lines of all payments tell of which kind each is. */
const paymentIds = keptOfImports(50, async (importId, kind: PaymentKind) => {
  const side = '(SELECT MAX(debit_credit_indicator) FROM payment_lines WHERE payment_id = line.id)';
  const where = `${side} = '${kind === 'incasari' ? 'D' : 'C'}'`;
  return Int32Array.from(await idsByDate(importId, 'payments', 'transaction_date', where), ({ id }) => id);
});

async function paymentRows(these: string, ids: number[]): Promise<PaymentRow[]> {
  const partner = (code: string) => `MAX(CASE WHEN ${code} NOT IN ('', '0') THEN ${code} END)`;
  const rows = await getDatabase().all<PaymentRow>(
    `SELECT payment.*, COALESCE(sums.total_amount, 0) AS total_amount, sums.dc_indicator,
       ${partnerName('supplier_id', 'payment.import_id', 'sums.sup_id')} AS supplier_name, sums.sup_id,
       ${partnerName('customer_id', 'payment.import_id', 'sums.cust_id')} AS customer_name, sums.cust_id
     FROM payments payment LEFT JOIN (
       SELECT payment_id, SUM(amount) AS total_amount, MAX(debit_credit_indicator) AS dc_indicator,
         ${partner('supplier_id')} AS sup_id, ${partner('customer_id')} AS cust_id
       FROM payment_lines WHERE payment_id ${these} GROUP BY payment_id
     ) sums ON sums.payment_id = payment.id
     WHERE payment.id ${these} ORDER BY payment.transaction_date, payment.id`,
    [...ids, ...ids],
  );
  return withShownTexts(rows, 'description', 'supplier_name', 'customer_name');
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
  const booked = await db.all<PaymentDetails['gleLines'][number]>(
    `SELECT line.transaction_id, entry.transaction_date, line.account_id, line.description,
       line.debit_amount, line.credit_amount
     FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.import_id = ? AND line.supplier_id = ? AND line.account_id IN (
       SELECT account_id FROM payment_lines WHERE import_id = ? AND supplier_id = ? AND account_id <> '')
     ORDER BY line.account_id, entry.transaction_date, entry.transaction_id, line.id`,
    [importId, supplierId, importId, supplierId],
  );
  return {
    supplierId,
    supplierName: named?.name ?? supplierId,
    payments: withShownTexts(paid, 'description', 'payment_description'),
    gleLines: withShownTexts(booked, 'description'),
  };
}
