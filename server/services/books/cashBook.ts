import { getDatabase } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { prefixCondition, startsWithAny } from './accountCodes.ts';
import type { PartnerIdentity } from './partnerIdentity.ts';

/** What the cash desk took in and paid out. */
export interface CashBook {
  /** By account, then by day. */
  days: Map<string, Map<string, CashDay>>;
  /** With other companies, by day, partner and the partner's account. */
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
  account: string;
  /** Paid to a supplier, got from a customer. */
  amount: number;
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
    const [paid, got] = addCash(days, day, lines);
    const settled = settledIn(lines);
    const booked = { supplier: new Map<string, number>(), customer: new Map<string, number>() };
    for (const { kind, partner, booked: amount } of settled) {
      booked[kind].set(partner, (booked[kind].get(partner) ?? 0) + amount);
    }
    for (const { kind, partner, account } of settled) {
      if (!identityOf[kind](partner).isRomanianCompany) continue;
      // An entry may hold a whole day: nobody got more than his accounts say.
      const amount = nearerToZero(kind === 'supplier' ? paid : got, booked[kind].get(partner) ?? 0);
      if (amount === 0) continue;
      const key = [kind, day, partner, account].join('\0');
      const known = partners.get(key);
      if (known) known.amount += amount;
      else partners.set(key, { kind, day, partner, account, amount });
    }
  }
  return { days, partners: [...partners.values()].filter(({ amount }) => amount > 0) };
}

/** The smaller of two amounts with the same sign; 0 where they differ in it. */
function nearerToZero(one: number, other: number): number {
  return one * other <= 0 ? 0 : Math.sign(one) * Math.min(Math.abs(one), Math.abs(other));
}

/** Answers with what the entry pays out in cash, and what it takes in. */
function addCash(days: CashBook['days'], day: string, lines: Line[]): [paid: number, got: number] {
  const isDeposit = lines.some(({ account, debit }) => startsWithAny(account, bank) && debit > 0);
  let [paid, got] = [0, 0];
  for (const { account, debit, credit } of lines) {
    if (!startsWithAny(account, cash)) continue;
    let ofAccount = days.get(account);
    if (!ofAccount) days.set(account, (ofAccount = new Map()));
    const sums = ofAccount.get(day) ?? { debit: 0, credit: 0, deposited: 0 };
    ofAccount.set(day, sums);
    sums.debit += debit;
    sums.credit += credit;
    if (isDeposit && credit > 0) sums.deposited += credit;
    // What is taken back in red counts with its sign.
    paid += credit;
    got += debit;
  }
  return [paid, got];
}

interface Settled extends Pick<CashWithPartner, 'kind' | 'partner' | 'account'> {
  /** What is taken off the partner's account. */
  booked: number;
}

/** The partners of an entry, each once for every account of his. */
function settledIn(lines: Line[]): Settled[] {
  const found = new Map<string, Settled>();
  for (const { account, supplier, customer, debit, credit } of lines) {
    const kind = account.startsWith('401') ? 'supplier' : account.startsWith('411') ? 'customer' : null;
    const partner = kind === 'supplier' ? supplier : customer;
    if (!kind || !partner) continue;
    const key = `${account}\0${partner}`;
    const known = found.get(key) ?? { kind, partner, account, booked: 0 };
    known.booked += kind === 'supplier' ? debit : credit;
    found.set(key, known);
  }
  return [...found.values()];
}

/** The lines of each entry that moves cash, as far as they tell where it came from or went to. */
async function* entriesWithCash(importId: number): AsyncGenerator<Line[]> {
  const db = getDatabase();
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number }>(
    `SELECT DISTINCT tranzactie_id + 0 AS id FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', cash)} AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  for (const part of slicesOf(entries, 500)) {
    const lines = await db.all<Line>(
      `SELECT line.tranzactie_id AS entry, entry.transaction_date AS day, line.account_id AS account,
         line.supplier_id AS supplier, line.customer_id AS customer,
         line.debit_amount AS debit, line.credit_amount AS credit
       FROM transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id
       WHERE line.tranzactie_id IN (${placeholders(part)})
         AND ${prefixCondition('line.account_id', [...cash, ...bank, '401', '411'])}`,
      part.map(({ id }) => id),
    );
    yield* groupedBy(lines, ({ entry }) => entry).values();
    await turnOfEventLoop();
  }
}
