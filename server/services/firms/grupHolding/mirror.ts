/*
 * Compares what each member says it sold to another with what the other says it bought, and the
 * claim with the debt. The books of every member that has them are read first, then each ordered
 * pair of seller and buyer is matched in memory, so a pair of firms is visited twice, once in each
 * direction. Matching invoices yields the findings, the matrix and the amount still in transit,
 * and that amount then helps to explain a difference between the two balances. Loans are split off
 * the claims before these are compared.
 */
import type { GroupReport, MirrorFinding, ReciprocalBalance } from '../../../../contract/groups.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { fmtNum, round2 } from '../../../utils/money.ts';
import { periodAfter, type FirmPeriod, type InvoiceKind } from '../../books/index.ts';
import { matchInTurns } from '../../efactura/invoiceMatching.ts';
import { hasBooks, latestOf, type Member, type MemberWithBooks } from './members.ts';
import { balancesWith, grossOf, invoicesWith, loansWith, type MemberInvoice } from './trade.ts';

/** The group's trade with itself, as both sides booked it. */
export interface MirroredTrade {
  /** The sales of the report's months to other members, by the seller's code. */
  sales: Map<string, MemberInvoice[]>;
  /**
   * By the seller's code, then the buyer's. A pair with no invoices to count on either side has no
   * entry.
   */
  matrix: GroupReport['intragrup']['matrix'];
  findings: MirrorFinding[];
  /**
   * The number of sold invoices that could be looked for, not of those found.
   */
  compared: number;
  balances: ReciprocalBalance[];
  /** What one member lent on 461 and the other owes on 455, all pairs together. */
  loans: number;
}

/** Reads the trade of a firm with the other members, each period once. */
export function tradeReader(members: readonly Member[]) {
  // Holds promises rather than results, so a caller that comes while a read is still running waits
  // for the same one.
  const read = new Map<string, Promise<MemberInvoice[]>>();
  return (member: Member, kind: InvoiceKind, period: FirmPeriod): Promise<MemberInvoice[]> => {
    const key = `${kind} ${member.cui} ${period.lastDay}`;
    const others = members.map(({ cui }) => cui).filter((cui) => cui !== member.cui);
    let invoices = read.get(key);
    if (!invoices) read.set(key, (invoices = invoicesWith(others, kind, period)));
    return invoices;
  };
}

export type TradeReader = ReturnType<typeof tradeReader>;

/**
 * Members without books are not read, but they still take part in the pairs: what a buyer booked
 * from such a seller shows up as a purchase without a matching sale.
 */
export async function mirrorTrade(members: readonly Member[], read: TradeReader): Promise<MirroredTrade> {
  const withBooks = members.filter(hasBooks);
  const trade: MirroredTrade = {
    sales: new Map(),
    matrix: {},
    findings: [],
    compared: 0,
    balances: [],
    loans: 0,
  };
  const purchases = new Map<string, MemberInvoice[]>();
  const balances = new Map<string, Record<InvoiceKind, Map<string, number>>>();
  const loans = new Map<string, Awaited<ReturnType<typeof loansWith>>>();
  for (const member of withBooks) {
    // Reads one period after another and keeps their order in the joined list.
    const of = async (kind: InvoiceKind, periods: FirmPeriod[]) => {
      const invoices: MemberInvoice[][] = [];
      for (const period of periods) invoices.push(await read(member, kind, period));
      return invoices.flat();
    };
    trade.sales.set(member.cui, await of('sales', member.held));
    // What was sent at the end of a month is often booked in the next one.
    purchases.set(member.cui, await of('purchase', [...member.held, ...[followingOf(member) ?? []].flat()]));
    const others = members.map(({ cui }) => cui).filter((cui) => cui !== member.cui);
    // Balances are a state, not a movement, so they come from the last held period alone instead
    // of being summed over the months.
    balances.set(member.cui, {
      sales: await balancesWith(others, 'sales', latestOf(member)),
      purchase: await balancesWith(others, 'purchase', latestOf(member)),
    });
    loans.set(member.cui, await loansWith(others, latestOf(member)));
  }

  // The partner codes serve as keys that are looked up by a member's cui below, so both must be
  // written in the same form.
  const byPartner = (invoices: MemberInvoice[]) => groupedBy(invoices, ({ partner_cif }) => partner_cif);
  const boughtBy = new Map([...purchases].map(([cui, invoices]) => [cui, byPartner(invoices)]));
  for (const seller of members) {
    const soldTo = byPartner(trade.sales.get(seller.cui) ?? []);
    // Matching many pairs is work in memory; the pause lets other requests have their turn between
    // sellers.
    await turnOfEventLoop();
    for (const buyer of members) {
      if (seller === buyer) continue;
      const sold = soldTo.get(buyer.cui) ?? [];
      const bought = boughtBy.get(buyer.cui)?.get(seller.cui) ?? [];
      let inTransit = 0;
      if (sold.length + bought.length > 0) {
        const { findings, compared, between, late } = await mirrorPair(seller, buyer, sold, bought);
        for (const finding of findings) trade.findings.push(finding);
        trade.compared += compared;
        inTransit = late;
        // The buyer's list also holds the following period, so a pair may have invoices and yet
        // none that belongs to the report's months.
        if (between.nr_facturi_vanzari + between.nr_facturi_achizitii > 0)
          (trade.matrix[seller.cui] ??= {})[buyer.cui] = between;
      }
      // A balance with only one side's books would look like a difference, so both are needed.
      if (!hasBooks(seller) || !hasBooks(buyer)) continue;
      const claims = balances.get(seller.cui)?.sales.get(buyer.cui) ?? 0;
      const datorie = balances.get(buyer.cui)?.purchase.get(seller.cui) ?? 0;
      // On 461 stands what was sold, too: where the other owes it as a supplier's, it is no loan.
      const lent = Math.min(
        loans.get(seller.cui)?.given.get(buyer.cui) ?? 0,
        loans.get(buyer.cui)?.taken.get(seller.cui) ?? 0,
        claims - Math.min(claims, datorie),
      );
      // With a claim of 1000, a debt of 600 and 500 booked as a loan on both sides, at most 400 is
      // left that the debt does not cover, so the loan is 400 and the claim compared with the debt
      // 600. A negative figure counts as no loan.
      const loan = Math.max(0, lent);
      trade.loans = round2(trade.loans + loan);
      const creanta = round2(claims - loan);
      // The loan has been added to the total by now, so a pair whose claim was nothing but a loan
      // is left out here without losing it.
      if (Math.abs(creanta) < 0.01 && Math.abs(datorie) < 0.01) continue;
      const diferenta = round2(creanta - datorie);
      // A claim of 1190 against a debt of 1000 is in order if invoices of 190 were booked only in
      // the next period; diferenta still shows 190.
      const explained = isNear(creanta - inTransit, datorie);
      trade.balances.push({
        creditor: seller.cui,
        debitor: buyer.cui,
        creanta,
        datorie,
        diferenta,
        in_tranzit: inTransit,
        ok: explained || isNear(creanta, datorie),
      });
    }
  }
  return trade;
}

/**
 * Rounding comes first because 1.05 - 1 is slightly more than 0.05 in floating point and would
 * miss the tolerance.
 */
const isNear = (one: number, other: number) => Math.abs(round2(one - other)) <= 0.05;

function followingOf(member: MemberWithBooks): FirmPeriod | undefined {
  return periodAfter(member.periods, latestOf(member));
}

/** Looks for what one member invoiced to another in the other's books. */
async function mirrorPair(seller: Member, buyer: Member, sold: MemberInvoice[], bought: MemberInvoice[]) {
  // Compares period objects by identity, which holds because the purchases were read from these
  // same held periods.
  const isOfTheseMonths = ({ period }: MemberInvoice) => buyer.held.includes(period);
  // Of a month without the buyer's books nothing can be said.
  const comparable = sold.filter(
    (invoice) => buyer.held.length > 0 && !buyer.missing.includes(monthOf(invoice)),
  );
  // Puts the seller's invoices in the shape that the e-invoice matcher expects, with the seller as
  // partner because the buyer's books are searched. The original object travels along, so that
  // results can be traced back to it.
  const sent = comparable.map((invoice) => ({
    invoice,
    invoice_number: invoice.invoice_no,
    issue_date: invoice.invoice_date,
    partner_cif: seller.cui,
    currency: null,
    total: grossOf(invoice),
    total_fara_tva: invoice.total,
  }));
  // The matching runs twice: against the report's months alone, then with the following period
  // added. An invoice missing from the first run but not from the second was booked late; one
  // missing from both is reported as missing.
  const inTime = await matchInTurns(sent, bought.filter(isOfTheseMonths), { ownNumbers: true });
  const { missingInSaft, differences, missingInEfactura } = await matchInTurns(sent, bought, {
    ownNumbers: true,
  });
  const missing = new Set(missingInSaft.map(({ invoice }) => invoice));
  const late = inTime.missingInSaft.map(({ invoice }) => invoice).filter((invoice) => !missing.has(invoice));
  const different = differences
    .map(({ eInvoice: { invoice }, booked }) => ({ invoice, booked }))
    // One side's program writes amounts with VAT, the other's without.
    .filter(
      ({ invoice, booked }) => !(isNear(invoice.total, grossOf(booked)) && isNear(invoice.tax, booked.tax)),
    );
  const otherAmounts = new Map(different.map(({ invoice, booked }) => [invoice, booked]));

  // An invoice that arrived late belongs to the month in which it was sent.
  const unsent = missingInEfactura.filter(
    (invoice) => isOfTheseMonths(invoice) && (invoice.invoice_date ?? '9') >= (buyer.held[0]?.firstDay ?? ''),
  );
  const sum = (invoices: MemberInvoice[]) =>
    round2(invoices.reduce((total, invoice) => total + grossOf(invoice), 0));
  // Positive where the buyer booked more than the seller invoiced.
  const deviation = round2(
    different.reduce((total, { invoice, booked }) => total + grossOf(booked) - grossOf(invoice), 0),
  );
  // The buyer's side is derived from the seller's: with 1000 comparable, 200 missing, a deviation
  // of 10 and 50 that only the buyer has, achizitii_oglinda is 860.
  return {
    compared: comparable.length,
    findings: comparable.flatMap((invoice): MirrorFinding[] => {
      const booked = otherAmounts.get(invoice);
      // Neither different nor missing means that both sides agree.
      if (!booked && !missing.has(invoice)) return [];
      const about = {
        seller: seller.cui,
        buyer: buyer.cui,
        invoice_no: invoice.invoice_no,
        invoice_date: invoice.invoice_date,
        suma: grossOf(invoice),
      };
      if (!booked) return [{ tip: 'lipsa', ...about, detaliu: missingText(seller, buyer, invoice) }];
      const suma_oglinda = grossOf(booked);
      return [{ tip: 'diferenta', ...about, suma_oglinda, detaliu: differenceText(invoice, booked) }];
    }),
    between: {
      vanzari: sum(sold),
      nr_facturi_vanzari: sold.length,
      achizitii_oglinda: round2(sum(comparable) - sum([...missing]) + deviation + sum(unsent)),
      nr_facturi_achizitii: comparable.length - missing.size + unsent.length,
      ambele_importate:
        hasBooks(seller) && hasBooks(buyer) && seller.missing.length + buyer.missing.length === 0,
    },
    late: sum(late),
  };
}

function missingText(seller: Member, buyer: Member, invoice: MemberInvoice): string {
  const text = `Factura ${invoice.invoice_no} emisă de ${seller.name} către ${buyer.name} nu apare în achizițiile cumpărătorului.`;
  const [last] = buyer.held.slice(-1);
  const isLast = monthOf(invoice) === last?.months.at(-1);
  // The hint is added only for an invoice of the buyer's last held month when no later period has
  // been imported; otherwise the next books were already searched, or the invoice had time to
  // appear.
  if (!last || !isLast || periodAfter(buyer.periods, last)) return text;
  return `${text} Poate fi înregistrată în luna următoare, care nu este încă importată.`;
}

function differenceText(invoice: MemberInvoice, booked: MemberInvoice): string {
  return `Factura ${invoice.invoice_no}: ${fmtNum(grossOf(invoice))} lei la vânzător vs ${fmtNum(grossOf(booked))} lei la cumpărător.`;
}

/** The month of an invoice within its file. */
function monthOf({ invoice_date, period: { months } }: MemberInvoice): string {
  // An invoice without a date, or dated outside its file, counts for the file's last month: one of
  // 2024-12-30 in a file for January to March 2025 falls in "2025-03".
  const month = (invoice_date ?? '').slice(0, 7);
  return months.includes(month) ? month : (months.at(-1) ?? '');
}
