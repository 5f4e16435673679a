import { isSameFirm } from '../../../../../contract/companyCodes.ts';
import type { Months } from '../../../../../contract/declaredMonths.ts';
import { getDatabase } from '../../../../config/database.ts';
import { addTo, groupedBy, placeholders } from '../../../../utils/lists.ts';
import { inTurns, slicesInTurns } from '../../../../utils/longLists.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import {
  ofMonths,
  prefixCondition,
  startsWithAny,
  type Books,
  type InvoiceKind,
} from '../../../books/index.ts';
import { findImport } from '../../../books/record.ts';
import { companyCodes } from '../bookedPartners.ts';
import { ratesOfCodes } from '../domesticTrade.ts';
import { accountsOf, debtsGivenUp } from './dueVat.ts';

/** VAT that waited on 4428 until an invoice was paid: 4426 = 4428, or 4428 = 4427. */
export interface MovedVat {
  kind: InvoiceKind;
  /** That of its line. */
  id: number;
  /** The entry that moves it. */
  entry: number;
  day: string;
  vat: number;
  /** As the import names him, or as the only one who is paid there; "" where nothing tells him. */
  partner: string;
  /** Its tax code there; "" where it has none. */
  code: string;
  /** That of its tax code; 0 without one. */
  rate: number;
  /** What he is paid in the entry, then the sum of what names nobody there; where nothing tells him, what all are paid. */
  payments: readonly Payment[];
}

export interface Payment {
  /** That of its line. */
  id: number;
  partner: string;
  /** With the sign of the VAT that it makes due. */
  amount: number;
}

interface Line {
  entry: number;
  account: string;
  /** Debit less credit. */
  net: number;
}

interface WholeLine extends Line {
  id: number;
  day: string;
  partner: string;
  code: string;
  rate: number;
}

export async function movedVat(books: Books, kind: InvoiceKind, months: Months | null): Promise<MovedVat[]> {
  const entries = await movingEntries(books, kind, months);
  const rateOf = await ratesOfCodes(books);
  const own = (await findImport(books.importId))?.cui;
  const codeOf = await companyCodes(books, kind);
  // Who has no code charges no VAT: some programs have one of their own for the firm itself.
  const canCharge = (partner: string) => kind === 'sales' || codeOf(partner) !== '';
  // "0" stands for nobody, and so does the firm's own code.
  const names = new Map([['0', '']]);
  const named = (partner: string) => {
    const known = names.get(partner) ?? (isSameFirm(partner, own) ? '' : partner);
    names.set(partner, known);
    return known;
  };
  const found: MovedVat[] = [];
  for await (const ids of slicesInTurns(entries)) {
    const rows = await getDatabase().all<
      Line & Record<'partner' | 'code', string | null> & { id: number; day: string }
    >(
      `SELECT line.id, line.tranzactie_id AS entry, line.account_id AS account,
         line.debit_amount - line.credit_amount AS net,
         line.${accountsOf[kind].column} AS partner, line.tax_code AS code,
         COALESCE(entry.transaction_date, '') AS day
       FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.tranzactie_id IN (${placeholders(ids)}) ORDER BY line.id`,
      ids,
    );
    const lines = new Map<number, WholeLine[]>();
    // One entry may hold all lines of the file.
    await inTurns(rows, ({ id, entry, account, net, day, partner, code }) => {
      const told = { partner: named(partner ?? ''), code: code ?? '', rate: rateOf(code ?? '') };
      addTo(lines, entry, { id, entry, account, net, day, ...told });
    });
    for (const entry of lines.values()) {
      for (const one of movedIn(entry, kind, canCharge)) found.push(one);
    }
  }
  return found;
}

async function movingEntries(books: Books, kind: InvoiceKind, months: Months | null): Promise<number[]> {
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
  return [...entries].flatMap(([entry, lines]) => (matched(lines, kind).length > 0 ? entry : []));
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
  const waiting = groupedBy(deferred.reverse(), ({ vat }) => vat);
  return due.flatMap(({ line, vat }) => {
    const opposite = waiting.get(vat)?.pop();
    return opposite ? { line: line.rate ? line : opposite.line, vat } : [];
  });
}

/**
 * A shop that keeps its stock at retail prices has the VAT of these on 4428, too: it comes and goes with the margin, on 378.
 */
function withoutStock(entry: WholeLine[]): WholeLine[] {
  const has = (...accounts: string[]) => entry.some(({ account }) => startsWithAny(account, accounts));
  if (!has('378')) return entry;
  const stock = new Set(entry.flatMap(({ account, net }) => (startsWithAny(account, ['371']) ? -net : [])));
  const isOwed = has('401', '404', '411');
  const isOfStock = ({ account, net }: WholeLine) =>
    startsWithAny(account, ['4428']) && (stock.has(net) || !isOwed);
  return entry.filter((line) => !isOfStock(line));
}

function movedIn(entry: WholeLine[], kind: InvoiceKind, canCharge: (partner: string) => boolean): MovedVat[] {
  const moved = matched(withoutStock(entry), kind);
  const sign = Math.sign(round2(sumOf(moved, 'vat')));
  const owed = entry.filter(({ account }) => startsWithAny(account, accountsOf[kind].partner));
  const isGivenUp = debtsGivenUp(kind, entry);
  const paidTo = new Map<string, Payment[]>();
  for (const [partner, those] of groupedBy(owed, (line) => line.partner)) {
    const whole = sumOf(those, 'net');
    const settled = those.filter(({ net }) => !isGivenUp(net, whole));
    const all = settled.map(({ id, net }) => ({ id, partner, amount: kind === 'purchase' ? net : -net }));
    const isPaid = (amount: number) => Math.sign(round2(amount)) === sign;
    // An invoice of the same day may stand beside its payment.
    const paid = isPaid(sumOf(all, 'amount')) ? all : all.filter((one) => isPaid(one.amount));
    if (paid.length > 0) paidTo.set(partner, paid);
  }
  // An invoice that comes after its goods moves the VAT as well, but owes more where a payment owes less.
  if (sign === 0 || (owed.length > 0 && paidTo.size === 0)) return [];
  const [only = '', another] = paidTo.keys();
  // A bank's statement has thousands: all lines that name nobody share them, in the journal's order, and those of a partner
  // share his.
  const payments = [...paidTo.values()].flat().sort((one, other) => one.id - other.id);
  const nameless = paidTo.get('') ?? [];
  const ofNobody = nameless.slice(0, 1).map((first) => ({ ...first, amount: sumOf(nameless, 'amount') }));
  const paymentsOf = new Map(Array.from(paidTo, ([partner, own]) => [partner, [...own, ...ofNobody]]));
  paymentsOf.set('', payments);
  const codes = new Map(entry.flatMap(({ partner, rate, code }) => (rate > 0 ? [[partner, code]] : [])));
  return moved.map(({ line, vat }) => {
    const partner = (canCharge(line.partner) && line.partner) || (another === undefined ? only : '');
    return {
      kind,
      id: line.id,
      entry: line.entry,
      day: line.day,
      vat,
      partner,
      code: line.rate ? line.code : (codes.get(partner) ?? ''),
      rate: line.rate,
      payments: paymentsOf.get(partner) ?? ofNobody,
    };
  });
}
