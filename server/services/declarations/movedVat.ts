import { isSameFirm } from '../../../contract/companyCodes.ts';
import type { Months } from '../../../contract/declaredMonths.ts';
import { getDatabase } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo, groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { ofMonths, prefixCondition, startsWithAny, type Books, type InvoiceKind } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { ratesOfCodes } from './domesticTrade.ts';
import { chargedBy, ratesPaidOn, type Known } from './paidRates.ts';
import { paidTogether, taxedInvoices } from './taxedInvoices.ts';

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
  /** Its tax code there; "" where it has none. */
  code: string;
  /** Whether the partner is paid there, too. */
  isPaid: boolean;
}

interface Line {
  entry: number;
  account: string;
  /** Debit less credit. */
  net: number;
}

interface WholeLine extends Line {
  partner: string;
  code: string;
  rate: number;
  document: string;
}

export const accountsOf = {
  purchase: { due: '4426', partner: ['401', '404'], column: 'supplier_id' },
  sales: { due: '4427', partner: ['411'], column: 'customer_id' },
} as const;

/** What waited on 4428 until then: 4426 = 4428, or 4428 = 4427. */
export async function movedVat(books: Books, day: string, months: Months | null): Promise<PaidVat[]> {
  const entries = await movingEntries(books, months);
  const rateOf = await ratesOfCodes(books);
  const own = (await findImport(books.importId))?.cui;
  const times = ratesPaidOn(day);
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
        return { ...line, partner: isNobody ? '' : partner, code: code ?? '', rate: rateOf(code ?? '') };
      });
      const invoicesBy = async (by: 'number' | 'partner', column: 'document' | 'partner') => {
        const values = lines.flatMap((line) => line[column] || []);
        return groupedBy(await taxedInvoices(books, kind, by, values), (invoice) => invoice[by]);
      };
      const numbered = await invoicesBy('number', 'document');
      const ofPartner = await invoicesBy('partner', 'partner');
      for (const [partner, invoices] of ofPartner) ofPartner.set(partner, paidTogether(invoices));
      for (const entry of groupedBy(lines, (line) => line.entry).values()) {
        found.push(...dueIn(entry, kind, { times, numbered, ofPartner }));
      }
      await turnOfEventLoop();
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
    where: `${prefixCondition('line.account_id', ['4426', '4427', '4428', notDeducted])} ${ofPeriod ? `AND ${ofPeriod.where}` : ''}`,
    parameters: ofPeriod?.parameters,
  })) {
    for (const line of lines) addTo(entries, line.entry, line);
  }
  return [...entries].flatMap(([entry, lines]) =>
    (['purchase', 'sales'] as const).some((kind) => matched(lines, kind).length > 0) ? entry : [],
  );
}

const notDeducted = '635';

/** What stands on 4426 or 4427 and, with the other sign, on 4428: all of it, or line by line. */
function matched<One extends Line & { rate?: number }>(lines: One[], kind: InvoiceKind) {
  const on = (account: string, sign: number) =>
    lines.flatMap((line) => {
      const vat = sign * round2(line.net);
      return vat !== 0 && startsWithAny(line.account, [account]) ? [{ line, vat }] : [];
    });
  const sign = kind === 'purchase' ? 1 : -1;
  const [due, deferred] = [on(accountsOf[kind].due, sign), on('4428', -sign)];
  const isAll = (side: typeof due) => round2(sumOf(side, 'vat')) === round2(sumOf(deferred, 'vat'));
  if (isAll(due)) {
    // The side that tells more: by tax codes, else by a line for each rate.
    const told = (side: typeof due) => side.filter(({ line }) => line.rate).length;
    return (told(deferred) - told(due) || deferred.length - due.length) > 0 ? deferred : due;
  }
  // Half of the VAT on a company car becomes an expense, but all of it was paid.
  if (due.length > 0 && isAll([...due, ...on(notDeducted, sign)])) return deferred;
  return due.flatMap(({ line, vat }) => {
    const place = deferred.findIndex((one) => one.vat === vat);
    const [opposite] = place < 0 ? [] : deferred.splice(place, 1);
    return opposite ? { line: line.rate ? line : opposite.line, vat } : [];
  });
}

/** What an entry makes due. */
function dueIn(entry: WholeLine[], kind: InvoiceKind, known: Known): PaidVat[] {
  const moved = matched(entry, kind);
  const total = round2(sumOf(moved, 'vat'));
  const paid = entry
    .filter(({ account }) => startsWithAny(account, accountsOf[kind].partner))
    .map((line) => ({ ...line, amount: kind === 'purchase' ? line.net : -line.net }));
  // An invoice that comes after its goods moves the VAT as well, but owes more where a payment owes less.
  if (total === 0 || Math.sign(round2(sumOf(paid, 'amount'))) === -Math.sign(total)) return [];
  const coded = entry.filter(({ rate }) => rate > 0);
  const [only = 0, ...others] = new Set(coded.map(({ rate }) => rate));
  const lines = moved.map(({ line, vat }) => ({ ...line, vat }));
  return chargedBy(lines, paid, { ...known, rateBeside: others.length === 0 ? only : 0 }).map(
    ({ line, ...part }) => ({
      ...part,
      kind,
      entry: line.entry,
      code: (line.rate ? line : coded.find(({ partner }) => partner === part.partner))?.code ?? '',
    }),
  );
}
