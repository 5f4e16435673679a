/*
 * Scores each purchase invoice of an import against a table of signs and returns those with enough
 * points, highest first. Purchases are read once, put in order of date and grouped by supplier.
 * That order carries meaning: a sequential number is looked for in the neighbour before, and the
 * closing balance is spread over the list from its end. Facts about the supplier are worked out
 * once per group, then joined with those of the single invoice. The journal is read last, and only
 * if an invoice that looks unpaid would be suspect.
 */
import { daysBetween, isDate } from '../../../contract/calendar.ts';
import type { SuspectInvoice, SuspectInvoices } from '../../../contract/analyses/suspectInvoices.ts';
import { counted } from '../../../contract/counts.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { getDatabase } from '../../config/database.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { isOwed, openBooks, type Books } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';

/**
 * Purchase invoices that look made up. One sign alone proves nothing: only several together make an invoice
 * suspect.
 */
export async function suspectInvoices(importId: number): Promise<SuspectInvoices> {
  const file = await wholeImport(importId, { needs: 'trade' });
  const books = openBooks(importId);
  const suppliers = groupedBy(await purchasesOf(books), ({ supplier }) => supplier);
  // The whole that each supplier's share is measured against, so it must be known before the first
  // invoice is scored.
  const purchased = [...suppliers.values()].reduce((sum, invoices) => sum + sumOf(invoices, 'total'), 0);
  await turnOfEventLoop();
  const isOpen = await openInvoices(file, books, suppliers);

  const suspects: { facts: Facts; score: number }[] = [];
  // Filled by the first invoice that needs it and then kept, so the journal is read at most once
  // in a run.
  let paid: Set<string> | undefined;
  let count = 0;
  for (const invoices of suppliers.values()) {
    const factsOf = factsAmong(invoices, purchased);
    for (const [place, purchase] of invoices.entries()) {
      count += 1;
      if (count % 5000 === 0) await turnOfEventLoop();
      const isUnpaid = isOpen(purchase);
      let facts = factsOf(purchase, place, isUnpaid);
      // Leaving here loses nothing: a payment found later takes away the sign of no payment and
      // can lower the count of repeats, so the score can only fall.
      if (scoreOf(facts) < leastScore) continue;
      // Asked only of those that would be suspect: the journal is long.
      if (isUnpaid && (paid ??= await paidDocuments(books)).has(purchase.number)) {
        // Worked out anew because payment touches two signs. Three invoices of 5,000 in three
        // different months have 15 + 18 + 12 = 45 points while unpaid, and 15 once paid.
        facts = factsOf(purchase, place, false);
      }
      const score = scoreOf(facts);
      if (score >= leastScore) suspects.push({ facts, score });
    }
  }

  const names = await books.suppliers.names();
  // Counts all suspects, also those that the shortened list leaves out.
  const ofLevel = (level: Level) => suspects.filter(({ score }) => levelOf(score) === level).length;
  return {
    company: file.company_name,
    perioada: file.perioada,
    summary: {
      total_facturi_analizate: count,
      facturi_suspecte: suspects.length,
      nivel_ridicat: ofLevel('ridicat'),
      nivel_mediu: ofLevel('mediu'),
      nivel_atentie: ofLevel('atenție'),
      valoare_totala_suspecta: round2(suspects.reduce((sum, { facts }) => sum + facts.purchase.total, 0)),
    },
    facturi: suspects
      .sort((a, b) => b.score - a.score)
      .slice(0, mostShown)
      .map(({ facts, score }) => {
        // The signals below are picked by the same `holds` on the same facts as the score, so
        // their points add up to it.
        const { id, number, day, supplier, total } = facts.purchase;
        return {
          id,
          invoice_no: number,
          invoice_date: day?.date ?? null,
          supplier_id: supplier,
          supplier_name: decodeXmlReferences(names.get(supplier) ?? supplier),
          gross_total: total,
          score,
          nivel: levelOf(score),
          signals: signs
            .filter(({ holds }) => holds(facts))
            .map(({ points, text }) => ({ semnal: text(facts), puncte: points })),
        };
      }),
  };
}

type Level = SuspectInvoice['nivel'];

/**
 * Above the 20 points of the strongest sign, so at least two must hold. Raising a sign to 30 would
 * let it accuse an invoice alone.
 */
const leastScore = 30;
/**
 * Bounds only the list; the summary still covers every suspect.
 */
const mostShown = 500;
/**
 * Expects a score that has passed `leastScore`: 35 is 'atenție', 47 'mediu', 60 already 'ridicat'.
 */
const levelOf = (score: number): Level => (score >= 60 ? 'ridicat' : score >= 45 ? 'mediu' : 'atenție');
const scoreOf = (facts: Facts) =>
  signs.reduce((score, { holds, points }) => (holds(facts) ? score + points : score), 0);

/** An invoice among those of its supplier. */
interface Facts {
  purchase: Purchase;
  /**
   * Undefined for the supplier's first invoice.
   */
  before: Purchase | undefined;
  /** Since the one before. */
  days: number;
  isUnpaid: boolean;
  /** Invoices with the same total, itself among them. */
  same: number;
  /**
   * The average takes in the invoice being judged; the share is a fraction, so 0.46 is told as
   * 46%.
   */
  supplier: { invoices: number; average: number; /** Of all purchases. */ share: number };
}

interface Sign {
  points: number;
  /**
   * Must hold before `text` is called: the texts rely on what it has checked, such as an invoice
   * before this one.
   */
  holds: (facts: Facts) => boolean;
  text: (facts: Facts) => string;
}

/**
 * Zero leaves no remainder either, so without the first check empty invoices would count as round.
 */
const isMultiple = (total: number, of: number) => total > 0 && total % of === 0;

const signs: Sign[] = [
  {
    points: 15,
    holds: ({ purchase: { total } }) => isMultiple(total, 5000),
    text: () => 'Sumă rotundă (multiplu de 5.000)',
  },
  {
    points: 10,
    // Leaves multiples of 5,000 to the sign above: 10,000 gets 15 points, not 25.
    holds: ({ purchase: { total } }) => isMultiple(total, 1000) && !isMultiple(total, 5000),
    text: () => 'Sumă rotundă (multiplu de 1.000)',
  },
  {
    points: 20,
    holds: ({ supplier: { invoices, share } }) => invoices <= 2 && share > 0.25,
    text: ({ supplier: { invoices, share } }) =>
      `Furnizor cu puține facturi (${invoices}) dar volum mare (${Math.round(share * 100)}% din total)`,
  },
  {
    points: 20,
    // The gap in days is checked before the numbers are parsed. Only the nearest earlier invoice
    // of the supplier is compared.
    holds: ({ purchase, before, days }) =>
      before !== undefined && days <= 3 && follows(before.number, purchase.number),
    text: ({ before, days }) =>
      `Număr factură secvențial cu factura ${before?.number} (interval ${counted(days, 'zi', 'zile')})`,
  },
  {
    points: 18,
    holds: ({ same }) => same > 2,
    text: ({ same }) => `Aceeași sumă exactă apare de ${same} ori de la acest furnizor`,
  },
  {
    points: 10,
    // Shuts out the sign above: two equal totals give 10 points, three give 18, never both.
    holds: ({ same }) => same === 2,
    text: () => 'Sumă identică cu altă factură de la același furnizor',
  },
  {
    points: 12,
    holds: ({ isUnpaid }) => isUnpaid,
    text: () => 'Fără plată identificată (>60 zile)',
  },
  {
    points: 8,
    holds: ({ purchase: { day } }) => day?.weekend !== undefined,
    text: ({ purchase: { day } }) => `Factură emisă în weekend (${day?.weekend})`,
  },
  {
    points: 12,
    // With totals of 100, 100, 100 and 1,000 the average is 325, and 1,000 is over 975.
    holds: ({ purchase: { total }, supplier: { invoices, average } }) => invoices >= 3 && total > 3 * average,
    text: () => 'Sumă >3x media facturilor de la acest furnizor',
  },
];

/** Whether two numbers differ by one, whatever series stands around them. */
function follows(one: string, other: string): boolean {
  // SR-0099 and SR-0100 become 99 and 100. BigInt keeps long numbers exact, where ordinary ones
  // would round the last digits away; a number without digits counts as 0.
  const difference = BigInt(one.replace(/\D/g, '')) - BigInt(other.replace(/\D/g, ''));
  return difference === 1n || difference === -1n;
}

function factsAmong(
  invoices: Purchase[],
  purchased: number,
): (purchase: Purchase, place: number, isUnpaid: boolean) => Facts {
  const sum = sumOf(invoices, 'total');
  const supplier = {
    invoices: invoices.length,
    average: sum / invoices.length,
    share: purchased > 0 ? sum / purchased : 0,
  };
  // Counted once per supplier, so that each invoice needs only a lookup.
  const sameAs = repeatedTotals(invoices);
  return (purchase, place, isUnpaid) => {
    const before = invoices[place - 1];
    // Without two known days the gap is 999, far beyond what the sign of sequential numbers
    // accepts.
    const days = before?.day && purchase.day ? purchase.day.count - before.day.count : 999;
    return { purchase, before, days, isUnpaid, same: sameAs(purchase.total, isUnpaid), supplier };
  };
}

interface Purchase {
  id: number;
  number: string;
  /** Null when it is no day of the calendar. */
  day: Day | null;
  /**
   * Invoices without a supplier share the code 'UNKNOWN' and are judged as one supplier's.
   */
  supplier: string;
  /**
   * Rounded to two decimals, so that equal sums are equal keys when repeats are counted.
   */
  total: number;
}

interface Day {
  date: string;
  /** Days that follow each other have numbers that do. */
  count: number;
  weekend: 'sâmbătă' | 'duminică' | undefined;
}

/** By date within each supplier, then in file order. */
async function purchasesOf(books: Books): Promise<Purchase[]> {
  const totals = await books.purchases.totals();
  const days = new Map<string, Day | null>();
  const purchases: Purchase[] = [];
  for await (const rows of books.slices<Omit<Purchase, 'total' | 'day'> & { date: string | null }>({
    select: `id, invoice_no AS number, SUBSTR(COALESCE(invoice_date, ''), 1, 10) AS date, COALESCE(NULLIF(supplier_id, ''), 'UNKNOWN') AS supplier`,
    from: 'purchase_invoices',
    length: 5000,
  })) {
    for (const { id, number, supplier, date } of rows) {
      // A hundred thousand invoices have few days.
      let day = days.get(date ?? '');
      // Compared with undefined because null is a kept answer too: the text was looked at and is
      // no day.
      if (day === undefined) days.set(date ?? '', (day = dayOf(date ?? '')));
      purchases.push({ id, number, supplier, day, total: round2(totals.get(id)?.owed ?? 0) });
    }
  }
  await turnOfEventLoop();
  // Sorts the few distinct days instead of all invoices. Those without a day go under 0, so they
  // stand before any invoice dated after 1970-01-01.
  const ofDays = groupedBy(purchases, ({ day }) => day?.count ?? 0);
  return [...ofDays.keys()].sort((a, b) => a - b).flatMap((day) => ofDays.get(day) ?? []);
}

function dayOf(date: string): Day | null {
  if (!isDate(date)) return null;
  // A bare date is read as midnight UTC, so the weekday must be asked in UTC too; local time could
  // give the day before.
  const weekend = ({ 6: 'sâmbătă', 0: 'duminică' } as const)[new Date(date).getUTCDay()];
  return { date, count: daysBetween('1970-01-01', date), weekend };
}

/**
 * Bank entries seldom name what they pay. So an old invoice counts as unpaid only where the supplier's closing
 * balance, less what he invoiced later, still holds it, and nothing that moved money names it (`paidDocuments`).
 */
async function openInvoices(
  { period_end, period_end_year }: ImportRow,
  books: Books,
  suppliers: Map<string, Purchase[]>,
): Promise<(purchase: Purchase) => boolean> {
  const owed = new Map<string, number>();
  for (const { partner_id, account_id, sfd, sfc } of (await books.suppliers.balances()).values()) {
    // A supplier may have balances on several accounts; they add up, credit less debit.
    if (isOwed('suppliers', account_id)) owed.set(partner_id, (owed.get(partner_id) ?? 0) + sfc - sfd);
  }
  // Every month has a 28th, so no month length is needed. For a period ending in March 2025, an
  // invoice of 26 January is 61 days old and counts as old; one of 27 January does not.
  const end = dayOf(`${period_end_year}-${String(period_end).padStart(2, '0')}-28`);
  const open = new Set<Purchase>();
  for (const [supplier, invoices] of suppliers) {
    let left = owed.get(supplier) ?? 0;
    // Latest first, on a copy, since the caller still needs the list by date. With 8,000 owed and
    // invoices of 5,000 then 3,000, the later one leaves 5,000, so the older is open; with 7,000
    // owed only 4,000 is left and it is not.
    for (const purchase of invoices.toReversed()) {
      const { day, total } = purchase;
      // An invoice without a day counts as old.
      const isOld = !day || !end || end.count - day.count > 60;
      // Rounded because subtraction leaves traces: 0.3 - 0.1 falls just short of 0.2.
      if (isOld && total > 0 && round2(left) >= total) open.add(purchase);
      // Taken off for recent invoices too, or the older ones would seem to be owed what belongs to
      // these.
      left -= total;
    }
  }
  return (purchase) => open.has(purchase);
}

/** What the entries on cash and bank name. */
async function paidDocuments(books: Books): Promise<Set<string>> {
  const paid = new Set<string>();
  for (const account of (await books.turnover.byAccount()).keys()) {
    if (!account.startsWith('5')) continue;
    for await (const rows of linesOfAccount(books.importId, account)) {
      for (const { document } of rows) if (document) paid.add(document);
    }
  }
  return paid;
}

async function* linesOfAccount(importId: number, account: string) {
  const length = 20_000;
  let last = 0;
  for (;;) {
    // Each query goes on after the last id read, which needs the order by id: without it lines
    // could be passed over.
    const rows = await getDatabase().all<{ id: number; document: string | null }>(
      `SELECT id, source_document_id AS document FROM transaction_lines
       WHERE import_id = ? AND account_id = ? AND id > ? ORDER BY id LIMIT ${length}`,
      [importId, account, last],
    );
    yield rows;
    await turnOfEventLoop();
    // A short page is the last. Exactly 40,000 lines take a third query, which finds nothing.
    if (rows.length < length) return;
    last = rows.at(-1)?.id ?? last;
  }
}

/** How many invoices have the same total. A rent comes once a month: as long as it is paid, it counts once. */
function repeatedTotals(invoices: Purchase[]): (total: number, isUnpaid: boolean) => number {
  const totals = new Map<number, { count: number; months: Set<string | undefined> }>();
  for (const { total, day } of invoices) {
    const same = totals.get(total) ?? { count: 0, months: new Set() };
    same.count += 1;
    // Invoices without a day share one entry, as if they were of the same month.
    same.months.add(day?.date.slice(0, 7));
    totals.set(total, same);
  }
  return (total, isUnpaid) => {
    const { count, months } = totals.get(total) ?? { count: 1, months: new Set() };
    // As many months as invoices means that no month has two. Paid totals of January, February and
    // March count as 1, three within March as 3.
    return !isUnpaid && months.size === count ? 1 : count;
  };
}
