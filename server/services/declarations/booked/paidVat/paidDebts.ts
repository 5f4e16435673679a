import type { Months } from '../../../../../contract/declaredMonths.ts';
import { getDatabase } from '../../../../config/database.ts';
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { groupedBy, placeholders } from '../../../../utils/lists.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import {
  ofMonths,
  prefixCondition,
  startsWithAny,
  type Books,
  type InvoiceKind,
} from '../../../books/index.ts';
import { accountsOf, debtsGivenUp } from './dueVat.ts';
import type { PartnerInvoice } from './partnerInvoices.ts';

/** What some partners paid, or were paid, in some months, and for which invoices. */
export interface PaidDebts {
  /** The part that was paid of what a group of entries posts for a partner. */
  partOf: (entry: number, partner: string) => number;
  /** The same of invoices that earlier files have. */
  older: { invoice: PartnerInvoice; part: number }[];
  /** What was paid for invoices that no file has, by partner. */
  unknown: ReadonlyMap<string, number>;
  /** What was paid, by partner and day and by partner and month; under "" what all paid. */
  payments: ReadonlyMap<string, number>;
}

interface Wanted {
  partners: ReadonlySet<string>;
  /** What their invoices come to, by the group of entries that posts them and partner. */
  invoiced: ReadonlyMap<string, number>;
  months: Months | null;
  /** Finds the invoices that come to what a partner owed, or was owed, when this file began: the oldest first. */
  earlierInvoices?: (owed: ReadonlyMap<string, number>) => Promise<ReadonlyMap<string, PartnerInvoice[]>>;
}

export async function paidDebts(
  books: Books,
  kind: InvoiceKind,
  { partners, invoiced, months, earlierInvoices }: Wanted,
): Promise<PaidDebts> {
  const { groupOf, postsInvoice } = await books.postedInvoices();
  const before = await owedBefore(books, kind);
  const withLoss = await entriesGivingUp(books, kind);
  const parts = new Map<string, number>();
  const older: PaidDebts['older'] = [];
  const unknown = new Map<string, number>();
  const paidIn = new Map<string, number>();
  for await (const some of slicesInTurns(partners)) {
    // One partner may have all lines of the file.
    const all = await linesOf(books, kind, some, months);
    await turnOfEventLoop();
    const givenUp = await linesGivenUp(all, kind, withLoss);
    await turnOfEventLoop();
    const ofPartner = groupedBy(all, ({ partner }) => partner);
    const owing = new Map(
      Array.from(ofPartner, ([partner, lines]) => {
        // A file may not tell what it begins with: more was paid than it has invoices for.
        return [partner, Math.max(before.get(partner) ?? 0, -sumOf(lines, 'owed'))];
      }),
    );
    const earlier = await earlierInvoices?.(owing);
    for (const [partner, lines] of ofPartner) {
      const others = lines.filter(({ entry }) => !postsInvoice(entry));
      const payments = uncancelled(others.filter((line) => !givenUp.has(line)));
      const lost = uncancelled(others.filter((line) => givenUp.has(line)));
      const debts = openDebts(earlier?.get(partner) ?? [], owing.get(partner) ?? 0);
      const posted = lines.filter(({ entry }) => postsInvoice(entry));
      for (const [entry, those] of groupedBy(posted, (line) => groupOf(line.entry))) {
        const [own, paid] = withoutPayments(those, invoiced.get(`${entry} ${partner}`));
        debts.push(debtOf(entry, own));
        for (const line of paid) (givenUp.has(line) ? lost : payments).push(line);
      }
      const strange = settle(debts, payments, lost, owing.get(partner) ?? 0);
      if (strange > 0) unknown.set(partner, strange);
      for (const { day, owed, isWithin } of payments) {
        if (!isWithin) continue;
        const times = [day, day.slice(0, 7)];
        for (const key of times.flatMap((time) => [`${partner} ${time}`, ` ${time}`])) {
          paidIn.set(key, (paidIn.get(key) ?? 0) - owed);
        }
      }
      for (const { entry, invoice, whole, paid } of debts) {
        const part = whole === 0 ? 1 : paid / whole;
        if (!invoice) parts.set(`${entry} ${partner}`, part);
        else if (part !== 0) older.push({ invoice, part });
      }
    }
  }
  // What is paid in cash may stand on none of these accounts.
  return {
    partOf: (entry, partner) => parts.get(`${entry} ${partner}`) ?? 1,
    older,
    unknown,
    payments: paidIn,
  };
}

interface Line {
  entry: number;
  partner: string;
  day: string;
  document: string;
  /** Above zero what is owed anew, below what is paid. */
  owed: number;
  /** 0 before the months, 1 in them. */
  isWithin: number;
}

/** What partners were invoiced and paid until the months end. */
async function linesOf(
  books: Books,
  kind: InvoiceKind,
  partners: string[],
  months: Months | null,
): Promise<Line[]> {
  const { partner: accounts, column } = accountsOf[kind];
  const within = months && ofMonths('entry', months);
  const until = months && ofMonths('entry', { ...months, first: 0 });
  return await getDatabase().all<Line>(
    `SELECT line.tranzactie_id AS entry, line.${column} AS partner, COALESCE(entry.transaction_date, '') AS day,
       COALESCE(line.source_document_id, '') AS document,
       (line.debit_amount - line.credit_amount) * ${kind === 'sales' ? 1 : -1} AS owed,
       ${within ? `CASE WHEN ${within.where} THEN 1 ELSE 0 END` : '1'} AS isWithin
     FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.import_id = ? AND line.${column} IN (${placeholders(partners)})
       AND ${prefixCondition('line.account_id', accounts)} ${until ? `AND ${until.where}` : ''}
     ORDER BY entry.transaction_date, line.id`,
    [...(within?.parameters ?? []), books.importId, ...partners, ...(until?.parameters ?? [])],
  );
}

/** Entries that have a loss, or a gain, as a debt leaves that is given up. */
async function entriesGivingUp(books: Books, kind: InvoiceKind): Promise<ReadonlySet<number>> {
  const entries = new Set<number>();
  for await (const lines of books.slices<Pick<Line, 'entry'>>({
    select: 'line.tranzactie_id AS entry',
    from: 'transaction_lines',
    where: prefixCondition('line.account_id', accountsOf[kind].givenUp),
  })) {
    for (const { entry } of lines) entries.add(entry);
  }
  return entries;
}

async function linesGivenUp(
  lines: Line[],
  kind: InvoiceKind,
  withLoss: ReadonlySet<number>,
): Promise<ReadonlySet<Line>> {
  const found = new Set<Line>();
  const sign = kind === 'sales' ? 1 : -1;
  const doubtful = groupedBy(
    lines.filter(({ entry }) => withLoss.has(entry)),
    ({ entry }) => entry,
  );
  for await (const ids of slicesInTurns(doubtful.keys())) {
    const rows = await getDatabase().all<{ entry: number; account: string; net: number }>(
      `SELECT tranzactie_id AS entry, account_id AS account, debit_amount - credit_amount AS net
       FROM transaction_lines WHERE tranzactie_id IN (${placeholders(ids)})`,
      ids,
    );
    for (const [entry, all] of groupedBy(rows, (row) => row.entry)) {
      const isGivenUp = debtsGivenUp(kind, all);
      for (const own of groupedBy(doubtful.get(entry) ?? [], ({ partner }) => partner).values()) {
        const whole = sign * sumOf(own, 'owed');
        for (const line of own) if (isGivenUp(sign * line.owed, whole)) found.add(line);
      }
    }
  }
  return found;
}

/** Money may come back, and some programs reverse an entry in red, and write it again. */
function uncancelled(lines: Line[]): Line[] {
  const amountOf = ({ isWithin, owed }: Line) => `${isWithin} ${Math.abs(owed)}`;
  // Of payments alike, first that which stands for the same document.
  return leftOver(
    leftOver(lines, (line) => `${amountOf(line)} ${line.document}`),
    amountOf,
  );
}

/** Of lines alike, each that pays is even with one that owes as much. */
function leftOver(lines: Line[], keyOf: (line: Line) => string): Line[] {
  return [...groupedBy(lines, keyOf).values()].flatMap((alike) => {
    const net = alike.reduce((sum, { owed }) => sum + Math.sign(owed), 0);
    return alike.filter(({ owed }) => owed * net > 0).slice(0, Math.abs(net));
  });
}

/** A day's notes may be one entry: then payments stand among the invoices, which come to less without them. */
function withoutPayments(posted: Line[], invoiced = 0): [own: Line[], paid: Line[]] {
  const own = posted.filter(({ owed }) => owed * invoiced > 0);
  const differs = (some: Line[]) => Math.abs(sumOf(some, 'owed') - invoiced) > 0.05;
  if (invoiced === 0 || !differs(posted) || differs(own)) return [posted, []];
  return [own, posted.filter(({ owed }) => owed * invoiced <= 0)];
}

/** An invoice, or several that the same entries post. */
interface Debt {
  /** The group of these entries; an invoice of an earlier file has none. */
  entry?: number;
  invoice?: PartnerInvoice;
  day: string;
  documents: readonly string[];
  isWithin: number;
  whole: number;
  left: number;
  /** In the months. */
  paid: number;
}

function debtOf(entry: number, posted: Line[]): Debt {
  const whole = round2(sumOf(posted, 'owed'));
  const { day = '', isWithin = 1 } = posted[0] ?? {};
  const documents = posted.flatMap(({ document }) => document || []);
  return { entry, day, documents, isWithin, whole, left: whole, paid: 0 };
}

/** The one that comes to what was owed when the file began, or else the latest ones. */
function openDebts(invoices: PartnerInvoice[], owed: number): Debt[] {
  const exact = invoices.findLast((invoice) => Math.abs(invoice.owed - owed) < 0.005);
  const open: Debt[] = [];
  for (const invoice of exact ? [exact] : invoices.toReversed()) {
    const whole = round2(invoice.owed);
    const left = round2(Math.min(whole, owed));
    if (owed < 0.01) break;
    if (left === 0) continue;
    owed -= left;
    open.push({ invoice, day: '', documents: [invoice.number], isWithin: 0, whole, left, paid: 0 });
  }
  return open.reverse();
}

/**
 * Money settles the invoice that it names, or one of that amount; else the oldest ones. So does what is lost, but nobody has
 * paid that. Tells how much money was for what no file has.
 */
function settle(debts: Debt[], payments: Line[], lost: Line[], before: number): number {
  const known = sumOf(debts.filter(isOlder), 'left');
  let [unknown, paidUnknown] = [Math.max(0, before - known), 0];
  let money = Math.max(0, known - before);
  const namedBy = debtsNamed(debts);
  let firstOpen = 0;
  const giveUp = (line: Line) => {
    let left = round2(-line.owed);
    const named = namedBy(line, left, unknown < 0.01);
    const oldest = named ? 0 : Math.min(unknown, left);
    [unknown, left] = [unknown - oldest, left - oldest];
    const lessen = (debt: Debt) => {
      const part = Math.max(0, Math.min(debt.left, left));
      debt.left = round2(debt.left - part);
      left -= part;
    };
    if (named) lessen(named);
    for (let debt = debts[firstOpen]; debt; debt = debts[(firstOpen += 1)]) {
      lessen(debt);
      if (debt.left > 0) break;
    }
  };
  for (const isWithin of [0, 1]) {
    const pay = (debt: Debt, amount: number) => {
      debt.left = round2(debt.left - amount);
      debt.paid += isWithin * amount;
    };
    if (isWithin) lost.forEach(giveUp);
    for (const payment of payments.filter((one) => one.isWithin === isWithin)) {
      const amount = round2(-payment.owed);
      const debt = namedBy(payment, amount, unknown < 0.01);
      const paid = Math.max(0, Math.min(amount, debt?.left ?? 0));
      if (debt) pay(debt, paid);
      money += amount - paid;
    }
    const oldest = Math.min(unknown, Math.max(0, money));
    [unknown, money, paidUnknown] = [unknown - oldest, money - oldest, paidUnknown + isWithin * oldest];
    const open = debts.filter((debt) => debt.isWithin <= isWithin);
    const credits = open.filter(({ left }) => left < 0);
    let left = Math.max(0, money - sumOf(credits, 'left'));
    for (const debt of open.filter((one) => one.left > 0)) {
      const paid = Math.min(debt.left, left);
      pay(debt, paid);
      left -= paid;
    }
    // Credit notes pay for what money leaves, or are paid back.
    let unused = Math.min(left, -sumOf(credits, 'left'));
    money = Math.max(0, left + sumOf(credits, 'left'));
    for (const credit of credits.reverse()) {
      const kept = Math.min(-credit.left, Math.max(0, unused));
      pay(credit, credit.left + kept);
      unused -= kept;
    }
  }
  return round2(paidUnknown + money);
}

const isOlder = ({ invoice }: Debt) => invoice !== undefined;

/** Finds the invoice that a payment names, or one of its day and amount; where all are known, of its amount alone. */
function debtsNamed(debts: Debt[]) {
  const byNumber = new Map(debts.flatMap((debt) => debt.documents.map((number) => [number, debt])));
  const latestFirst = debts.toReversed();
  const byDay = groupedBy(latestFirst, ({ day, left }) => `${day} ${left}`);
  const byAmount = groupedBy(latestFirst, ({ left }) => left);
  return ({ document, day }: Line, amount: number, isAllKnown: boolean): Debt | undefined => {
    const firstWhole = (alike: Debt[] = []) => {
      // What is settled in part is never whole again.
      while (alike.length > 0 && alike.at(-1)?.left !== amount) alike.pop();
      return alike.at(-1);
    };
    return (
      byNumber.get(document) ??
      firstWhole(byDay.get(`${day} ${amount}`)) ??
      (isAllKnown ? firstWhole(byAmount.get(amount)) : undefined)
    );
  };
}

/** What the file begins with, by partner. */
async function owedBefore(books: Books, kind: InvoiceKind): Promise<ReadonlyMap<string, number>> {
  const balances = await books[kind === 'sales' ? 'customers' : 'suppliers'].balances();
  const owed = new Map<string, number>();
  for (const { partner_id, account_id, sid, sic } of balances.values()) {
    if (!startsWithAny(account_id, accountsOf[kind].partner)) continue;
    owed.set(partner_id, (owed.get(partner_id) ?? 0) + (kind === 'sales' ? sid - sic : sic - sid));
  }
  return owed;
}
