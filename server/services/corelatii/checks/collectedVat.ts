import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import { exceeds, placeholders, prefixCondition, slicesOf, type Run } from './shared.ts';

/** The VAT of all sales invoices beside that of the journal entries that post them. */
export interface ComparedSales {
  invoiced: number;
  posted: number;
  /** How many invoices stand in entries that differ, and the ten worst of these entries. */
  count: number;
  worst: PostedSales[];
}

/** What one journal entry posts: an invoice, or all of a day. */
export interface PostedSales {
  sales: Sale[];
  invoiced: number;
  posted: number;
  difference: number;
}

interface Sale {
  id: number;
  invoice_no: string;
  customer_id: string | null;
  invoice_date: string | null;
  transaction_id: string | null;
}

/** Every entry is compared once, with all invoices that name it. */
export async function compareSales(run: Run): Promise<ComparedSales> {
  const compared: ComparedSales = { invoiced: 0, posted: 0, count: 0, worst: [] };
  for (const part of slicesOf([...(await doubtfulSales(run, compared))], 500)) {
    for (const { sales, posted } of await salesByEntry(run, part)) {
      const vat = sumOf(sales.map((sale) => sale.vat));
      const isEven = isRounding(vat.amount - posted, vat.line_count, run);
      compared.invoiced += vat.amount;
      compared.posted += isEven ? vat.amount : posted;
      if (isEven || vat.line_count === 0) continue;
      compared.count += sales.length;
      const difference = round2(Math.abs(vat.amount - posted));
      compared.worst.push({ sales, invoiced: vat.amount, posted, difference });
    }
    compared.worst = compared.worst.sort((a, b) => b.difference - a.difference).slice(0, 10);
    await turnOfEventLoop();
  }
  return compared;
}

/**
 * VAT is rounded on every line or on the whole invoice: a ban for each line is no difference. It enters no
 * total either, where the bani of a month would add up.
 */
function isRounding(difference: number, lines: number, { tolerance }: Run): boolean {
  return !exceeds(difference, Math.max(tolerance, lines / 100));
}

interface InvoicedVat {
  amount: number;
  /** With VAT. */
  line_count: number;
}

function sumOf(parts: InvoicedVat[]): InvoicedVat {
  const sum = { amount: 0, line_count: 0 };
  for (const { amount, line_count } of parts) {
    sum.amount += amount;
    sum.line_count += line_count;
  }
  return sum;
}

/** A credit note's VAT is negative, however the file writes it: with minus, or as a debit. */
const invoicedSums = `COUNT(*) AS line_count,
  SUM(CASE WHEN line.amount < 0 OR line.debit_credit_indicator = 'D' THEN -ABS(line.tax_amount)
    ELSE line.tax_amount END) AS amount`;

/** Sales whose VAT is not that of the entry that they name, by its id. The others are in the totals. */
async function doubtfulSales(run: Run, totals: ComparedSales): Promise<Map<string, Sale[]>> {
  const invoiced = new Map<string, InvoicedVat>();
  for await (const sums of run.books.slices<InvoicedVat & { entry: string | null }>({
    select: `invoice.transaction_id AS entry, ${invoicedSums}`,
    from: 'sales_invoice_lines',
    join: 'JOIN sales_invoices AS invoice ON invoice.id = line.invoice_id',
    where: "line.tax_type = '300'",
    groupBy: 'invoice.transaction_id',
  })) {
    for (const { entry, ...sum } of sums) {
      const known = invoiced.get(entry ?? '');
      invoiced.set(entry ?? '', known ? sumOf([known, sum]) : sum);
    }
  }
  const posted = await postedVat(run);

  const even = new Set<string>();
  const doubtful = new Map<string, Sale[]>();
  for await (const sales of run.books.slices<Sale>({
    select: 'id, invoice_no, customer_id, invoice_date, transaction_id',
    from: 'sales_invoices',
  })) {
    for (const sale of sales) {
      const entry = sale.transaction_id ?? '';
      const others = doubtful.get(entry);
      if (others) others.push(sale);
      if (others || even.has(entry)) continue;
      const { amount, line_count } = invoiced.get(entry) ?? { amount: 0, line_count: 0 };
      if (isRounding(amount - (posted.get(entry) ?? 0), line_count, run)) {
        even.add(entry);
        totals.invoiced += amount;
        totals.posted += amount;
      } else {
        doubtful.set(entry, [sale]);
      }
    }
  }
  return doubtful;
}

/** What an entry posts on the accounts of VAT, and whether it moves stock or sales that were not invoiced yet. */
interface PostedSums {
  collected: number;
  deferred_debit: number;
  deferred_credit: number;
  others_debit: number;
  others_credit: number;
}

const collected = prefixCondition('account_id', ['4427']);
const deferred = prefixCondition('account_id', ['4428']);
const others = prefixCondition('account_id', ['371', '418']);

const postedSums = Object.entries({
  collected: [collected, 'credit_amount - debit_amount'],
  deferred_debit: [deferred, 'debit_amount'],
  deferred_credit: [deferred, 'credit_amount'],
  others_debit: [others, 'ABS(debit_amount)'],
  others_credit: [others, 'ABS(credit_amount)'],
} satisfies Record<keyof PostedSums, [condition: string, amount: string]>)
  .map(([name, [condition, amount]]) => `SUM(CASE WHEN ${condition} THEN ${amount} ELSE 0 END) AS ${name}`)
  .join(', ');

/**
 * The VAT of the sale itself. 4428 also holds that of a shop's stock, which leaves with the goods (371), and
 * that of sales that had to wait for their invoice (418): it stands opposite to them.
 */
function vatOfSale(sums: PostedSums): number {
  const ofSale = (amount: number, opposite: number) => (opposite === 0 ? amount : 0);
  return (
    sums.collected +
    ofSale(sums.deferred_credit, sums.others_debit) -
    ofSale(sums.deferred_debit, sums.others_credit)
  );
}

function addSums(to: PostedSums, sums: PostedSums): void {
  to.collected += sums.collected;
  to.deferred_debit += sums.deferred_debit;
  to.deferred_credit += sums.deferred_credit;
  to.others_debit += sums.others_debit;
  to.others_credit += sums.others_credit;
}

async function postedVat({ books }: Run): Promise<Map<string, number>> {
  const entries = new Map<string, PostedSums>();
  for await (const rows of books.slices<PostedSums & { entry: string }>({
    select: `transaction_id AS entry, ${postedSums}`,
    from: 'transaction_lines',
    where: `transaction_id <> '' AND (${collected} OR ${deferred} OR ${others})`,
    groupBy: 'transaction_id',
    // An entry that a slice cuts is doubted at worst.
    having: `MAX(${collected} OR ${deferred}) = 1`,
  })) {
    for (const { entry, ...sums } of rows) {
      const known = entries.get(entry);
      if (known) addSums(known, sums);
      else entries.set(entry, sums);
    }
  }
  return new Map([...entries].map(([entry, sums]) => [entry, vatOfSale(sums)]));
}

/** Sales whose customers are named by the same entries. */
interface Group {
  customers: string[];
  posted: number;
}

/**
 * An invoice names its entry by id alone, and other entries have the same id: those of other journals, or all
 * of a program that numbers none. Where some name the invoice's customer, only they are the invoice's.
 */
async function salesByEntry(run: Run, doubtful: [id: string, sales: Sale[]][]) {
  const entries = await entriesOf(run, doubtful);
  const vat = await vatOfInvoices(run, doubtful);
  return doubtful.flatMap(([id, sales]) => {
    const withVat = sales.map((sale) => ({ ...sale, vat: vat.get(sale.id) ?? { amount: 0, line_count: 0 } }));
    const ofId = entries.get(id);
    if (!ofId) return withVat.map((sale) => ({ sales: [sale], posted: 0 }));

    const customers = new Set(sales.map(({ customer_id }) => customer_id ?? ''));
    const groups = new Map<string, Group>();
    const unnamed: Group = { customers: [], posted: 0 };
    for (const entry of ofId.values()) {
      const named = [...entry.customers].filter((customer) => customers.has(customer));
      const group = named.length > 0 ? joined(groups, named) : unnamed;
      group.posted += vatOfSale(entry);
    }
    // Who is named nowhere, and has no entry left, is posted with the others.
    const isAmongOthers = unnamed.posted === 0 && [...customers].some((customer) => !groups.has(customer));
    const rest = isAmongOthers && groups.size > 0 ? joined(groups, [...groups.keys()]) : unnamed;
    const together = new Map<Group, typeof withVat>();
    for (const sale of withVat) {
      const group = groups.get(sale.customer_id ?? '') ?? rest;
      const others = together.get(group);
      if (others) others.push(sale);
      else together.set(group, [sale]);
    }
    return [...together].map(([{ posted }, ofGroup]) => ({ sales: ofGroup, posted }));
  });
}

/** The group of all these customers: an entry that names several ties them together. */
function joined(groups: Map<string, Group>, customers: string[]): Group {
  const whole: Group = groups.get(customers[0] ?? '') ?? { customers: [], posted: 0 };
  for (const customer of customers) {
    const group = groups.get(customer) ?? { customers: [customer], posted: 0 };
    if (group === whole) continue;
    whole.posted += group.posted;
    for (const one of group.customers) {
      whole.customers.push(one);
      groups.set(one, whole);
    }
  }
  return whole;
}

type Entry = PostedSums & { customers: Set<string> };

/** The entries under each id, by their rows. */
async function entriesOf({ db, importId }: Run, doubtful: [id: string, sales: Sale[]][]) {
  const ids = doubtful.flatMap(([id]) => id || []);
  const entries = new Map<string, Map<number, Entry>>();
  if (ids.length === 0) return entries;
  // Grouped by the bare column, SQLite walks an index of all lines instead of looking the ids up.
  const rows = await db.all<PostedSums & { entry: number; id: string; customer_id: string | null }>(
    `SELECT tranzactie_id + 0 AS entry, transaction_id AS id, customer_id, ${postedSums}
     FROM transaction_lines WHERE import_id = ? AND transaction_id IN (${placeholders(ids)})
     GROUP BY tranzactie_id + 0, transaction_id, customer_id`,
    [importId, ...ids],
  );
  for (const { entry, id, customer_id, ...sums } of rows) {
    const ofId = entries.get(id) ?? new Map<number, Entry>();
    entries.set(id, ofId);
    const known = ofId.get(entry);
    if (known) addSums(known, sums);
    const customers = known?.customers ?? new Set<string>();
    if (!known) ofId.set(entry, { ...sums, customers });
    customers.add(customer_id ?? '');
  }
  return entries;
}

async function vatOfInvoices({ db }: Run, doubtful: [id: string, sales: Sale[]][]) {
  const vat = new Map<number, InvoicedVat>();
  const sales = doubtful.flatMap(([, ofId]) => ofId.map(({ id }) => id));
  for (const ids of slicesOf(sales, 500)) {
    const sums = await db.all<InvoicedVat & { id: number }>(
      `SELECT invoice_id AS id, ${invoicedSums} FROM sales_invoice_lines AS line
       WHERE invoice_id IN (${placeholders(ids)}) AND tax_type = '300' GROUP BY invoice_id`,
      ids,
    );
    for (const { id, ...sum } of sums) vat.set(id, sum);
    await turnOfEventLoop();
  }
  return vat;
}
