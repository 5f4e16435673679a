import type { Months } from '../../../contract/declaredMonths.ts';
import { cashBook } from './cashBook.ts';
import { totalTurnover, type Account, type Turnover } from './figures.ts';
import { invoicedByPartner, signedAmount } from './invoicedByPartner.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';
import {
  ensureJournalTotals,
  journalDays,
  storedTurnovers,
  treasuryFlows,
  type TurnoverTable,
} from './journalTotals.ts';
import { partnerBalances, partnerTexts, partnerTurnovers, type PartnerKind } from './partners.ts';
import { columnSlices, slices, type SliceQuery } from './slices.ts';
import { startsWithAny } from './accountCodes.ts';
import { transactionDates, transactionKey } from './transactionDates.ts';

export { prefixCondition, startsWithAny } from './accountCodes.ts';
export * from './figures.ts';
export type { CashBook } from './cashBook.ts';
export { invoiceTables, type InvoiceKind } from './invoiceTables.ts';
export { isVatLine, ofMonths, signedAmount, type InvoicedSum } from './invoicedByPartner.ts';
export { figuresOfPeriod, figuresOfPeriods, type PeriodFigures } from './periodFigures.ts';
export * from './periods.ts';
export { isOwed, type PartnerBalances, type PartnerKind } from './partners.ts';
export type { SliceQuery } from './slices.ts';
export { transactionKey } from './transactionDates.ts';
export { TREASURY_PREFIXES, type TreasuryFlow } from './treasury.ts';

export type Books = ReturnType<typeof openBooks>;

/**
 * The figures of one stored import. Each is worked out when it is first asked for and kept as long as
 * the value: open the books once for a run, a request or a document, and never for longer.
 */
export function openBooks(importId: number) {
  return {
    importId,
    /** In file order; a file may list an account twice. */
    chartOfAccounts: once(() => chartOfAccounts(importId)),
    /** What the journal debits and credits. */
    turnover: turnover(importId, 'rulaje'),
    /** The same without the entries that close expenses and revenues into account 121 and those that settle VAT. */
    turnoverWithoutClosing: turnover(importId, 'rulaje_fara_inchidere'),
    suppliers: partners(importId, 'suppliers'),
    customers: partners(importId, 'customers'),
    purchases: invoices(importId, 'purchase'),
    sales: invoices(importId, 'sales'),
    /** The payment lines added up; the same partner and account may stand there more than once. */
    paymentSums: once(() => paymentSums(importId)),
    cash: once(() => cashBook(importId)),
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
    /** Their VAT numbers, and the countries of their addresses. */
    vatNumbers: once(() => partnerTexts(importId, kind, 'tax_registration_number')),
    countries: once(() => partnerTexts(importId, kind, 'address_country')),
    /** What they bring forward and carry over, one record per partner and account. */
    balances: once(() => partnerBalances(importId, kind)),
    /** Debit and credit per partner, then per account; lines without a partner ("" or "0") stay out. */
    turnovers: once(() => partnerTurnovers(importId, kind)),
  };
}

function invoices(importId: number, kind: InvoiceKind) {
  const totals = once(() => invoiceTotals(importId, kind));
  return {
    /** What an invoice's lines come to, as stored, under its row id; one without lines is missing. */
    totals,
    /** The same under the partner's code, "" for invoices without one. */
    totalsByPartner: once(async () => partnerTotals(importId, kind, await totals())),
    /** Base and VAT per partner, in parts that `partOf` tells by the tax code; what has none stays out. */
    byPartner: (partOf: (taxCode: string) => string | null, months?: Months | null) =>
      invoicedByPartner(importId, kind, partOf, months),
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

async function chartOfAccounts(importId: number): Promise<Account[]> {
  const accounts: Account[] = [];
  for await (const rows of slices<Account>(importId, {
    select: `account_id, account_description AS description, account_type AS type,
      opening_debit_balance AS sid, opening_credit_balance AS sic,
      closing_debit_balance AS sfd, closing_credit_balance AS sfc`,
    from: 'conturi',
  })) {
    accounts.push(...rows);
  }
  return accounts;
}

async function turnovers(table: TurnoverTable, importId: number): Promise<Map<string, Turnover>> {
  await ensureJournalTotals(importId);
  return storedTurnovers(table, importId);
}

export interface InvoiceTotal {
  amount: number;
  tax: number;
  /** Above zero what is invoiced, below what is taken back: sales lines marked "D" count against the others. */
  sold: number;
  /** The same without what stands on accounts of class 4: advances and VAT. */
  supplied: number;
}

async function invoiceTotals(importId: number, kind: InvoiceKind): Promise<Map<number, InvoiceTotal>> {
  const totals = new Map<number, InvoiceTotal>();
  const signed = signedAmount(kind, 'amount');
  for await (const sums of slices<InvoiceTotal & { invoice_id: number }>(importId, {
    select: `invoice_id, SUM(amount) AS amount, SUM(tax_amount) AS tax, SUM(${signed}) AS sold,
      SUM(CASE WHEN account_id LIKE '4%' THEN 0 ELSE ${signed} END) AS supplied`,
    from: invoiceTables[kind].lines,
    where: 'invoice_id IS NOT NULL',
    groupBy: 'invoice_id',
  })) {
    for (const { invoice_id, ...total } of sums) addTotal(totals, invoice_id, total);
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
      addTotal(partners, code, totals.get(id) ?? { amount: 0, tax: 0, supplied: 0, sold: 0 });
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
  known.amount += total.amount;
  known.tax += total.tax;
  known.supplied += total.supplied;
  known.sold += total.sold;
}

interface PaymentSum {
  supplier_id: string | null;
  account_id: string | null;
  indicator: string | null;
  amount: number;
}

async function paymentSums(importId: number): Promise<PaymentSum[]> {
  const sums: PaymentSum[] = [];
  for await (const rows of slices<PaymentSum>(importId, {
    select: 'supplier_id, account_id, debit_credit_indicator AS indicator, SUM(amount) AS amount',
    from: 'payment_lines',
    groupBy: 'supplier_id, account_id, debit_credit_indicator',
  })) {
    sums.push(...rows);
  }
  return sums;
}
