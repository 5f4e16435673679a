import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy, placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import {
  ensureDocumentSums,
  invoiceTables,
  openBooks,
  prefixCondition,
  type FirmPeriod,
  type InvoiceKind,
} from '../../books/index.ts';
import type { BookedInvoice } from '../../efactura/invoiceMatching.ts';

/** An invoice between two members, as one of them booked it; `total` is without VAT. */
export interface MemberInvoice extends BookedInvoice {
  /** What its lines on the accounts of the turnover (70) and of all revenues come to. */
  turnover: number;
  revenue: number;
  period: FirmPeriod;
}

/** With VAT. */
export const grossOf = ({ total, tax }: Pick<MemberInvoice, 'total' | 'tax'>) => round2(total + tax);

/** A firm's invoices to or from the others; it reads no further ones, however many there are. */
export async function invoicesWith(
  others: readonly string[],
  kind: InvoiceKind,
  period: FirmPeriod,
): Promise<MemberInvoice[]> {
  const { invoices, sums, partner } = invoiceTables[kind];
  const on = (account: string) =>
    `SUM(CASE WHEN ${prefixCondition('line.account_id', [account])} THEN line.base ELSE 0 END)`;
  const found: MemberInvoice[] = [];
  for (const { id: importId } of period.imports) {
    await ensureDocumentSums(importId);
    const partners = await partnersAmong(others, kind, importId);
    const codes = new Map(partners.map(({ partner_id, code }) => [partner_id, code]));
    for await (const ids of slicesInTurns(codes.keys())) {
      const rows = await getDatabase().all<InvoiceRow>(
        `SELECT invoice.id, invoice.invoice_no, invoice.invoice_date, invoice.${partner} AS partner_id,
           SUM(line.base) AS total, SUM(line.vat) AS tax, ${on('70')} AS turnover, ${on('7')} AS revenue
         FROM ${invoices} invoice
         LEFT JOIN ${sums} line ON line.import_id = invoice.import_id AND line.invoice_id = invoice.id
         WHERE invoice.import_id = ? AND invoice.${partner} IN (${placeholders(ids)})
         GROUP BY invoice.id, invoice.invoice_no, invoice.invoice_date, invoice.${partner}
         ORDER BY invoice.id`,
        [importId, ...ids],
      );
      // Some programs write an invoice once for each of its accounts or VAT rates.
      const parts = groupedBy(rows, ({ partner_id, invoice_no, invoice_date }) =>
        [codes.get(partner_id), invoice_no, invoice_date].join('\0'),
      );
      for (const [first, ...more] of parts.values()) {
        if (!first) continue;
        const sum = (column: 'total' | 'tax' | 'turnover' | 'revenue') =>
          round2([first, ...more].reduce((total, row) => total + (row[column] ?? 0), 0));
        found.push({
          invoice_no: first.invoice_no,
          invoice_date: first.invoice_date,
          partner_cif: codes.get(first.partner_id) ?? '',
          total: sum('total'),
          tax: sum('tax'),
          turnover: sum('turnover'),
          revenue: sum('revenue'),
          isRomanian: true,
          period,
        });
      }
    }
    await turnOfEventLoop();
  }
  return found;
}

interface InvoiceRow {
  id: number;
  invoice_no: string;
  invoice_date: string | null;
  partner_id: string;
  total: number | null;
  tax: number | null;
  turnover: number | null;
  revenue: number | null;
}

/** What each of the others owes a firm at a period's end (customers), or is owed by it (suppliers). */
export async function balancesWith(
  others: readonly string[],
  kind: InvoiceKind,
  { imports }: FirmPeriod,
): Promise<Map<string, number>> {
  const balances = new Map<string, number>();
  for (const { id } of imports) {
    for (const { code, account_id, debit, credit } of await partnersAmong(others, kind, id)) {
      // Loans stand in the financing of the group.
      if (account_id?.startsWith('45')) continue;
      const balance = kind === 'sales' ? debit - credit : credit - debit;
      balances.set(code, round2((balances.get(code) ?? 0) + balance));
    }
  }
  return balances;
}

/** What a firm has lent to each of the others as to a stranger (461), and owes each as to an owner (455), by its partners. */
export async function loansWith(others: readonly string[], { imports }: FirmPeriod) {
  const loans = { given: new Map<string, number>(), taken: new Map<string, number>() };
  const add = (sums: Map<string, number>, code: string, amount: number) =>
    sums.set(code, round2((sums.get(code) ?? 0) + amount));
  for (const { id } of imports) {
    for (const kind of ['sales', 'purchase'] as const) {
      for (const { code, account_id, debit, credit } of await partnersAmong(others, kind, id)) {
        if (account_id?.startsWith('461')) add(loans.given, code, debit - credit);
        if (account_id?.startsWith('455')) add(loans.taken, code, credit - debit);
      }
    }
  }
  return loans;
}

interface PartnerRow {
  partner_id: string;
  account_id: string | null;
  vat_number: string | null;
  registration: string | null;
  debit: number;
  credit: number;
}

/** The partners of an import that are these firms; one stands there once per account. */
async function partnersAmong(others: readonly string[], kind: InvoiceKind, importId: number) {
  if (others.length === 0) return [];
  const partners = kind === 'sales' ? 'customers' : 'suppliers';
  const { partner } = invoiceTables[kind];
  // However a code is written, it ends alike.
  const length = Math.min(...others.map((code) => code.length));
  const endings = [...new Set(others.map((code) => code.slice(-length)))];
  const columns = ['tax_registration_number', 'registration_number', partner];
  const wanted = new Set(others);
  const found: (PartnerRow & { code: string })[] = [];
  for await (const rows of openBooks(importId).slices<PartnerRow>({
    select: `${partner} AS partner_id, account_id, tax_registration_number AS vat_number,
      registration_number AS registration, closing_debit_balance AS debit, closing_credit_balance AS credit`,
    from: partners,
    where: columns
      .map((column) => `SUBSTR(${column}, -${length}) IN (${placeholders(endings)})`)
      .join(' OR '),
    parameters: columns.flatMap(() => endings),
  })) {
    for (const row of rows) {
      const codes = [row.vat_number, row.registration, row.partner_id].map(cuiCanonic);
      const code = codes.find((one) => wanted.has(one));
      if (code !== undefined) found.push({ ...row, code });
    }
  }
  return found;
}
