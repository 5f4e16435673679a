import { romanianDate } from '../../../../../contract/calendar.ts';
import { extractValidRoCui } from '../../../../../contract/companyCodes.ts';
import { messageOf, toldMessage } from '../../../../utils/errors.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import type { ResultSubject } from '../../results.ts';
import {
  counted,
  markup,
  placeholders,
  report,
  type Notice,
  type PartnerKind,
  type Rule,
  type Run,
} from '../shared.ts';

/** A public site that a tip leads to. */
export function link(address: string, words: string): string {
  return `<a href="${address}" target="_blank" rel="noopener">${words}</a>`;
}

/** In the shape in which the registries are asked about partners, customers too. */
export interface Listed {
  supplier_id: string;
  registration_number: string;
  /** "" where the file names none. */
  name: string;
}

/** The partners of an import, each once. */
export async function partnersOf({ books }: Run, kind: PartnerKind): Promise<Listed[]> {
  const [names, codes] = await Promise.all([books[kind].names(), books[kind].codes()]);
  const id = kind === 'suppliers' ? 'supplier_id' : 'customer_id';
  const ids = new Set<string>();
  for await (const rows of books.slices<{ id: string }>({
    select: `${id} AS id`,
    from: kind,
    where: `${id} <> '' AND ${id} <> '0'`,
  })) {
    for (const row of rows) ids.add(row.id);
  }
  return [...ids].map((supplier_id) => ({
    supplier_id,
    registration_number: codes.get(supplier_id) ?? '',
    name: names.get(supplier_id) ?? '',
  }));
}

/** A Romanian company with which the audited one deals. */
export interface LegalPartner {
  /** Digits without leading zeros, as registers write it. */
  cui: string;
  name: string;
  /** The codes under which the file knows it. */
  suppliers: string[];
  customers: string[];
}

/** Audit files mark Romanian companies by "00" before their code; what has no check digit is none. */
export async function legalPartners(run: Run): Promise<Map<string, LegalPartner>> {
  const partners = new Map<string, LegalPartner>();
  for (const kind of ['suppliers', 'customers'] as const) {
    for (const { supplier_id: id, name } of await partnersOf(run, kind)) {
      const code = id.startsWith('00') ? extractValidRoCui(id.slice(2)) : null;
      if (!code) continue;
      const cui = codeText(code);
      let partner = partners.get(cui);
      if (!partner) partners.set(cui, (partner = { cui, name: name || id, suppliers: [], customers: [] }));
      partner[kind].push(id);
    }
  }
  return partners;
}

export const codeText = (code: string) => String(Number(code));

export function subjectOf({ suppliers: [supplier], customers: [customer] }: LegalPartner): ResultSubject {
  return supplier ? { kind: 'supplier', code: supplier } : { kind: 'customer', code: customer ?? '' };
}

/** "A SRL, B SRL"; who has no name goes by his code. */
export function namesOf(partners: readonly Pick<Listed, 'supplier_id' | 'name'>[]): string {
  return partners.map(({ name, supplier_id }) => name || supplier_id).join(', ');
}

/** The last day of the import's period, or today while it goes on: as of then its partners are judged. */
export async function referenceDate({ db, importId }: Run): Promise<string> {
  const { month, year } = (await db.get<{ month: number | null; year: number | null }>(
    'SELECT period_end AS month, period_end_year AS year FROM imports WHERE id = ?',
    [importId],
  )) ?? { month: null, year: null };
  const today = romanianDate();
  if (!year || !month || month < 1 || month > 12) return today;
  const lastDay = new Date(Date.UTC(year, month, 0)).toISOString().slice(0, 10);
  return lastDay < today ? lastDay : today;
}

interface Invoice {
  invoice_no: string;
  invoice_date: string | null;
  vat: number;
}

/** The invoices of suppliers, from a day on where one is given, with the VAT of the lines that count. */
export async function invoicesOf(
  { db, importId, books }: Run,
  suppliers: readonly Listed[],
  { from = '', lines = undefined as string | undefined } = {},
): Promise<Invoice[]> {
  const invoices = new Map<string, Invoice>();
  const ids = suppliers.map(({ supplier_id }) => supplier_id);
  for await (const part of slicesInTurns(ids)) {
    const rows = await db.all<Omit<Invoice, 'vat'> & { id: number }>(
      `SELECT id, invoice_no, invoice_date FROM purchase_invoices
       WHERE import_id = ? AND supplier_id IN (${placeholders(part)})
         AND SUBSTR(COALESCE(invoice_date, ''), 1, 10) >= ?
       ORDER BY invoice_date, id`,
      [importId, ...part, from],
    );
    const totals = await books.purchases.totalsOf(
      rows.map(({ id }) => id),
      lines,
    );
    for (const { id, invoice_no, invoice_date } of rows) {
      const key = `${invoice_no}\0${invoice_date}`;
      const vat = (invoices.get(key)?.vat ?? 0) + (totals.get(id)?.vat ?? 0);
      invoices.set(key, { invoice_no, invoice_date, vat: round2(vat) });
    }
  }
  return [...invoices.values()];
}

/** "Factura F-12", or how many there are. */
export function invoicesInWords(invoices: Pick<Invoice, 'invoice_no'>[]): string {
  const [only] = invoices;
  return only && invoices.length === 1
    ? markup`Factura ${only.invoice_no}`
    : counted(invoices.length, 'factură', 'facturi');
}

/** What a family says at its end; a summary may be good news. */
export function summarise(
  run: Run,
  rule: Rule,
  status: 'eroare' | 'avertisment' | 'ok',
  notice: Notice & { title: string },
): void {
  if (status === 'ok') report(run, rule, { allClear: { law: rule.law, ...notice } });
  else report(run, rule, { findings: { ...notice, status: status === 'eroare' ? undefined : status } });
}

/** Why a register could not be asked, for details; the log has the failure's own words. */
export function failureOf(tag: string, error: unknown): string {
  console.error(tag, messageOf(error));
  return markup`${toldMessage(error)}`;
}
