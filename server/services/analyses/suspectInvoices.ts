import { daysBetween, isDate, isWeekend } from '../../../contract/calendar.ts';
import type { SuspectInvoice, SuspectInvoices } from '../../../contract/analyses/suspectInvoices.ts';
import { counted } from '../../../contract/counts.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { isFromAbroad, isReverseCharge } from '../../data/taxCodes.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo, groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { isOwed, isVatLine, openBooks, prefixCondition, type Books } from '../books/index.ts';
import { importWithBooks } from './importWithBooks.ts';

/**
 * Purchase invoices that look made up. One sign alone proves nothing: only several together make an invoice
 * suspect.
 */
export async function suspectInvoices(importId: number): Promise<SuspectInvoices> {
  const file = await importWithBooks(importId);
  const books = openBooks(importId);
  const suppliers = groupedBy(await purchasesOf(books), ({ supplier }) => supplier);
  const purchased = sumOf(
    [...suppliers.values()].map((invoices) => ({ total: sumOf(invoices, 'total') })),
    'total',
  );
  const isUnpaid = await unpaidInvoices(file, books, suppliers);

  const names = await books.suppliers.names();
  const suspects: SuspectInvoice[] = [];
  let count = 0;
  for (const [supplier, invoices] of suppliers) {
    const name = decodeXmlReferences(names.get(supplier) ?? supplier);
    const signsOf = signsAmong({ invoices, purchased, isUnpaid });
    for (const [place, { id, number, date, total }] of invoices.entries()) {
      count += 1;
      if (count % 5000 === 0) await turnOfEventLoop();
      const signals = signsOf(place);
      const score = signals.reduce((sum, { puncte }) => sum + puncte, 0);
      if (score < leastScore) continue;
      const nivel = score >= 60 ? 'ridicat' : score >= 45 ? 'mediu' : 'atenție';
      suspects.push({
        ...{ id, invoice_no: number, invoice_date: date, supplier_id: supplier, supplier_name: name },
        ...{ gross_total: total, score, nivel, signals },
      });
    }
  }
  const ofLevel = (level: SuspectInvoice['nivel']) => suspects.filter(({ nivel }) => nivel === level).length;
  return {
    company: file.company_name,
    perioada: file.perioada,
    summary: {
      total_facturi_analizate: count,
      facturi_suspecte: suspects.length,
      nivel_ridicat: ofLevel('ridicat'),
      nivel_mediu: ofLevel('mediu'),
      nivel_atentie: ofLevel('atenție'),
      valoare_totala_suspecta: sumOf(suspects, 'gross_total'),
    },
    facturi: suspects.sort((a, b) => b.score - a.score).slice(0, mostShown),
  };
}

const leastScore = 30;
const mostShown = 500;

interface Purchase {
  id: number;
  number: string;
  date: string | null;
  supplier: string;
  total: number;
}

/** By date within each supplier, then in file order. */
async function purchasesOf(books: Books): Promise<Purchase[]> {
  const totals = await invoicedTotals(books);
  const purchases: Purchase[] = [];
  for await (const rows of books.slices<Omit<Purchase, 'total'>>({
    select: `id, invoice_no AS number, invoice_date AS date, COALESCE(NULLIF(supplier_id, ''), 'UNKNOWN') AS supplier`,
    from: 'purchase_invoices',
  })) {
    for (const { date, ...row } of rows) {
      const total = round2(totals.get(row.id) ?? 0);
      purchases.push({ ...row, total, date: date && isDate(date) ? date : null });
    }
  }
  return purchases.sort((a, b) =>
    a.date === b.date ? a.id - b.id : (a.date ?? '') < (b.date ?? '') ? -1 : 1,
  );
}

/** What each invoice asks for: the VAT that the buyer owes in the supplier's place is no part of it. */
async function invoicedTotals(books: Books): Promise<Map<number, number>> {
  const totals = new Map<number, number>();
  for await (const rows of books.slices<{ invoice: number; code: string; base: number; vat: number }>({
    select: `invoice_id AS invoice, COALESCE(tax_code, '') AS code,
      SUM(CASE WHEN ${isVatLine} THEN 0 ELSE amount END) AS base, SUM(tax_amount) AS vat`,
    from: 'purchase_invoice_lines',
    where: 'invoice_id IS NOT NULL',
    groupBy: 'invoice_id, tax_code',
  })) {
    for (const { invoice, code, base, vat } of rows) {
      const charged = isReverseCharge(code) || isFromAbroad(code) ? 0 : vat;
      totals.set(invoice, (totals.get(invoice) ?? 0) + base + charged);
    }
  }
  return totals;
}

/**
 * Bank entries seldom name what they pay. So an old invoice counts as unpaid only where the supplier's closing
 * balance, less what he invoiced later, still holds it, and nothing that moved money names it.
 */
async function unpaidInvoices(
  { period_end, period_end_year }: ImportRow,
  books: Books,
  suppliers: Map<string, Purchase[]>,
): Promise<(purchase: Purchase) => boolean> {
  const owed = new Map<string, number>();
  for (const { partner_id, account_id, sfd, sfc } of (await books.suppliers.balances()).values()) {
    if (isOwed('suppliers', account_id)) owed.set(partner_id, (owed.get(partner_id) ?? 0) + sfc - sfd);
  }
  const end = period_end && period_end_year && `${period_end_year}-${String(period_end).padStart(2, '0')}-28`;
  const open = new Set<Purchase>();
  for (const [supplier, invoices] of suppliers) {
    let left = owed.get(supplier) ?? 0;
    for (const purchase of invoices.toReversed()) {
      const { date, total } = purchase;
      const isOld = !date || !end || daysBetween(date, end) > 60;
      if (isOld && total > 0 && round2(left) >= total) open.add(purchase);
      left -= total;
    }
  }
  if (open.size === 0) return () => false;

  const paid = new Set<string>();
  for await (const rows of books.slices<{ document: string }>({
    select: 'DISTINCT source_document_id AS document',
    from: 'transaction_lines',
    where: `${prefixCondition('account_id', ['5'])} AND source_document_id <> ''`,
  })) {
    for (const { document } of rows) paid.add(document);
  }
  return (purchase) => open.has(purchase) && !paid.has(purchase.number);
}

type Signal = SuspectInvoice['signals'][number];

/** Compares each invoice with the others of its supplier; the answer takes its place among them. */
function signsAmong({
  invoices,
  purchased,
  isUnpaid,
}: {
  invoices: Purchase[];
  purchased: number;
  isUnpaid: (purchase: Purchase) => boolean;
}): (place: number) => Signal[] {
  const sum = sumOf(invoices, 'total');
  const share = purchased > 0 ? sum / purchased : 0;
  const byTotal = new Map<number, Purchase[]>();
  for (const purchase of invoices) addTo(byTotal, purchase.total, purchase);

  return (place) => {
    const purchase = invoices[place];
    if (!purchase) return [];
    const { total, date } = purchase;
    const unpaid = isUnpaid(purchase);
    const same = byTotal.get(total) ?? [];
    // A rent comes once a month.
    const repeated = !unpaid && isMonthly(same) ? 1 : same.length;
    const before = invoices[place - 1];
    const days = before?.date && date ? daysBetween(before.date, date) : 999;
    const signs: [holds: boolean, puncte: number, semnal: () => string][] = [
      [isMultiple(total, 5000), 15, () => 'Sumă rotundă (multiplu de 5.000)'],
      [isMultiple(total, 1000) && !isMultiple(total, 5000), 10, () => 'Sumă rotundă (multiplu de 1.000)'],
      [
        invoices.length <= 2 && share > 0.25,
        20,
        () =>
          `Furnizor cu puține facturi (${invoices.length}) dar volum mare (${Math.round(share * 100)}% din total)`,
      ],
      [
        before !== undefined && days <= 3 && follows(before.number, purchase.number),
        20,
        () =>
          `Număr factură secvențial cu factura ${before?.number} (interval ${counted(days, 'zi', 'zile')})`,
      ],
      [repeated > 2, 18, () => `Aceeași sumă exactă apare de ${repeated} ori de la acest furnizor`],
      [repeated === 2, 10, () => 'Sumă identică cu altă factură de la același furnizor'],
      [unpaid, 12, () => 'Fără plată identificată (>60 zile)'],
      [
        date !== null && isWeekend(date),
        8,
        () => `Factură emisă în weekend (${new Date(date ?? '').getUTCDay() === 6 ? 'sâmbătă' : 'duminică'})`,
      ],
      [
        invoices.length >= 3 && total > (3 * sum) / invoices.length,
        12,
        () => 'Sumă >3x media facturilor de la acest furnizor',
      ],
    ];
    return signs.flatMap(([holds, puncte, semnal]) => (holds ? { semnal: semnal(), puncte } : []));
  };
}

const isMultiple = (total: number, of: number) => total > 0 && total % of === 0;

function isMonthly(invoices: Purchase[]): boolean {
  return new Set(invoices.map(({ date }) => date?.slice(0, 7))).size === invoices.length;
}

/** Whether two numbers differ by one, whatever series stands around them. */
function follows(one: string, other: string): boolean {
  const [a, b] = [one, other].map((number) => BigInt(number.replace(/\D/g, ''))) as [bigint, bigint];
  return a - b === 1n || b - a === 1n;
}
