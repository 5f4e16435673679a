import { isSameFirm } from '../../../contract/companyCodes.ts';
import type { Months } from '../../../contract/declaredMonths.ts';
import { getDatabase } from '../../config/database.ts';
import { addTo, groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { ofMonths, prefixCondition, startsWithAny, type Books, type InvoiceKind } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { ratesOfCodes } from './domesticTrade.ts';
import { invoicesNumbered, type NumberedInvoice } from './numberedInvoices.ts';

/** VAT that fell due because an invoice was paid. */
export interface PaidVat {
  /** Purchases or sales. */
  kind: InvoiceKind;
  /** As the import names him; "" where nothing does. */
  partner: string;
  /** Null where nothing tells it. */
  rate: number | null;
  vat: number;
  /** The entry that has it on 4426 or 4427. */
  entry: number;
}

interface Line {
  entry: number;
  account: string;
  /** Debit less credit. */
  net: number;
}

interface WholeLine extends Line {
  partner: string;
  rate: number;
  document: string;
}

export const accountsOf = {
  purchase: { due: '4426', partner: ['401', '404'], column: 'supplier_id' },
  sales: { due: '4427', partner: ['411'], column: 'customer_id' },
} as const;

/** What waited on 4428 until then: 4426 = 4428, or 4428 = 4427. */
export async function movedVat(
  books: Books,
  rates: readonly number[],
  months: Months | null,
): Promise<PaidVat[]> {
  const entries = await movingEntries(books, months);
  const rateOf = await ratesOfCodes(books);
  const own = (await findImport(books.importId))?.cui;
  const found: PaidVat[] = [];
  for (const kind of ['purchase', 'sales'] as const) {
    for (const ids of slicesOf(entries, 500)) {
      const rows = await getDatabase().all<
        Line & Record<'partner' | 'code', string | null> & { document: string }
      >(
        `SELECT tranzactie_id AS entry, account_id AS account, debit_amount - credit_amount AS net,
           ${accountsOf[kind].column} AS partner, tax_code AS code, COALESCE(source_document_id, '') AS document
         FROM transaction_lines WHERE import_id = ? AND tranzactie_id IN (${placeholders(ids)}) ORDER BY id`,
        [books.importId, ...ids],
      );
      const lines = rows.map(({ partner, code, ...line }): WholeLine => {
        // "0" stands for nobody, and so does the firm's own code.
        const isNobody = !partner || partner === '0' || isSameFirm(partner, own);
        return { ...line, partner: isNobody ? '' : partner, rate: rateOf(code ?? '') };
      });
      const numbers = lines.flatMap(({ document }) => document || []);
      const invoices = groupedBy(await invoicesNumbered(books, kind, numbers), ({ number }) => number);
      for (const entry of groupedBy(lines, (line) => line.entry).values()) {
        found.push(...dueIn(entry, { kind, rates, invoices }));
      }
    }
  }
  return found;
}

/** A shop has the VAT of its stock on 4428 too. */
async function movingEntries(books: Books, months: Months | null): Promise<number[]> {
  const entries = new Map<number, Line[]>();
  const ofPeriod = months && ofMonths('entry', months);
  for await (const lines of books.slices<Line>({
    select: `line.tranzactie_id AS entry, line.account_id AS account,
      line.debit_amount - line.credit_amount AS net`,
    from: 'transaction_lines',
    join: ofPeriod ? 'JOIN tranzactii entry ON entry.id = line.tranzactie_id' : '',
    where: `${prefixCondition('line.account_id', ['4426', '4427', '4428'])} ${ofPeriod ? `AND ${ofPeriod.where}` : ''}`,
    parameters: ofPeriod?.parameters,
  })) {
    for (const line of lines) addTo(entries, line.entry, line);
  }
  return [...entries].flatMap(([entry, lines]) =>
    (['purchase', 'sales'] as const).some((kind) => matched(lines, kind).length > 0) ? entry : [],
  );
}

/** What stands on 4426 or 4427 and, with the other sign, on 4428: all of it, or line by line. */
function matched<One extends Line & { rate?: number }>(lines: One[], kind: InvoiceKind) {
  const on = (account: string, sign: number) =>
    lines.flatMap((line) => {
      const vat = sign * round2(line.net);
      return vat !== 0 && startsWithAny(line.account, [account]) ? [{ line, vat }] : [];
    });
  const sign = kind === 'purchase' ? 1 : -1;
  const [due, deferred] = [on(accountsOf[kind].due, sign), on('4428', -sign)];
  if (round2(sumOf(due, 'vat')) === round2(sumOf(deferred, 'vat'))) {
    const told = (side: typeof due) => side.filter(({ line }) => line.rate).length;
    return told(deferred) > told(due) ? deferred : due;
  }
  return due.flatMap(({ line, vat }) => {
    const place = deferred.findIndex((one) => one.vat === vat);
    const [opposite] = place < 0 ? [] : deferred.splice(place, 1);
    return opposite ? { line: line.rate ? line : opposite.line, vat } : [];
  });
}

interface Known {
  kind: InvoiceKind;
  /** Those of the form. */
  rates: readonly number[];
  invoices: ReadonlyMap<string, NumberedInvoice[]>;
}

/**
 * What an entry makes due. Each line goes by its own tax code and partner; without them by the invoice that it or the
 * payment names, and last by its share in what was paid.
 */
function dueIn(entry: WholeLine[], { kind, rates, invoices }: Known): PaidVat[] {
  const moved = matched(entry, kind);
  const total = round2(sumOf(moved, 'vat'));
  const paid = entry.filter(({ account }) => startsWithAny(account, accountsOf[kind].partner));
  const net = Math.sign(round2(sumOf(paid, 'net')));
  // An invoice that comes after its goods moves the VAT as well, but owes more where a payment owes less.
  if (total === 0 || net === (kind === 'purchase' ? -1 : 1) * Math.sign(total)) return [];
  const payments = Array.from(
    groupedBy(paid, ({ partner }) => partner),
    ([partner, lines]) => ({ partner, net: sumOf(lines, 'net') }),
  );
  const [only, ...others] = new Set(entry.flatMap(({ rate }) => rate || []));
  return moved.flatMap(({ line, vat }) => {
    const due = { kind, entry: line.entry };
    const isMeant = ({ partner }: { partner: string }) => !line.partner || partner === line.partner;
    const parts = line.rate > 0 ? [] : partsOf(vat, line, paid.filter(isMeant), invoices);
    if (parts.length > 0) return parts.map((part) => ({ ...due, ...part }));
    const told = line.rate || (others.length === 0 && only) || null;
    const share = payments.length > 1 ? vat : total;
    const payment = closest(share, payments.filter(isMeant), told ? [told] : rates);
    return [{ ...due, partner: line.partner || payment.partner, rate: told ?? payment.rate, vat }];
  });
}

/** VAT as the invoices have it that the line names, or else what was paid. */
function partsOf(vat: number, line: WholeLine, paid: WholeLine[], invoices: Known['invoices']) {
  const named = ({ document, partner }: WholeLine) => {
    const found = (invoices.get(document) ?? []).filter((one) => !partner || one.partner === partner);
    return found.length === 1 ? found : [];
  };
  const own = named(line).map((invoice) => ({ invoice, part: 1 }));
  const due =
    own.length > 0
      ? own
      : paid.flatMap((payment) =>
          named(payment).map((invoice) => ({
            invoice,
            part: Math.min(1, Math.abs(payment.net / invoice.owed)),
          })),
        );
  // A bank's whole statement may be one entry.
  const exact = due.find(({ invoice, part }) => Math.abs(invoice.vat * part - vat) < 0.05);
  const shares = (exact ? [exact] : due).flatMap(({ invoice: { partner, parts }, part }) =>
    parts.map((one) => ({ partner, rate: one.rate, vat: one.vat * part })),
  );
  const total = sumOf(shares, 'vat');
  return total === 0 ? [] : shares.map((one) => ({ ...one, vat: (vat * one.vat) / total }));
}

/** The payment in which VAT has a share that fits one of the rates, and the rate; null where none fits. */
function closest(vat: number, payments: { partner: string; net: number }[], rates: readonly number[]) {
  const fitting = payments.flatMap(({ partner, net }) => {
    const price = Math.abs(net) - Math.abs(vat);
    const share = price > 0 ? (Math.abs(vat) / price) * 100 : 0;
    return rates.map((rate) => ({ partner, rate, distance: Math.abs(rate - share) }));
  });
  const [best] = fitting.filter(({ distance }) => distance < 0.5).sort((a, b) => a.distance - b.distance);
  return best ?? { partner: payments[0]?.partner ?? '', rate: null };
}
