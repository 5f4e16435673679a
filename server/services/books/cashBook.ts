import { getDatabase } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { prefixCondition, startsWithAny } from './accountCodes.ts';
import type { PartnerIdentity } from './partnerIdentity.ts';

/** What the cash desks took in and paid out. */
export interface CashBook {
  /** By account in lei, then by day. */
  days: Map<string, Map<string, CashDay>>;
  /** With other companies, by day and partner, in whatever currency. */
  partners: CashWithPartner[];
}

export interface CashDay {
  debit: number;
  credit: number;
  /** What went to the bank, directly or by way of accounts 581 and 5125. */
  deposited: number;
}

export interface CashWithPartner {
  kind: 'supplier' | 'customer';
  day: string;
  partner: string;
  /** Those of the partner that were settled. */
  accounts: string[];
  /** Paid to a supplier, got from a customer. */
  amount: number;
  /** How much of it staff paid who had been given an advance, perhaps by card. */
  byStaff: number;
}

interface Line {
  entry: number;
  day: string | null;
  account: string;
  supplier: string | null;
  customer: string | null;
  debit: number;
  credit: number;
}

const cash = ['5311'];
const foreignCash = ['5314'];
const advances = ['542'];
/** Advances that a partner gets or gives are settled in money as invoices are. */
const partnerAccounts = { supplier: '40', customer: '41' };
const bank = ['512', '581'];

/** Cash and its counterpart belong together by the entry's own row. */
export async function cashBook(
  importId: number,
  identityOf: Record<CashWithPartner['kind'], (partner: string) => PartnerIdentity>,
): Promise<CashBook> {
  const days: CashBook['days'] = new Map();
  const partners = new Map<string, CashWithPartner>();
  for await (const lines of entriesWithCash(importId)) {
    const day = (lines[0]?.day ?? '').slice(0, 10);
    addCash(days, day, lines);
    for (const { kind, partner, accounts, fromDesk, byStaff } of settledIn(lines)) {
      const amount = fromDesk + byStaff;
      if (amount === 0 || !identityOf[kind](partner).isRomanianCompany) continue;
      const key = [kind, day, partner].join('\0');
      const known = partners.get(key) ?? { kind, day, partner, accounts: [], amount: 0, byStaff: 0 };
      partners.set(key, {
        ...known,
        accounts: [...new Set([...known.accounts, ...accounts])],
        amount: known.amount + amount,
        byStaff: known.byStaff + byStaff,
      });
    }
  }
  return { days, partners: [...partners.values()].filter(({ amount }) => amount > 0) };
}

/** The smaller of two amounts with the same sign; 0 where they differ in it. */
function nearerToZero(one: number, other: number): number {
  return one * other <= 0 ? 0 : Math.sign(one) * Math.min(Math.abs(one), Math.abs(other));
}

function addCash(days: CashBook['days'], day: string, lines: Line[]): void {
  const isDeposit = lines.some(({ account, debit }) => startsWithAny(account, bank) && debit > 0);
  for (const { account, debit, credit } of lines) {
    if (!startsWithAny(account, cash)) continue;
    let ofAccount = days.get(account);
    if (!ofAccount) days.set(account, (ofAccount = new Map()));
    const sums = ofAccount.get(day) ?? { debit: 0, credit: 0, deposited: 0 };
    ofAccount.set(day, sums);
    sums.debit += debit;
    sums.credit += credit;
    if (isDeposit && credit > 0) sums.deposited += credit;
  }
}

interface Settled extends Pick<CashWithPartner, 'kind' | 'partner' | 'accounts' | 'byStaff'> {
  fromDesk: number;
  /** What is taken off the partner's accounts, as far as nobody knows yet in which way. */
  open: number[];
}

/**
 * The partners of an entry, with what was settled in cash. An entry may hold a whole day: a sum went the way of the money
 * line that has it, and of the rest nobody got more than his accounts say.
 */
function settledIn(lines: Line[]): Settled[] {
  const partners = partnersIn(lines);
  const money = { supplier: moneyOf(lines, 'credit'), customer: moneyOf(lines, 'debit') };
  const isMatched = (one: Settled, amount: number) => {
    const { desk, staff, bank } = money[one.kind];
    if (desk.take(amount)) one.fromDesk += amount;
    else if (staff.take(amount)) one.byStaff += amount;
    else return bank.take(amount);
    return true;
  };
  for (const one of partners) one.open = one.open.filter((amount) => !isMatched(one, amount));
  for (const one of partners) {
    const rest = one.open.reduce((sum, amount) => sum + amount, 0);
    one.open = rest === 0 || isMatched(one, rest) ? [] : [rest];
  }
  for (const one of partners) {
    const { desk, staff } = money[one.kind];
    for (const rest of one.open) {
      const fromDesk = nearerToZero(desk.left, rest);
      one.fromDesk += fromDesk;
      one.byStaff += nearerToZero(staff.left, rest - fromDesk);
    }
  }
  return partners;
}

function partnersIn(lines: Line[]): Settled[] {
  const found = new Map<string, Settled>();
  for (const { account, supplier, customer, debit, credit } of lines) {
    const kind = (['supplier', 'customer'] as const).find((one) => account.startsWith(partnerAccounts[one]));
    const partner = kind === 'supplier' ? supplier : customer;
    const settled = kind === 'supplier' ? debit : credit;
    if (!kind || !partner || settled === 0) continue;
    const key = `${kind}\0${partner}`;
    const known = found.get(key) ?? { kind, partner, accounts: [], fromDesk: 0, byStaff: 0, open: [] };
    known.accounts.push(account);
    known.open.push(settled);
    found.set(key, known);
  }
  return [...found.values()];
}

/** What went out in an entry, or came in, by the way that it took. What is taken back in red counts with its sign. */
function moneyOf(lines: Line[], side: 'debit' | 'credit') {
  const ways = { desk: new Purse(), staff: new Purse(), bank: new Purse() };
  for (const line of lines) {
    if (startsWithAny(line.account, [...cash, ...foreignCash])) ways.desk.add(line[side]);
    else if (startsWithAny(line.account, bank)) ways.bank.add(line[side]);
    // What staff get is an advance, or the rest of one that they bring back.
    else if (side === 'credit' && startsWithAny(line.account, advances)) ways.staff.add(line[side]);
  }
  return ways;
}

/** Sums of money, of which each is taken once. */
class Purse {
  left = 0;
  private readonly sums = new Map<number, number>();

  add(amount: number): void {
    this.left += amount;
    this.sums.set(round2(amount), (this.sums.get(round2(amount)) ?? 0) + 1);
  }

  take(amount: number): boolean {
    const count = this.sums.get(round2(amount)) ?? 0;
    if (count === 0) return false;
    this.sums.set(round2(amount), count - 1);
    this.left -= amount;
    return true;
  }
}

/** The lines of each entry that moves cash, as far as they tell where it came from or went to. */
async function* entriesWithCash(importId: number): AsyncGenerator<Line[]> {
  const db = getDatabase();
  const money = [...cash, ...foreignCash, ...advances];
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number }>(
    `SELECT DISTINCT tranzactie_id + 0 AS id FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', money)} AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  for (const part of slicesOf(entries, 500)) {
    const lines = await db.all<Line>(
      `SELECT line.tranzactie_id AS entry, entry.transaction_date AS day, line.account_id AS account,
         line.supplier_id AS supplier, line.customer_id AS customer,
         line.debit_amount AS debit, line.credit_amount AS credit
       FROM transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id
       WHERE line.tranzactie_id IN (${placeholders(part)})
         AND ${prefixCondition('line.account_id', [...money, ...bank, ...Object.values(partnerAccounts)])}`,
      part.map(({ id }) => id),
    );
    yield* groupedBy(lines, ({ entry }) => entry).values();
    await turnOfEventLoop();
  }
}
