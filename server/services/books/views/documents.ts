/*
 * Reads the invoices and payments of an import, as one page or as slices of the whole list by
 * date. What a document comes to is summed from the lines in the sums tables, so
 * ensureDocumentSums has to have run before those are read. The ids and their order are settled
 * first; invoiceRows and paymentRows then load full rows for a few ids at a time and fill in
 * partner names afterwards, matched by position. A payment with money both ways turns into two
 * rows, and the paged list keeps the one of the kind asked for.
 */
import type {
  InvoiceLine,
  InvoiceRow,
  InvoicesPage,
  PaymentKind,
  PaymentPlace,
  PaymentRow,
  PaymentsPage,
} from '../../../../contract/importViews.ts';
import { pageClause, paging, type PageWanted } from '../../../base/paging.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { invoiceTables, type InvoiceKind } from '../documents/invoiceTables.ts';
import { ensureDocumentSums } from '../documents/documentSums.ts';
import { movedByPayment } from '../documents/paymentSlices.ts';
import { linesOfInvoices } from './invoiceLines.ts';
import { keptOfImports } from './kept.ts';
import { partnerNames, partnersNamed, type NamesOf } from './partnerNames.ts';
import { idsByDate, inSlices } from './slices.ts';
import { containing } from './search.ts';

export async function invoicesPage(
  importId: number,
  kind: InvoiceKind,
  wanted: PageWanted,
  { search, invoiceNo }: { search: string; invoiceNo: string },
): Promise<InvoicesPage> {
  await ensureDocumentSums(importId);
  const db = getDatabase();
  const { invoices, partner } = invoiceTables[kind];
  const match = search === '' ? null : numberedOrNamed(importId, partner, search);
  // The same text and values serve the count and the page, so the total and the rows follow the
  // same filter.
  const matches = `FROM ${invoices} invoice
    WHERE invoice.import_id = ? ${match ? `AND ${match.condition}` : ''}
      ${invoiceNo === '' ? '' : 'AND invoice.invoice_no = ?'}`;
  // In the order of the question marks above: import, search, invoice number. A condition added to
  // the text needs its value at the same place here.
  const values = [importId, ...(match?.values ?? []), ...(invoiceNo === '' ? [] : [invoiceNo])];

  const counted = await db.get<{ total: number }>(`SELECT COUNT(*) AS total ${matches}`, values);
  // First the page's ids: names and sums are then worked out for its rows alone, not for all before them.
  const page = `(SELECT invoice.id ${matches} ${invoiceOrder} ${pageClause(wanted)}) page`;
  // The join need not keep the order of the subquery, which is why invoiceRows sorts by
  // invoiceOrder once more.
  const rows = await invoiceRows(
    partnerNames(importId, partner),
    kind,
    `${page} JOIN ${invoices} invoice ON invoice.id = page.id`,
    values,
  );
  return { data: rows, ...paging(counted?.total ?? 0, wanted) };
}

/** That an invoice's number or its partner's name contains the text. */
function numberedOrNamed(importId: number, partner: 'supplier_id' | 'customer_id', search: string) {
  const number = containing(search, { texts: [], codes: ['invoice.invoice_no'] });
  const named = partnersNamed(importId, partner, search);
  return {
    condition: `(${number.condition} OR invoice.${partner} IN ${named.codes})`,
    values: [...number.values, ...named.values],
  };
}

/** All invoices by date, in slices: a large file has a hundred thousand. */
export async function* allInvoices(importId: number, kind: InvoiceKind): AsyncGenerator<InvoiceRow[]> {
  const { invoices, partner } = invoiceTables[kind];
  await ensureDocumentSums(importId);
  const namesOf = partnerNames(importId, partner);
  // The ids come sorted by date and invoiceRows sorts within a slice, so the slices joined
  // together are in order too.
  yield* inSlices(await idsByDate(importId, invoices, 'invoice_date'), (these, ids) =>
    invoiceRows(namesOf, kind, `${invoices} invoice WHERE invoice.id ${these}`, ids),
  );
}

/**
 * The id settles the order of invoices of one day; without it an invoice could show on two pages
 * or on none.
 */
const invoiceOrder = 'ORDER BY invoice.invoice_date, invoice.id';

/** What `invoice` comes to, as a column of a statement; for imports with their document sums. */
export function sumOfInvoice(kind: InvoiceKind, column: 'base' | 'vat'): string {
  // The statement around it must call the invoice table `invoice`. An invoice without lines comes
  // to 0 instead of null.
  return `(SELECT COALESCE(SUM(line.${column}), 0) FROM ${invoiceTables[kind].sums} line
    WHERE line.import_id = invoice.import_id AND line.invoice_id = invoice.id)`;
}

/** With the partner's name and what the lines come to. */
async function invoiceRows(
  namesOf: NamesOf,
  kind: InvoiceKind,
  from: string,
  values: Value[],
): Promise<InvoiceRow[]> {
  const { partner } = invoiceTables[kind];
  // partner_name is selected as null just to have its place in the row; the name is set below.
  const rows = await getDatabase().all<InvoiceRow>(
    `SELECT invoice.*, NULL AS partner_name, ${sumOfInvoice(kind, 'base')} AS total_amount,
       ${sumOfInvoice(kind, 'vat')} AS total_tax
     FROM ${from} ${invoiceOrder}`,
    values,
  );
  // Names come back in the order of the ids given, one for each row, so an invoice without a
  // partner must pass null and not be left out.
  const names = await namesOf(rows.map((row) => row[partner] ?? null));
  return rows.map((row, place) => ({ ...row, partner_name: names[place] ?? null }));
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
  yield* inSlices(await idsByDate(importId, 'payments', 'transaction_date'), paymentRows(importId));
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
  // With 50 to a page, page 3 starts at 100 and takes the ids at 100 to 149; past the end the
  // slice is empty and so is the page.
  const ofPage = inOrder.slice(start, start + wanted.limit);
  for await (const rows of inSlices(ofPage, paymentRows(importId))) {
    // paymentRows gives two rows for a payment with money both ways, and the other one belongs to
    // the other list. A row without an indicator counts as "C".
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
  // The row id is tried first, then the payments of that number from the earliest on. A text that
  // is no number becomes NaN, which indexOf does not find.
  for (const id of [Number(payment), ...numbered.map((row) => row.id)]) {
    for (const kind of ['incasari', 'plati'] as const) {
      const index = (await paymentIds(importId, kind)).indexOf(id);
      // Index 120 with 50 to a page lies on page 3. A payment in both lists is placed among
      // "incasari", which is searched first.
      if (index >= 0) return { id, kind, page: Math.floor(index / limit) + 1 };
    }
  }
  return null;
}

/** By date. */
const paymentIds = keptOfImports(50, async (importId, kind: PaymentKind) => {
  await ensureDocumentSums(importId);
  // A payment without lines that count has a sum of null, which is not above 0, so it is in
  // neither list. One with money both ways can be in both.
  const where = `${sumOfPayment('line', kind === 'incasari' ? 'received' : 'isPaid')} > 0`;
  return Int32Array.from(await idsByDate(importId, 'payments', 'transaction_date', where), ({ id }) => id);
});

/** What came in or went out with a payment; null without lines. */
const sumOfPayment = (payment: string, way: keyof ReturnType<typeof movedByPayment>) =>
  `(SELECT ${movedByPayment('part')[way]} FROM payment_sums part
    WHERE part.import_id = ${payment}.import_id AND part.payment_id = ${payment}.id AND part.counts = 1)`;

/**
 * received and paid are null where no line of the payment counts, which is not the same as 0;
 * suppliers and customers tell how many different ones its lines name.
 */
type FoundPayment = PaymentRow & {
  received: number | null;
  paid: number | null;
  suppliers: number;
  customers: number;
};

/** "D" is money that came in, "C" money that went out, whatever side the file writes it on; a payment may have both. */
function paymentRows(importId: number) {
  const suppliersNamed = partnerNames(importId, 'supplier_id');
  const customersNamed = partnerNames(importId, 'customer_id');
  return async (these: string, ids: number[]): Promise<PaymentRow[]> => {
    // Unlike the sums, this looks at lines that do not count as well. Empty ids become null, so
    // they are neither counted nor picked by MAX.
    const partners = (what: string) => `(SELECT ${what} FROM payment_sums part
      WHERE part.import_id = payment.import_id AND part.payment_id = payment.id)`;
    const found = await getDatabase().all<FoundPayment>(
      `SELECT payment.*, ${sumOfPayment('payment', 'received')} AS received,
         ${sumOfPayment('payment', 'paid')} AS paid, ${partners("MAX(NULLIF(part.supplier_id, ''))")} AS sup_id,
         ${partners("MAX(NULLIF(part.customer_id, ''))")} AS cust_id,
         ${partners("COUNT(DISTINCT NULLIF(part.supplier_id, ''))")} AS suppliers,
         ${partners("COUNT(DISTINCT NULLIF(part.customer_id, ''))")} AS customers,
         NULL AS supplier_name, NULL AS customer_name
       FROM payments payment WHERE payment.id ${these} ORDER BY payment.transaction_date, payment.id`,
      ids,
    );
    const supplierNames = await suppliersNamed(found.map(({ sup_id }) => sup_id));
    const customerNames = await customersNamed(found.map(({ cust_id }) => cust_id));
    found.forEach((payment, place) => {
      payment.supplier_name = supplierNames[place] ?? null;
      payment.customer_name = customerNames[place] ?? null;
    });
    const rows = found.flatMap(({ received, paid, suppliers, customers, ...payment }): PaymentRow[] => {
      // MAX has picked one id out of several, which would pass for the only partner, so the id is
      // dropped and a general label shown.
      if (suppliers > 1) Object.assign(payment, { sup_id: null, supplier_name: 'Mai mulți furnizori' });
      if (customers > 1) Object.assign(payment, { cust_id: null, customer_name: 'Mai mulți clienți' });
      // Without lines that count, the row that remains has the amount 0 and no indicator.
      const [receipt, spent] = [
        { ...payment, total_amount: received ?? 0, dc_indicator: 'D' },
        { ...payment, total_amount: paid ?? 0, dc_indicator: received === null ? null : 'C' },
      ];
      // Null and 0 both mean that nothing came in. Received 100 and paid 0 gives one "D" row of
      // 100; received 100 and paid 40 gives a "D" row of 100 and a "C" row of 40.
      if (!received) return [spent];
      if (!paid) return [receipt];
      // When split, the receipt keeps the customer and the spending the supplier, so neither row
      // names the partner of the other.
      return [
        { ...receipt, sup_id: null, supplier_name: null },
        { ...spent, cust_id: null, customer_name: null },
      ];
    });
    return withShownTexts(rows, 'payment_ref_no', 'description');
  };
}
