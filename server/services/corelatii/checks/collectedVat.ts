import { foreignVatCodes, marginCodes } from '../../../data/taxCodes.ts';
import { AmountsLeft } from '../../../utils/amountsLeft.ts';
import { addTo } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { exceeds, placeholders, prefixCondition, settlesVat, type Run } from './shared.ts';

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
}

/**
 * The entries that post the same invoices are compared once, with all of them. An invoice whose entry the file does not
 * have was not posted, unless that holds for most: then the file does not tell.
 */
export async function compareSales(run: Run): Promise<ComparedSales> {
  const compared: ComparedSales = { invoiced: 0, posted: 0, count: 0, worst: [] };
  const { groups, groupOf, postsInvoice } = await run.books.postedInvoices();
  const { posted, entries, awaitedIn, fallenDue } = await postedVat(run, groupOf, postsInvoice);
  const { byGroup, unposted } = await invoicedVat(run, groups.sales);
  shareFallenDue(fallenDue, awaitedIn, byGroup, posted, run);
  const isTold = groups.sales.size > unposted.size;
  const differing = new Map<number, Omit<PostedSales, 'sales'>>();
  const isEqual = ({ amount, line_count }: InvoicedVat, inJournal: number) =>
    isRounding(amount - inJournal, line_count, run);
  const owedByBuyer = await run.books.vatOwedByBuyer();
  const postedFor = (group: number, sum: InvoicedVat) => {
    const all = posted.get(group) ?? 0;
    return isEqual(sum, all) ? all : all - (owedByBuyer.get(group) ?? 0);
  };
  const doubtful = entries.filter((entry) => {
    const sum = byGroup.get(groupOf(entry));
    return sum && !isEqual(sum, postedFor(groupOf(entry), sum));
  });
  const withMore = await groupsWith(run, doubtful, groupOf, addsVat);
  const withLess = await groupsWith(run, doubtful, groupOf, lessensVat);
  const withOwnLines = await holdingOwnVat(run, doubtful, withLess, { groupOf, ofInvoices: groups.sales });
  const compare = (key: number, sum: InvoicedVat, inJournal: number) => {
    const { amount, foreign_vat, on_margin } = sum;
    // The VAT on a margin stands in the journal alone.
    const hasMore = on_margin > 0 || withMore.has(key);
    // Some post the VAT that they owe abroad on an account of the Romanian one.
    const isEven =
      [0, foreign_vat].some((abroad) => isEqual(sum, inJournal - abroad)) ||
      (inJournal > amount ? hasMore : withOwnLines.has(key));
    compared.invoiced += amount;
    compared.posted += isEven ? amount : inJournal;
    if (isEven || round2(amount) === 0) return;
    const difference = round2(Math.abs(amount - inJournal));
    differing.set(key, { invoiced: amount, posted: inJournal, difference });
  };
  for (const [group, sum] of byGroup) compare(group, sum, postedFor(group, sum));
  // Ids of invoices are no groups: below zero they can't be taken for one.
  if (isTold) for (const [invoice, sum] of unposted) compare(-invoice, sum, 0);

  const sales = await salesOf(run, (invoice) => {
    const group = groups.sales.get(invoice) ?? -invoice;
    return differing.has(group) ? group : undefined;
  });
  for (const [group, ofGroup] of sales) {
    const difference = differing.get(group);
    if (!difference) continue;
    compared.count += ofGroup.length;
    compared.worst.push({ sales: ofGroup, ...difference });
  }
  compared.worst = compared.worst.sort((a, b) => b.difference - a.difference).slice(0, 10);
  return compared;
}

/**
 * What was delivered earlier owes its VAT once it is invoiced. An entry of its own may say so without naming the invoice:
 * it is that of those whose VAT it covers.
 */
function shareFallenDue(
  fallenDue: number,
  awaitedIn: ReadonlySet<number>,
  invoiced: ReadonlyMap<number, InvoicedVat>,
  posted: Map<number, number>,
  { tolerance }: Run,
): void {
  let left = fallenDue;
  for (const group of awaitedIn) {
    const known = posted.get(group) ?? 0;
    const missing = round2((invoiced.get(group)?.amount ?? 0) - known);
    if (missing <= 0 || (missing > left && exceeds(missing - left, tolerance))) continue;
    posted.set(group, known + missing);
    left -= missing;
  }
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
  /** Of another state, and no part of the amount. */
  foreign_vat: number;
  line_count: number;
  /** Lines of sales whose margin is taxed. */
  on_margin: number;
}

/** By the group of the entries that post them; those without one by themselves. */
async function invoicedVat({ books }: Run, groups: ReadonlyMap<number, number>) {
  const byGroup = new Map<number, InvoicedVat>();
  const unposted = new Map<number, InvoicedVat>();
  const has = (codes: readonly string[]) => `line.tax_code IN ('${codes.join("', '")}')`;
  for await (const rows of books.sales.slices<InvoicedVat & { invoice: number }>({
    select: `line.invoice_id AS invoice, SUM(line.line_count) AS line_count,
      SUM(CASE WHEN ${has(foreignVatCodes)} THEN 0 ELSE line.vat END) AS amount,
      SUM(CASE WHEN ${has(foreignVatCodes)} THEN line.vat ELSE 0 END) AS foreign_vat,
      SUM(CASE WHEN ${has(marginCodes)} THEN 1 ELSE 0 END) AS on_margin`,
    groupBy: 'line.invoice_id',
  })) {
    for (const { invoice, ...own } of rows) {
      const group = groups.get(invoice);
      if (group === undefined) {
        unposted.set(invoice, own);
        continue;
      }
      const sum = byGroup.get(group);
      if (!sum) byGroup.set(group, own);
      else {
        sum.amount += own.amount;
        sum.foreign_vat += own.foreign_vat;
        sum.line_count += own.line_count;
        sum.on_margin += own.on_margin;
      }
    }
  }
  return { byGroup, unposted };
}

/** In file order, by the group that is wanted of them. */
async function salesOf({ books }: Run, wanted: (invoice: number) => number | undefined) {
  const sales = new Map<number, Sale[]>();
  for await (const rows of books.slices<Sale>({
    select: 'id, invoice_no, customer_id, invoice_date',
    from: 'sales_invoices',
  })) {
    for (const sale of rows) {
      const group = wanted(sale.id);
      if (group !== undefined) addTo(sales, group, sale);
    }
  }
  return sales;
}

/** What an entry posts on the accounts of VAT, and whether it moves stock or sales that were not invoiced yet. */
interface PostedSums {
  collected_debit: number;
  collected_credit: number;
  /** Lines that settle the month's VAT. */
  settling: number;
  deferred_debit: number;
  deferred_credit: number;
  /** The parts in red of what is debited there, and of what is credited as collected. */
  deferred_red: number;
  collected_red: number;
  others_debit: number;
  others_credit: number;
  /** Of sales that waited for their invoice. */
  awaited_credit: number;
}

const collected = prefixCondition('account_id', ['4427']);
const deferred = prefixCondition('account_id', ['4428']);
const others = prefixCondition('account_id', ['371', '418']);
const awaited = prefixCondition('account_id', ['418']);

const postedSums = Object.entries({
  collected_debit: [collected, 'debit_amount'],
  collected_credit: [collected, 'credit_amount'],
  settling: [settlesVat, '1'],
  deferred_debit: [deferred, 'debit_amount'],
  deferred_credit: [deferred, 'credit_amount'],
  deferred_red: [deferred, 'CASE WHEN debit_amount < 0 THEN debit_amount ELSE 0 END'],
  collected_red: [collected, 'CASE WHEN credit_amount < 0 THEN credit_amount ELSE 0 END'],
  others_debit: [others, 'ABS(debit_amount)'],
  others_credit: [others, 'ABS(credit_amount)'],
  awaited_credit: [awaited, 'ABS(credit_amount)'],
} satisfies Record<keyof PostedSums, [condition: string, amount: string]>)
  .map(([name, [condition, amount]]) => `SUM(CASE WHEN ${condition} THEN ${amount} ELSE 0 END) AS ${name}`)
  .join(', ');

/**
 * The VAT of the sale itself. 4428 also holds that of a shop's stock, which leaves with the goods (371), and
 * that of sales that had to wait for their invoice (418): it stands opposite to them, or in an entry of its own beside
 * the one that invoices them.
 */
function vatOfSale(sums: PostedSums, isAwaited: boolean): number {
  const ofSale = (amount: number, opposite: number) => (opposite === 0 ? amount : 0);
  return (
    sums.collected_credit -
    (sums.settling > 0 ? 0 : sums.collected_debit) +
    ofSale(sums.deferred_credit, sums.others_debit) -
    (isAwaited ? 0 : ofSale(sums.deferred_debit, sums.others_credit))
  );
}

interface MovedVat {
  due: number;
  takenBack: number;
}

/**
 * VAT that falls due, and what is taken back in red. An accrual that ends, a return at the till or a customer who never
 * pays moves one of the accounts alone.
 */
function movedOn({ deferred_debit, deferred_red, collected_credit, collected_red }: PostedSums): MovedVat {
  return {
    due: Math.min(deferred_debit - deferred_red, collected_credit - collected_red),
    takenBack: Math.min(-deferred_red, -collected_red),
  };
}

/** What is taken back ends an equal amount that fell due; of others it was never part. */
function leftOf(moved: MovedVat[]): number {
  const dues = new AmountsLeft();
  for (const { due } of moved) dues.add(due);
  const ended = moved.filter(({ takenBack }) => takenBack > 0 && dues.take(takenBack));
  return sumOf(moved, 'due') - sumOf(ended, 'takenBack');
}

function addSums(to: PostedSums, sums: PostedSums): void {
  to.collected_debit += sums.collected_debit;
  to.collected_credit += sums.collected_credit;
  to.settling += sums.settling;
  to.deferred_debit += sums.deferred_debit;
  to.deferred_credit += sums.deferred_credit;
  to.deferred_red += sums.deferred_red;
  to.collected_red += sums.collected_red;
  to.others_debit += sums.others_debit;
  to.others_credit += sums.others_credit;
  to.awaited_credit += sums.awaited_credit;
}

/*
 * A program may write the notes of a whole day as one entry, and beside the sales VAT that no sales invoice has: a purchase
 * whose VAT the buyer owes, what the till took in or gave back, a gift card that is redeemed, an accrual, a customer who
 * never pays.
 */
const addsVat = `(debit_amount <> 0 AND ${prefixCondition('account_id', ['4426', '472', '5'])} OR ${prefixCondition('account_id', ['408'])})`;
const lessensVat = prefixCondition('account_id', ['40', '5', '654']);

async function groupsWith(
  { db }: Run,
  entries: number[],
  groupOf: (entry: number) => number,
  condition: string,
): Promise<ReadonlySet<number>> {
  const groups = new Set<number>();
  for await (const part of slicesInTurns(entries)) {
    const found = await db.all<{ id: number }>(
      `SELECT DISTINCT tranzactie_id AS id FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(part)}) AND ${condition}`,
      part,
    );
    for (const { id } of found) groups.add(groupOf(id));
  }
  return groups;
}

/** Those of the groups in which each invoice finds its VAT on lines of its own, as one or by tax code. */
async function holdingOwnVat(
  run: Run,
  entries: number[],
  wanted: ReadonlySet<number>,
  { groupOf, ofInvoices }: { groupOf: (entry: number) => number; ofInvoices: ReadonlyMap<number, number> },
): Promise<ReadonlySet<number>> {
  const found = new Set(wanted);
  if (wanted.size === 0) return found;
  const invoices = new Map<number, number[]>();
  for await (const sums of run.books.sales.slices<{ invoice: number; vat: number }>({
    select: 'line.invoice_id AS invoice, line.tax_code, SUM(line.vat) AS vat',
    groupBy: 'line.invoice_id, line.tax_code',
  })) {
    for (const { invoice, vat } of sums) {
      if (round2(vat) !== 0 && wanted.has(ofInvoices.get(invoice) ?? 0)) addTo(invoices, invoice, vat);
    }
  }
  const totals = await run.books.sales.totals();
  const sales = new Map<number, SaleVat[]>();
  for (const [invoice, byCode] of invoices) {
    const { owed: price = 0, vat = 0 } = totals.get(invoice) ?? {};
    addTo(sales, ofInvoices.get(invoice) ?? 0, { price, vat, byCode });
  }
  const ofWanted = entries.filter((entry) => wanted.has(groupOf(entry)));
  const lines = await linesByGroup(run, ofWanted, groupOf);
  for (const [group, ofGroup] of sales) {
    const ofLines = lines.get(group) ?? new GroupLines();
    const { posted } = ofLines;
    for (const vat of vatTakenBack(ofLines, ofGroup)) posted.take(vat);
    for (const { vat, byCode } of ofGroup) {
      if (!posted.take(vat) && !byCode.every((one) => posted.take(one))) found.delete(group);
    }
  }
  return found;
}

interface SaleVat {
  price: number;
  vat: number;
  byCode: number[];
}

/**
 * VAT that lines take back while its invoice stays: the customer owes that much less, or the whole price. What a till or the
 * month's settlement takes off is no invoice's.
 */
function vatTakenBack({ undone, owedLess }: GroupLines, sales: SaleVat[]): number[] {
  const parts = ({ vat, byCode }: SaleVat) => new Set([vat, ...byCode]);
  // Credit notes explain what they take back.
  for (const sale of sales.filter(({ price }) => price < 0)) {
    if (!owedLess.take(-sale.price)) for (const vat of parts(sale)) owedLess.take(-vat);
  }
  for (const sale of sales.filter(({ price }) => price > 0)) {
    const isLess = owedLess.take(sale.price) || owedLess.take(sale.vat);
    if (isLess) for (const vat of parts(sale)) owedLess.add(vat);
  }
  return undone.filter((vat) => owedLess.take(vat));
}

/** What stands on the lines of a group of entries. */
class GroupLines {
  /** VAT, line by line. */
  readonly posted = new AmountsLeft();
  /** VAT that one line posts and another takes back, in red or on the other side. */
  readonly undone: number[] = [];
  /** By how much customers owe less although no money came in for it. */
  readonly owedLess = new AmountsLeft();
}

async function linesByGroup(
  { db }: Run,
  entries: number[],
  groupOf: (entry: number) => number,
): Promise<ReadonlyMap<number, GroupLines>> {
  const found = new Map<number, GroupLines>();
  const places = new Map<string, AmountsLeft>();
  for await (const part of slicesInTurns(entries)) {
    const lines = await db.all<PostedLine>(
      `SELECT tranzactie_id AS entry, account_id AS account, customer_id AS customer,
         credit_amount - debit_amount AS credited
       FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(part)}) AND (${collected} OR ${deferred}
         OR ${customers} AND credit_amount > debit_amount OR ${money})
       ORDER BY id`,
      part,
    );
    for (const [i, line] of lines.entries()) {
      const { entry, account, customer, credited } = line;
      const isMoney = account.startsWith('5');
      if (isMoney && (credited > 0 || [lines[i - 1], lines[i + 1]].some((next) => isMoved(line, next))))
        continue;
      const group = groupOf(entry);
      const ofGroup = found.get(group) ?? new GroupLines();
      found.set(group, ofGroup);
      if (!account.startsWith('442')) {
        cancels(ofGroup.owedLess, credited);
        continue;
      }
      ofGroup.posted.add(credited);
      // Only a line on the same account and for the same customer takes back what another one posts.
      const place = [group, account, customer].join(' ');
      const ofPlace = places.get(place) ?? new AmountsLeft();
      places.set(place, ofPlace);
      if (cancels(ofPlace, credited)) ofGroup.undone.push(Math.abs(credited));
    }
  }
  return found;
}

interface PostedLine {
  entry: number;
  account: string;
  customer: string | null;
  credited: number;
}

/** Whether money goes from one account to another, as from the till to the bank: no customer pays with it. */
const isMoved = (to: PostedLine, from?: PostedLine) =>
  from?.entry === to.entry &&
  from.account.startsWith('5') &&
  from.account !== to.account &&
  round2(from.credited + to.credited) === 0;

const customers = prefixCondition('account_id', ['411', '461']);
const money = prefixCondition('account_id', ['5']);

/** Whether the same amount was there with the other sign: then both are gone. */
function cancels(amounts: AmountsLeft, amount: number): boolean {
  const isThere = amounts.take(-amount);
  if (!isThere) amounts.add(amount);
  return isThere;
}

/**
 * What the entries of each group post, and those that do; the groups that invoice what waited for it, and the VAT that
 * falls due in entries that name no invoice.
 */
async function postedVat(
  { books }: Run,
  groupOf: (entry: number) => number,
  postsInvoice: (entry: number) => boolean,
) {
  const entries = new Map<number, PostedSums>();
  for await (const rows of books.slices<PostedSums & { entry: number }>({
    select: `tranzactie_id AS entry, ${postedSums}`,
    from: 'transaction_lines',
    where: `tranzactie_id IS NOT NULL AND (${collected} OR ${deferred} OR ${others} OR ${settlesVat})`,
    groupBy: 'tranzactie_id',
  })) {
    for (const { entry, ...sums } of rows) {
      const known = entries.get(entry);
      if (known) addSums(known, sums);
      else entries.set(entry, sums);
    }
  }
  const awaitedIn = new Set<number>();
  const moved: MovedVat[] = [];
  for (const [entry, sums] of entries) {
    if (postsInvoice(entry)) {
      if (sums.awaited_credit !== 0) awaitedIn.add(groupOf(entry));
      continue;
    }
    const ofEntry = movedOn(sums);
    if (ofEntry.due !== 0 || ofEntry.takenBack !== 0) moved.push(ofEntry);
  }
  const posted = new Map<number, number>();
  for (const [entry, sums] of entries) {
    const group = groupOf(entry);
    posted.set(group, (posted.get(group) ?? 0) + vatOfSale(sums, awaitedIn.has(group)));
  }
  return { posted, entries: [...entries.keys()], awaitedIn, fallenDue: leftOf(moved) };
}
