import type { Database } from '../../../config/database.ts';
import { slices } from '../../books/slices.ts';
import { invoiceTables } from '../../books/invoiceTables.ts';
import { ensureJournalTotals } from '../../books/journalTotals.ts';
import type { Results } from '../results.ts';

export { placeholders, slicesOf } from '../../../utils/lists.ts';
export { slices, type SliceQuery } from '../../books/slices.ts';
export { report, type Notice, type Rule } from '../report.ts';
export { buildBalanceEquationTable, buildContinuityTable } from '../resultTables.ts';
export { escaped, fixedNumber, optional, plain, plainNumber } from '../texts.ts';

/*
 * Figures of the import that several families need. Each is asked for once per run:
 * `const turnovers = await accountTurnovers(db, importId, results)`.
 */

/** The chart of accounts in file order. */
export const chartOfAccounts = oncePerRun(async (db, importId) => {
  const accounts: Account[] = [];
  for await (const rows of slices<Account>(db, importId, {
    select: `account_id, account_description AS description, account_type AS type,
      opening_debit_balance AS sid, opening_credit_balance AS sic,
      closing_debit_balance AS sfd, closing_credit_balance AS sfc`,
    from: 'conturi',
  })) {
    accounts.push(...rows);
  }
  return accounts;
});

/** Journal debit and credit of every account that has lines; see `noTurnover` for the others. */
export const accountTurnovers = oncePerRun(async (db, importId) => {
  await ensureJournalTotals(db, importId);
  const sums = await db.all<Turnover & { account_id: string }>(
    'SELECT account_id, rulaj_debit AS debit, rulaj_credit AS credit FROM rulaje WHERE import_id = ?',
    [importId],
  );
  return new Map<string, Turnover>(sums.map((sum) => [sum.account_id, sum]));
});

/** Journal debit and credit per supplier, then per account; lines without a supplier ("" or "0") stay out. */
export const supplierTurnovers = oncePerRun((db, importId) => partnerTurnovers(db, importId, 'supplier_id'));

/** The same per customer. */
export const customerTurnovers = oncePerRun((db, importId) => partnerTurnovers(db, importId, 'customer_id'));

/**
 * The name of every supplier that has one. A supplier stands in its table once per partner account:
 * the first row with a name counts, and lines or invoices are never joined to the table itself.
 */
export const supplierNames = oncePerRun((db, importId) =>
  partnerNames(db, importId, 'suppliers', 'supplier_id'),
);

export const customerNames = oncePerRun((db, importId) =>
  partnerNames(db, importId, 'customers', 'customer_id'),
);

/** What suppliers bring forward and carry over, one record per partner and account. */
export const supplierBalances = oncePerRun((db, importId) =>
  partnerBalances(db, importId, 'suppliers', 'supplier_id'),
);

export const customerBalances = oncePerRun((db, importId) =>
  partnerBalances(db, importId, 'customers', 'customer_id'),
);

/** The earliest date under a transaction id, for lines that are dated by their id alone. */
export const earliestDates = oncePerRun((db, importId) =>
  transactionDates(db, importId, ({ transaction_id }) => transaction_id),
);

/** The date of every transaction under its `transactionKey`: ids recur across journals. */
export const datesByTransaction = oncePerRun((db, importId) =>
  transactionDates(db, importId, ({ journal_id, transaction_id }) =>
    transactionKey(journal_id, transaction_id),
  ),
);

export function transactionKey(journalId: string | null, transactionId: string): string {
  // No XML text can hold the separator.
  return `${journalId ?? ''}\0${transactionId}`;
}

export interface Account {
  account_id: string;
  description: string | null;
  type: string | null;
  /** The opening (sold inițial) and closing (sold final) balances, debit and credit. */
  sid: number;
  sic: number;
  sfd: number;
  sfc: number;
}

export type Balances = Pick<Account, 'sid' | 'sic' | 'sfd' | 'sfc'>;

export interface PartnerBalances extends Balances {
  partner_id: string;
  /** "" where the file names none. */
  account_id: string;
}

export function hasBalance({ sid, sic, sfd, sfc }: Account): boolean {
  return sid !== 0 || sic !== 0 || sfd !== 0 || sfc !== 0;
}

export interface Turnover {
  debit: number;
  credit: number;
}

export const noTurnover: Turnover = { debit: 0, credit: 0 };

/** The sum over the accounts that count, all if none is excluded. */
export function totalTurnover(
  turnovers: Map<string, Turnover>,
  counts: (accountId: string) => boolean = () => true,
): Turnover {
  const total = { ...noTurnover };
  for (const [accountId, { debit, credit }] of turnovers) {
    if (!counts(accountId)) continue;
    total.debit += debit;
    total.credit += credit;
  }
  return total;
}

/** The balances of all accounts but the off-balance-sheet ones. */
export function totalBalances(accounts: Account[]): Balances {
  const total = { sid: 0, sic: 0, sfd: 0, sfc: 0 };
  for (const account of accounts) if (isOnBalance(account.account_id)) addBalances(total, account);
  return total;
}

export function addBalances(sum: Balances, { sid, sic, sfd, sfc }: Balances): void {
  sum.sid += sid;
  sum.sic += sic;
  sum.sfd += sfd;
  sum.sfc += sfc;
}

/**
 * Whether a difference is more than rounding. Doubles carry some noise: compared bare, one ban is above a
 * limit of one ban for some amounts and not for others.
 */
export function exceeds(difference: number, limit: number): boolean {
  return Math.abs(difference) > limit + noise;
}

/** `exceeds` as a condition of a statement. */
export function exceedsCondition(difference: string, limit: number): string {
  return `ABS(${difference}) > ${limit + noise}`;
}

const noise = 0.001;

/**
 * A note at the very end of details, by which the page offers a closer look. It holds codes as they are
 * stored; the page cannot read one with a ">".
 */
export function pageMarker(kind: 'COMPARE' | 'PAYDETAIL', ...codes: string[]): string {
  const value = codes.join(':');
  return value.includes('>') ? '' : `\n<!--${kind}:${value}-->`;
}

/** Classes 8 and 9 hold off-balance-sheet items: the equations of the books leave them out. */
export function isOnBalance(accountId: string): boolean {
  return !accountId.startsWith('8') && !accountId.startsWith('9');
}

export function startsWithAny(text: string | null, prefixes: readonly string[]): boolean {
  return text !== null && prefixes.some((prefix) => text.startsWith(prefix));
}

/** `startsWithAny` as a condition of a statement: ranges, which can use an index. For codes written in the source. */
export function prefixCondition(column: string, prefixes: readonly string[]): string {
  const ranges = prefixes.map((prefix) => {
    const next = prefix.slice(0, -1) + String.fromCharCode(prefix.charCodeAt(prefix.length - 1) + 1);
    return `${column} >= '${prefix}' AND ${column} < '${next}'`;
  });
  return `(${ranges.join(' OR ')})`;
}

/**
 * The two kinds of invoices, for rules that hold for both. `ofLine` ties the lines of a slice to their
 * own invoice: by its row id, for numbers recur from partner to partner.
 */
export const invoiceKinds = {
  purchase: {
    ...invoiceTables.purchase,
    partnerNames: supplierNames,
    words: { invoice: 'cumpărare', partner: 'furnizor' },
    ofLine: 'JOIN purchase_invoices AS invoice ON invoice.id = line.invoice_id',
  },
  sales: {
    ...invoiceTables.sales,
    partnerNames: customerNames,
    words: { invoice: 'vânzare', partner: 'client' },
    ofLine: 'JOIN sales_invoices AS invoice ON invoice.id = line.invoice_id',
  },
} as const;

/** Lets the first of those records pass that are equal in the fields; without fields, every one. */
export function firstOf<T>(fields?: (keyof T)[]): (record: T) => boolean {
  if (!fields) return () => true;
  const seen = new Set<string>();
  return (record) => {
    const key = JSON.stringify(fields.map((field) => record[field]));
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  };
}

/** Makes a figure on first use and keeps it with the results of the run, for as long as they live. */
export function oncePerRun<T>(make: (db: Database, importId: number, results: Results) => Promise<T>) {
  const made = new WeakMap<Results, Promise<T>>();
  return (db: Database, importId: number, results: Results): Promise<T> => {
    let figure = made.get(results);
    if (!figure) made.set(results, (figure = make(db, importId, results)));
    return figure;
  };
}

function addTurnover(turnovers: Map<string, Turnover>, key: string, { debit, credit }: Turnover): void {
  const sum = turnovers.get(key);
  if (!sum) {
    turnovers.set(key, { debit, credit });
    return;
  }
  sum.debit += debit;
  sum.credit += credit;
}

async function partnerTurnovers(db: Database, importId: number, partner: 'supplier_id' | 'customer_id') {
  const partners = new Map<string, Map<string, Turnover>>();
  for await (const sums of slices<Turnover & { partner_id: string; account_id: string }>(db, importId, {
    select: `${partner} AS partner_id, account_id, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit`,
    from: 'transaction_lines',
    where: `${partner} <> '' AND ${partner} <> '0'`,
    groupBy: `${partner}, account_id`,
  })) {
    for (const sum of sums) {
      let accounts = partners.get(sum.partner_id);
      if (!accounts) partners.set(sum.partner_id, (accounts = new Map()));
      addTurnover(accounts, sum.account_id, sum);
    }
  }
  return partners;
}

async function partnerNames(db: Database, importId: number, table: string, partner: string) {
  const names = new Map<string, string>();
  for await (const rows of slices<{ partner_id: string; name: string }>(db, importId, {
    select: `${partner} AS partner_id, name`,
    from: table,
    where: "name <> ''",
  })) {
    for (const { partner_id, name } of rows) if (!names.has(partner_id)) names.set(partner_id, name);
  }
  return names;
}

async function partnerBalances(db: Database, importId: number, table: string, partner: string) {
  const partners = new Map<string, PartnerBalances>();
  for await (const rows of slices<PartnerBalances>(db, importId, {
    select: `${partner} AS partner_id, COALESCE(account_id, '') AS account_id,
      opening_debit_balance AS sid, opening_credit_balance AS sic,
      closing_debit_balance AS sfd, closing_credit_balance AS sfc`,
    from: table,
  })) {
    for (const row of rows) {
      const key = `${row.partner_id}\0${row.account_id}`;
      const known = partners.get(key);
      if (known) addBalances(known, row);
      else partners.set(key, row);
    }
  }
  return partners;
}

interface DatedTransaction {
  journal_id: string | null;
  transaction_id: string;
  date: string;
}

async function transactionDates(
  db: Database,
  importId: number,
  keyOf: (transaction: DatedTransaction) => string,
): Promise<Map<string, string>> {
  const dates = new Map<string, string>();
  // A million transactions share some ninety dates: one text for each.
  const texts = new Map<string, string>();
  for await (const transactions of slices<DatedTransaction>(db, importId, {
    select: 'journal_id, transaction_id, transaction_date AS date',
    from: 'tranzactii',
    where: "transaction_date <> ''",
  })) {
    for (const transaction of transactions) {
      const date = texts.get(transaction.date) ?? transaction.date;
      texts.set(date, date);
      const key = keyOf(transaction);
      const known = dates.get(key);
      if (known === undefined || date < known) dates.set(key, date);
    }
  }
  return dates;
}
