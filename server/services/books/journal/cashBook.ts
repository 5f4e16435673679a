import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy, placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { prefixCondition, startsWithAny } from '../accountCodes.ts';
import type { PartnerIdentity } from '../partnerIdentity.ts';
import {
  advances,
  counterparts,
  depositedIn,
  desks,
  partsOf,
  settledInCash,
  type Posted,
} from './cashInEntry.ts';

/** What the cash desks took in and paid out. */
export interface CashBook {
  /** By account, then by day, in lei. */
  days: Map<string, Map<string, CashDay>>;
  /** With other companies, by day and partner, in whatever currency. */
  partners: CashWithPartner[];
}

export interface CashDay {
  debit: number;
  credit: number;
  /** What went to the bank, directly or by way of accounts 581 and 5125. */
  deposited: number;
  /** How much of it went to 5125, as what was paid by card at the till does. */
  toCards: number;
}

export interface CashWithPartner {
  kind: 'supplier' | 'customer';
  day: string;
  partner: string;
  /** Those of the partner that were settled. */
  accounts: Set<string>;
  /** Paid to a supplier, got from a customer. */
  amount: number;
  /** How much of it staff paid who had been given an advance, perhaps by card. */
  byStaff: number;
  /** How much of it may as well have gone through the bank, or been set off: the entry reads both ways. */
  unsure: number;
  /** How much of it may have been paid by card: `paidAtTill` knows. */
  mayBeCard: number;
  /** How much of it the file's payments call no cash, although it stayed in the desk: `paidAtTill` knows that, too. */
  stayed: number;
  /** What they call it. */
  methods: string[];
  /** The same by entry. */
  entries: { id: string; amount: number; unsure: number }[];
}

interface Line extends Omit<Posted, 'side' | 'amount'> {
  entry: number;
  id: string;
  day: string | null;
  debit: number;
  credit: number;
}

/** Cash and its counterpart belong together by the entry's own row. */
export async function cashBook(
  importId: number,
  identityOf: Record<CashWithPartner['kind'], (partner: string) => PartnerIdentity>,
): Promise<CashBook> {
  const days: CashBook['days'] = new Map();
  const partners = new Map<string, CashWithPartner>();
  for await (const lines of entriesWithCash(importId)) {
    const [{ id, day: time } = { id: '', day: null }] = lines;
    const day = (time ?? '').slice(0, 10);
    addTurnover(days, day, lines);
    // What a shop sells needs no closer look.
    if (!lines.some(({ account }) => startsWithAny(account, counterparts))) continue;
    // What is written in red takes back what an earlier entry said.
    const sign = lines.every(({ debit, credit }) => debit <= 0 && credit <= 0) ? -1 : 1;
    for (const part of partsOf(lines.flatMap((line) => postedBy(line, sign)))) {
      addDeposits(days, day, part, sign);
      for (const { kind, partner, accounts, fromDesk, unsure, byStaff } of settledInCash(part)) {
        const amount = sign * (fromDesk + byStaff);
        if (amount === 0 || !identityOf[kind](partner).isRomanianCompany) continue;
        const key = [kind, day, partner].join('\0');
        const known = partners.get(key) ?? withNobodyYet({ kind, day, partner });
        partners.set(key, known);
        for (const account of accounts) known.accounts.add(account);
        known.amount += amount;
        known.byStaff += sign * byStaff;
        known.unsure += sign * unsure;
        known.entries.push({ id, amount, unsure: sign * unsure });
      }
    }
  }
  return { days, partners: [...partners.values()].filter(({ amount }) => amount > 0) };
}

function withNobodyYet(one: Pick<CashWithPartner, 'kind' | 'day' | 'partner'>): CashWithPartner {
  return {
    ...one,
    accounts: new Set(),
    amount: 0,
    byStaff: 0,
    unsure: 0,
    mayBeCard: 0,
    stayed: 0,
    methods: [],
    entries: [],
  };
}

function postedBy({ debit, credit, ...line }: Line, sign: number): Posted[] {
  const { account, supplier, customer } = line;
  return (
    [
      ['debit', debit],
      ['credit', credit],
    ] as const
  ).flatMap(([side, amount]) =>
    round2(amount) === 0 ? [] : { side, account, supplier, customer, amount: sign * round2(amount) },
  );
}

function dayOf(days: CashBook['days'], account: string, day: string): CashDay {
  let ofAccount = days.get(account);
  if (!ofAccount) days.set(account, (ofAccount = new Map()));
  let sums = ofAccount.get(day);
  if (!sums) ofAccount.set(day, (sums = { debit: 0, credit: 0, deposited: 0, toCards: 0 }));
  return sums;
}

function addTurnover(days: CashBook['days'], day: string, lines: Line[]): void {
  for (const { account, debit, credit } of lines) {
    if (!startsWithAny(account, desks)) continue;
    const sums = dayOf(days, account, day);
    sums.debit += debit;
    sums.credit += credit;
  }
}

function addDeposits(days: CashBook['days'], day: string, part: Posted[], sign: number): void {
  let { deposited, toCards } = depositedIn(part);
  for (const { account, side, amount } of part) {
    if (deposited <= 0) return;
    if (side !== 'credit' || !startsWithAny(account, desks)) continue;
    const sums = dayOf(days, account, day);
    sums.deposited += sign * Math.min(amount, deposited);
    sums.toCards += sign * Math.min(amount, toCards);
    deposited -= Math.min(amount, deposited);
    toCards -= Math.min(amount, toCards);
  }
}

/** The lines of each entry that moves cash, in their order. */
async function* entriesWithCash(importId: number): AsyncGenerator<Line[]> {
  const db = getDatabase();
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number }>(
    `SELECT DISTINCT tranzactie_id + 0 AS id FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', [...desks, ...advances])} AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  for await (const some of slicesInTurns(entries)) {
    const sizes = await db.all<{ entry: number; size: number }>(
      `SELECT tranzactie_id AS entry, COUNT(*) AS size FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(some)}) GROUP BY tranzactie_id ORDER BY MIN(id)`,
      some.map(({ id }) => id),
    );
    // An entry may hold a whole month.
    let sum = 0;
    for (const part of groupedBy(sizes, ({ size }) => Math.floor((sum += size) / linesInOneGo)).values()) {
      const lines = await db.all<Line>(
        `SELECT line.tranzactie_id AS entry, entry.transaction_id AS id, entry.transaction_date AS day,
           line.account_id AS account, line.supplier_id AS supplier, line.customer_id AS customer,
           line.debit_amount AS debit, line.credit_amount AS credit
         FROM transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id
         WHERE line.tranzactie_id IN (${placeholders(part)}) ORDER BY line.id`,
        part.map(({ entry }) => entry),
      );
      await turnOfEventLoop();
      yield* groupedBy(lines, ({ entry }) => entry).values();
    }
  }
}

const linesInOneGo = 20_000;
