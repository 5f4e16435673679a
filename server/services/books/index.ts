import { getDatabase } from '../../config/database.ts';
import { isTaxedHere, taxCodes } from '../../data/taxCodes.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { startsWithAny } from './accountCodes.ts';
import { chartOfAccounts } from './chartOfAccounts.ts';
import { ensureDocumentSums } from './documents/documentSums.ts';
import { foreignVat } from './documents/foreignVat.ts';
import { invoiceColumns, invoiceSlices, type InvoiceQuery } from './documents/invoiceSlices.ts';
import { invoiceTables, type InvoiceKind } from './documents/invoiceTables.ts';
import { missingSales } from './documents/missingSales.ts';
import { paidAtTill, type CashReceipts } from './documents/paidAtTill.ts';
import { paymentSlices, type PaymentQuery } from './documents/paymentSlices.ts';
import { postedInvoices } from './documents/postedInvoices.ts';
import { vatOwedByBuyer } from './documents/vatOwedByBuyer.ts';
import { totalTurnover, type Turnover } from './figures.ts';
import { cashBook } from './journal/cashBook.ts';
import {
  ensureJournalTotals,
  journalDays,
  storedTurnovers,
  treasuryFlows,
  type TurnoverTable,
} from './journal/journalTotals.ts';
import { transactionDates, transactionKey } from './journal/transactionDates.ts';
import { partnerIdentities } from './partnerIdentity.ts';
import { partnerBalances, partnerTexts, partnerTurnovers, type PartnerKind } from './partners.ts';
import { madeOfImports } from './record.ts';
import { columnSlices, slices, type SliceQuery } from './slices.ts';

export { isDebited, prefixCondition, settlesVat, startsWithAny } from './accountCodes.ts';
export { ensureDocumentSums } from './documents/documentSums.ts';
export { ofMonths } from './documents/invoiceSlices.ts';
export { invoiceTables, type InvoiceKind } from './documents/invoiceTables.ts';
export type { CashReceipts } from './documents/paidAtTill.ts';
export { movedByPayment } from './documents/paymentSlices.ts';
export { soldLines, type SoldLine } from './documents/soldLines.ts';
export * from './figures.ts';
export type { CashBook } from './journal/cashBook.ts';
export { closingLines } from './journal/journalSums.ts';
export { transactionKey } from './journal/transactionDates.ts';
export { TREASURY_PREFIXES, type TreasuryFlow } from './journal/treasury.ts';
export { isPersonalCode, isRomanian, type PartnerIdentity } from './partnerIdentity.ts';
export { isOwed, type PartnerBalances, type PartnerKind } from './partners.ts';
export { accountsOnce, chartOfPeriod } from './periods/periodChart.ts';
export { figuresOfPeriod, figuresOfPeriods, type PeriodFigures } from './periods/periodFigures.ts';
export { goodsVatOf } from './periods/periodGoodsVat.ts';
export * from './periods/periods.ts';
export { monthsLacking, yearSoFar, type YearSoFar } from './periods/yearSoFar.ts';
export type { SliceQuery } from './slices.ts';

export type Books = ReturnType<typeof openBooks>;

/**
 * The figures of one stored import. Each is worked out when it is first asked for and kept as long as
 * the value: open the books once for a run, a request or a document, and never for longer.
 */
export function openBooks(importId: number) {
  madeOfImports([importId]);
  const [suppliers, customers] = [partners(importId, 'suppliers'), partners(importId, 'customers')];
  const posted = once(() => postedInvoices(importId));
  const cash = once(async () =>
    cashBook(importId, {
      supplier: await suppliers.identities(),
      customer: await customers.identities(),
    }),
  );
  return {
    importId,
    /** In file order; a file may list an account twice. */
    chartOfAccounts: once(() => chartOfAccounts(importId)),
    /** What the journal debits and credits. */
    turnover: turnover(importId, 'rulaje'),
    /** The same without the entries that close expenses and revenues into account 121 and those that settle VAT. */
    turnoverWithoutClosing: turnover(importId, 'rulaje_fara_inchidere'),
    suppliers,
    customers,
    /** Where the file has no sales invoices: an entry that posts one. */
    missingSales: once(() => missingSales(importId)),
    purchases: invoices(importId, 'purchase'),
    sales: invoices(importId, 'sales'),
    /** Which entries of the journal post which invoices. */
    postedInvoices: posted,
    /** What the buyer owes in his suppliers' place, by these entries. */
    vatOwedByBuyer: once(async () => vatOwedByBuyer(importId, await posted())),
    /** What the accounts of VAT hold of other states'. */
    foreignVat: once(() => foreignVat(importId)),
    /** What the payments come to by partner and account, which may stand there more than once. */
    payments: once(() => paymentTotals(importId)),
    /** The same of each payment: see `PaymentQuery`. */
    paymentSlices: <T>(query: PaymentQuery) => paymentSlices<T>(importId, query),
    cash,
    /** What customers brought, without what they paid by card: the file's payments tell. */
    paidAtTill: async <One extends CashReceipts>(receipts: One[]) =>
      paidAtTill(importId, await cash(), receipts),
    /** What the journal debits day by day without closing entries, in order; days without any are missing. */
    days: once(() => journalDays(importId)),
    /** What moved money, by the account that tells what it was for. */
    treasury: once(() => treasuryFlows(importId)),
    /** The date of every transaction under its `transactionKey`: ids recur across journals. */
    datesByTransaction: once(() => transactionDates(importId, transactionKey)),
    /** Reads a large table in file order; see `SliceQuery`. */
    slices: <T>(query: SliceQuery) => slices<T>(importId, query),
    columnSlices: <T>(names: readonly (keyof T & string)[], query: SliceQuery) =>
      columnSlices<T>(importId, names, query),
  };
}

function turnover(importId: number, table: TurnoverTable) {
  const byAccount = once(() => turnovers(table, importId));
  return {
    /** Of every account that has lines; see `noTurnover` for the others. */
    byAccount,
    /** Of all accounts whose codes begin with one of the prefixes. */
    async of(...prefixes: string[]): Promise<Turnover> {
      return totalTurnover(await byAccount(), (accountId) => startsWithAny(accountId, prefixes));
    },
  };
}

/** A partner stands in the file once per partner account: lines and invoices are never joined to its rows. */
function partners(importId: number, kind: PartnerKind) {
  return {
    /** The name of everyone who has one: the first in the file. */
    names: once(() => partnerTexts(importId, kind, 'name')),
    /** Their registration numbers in the same way, as stored: company codes, or the numbers of persons. */
    codes: once(() => partnerTexts(importId, kind, 'registration_number')),
    /** Their VAT numbers. */
    vatNumbers: once(() => partnerTexts(importId, kind, 'tax_registration_number')),
    /** Who somebody is whom a document names, listed or not: his name, country and number. */
    identities: once(() => partnerIdentities(importId, kind)),
    /** What they bring forward and carry over, one record per partner and account. */
    balances: once(() => partnerBalances(importId, kind)),
    /** Debit and credit per partner, then per account; lines without a partner ("" or "0") stay out. */
    turnovers: once(() => partnerTurnovers(importId, kind)),
  };
}

function invoices(importId: number, kind: InvoiceKind) {
  const totals = once(() => invoiceTotals(importId, kind));
  return {
    /** What an invoice comes to, under its row id; one without lines is missing. */
    totals,
    /** Whether taxed lines are there and all of them are silent about their VAT. */
    lackVat: once(() => lackVat(importId, kind)),
    /** The same of some of them, or of those of their lines that a condition over `line` names. */
    totalsOf: (ids: readonly number[], lines?: string) => totalsOfInvoices(importId, kind, ids, lines),
    /** The same under the partner's code, "" for invoices without one. */
    totalsByPartner: once(async () => partnerTotals(importId, kind, await totals())),
    /** What they come to by account and tax code: see `InvoiceQuery`. */
    slices: <T>(query: InvoiceQuery) => invoiceSlices<T>(importId, kind, query),
    columnSlices: <T>(names: readonly (keyof T & string)[], query: InvoiceQuery) =>
      invoiceColumns<T>(importId, kind, names, query),
  };
}

/** A figure that could not be read is asked for again. */
function once<T>(read: () => Promise<T>): () => Promise<T> {
  let figure: Promise<T> | undefined;
  return () =>
    (figure ??= read().catch((error: unknown) => {
      figure = undefined;
      throw error;
    }));
}

async function turnovers(table: TurnoverTable, importId: number): Promise<Map<string, Turnover>> {
  await ensureJournalTotals(importId);
  return storedTurnovers(table, importId);
}

/** Below zero what is taken back. */
export interface InvoiceTotal {
  base: number;
  vat: number;
  /** What the partner is to pay, without the VAT that the buyer owes in the supplier's place. */
  owed: number;
  /** The base without what stands on accounts of class 4: advances. */
  supplied: number;
}

const invoiceTotal = `line.invoice_id AS invoice, SUM(line.base) AS base, SUM(line.vat) AS vat,
  SUM(line.owed) AS owed, SUM(CASE WHEN line.account_id LIKE '4%' THEN 0 ELSE line.base END) AS supplied`;

async function invoiceTotals(importId: number, kind: InvoiceKind): Promise<Map<number, InvoiceTotal>> {
  const totals = new Map<number, InvoiceTotal>();
  for await (const { invoice, base, vat, owed, supplied } of invoiceColumns<
    InvoiceTotal & { invoice: number }
  >(importId, kind, ['invoice', 'base', 'vat', 'owed', 'supplied'], {
    select: invoiceTotal,
    groupBy: 'line.invoice_id',
  })) {
    for (const [place, id] of invoice.entries()) {
      totals.set(id, {
        base: base[place] ?? 0,
        vat: vat[place] ?? 0,
        owed: owed[place] ?? 0,
        supplied: supplied[place] ?? 0,
      });
    }
  }
  return totals;
}

async function lackVat(importId: number, kind: InvoiceKind): Promise<boolean> {
  await ensureDocumentSums(importId);
  const taxed = [...taxCodes.keys()].filter(isTaxedHere);
  const anyWhere = (condition: string) =>
    getDatabase().get(
      `SELECT invoice_id FROM ${invoiceTables[kind].sums}
       WHERE import_id = ? AND tax_code IN (${placeholders(taxed)}) AND ${condition} LIMIT 1`,
      [importId, ...taxed],
    );
  return (await anyWhere('vat <> 0')) === null && (await anyWhere('base <> 0')) !== null;
}

async function totalsOfInvoices(
  importId: number,
  kind: InvoiceKind,
  ids: readonly number[],
  lines = '1 = 1',
) {
  await ensureDocumentSums(importId);
  const totals = new Map<number, InvoiceTotal>();
  for await (const some of slicesInTurns(ids)) {
    const rows = await getDatabase().all<InvoiceTotal & { invoice: number }>(
      `SELECT ${invoiceTotal} FROM ${invoiceTables[kind].sums} line
       WHERE line.import_id = ? AND line.invoice_id IN (${placeholders(some)}) AND (${lines})
       GROUP BY line.invoice_id`,
      [importId, ...some],
    );
    for (const { invoice, ...total } of rows) totals.set(invoice, total);
  }
  return totals;
}

async function partnerTotals(
  importId: number,
  kind: InvoiceKind,
  totals: Map<number, InvoiceTotal>,
): Promise<Map<string, InvoiceTotal>> {
  const partners = new Map<string, InvoiceTotal>();
  const { invoices, partner } = invoiceTables[kind];
  for await (const rows of slices<{ id: number; code: string }>(importId, {
    select: `id, COALESCE(${partner}, '') AS code`,
    from: invoices,
  })) {
    for (const { id, code } of rows) {
      addTotal(partners, code, totals.get(id) ?? { base: 0, vat: 0, owed: 0, supplied: 0 });
    }
  }
  return partners;
}

function addTotal<Key>(totals: Map<Key, InvoiceTotal>, key: Key, total: InvoiceTotal): void {
  const known = totals.get(key);
  if (!known) {
    totals.set(key, { ...total });
    return;
  }
  known.base += total.base;
  known.vat += total.vat;
  known.owed += total.owed;
  known.supplied += total.supplied;
}

export interface PaymentTotal {
  /** "" where the payment names none. */
  supplier: string;
  customer: string;
  account: string;
  /** Above zero what came in, below what went out. */
  amount: number;
}

async function paymentTotals(importId: number): Promise<PaymentTotal[]> {
  const totals: PaymentTotal[] = [];
  for await (const rows of paymentSlices<PaymentTotal>(importId, {
    select: 'supplier_id AS supplier, customer_id AS customer, account_id AS account, SUM(amount) AS amount',
    where: 'counts = 1',
    groupBy: 'supplier_id, customer_id, account_id',
  })) {
    for (const row of rows) totals.push(row);
  }
  return totals;
}
